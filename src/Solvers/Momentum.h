#pragma once

#include "Model/VEQDynPhysical.h"

/// Of a body or of several ones, in world axes.
struct Momentum {
    double mass = 0.0;
    VEQTYV3Vector center;  // of mass
    VEQTYV3Vector linear;
    VEQTYV3Vector angular;         // about the centre
    VEQTYV3x3Matrix inertia{0.0};  // likewise

    Momentum& operator+=(const Momentum& other) {
        if (!(mass > 0.0)) return *this = other;
        if (!(other.mass > 0.0)) return *this;
        const double sum = mass + other.mass, reduced = mass * other.mass / sum;
        const VEQTYV3Vector arm = other.center - center,
                            velocity = 1.0 / other.mass * other.linear - 1.0 / mass * linear;
        const double square = reduced * arm.SquareNorm();
        center += other.mass / sum * arm;
        linear += other.linear;
        angular += other.angular + reduced * Cross(arm, velocity);
        inertia += other.inertia;
        inertia += VEQTYV3x3Matrix::Diagonal(square, square, square);
        inertia -= VEQTYV3x3Matrix::OuterProduct(reduced * arm, arm);
        mass = sum;
        return *this;
    }
    /// Angular velocity of a rigid body with this momentum; infinite or NaN without inertia about some axis.
    VEQTYV3Vector GetTurn() const { return inertia.Inverse() * angular; }
};

/// None for a body without inertia.
inline Momentum MeasureMomentum(const VEQDynPhysical& body) {
    if (!body.GetInertia()) return {};
    const VEQDynBodyState& state = body.GetState();
    const double mass = body.GetMass();
    return {mass, state.comPosition, mass * state.linearVelocity, body.ComputeSpin(),
            state.worldInverseInertia.Inverse()};
}
