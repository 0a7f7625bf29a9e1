#include "Driver/Optimizers/VEQDynOptimizer.h"

#include <algorithm>
#include <cmath>

#include "Driver/EquivalentJoint.h"
#include "Driver/RelativeMobility.h"
#include "Driver/VEQDynSolver.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

void VEQDynOptimizer::AddKind(int kind) {
    if (std::ranges::find(kinds_, kind) == kinds_.end()) kinds_.push_back(kind);
}

int VEQDynOptimizer::RemoveKind(int kind) {
    std::erase(kinds_, kind);
    return kinds_.size();
}

void VEQDynOptimizer::ApplyResult(VEQDynSolver& solver) const {
    VEQDynMotionSolverImp& motion = solver.GetMotionSolver();
    const auto addAll = [&](const Joints& joints) {
        for (const JointRef& joint : joints)
            motion.AddJoint(*joint);
    };
    for (const Replacement& replacement : replacements_) {
        if (!replacement.wasInModel) motion.RemoveJoint(*replacement.joint);
        addAll(replacement.replaced);
    }
    addAll(addedJoints_);
    for (const JointRef& joint : removedJoints_)
        motion.RemoveJoint(*joint);
}

VEQDynOptimizer::OnlyWhatLasts::OnlyWhatLasts(VEQDynSolver& solver) : solver_(solver) {
    if (!solver.GetMechanisms()) return;  // nothing will go
    former_ = solver.GetMotionSolver().GetJoints();
    for (const JointRef& joint : former_) {
        if (joint->MayLetGo()) solver.GetMotionSolver().RemoveJoint(*joint);
    }
}

VEQDynOptimizer::OnlyWhatLasts::~OnlyWhatLasts() {
    for (const JointRef& joint : former_) {
        if (joint->MayLetGo()) solver_.GetMotionSolver().AddJoint(*joint);
    }
    solver_.GetMotionSolver().ListJointsAsBefore(former_);
    CountDofs(solver_);
}

void VEQDynOptimizer::CollectFixedJoints(VEQDynSolver& solver) {
    const auto add = [&](VEQDynJoint& joint) {
        if (!IsFixed(joint)) AddFixedJoint(joint);
    };
    for (const auto& controller : solver.GetControllers(VEQDynSolver::eDofControllers)) {
        VEQDynJoint* joint = static_cast<VEQDynDofController&>(*controller).GetJoint();
        if (joint) add(joint->GetOriginalJoint(false));
    }
    const Joints& joints = solver.GetMotionSolver().GetJoints();
    Joints unsure = joints;
    std::erase_if(unsure, [](const JointRef& joint) { return !joint->MayLetGo(); });
    for (const JointRef& joint : joints) {
        const auto isBesideIt = [&](const JointRef& other) { return JoinSameBodies(*other, *joint); };
        if (!joint->HoldsPlaces() || joint->IsDriving() || std::ranges::any_of(unsure, isBesideIt)) add(*joint);
        for (const JointRef& coupled : joint->GetCoupledJoints())
            add(*coupled);
    }
}

bool VEQDynOptimizer::IsFixed(const VEQDynJoint& joint) const {
    return std::ranges::any_of(fixedJoints_, [&](const JointRef& fixed) { return fixed == &joint; });
}

VEQDynOptimizer::Joints VEQDynOptimizer::GetFreeJoints(VEQDynSolver& solver) const {
    Joints joints = solver.GetMotionSolver().GetJoints();
    std::erase_if(joints, [&](const JointRef& joint) { return IsFixed(*joint); });
    return joints;
}

int VEQDynOptimizer::CountDofs(VEQDynSolver& solver) {
    solver.PrepareModel();
    return solver.GetMotionSolver().GetNbDof();
}

bool VEQDynOptimizer::JoinSameBodies(const VEQDynJoint& a, const VEQDynJoint& b) {
    return a.Involves(&b.GetBodyA()) && a.Involves(&b.GetBodyB()) && b.Involves(&a.GetBodyA()) &&
           b.Involves(&a.GetBodyB());
}

VEQDynOptimizer::JointRef VEQDynOptimizer::MakeEquivalentJoint(VEQDynPhysical& a, VEQDynPhysical& b) const {
    const RelativeMobility mobility = RelativeMobility::Measure(a, b);
    const bool isAllowed = std::ranges::find(kinds_, static_cast<int>(mobility.joint)) != kinds_.end();
    return isAllowed ? ::MakeEquivalentJoint(factory_, a, b, mobility) : JointRef();
}

void VEQDynOptimizer::DropPassingJoints(VEQDynSolver& solver, Joints& joints) {
    if (joints.empty()) return;
    constexpr double exact = 1e-6;     // radians, and of the way between the bodies
    constexpr double rounding = 1e-8;  // of loops that are closed
    if (solver.GetMechanisms()) solver.GetMechanisms()->MoveAside();
    std::erase_if(joints, [&](const JointRef& joint) {
        double error[6];
        joint->GetRelativePosition(error);
        const double length =
            (joint->GetBodyA().GetState().comPosition - joint->GetBodyB().GetState().comPosition).Norm();
        return std::hypot(error[0], error[1], error[2]) > std::max(exact * length, rounding) ||
               std::hypot(error[3], error[4], error[5]) > exact;
    });
    if (solver.GetMechanisms()) solver.GetMechanisms()->MoveBack();
}
