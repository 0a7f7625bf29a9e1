#include <algorithm>
#include <cmath>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/JointCoordinates/TreeStep.h"

// Momentum of mechanisms that nothing ties to the ground. Integrators keep it only as well as they converge; it is
// known better.

bool TreeStep::IsFloating() const {
    const TreeParts& parts = equations_.GetParts();
    return std::ranges::all_of(parts.links,
                               [](const auto& link) {
                                   return link.parent != TreeParts::ground || (!link.joint && !link.body->IsFixed());
                               }) &&
           std::ranges::all_of(parts.loops, [](const auto& loop) { return loop.a >= 0 && loop.b >= 0; }) &&
           std::ranges::all_of(parts.springs, [&](const VEQDynSpringBase* spring) {
               // The bodies learn of their mechanism only once it has been made.
               const auto isOwn = [&](const VEQDynPhysical& body) {
                   return std::ranges::any_of(parts.links, [&](const auto& link) { return link.body == &body; });
               };
               return isOwn(spring->GetBodyA()) && isOwn(spring->GetBodyB());
           });
}

/// Of the state that the functions were asked for last.
Momentum TreeStep::MeasureMomentum() const {
    Momentum sum;
    for (std::size_t i = 0; i < loads_.onLinks.size(); ++i)
        sum += dynamics_.ComputeBodyMomentum(i);
    return sum;
}

/// Contacts change the momentum by what they are told to push, and nothing else does: moves and turns the whole
/// mechanism. Other loads from outside change it by an amount that depends on the way.
void TreeStep::KeepMomentum() {
    dynamics_.SetState(previous_);
    Momentum before = MeasureMomentum();
    VEQDynWrench ofContacts, others;     // about the centre of mass; joints push two bodies each
    double forces = 0.0, torques = 0.0;  // their sizes
    for (std::size_t i = 0; i < loads_.onLinks.size(); ++i) {
        const VEQTYV3Vector arm = equations_.GetParts().links[i].body->GetState().comPosition - before.center;
        const auto add = [&](const VEQDynWrench& load, VEQDynWrench& sum) {
            sum += {load.force, load.torque + Cross(arm, load.force)};
            forces += load.force.Norm();
            torques += load.torque.Norm() + arm.Norm() * load.force.Norm();
        };
        add(loads_.GetPushes()[i], ofContacts);
        add(loads_.onLinks[i] - loads_.GetPushes()[i], others);
    }
    dynamics_.SetState(state_);
    const auto isNone = [&](const VEQDynWrench& load) {
        return load.force.Norm() <= 1e-9 * forces && load.torque.Norm() <= 1e-9 * torques;
    };
    if (!isNone(others)) return;
    before.linear += step_ * ofContacts.force + (step_ + lag_) * before.mass * equations_.GetGravity();
    before.angular += step_ * ofContacts.torque;
    RestoreMomentum(before);
}

void TreeStep::RestoreMomentum(const Momentum& before) {
    Momentum after = MeasureMomentum();
    after.angular = before.angular - after.angular;
    const VEQTYV3Vector turn = after.GetTurn(), push = 1.0 / after.mass * (before.linear - after.linear);
    if (!std::isfinite(turn.SquareNorm())) return;  // it has no inertia about some axis
    for (std::size_t i = 0; i < loads_.onLinks.size(); ++i) {
        if (equations_.GetParts().links[i].parent != TreeParts::ground) continue;
        const TreeEquations::Link& root = equations_.GetLinks()[i];
        const VEQTYVTransformation& frame = root.inWorld->GetCurrentResult();
        const VEQTYV3Vector slide = push + Cross(turn, frame.GetVector() - after.center),
                            ownTurn = frame.GetMatrix().MultTranspose(turn);
        double* rates = state_.velocities.data() + root.firstVelocity;
        for (int k = 0; k < 3; ++k) {
            rates[k] += slide[k];
            rates[k + 3] += ownTurn[k];
        }
    }
}

void TreeStep::GoBack(const double* way) {
    dynamics_.SetState(state_);
    const Momentum before = MeasureMomentum();
    AddDisplacement(way);
    Displace(correction_);
    FollowPlaces(before);
}

/// Loads add their energy all along the way, while blows have changed the speeds when the step began.
void TreeStep::GoBackTo(double time, bool isTouched) {
    const auto goBack = [time](std::vector<double>& now, const std::vector<double>& former) {
        for (std::size_t i = 0; i < now.size(); ++i)
            now[i] += (1.0 - time) * (former[i] - now[i]);
    };
    dynamics_.SetState(previous_);
    const double former = dynamics_.MeasureEnergy(tree_.GetBeginning().velocities);
    dynamics_.SetState(state_);
    const Momentum before = MeasureMomentum();
    const double energy = dynamics_.MeasureEnergy(state_.velocities);
    goBack(state_.positions, previous_.positions);
    state_.Normalize();
    integrator_.ForgetHistory();
    if (isTouched || isFloating_) return FollowPlaces(before);
    goBack(state_.velocities, tree_.GetBeginning().velocities);
    tree_.CloseLoops(state_);
    dynamics_.SetState(state_);
    const double moving = dynamics_.MeasureEnergy(state_.velocities);
    for (double& velocity : state_.velocities)
        velocity *= moving > 0.0 ? std::sqrt((energy + (1.0 - time) * (former - energy)) / moving) : 1.0;
    tree_.Write();
}

/// What has been lifted by that takes its energy from the motion: a mechanism that nothing holds has not fallen so far.
void TreeStep::FollowPlaces(Momentum before) {
    tree_.CloseLoops(state_);
    dynamics_.SetState(state_);
    const VEQTYV3Vector& gravity = equations_.GetGravity();
    const double lifted = before.mass * Dot(gravity, before.center - MeasureMomentum().center);
    if (isFloating_) {
        const double square = gravity.SquareNorm(), falling = Dot(before.linear, gravity),
                     left = std::sqrt(std::max(falling * falling - 2.0 * before.mass * lifted * square, 0.0));
        if (square > 0.0) before.linear += (std::copysign(left, falling) - falling) / square * gravity;
        RestoreMomentum(before);
    } else if (const double moving = dynamics_.MeasureEnergy(state_.velocities); lifted > 0.0 && moving > 0.0) {
        for (double& velocity : state_.velocities)
            velocity *= std::sqrt(std::max(1.0 - lifted / moving, 0.0));
    }
    tree_.Write();
}
