#pragma once

#include <concepts>

#include "FunctionGraph/VEQDynFunction.h"
#include "Support/VEQTYV3x3Matrix.h"

class VEQDynExpression;
class VEQDynInputForExpression;
class VEQDynMatrix3x3Function;
class VEQDynRealFunction;
class VEQDynVector3Function;
class VEQKJExpression;
class VEQKJVariable;

// Functions with values of a parameter's type; nothing is defined.
VEQDynBooleanFunction* FunctionOfParameter(bool);
VEQDynRealFunction* FunctionOfParameter(double);
VEQDynVector3Function* FunctionOfParameter(const VEQTYV3Vector&);
VEQDynMatrix3x3Function* FunctionOfParameter(const VEQTYV3x3Matrix&);

/// Parameter of a model object, such as a stiffness: a number that the host sets and, while the equations of motion are
/// written as functions, a variable in them that follows it. T is bool, double, a vector or a 3x3 matrix.
template <class T>
class VEQDynParameterHolder {
public:
    using Function = VEQDynFunctionPtr<std::remove_pointer_t<decltype(FunctionOfParameter(T()))>>;

    VEQDynParameterHolder() = default;
    explicit VEQDynParameterHolder(const T& value) : value_(value) {}

    T GetValue() const { return function_.IsNull() ? value_ : ReadFunction(); }
    void SetValue(const T& value);

    /// What stands for the parameter in the equations; null when there are none.
    const Function& GetFunction() const { return function_; }
    void BuildFunction(VEQDynFunctionFactory& factory, const VEQTYVString& name);
    void ResetFunction() { function_ = nullptr; }

protected:
    T ReadFunction() const;

    T value_{};
    Function function_;
};

extern template class VEQDynParameterHolder<bool>;
extern template class VEQDynParameterHolder<double>;
extern template class VEQDynParameterHolder<VEQTYV3Vector>;
extern template class VEQDynParameterHolder<VEQTYV3x3Matrix>;

/// Parameter that a formula of the host can drive: then this is what the equations and all readers see, and the value
/// that the host has set waits. T is bool or double. A formula switches something on for readers where it is not 0, in
/// the equations where it is 1.
///
/// Formulas are written in the host's units. The powers of length and mass in the unit of a double turn its formula
/// into implementation units: a stiffness, say, has the mass once and no length.
template <class T>
class VEQDynExpressionParameterHolder : public VEQDynParameterHolder<T> {
    using Base = VEQDynParameterHolder<T>;
    using Real = VEQDynFunctionPtr<VEQDynRealFunction>;

public:
    using Base::Base;

    /// Takes the formula and the parameter that it is bound to, or a null formula to be rid of it. They must live until
    /// then. Tells whether the value may be another one now; the units of the formula have to be set before.
    bool SetExpressionParameter(VEQDynInputForExpression* parameter, VEQDynExpression* expression);
    void SetDistanceUnitPower(int power) requires std::same_as<T, double>;
    void SetMassUnitPower(int power) requires std::same_as<T, double>;

    /// Whether a formula drives it.
    bool IsDriven() const { return parameter_; }
    T GetValue() const { return parameter_ ? ReadFormula() : Base::GetValue(); }
    /// What the formula gives for this very moment: of a motor's target, `GetValue` tells the end of the step.
    T GetPresentValue() const;
    void BuildFunction(VEQDynFunctionFactory& factory, const VEQTYVString& name);

    // The parameter over time, as functions of the graph that it has its function in. Integrals are 0 at time 0.
    // Without a formula the parameter counts as constant.

    Real BuildFirstDerivative() const requires std::same_as<T, double>;
    Real BuildSecondDerivative() const requires std::same_as<T, double>;
    Real BuildFirstIntegral() const requires std::same_as<T, double>;
    Real BuildSecondIntegral() const requires std::same_as<T, double>;

private:
    T ReadFormula() const;
    T ConvertFromHost(double value) const;
    void RebuildFunction();
    /// The formula's function, in implementation units.
    Real Evaluate(VEQDynFunctionFactory& factory, VEQKJExpression* formula) const;
    /// The time in the host's formulas; null when there is no formula or nothing is bound to the time.
    VEQKJVariable* FindTime() const;

    VEQDynInputForExpression* parameter_ = nullptr;
    VEQDynExpression* expression_ = nullptr;
    int distancePower_ = 0;
    int massPower_ = 0;
};

extern template class VEQDynExpressionParameterHolder<bool>;
extern template class VEQDynExpressionParameterHolder<double>;
