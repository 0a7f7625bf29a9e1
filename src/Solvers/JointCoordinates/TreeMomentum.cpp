#include <algorithm>
#include <cmath>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/JointCoordinates/TreeStep.h"

// Momentum of mechanisms that nothing ties to the ground. Integrators keep it only as well as they converge; it is
// known better.

/// About the common centre of mass.
struct TreeStep::Momentum {
    double mass = 0.0;
    VEQTYV3Vector center;
    VEQTYV3Vector linear, angular;
    VEQTYV3x3Matrix inertia{0.0};
};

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
TreeStep::Momentum TreeStep::MeasureMomentum() const {
    Momentum sum;
    const VEQTYV3Point reference = dynamics_.ComputeBodyMomentum(0).center;
    VEQTYV3Vector moment;  // about the reference, as all sums
    const auto ofPoint = [](double m, const VEQTYV3Vector& arm) {
        const double square = m * arm.SquareNorm();
        return VEQTYV3x3Matrix::Diagonal(square, square, square) - VEQTYV3x3Matrix::OuterProduct(m * arm, arm);
    };
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        const TreeDynamics::BodyMomentum body = dynamics_.ComputeBodyMomentum(i);
        const VEQTYV3Vector arm = body.center - reference;
        sum.mass += body.mass;
        moment += body.mass * arm;
        sum.linear += body.linear;
        sum.angular += Cross(arm, body.linear) + body.angular;
        sum.inertia += body.inertia + ofPoint(body.mass, arm);
    }
    if (!(sum.mass > 0.0)) return sum;
    const VEQTYV3Vector arm = moment / sum.mass;
    sum.center = reference + arm;
    sum.angular -= Cross(arm, sum.linear);
    sum.inertia -= ofPoint(sum.mass, arm);
    return sum;
}

/// Takes back what the step has done to the angular momentum, by turning the whole mechanism. What pushes it from
/// outside would change it by an amount that depends on the way.
void TreeStep::KeepMomentum() {
    dynamics_.SetState(previous_.positions, previous_.velocities);
    const Momentum before = MeasureMomentum();
    VEQTYV3Vector force, torque;
    double forces = 0.0, torques = 0.0;  // their sizes
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        const VEQTYV3Vector arm = equations_.GetParts().links[i].body->GetState().comPosition - before.center;
        force += loads_[i].force;
        torque += loads_[i].torque + Cross(arm, loads_[i].force);
        forces += loads_[i].force.Norm();
        torques += loads_[i].torque.Norm() + arm.Norm() * loads_[i].force.Norm();
    }
    dynamics_.SetState(state_.positions, state_.velocities);
    if (force.Norm() > 1e-9 * forces || torque.Norm() > 1e-9 * torques) return;
    RestoreMomentum(before);
}

void TreeStep::RestoreMomentum(const Momentum& before) {
    const Momentum after = MeasureMomentum();
    const VEQTYV3Vector turn = after.inertia.Inverse() * (before.angular - after.angular);
    if (!std::isfinite(turn.SquareNorm())) return;  // it has no inertia about some axis
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        if (equations_.GetParts().links[i].parent != TreeParts::ground) continue;
        const TreeEquations::Link& root = equations_.GetLinks()[i];
        const VEQTYVTransformation& frame = root.inWorld->GetCurrentResult();
        const VEQTYV3Vector slide = Cross(turn, frame.GetVector() - after.center),
                            ownTurn = frame.GetMatrix().MultTranspose(turn);
        double* rates = state_.velocities.data() + root.firstVelocity;
        for (int k = 0; k < 3; ++k) {
            rates[k] += slide[k];
            rates[k + 3] += ownTurn[k];
        }
    }
}

void TreeStep::GoBack(const double* way) {
    dynamics_.SetState(state_.positions, state_.velocities);
    const Momentum before = MeasureMomentum();
    AddDisplacement(way);
    Displace(correction_);
    tree_.CloseLoops(state_);
    if (isFloating_) RestoreMomentum(before);
    exactIntegration_.Accept(state_);
    tree_.WriteBodies(0.0);
    tree_.WriteJoints();
}
