#pragma once

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

/// Rewriter that can tell on standard output what it makes of each function, with drawings in files (see `DumpDot`).
class VEQDynTracingFunctionRewriter : public VEQDynFunctionRewriter {
public:
    explicit VEQDynTracingFunctionRewriter(bool trace = false) : trace_(trace) {}

    VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) override;

protected:
    /// What takes the place of a function that has been rebuilt over its rewritten arguments.
    virtual VEQDynFunctionPtr<VEQDynFunction> Replace(const VEQDynFunctionPtr<VEQDynFunction>& rebuilt) = 0;

private:
    bool trace_;
};
