#pragma once

#include "Model/VEQDynCollidable.h"
#include "Model/VEQDynConstraint.h"
#include "Numerics/Four.h"
#include "Numerics/SixNumbers.h"

// Rows and velocities of a body in plain arrays: three linear values, then three angular ones.

inline VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
}

/// Body A (0) or B (1); null for anything else.
inline const VEQDynPhysical* GetBody(const VEQDynConstraint& relation, int side) {
    const VEQDynCollidable* collidable = side == 0 ? relation.GetCollidableA() : relation.GetCollidableB();
    return collidable ? collidable->AsPhysical() : nullptr;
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

inline void Write(const VEQTYV3Vector& v, double* to) {
    to[0] = v.x;
    to[1] = v.y;
    to[2] = v.z;
}

inline void Set(Four& four, const VEQTYV3Vector& v) {
    four = Four{v.x, v.y, v.z, 0.0};
}

/// Six numbers in the pairs that `Dot6` and the like read.
inline void Write(const VEQTYV3Vector& first, const VEQTYV3Vector& last, double* to) {
    auto* pairs = reinterpret_cast<Two*>(to);
    pairs[0] = Two{first.x, first.y};
    pairs[1] = Two{first.z, last.x};
    pairs[2] = Two{last.y, last.z};
}
