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
                             double unit) {
    way_ = HoldsSpeed() ? 0.0 : unit * (GetTarget() - value);
    const double speed = HoldsSpeed() ? unit * GetTarget() : way_ / rows.GetStep(), maximum = std::abs(GetMaximum());
    if (std::isnan(speed) || std::isnan(maximum)) return;
    constexpr double fastest = 1e12;
    rows.Drive(kind, axis, {true, std::clamp(speed, -fastest, fastest), maximum, !HoldsSpeed()}, 0.0);
}

/// A motor comes to its place no faster than it can brake with half its force; the other half is for what else pushes.
double ControllerMotor::CorrectSpeed(double response, double h) const {
    const double speed = std::abs(way_) / h;
    const double bearable = std::sqrt(std::abs(GetMaximum()) * response * std::abs(way_));
    return speed > bearable ? std::copysign(speed - bearable, way_) : 0.0;
}
