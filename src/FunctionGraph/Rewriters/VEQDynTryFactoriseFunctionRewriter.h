#pragma once

#include "FunctionGraph/Rewriters/VEQDynTracingFunctionRewriter.h"

/// Takes out what the two terms of a sum of vectors share: a × b + a × c = a × (b + c), M b − M c = M (b − c). The
/// opposite of `VEQDynExpandSimplifyFunctionRewriter`.
class VEQDynTryFactoriseFunctionRewriter final : public VEQDynTracingFunctionRewriter {
public:
    using VEQDynTracingFunctionRewriter::VEQDynTracingFunctionRewriter;

private:
    VEQDynFunctionPtr<VEQDynFunction> Replace(const VEQDynFunctionPtr<VEQDynFunction>& rebuilt) override;
};
