/*
 * Builds functions that are true or false: constants, variables, comparisons of real functions and
 * the logic that joins them. The operators return graph functions, so a == b on two handles is
 * itself a function and not a bool. Three comparison rules and Not are enough for the six
 * comparison operators, which swap or negate to reach them.
 */
#include "FunctionGraph/Values/VEQDynBooleanFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"

template class VEQDynTypedFunction<VEQDynBooleanFunction, bool, eBoolean>;

namespace Operation {

struct Equal : Rule<eEqual, Boolean, Real, Real> {
    static bool Value(double a, double b) { return a == b; }
};
struct Lower : Rule<eLower, Boolean, Real, Real> {
    static bool Value(double a, double b) { return a < b; }
};
struct LowerOrEqual : Rule<eLowerOrEqual, Boolean, Real, Real> {
    static bool Value(double a, double b) { return a <= b; }
};
struct Not : Rule<eNot, Boolean, Boolean> {
    static bool Value(bool a) { return !a; }
};
struct And : Rule<eAnd, Boolean, Boolean, Boolean> {
    static bool Value(bool a, bool b) { return a && b; }
};
struct Or : Rule<eOr, Boolean, Boolean, Boolean> {
    static bool Value(bool a, bool b) { return a || b; }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Boolean = VEQDynFunctionPtr<VEQDynBooleanFunction>;

Boolean Constant(VEQDynFunctionFactory& factory, bool value) {
    return CreateConstantNode<VEQDynBooleanFunction>(factory, value);
}
// Any nonzero byte counts as true, so 1 and 2 give the same constant.
Boolean Constant(VEQDynFunctionFactory& factory, unsigned char value) {
    return Constant(factory, value != 0);
}
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>> CreateVariableBool(VEQDynFunctionFactory& factory,
                                                                                    bool value) {
    return CreateVariableNode<VEQDynVariableFunction<VEQDynBooleanFunction>>(factory, value);
}

Boolean operator==(const Real& a, const Real& b) {
    return CreateOperatorNode(Operation::Equal(), a, b);
}
Boolean operator!=(const Real& a, const Real& b) {
    return !(a == b);
}
Boolean operator<(const Real& a, const Real& b) {
    return CreateOperatorNode(Operation::Lower(), a, b);
}
Boolean operator<=(const Real& a, const Real& b) {
    return CreateOperatorNode(Operation::LowerOrEqual(), a, b);
}
Boolean operator>(const Real& a, const Real& b) {
    return b < a;
}
// Not written as !(a < b): with a NaN that would be true, while b <= a is false, as it is for
// plain doubles.
Boolean operator>=(const Real& a, const Real& b) {
    return b <= a;
}

Boolean operator!(const Boolean& a) {
    return CreateOperatorNode(Operation::Not(), a);
}
Boolean operator&&(const Boolean& a, const Boolean& b) {
    // An operand known to be true or false settles the result without a new node: x && true is x,
    // and x && false is the false operand.
    if (a->IsZero() || b->IsOne()) return a;
    if (b->IsZero() || a->IsOne()) return b;
    return CreateOperatorNode(Operation::And(), a, b);
}
Boolean operator||(const Boolean& a, const Boolean& b) {
    // The mirror image of the rule for &&: a true operand is the result, and a false one drops
    // out.
    if (a->IsOne() || b->IsZero()) return a;
    if (b->IsOne() || a->IsZero()) return b;
    return CreateOperatorNode(Operation::Or(), a, b);
}
