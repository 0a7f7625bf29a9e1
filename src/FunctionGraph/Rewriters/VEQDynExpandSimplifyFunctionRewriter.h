#pragma once

#include <unordered_map>

#include "FunctionGraph/Rewriters/VEQDynTracingFunctionRewriter.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

/// Takes products into the sums of vectors that they are made with, M (b + c) = M b + M c, and cancels opposite terms.
/// The opposite of `VEQDynTryFactoriseFunctionRewriter`. Every vector is compared with what takes its place; when their
/// values differ, standard output tells.
///
/// Each partial sum is searched for opposite terms by itself, so a chain of n vectors takes n² steps.
class VEQDynExpandSimplifyFunctionRewriter final : public VEQDynTracingFunctionRewriter {
public:
    using VEQDynTracingFunctionRewriter::VEQDynTracingFunctionRewriter;

    VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) override;

private:
    using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
    using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;

    VEQDynFunctionPtr<VEQDynFunction> Replace(const VEQDynFunctionPtr<VEQDynFunction>& rebuilt) override;
    Vector Expand(const Vector& v);
    Vector ExpandProduct(const Vector& product);
    /// Whether the function or one below it is named after an inertia, which is no rotation even where it looks like
    /// one.
    bool IsInertia(const VEQDynFunction& f);

    std::unordered_map<int, bool> isInertia_;  // by index
};
