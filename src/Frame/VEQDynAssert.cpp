/*
 * Reports failed assertions and null pointers, both with the call stack. A failed assertion ends
 * the process with code 100 in the development stage and otherwise lets the caller go on. A null
 * pointer does not end it; the result true tells the caller to handle the case.
 */
#include <TYVDynamics/VEQDynAssert.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "Frame/VEQDynDbgStackTrace.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

// Skipping one call leaves this function out of the trace. If it were inlined, it would have no
// frame and the skip would drop its caller instead.
[[gnu::noinline]] void PrintStack() {
    const auto tracer = createStackTracer();
    tracer->Capture(1, 100);
    tracer->Print(stdout);
}

bool IsDevelopmentStage() {
    // Read once, so later changes of the environment have no effect.
    static const bool isDevelopmentStage = [] {
        const char* stage = std::getenv(Listed("VEQDevelopmentStage"));
        return stage && std::strcmp(stage, "TRUE") == 0;
    }();
    return isDevelopmentStage;
}

}  // namespace

void VEQDynAssert(const char* condition, const char* file, int line) {
    // Markup, so that the report stands out in logs that are read in a browser.
    PrintOut(
        "<div style='border:1px black dashed;background:#ffd9b3'><pre>\n"
        "### TYVDyn assertion failed (%s)\n"
        "### in file %s, line %d\n"
        "### create a breakpoint in 'VEQDynAssert' function\n\n",
        condition, file, line);
    PrintStack();
    if (!IsDevelopmentStage()) {
        PrintOut("to stop program on assert , <b> set VEQDevelopmentStageEnabled=TRUE  </b>\n");
        PrintOut("(the environment variable VEQDevelopmentStage)\n");
    }
    PrintOut("</pre></div>\n");
    std::fflush(stdout);
    if (IsDevelopmentStage()) std::exit(100);
}

bool VEQDynNullPtr(const void* pointer, const char* expression, const char* file, int line) {
    if (pointer) return false;
    PrintOut(
        "### A nullptr pointer has been met (%s)\n"
        "### in file %s, line %d\n"
        "### create a breakpoint in 'VEQDynNullPtr' function\n",
        expression, file, line);
    PrintStack();
    std::fflush(stdout);
    return true;
}
