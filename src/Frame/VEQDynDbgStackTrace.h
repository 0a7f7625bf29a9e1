#pragma once

#include <cstdio>
#include <memory>

/// The calls that led to a place in the program.
class VEQDynDbgStackTrace {
public:
    virtual ~VEQDynDbgStackTrace() = default;
    /// Remembers the caller and those above it, without the first `skip` of them, at most min(count, 100). Returns
    /// their number.
    virtual int Capture(int skip, int count) = 0;
    /// Writes a line for each call whose source line is known. The outermost call has number 0.
    virtual void Print(std::FILE* stream) const = 0;
};

std::unique_ptr<VEQDynDbgStackTrace> createStackTracer();
