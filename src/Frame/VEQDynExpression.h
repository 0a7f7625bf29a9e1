#pragma once

#include <vector>

#include "Frame/VEQDynImplClass.h"

class VEQKJExpression;

/// Formula of the host over quantities of model objects. The host's formula factory owns the symbolic parts.
class VEQDynExpression final : public VEQDynImplClass {
public:
    using Inputs = std::vector<VEQDynRef<VEQDynInputForExpression>>;

    VEQDynExpression(VEQMemAllocator& allocator, VEQKJExpression& expression, Inputs inputs);

    VEQKJExpression* GetKJExpression() const { return &expression_; }
    /// Bindings of the formula's variables, in the order in which these appear.
    const Inputs& GetInputs() const { return inputs_; }

    /// Value for the quantities as they are now, but at a time that is so much ahead; host units.
    double Evaluate(double ahead = 0.0) const;

    VEQKJExpression* GetFirstDerivative(const VEQKJVariable* variable) const;
    VEQKJExpression* GetSecondDerivative(const VEQKJVariable* variable) const;

    // Integrals with a constant each: the first integral is ∫f + c1, the second one ∫(∫f + c1) + c2.

    VEQKJExpression* GetFirstIntegral(VEQKJVariable* variable) const;
    VEQKJExpression* GetSecondIntegral(VEQKJVariable* variable) const;
    VEQKJVariable* GetFirstConstant() const { return firstConstant_; }
    VEQKJVariable* GetSecondConstant() const { return secondConstant_; }
    /// Chooses the constants so that the first integral is `first`, and the second one `second`, where the variable
    /// is x. The variable keeps its value.
    void SetFirstIntegralInitialValue(VEQKJVariable* variable, double x, double first);
    void SetSecondIntegralInitialValue(VEQKJVariable* variable, double x, double first, double second);

private:
    VEQKJExpression& expression_;
    Inputs inputs_;
    VEQKJVariable* firstConstant_;
    VEQKJVariable* secondConstant_;
};
