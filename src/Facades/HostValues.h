#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>
#include <TYVDynamics/VEQDynXYZWAutoSwap.h>

#include <algorithm>
#include <cmath>
#include <source_location>

#include "Frame/UnitScaling.h"

class TYVDynPhysical;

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

// Numbers that are none. An operation that takes numbers of a host begins by refusing NaN and infinity; it then changes
// nothing, and the host's message receiver learns which operation it was:
//
//     void TYVDynSpring::SetStiffness(double stiffness) {
//         if (RefuseBadNumbers(*this, stiffness)) return;
//
//     TYVDynHRESULT TYVDynPhysical::SetLinearVelocity(double vx, double vy, double vz) {
//         if (RefuseBadNumbers(*this, vx, vy, vz)) return TYVDynBadValue;
//
// Create operations begin in the same way. Arrays tell their length, and what may be infinite, as the strength of a
// motor or an end stop, says so, and so does what must not be negative:
//
//         if (RefuseBadNumbers(*this, ReadVector(point), HostArray{stiffness, 36}, OrInfinite{maxForce})) return;

/// Null counts as sound: what it means is for the operation to say.
struct HostArray {
    const double* values;
    int count;
};
/// A quaternion.
struct HostTurn {
    const double* values;
};
struct OrInfinite {
    double value;
};
/// Masses, densities and weights.
struct NotNegative {
    double value;
};
/// Time steps.
struct Positive {
    double value;
};

inline bool IsSound(double value) {
    return std::isfinite(value);
}
inline bool IsSound(const VEQTYV3Vector& v) {
    return IsFinite(v);
}
inline bool IsSound(OrInfinite number) {
    return !std::isnan(number.value);
}
inline bool IsSound(NotNegative number) {
    return std::isfinite(number.value) && number.value >= 0.0;
}
inline bool IsSound(Positive number) {
    return std::isfinite(number.value) && number.value > 0.0;
}
inline bool IsSound(HostArray array) {
    return !array.values || std::all_of(array.values, array.values + std::max(array.count, 0),
                                        [](double value) { return std::isfinite(value); });
}

inline bool IsSound(HostTurn turn) {
    VEQTYVQuaternion q;
    return !turn.values || ReadQuaternion(turn.values, q);
}

/// The operation that a host is calling.
struct HostCall {
    HostCall(const TYVDynFactory& called, std::source_location here = std::source_location::current())
        : factory(called), object(nullptr), place(here) {}
    HostCall(const TYVDynObject& called, std::source_location here = std::source_location::current())
        : factory(*called.GetTYVDynFactory()), object(&called), place(here) {}

    const TYVDynFactory& factory;
    const TYVDynObject* object;  // null for one of the factory's own operations
    std::source_location place;
};

/// An error message that begins with the operation.
void Report(const HostCall& call, const char* what);
/// Whether one of two bodies that are to be joined is null, which the host is told.
bool IsBodyMissing(const HostCall& call, const TYVDynPhysical* a, const TYVDynPhysical* b);
/// Tells the host that a number given to this operation is none.
void ReportBadNumber(const HostCall& call);

template <class... Numbers>
bool AreSound(const Numbers&... numbers) {
    return (IsSound(numbers) && ...);
}

/// Whether one of them is none, which the host is told.
template <class... Numbers>
bool RefuseBadNumbers(const HostCall& call, const Numbers&... numbers) {
    const bool areSound = AreSound(numbers...);
    if (!areSound) ReportBadNumber(call);
    return !areSound;
}
