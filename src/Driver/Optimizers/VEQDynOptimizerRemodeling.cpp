#include "Driver/Optimizers/VEQDynOptimizerRemodeling.h"

#include <algorithm>

#include "Driver/VEQDynSolver.h"
#include "Support/DisjointSets.h"
#include "Support/PrintOut.h"

namespace {

/// Whether rigid joints tie two bodies together, over others or directly.
bool AreWelded(const VEQDynMotionSolverImp& motion, const VEQDynPhysical& a, const VEQDynPhysical& b) {
    DisjointSets groups(motion.GetPhysicals().size());
    for (const auto& joint : motion.GetJoints()) {
        const int placeA = joint->GetBodyA().motionIndex, placeB = joint->GetBodyB().motionIndex;
        if (joint->GetFreedom().IsWeld() && placeA >= 0 && placeB >= 0) groups.Join(placeA, placeB);
    }
    return groups.Find(a.motionIndex) == groups.Find(b.motionIndex);
}

}  // namespace

VEQDynOptimizerRemodeling::VEQDynOptimizerRemodeling(VEQMemAllocator& allocator, TYVDynFactory& factory)
    : VEQDynOptimizer(allocator, factory, {eRigid, eSlider}),
      redundancies_(VEQDynRef<VEQDynOptimizerRedundantConstraints>::Adopt(
          MakeObject<VEQDynOptimizerRedundantConstraints>(allocator, allocator, factory))) {}

void VEQDynOptimizerRemodeling::Run(VEQDynSolver& solver) {
    initialJoints_ = solver.GetMotionSolver().GetJoints();
    CollectFixedJoints(solver);
    for (const JointRef& joint : GetFixedJoints())
        redundancies_->AddFixedJoint(*joint);
    const OnlyWhatLasts model(solver);
    ProposeJoints(solver);
    if (!onlyProposes) {
        TryJoints(solver);
        WriteDownRemovedJoints();
    }
    initialJoints_.clear();
}

bool VEQDynOptimizerRemodeling::WasInModel(const JointRef& joint) const {
    return std::ranges::find(initialJoints_, joint) != initialJoints_.end();
}

void VEQDynOptimizerRemodeling::ProposeJoints(VEQDynSolver& solver) {
    solver.PrepareModel();
    Joints proposed;
    const std::vector<VEQDynPhysical*>& bodies = solver.GetMotionSolver().GetPhysicals();
    for (std::size_t j = 1; j < bodies.size(); ++j) {
        for (std::size_t i = 0; i < j; ++i) {
            VEQDynPhysical &a = *bodies[i], &b = *bodies[j];
            if (a.IsFixed() || b.IsFixed() || !a.tree || a.tree != b.tree) continue;
            const bool areJoined = std::ranges::any_of(
                initialJoints_, [&](const JointRef& joint) { return joint->Involves(&a) && joint->Involves(&b); });
            const JointRef joint = areJoined ? JointRef() : MakeEquivalentJoint(a, b);
            if (joint && joint->GetNbDof() < 2) proposed.push_back(joint);
        }
    }
    DropPassingJoints(solver, proposed);
    removedJoints_.insert(removedJoints_.end(), proposed.begin(), proposed.end());
}

void VEQDynOptimizerRemodeling::TryJoints(VEQDynSolver& solver) {
    const int nbDofs = CountDofs(solver);
    VEQDynMotionSolverImp& motion = solver.GetMotionSolver();
    std::ranges::stable_sort(removedJoints_, {}, [](const JointRef& joint) { return joint->GetNbDof(); });
    PrintOut("Start RunOptimizeHeuristic \n");
    if (removedJoints_.empty()) RemoveRedundantJoints(solver);
    for (std::size_t k = 0; k < removedJoints_.size();) {
        PrintOut("RunOptimizeHeuristic step %d/%d\n", static_cast<int>(k), static_cast<int>(removedJoints_.size()));
        const JointRef joint = removedJoints_[k];
        // Another weld makes nothing redundant but itself.
        if (joint->motionIndex < 0 && AreWelded(motion, joint->GetBodyA(), joint->GetBodyB())) {
            removedJoints_.erase(removedJoints_.begin() + static_cast<std::ptrdiff_t>(k));
            continue;
        }
        const auto report = [&](const char* format) {
            PrintOut(format, joint->GetBodyA().GetUniqueStringId().str(), joint->GetBodyB().GetUniqueStringId().str());
        };
        const std::size_t nbJoints = motion.GetJoints().size();
        motion.AddJoint(*joint);
        if (CountDofs(solver) != nbDofs) {
            report("When we try to a joint between %s and %s a bug has occurred: the dof change.\n");
            redundancies_->RemoveAddedJoint(*joint);
        } else {
            RemoveRedundantJoints(solver);
            if (motion.GetJoints().size() <= nbJoints) {
                ++k;
                continue;
            }
            report(
                "When we try a joint between %s and %s a bug has occurred: After aplication of the algorithm to remove "
                "redundances, the number of joint did not decrease.\n");
        }
        motion.RemoveJoint(*joint);
        removedJoints_.erase(removedJoints_.begin() + static_cast<std::ptrdiff_t>(k));
    }
    PrintOut("End RunOptimizeHeuristic \n");
}

/// Joints with many degrees of freedom go first and, of those with the same number, the new ones.
void VEQDynOptimizerRemodeling::RemoveRedundantJoints(VEQDynSolver& solver) {
    Joints joints = solver.GetMotionSolver().GetJoints();
    if (joints.empty()) return;
    std::ranges::stable_sort(joints, {},
                             [&](const JointRef& joint) { return std::pair(-joint->GetNbDof(), WasInModel(joint)); });
    redundancies_->SetCandidateJoints(std::move(joints));
    redundancies_->Run(solver);
}

/// Of the joints that have been taken out, the host wants to hear of its own.
void VEQDynOptimizerRemodeling::WriteDownRemovedJoints() {
    for (const JointRef& joint : redundancies_->GetAddedJoints()) {
        if (WasInModel(joint)) {
            addedJoints_.push_back(joint);
        } else {
            std::erase(removedJoints_, joint);
        }
    }
}
