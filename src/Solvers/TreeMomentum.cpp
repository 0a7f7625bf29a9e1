#include <algorithm>
#include <cmath>

#include "Model/Forces/VEQDynSpringBase.h"
#include "Solvers/VEQDynRRTree.h"

// Momentum of mechanisms that nothing ties to the ground. Integrators keep it only as well as they converge; it is
// known better.

/// About the common centre of mass.
struct VEQDynRRTree::Momentum {
    double mass = 0.0;
    VEQTYV3Vector center;
    VEQTYV3Vector linear, angular;
    VEQTYV3x3Matrix inertia{0.0};
};

bool VEQDynRRTree::IsFloating() const {
    const TreeParts& parts = equations_.GetParts();
    return std::ranges::all_of(parts.links,
                               [](const auto& link) { return link.parent != TreeParts::ground || !link.joint; }) &&
           std::ranges::all_of(parts.loops, [](const auto& loop) { return loop.a >= 0 && loop.b >= 0; }) &&
           std::ranges::none_of(parts.springs, [](const VEQDynSpringBase* spring) {
               return spring->GetBodyA().IsFixed() || spring->GetBodyB().IsFixed();
           });
}

/// Of the state that the functions were asked for last.
VEQDynRRTree::Momentum VEQDynRRTree::MeasureMomentum() const {
    Momentum sum;
    const auto visit = [&](auto add) {
        for (const TreeEquations::Link& link : equations_.GetLinks()) {
            const VEQTYVTransformation& frame = link.inWorld->GetCurrentResult();
            const VEQDynRRSpatialVector& v = link.velocity->GetCurrentResult();
            add(link.inertia, frame, VEQTYV3Vector(frame * VEQTYV3Point(link.inertia.GetCoG())),
                frame * (v.GetV() + Cross(v.GetW(), link.inertia.GetCoG())), v.GetW());
        }
    };
    visit([&](const VEQDynRRInertia& inertia, const auto&, const VEQTYV3Vector& center, const VEQTYV3Vector& velocity,
              const auto&) {
        sum.mass += inertia.GetM();
        sum.center += inertia.GetM() * center;
        sum.linear += inertia.GetM() * velocity;
    });
    if (!(sum.mass > 0.0)) return sum;
    sum.center = sum.center / sum.mass;
    visit([&](const VEQDynRRInertia& inertia, const VEQTYVTransformation& frame, const VEQTYV3Vector& center,
              const VEQTYV3Vector& velocity, const VEQTYV3Vector& spin) {
        const VEQTYV3Vector arm = center - sum.center;
        const double m = inertia.GetM(), square = arm.SquareNorm();
        const VEQTYV3x3Matrix& r = frame.GetMatrix();
        sum.angular += m * Cross(arm, velocity) + r * (inertia.GetI() * spin);
        sum.inertia += r * inertia.GetI() * r.Transpose() +
                       VEQTYV3x3Matrix::Diagonal(m * square, m * square, m * square) -
                       VEQTYV3x3Matrix::OuterProduct(m * arm, arm);
    });
    return sum;
}

/// Takes back what the step has done to the angular momentum, by turning the whole mechanism. What pushes it from
/// outside would change it by an amount that depends on the way.
void VEQDynRRTree::KeepMomentum() {
    const auto setVelocities = [this](const VEQDynRRDataForIntegrator& state) {
        dynamics_.SetState(state.positions, state.velocities);
    };
    setVelocities(previous_);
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
    setVelocities(state_);
    if (force.Norm() > 1e-9 * forces || torque.Norm() > 1e-9 * torques) return;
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
