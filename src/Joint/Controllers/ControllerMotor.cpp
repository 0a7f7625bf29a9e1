#include "Joint/Controllers/ControllerMotor.h"

#include <algorithm>
#include <cmath>

void ControllerMotor::Set(double target, double maximum) {
    parameters_[0].holder.SetValue(target);
    parameters_[1].holder.SetValue(maximum);
}

std::span<VEQDynElementParameter> ControllerMotor::GetParameters(VEQDynDofKind kind) {
    auto& [target, maximum] = parameters_;
    target.distancePower = kind == DOF_TRANSLATE;
    maximum.distancePower = kind == DOF_ROTATE ? 2 : 1;
    return parameters_;
}

double ControllerMotor::GetDeltaTarget(double value, double rate) const {
    return GetTarget() - (HoldsSpeed() ? rate : value);
}

bool ControllerMotor::IsDriving(double value) const {
    constexpr double there = 1e-4;
    return HoldsSpeed() ? GetTarget() != 0.0 : std::abs(GetTarget() - value) > there;
}

void ControllerMotor::AddRow(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis, double value,
                             double unit) const {
    const double target = unit * (HoldsSpeed() ? GetTarget() : GetTarget() - value), maximum = std::abs(GetMaximum());
    if (std::isnan(target) || std::isnan(maximum)) return;
    constexpr double farthest = 1e12;
    rows.Drive(kind, axis, {true, std::clamp(target, -farthest, farthest), maximum, !HoldsSpeed()}, 0.0);
}
