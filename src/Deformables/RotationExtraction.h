#pragma once

#include "Support/VEQTYVQuaternion.h"

/// Turns a rotation step by step into the one nearest to a matrix (Müller, Bender, Chentanez, Macklin, A Robust Method
/// to Extract the Rotational Part of Deformations, 2016). It ends early when a step turns by less than epsilon.
///
/// Steps are 1.5 times as long as published, which is exact for a matrix that hardly deforms: what a rotation lacks
/// would slow down the spin of the body. Where the matrix mirrors, such steps would go too far.
inline void ExtractRotation(const VEQTYV3x3Matrix& a, VEQTYVQuaternion& q, int maxIterations, double epsilon) {
    const double length = a.Determinant() < 0.0 ? 1.0 : 1.5;
    for (int i = 0; i < maxIterations; ++i) {
        const VEQTYV3x3Matrix r = q.GetMatrix();
        VEQTYV3Vector turn;
        double agreement = 0.0;
        for (int c = 0; c < 3; ++c) {
            turn += Cross(r.GetColumn(c), a.GetColumn(c));
            agreement += Dot(r.GetColumn(c), a.GetColumn(c));
        }
        turn *= length / (std::abs(agreement) + epsilon);
        const double angle = turn.Norm();
        if (!(angle >= epsilon)) break;
        const VEQTYV3Vector v = std::sin(angle / 2.0) / angle * turn;
        q = VEQTYVQuaternion(std::cos(angle / 2.0), v.x, v.y, v.z) * q;
        q.Normalize(epsilon);
    }
}
