#pragma once

// Reports for the assertions of host programs, written to standard output with the calls that led there.

/// Reports a condition that does not hold. Ends the process with code 100 when the environment variable
/// VEQDevelopmentStage is "TRUE" at the first report, otherwise returns.
void VEQDynAssert(const char* condition, const char* file, int line);

/// Whether the pointer is null; reports it if so.
bool VEQDynNullPtr(const void* pointer, const char* expression, const char* file, int line);
