#pragma once

#include <optional>

#include "Model/VEQDynWrench.h"

/// How long a body has been at rest. Its velocities are smoothed over some steps, so that a short tremble counts as
/// rest, and so does its acceleration: a body that begins to slide or to fall is still slow, but it does not rest.
class RestTimer {
public:
    bool enabled = false;
    double sleepTime = 0.0;      // for which a body has to rest before it falls asleep
    double sleepVelocity = 0.0;  // below which it rests; angular velocities count with the body's radius

    /// The thresholds of a new body.
    void SetDefaults(double radius);
    void SetDefaultVelocity(double radius);
    bool HasDefaultVelocity(double radius) const;

    double GetRestTime() const { return restTime_; }
    bool HasRested() const { return restTime_ > sleepTime; }

    /// What carries the body.
    enum class Support {
        eNone,     // it does not rest, however slow it is
        eBetween,  // two others, which may hold it or let it tip over
        eFirm
    };

    /// One step later.
    void Advance(double step, const VEQDynTwist& velocity, double radius, const VEQTYV3Vector& acceleration,
                 double gravity, Support support);
    /// Something has happened to the body.
    void Restart(const VEQDynTwist& velocity, double radius);
    /// The body is slow, but still on its way.
    void Interrupt() { restTime_ = 0.0; }
    /// The body counts as one that has rested long enough.
    void SetRested();
    /// Shows a visitor everything that changes from step to step.
    template <class Visit>
    void VisitMemory(Visit visit) {
        visit(restTime_, filteredVelocity_, filteredAcceleration_);
    }
    void ForgetVelocity() { filteredVelocity_ = {}; }

private:
    bool IsGainingSpeed(const VEQTYV3Vector& acceleration, double gravity);
    bool IsMoving(const VEQDynTwist& velocity, double radius);
    bool IsStill(const VEQDynTwist& velocity, double radius) const;
    VEQDynTwist Clamp(const VEQDynTwist& velocity, double radius) const;

    double restTime_ = 0.0;
    VEQDynTwist filteredVelocity_;                       // the angular one times the radius
    std::optional<VEQTYV3Vector> filteredAcceleration_;  // since the body woke
};
