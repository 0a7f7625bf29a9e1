#pragma once

class VEQDynCollision;

/// Friction coefficient that grows with the sliding speed up to a speed from which on it is full.
struct GrowingFriction {
    double coefficient = 0.0;  // the full one
    double fullSpeed = 0.0;    // 0: friction holds what rests
    bool beginsGently = false;

    double GetCoefficient(double speed) const;
    /// What is left of a sliding speed under a pressure that would take away `braking` at a coefficient of one.
    double Brake(double speed, double braking) const;
};

/// From 0 to 1 while x, which is not negative, gets to the end.
inline double RiseSmoothly(double x, double end) {
    const double t = x < end ? x / end : 1.0;
    return t * t * (3.0 - 2.0 * t);
}

/// Of surfaces that slide so fast, where the host has told how friction changes with that: by an impact or a
/// restitution model, or for their pair of materials.
GrowingFriction FindFrictionBySpeed(const VEQDynCollision& contact, double speed);
