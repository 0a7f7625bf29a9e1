#include "Driver/VEQDynStaticAnalysisSolver.h"

#include <algorithm>

#include "Solvers/JointCoordinates/EquilibriumSearch.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

namespace {

auto IsOf(const VEQDynJoint& joint, int dof) {
    return [&joint, dof](const auto& entry) { return entry.joint == &joint && entry.dof == dof; };
}

}  // namespace

void VEQDynStaticAnalysisSolver::SetJointState(VEQDynJoint& joint, int dof, JointState state) {
    const auto entry = std::ranges::find_if(dofStates_, IsOf(joint, dof));
    if (entry != dofStates_.end()) {
        entry->state = state;
    } else {
        dofStates_.push_back({VEQDynPublicRef<VEQDynJoint>(&joint), dof, state});
    }
}

VEQDynStaticAnalysisSolver::JointState VEQDynStaticAnalysisSolver::GetJointState(const VEQDynJoint& joint,
                                                                                 int dof) const {
    const auto entry = std::ranges::find_if(dofStates_, IsOf(joint, dof));
    return entry == dofStates_.end() ? defaultState : entry->state;
}

int VEQDynStaticAnalysisSolver::Run() {
    solver_->PrepareModel();
    const EquilibriumSearch search{method,
                                   [this](const VEQDynJoint& joint, int dof) { return GetJointState(joint, dof); }};
    if (solver_->GetMechanisms() && solver_->GetMechanisms()->PreSolvePositions(search)) return 0;
    solver_->SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_FAILED,
                         "Static analysis finds no place where all mechanisms rest", nullptr);
    return 1;
}
