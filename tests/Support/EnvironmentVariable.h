#pragma once

#include <cstdlib>

/// Sets a variable for the length of a test.
class EnvironmentVariable {
public:
    EnvironmentVariable(const char* name, const char* text) : name_(name) { setenv(name, text, 1); }
    ~EnvironmentVariable() { unsetenv(name_); }
    EnvironmentVariable(const EnvironmentVariable&) = delete;
    EnvironmentVariable& operator=(const EnvironmentVariable&) = delete;

private:
    const char* name_;
};
