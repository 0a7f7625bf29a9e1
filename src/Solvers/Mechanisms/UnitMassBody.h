#pragma once

#include <vector>

#include "Model/VEQDynWrench.h"
#include "Solvers/BodyValues.h"
#include "Support/VEQTYV3x3Matrix.h"

class VEQDynPhysical;

/// A body in a step, measured so that it has unit mass and inertia: w = M^½ Δv is what impulses change, six values.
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
    /// Reads the masses, as the body stands now.
    void MeasureInertia();
    /// What an impulse of one along a row (force, then torque) changes of w.
    void Respond(const double* row, double* w) const { Respond({ToVector(row), ToVector(row + 3)}, w); }
    void Respond(const VEQDynWrench& impulse, double* w) const {
        Write(rootInverseMass * impulse.force, toPrincipalAxes * impulse.torque, w);
    }
    VEQDynTwist ToTwist(const double* w) const {
        return {rootInverseMass * ToVector(w), toPrincipalAxes.MultTranspose(ToVector(w + 3))};
    }

    /// How fast a row is without impulses: before the forces of the step, as far as they count for the way, and with
    /// them.
    struct Speeds {
        double start, end;
    };
    /// Of a row, with what an impulse of one along it changes.
    Speeds Measure(const VEQDynWrench& row, std::vector<double>& w) const;
    /// Ends the step: the impulses have changed w, part of it at once, and the body goes a way besides. These two may
    /// be null.
    void Move(const double* w, const double* atOnce, const double* way, double h) const;
};
