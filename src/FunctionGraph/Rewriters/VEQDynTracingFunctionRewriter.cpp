/*
 * Splits a rewrite into two steps: `Do` rebuilds the function over its rewritten arguments, then
 * `Replace` of the derived class decides what takes its place. With the trace on, each step is
 * told and drawn; the result does not depend on it.
 */
#include "FunctionGraph/Rewriters/VEQDynTracingFunctionRewriter.h"

#include "FunctionGraph/FunctionDumps.h"
#include "Support/VEQTYVStream.h"

using Function = VEQDynFunctionPtr<VEQDynFunction>;

Function VEQDynTracingFunctionRewriter::Do(Function function) {
    const auto tell = [&function](const char* what) {
        VEQTYVStream(stdout) << what << function->GetName() << " F" << function->GetIdx() << "\n";
    };
    if (trace_) tell("Do ");
    const Function rebuilt = function->Rewrite(*this);
    if (trace_) TraceFunction("Before my rewrite", rebuilt);
    const Function rewritten = Replace(rebuilt);
    if (trace_) {
        tell("EndDo ");
        TraceFunction("After Rewrite", rewritten);
        if (function->GetName().find("Ci2") >= 0) trace_ = false;  // a trace goes up to the function of this name
    }
    return rewritten;
}
