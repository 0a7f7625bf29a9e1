#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "FunctionGraph/VEQDynTypedFunction.h"

/// Function whose value is a number.
class VEQDynRealFunction : public VEQDynTypedFunction<VEQDynRealFunction, double, eReal> {
protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

/// The variable that derivatives are taken by: time, a coordinate, a parameter.
class VEQDynRealVariableFunction final : public VEQDynVariableFunction<VEQDynRealFunction> {
public:
    VEQDynRealVariableFunction(VEQDynFunctionFactory& factory, double value, TYVDynVarDimensionEnum dimension)
        : VEQDynVariableFunction(factory, value), dimension_(dimension) {}

    TYVDynVarDimensionEnum GetDimension() const { return dimension_; }
    void SetDimension(TYVDynVarDimensionEnum dimension) { dimension_ = dimension; }

private:
    TYVDynVarDimensionEnum dimension_;  // handed on, of no meaning to the graph
};

extern template class VEQDynTypedFunction<VEQDynRealFunction, double, eReal>;
