/*
 * Makes the choice of formulation available to the graph, as a constant or as a variable, and lets
 * two such choices be compared. The comparison gives a Boolean function and not a bool, so its
 * outcome is part of the graph like other conditions.
 */
#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"

template class VEQDynTypedFunction<VEQDynDAEFormulationEnumFunction, TYVDynDAEFormulationEnum, eDAEFormulationEnum>;

namespace Operation {

// Uses the same operation code as the equality of two reals and differs from it in the argument
// types.
struct EqualFormulation : Rule<eEqual, Boolean, DAEFormulation, DAEFormulation> {
    static bool Value(TYVDynDAEFormulationEnum a, TYVDynDAEFormulationEnum b) { return a == b; }
};

}  // namespace Operation

using Formulation = VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>;
using Boolean = VEQDynFunctionPtr<VEQDynBooleanFunction>;

Formulation Constant(VEQDynFunctionFactory& factory, TYVDynDAEFormulationEnum value) {
    return CreateConstantNode<VEQDynDAEFormulationEnumFunction>(factory, value);
}
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynDAEFormulationEnumFunction>> CreateDAEFormulationVariable(
    VEQDynFunctionFactory& factory, TYVDynDAEFormulationEnum value) {
    return CreateVariableNode<VEQDynVariableFunction<VEQDynDAEFormulationEnumFunction>>(factory, value);
}

Boolean operator==(const Formulation& a, const Formulation& b) {
    return CreateOperatorNode(Operation::EqualFormulation(), a, b);
}
Boolean operator!=(const Formulation& a, const Formulation& b) {
    return !(a == b);
}
