#pragma once

#include <TYVDynamics/VEQDynXYZWAutoSwap.h>

#include <algorithm>
#include <cmath>

#include "Frame/UnitScaling.h"

// Values as they cross the border between a host and the library: variables and arrays out there, vectors and
// quaternions in here.

/// Null reads as zero.
inline VEQTYV3Vector ReadVector(const double* values) {
    return values ? VEQTYV3Vector(values[0], values[1], values[2]) : VEQTYV3Vector();
}
inline void WriteVector(const VEQTYV3Vector& v, double* values) {
    std::copy_n(&v.x, 3, values);
}
inline void WriteVector(const VEQTYV3Vector& v, double& x, double& y, double& z) {
    x = v.x;
    y = v.y;
    z = v.z;
}

inline bool IsFinite(const VEQTYV3Vector& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

/// Normalised; false when there is none, and when it has hardly any length or an infinite one.
inline bool ReadQuaternion(const double* values, VEQTYVQuaternion& q) {
    if (!values) return false;
    q = VEQTYVQuaternion({values[0], values[1], values[2], values[3]}, VEQDynXYZWAutoSwapActive());
    return q.Normalize(0.001);
}
inline void WriteQuaternion(const VEQTYVQuaternion& q, double* values) {
    double components[4];
    q.Get(components, VEQDynXYZWAutoSwapActive());
    std::copy_n(components, 4, values);
}
inline void WriteOrientation(const VEQTYV3x3Matrix& rotation, double* values) {
    VEQTYVQuaternion q;
    q.ImportMatrix(rotation);
    WriteQuaternion(q, values);
}
