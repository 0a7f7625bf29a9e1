#pragma once

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

/// Writes what placements, spatial vectors and inertias do to each other with 3x3 matrices and 3-vectors alone.
class VEQDynHighLevelFunctionRewriter final : public VEQDynFunctionRewriter {
public:
    /// A trace draws every function before and after; see `DumpDot`.
    explicit VEQDynHighLevelFunctionRewriter(bool trace = false) : trace_(trace) {}

    VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) override;

private:
    bool trace_;
};
