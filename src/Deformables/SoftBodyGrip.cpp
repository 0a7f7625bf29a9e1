#include "Deformables/SoftBodyGrip.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>

#include "Model/Simulation.h"
#include "Solvers/BodyValues.h"

SoftBodyGrip::SoftBodyGrip(VEQMemAllocator& allocator, VEQDynPhysical& carrier, VEQDynPhysical& ground)
    : VEQDynJoint(allocator, carrier, ground, eKeyFramed) {
    SetReactionForceComputed(true);
}

/// A row for each motion in which the inertia is a plain number.
void SoftBodyGrip::Expect(const VEQDynTwist& change, const Matrix& inertia) {
    constexpr double negligible = 1e-6;  // share of the largest
    rows_.clear();
    const double mass = inertia.topLeftCorner<3, 3>().trace(), moment = inertia.bottomRightCorner<3, 3>().trace();
    if (!(mass > 0.0)) return;
    // A turn of one counts as much as a way of this length.
    const double length = moment > 0.0 ? std::sqrt(moment / mass) : 1.0;
    Eigen::Matrix<double, 6, 1> units;
    units << 1.0, 1.0, 1.0, length, length, length;
    const auto perUnits = units.cwiseInverse().asDiagonal();
    const Eigen::SelfAdjointEigenSolver<Matrix> modes(perUnits * inertia * perUnits);
    for (int i = 0; i < 6; ++i) {
        const double own = modes.eigenvalues()(i);
        if (!(own > negligible * modes.eigenvalues()(5))) continue;
        const Eigen::Matrix<double, 6, 1> m = units.cwiseProduct(modes.eigenvectors().col(i));
        const VEQDynWrench motion{{m[0], m[1], m[2]}, {m[3], m[4], m[5]}};
        rows_.push_back({motion, ComputePower(motion, change), own});
    }
}

void SoftBodyGrip::Remember(const JointPose& pose, double h) {
    step_ = h;
    centre_ = pose.centerA;
    axes_ = pose.axesA;
    const double share = h / GetSolver()->GetWholeStep();
    for (Row& row : rows_)
        row.speed = ComputePower(row.motion, pose.velocityA) + share * row.change;
}

void SoftBodyGrip::AddTies(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    const VEQDynTwist way{pose.centerA - centre_, JointRows::ComputeTurn(axes_, pose.axesA)};
    for (const Row& own : rows_) {
        VEQDynConstraintRow& row = rows.Add();
        row.role = VEQDynConstraintRow::Role::eSprings;
        row.isForStep = true;
        const VEQTYV3Vector &force = own.motion.force, &torque = own.motion.torque;
        for (int i = 0; i < 3; ++i) {
            row.jacobian[i] = force[i];
            row.jacobian[3 + i] = torque[i];
        }
        row.error = ComputePower(own.motion, way);
        row.bias = -own.speed;
        row.softness = step_ / own.inertia;
    }
}

VEQDynWrench SoftBodyGrip::TakeAnswer(double step) {
    VEQDynWrench onA, onB;
    if (IsExpecting()) ComputeReactionForces(onA, onB);
    SetReactionWrenches({}, {});
    rows_.clear();
    const VEQTYV3Vector arm = GetAnchorPoint() - GetBodyA().GetState().comPosition;
    return {-step * onA.force, -step * (onA.torque + Cross(arm, onA.force))};
}

SoftBodyGrip* SoftBodyGrips::Find(VEQDynPhysical& carrier) {
    const auto isTie = [](const VEQDynConstraint* constraint) {
        return constraint->GetConstraintKind() != VEQDynConstraint::eContactKind;
    };
    if (!carrier.GetSolver() || std::ranges::none_of(carrier.constraints, isTie)) return nullptr;
    const auto known = std::ranges::find_if(grips_, [&](const auto& grip) { return &grip->GetBodyA() == &carrier; });
    if (known != grips_.end()) {
        carrier.GetSolver()->AddGrip(**known);  // the carrier may have been away from there
        return known->Get();
    }
    VEQMemAllocator& allocator = carrier.GetMemAllocator();
    const auto ground = VEQDynRef<VEQDynPhysical>::Adopt(new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr));
    if (!ground) return nullptr;
    ground->SetFixed(true);
    ground->SetSolver(carrier.GetSolver());
    auto grip = VEQDynRef<SoftBodyGrip>::Adopt(MakeJoint<SoftBodyGrip>(allocator, &carrier, ground.Get()));
    if (!grip) return nullptr;
    carrier.GetSolver()->AddGrip(*grip);
    return grips_.emplace_back(std::move(grip)).Get();
}

void SoftBodyGrips::LetGo(bool ofAll) {
    std::erase_if(grips_, [ofAll](const auto& grip) {
        if (!ofAll && grip->IsExpecting()) return false;
        if (Simulation* solver = grip->GetSolver()) solver->RemoveGrip(*grip);
        return true;
    });
}
