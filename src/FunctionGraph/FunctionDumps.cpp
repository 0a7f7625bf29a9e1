#include "FunctionGraph/FunctionDumps.h"

#include <atomic>

#include "FunctionGraph/HostFormulas.h"
#include "FunctionGraph/Rewriters/VEQDynFunctionExpander.h"
#include "FunctionGraph/Rewriters/VEQDynHighLevelFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynSubstituteFunctionRewriter.h"
#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynForceFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "Support/VEQKJSymbolicTransformations.h"
#include "Support/VEQTYVStream.h"

namespace {

using Function = VEQDynFunctionPtr<VEQDynFunction>;

/// The functions that a structured value consists of; none for a type that cannot be taken apart here.
std::vector<Function> PartsOf(const Function& f) {
    std::vector<Function> parts;
    const auto addComponents = [&parts](const auto& vector, int n) {
        for (int i = 0; i < n; ++i)
            parts.push_back(vector[i]);
    };
    const auto addEntries = [&parts](const auto& matrix, int rows, int columns) {
        for (int i = 0; i < rows * columns; ++i)
            parts.push_back(matrix(i / columns, i % columns));
    };
    switch (f->GetType()) {
        case eMatrix3x3:
            addEntries(VEQDynFunctionPtr<VEQDynMatrix3x3Function>::Cast(f), 3, 3);
            break;
        case eVector3:
            addComponents(VEQDynFunctionPtr<VEQDynVector3Function>::Cast(f), 3);
            break;
        case ePlacement: {
            const auto placement = VEQDynFunctionPtr<VEQDynPlacementFunction>::Cast(f);
            return {placement.GetPosition(), placement.GetOrientation()};
        }
        case eVector: {
            const auto vector = VEQDynFunctionPtr<VEQDynVectorFunction>::Cast(f);
            addComponents(vector, vector->GetN());
            break;
        }
        case eMathDenseVector: {
            const auto vector = VEQDynFunctionPtr<VEQDynMathDenseVectorFunction>::Cast(f);
            addComponents(vector, vector->GetN());
            break;
        }
        case eSpatialVector: {
            const auto vector = VEQDynFunctionPtr<VEQDynSpatialVectorFunction>::Cast(f);
            return {vector->GetV(), vector->GetW()};
        }
        case eForce: {
            const auto force = VEQDynFunctionPtr<VEQDynForceFunction>::Cast(f);
            return {force->GetForceComponent(), force->GetTorqueComponent()};
        }
        case eMathDenseMatrix: {
            const auto matrix = VEQDynFunctionPtr<VEQDynMathDenseMatrixFunction>::Cast(f);
            addEntries(matrix, matrix->GetNbRow(), matrix->GetNbCol());
            break;
        }
        default:
            break;
    }
    return parts;
}

void DumpAndGraphNode(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation, const Function& f,
                      const VEQTYVString& label) {
    VEQTYVStream out(stdout);
    out << "<div style='border: grey dashed 1px; border-left: grey solid 4px'> \n";
    const char* type = TYVDynGetStringVEQDynFunctionTypeEnum(f->GetType());
    const bool isNumber = f->GetType() == eReal || f->GetType() == eBoolean;
    if (f->GetType() != eReal) {
        out << "DumpAndGraph " << type << " Ptr:" << static_cast<const void*>(f.Get()) << " Name " << f->GetName()
            << "\n";
    }
    const std::vector<Function> parts = PartsOf(f);
    if (parts.empty() && !isNumber) {
        out << "[error] Not implemented type " << type << "\n";
    } else {
        f->UpdateResult();
        out << "CurrentVal:";
        f->PrintResult(out);
        out << "\n";
    }
    if (isNumber) {
        const VEQTYVString formula = SimplifiedFunctionText(switches, formulation, f);
        out << label << ">" << f->GetName() << "[" << f->GetName() << " ]KjSimplify:" << formula << "\n";
    }
    for (const Function& part : parts)
        DumpAndGraphNode(switches, TYVDynDAEFormulation_PositionVelocityCst, part, label + ">" + f->GetName());
    out << "</div> \n";
}

/// The function with the model's switches as they are, written with numbers alone.
Function Specialise(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation, const Function& f) {
    VEQDynFunctionFactory& factory = f->GetFactory();
    VEQDynSubstituteFunctionRewriter freeze;
    freeze.AddSubstitution(switches.formulation, Constant(factory, formulation));
    freeze.AddSubstitution(switches.useAccelerations, Constant(factory, true));
    const auto scalings = {factory.GetDistanceScalingVariable(), factory.GetMassScalingVariable()};
    for (const auto& scaling : scalings)
        freeze.AddSubstitution(scaling, scaling->CreateConstant());
    for (const auto& isControlled : switches.controllers)
        freeze.AddSubstitution(isControlled, isControlled->CreateConstant());
    return VEQDynHighLevelFunctionRewriter().LinearDo(freeze.LinearDo(f));
}

}  // namespace

void DumpDot(const Function& f) {
    static std::atomic<int> nbDrawings = 0;
    VEQTYVString file = f->GetName();
    file.replace("*", "x");
    file.replace(" ", "");
    file.replace("/", "_");
    file = VEQTYVString(file.GetText().substr(0, 200)) + "_" + nbDrawings++ + ".dot";  // names can be whole formulas
    VEQTYVStream(stdout) << "DumpDot:" << file << "\n\t dot -Tsvg " << file << " > " << file << ".svg\n"
                         << "Adress:" << static_cast<const void*>(f.Get()) << "\n";
    VEQTYVStream drawing(file);
    f->StreamGraph(drawing);
}

void TraceFunction(const char* what, const Function& f) {
    VEQTYVStream(stdout) << what << "\n";
    DumpDot(f);
}

void DumpAndGraph(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation, const Function& f,
                  const VEQTYVString& label) {
    VEQTYVStream(stdout) << "<div style='border: black solid 3px' class='StartDumpAndGraph' > \n";
    DumpDot(f);
    DumpAndGraphNode(switches, formulation, f, label);
    VEQTYVStream(stdout) << "</div> \n";
}

VEQTYVString SimplifiedFunctionText(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation,
                                    const Function& f) {
    const Function specialised = Specialise(switches, formulation, f);
    if (specialised->GetType() != eReal) return "NotRealFunction";
    VEQKJFactory formulas;
    VEQDynFormulaMemo memo;
    VEQKJExpression* formula = CreateKJExpression(*VEQDynFunctionExpander().LinearDo(specialised), formulas, memo);
    VEQTYVString text;
    if (!formula) return text;
    VEQKJEquation* equation = formulas.AddEquation(formula, eKJFormula);
    VEQKJSymbolicTransformations simplification(formulas);
    simplification.SetEquation(equation->GetId());
    simplification.Run();
    VEQKJEquationPrinter::Print(text, *equation->GetRoot());
    return text;
}
