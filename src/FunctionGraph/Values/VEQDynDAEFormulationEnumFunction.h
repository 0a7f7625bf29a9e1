#pragma once

#include "FunctionGraph/VEQDynFunctions.h"

// A formulation is a choice, no number: it has no zero and no one, and its derivative is its present value.
inline TYVDynDAEFormulationEnum ZeroLike(TYVDynDAEFormulationEnum formulation) {
    return formulation;
}
inline bool IsZero(TYVDynDAEFormulationEnum) {
    return false;
}

/// Function whose value is the formulation in which the equations of motion are written at present. It picks one of
/// several alternatives out of a vector.
class VEQDynDAEFormulationEnumFunction
    : public VEQDynTypedFunction<VEQDynDAEFormulationEnumFunction, TYVDynDAEFormulationEnum, eDAEFormulationEnum> {
protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynDAEFormulationEnumFunction, TYVDynDAEFormulationEnum,
                                          eDAEFormulationEnum>;

VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction> Constant(VEQDynFunctionFactory& factory,
                                                             TYVDynDAEFormulationEnum value);
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynDAEFormulationEnumFunction>> CreateDAEFormulationVariable(
    VEQDynFunctionFactory& factory, TYVDynDAEFormulationEnum value);

VEQDynFunctionPtr<VEQDynBooleanFunction> operator==(const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator!=(const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& b);
