#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/VEQDynFunctions.h"

// Simplification of the basic operations, the same for all value types. A rule that needs to know more of a type stands
// in that type's `TryOwnRule`.

namespace {

using Function = VEQDynFunctionPtr<VEQDynFunction>;

Function Plain(VEQDynOperationEnum operation, VEQDynFunction& a, VEQDynFunction* b = nullptr,
               VEQDynFunction* condition = nullptr) {
    return a.CreateBasicNode(operation, b, condition);
}

bool IsOperation(const VEQDynFunction& f, VEQDynOperationEnum operation) {
    return f.GetOperation() == operation;
}

/// Operand i of an operation, as a function that can be returned.
Function Operand(VEQDynFunction& f, int i) {
    return Function(&f.Argument(i));
}

bool HaveSum(const VEQDynFunction& a, const VEQDynFunction& b) {
    // Positions in space and rigid inertias are multiplied but never added.
    return a.GetType() == b.GetType() && a.GetType() != ePlacement && a.GetType() != eInertia;
}

/// x y ± x z = x (y ± z) and y x ± z x = (y ± z) x, when the factors can be added; null otherwise.
template <class Combine>
Function Factorise(VEQDynFunction& a, VEQDynFunction& b, Combine&& combine) {
    if (!IsOperation(a, eProduct) || !IsOperation(b, eProduct)) return nullptr;
    if (&a.Argument(0) == &b.Argument(0) && HaveSum(a.Argument(1), b.Argument(1))) {
        return PlainProduct(a.Argument(0), *combine(a.Argument(1), b.Argument(1)));
    }
    if (&a.Argument(1) == &b.Argument(1) && HaveSum(a.Argument(0), b.Argument(0))) {
        return PlainProduct(*combine(a.Argument(0), b.Argument(0)), a.Argument(1));
    }
    return nullptr;
}

// Products are chains of factors: the leaves of a tree of products whose factors have the product's own type. Where two
// chains meet, an inverse cancels the factor it belongs to, and constants are multiplied once for all.

/// What stands left and right of the joint; null where nothing is left.
struct Sides {
    Function left;
    Function right;
};

bool IsChain(const VEQDynFunction& f) {
    return IsOperation(f, eProduct) && f.Argument(0).GetType() == f.GetType() && f.Argument(1).GetType() == f.GetType();
}

Function Join(const Function& a, const Function& b) {
    return !a ? b : !b ? a : PlainProduct(*a, *b);
}

Sides CancelInverses(VEQDynFunction& a, VEQDynFunction& b) {
    const Sides unchanged{Function(&a), Function(&b)};
    const bool leftIsChain = IsChain(a);
    // A number in front of b, itself perhaps a product of vectors, is no factor that a can meet.
    const bool rightIsProduct = IsOperation(b, eProduct) && b.Argument(0).GetType() == a.GetType();
    if (!leftIsChain && !rightIsProduct) {
        const bool isPair = (IsOperation(a, eInverse) && !IsOperation(b, eInverse) && &a.Argument(0) == &b) ||
                            (IsOperation(b, eInverse) && !IsOperation(a, eInverse) && &b.Argument(0) == &a);
        return isPair ? Sides() : unchanged;
    }
    if (!rightIsProduct) {
        const auto [left, right] = CancelInverses(a.Argument(1), b);
        return right ? unchanged : Sides{Join(Operand(a, 0), left), nullptr};
    }
    if (!leftIsChain) {
        const auto [left, right] = CancelInverses(a, b.Argument(0));
        return left ? unchanged : Sides{nullptr, Join(right, Operand(b, 1))};
    }
    const auto [left, right] = CancelInverses(a.Argument(1), b.Argument(0));
    if (left.GetFunction() == &a.Argument(1)) return unchanged;
    const Sides rest{Join(Operand(a, 0), left), Join(right, Operand(b, 1))};
    return left && right ? rest : CancelInverses(*rest.left, *rest.right);
}

bool EndsWithConstant(const VEQDynFunction* f) {
    while (IsChain(*f))
        f = &f->Argument(1);
    return f->IsConstant();
}
bool BeginsWithConstant(const VEQDynFunction* f) {
    while (IsChain(*f))
        f = &f->Argument(0);
    return f->IsConstant();
}

/// The constant factors at the beginning, and the rest.
Sides SplitLeadingConstants(VEQDynFunction& f) {
    if (f.IsConstant()) return {Function(&f), nullptr};
    if (!IsChain(f)) return {nullptr, Function(&f)};
    const auto [constants, rest] = SplitLeadingConstants(f.Argument(0));
    if (!constants) return {nullptr, Function(&f)};
    if (rest) return {constants, PlainProduct(*rest, f.Argument(1))};
    const auto [more, end] = SplitLeadingConstants(f.Argument(1));
    return {Join(constants, more), end};
}
/// The rest, and the constant factors at the end.
Sides SplitTrailingConstants(VEQDynFunction& f) {
    if (f.IsConstant()) return {nullptr, Function(&f)};
    if (!IsChain(f)) return {Function(&f), nullptr};
    const auto [rest, constants] = SplitTrailingConstants(f.Argument(1));
    if (!constants) return {Function(&f), nullptr};
    if (rest) return {PlainProduct(f.Argument(0), *rest), constants};
    const auto [begin, more] = SplitTrailingConstants(f.Argument(0));
    return {begin, Join(more, constants)};
}

}  // namespace

Function PlainProduct(VEQDynFunction& a, VEQDynFunction& b) {
    return b.CreateBasicNode(eProduct, &a, nullptr);
}

Function DynamicProduct(VEQDynFunction& a, VEQDynFunction& b) {
    if (a.IsOne()) return Function(&b);
    if (b.IsOne() && a.GetType() == b.GetType()) return Function(&a);
    if (Function own = a.TryOwnRule(eProduct, &b)) return own;

    const bool arePlacements = a.GetType() == ePlacement && b.GetType() == ePlacement;
    if ((a.IsZero() || b.IsZero()) && !arePlacements) {
        // Never the product of the values: 0 ln(0) is zero here.
        return a.GetType() == eReal ? b.CreateZero() : PlainProduct(a, b)->CreateZero();
    }
    if (IsOperation(b, eDivision) && &b.Argument(1) == &a) return Operand(b, 0);
    if (IsOperation(a, eDivision) && &a.Argument(1) == &b) return Operand(a, 0);
    if (IsOperation(a, eMinus)) return DynamicMinus(*DynamicProduct(a.Argument(0), b));
    if (IsOperation(b, eMinus)) return DynamicMinus(*DynamicProduct(a, b.Argument(0)));

    const bool areReal = a.GetType() == eReal && b.GetType() == eReal;
    const auto [left, right] = areReal ? Sides{Function(&a), Function(&b)} : CancelInverses(a, b);
    if (!left && !right) return PlainProduct(a, b)->CreateOne();
    if (!left || !right) return left ? left : right;

    const bool constantsMeet = IsChain(*right) ? EndsWithConstant(left.Get()) && BeginsWithConstant(right.Get())
                                               : right->IsConstant() && EndsWithConstant(left.Get());
    if (constantsMeet) {
        const auto [begin, leftConstant] = SplitTrailingConstants(*left);
        const auto [rightConstant, end] = SplitLeadingConstants(*right);
        return Join(Join(begin, PlainProduct(*leftConstant, *rightConstant)), end);
    }
    return areReal && right->GetIdx() < left->GetIdx() ? PlainProduct(*right, *left) : PlainProduct(*left, *right);
}

Function DynamicSum(VEQDynFunction& a, VEQDynFunction& b) {
    if (a.IsZero()) return Function(&b);
    if (b.IsZero()) return Function(&a);
    if (Function own = a.TryOwnRule(eSum, &b)) return own;
    if (a.GetFactory().GetAutoFactoriseSum()) {
        if (Function product = Factorise(a, b, DynamicSum)) return product;
    }
    return a.GetIdx() < b.GetIdx() ? Plain(eSum, a, &b) : Plain(eSum, b, &a);
}

Function DynamicDifference(VEQDynFunction& a, VEQDynFunction& b) {
    if (a.IsZero()) return DynamicMinus(b);
    if (b.IsZero()) return Function(&a);
    if (&a == &b) return a.CreateZero();
    if (IsOperation(b, eMinus)) return DynamicSum(a, b.Argument(0));
    if (IsOperation(a, eMinus)) return DynamicMinus(*DynamicSum(a.Argument(0), b));
    if (Function product = Factorise(a, b, DynamicDifference)) return product;
    const Function minusB = DynamicMinus(b);
    return a.GetIdx() < b.GetIdx() ? Plain(eSum, a, minusB.Get()) : Plain(eSum, *minusB, &a);
}

Function DynamicMinus(VEQDynFunction& a) {
    if (a.IsZero()) return Function(&a);
    if (IsOperation(a, eMinus)) return Operand(a, 0);
    return Plain(eMinus, a);
}

Function DynamicInverse(VEQDynFunction& a) {
    if (a.IsOne()) return Function(&a);
    if (a.GetType() == eReal) return Inverse(VEQDynFunctionPtr<VEQDynRealFunction>::Cast(&a));
    if (IsOperation(a, eInverse)) return Operand(a, 0);
    if (IsOperation(a, eProduct)) {
        const bool isScaled = a.Argument(0).GetType() == eReal;
        const Function x = DynamicInverse(a.Argument(0));
        const Function y = DynamicInverse(a.Argument(1));
        return isScaled ? DynamicProduct(*x, *y) : DynamicProduct(*y, *x);
    }
    return Plain(eInverse, a);
}

Function DynamicTranspose(VEQDynFunction& a) {
    if (Function own = a.TryOwnRule(eTranspose, nullptr)) return own;
    return Plain(eTranspose, a);
}

Function DynamicIfThenElse(VEQDynFunction& condition, VEQDynFunction& a, VEQDynFunction& b) {
    if (condition.IsOne()) return Function(&a);
    if (condition.IsZero()) return Function(&b);
    if (&a == &b) return Function(&a);
    if (IsOperation(condition, eNot)) return DynamicIfThenElse(condition.Argument(0), b, a);
    return Plain(eIfThenElse, a, &b, &condition);
}
