#pragma once

#include <memory>
#include <vector>

#include "FunctionGraph/Values/VEQDynRealFunction.h"
#include "Support/VEQTYVSystemOfEquations.h"

class VEQDynFunctionRewriter;

/// A function of the graph as an equation f(x) = 0 for the equation solver. To evaluate it sets the graph's variables,
/// which keep these values.
class VEQDynFunctionEquation final : public VEQTYVEquation {
public:
    using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
    using Variables = std::vector<VEQDynFunctionPtr<VEQDynRealVariableFunction>>;

    /// The derivatives are those by the variables, in the same order.
    VEQDynFunctionEquation(Real function, std::vector<Real> derivatives, Variables variables)
        : function_(std::move(function)), derivatives_(std::move(derivatives)), variables_(std::move(variables)) {}

    double Eval(const double* values) override;
    double EvalFirstDeriv(int i, const double* values) override;
    void EvalGradient(const double* values, double* gradient) override;
    std::unique_ptr<VEQTYVEquation> Clone() const override { return std::make_unique<VEQDynFunctionEquation>(*this); }

private:
    void SetVariables(const double* values);

    Real function_;
    std::vector<Real> derivatives_;
    Variables variables_;
};

/// The equations "function = 0" in the given unknowns. The rewriter acts on the derivatives alone: an unknown that it
/// replaces by a constant has none, and keeps its value when the system is solved.
std::unique_ptr<VEQTYVSystemOfEquations> BuildSystemOfEquations(
    const std::vector<VEQDynFunctionPtr<VEQDynRealFunction>>& functions,
    const VEQDynFunctionEquation::Variables& variables, VEQDynFunctionRewriter& rewriter);
