#include "Model/RestTimer.h"

#include <algorithm>

namespace {

/// A body that begins at rest, or is put to sleep, has rested for its sleep time and a little longer.
constexpr double restedShare = 1.1f;

constexpr double defaultSleepTime = 0.05f;

/// The default sleep velocity is this share of the radius a second.
constexpr double sleepVelocityShare = 0.1f;

/// A body between two others has to be so much slower than one that rests, for so long a time. One that tips over
/// would have gained speed by then.
constexpr double stillShare = 1e-3, stillTime = 1.0;

}  // namespace

void RestTimer::SetDefaults(double radius) {
    enabled = true;
    sleepTime = defaultSleepTime;
    SetDefaultVelocity(radius);
}

void RestTimer::SetDefaultVelocity(double radius) {
    sleepVelocity = sleepVelocityShare * radius;
}

bool RestTimer::HasDefaultVelocity(double radius) const {
    return sleepVelocity == sleepVelocityShare * radius;
}

void RestTimer::Advance(double step, const VEQDynTwist& velocity, double radius, const VEQTYV3Vector& acceleration,
                        double gravity, Support support) {
    const bool gainsSpeed = IsGainingSpeed(acceleration, gravity);
    const bool isHeld = support == Support::eFirm || (support == Support::eBetween && IsStill(velocity, radius));
    if (!enabled || !isHeld || IsMoving(velocity, radius) || gainsSpeed) {
        restTime_ = 0.0;
        filteredVelocity_ = Clamp(velocity, radius);
    } else {
        restTime_ += support == Support::eFirm ? step : std::min(sleepTime / stillTime, 1.0) * step;
    }
}

void RestTimer::Restart(const VEQDynTwist& velocity, double radius) {
    restTime_ = 0.0;
    filteredAcceleration_.reset();
    filteredVelocity_ = Clamp(velocity, radius);
}

void RestTimer::SetRested() {
    restTime_ = restedShare * sleepTime;
    filteredAcceleration_.reset();
    filteredVelocity_ = {};
}

bool RestTimer::IsGainingSpeed(const VEQTYV3Vector& acceleration, double gravity) {
    constexpr double smoothing = 0.9, share = 0.03;  // of gravity
    filteredAcceleration_ =
        filteredAcceleration_ ? smoothing * *filteredAcceleration_ + (1.0 - smoothing) * acceleration : acceleration;
    return gravity > 0.0 && filteredAcceleration_->Norm() > share * gravity;
}

bool RestTimer::IsMoving(const VEQDynTwist& velocity, double radius) {
    constexpr double smoothing = 0.95;  // share of the old value
    const VEQDynTwist clamped = Clamp(velocity, radius);
    const auto smooth = [](VEQTYV3Vector& filtered, const VEQTYV3Vector& v) {
        filtered = (1.0 - smoothing) * v + smoothing * filtered;
        return filtered.SquareNorm();
    };
    const double linear = smooth(filteredVelocity_.linear, clamped.linear);
    const double angular = smooth(filteredVelocity_.angular, clamped.angular);
    return std::max(linear, angular) > sleepVelocity * sleepVelocity;
}

bool RestTimer::IsStill(const VEQDynTwist& velocity, double radius) const {
    return std::max(velocity.linear.Norm(), radius * velocity.angular.Norm()) < stillShare * sleepVelocity;
}

/// A body that was fast does not take longer to come to rest in the smoothed values than in truth.
VEQDynTwist RestTimer::Clamp(const VEQDynTwist& velocity, double radius) const {
    const double limit = 5.0 * sleepVelocity;
    const auto clamp = [limit](const VEQTYV3Vector& v) {
        return VEQTYV3Vector(std::clamp(v.x, -limit, limit), std::clamp(v.y, -limit, limit),
                             std::clamp(v.z, -limit, limit));
    };
    return {clamp(velocity.linear), clamp(radius * velocity.angular)};
}
