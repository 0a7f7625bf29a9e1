/*
 * Keeps a model parameter readable as a plain number and, once its function is built, as a node in
 * the graph of the equations. A host value goes into a variable node that later settings update in
 * place, whereas a formula is translated into a node of its own, so a change of formula or units
 * builds a new one. Numeric reads of a formula scale its result with the factory's current scales,
 * and the graph applies the same powers through scaling variables. Derivatives and integrals over
 * time need the parameter's function to be built first, because they take the factory from it.
 */
#include "FunctionGraph/VEQDynParameterHolder.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/VEQKJExpression.h>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "FunctionGraph/HostFormulas.h"
#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

namespace {

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;

// The type of the held value picks the overload, so a further parameter type needs one here,
// besides its instantiation below and its declarations in the header.
auto CreateParameter(VEQDynFunctionFactory& factory, bool value) {
    return CreateVariableBool(factory, value);
}
auto CreateParameter(VEQDynFunctionFactory& factory, double value) {
    return CreateVariable(factory, value, TYVDynDim_None);
}
auto CreateParameter(VEQDynFunctionFactory& factory, const VEQTYV3Vector& value) {
    return CreateVector3Variable(factory, value);
}
auto CreateParameter(VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value) {
    return CreateMatrix3x3Variable(factory, value);
}

}  // namespace

// Needs a function; `GetValue` falls back on the stored value when there is none.
template <class T>
T VEQDynParameterHolder<T>::ReadFunction() const {
    return function_->GetCurrentResult();
}

template <class T>
void VEQDynParameterHolder<T>::SetValue(const T& value) {
    value_ = value;
    // The node of a formula is no variable, so the cast below would be wrong for it. The value is
    // stored all the same, and `BuildFunction` starts from it once the formula is gone.
    if (function_.IsNull() || function_->GetOperation() != eVariable) return;
    static_cast<VEQDynVariableFunction<typename Function::Type>&>(*function_).SetResult(value);
}

template <class T>
void VEQDynParameterHolder<T>::BuildFunction(VEQDynFunctionFactory& factory, const VEQTYVString& name) {
    function_ = CreateParameter(factory, value_);
    function_->SetName(name);
}

template class VEQDynParameterHolder<bool>;
template class VEQDynParameterHolder<double>;
template class VEQDynParameterHolder<VEQTYV3Vector>;
template class VEQDynParameterHolder<VEQTYV3x3Matrix>;

template <class T>
bool VEQDynExpressionParameterHolder<T>::SetExpressionParameter(VEQDynInputForExpression* parameter,
                                                                VEQDynExpression* expression) {
    const bool goesOn = parameter_ && expression;  // who is bound hears of new values this way
    // Has to be read before the binding changes, or the comparison at the end would miss the
    // switch.
    const T former = GetValue();
    parameter_ = expression ? parameter : nullptr;
    if (expression != expression_) {
        // Set before rebuilding, as `BuildFunction` chooses between formula and stored value by
        // it. Another parameter with the same expression leaves the node as it is.
        expression_ = expression;
        RebuildFunction();
    }
    return goesOn || GetValue() != former;
}
// The power affects formulas only; a value set by the host is never scaled. Without a formula it
// is just kept for a later one.
template <class T>
void VEQDynExpressionParameterHolder<T>::SetDistanceUnitPower(int power) requires std::same_as<T, double> {
    distancePower_ = power;
    if (expression_) RebuildFunction();
}
template <class T>
void VEQDynExpressionParameterHolder<T>::SetMassUnitPower(int power) requires std::same_as<T, double> {
    massPower_ = power;
    if (expression_) RebuildFunction();
}

template <class T>
T VEQDynExpressionParameterHolder<T>::GetPresentValue() const {
    return parameter_ && expression_ ? ConvertFromHost(expression_->Evaluate()) : GetValue();
}

template <class T>
T VEQDynExpressionParameterHolder<T>::ReadFormula() const {
    return ConvertFromHost(parameter_->GetValue());
}

// With a distance power of 0, a mass power of 1 and a mass scale of 2, a formula value of 5 gives
// 5 * 1 * 2 = 10. For double, a parameter must be bound, since the factory is reached through it.
template <class T>
T VEQDynExpressionParameterHolder<T>::ConvertFromHost(double value) const {
    if constexpr (std::same_as<T, bool>) {
        return value != 0.0;
    } else {
        TYVDynFactory& factory = parameter_->GetExpressionManager()->GetFactory();
        return value * std::pow(factory.GetScaleDistance(), distancePower_) *
               std::pow(factory.GetScaleMass(), massPower_);
    }
}

template <class T>
void VEQDynExpressionParameterHolder<T>::BuildFunction(VEQDynFunctionFactory& factory, const VEQTYVString& name) {
    if (!expression_) return Base::BuildFunction(factory, name);
    const Real formula = Evaluate(factory, expression_->GetKJExpression());
    if constexpr (std::same_as<T, bool>) {
        // A formula value of 2 is thus false in the graph, though `ConvertFromHost` reads it as
        // true.
        this->function_ = formula == Constant(factory, 1);
    } else {
        this->function_ = formula;
    }
    this->function_->SetName(name);
}
template <class T>
void VEQDynExpressionParameterHolder<T>::RebuildFunction() {
    // Before the first `BuildFunction` there is nothing to replace. Afterwards the new node stays
    // in the same factory under the same name.
    if (!this->function_.IsNull()) BuildFunction(this->function_->GetFactory(), this->function_->GetName());
}

template <class T>
Real VEQDynExpressionParameterHolder<T>::Evaluate(VEQDynFunctionFactory& factory, VEQKJExpression* formula) const {
    Real value = CreateKJxEvaluator(factory, formula);
    // A power of 0 adds no node. For bool both powers stay 0, as their setters exist for double
    // only.
    if (distancePower_ != 0) value = value * pow(factory.GetDistanceScalingVariable(), distancePower_);
    if (massPower_ != 0) value = value * pow(factory.GetMassScalingVariable(), massPower_);
    return value;
}
template <class T>
VEQKJVariable* VEQDynExpressionParameterHolder<T>::FindTime() const {
    VEQDynFunctionFactory& factory = this->function_->GetFactory();
    return expression_ ? factory.FindFormulaVariable(*factory.GetTimeVariable()) : nullptr;
}

template <class T>
Real VEQDynExpressionParameterHolder<T>::BuildFirstDerivative() const requires std::same_as<T, double> {
    VEQDynFunctionFactory& factory = this->function_->GetFactory();
    const VEQKJVariable* time = FindTime();
    // Differentiation happens on the formula in the host's units, so the result goes through
    // `Evaluate` to get the same scaling as the formula itself.
    return time ? Evaluate(factory, expression_->GetFirstDerivative(time)) : Constant(factory, 0);
}
template <class T>
Real VEQDynExpressionParameterHolder<T>::BuildSecondDerivative() const requires std::same_as<T, double> {
    VEQDynFunctionFactory& factory = this->function_->GetFactory();
    const VEQKJVariable* time = FindTime();
    return time ? Evaluate(factory, expression_->GetSecondDerivative(time)) : Constant(factory, 0);
}

namespace {

/// A constant of integration keeps its value in the graph.
void FixConstant(VEQDynFunctionFactory& factory, VEQKJVariable& constant) {
    factory.MapVariable(constant, Constant(factory, constant.GetValue()));
}

}  // namespace

template <class T>
Real VEQDynExpressionParameterHolder<T>::BuildFirstIntegral() const requires std::same_as<T, double> {
    VEQDynFunctionFactory& factory = this->function_->GetFactory();
    VEQKJVariable* time = FindTime();
    // The function already includes the unit factors, so it is multiplied directly instead of
    // going through `Evaluate` again. A constant 3 gives 12 at time 4.
    if (!time) return this->function_ * factory.GetTimeVariable();
    // The order matters: the initial value settles the constant, which must be mapped into the
    // graph before the integral that contains it is translated. If sin(t) integrates to C -
    // cos(t), C has to be 1 for the integral to be 0 at time 0.
    expression_->SetFirstIntegralInitialValue(time, 0.0, 0.0);
    FixConstant(factory, *expression_->GetFirstConstant());
    return Evaluate(factory, expression_->GetFirstIntegral(time));
}
template <class T>
Real VEQDynExpressionParameterHolder<T>::BuildSecondIntegral() const requires std::same_as<T, double> {
    VEQDynFunctionFactory& factory = this->function_->GetFactory();
    VEQKJVariable* time = FindTime();
    // Half the square of the time: a constant 3 gives 3 * 0.5 * 4 * 4 = 24 at time 4.
    if (!time) return this->function_ * (0.5 * factory.GetTimeVariable() * factory.GetTimeVariable());
    expression_->SetSecondIntegralInitialValue(time, 0.0, 0.0, 0.0);
    // Two integrations leave two constants, and both need their value in the graph before the
    // translation.
    FixConstant(factory, *expression_->GetFirstConstant());
    FixConstant(factory, *expression_->GetSecondConstant());
    return Evaluate(factory, expression_->GetSecondIntegral(time));
}

template class VEQDynExpressionParameterHolder<bool>;
template class VEQDynExpressionParameterHolder<double>;
