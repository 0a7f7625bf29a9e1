/*
 * Looks at one sum of two 3-vectors at a time, after its arguments have been rewritten, and tries
 * to take out a shared part. `FactoriseSum` handles terms of equal form and passes a term under a
 * minus on to `FactoriseDifference`. Null from either means that nothing was found, and the sum
 * stays.
 */
#include "FunctionGraph/Rewriters/VEQDynTryFactoriseFunctionRewriter.h"

#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

namespace {

using Function = VEQDynFunctionPtr<VEQDynFunction>;
using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

Vector Argument(const Vector& f, int i) {
    return f->GetTypedArgument<VEQDynVector3Function>(i);
}
bool AreBoth(const Vector& a, const Vector& b, VEQDynOperationEnum operation) {
    return a->GetOperation() == operation && b->GetOperation() == operation;
}

/// x − z, or null when they share nothing.
Vector FactoriseDifference(const Vector& x, const Vector& z) {
    if (AreBoth(x, z, eOuterProduct)) {
        const Vector x0 = Argument(x, 0), x1 = Argument(x, 1), z0 = Argument(z, 0), z1 = Argument(z, 1);
        // The cross product changes sign when its factors are swapped, so a × b − b × c = a × b +
        // c × b = (a + c) × b.
        if (x1.Is(z0)) return (x0 + z1) ^ x1;
        if (x0.Is(z0)) return x0 ^ (x1 - z1);
        if (x1.Is(z1)) return (x0 - z0) ^ x1;
        if (x0.Is(z1)) return x0 ^ (x1 + z0);
    }
    // A matrix counts as shared only when both products hold the same function object. The type
    // check keeps out products with another kind of left factor.
    if (AreBoth(x, z, eProduct) && x->Argument(0).GetType() == eMatrix3x3 && &x->Argument(0) == &z->Argument(0)) {
        return x->GetTypedArgument<VEQDynMatrix3x3Function>(0) * (Argument(x, 1) - Argument(z, 1));
    }
    return nullptr;
}

/// a + b, or null when they share nothing.
Vector FactoriseSum(const Vector& a, const Vector& b) {
    // Must come before the difference cases, where a term that is still a minus matches no product
    // and gives null.
    if (AreBoth(a, b, eMinus)) return -(Argument(a, 0) + Argument(b, 0));
    if (AreBoth(a, b, eOuterProduct)) {
        const Vector a0 = Argument(a, 0), a1 = Argument(a, 1), b0 = Argument(b, 0), b1 = Argument(b, 1);
        if (a0.Is(b0)) return a0 ^ (a1 + b1);
        if (a1.Is(b1)) return (a0 + b0) ^ a1;
    }
    if (b->GetOperation() == eMinus) return FactoriseDifference(a, Argument(b, 0));
    if (a->GetOperation() == eMinus) return FactoriseDifference(b, Argument(a, 0));
    return nullptr;
}

}  // namespace

Function VEQDynTryFactoriseFunctionRewriter::Replace(const Function& rebuilt) {
    if (rebuilt->GetType() != eVector3 || rebuilt->GetOperation() != eSum) return rebuilt;
    const Vector sum = Vector::Cast(rebuilt);
    const Vector product = FactoriseSum(Argument(sum, 0), Argument(sum, 1));
    return product ? product : sum;
}
