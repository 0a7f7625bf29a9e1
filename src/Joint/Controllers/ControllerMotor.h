#pragma once

#include <array>
#include <cmath>
#include <span>

#include "Joint/JointRows.h"
#include "Model/Forces/VEQDynForceElement.h"

/// What the controllers that drive have in common: a speed, or a place, to which they take a motion with limited
/// strength.
class ControllerMotor {
public:
    double GetTarget() const { return parameters_[0].holder.GetValue(); }
    double GetMaximum() const { return parameters_[1].holder.GetValue(); }
    void Set(double target, double maximum);
    /// The units belong to the kind of motion.
    std::span<VEQDynElementParameter> GetParameters(VEQDynDofKind kind);

    /// How far the motion is from the target.
    double GetDeltaTarget(double value, double rate) const;
    /// Whether it sets bodies in motion by itself, so that they must not sleep.
    bool IsDriving(double value) const;

    /// Called before each step, once the target is known, with how far the motion is.
    void BeginStep(const Simulation& solver, double value);
    void ShortenStep(const Simulation& solver) { PlanStep(solver); }
    /// Adds what the motor asks of this step, by a row for the motion. The unit is the speed of the row where that of
    /// the motion is 1.
    void AddRow(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis, double value, double unit = 1.0) const;
    /// See `DriveOwner`. A motor that keeps up with its place is there at the end of each step. One that does not
    /// comes after it, and never so fast that it would shoot past.
    double ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft, double unit);

    double GetLag() const { return lag_; }
    template <class Visit>
    void VisitAim(const Visit& visit) {
        visit(last_);
        visit(surePace_);
        if (!std::isfinite(surePace_)) surePace_ = 0.0;
    }

    TYVDynExpressionType GetType() const { return type_; }
    void SetType(TYVDynExpressionType type);
    /// Or else it goes to a place.
    bool HoldsSpeed() const { return type_ == TYVDyn_VelocityMotor; }

private:
    void PlanStep(const Simulation& solver);

    TYVDynExpressionType type_ = TYVDyn_VelocityMotor;

    std::array<VEQDynElementParameter, 2> parameters_{{{P_Target, 1, 0}, {P_ForceMax, 1, 1}}};

    // In the step
    double step_ = 0.0;
    double last_ = NAN;      // what the target is at its end; not a number: there has been none
    double former_ = NAN;    // what it was at its beginning
    double rest_ = 0.0;      // by how much what the motor asks for stays behind the target
    double lag_ = 0.0;       // see `DriveOwner`
    double pace_ = 0.0;      // with which a place moves
    double surePace_ = 0.0;  // on which the motor counts, in this step and the one before
    double formerSurePace_ = 0.0;
};
