#pragma once

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

/// Writes vectors, matrices and quaternions component by component, so that every number becomes an expression of
/// numbers alone. The components of a variable become new variables, which are 0.
class VEQDynFunctionExpander final : public VEQDynFunctionRewriter {
public:
    VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) override;
};
