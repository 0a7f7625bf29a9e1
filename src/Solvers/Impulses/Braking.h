#pragma once

#include <algorithm>
#include <cmath>

#include "Model/VEQDynWorld.h"
#include "Solvers/Impulses/Impulses.h"

/// How brakes and friction slow an island down in a step: told is the energy that each takes, by the speeds before it.
///
/// Impulses change speeds at once, but such forces take their time. So on the mean of the step the bodies are faster
/// than at its end: by half of what they lose, or less where they have come to rest before. Blows are over at once.
/// What nothing holds from outside keeps its momentum, and goes by that alone.
class Braking {
public:
    Braking() = default;
    Braking(const VEQDynWorld* world, double h) : fall_(h * gravityOnEarth * (world ? world->GetMetre() : 1.0)) {}

    /// Who turns together with what he lies on has slid before the step only as far as his speed says more than the
    /// drift: friction that leads him round a bend is no brake.
    void Add(const Impulses::Contact& contact, const VEQTYV3Vector& drift, bool isOnGround) {
        isHeld_ |= isOnGround;
        const Four &impulse = contact.impulse, start = contact.start - Four{0.0, drift.y, drift.z};
        if (impulse[0] > 0.0) calm_ = std::min(calm_, 1.0 + start[0] / fall_);
        if (contact.law.HasOwnFriction()) return;
        Add(-(impulse[1] * start[1] + impulse[2] * start[2]),
            contact.law.friction * impulse[0] * std::hypot(start[1], start[2]));
    }
    /// A motor or the friction of a joint, which moves so fast before the step.
    void Add(const Impulses::Row& drive, double start, bool isOnGround) {
        isHeld_ |= isOnGround;
        Add(-drive.impulse * start, (start < 0.0 ? drive.upper : -drive.lower) * std::abs(start));
    }

    bool IsAny() const { return isHeld_ && braked_ > 0.0 && calm_ > 0.0; }
    /// The share of what they lose by which the bodies are faster on the mean, given the energy that loads add. What
    /// loads take, such as from a marble that swings in a bowl, belongs to the speeds of steps. So does what slows down
    /// because a motor leads it, such as a follower on its cam, though it rubs there.
    double MeasureLateness(double ofLoads) const {
        const double gained = driven_ + ofLoads, lost = braked_ - gained, most = most_ - gained;
        if (!IsAny() || !(lost > 0.0) || !(most > 0.0)) return 0.0;
        const double ofBrakes = std::clamp(1.0 - driven_ / lost, 0.0, 1.0);
        return 0.5 * calm_ * ofBrakes * std::min(lost / most, 1.0) * std::min(braked_ / lost, 1.0);
    }

private:
    void Add(double braked, double most) {
        if (braked > 0.0) {
            braked_ += braked;
            most_ += most;
        } else {
            driven_ -= braked;
        }
    }

    static constexpr double gravityOnEarth = 9.81;  // so that weightless bodies slide as well

    bool isHeld_ = false;
    double fall_ = HUGE_VAL;            // speed that weight makes in the step: who meets others faster has a blow
    double braked_ = 0.0, most_ = 0.0;  // as it is, and if it lasted throughout the step
    double driven_ = 0.0;               // by motors
    double calm_ = 1.0;                 // 0: there are blows
};
