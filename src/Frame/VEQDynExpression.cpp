/*
 * Evaluates a host formula and builds its symbolic derivatives and integrals. Evaluate has the
 * owners refresh the inputs, copies the values into the formula's variables and then computes. The
 * integrals share two constant variables, so choosing a constant also affects integrals handed out
 * earlier.
 */
#include "Frame/VEQDynExpression.h"

#include <TYVDynamics/VEQKJFactory.h>

#include <utility>

#include "Frame/VEQDynInputForExpression.h"

namespace {

VEQKJExpression* IntegrateWithConstant(VEQKJExpression* integrand, VEQKJVariable* variable, VEQKJVariable* constant) {
    return integrand->GetFactory().CreateSum(integrand->Integrate(variable), constant);
}

// With the constant at 0 the integral at x gives its bare value, and the constant then makes up
// the difference. For f = 2t the first integral is t² + c1; to be 10 at t = 3, c1 becomes 10 − 9 =
// 1.
void ChooseConstant(VEQKJVariable* constant, const VEQKJExpression* integral, VEQKJVariable* variable, double x,
                    double value) {
    const double before = variable->GetValue();
    constant->SetValue(0.0);
    variable->SetValue(x);
    constant->SetValue(value - integral->Eval());
    variable->SetValue(before);
}

}  // namespace

VEQDynExpression::VEQDynExpression(VEQMemAllocator& allocator, VEQKJExpression& expression, Inputs inputs)
    : VEQDynImplClass(allocator, false),
      expression_(expression),
      inputs_(std::move(inputs)),
      firstConstant_(expression.GetFactory().CreateVariable()),
      secondConstant_(expression.GetFactory().CreateVariable()) {}

double VEQDynExpression::Evaluate(double ahead) const {
    // Inputs and present variables are matched by index, so both must keep the same order. Only
    // time inputs are shifted: time 2.0 with 0.5 ahead is evaluated at 2.5.
    for (std::size_t i = 0; i < inputs_.size(); ++i) {
        VEQDynInputForExpression& input = *inputs_[i];
        if (input.GetOwner()) input.GetOwner()->UpdateOutputParamValue(nullptr, &input);
        // The binding may have got another variable since.
        expression_.GetPresentVariables()[i]->SetValue(input.GetValue() +
                                                       (input.GetOutputParam() == O_Time ? ahead : 0.0));
    }
    return expression_.Eval();
}

VEQKJExpression* VEQDynExpression::GetFirstDerivative(const VEQKJVariable* variable) const {
    return expression_.Differentiate(variable);
}

VEQKJExpression* VEQDynExpression::GetSecondDerivative(const VEQKJVariable* variable) const {
    return GetFirstDerivative(variable)->Differentiate(variable);
}

VEQKJExpression* VEQDynExpression::GetFirstIntegral(VEQKJVariable* variable) const {
    return IntegrateWithConstant(&expression_, variable, firstConstant_);
}

VEQKJExpression* VEQDynExpression::GetSecondIntegral(VEQKJVariable* variable) const {
    return IntegrateWithConstant(GetFirstIntegral(variable), variable, secondConstant_);
}

void VEQDynExpression::SetFirstIntegralInitialValue(VEQKJVariable* variable, double x, double first) {
    ChooseConstant(firstConstant_, GetFirstIntegral(variable), variable, x, first);
}

void VEQDynExpression::SetSecondIntegralInitialValue(VEQKJVariable* variable, double x, double first, double second) {
    // The first constant must be set first because the second integral contains it. For f = 2t and
    // c1 = 1 that integral is t³/3 + t, which is 12 at t = 3, so a wanted 20 gives c2 = 8.
    SetFirstIntegralInitialValue(variable, x, first);
    ChooseConstant(secondConstant_, GetSecondIntegral(variable), variable, x, second);
}
