#pragma once

#include "Model/VEQDynConstraint.h"

// Rows and velocities of a body in plain arrays: three linear values, then three angular ones.

inline VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
}

/// What a row does to its body A (0) or B (1) for a force of this size.
inline VEQDynWrench GetLoad(const VEQDynConstraintRow& row, int side, double force = 1.0) {
    const double* jacobian = row.jacobian + 6 * side;
    return {force * ToVector(jacobian), force * ToVector(jacobian + 3)};
}

/// Also the speed of a row that is given by its load.
inline double ComputePower(const VEQDynWrench& load, const VEQDynTwist& motion) {
    return Dot(load.force, motion.linear) + Dot(load.torque, motion.angular);
}

inline VEQDynTwist Add(const VEQDynTwist& a, const VEQDynTwist& b, double factor = 1.0) {
    return {a.linear + factor * b.linear, a.angular + factor * b.angular};
}

inline void Write(const VEQTYV3Vector& v, double* to) {
    to[0] = v.x;
    to[1] = v.y;
    to[2] = v.z;
}

inline double Dot6(const double* a, const double* b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3] + a[4] * b[4] + a[5] * b[5];
}

inline void Add6(double factor, const double* a, double* to) {
    for (int k = 0; k < 6; ++k)
        to[k] += factor * a[k];
}
