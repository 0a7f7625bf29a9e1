#include "Joint/Controllers/ControllerMotor.h"

#include <algorithm>
#include <cmath>
#include <utility>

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

/// Who has kept up may do whatever it takes to be there. Who is behind goes to where the place would come to rest if it
/// did so as the motor could, with half its force. But a place that runs away may stop as suddenly. So the motor counts
/// on a pace that has grown no faster than that, either, nor by more than a turn after which the load is another one.
double ControllerMotor::ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft, double unit) {
    const double wanted = drive.room / timeLeft, pace = unit * pace_, former = unit * formerSurePace_;
    const double most = drive.strength * response;  // acceleration
    const bool hasKeptUp = std::abs(drive.room - pace * timeLeft) <= most * timeLeft * timeLeft;
    const double fastest = IsTurn(drive) ? widestTurn / step_ : HUGE_VAL;
    const double gain = std::min((hasKeptUp ? 1.0 : 0.5) * most * step_, fastest);
    const double reached = (former * pace > 0.0 ? std::abs(former) : 0.0) + gain;
    const double sure = std::copysign(std::min(std::abs(pace), reached), pace);
    surePace_ = sure / unit;
    if ((hasKeptUp && sure == pace) || !(most > 0.0)) return wanted;
    const double behind = drive.room - sure * timeLeft;
    VEQDynConstraintRow toRest = drive;
    toRest.room = behind + sure * std::abs(sure) / most;
    const double bearable = toRest.room / timeLeft - toRest.GetExcessSpeed(response, timeLeft);
    return behind > 0.0 ? std::min(wanted, bearable) : std::max(wanted, bearable);
}
