#include "Solvers/JointCoordinates/TreeDumps.h"

#include <TYVDynamics/TYVDynEnumerationTexts.h>
#include <TYVDynamics/VEQKJExpression.h>

#include <cstdio>
#include <cstdlib>
#include <set>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"
#include "FunctionGraph/FunctionDumps.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Model/Controllers/VEQDynParamController.h"
#include "Model/Simulation.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"
#include "Support/VEQTYVStream.h"

namespace {

std::string ToText(double number) {
    char text[32];
    std::snprintf(text, sizeof(text), "%.17g", number);
    return text;
}

/// As Graphviz wants names that may hold anything.
std::string Quote(const std::string& text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c == '\n' ? "\\n" : std::string(1, c);
    }
    return quoted + '"';
}

class TreeDrawing {
public:
    explicit TreeDrawing(const VEQDynRRTree& tree) : parts_(tree.GetEquations().GetParts()) {
        text_ = "    subgraph cluster_" + std::to_string(parts_.links.front().body->GetTag()) + "{\n";
        int nbDof = 0;
        for (std::size_t i = 0; i < parts_.links.size(); ++i) {
            const TreeParts::Link& link = parts_.links[i];
            text_ += "// Node " + std::to_string(i + 1) + "\n";
            if (!link.isPart) AddBody(*link.body);
            text_ += "// Physical Parent is  " + std::to_string(link.parent + 1) + "\n";
            nbDof += tree.GetEquations().GetLinks()[i].nbVelocities;
            if (link.joint) AddJoint(*link.joint, " NBDof:" + std::to_string(nbDof), !link.isReversed);
        }
        for (const TreeParts::Loop& loop : parts_.loops) {
            if (loop.joint) AddJoint(*loop.joint, " (loop)", true);
        }
        text_ += "    }\n";
    }

    std::string TakeText() { return std::move(text_); }

private:
    static std::string GetNode(const VEQDynPhysical& body) { return "O_Rec_" + std::to_string(body.GetTag()) + "__"; }

    void AddBody(const VEQDynPhysical& body) {
        if (!known_.insert(&body).second) return;
        text_ += "      " + GetNode(body) + " [label=" + Quote(GetName(body)) +
                 (body.IsFixed() ? ",shape=trapezium, color=\"blue\"" : "") + ",pad=0,margin=0]\n";
        AddVariables(body, GetNode(body));
    }

    /// From A to B; the tree grows forward, or the other way.
    void AddJoint(VEQDynJoint& joint, const std::string& remark, bool isForward) {
        const VEQDynJoint& whole = joint.GetOriginalJoint(false);
        std::string label = GetName(whole) + "\n " + TYVDynGetStringTYVDynJointTypeEnum(joint.GetJointType());
        if (&whole != &joint) label += std::string("<-") + TYVDynGetStringTYVDynJointTypeEnum(whole.GetJointType());
        label += remark;
        const char* const names[] = {"\n dof[", "\n ddof[", "\n dddof["};
        for (int k = 0; k < 3; ++k) {
            label += names[k];
            for (int i = 0; i < joint.GetNbDof(); ++i) {
                VEQDynDofValues values;
                joint.GetDofValues(i, values);
                const double all[] = {values.value, values.rate, values.acceleration};
                label += (i > 0 ? "," : "") + ToText(all[k]);
            }
            label += "]";
        }
        const auto tell = [](const VEQTYV3Vector& v) {
            return " {" + ToText(v.x) + "," + ToText(v.y) + "," + ToText(v.z) + "}";
        };
        for (int i = 0; i < joint.GetNbDof(); ++i) {
            const VEQDynDofInfo info = joint.GetDofInfo(i);
            label += "\nDofINFO[" + std::to_string(i) + "] :" + TYVDynGetStringVEQDynDofKind(info.kind) + "\norigin" +
                     tell(info.origin) + "\ndirection" + tell(info.axis);
        }
        const std::string node = Quote(GetName(joint));
        AddBody(joint.GetBodyA());
        AddBody(joint.GetBodyB());
        text_ += node + "[ xlabel=\"\",label=" + Quote(label) + ", shape=plaintext, pad=0,margin=0]\n";
        const char *from = isForward ? "tee" : "normal", *to = isForward ? "normal" : "tee";
        text_ += "      " + GetNode(joint.GetBodyA()) + " -> " + node + " [dir=both,arrowtail=\"" + from +
                 "\",arrowhead=\"none\"]\n";
        text_ += node + " ->" + "      " + GetNode(joint.GetBodyB()) + " [dir=both,arrowtail=\"none\",arrowhead=\"" +
                 to + "\"]\n";
        AddVariables(joint, node);
        for (const VEQDynDofController* controller : joint.dofControllers) {
            const std::string name = Quote(GetName(*controller));
            text_ += "      " + name + " [fontsize=8,margin=0,pad=0,margin=0,shape=doubleoctagon]\n";
            text_ += "      " + name + " -> " + node + " [style=dotted]\n";
            AddVariables(*controller, name);
        }
    }

    /// What formulas of the host read of an object, and what they drive.
    void AddVariables(const VEQDynImplClass& object, const std::string& source) {
        const auto add = [&](const VEQDynInputForExpression& entry, const char* arrow) {
            const std::string node = "Variable_" + std::to_string(entry.GetTag());
            const VEQKJVariable* variable = entry.GetVariable();
            text_ += "      " + node + " [xlabel=\"\",fontsize=8,margin=0,pad=0,margin=0,label=" +
                     Quote(std::string(TYVDynGetStringTYVDynOutputParamEnum(entry.GetOutputParam())) + "\n" +
                           (variable ? variable->GetName().GetText() : "null")) +
                     ",shape=box]\n" + source + "->" + node + arrow + "\n";
            return node;
        };
        for (int i = 0; i < object.GetNbParametersForExpression(); ++i) {
            const VEQDynParameterForExpression* parameter = object.GetParameterForExpression(i);
            if (!parameter) continue;
            const std::string node = add(*parameter, " [arrowhead=\"ediamond\"] ");
            if (const auto* controller = static_cast<const VEQDynParamController*>(parameter->GetController()))
                AddParamController(*controller, node);
        }
        for (int i = 0; i < object.GetNbInputsForExpression(); ++i) {
            if (const VEQDynInputForExpression* input = object.GetInputForExpression(i)) add(*input, "");
        }
    }

    void AddParamController(const VEQDynParamController& controller, const std::string& parameter) {
        std::string label = GetName(controller) + "\nuse:";
        if (const VEQDynExpression* expression = controller.GetExpression()) {
            for (const VEQKJVariable* variable : expression->GetKJExpression()->GetPresentVariables())
                label += " " + variable->GetName().GetText();
        }
        const std::string node = Quote(GetName(controller));
        text_ += "      " + node + " -> " + parameter + " [style=dotted]\n";
        text_ += "      " + node + " [fontsize=8,margin=0,pad=0,margin=0,shape=octagon,label=" + Quote(label) + "]\n";
    }

    const TreeParts& parts_;
    std::string text_;
    std::set<const VEQDynPhysical*> known_;
};

/// −1 for a variable that is not set.
int ReadFrame(const char* variable) {
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : -1;
}

}  // namespace

std::string GetName(const VEQDynImplClass& object) {
    const std::string& name = object.GetUniqueStringId().GetText();
    return name.empty() ? "Object_" + std::to_string(object.GetTag()) : name;
}

std::string DrawTree(const VEQDynRRTree& tree) {
    return TreeDrawing(tree).TakeText();
}

void DumpTree(VEQDynRRTree& tree, double step) {
    const int treeFrame = ReadFrame(Listed("VEQDynRRSolverDumpTree")),
              problemFrame = ReadFrame(Listed("VEQDynRRSolverDump"));
    if (treeFrame == -1 && problemFrame == -1) return;
    const Simulation* solver = tree.GetEquations().GetParts().links.front().body->GetSolver();
    const int frame = solver ? static_cast<int>(solver->GetNbRuns()) : 0;
    if (frame == treeFrame) {
        PrintOut("digraph G { \n%s\n} //end digraph G\n\n", DrawTree(tree).c_str());
        PrintOut("to see graph, copy/paste digraph G {...} //end digraph G into a MyTree.dot file and do:\n");
        PrintOut("dot -Tsvg MyTree.dot -o filepath/MyTree.html\n");
        std::fflush(stdout);
    }
    if (frame == problemFrame || problemFrame < -1) DumpProblem(tree, step);
}

void DumpFunctions(const TreeEquations& equations) {
    const VEQTYVString pattern = VEQTYVGetEnv(Listed("TYVDynFunctionNameStream")),
                       file = VEQTYVGetEnv(Listed("TYVDynFunctionGraphStream"));
    VEQDynFunctionFactory& factory = equations.GetFactory();
    if (!pattern.GetText().empty()) {
        PrintOut("<hr> After Rewrite Looking for function named : '%s' ...\n", pattern.str());
        std::fflush(stdout);
        constexpr auto formulation = TYVDynDAEFormulation_AccelerationCst;
        const VEQDynEquationSwitches none{
            CreateDAEFormulationVariable(factory, formulation), CreateVariableBool(factory, true), {}};
        for (const auto& function : factory.GetFunctionByName(pattern))
            DumpAndGraph(none, formulation, function, "AFTER");
    }
    if (file.GetText().empty()) return;
    VEQDynFunctionFactory::Functions roots;
    for (const RealPtr& force : equations.forces)
        roots.Append(force);
    for (const TreeEquations::Row& row : equations.GetRows())
        roots.Append(row.acceleration);
    const VEQDynFunctionFactory::Functions functions = factory.ComputeDependencies(roots);
    VEQTYVStream graph(file + ".dot"), list(file + ".txt");
    if (graph.IsOpen()) factory.StreamGraph(functions, graph);
    if (!list.IsOpen()) return;
    for (const auto& function : functions)
        list << "f" << function->GetIdx() << " = " << *function << "\n";
}
