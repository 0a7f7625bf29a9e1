#pragma once

#include <array>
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

    using Formula = VEQKJExpression*;

    VEQKJVariable* CreateVariable();

    Formula CreateRealConstant(double value);
    Formula CreateIntegerConstant(int value) { return CreateRealConstant(value); }
    Formula CreateConstant(const VEQKJValue& value) { return CreateRealConstant(value.GetReal()); }
    Formula GetZero() const { return zero_; }
    Formula GetOne() const { return one_; }
    Formula GetMinusOne() const { return minusOne_; }

    /// Any operation of the following list by its type, with as many operands as it needs.
    Formula Create(VEQKJExpressionType type, const std::array<Formula, 3>& operands);

    Formula CreateSum(Formula a, Formula b) { return Create(eKJSum, {a, b}); }
    Formula CreateDifference(Formula a, Formula b) { return Create(eKJDifference, {a, b}); }
    Formula CreateProduct(Formula a, Formula b) { return Create(eKJProduct, {a, b}); }
    Formula CreateQuotient(Formula a, Formula b) { return Create(eKJQuotient, {a, b}); }
    Formula CreatePower(Formula base, Formula exponent) { return Create(eKJPower, {base, exponent}); }
    Formula CreateAtan2(Formula y, Formula x) { return Create(eKJAtan2, {y, x}); }
    /// What is left of x when whole divisors are taken away: from 0 to below the divisor, also for a negative x.
    Formula CreateMod(Formula x, Formula divisor) { return Create(eKJMod, {x, divisor}); }
    Formula CreateMax(Formula a, Formula b) { return Create(eKJMax, {a, b}); }

    /// Types from `eKJNegation` on; null for the others.
    Formula CreateUnaryOperator(VEQKJExpressionType type, Formula x) {
        return type >= eKJNegation ? Create(type, {x}) : nullptr;
    }
    Formula CreateAbs(Formula x) { return Create(eKJAbs, {x}); }
    /// 0 for a negative x, where rounding may have led a root that should be 0.
    Formula CreateSqrt(Formula x) { return Create(eKJSqrt, {x}); }
    Formula CreateExp(Formula x) { return Create(eKJExp, {x}); }
    Formula CreateLn(Formula x) { return Create(eKJLn, {x}); }
    Formula CreateSin(Formula x) { return Create(eKJSin, {x}); }
    Formula CreateCos(Formula x) { return Create(eKJCos, {x}); }
    Formula CreateTan(Formula x) { return Create(eKJTan, {x}); }
    Formula CreateAsin(Formula x) { return Create(eKJAsin, {x}); }
    Formula CreateAcos(Formula x) { return Create(eKJAcos, {x}); }

    Formula CreateEqual(Formula a, Formula b) { return Create(eKJEqual, {a, b}); }
    Formula CreateLess(Formula a, Formula b) { return Create(eKJLess, {a, b}); }
    Formula CreateLessEqual(Formula a, Formula b) { return Create(eKJLessEqual, {a, b}); }
    Formula CreateNot(Formula a) { return Create(eKJNot, {a}); }
    Formula CreateAnd(Formula a, Formula b) { return Create(eKJAnd, {a, b}); }
    Formula CreateOr(Formula a, Formula b) { return Create(eKJOr, {a, b}); }
    Formula CreateIfThenElse(Formula condition, Formula then, Formula otherwise) {
        return Create(eKJIfThenElse, {condition, then, otherwise});
    }

    /// Integral of the expression over the variable, from 0 to the limit, computed by quadrature. More than once: the
    /// integral of the integral, and so on; null for no time at all, and for more than 170 times, whose factorial is no
    /// number any more. Use `VEQKJExpression::Integrate` to get a closed form where there is one.
    Formula CreateIntegral(Formula integrand, const VEQKJVariable* variable, Formula limit, int times = 1);

    /// The expression, which may come from another factory, made anew in this one. Variables that the map names are
    /// replaced, all at once; the others stay the same objects.
    using Replacements = std::unordered_map<const VEQKJVariable*, VEQKJExpression*>;
    Formula CloneExpression(Formula expression, const Replacements& replacements = {});

    /// Null for a null expression. The factory owns the equation until it is removed.
    VEQKJEquation* AddEquation(Formula expression, VEQKJEquationType type, Formula rightSide = nullptr);
    /// Null when there is none with this identifier.
    VEQKJEquation* GetEquation(int id) const;
    void RemoveEquation(VEQKJEquation* equation);

private:
    struct Storage;

    Formula ClonePart(Formula part, const std::unordered_map<Formula, Formula>& cloneOf,
                      const Replacements& replacements);
    VEQKJVariable* ChooseIntegrationVariable(Formula integrand, const VEQKJVariable* variable);
    std::unique_ptr<Storage> storage_;
    Formula zero_;
    Formula one_;
    Formula minusOne_;
};
