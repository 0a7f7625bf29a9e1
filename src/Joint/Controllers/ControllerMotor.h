#pragma once

#include <array>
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

    /// Adds what the motor asks of this step, by a row for the motion. The unit is the speed of the row where that of
    /// the motion is 1.
    void AddRow(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis, double value, double unit = 1.0) const;

    TYVDynExpressionType type = TYVDyn_VelocityMotor;

private:
    bool HoldsSpeed() const { return type == TYVDyn_VelocityMotor; }

    std::array<VEQDynElementParameter, 2> parameters_{{{P_Target, 1, 0}, {P_ForceMax, 1, 1}}};
};
