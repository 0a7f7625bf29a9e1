#pragma once

#include <TYVDynamics/VEQTYVString.h>

/// Text of an environment variable; empty when it is not set.
VEQTYVString VEQTYVGetEnv(const char* name);
/// The same as a number; 0 when it is not set or holds none.
int VEQTYVGetEnvI(const char* name);
double VEQTYVGetEnvF(const char* name);

/// File name with another extension (given without a dot); the empty text takes extension and dot away.
VEQTYVString VEQTYVChangeFileExt(const VEQTYVString& fileName, const VEQTYVString& extension);
