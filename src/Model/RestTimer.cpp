#include "Model/RestTimer.h"

#include <algorithm>

namespace {

/// A body that is put to sleep has rested for its sleep time and a little longer.
constexpr double restedShare = 1.1f;

constexpr double defaultSleepTime = 0.05f;

/// The default sleep velocity is this share of the radius a second.
constexpr double sleepVelocityShare = 0.1f;

/// A body between two others has to be so much slower than one that rests, for so long a time. One that tips over
/// would have gained speed by then.
constexpr double stillShare = 1e-3, stillTime = 1.0;

/// What hangs on joints may tremble, but has to stay where it is for the same time: within this share of the way that
/// it would go at its sleep velocity. One that swings is steady where it is fastest, and slow where it turns round.
constexpr double swayShare = 5e-3;

/// Steps of what trembles may be faster by this factor than what rests, but take it no farther than that would go in so
/// long a time. A tumbler that rocks is at rest in the mean, too.
constexpr double trembleShare = 10.0, trembleTime = 0.1;

/// The means follow the last part of the time of rest, but never more than the last part of this time.
constexpr double longestTime = 10.0;

double GetSpeed(const VEQDynTwist& velocity, double radius) {
    return std::max(velocity.linear.Norm(), radius * velocity.angular.Norm());
}

}  // namespace

void RestTimer::SetDefaults(double radius) {
    enabled = true;
    sleepTime = defaultSleepTime;
    SetDefaultVelocity(radius);
}

void RestTimer::SetDefaultVelocity(double radius) {
    sleepVelocity = sleepVelocityShare * radius;
    isByRadius = true;
}

bool RestTimer::HasRested(double radius, Support support) const {
    const bool mayGainSpeed = support == Support::eBetween || (support == Support::eSwing && !IsStill(radius));
    const double time = mayGainSpeed ? std::max(sleepTime, stillTime) : sleepTime;
    return restTime_ > time && GetSpeed(GetMeanVelocity(), radius) <= sleepVelocity;
}

/// Whether it neither moves nor sets out, but for some trembling.
bool RestTimer::IsStill(double radius) const {
    const double gained = restTime_ * GetSpeed(GetMeanAcceleration(), radius);
    return GetSpeed(GetMeanVelocity(), radius) + gained <= stillShare * sleepVelocity;
}

/// Of a single step; the mean speed has to be below the sleep velocity in any case.
double RestTimer::GetFastest(Support support) const {
    switch (support) {
        case Support::eNone:
            return -1.0;
        case Support::eBetween:
            return stillShare * sleepVelocity;
        case Support::eContacts:
            return trembleShare * sleepVelocity;
        default:
            return sleepVelocity;
    }
}

bool RestTimer::IsTooFast(const VEQTYV3Vector& velocity) const {
    return velocity.Norm() > GetFastest(Support::eContacts);
}

void RestTimer::Advance(double step, const VEQDynTwist& velocity, double radius, Support support) {
    const double speed = GetSpeed(velocity, radius);
    if (!enabled || speed > GetFastest(support)) return Restart();
    if (support == Support::eSwing && GetSpeed(way_, radius) > swayShare * sleepVelocity * stillTime) Restart();
    if (support == Support::eContacts && GetSpeed(way_, radius) > trembleTime * sleepVelocity) Restart();
    // Weights grow with the fourth power of the time: how a body has come to rest does not matter for long.
    const double time = std::min(restTime_, longestTime), growth = time / (time + step), square = growth * growth;
    const double share = square * square;
    restTime_ += step;
    way_.linear += step * velocity.linear;
    way_.angular += step * velocity.angular;
    squareAges_ = share * (squareAges_ + step * (2.0 * ages_ + step * weight_));
    ages_ = share * (ages_ + step * weight_);
    weight_ = share * weight_ + 1.0;
    const auto add = [&](VEQTYV3Vector& sum, VEQTYV3Vector& sumByAge, const VEQTYV3Vector& v) {
        sumByAge = share * (sumByAge + step * sum);
        sum = share * sum + v;
    };
    add(velocities_.linear, velocitiesByAge_.linear, velocity.linear);
    add(velocities_.angular, velocitiesByAge_.angular, velocity.angular);
}

void RestTimer::Displace(const VEQDynTwist& displacement, double step) {
    if (!HasMeasurements()) return;
    way_.linear += displacement.linear;
    way_.angular += displacement.angular;
    velocities_.linear += displacement.linear / step;
    velocities_.angular += displacement.angular / step;
}

VEQDynTwist RestTimer::GetMeanVelocity() const {
    if (!HasMeasurements()) return {};
    return {velocities_.linear / weight_, velocities_.angular / weight_};
}

VEQDynTwist RestTimer::GetMeanAcceleration() const {
    const double spread = weight_ * squareAges_ - ages_ * ages_;
    if (!(spread > 0.0)) return {};
    const auto slope = [&](const VEQTYV3Vector& sum, const VEQTYV3Vector& sumByAge) {
        return (ages_ * sum - weight_ * sumByAge) / spread;
    };
    return {slope(velocities_.linear, velocitiesByAge_.linear), slope(velocities_.angular, velocitiesByAge_.angular)};
}

void RestTimer::Restart() {
    if (restTime_ == 0.0 && !HasMeasurements()) return;
    restTime_ = 0.0;
    weight_ = ages_ = squareAges_ = 0.0;
    velocities_ = velocitiesByAge_ = way_ = {};
}

void RestTimer::SetRested() {
    Restart();
    restTime_ = restedShare * sleepTime;
}
