#pragma once

#include <fstream>
#include <iostream>
#include <memory>

/// Diagnostic text of a host program, with a level. The caller compares levels before it writes:
///
///     if (tracer.GetLevel() >= 2) tracer.GetTraceStream(2) << "step done\n";
class VEQDynTracer {
public:
    /// Sets the level; −1 takes it from the environment variable VEQDynTraceLevel. With a level other than 0, output
    /// goes to a new file `name`.log from now on; it is dropped when that file cannot be opened.
    void SetDebugMode(int level, const char* name);
    /// 0 means that nothing is to be traced.
    int GetLevel() const { return level_; }

    /// Number of blanks after the level.
    void SetIndentation(int width) { indentation_ = width; }

    /// Begins a line with "[level] " and the indentation; the caller writes the rest.
    std::ostream& GetTraceStream(int level);

private:
    int indentation_ = 0;
    int level_ = 0;
    std::unique_ptr<std::ofstream> log_;  // null: standard output
};
