#pragma once

#include "Model/VEQDynWrench.h"
#include "Support/VEQTYV3x3Matrix.h"

class VEQDynPhysical;

/// A body that moves freely but for impulses, measured so that it has unit mass and inertia: w = M^½ Δv is what they
/// change, six values.
struct UnitMassBody {
    static constexpr int width = 6;

    VEQDynPhysical* body = nullptr;
    VEQDynTwist startVelocity;
    VEQDynTwist velocity;          // with the forces of the step, before any impulse
    bool goesByMeanSpeed = false;  // its way is that of the mean speed, instead of the speed at the end of the step
    double rootInverseMass = 0.0;
    VEQTYV3x3Matrix toPrincipalAxes{0.0};  // and times the root of the inverse moments

    /// Begins the body's step.
    void Begin(VEQDynPhysical& moved, double h);
    /// What an impulse of one along a row (force, then torque) changes of w.
    void Measure(const double* row, double* w) const;
    VEQDynTwist ToTwist(const double* w) const;
    /// Ends the step: the impulses have changed w, part of it at once, and the body goes a way besides. These two may
    /// be null.
    void Move(const double* w, const double* atOnce, const double* way, double h) const;
};
