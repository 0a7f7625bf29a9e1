#include "Joint/Controllers/ControllerMotor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Joint/Controllers/Pursuit.h"
#include "Model/Simulation.h"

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

void ControllerMotor::BeginStep(const Simulation& solver, double value) {
    const double target = GetTarget();
    former_ = std::isfinite(last_) ? last_ : target;
    // Values may count anew since then. Nobody begins his way farther from its end than he is.
    const bool isWay = !HoldsSpeed() && !parameters_[0].holder.IsDriven();
    if (isWay && std::abs(former_ - target) > std::abs(value - target)) former_ = value;
    formerSurePace_ = surePace_;
    PlanStep(solver);
}

/// What the host sets is to be reached when its call ends; a formula tells its value at the end of each step. Where a
/// body goes a whole step with its new speed, a speed that changes with time has to be the mean one.
void ControllerMotor::PlanStep(const Simulation& solver) {
    const double target = GetTarget();
    const bool isDriven = parameters_[0].holder.IsDriven();
    step_ = solver.GetStep();
    surePace_ = rest_ = lag_ = pace_ = 0.0;
    last_ = target;
    if (!std::isfinite(target)) return;
    if (!HoldsSpeed()) {
        if (!isDriven) last_ = std::lerp(former_, target, step_ / solver.GetTimeLeftInCall());
        rest_ = target - last_;
        pace_ = (last_ - former_) / step_;
    } else if (isDriven) {
        // It may have changed at once since the last step, as that of another state does.
        (solver.IsInJointCoordinates() ? lag_ : rest_) = 0.5 * (target - parameters_[0].holder.GetPresentValue());
    }
}

void ControllerMotor::AddRow(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis, double value,
                             double unit) const {
    const double target = unit * (GetTarget() - rest_ - (HoldsSpeed() ? 0.0 : value));
    const double maximum = std::abs(GetMaximum());
    if (std::isnan(target) || std::isnan(maximum)) return;
    constexpr double farthest = 1e12;
    rows.Drive(kind, axis, {true, std::clamp(target, -farthest, farthest), maximum, !HoldsSpeed()}, 0.0);
}

namespace {

constexpr double widestTurn = 0.5;  // radians in a step: the mechanism then answers otherwise than when it began

bool IsTurn(const VEQDynConstraintRow& row) {
    const auto isZero = [](double x) { return x == 0.0; };
    return std::all_of(row.jacobian, row.jacobian + 3, isZero) &&
           std::all_of(row.jacobian + 6, row.jacobian + 9, isZero);
}

}  // namespace

void ControllerMotor::SetType(TYVDynExpressionType type) {
    if (std::exchange(type_, type) != type) last_ = NAN;
}

double ControllerMotor::ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft, double unit) {
    Pursuit pursuit{.room = drive.room,
                    .pace = unit * pace_,
                    .formerPace = unit * formerSurePace_,
                    .strongest = drive.strength * response,
                    .mostGain = IsTurn(drive) ? widestTurn / step_ : HUGE_VAL,
                    .interval = 0.0};
    const double speed = pursuit.ChooseSpeed(step_, timeLeft);
    surePace_ = pursuit.pace / unit;
    return speed;
}
