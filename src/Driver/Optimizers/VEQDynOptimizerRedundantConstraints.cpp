#include "Driver/Optimizers/VEQDynOptimizerRedundantConstraints.h"

#include <algorithm>

#include "Driver/RelativeMobility.h"
#include "Driver/VEQDynSolver.h"

int VEQDynOptimizerRedundantConstraints::RemoveCandidateJoint(const VEQDynJoint& joint) {
    std::erase_if(candidates_, [&](const JointRef& candidate) { return candidate == &joint; });
    return candidates_.size();
}

void VEQDynOptimizerRedundantConstraints::RemoveAddedJoint(const VEQDynJoint& joint) {
    std::erase_if(addedJoints_, [&](const JointRef& added) { return added == &joint; });
}

void VEQDynOptimizerRedundantConstraints::Run(VEQDynSolver& solver) {
    CollectFixedJoints(solver);
    const OnlyWhatLasts model(solver);
    const int nbDofs = CountDofs(solver);
    if (candidates_.empty()) {
        candidates_ = GetFreeJoints(solver);
        std::ranges::stable_sort(candidates_, std::greater(), [](const JointRef& joint) { return joint->GetNbDof(); });
    } else {
        std::erase_if(candidates_, [&](const JointRef& joint) { return IsFixed(*joint); });
    }
    const auto isHeldByOthers = [&](const VEQDynJoint& joint) {
        return joint.motionIndex >= 0 && joint.GetSolver() == &solver &&
               RelativeMobility::Measure(joint.GetBodyA(), joint.GetBodyB()).joint == eRigid;
    };
    VEQDynMotionSolverImp& motion = solver.GetMotionSolver();
    for (std::size_t i = 0; i < candidates_.size();) {
        const JointRef joint = candidates_[i];
        if (!isHeldByOthers(*joint)) {
            ++i;
            continue;
        }
        candidates_.erase(candidates_.begin() + static_cast<std::ptrdiff_t>(i));
        motion.RemoveJoint(*joint);
        if (CountDofs(solver) == nbDofs) {
            addedJoints_.push_back(joint);
        } else {
            motion.AddJoint(*joint);
            CountDofs(solver);
        }
        i = 0;
    }
}
