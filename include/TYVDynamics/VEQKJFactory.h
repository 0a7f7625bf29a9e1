#pragma once

#include <memory>
#include <unordered_map>

#include <TYVDynamics/VEQKJEquation.h>
#include <TYVDynamics/VEQKJExpression.h>

/// Makes formulas, and owns all that it makes: it must outlive every object that uses one of them.
///
///     VEQKJFactory formulas;
///     VEQKJVariable* t = formulas.CreateVariable();
///     t->SetName("t");
///     VEQKJExpression* swing = formulas.CreateProduct(formulas.CreateRealConstant(0.2), formulas.CreateSin(t));
///     t->SetValue(1.5);
///     double now = swing->Eval();
///     double rate = swing->Differentiate(t)->Eval();
///
/// Constants are computed, and neutral elements left out, as the formula is built; nothing else is rearranged. An
/// operation with a null operand gives null.
class VEQKJFactory {
public:
    VEQKJFactory();
    ~VEQKJFactory();
    VEQKJFactory(const VEQKJFactory&) = delete;
    VEQKJFactory& operator=(const VEQKJFactory&) = delete;

    VEQKJVariable* CreateVariable();

    VEQKJExpression* CreateRealConstant(double value);
    VEQKJExpression* CreateIntegerConstant(int value) { return CreateRealConstant(value); }
    VEQKJExpression* CreateConstant(const VEQKJValue& value) { return CreateRealConstant(value.GetReal()); }
    VEQKJExpression* GetZero() const { return zero_; }
    VEQKJExpression* GetOne() const { return one_; }
    VEQKJExpression* GetMinusOne() const { return minusOne_; }

    VEQKJExpression* CreateSum(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateDifference(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateProduct(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateQuotient(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreatePower(VEQKJExpression* base, VEQKJExpression* exponent);
    VEQKJExpression* CreateAtan2(VEQKJExpression* y, VEQKJExpression* x);
    /// Remainder of x with the sign of the divisor: from 0 to below it.
    VEQKJExpression* CreateMod(VEQKJExpression* x, VEQKJExpression* divisor);
    VEQKJExpression* CreateMax(VEQKJExpression* a, VEQKJExpression* b);

    /// Types from `eKJNegation` on; null for the others.
    VEQKJExpression* CreateUnaryOperator(VEQKJExpressionType type, VEQKJExpression* x);
    VEQKJExpression* CreateAbs(VEQKJExpression* x) { return CreateUnaryOperator(eKJAbs, x); }
    VEQKJExpression* CreateSqrt(VEQKJExpression* x) { return CreateUnaryOperator(eKJSqrt, x); }
    VEQKJExpression* CreateExp(VEQKJExpression* x) { return CreateUnaryOperator(eKJExp, x); }
    VEQKJExpression* CreateLn(VEQKJExpression* x) { return CreateUnaryOperator(eKJLn, x); }
    VEQKJExpression* CreateSin(VEQKJExpression* x) { return CreateUnaryOperator(eKJSin, x); }
    VEQKJExpression* CreateCos(VEQKJExpression* x) { return CreateUnaryOperator(eKJCos, x); }
    VEQKJExpression* CreateTan(VEQKJExpression* x) { return CreateUnaryOperator(eKJTan, x); }
    VEQKJExpression* CreateAsin(VEQKJExpression* x) { return CreateUnaryOperator(eKJAsin, x); }
    VEQKJExpression* CreateAcos(VEQKJExpression* x) { return CreateUnaryOperator(eKJAcos, x); }

    VEQKJExpression* CreateEqual(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateLess(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateLessEqual(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateNot(VEQKJExpression* a) { return CreateUnaryOperator(eKJNot, a); }
    VEQKJExpression* CreateAnd(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateOr(VEQKJExpression* a, VEQKJExpression* b);
    VEQKJExpression* CreateIfThenElse(VEQKJExpression* condition, VEQKJExpression* then, VEQKJExpression* otherwise);

    /// The expression, which may come from another factory, made anew in this one. Variables that the map names are
    /// replaced, all at once; the others stay the same objects.
    using Replacements = std::unordered_map<const VEQKJVariable*, VEQKJExpression*>;
    VEQKJExpression* CloneExpression(const VEQKJExpression* expression, const Replacements& replacements = {});

    /// Null for a null expression. The factory owns the equation until it is removed.
    VEQKJEquation* AddEquation(VEQKJExpression* expression, VEQKJEquationType type,
                               VEQKJExpression* rightSide = nullptr);
    /// Null when there is none with this identifier.
    VEQKJEquation* GetEquation(int id) const;
    void RemoveEquation(VEQKJEquation* equation);

private:
    friend class ExpressionCalculus;
    struct Storage;

    VEQKJExpression* Create(VEQKJExpressionType type, VEQKJExpression* a, VEQKJExpression* b = nullptr,
                            VEQKJExpression* c = nullptr, double number = 0.0);

    std::unique_ptr<Storage> storage_;
    VEQKJExpression* zero_;
    VEQKJExpression* one_;
    VEQKJExpression* minusOne_;
};
