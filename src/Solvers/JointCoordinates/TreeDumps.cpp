/*
 * Writes out mechanisms and their functions for debugging, when environment variables ask for it.
 * `TreeDrawing` makes a Graphviz text in its constructor: it walks from each ground body down
 * through the links and notes joints and driven parameters on the way, whose controllers it draws
 * at the end. `DrawTree` returns that text as a mere subgraph, and `DumpTree` wraps it into a
 * whole graph when the number of runs is the one asked for. `DumpFunctions` works apart from this,
 * on the functions that the equations are made of.
 */
#include "Solvers/JointCoordinates/TreeDumps.h"

#include <TYVDynamics/TYVDynEnumerationTexts.h>
#include <TYVDynamics/TYVDynObject.h>
#include <TYVDynamics/VEQKJExpression.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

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

// With 17 significant digits a double can be read back exactly, so 0.1 comes out as
// 0.10000000000000001. The longest, with sign and an exponent of three digits, takes 24 characters
// and fits.
std::string ToText(double number) {
    char text[32];
    std::snprintf(text, sizeof(text), "%.17g", number);
    return text;
}

/// As Graphviz wants texts that may hold anything.
std::string Quote(const std::string& text) {
    // The outer quotes are part of the result. Callers put real line breaks into their labels: a
    // backslash that they wrote themselves would be doubled and show up as text.
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c == '\n' ? "\\n" : std::string(1, c);
    }
    return quoted + '"';
}

/// Whether Graphviz takes it for a name as it stands.
bool IsPlainName(const std::string& text) {
    // Compared by hand, so that the locale has no say in what a letter is. "arm_2" passes, while
    // "2nd" and an empty name need quotes.
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
    const auto fits = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); };
    if (text.empty() || !isLetter(text.front()) || !std::ranges::all_of(text, fits)) return false;
    // Graphviz takes its keywords in upper and lower case alike, so "Node" needs quotes too. What
    // does not fit has been turned away before, so `tolower` gets no negative characters here.
    const auto isSame = [&](std::string_view keyword) {
        return std::ranges::equal(text, keyword, {}, [](char c) { return std::tolower(c); });
    };
    return std::ranges::none_of(std::array{"node", "edge", "graph", "digraph", "subgraph", "strict"}, isSame);
}

/// The name of an object as that of a node.
std::string GetNode(const VEQDynImplClass& object) {
    // Nodes and the edges to them both get their names from here, and so agree on the quotes.
    const std::string name = GetName(object);
    return IsPlainName(name) ? name : Quote(name);
}

// Draws one mechanism. `links_` and the links of `equations_` are parallel: the same number means
// the same link in both. It keeps references, so the tree has to outlive it.
class TreeDrawing {
public:
    explicit TreeDrawing(const VEQDynRRTree& tree)
        : tree_(tree), links_(tree.GetEquations().GetParts().links), equations_(tree.GetEquations()) {
        // Graphviz draws a box round a subgraph only if its name begins with "cluster". The tag of
        // the first body tells several trees apart, so there has to be at least one link.
        text_ = "    subgraph cluster_" + std::to_string(links_.front().body->GetTag()) + "{\n";
        // Several links may hang on the same ground, which is still drawn once, with all of them
        // below it. Null is a ground as well, for links that no joint holds.
        std::vector<const VEQDynPhysical*> grounds;
        for (const Link& link : links_) {
            const VEQDynPhysical* ground = GetParentBody(link);
            if (link.parent != TreeParts::ground || std::ranges::find(grounds, ground) != grounds.end()) continue;
            grounds.push_back(ground);
            AddBody(TreeParts::ground, ground);
            AddChildren(TreeParts::ground, ground, 0);
        }
        // Controllers of joints come before those of parameters, because drawing them can add to
        // `driven_`, which the next loop goes through.
        for (VEQDynJoint* joint : joints_)
            AddControllers(*joint);
        for (const VEQDynParameterForExpression* parameter : driven_)
            AddParamController(*parameter);
        text_ += "    }\n";
    }

    // Moves the text out, so it can be taken once.
    std::string TakeText() { return std::move(text_); }

private:
    using Link = TreeParts::Link;

    /// Null: nothing holds the link.
    static const VEQDynPhysical* GetParentBody(const Link& link) {
        // A reversed joint has its B nearer to the ground, so that the parent is B and the link is
        // A.
        if (!link.joint) return nullptr;
        return link.isReversed ? &link.joint->GetBodyB() : &link.joint->GetBodyA();
    }
    // A missing body gets the number 0, which makes "O_Rec_0__" the node of the nameless ground.
    // `AddFloating` starts from the same node.
    static std::string GetNodeOf(const VEQDynPhysical* body) {
        return "      O_Rec_" + std::to_string(body ? body->GetTag() : 0) + "__";
    }

    /// The ground comes first and is no link.
    void AddBody(int link, const VEQDynPhysical* body) {
        // The tag is that of the host's object, which may differ from the one in the node's name;
        // 0 stands for no such object. Lines that begin with two slashes are comments to Graphviz.
        const TYVDynObject* record = body ? body->GetPublicObject() : nullptr;
        const int tag = record ? record->GetTag() : 0;
        text_ += "// Node " + std::to_string(link + 1) + ",IdRecord " + std::to_string(tag) + "\n" +
                 (tag >= 1 ? std::to_string(tag) : "") + "\n";
        text_ += GetNodeOf(body) + " [label=" + Quote(body ? GetName(*body) : "Ground") +
                 (!body || body->IsFixed() ? ",shape=trapezium, color=\"blue\"" : "") + ",pad=0,margin=0]\n";
        if (body) AddVariables(*body, GetNodeOf(body));
    }

    /// With what hangs on them. `nbDof`: of all joints that lead to the parent.
    void AddChildren(int parent, const VEQDynPhysical* ground, int nbDof) {
        // Goes depth first and looks through all links for each parent. Links on different grounds
        // have the same parent number, so there the body has to match too.
        for (int i = 0; i < std::ssize(links_); ++i) {
            const Link& link = links_[i];
            if (link.parent != parent || (parent == TreeParts::ground && GetParentBody(link) != ground)) continue;
            // Counts from the ground on: a hinge with one velocity and then a ball joint with
            // three give 1 and 4.
            const int nbOwn = nbDof + equations_.GetLinks()[i].nbVelocities;
            // A part gets no body of its own here, but its joint is drawn and its children are
            // visited all the same.
            if (!link.isPart) AddBody(i, link.body);
            text_ += "// Physical Parent is  " + std::to_string(parent + 1) + "\n";
            if (link.joint) {
                AddJoint(*link.joint, nbOwn, !link.isReversed);
            } else if (!equations_.GetLinks()[i].isFixed) {
                AddFloating(i);
            }
            // The body only matters for links on the ground, hence null.
            AddChildren(i, nullptr, nbOwn);
        }
    }

    /// From A to B; the tree grows forward, or the other way.
    void AddJoint(VEQDynJoint& joint, int nbDof, bool isForward) {
        // A joint may be one of several that a joint of the host was split into. They share the
        // original, which is noted once, so that its controllers are not drawn again for each.
        VEQDynJoint& whole = joint.GetOriginalJoint(false);
        if (std::ranges::find(joints_, &whole) == joints_.end()) joints_.push_back(&whole);
        std::string label = GetName(whole) + "\n " + TYVDynGetStringTYVDynJointTypeEnum(joint.GetJointType());
        if (&whole != &joint) label += std::string("<-") + TYVDynGetStringTYVDynJointTypeEnum(whole.GetJointType());
        std::vector<Dof> dofs(joint.GetNbDof());
        for (int i = 0; i < joint.GetNbDof(); ++i) {
            joint.GetDofValues(i, dofs[i].values);
            dofs[i].info = joint.GetDofInfo(i);
        }
        const std::string node = GetNode(joint);
        // The way is from A to B whichever way the tree grows; `isForward` changes only the
        // arrows.
        AddJointNode(node, label, nbDof, dofs, isForward, GetNodeOf(&joint.GetBodyA()), GetNodeOf(&joint.GetBodyB()));
        AddVariables(joint, node);
    }

    struct Dof {
        VEQDynDofValues values;
        VEQDynDofInfo info;
    };
    /// With the way from body to body.
    void AddJointNode(const std::string& node, std::string label, int nbDof, const std::vector<Dof>& dofs,
                      bool isForward, const std::string& bodyA, const std::string& bodyB) {
        label += " NBDof:" + std::to_string(nbDof);
        // Appends one number of each degree of freedom, chosen by the pointer to a member. The
        // bracket that `name` opens is closed here: values 0.5 and 2 give "dof[0.5,2]".
        const auto list = [&](const char* name, double VEQDynDofValues::*number) {
            label += name;
            for (std::size_t i = 0; i < dofs.size(); ++i)
                label += (i > 0 ? "," : "") + ToText(dofs[i].values.*number);
            label += "]";
        };
        list("\n dof[", &VEQDynDofValues::value);
        list("\n ddof[", &VEQDynDofValues::rate);
        list("\n dddof[", &VEQDynDofValues::acceleration);
        const auto tell = [](const VEQTYV3Vector& v) {
            return " {" + ToText(v.x) + "," + ToText(v.y) + "," + ToText(v.z) + "}";
        };
        for (std::size_t i = 0; i < dofs.size(); ++i) {
            const VEQDynDofInfo& info = dofs[i].info;
            label += "\nDofINFO[" + std::to_string(i) + "] :" + TYVDynGetStringVEQDynDofKind(info.kind) + "\norigin" +
                     tell(info.origin) + "\ndirection" + tell(info.axis);
        }
        text_ += node + "[ xlabel=\"\",label=" + Quote(label) +
                 (isForward ? ", shape=plaintext, pad=0,margin=0]\n" : ", shape=plaintext,pad=0,margin=0]\n");
        // The tee is at the parent and the arrowhead at the child. If the tree grows from B to A,
        // the two change places while the edges keep their direction. Without dir=both Graphviz
        // would leave out the arrow at the tail.
        const char *from = isForward ? "tee" : "normal", *to = isForward ? "normal" : "tee";
        text_ += bodyA + " -> " + node + " [dir=both,arrowtail=\"" + from + "\",arrowhead=\"none\"]\n";
        text_ += node + " ->" + bodyB + " [dir=both,arrowtail=\"none\",arrowhead=\"" + to + "\"]\n";
    }

    /// Nothing holds the link: it hangs on the ground by three sliders and a ball joint, with massless bodies between
    /// them. Its turn is told by its angular velocity, in its own axes.
    void AddFloating(int number) {
        // Its positions are three coordinates and then the four numbers of a quaternion, its
        // velocities three of each kind. So an index past the sliders means different things in
        // the two arrays.
        const TreeEquations::Link& link = equations_.GetLinks()[number];
        const VEQDynRRDataForIntegrator& state = tree_.GetState();
        const std::string name = GetName(*links_[number].body) + "_Floating";
        // Numbers 0 to 2 slide and 3 to 5 turn, about the same three columns: 4 turns about column
        // 1.
        const auto getDof = [&](int i, double value) {
            const std::size_t velocity = link.firstVelocity + i;
            const bool turns = i >= 3;
            return Dof{{value, state.velocities[velocity], state.accelerations[velocity]},
                       {{}, VEQTYV3x3Matrix().GetColumn(i % 3), turns ? DOF_ROTATE : DOF_TRANSLATE}};
        };
        std::string from = GetNodeOf(nullptr);
        // Each slider ends at an empty body, from which the next one starts. The counts are 1, 2
        // and 3, then 6 with the ball joint; they begin at zero because such a link hangs directly
        // on the ground.
        for (int i = 0; i < 3; ++i) {
            const std::string joint = name + std::to_string(i + 1);
            const std::string to = "      " + Quote(joint + "_Body");
            text_ += to + " [label=\"\",pad=0,margin=0]\n";
            AddJointNode(Quote(joint), joint + "\n " + TYVDynGetStringTYVDynJointTypeEnum(eSlider), i + 1,
                         {getDof(i, state.positions[link.firstPosition + i])}, true, from, to);
            from = to;
        }
        const double* q = &state.positions[link.firstPosition + 3];
        double angles[3];
        // Angles are for reading only. The rates next to them are those of the angular velocity,
        // so they are in general not the derivatives of these angles.
        VEQTYVQuaternion(q[0], q[1], q[2], q[3]).ExportAngles(angles);
        const std::string joint = name + "4";
        AddJointNode(Quote(joint), joint + "\n " + TYVDynGetStringTYVDynJointTypeEnum(ePointToPoint), 6,
                     {getDof(3, angles[0]), getDof(4, angles[1]), getDof(5, angles[2])}, true, from,
                     GetNodeOf(links_[number].body));
    }

    void AddControllers(VEQDynJoint& joint) {
        // A joint that was split has no node of its own, so all its controllers point to the part
        // that has its first degree of freedom.
        int first = 0;
        const std::string node = GetNode(joint.GetElementaryJointOfDof(first));
        for (const VEQDynDofController* controller : joint.dofControllers) {
            if (!controller->GetSolver()) continue;
            const std::string name = GetNode(*controller);
            text_ += "      " + name + " [fontsize=8,margin=0,pad=0,margin=0,shape=doubleoctagon]\n";
            text_ += "      " + name + " -> " + node + " [style=dotted]\n";
            AddVariables(*controller, name);
        }
    }

    /// What formulas of the host read of an object, and what they drive.
    void AddVariables(const VEQDynImplClass& object, const std::string& source) {
        // Writes the node of the variable and the edge that leads to it from `source`, which must
        // have been named the same way where it was drawn. An entry without a variable is shown as
        // "null".
        const auto add = [&](const VEQDynInputForExpression& entry, const char* arrow) {
            const VEQKJVariable* variable = entry.GetVariable();
            text_ += "      " + GetNode(entry) + " [xlabel=\"\",fontsize=8,margin=0,pad=0,margin=0,label=" +
                     Quote(std::string(TYVDynGetStringTYVDynOutputParamEnum(entry.GetOutputParam())) + "\n" +
                           (variable ? variable->GetName().GetText() : "null")) +
                     ",shape=box]\n" + source + "->" + GetNode(entry) + arrow + "\n";
        };
        // Slots may be empty. Parameters with a controller are only noted here, and the
        // constructor draws their controllers once the walk is over.
        for (int i = 0; i < object.GetNbParametersForExpression(); ++i) {
            const VEQDynParameterForExpression* parameter = object.GetParameterForExpression(i);
            if (!parameter) continue;
            add(*parameter, " [arrowhead=\"ediamond\"] ");
            if (parameter->GetController()) driven_.push_back(parameter);
        }
        for (int i = 0; i < object.GetNbInputsForExpression(); ++i) {
            if (const VEQDynInputForExpression* input = object.GetInputForExpression(i)) add(*input, "");
        }
    }
    void AddParamController(const VEQDynParameterForExpression& parameter) {
        // `driven_` has only parameters with a controller, so there is one to refer to. It may
        // lack a formula, and then the label ends after "use:".
        const auto& controller = static_cast<const VEQDynParamController&>(*parameter.GetController());
        std::string label = GetName(controller) + "\nuse:";
        if (const VEQDynExpression* expression = controller.GetExpression()) {
            for (const VEQKJVariable* variable : expression->GetKJExpression()->GetPresentVariables())
                label += variable->GetName().GetText();
        }
        const std::string node = GetNode(controller);
        text_ += "      " + node + " -> " + GetNode(parameter) + " [style=dotted]\n";
        text_ += "      " + node + " [fontsize=8,margin=0,pad=0,margin=0,shape=octagon,label=" + Quote(label) + "]\n";
    }

    const VEQDynRRTree& tree_;
    const std::vector<Link>& links_;
    const TreeEquations& equations_;
    std::string text_;
    std::vector<VEQDynJoint*> joints_;                         // as the host knows them
    std::vector<const VEQDynParameterForExpression*> driven_;  // by formulas
};

/// −1 for a variable that is not set.
int ReadFrame(const char* variable) {
    // Text that does not begin with a number is read as 0 and so means the first frame. A variable
    // set to −1 counts as not set.
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : -1;
}

}  // namespace

// Objects without a name are told apart by their tags, as in "Object_12".
std::string GetName(const VEQDynImplClass& object) {
    const std::string& name = object.GetUniqueStringId().GetText();
    return name.empty() ? "Object_" + std::to_string(object.GetTag()) : name;
}

// To be put into a digraph by the caller, who may join several trees in one.
std::string DrawTree(const VEQDynRRTree& tree) {
    return TreeDrawing(tree).TakeText();
}

// Each variable gives the number of runs at which to dump: with 120 it happens when the solver has
// counted 120. For the problem, −2 or less means at every call; for the tree such a number matches
// no frame.
void DumpTree(VEQDynRRTree& tree, double step) {
    const int treeFrame = ReadFrame(Listed("VEQDynRRSolverDumpTree")),
              problemFrame = ReadFrame(Listed("VEQDynRRSolverDump"));
    if (treeFrame == -1 && problemFrame == -1) return;
    const Simulation* solver = tree.GetEquations().GetParts().links.front().body->GetSolver();
    // A body without a solver counts as being in frame 0.
    const int frame = solver ? static_cast<int>(solver->GetNbRuns()) : 0;
    if (frame == treeFrame) {
        // The drawing is an argument and not the format itself, since names in it may contain
        // percent signs.
        PrintOut("digraph G { \n%s\n} //end digraph G\n\n", DrawTree(tree).c_str());
        PrintOut("to see graph, copy/paste digraph G {...} //end digraph G into a MyTree.dot file and do:\n");
        PrintOut("dot -Tsvg MyTree.dot -o filepath/MyTree.html\n");
        std::fflush(stdout);
    }
    if (frame == problemFrame || problemFrame < -1) DumpProblem(tree, step);
}

// The two variables work independently: one picks functions by name and prints them, the other
// names the files for the whole graph.
void DumpFunctions(const TreeEquations& equations) {
    const VEQTYVString pattern = VEQTYVGetEnv(Listed("TYVDynFunctionNameStream")),
                       file = VEQTYVGetEnv(Listed("TYVDynFunctionGraphStream"));
    VEQDynFunctionFactory& factory = equations.GetFactory();
    if (!pattern.GetText().empty()) {
        constexpr auto formulation = TYVDynDAEFormulation_AccelerationCst;
        const VEQDynEquationSwitches none{
            CreateDAEFormulationVariable(factory, formulation), CreateVariableBool(factory, true), {}};
        // Looked up once, and the same list is printed under both labels.
        const auto functions = factory.GetFunctionByName(pattern);
        // Functions are simplified while they are made, so both times they are the same.
        for (const auto& [moment, label] : {std::pair("Before", ""), {"After", "AFTER"}}) {
            PrintOut("<hr> %s Rewrite Looking for function named : '%s' ...\n", moment, pattern.str());
            std::fflush(stdout);
            for (const auto& function : functions)
                DumpAndGraph(none, formulation, function, label);
        }
    }
    if (file.GetText().empty()) return;
    // The forces and the accelerations of the rows are the roots; what they depend on is gathered
    // from there. A function that none of them needs does not appear.
    VEQDynFunctionFactory::Functions roots;
    for (const RealPtr& force : equations.forces)
        roots.Append(force);
    for (const TreeEquations::Row& row : equations.GetRows())
        roots.Append(row.acceleration);
    const VEQDynFunctionFactory::Functions functions = factory.ComputeDependencies(roots);
    // A name of "out" gives out.dot and out.txt. Either may fail to open without keeping the other
    // from being written.
    VEQTYVStream graph(file + ".dot"), list(file + ".txt");
    if (graph.IsOpen()) factory.StreamGraph(functions, graph);
    if (!list.IsOpen()) return;
    for (const auto& function : functions)
        list << "f" << function->GetIdx() << " = " << *function << "\n";
}
