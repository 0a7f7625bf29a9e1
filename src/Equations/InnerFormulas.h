#pragma once

#include "Equations/TreeEquations.h"
#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"

/// Formulas of the host inside the equations of a mechanism. The coordinates of its joints and their rates, where a
/// formula reads them, change throughout a step; everything else stays as it was at the beginning of the step.
class InnerFormulas {
public:
    InnerFormulas(VEQDynFunctionFactory& factory, const TreeEquations& equations)
        : factory_(factory), equations_(equations) {}

    /// The formula that drives a parameter of an object in this way; null: none.
    static VEQDynExpression* Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id);

    /// The parameter as a function, in implementation units, whose powers of length and mass are given.
    RealPtr Write(const VEQDynExpression& formula, int distancePower, int massPower);
    /// Takes over what the formulas read besides.
    void Refresh() const;

private:
    RealPtr Read(VEQDynInputForExpression& input);

    VEQDynFunctionFactory& factory_;
    const TreeEquations& equations_;
    std::vector<std::pair<VariablePtr, VEQDynRef<VEQDynInputForExpression>>> others_;
};
