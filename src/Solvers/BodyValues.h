#pragma once

#include "Model/VEQDynConstraint.h"

// Rows and velocities of a body in plain arrays: three linear values, then three angular ones.

inline VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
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
