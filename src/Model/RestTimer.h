#pragma once

#include <optional>

#include "Model/VEQDynWrench.h"

/// How long a body has been slow, and what has changed its speed meanwhile. One that is slow but gains speed, or turns
/// round at the end of its way, does not rest.
///
/// What rests may tremble: single steps say little about its acceleration. So it is the slope of the line through all
/// velocities since the body has become slow (least squares), the surer the longer it lies.
class RestTimer {
public:
    bool enabled = false;
    double sleepTime = 0.0;      // for which a body has to rest before it falls asleep
    double sleepVelocity = 0.0;  // below which it rests; angular velocities count with the body's radius
    bool isByRadius = true;      // the sleep velocity; false: the host's

    /// The thresholds of a new body.
    void SetDefaults(double radius);
    void SetDefaultVelocity(double radius);
    /// Of a body that has another radius now.
    void FollowRadius(double radius) {
        if (isByRadius) SetDefaultVelocity(radius);
    }

    /// Mean velocity and acceleration in the last part of the time of rest.
    VEQDynTwist GetMeanVelocity() const;
    VEQDynTwist GetMeanAcceleration() const;

    /// What carries the body.
    enum class Support {
        eNone,      // it does not rest, however slow it is
        eBetween,   // two others, which may hold it or let it tip over
        eContacts,  // enough of them; high stacks tremble a little as long as they stand
        eTies,      // joints or springs, and others that it touches
        eSwing      // joints alone
    };

    /// Whether it has been slow for its sleep time.
    bool HasRested(double radius, Support support) const;
    /// The same without asking how slow, and what carries it.
    bool HasBeenSlow() const { return restTime_ > sleepTime; }
    /// Whether nobody rests who is so fast, whatever carries him.
    bool IsTooFast(const VEQTYV3Vector& velocity) const;
    /// One step later.
    void Advance(double step, const VEQDynTwist& velocity, double radius, Support support);
    /// The body has been moved besides in this step: what is pushed out and sinks back stays where it is.
    void Displace(const VEQDynTwist& displacement, double step);
    /// Something has happened to the body, or it is still on its way.
    void Restart();
    /// The body counts as one that has rested long enough.
    void SetRested();

    /// Show a visitor everything that changes from step to step.
    template <class Visit>
    void VisitMemory(Visit visit) {
        std::optional<VEQTYV3Vector> formerAcceleration;  // snapshots have room for it
        visit(restTime_, way_, formerAcceleration);
    }
    template <class Visit>
    void VisitMeasurements(Visit visit) {
        visit(weight_, ages_, squareAges_, velocities_, velocitiesByAge_);
    }
    bool HasMeasurements() const { return weight_ > 0.0; }

private:
    double GetFastest(Support support) const;
    bool IsStill(double radius) const;

    double restTime_ = 0.0;
    // Weighted sums over the steps of this time
    double weight_ = 0.0;
    double ages_ = 0.0, squareAges_ = 0.0;
    VEQDynTwist velocities_, velocitiesByAge_;
    VEQDynTwist way_;  // in this time
};
