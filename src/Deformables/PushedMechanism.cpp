#include "Deformables/PushedMechanism.h"

#include <Eigen/LU>
#include <algorithm>
#include <vector>

#include "Driver/VEQDynSolver.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Solvers/BodyValues.h"

/// What a joint or a spring does to its bodies. With u the speeds along its rows after the step, its impulses are
/// −pull − G u.
struct PushedMechanism::Tie {
    static constexpr int mostRows = VEQDynJoint::maxRows;
    // Without memory of their own.
    using Loads = Eigen::Matrix<double, 6, Eigen::Dynamic, Eigen::ColMajor, 6, mostRows>;
    using Growth = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::ColMajor, mostRows, mostRows>;
    using Values = Eigen::Matrix<double, Eigen::Dynamic, 1, Eigen::ColMajor, mostRows, 1>;

    Tie(const VEQDynPhysical& a, const VEQDynPhysical& b, int nbRows) : bodies{&a, &b} { SetNbRows(nbRows); }
    void SetNbRows(int n) {
        for (Loads& on : loads)
            on.setZero(6, n);
        growth.setZero(n, n);
        pull.setZero(n);
    }
    void SetLoad(int side, int row, const VEQDynWrench& load) {
        loads[side].col(row) << load.force.x, load.force.y, load.force.z, load.torque.x, load.torque.y, load.torque.z;
    }

    /// What it holds gives way a little. If it held firmly, it would seem to do so also where it has turned to by the
    /// end of the step, and light links would get far too large a push.
    Tie(const VEQDynJoint& joint, const VEQDynBodyState& pusher);
    /// The load of a stiff spring is that at the end of the step.
    Tie(const VEQDynSpringBase& spring, double h);

    const VEQDynPhysical* bodies[2];
    Loads loads[2];  // on each body, for an impulse of one along each row
    Growth growth;   // G
    Values pull;
};

PushedMechanism::Tie::Tie(const VEQDynJoint& joint, const VEQDynBodyState& pusher)
    : Tie(joint.GetBodyA(), joint.GetBodyB(), 0) {
    constexpr double little = 0.1;  // share of how the pusher would answer there
    VEQDynConstraintRow rows[mostRows];
    const int n = joint.BuildTies(/*withMotions*/ true, rows);
    SetNbRows(n);
    for (int i = 0; i < n; ++i) {
        double answer = 0.0;
        for (const int side : {0, 1}) {
            const VEQDynWrench load = GetLoad(rows[i], side);
            SetLoad(side, i, load);
            answer = std::max(answer, pusher.inverseMass * load.force.SquareNorm() +
                                          Dot(load.torque, pusher.worldInverseInertia * load.torque));
        }
        if (answer > 0.0) growth(i, i) = 1.0 / (little * answer);
    }
}

PushedMechanism::Tie::Tie(const VEQDynSpringBase& spring, double h) : Tie(spring.GetBodyA(), spring.GetBodyB(), 6) {
    const VEQDynElasticLaw law = spring.ComputeLaw();
    const bool actsAtEnd = spring.IsElastic() || bodies[0]->tree || bodies[1]->tree;
    Values rates = Values::Zero(6);
    for (int i = 0; i < 6; ++i) {
        if (law.nbMotions > 0 && i % 3 >= law.nbMotions) continue;
        const VEQTYV3Vector axis = law.axes.GetColumn(i % 3);
        for (const int side : {0, 1}) {
            const double sign = side == 0 ? -1.0 : 1.0;
            VEQDynWrench load{{}, sign * axis};
            if (law.nbMotions > 0) {
                const double* motion = law.GetMotion(i).jacobian + 6 * side;
                load = {ToVector(motion), ToVector(motion + 3)};
            } else if (i < 3) {
                load = {sign * axis, sign * Cross(law.point - bodies[side]->GetState().comPosition, axis)};
            }
            SetLoad(side, i, load);
            rates(i) += ComputePower(load, bodies[side]->GetVelocity());
        }
    }
    for (int i = 0; i < 6; ++i) {
        if (law.side * law.displacement[i] < 0.0) continue;
        pull(i) = h * law.preload[i];
        for (int k = 0; k < 6; ++k) {
            const double stiffness = law.stiffness[6 * i + k], damping = law.damping[6 * i + k];
            pull(i) += h * stiffness * law.displacement[k];
            if (actsAtEnd) {
                growth(i, k) = h * (h * stiffness + damping);
            } else {
                pull(i) += h * damping * rates(k);
            }
        }
    }
}

namespace {

bool CanMove(const VEQDynPhysical& body) {
    return !body.IsFixed() && body.GetState().inverseMass > 0.0;
}

Eigen::Matrix<double, 6, 1> Export(const VEQDynTwist& motion) {
    return {motion.linear.x, motion.linear.y, motion.linear.z, motion.angular.x, motion.angular.y, motion.angular.z};
}

}  // namespace

PushedMechanism::PushedMechanism(const VEQDynPhysical& body, const VEQDynBodyState& pusher, double step)
    : bodies_{&body} {
    const Relations relations = FindMembers();
    isSprung_ = !relations.springs.empty();
    if (!isSprung_) return;
    std::vector<Tie> ties;
    for (const VEQDynJoint* joint : relations.joints)
        ties.emplace_back(*joint, pusher);
    for (const VEQDynSpringBase* spring : relations.springs)
        ties.emplace_back(*spring, step);
    Solve(ties, step);
}

PushedMechanism::Relations PushedMechanism::FindMembers() {
    Relations relations;
    // A tie between two members belongs to the one that comes first.
    const auto belongs = [&](int i, const VEQDynPhysical& a, const VEQDynPhysical& b) {
        const VEQDynPhysical& other = &a == bodies_[i] ? b : a;
        if (!CanMove(other)) return other.IsFixed();
        const int known = Find(other);
        if (known < 0) bodies_.push_back(&other);
        return known < 0 || known > i;
    };
    auto* solver = static_cast<VEQDynSolver*>(bodies_[0]->GetSolver());
    for (int i = 0; i < std::ssize(bodies_); ++i) {
        const VEQDynPhysical& member = *bodies_[i];
        for (const VEQDynConstraint* constraint : member.constraints) {
            if (!constraint->IsJoint() || dynamic_cast<const VEQDynElasticJoint*>(constraint)) continue;
            const auto& joint = static_cast<const VEQDynJoint&>(*constraint);
            if (belongs(i, joint.GetBodyA(), joint.GetBodyB())) relations.joints.push_back(&joint);
        }
        if (!solver) continue;
        for (const auto& spring : solver->GetMotionSolver().GetSprings()) {
            const bool isTied = &spring->GetBodyA() == &member || &spring->GetBodyB() == &member;
            if (isTied && belongs(i, spring->GetBodyA(), spring->GetBodyB())) relations.springs.push_back(spring.Get());
        }
    }
    return relations;
}

/// (M + J G Jᵀ) Δv = h m g − J (pull + G Jᵀ v)
void PushedMechanism::Solve(const std::vector<Tie>& ties, double step) {
    const auto size = static_cast<Eigen::Index>(6 * bodies_.size());
    std::vector<Eigen::Triplet<double>> entries;
    const auto add = [&](int a, int b, const Matrix& block) {
        for (int i = 0; i < 36; ++i)
            entries.emplace_back(6 * a + i / 6, 6 * b + i % 6, block(i / 6, i % 6));
    };
    Eigen::VectorXd impulses = Eigen::VectorXd::Zero(size);
    for (int i = 0; i < std::ssize(bodies_); ++i) {
        const VEQDynPhysical& body = *bodies_[i];
        add(i, i, GetInertia(body));
        if (!body.GetWorld()) continue;
        const VEQTYV3Vector weight = step / body.GetState().inverseMass * body.GetWorld()->GetGravity();
        impulses.segment<3>(6 * i) << weight.x, weight.y, weight.z;
    }
    for (const Tie& tie : ties) {
        Tie::Values speeds = Tie::Values::Zero(tie.pull.size());
        for (const int side : {0, 1})
            speeds += tie.loads[side].transpose() * Export(tie.bodies[side]->GetVelocity());
        const Tie::Values pull = tie.pull + tie.growth * speeds;
        for (const int side : {0, 1}) {
            const int i = Find(*tie.bodies[side]);
            if (i < 0) continue;
            impulses.segment<6>(6 * i) -= tie.loads[side] * pull;
            for (const int other : {0, 1}) {
                const int k = Find(*tie.bodies[other]);
                if (k >= 0) add(i, k, tie.loads[side] * tie.growth * tie.loads[other].transpose());
            }
        }
    }
    Eigen::SparseMatrix<double> resistance(size, size);
    resistance.setFromTriplets(entries.begin(), entries.end());
    factor_.compute(resistance);
    // Springs that push away from their rest value may hold nothing.
    isSprung_ = factor_.info() == Eigen::Success && factor_.vectorD().minCoeff() > 0.0;
    if (isSprung_) changes_ = factor_.solve(impulses);
}

PushedMechanism::Matrix PushedMechanism::GetInertia(const VEQDynPhysical& body) {
    const VEQDynBodyState& state = body.GetState();
    const VEQTYV3x3Matrix moments = state.worldInverseInertia.Inverse();
    Matrix inertia = Matrix::Zero();
    inertia.diagonal().head<3>().setConstant(1.0 / state.inverseMass);
    for (int i = 0; i < 9; ++i)
        inertia(3 + i / 3, 3 + i % 3) = moments(i / 3, i % 3);
    return inertia;
}

int PushedMechanism::Find(const VEQDynPhysical& body) const {
    const auto found = std::ranges::find(bodies_, &body);
    return found != bodies_.end() ? static_cast<int>(found - bodies_.begin()) : -1;
}

VEQDynTwist PushedMechanism::GetChange(int body) const {
    const double* change = &changes_[6 * body];
    return {ToVector(change), ToVector(change + 3)};
}

Eigen::MatrixXd PushedMechanism::ComputeResistance(std::span<const int> bodies) const {
    const auto size = static_cast<Eigen::Index>(6 * bodies.size());
    Eigen::MatrixXd pushes = Eigen::MatrixXd::Zero(changes_.size(), size);
    for (std::size_t i = 0; i < bodies.size(); ++i)
        pushes.block<6, 6>(6 * bodies[i], 6 * static_cast<Eigen::Index>(i)).setIdentity();
    const Eigen::MatrixXd answers = factor_.solve(pushes);
    Eigen::MatrixXd resistance = (pushes.transpose() * answers).inverse();
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        const auto at = 6 * static_cast<Eigen::Index>(i);
        resistance.block<6, 6>(at, at) -= GetInertia(*bodies_[bodies[i]]);
    }
    return resistance;
}
