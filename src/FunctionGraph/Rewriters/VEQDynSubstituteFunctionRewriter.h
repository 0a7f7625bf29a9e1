#pragma once

#include <unordered_map>

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

/// Puts functions in the place of others, all at once: a substitute is not searched for other functions to replace, so
/// x can become x + 1.
class VEQDynSubstituteFunctionRewriter final : public VEQDynFunctionRewriter {
public:
    /// Enter all pairs before the first `LinearDo`. False when the function has a substitute already, which it keeps.
    bool AddSubstitution(const VEQDynFunctionPtr<VEQDynFunction>& function,
                         const VEQDynFunctionPtr<VEQDynFunction>& substitute);

    VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) override;

    VEQDynFunctionPtr<VEQDynFunction> RewriteRebuilt(const VEQDynFunctionPtr<VEQDynFunction>& rebuilt) override;

private:
    std::unordered_map<int, VEQDynFunctionPtr<VEQDynFunction>> substitutes_;  // by index
};
