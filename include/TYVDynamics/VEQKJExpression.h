#pragma once

#include <array>
#include <memory>
#include <vector>

#include <TYVDynamics/VEQTYVString.h>

class ExpressionProgram;
class VEQKJFactory;
class VEQKJVariable;

/// What an expression makes of its operands. Truth values are 1 and 0; every other number counts as true.
enum VEQKJExpressionType {
    eKJConstant,
    eKJVariable,

    eKJSum,
    eKJDifference,
    eKJProduct,
    eKJQuotient,
    eKJPower,
    eKJAtan2,  // ordinate first
    eKJMod,    // remainder with the sign of the divisor
    eKJMax,
    eKJEqual,
    eKJLess,
    eKJLessEqual,
    eKJAnd,
    eKJOr,

    eKJIfThenElse,
    eKJIntegral,  // its operand is the upper limit; the lower one is 0

    // One operand, for `VEQKJFactory::CreateUnaryOperator`.
    eKJNegation = 45,
    eKJNot,
    eKJAbs,
    eKJSqrt,  // 0 below 0
    eKJExp,
    eKJLn,
    eKJSin,
    eKJCos,
    eKJTan,
    eKJAsin,
    eKJAcos,
};

/// Number, whole number or truth value, for constants and variables.
class VEQKJValue {
public:
    VEQKJValue(bool value) : value_(value) {}
    VEQKJValue(int value) : value_(value) {}
    VEQKJValue(double value) : value_(value) {}

    double GetReal() const { return value_; }

private:
    double value_;
};

/// A formula over variables, made by a factory and owned by it. It never changes, and equal formulas of one factory are
/// one object, so addresses tell whether two are equal.
///
/// Evaluation writes notes into the expression: use the formulas of one factory on one thread at a time.
class VEQKJExpression {
public:
    virtual ~VEQKJExpression();
    VEQKJExpression(const VEQKJExpression&) = delete;
    VEQKJExpression& operator=(const VEQKJExpression&) = delete;

    VEQKJFactory& GetFactory() const { return factory_; }
    VEQKJExpressionType GetType() const { return type_; }
    int GetNbOperands() const { return nbOperands_; }
    VEQKJExpression* GetOperand(int i) const { return operands_[static_cast<std::size_t>(i)]; }
    /// Value of a constant.
    double GetConstant() const { return constant_; }

    /// Value for the variables as they are now.
    double Eval() const;

    /// Partial derivative. At a kink or a jump it is the derivative of one of the two sides, or 0 between them.
    VEQKJExpression* Differentiate(const VEQKJVariable* variable);
    /// An antiderivative; add a constant of your own. Where no closed form is known, the value is computed by
    /// quadrature from 0 on, or from where a choice switches to the formula, so it must be defined there.
    VEQKJExpression* Integrate(VEQKJVariable* variable);
    /// This formula with another one in the variable's place.
    VEQKJExpression* ReplaceVar(const VEQKJVariable* variable, VEQKJExpression* by);

    /// The variables that appear, each once, in the order of their first appearance.
    const std::vector<VEQKJVariable*>& GetPresentVariables() const;
    /// The same as an array that the caller gives back with `free`; returns their number.
    int FindPresentVariables(VEQKJVariable**& variables) const;

protected:
    using Operands = std::array<VEQKJExpression*, 3>;
    /// Operands end with the first null.
    VEQKJExpression(VEQKJFactory& factory, VEQKJExpressionType type, const Operands& operands, double constant = 0.0);

private:
    friend class VEQKJFactory;

    const ExpressionProgram& GetProgram() const;

    VEQKJFactory& factory_;
    VEQKJExpressionType type_;
    int nbOperands_;
    Operands operands_;
    double constant_;
    mutable std::unique_ptr<ExpressionProgram> program_;  // made by the first evaluation
};

/// A named number that formulas refer to. Two variables are two objects, whatever their names.
class VEQKJVariable final : public VEQKJExpression {
public:
    const VEQTYVString& GetName() const { return name_; }
    const char* GetStrName() const { return name_.str(); }
    void SetName(const VEQTYVString& name) { name_ = name; }

    double GetValue() const { return value_; }
    /// Formulas use the value from their next evaluation on. A new variable is 0.
    void SetValue(const VEQKJValue& value) { value_ = value.GetReal(); }

private:
    friend class VEQKJFactory;
    explicit VEQKJVariable(VEQKJFactory& factory) : VEQKJExpression(factory, eKJVariable, {}) {}

    VEQTYVString name_;
    double value_ = 0.0;
};
