#pragma once

#include <vector>

#include "Driver/VEQDynSolver.h"
#include "Frame/VEQDynPublicRef.h"
#include "Joint/VEQDynJoint.h"

/// Asks a solver for a static equilibrium of its mechanisms.
class VEQDynStaticAnalysisSolver final : public VEQDynImplClass {
public:
    using JointState = TYVDynStaticEquilibriumJointStateEnum;

    VEQDynStaticAnalysisSolver(VEQMemAllocator& allocator, VEQDynSolver& solver)
        : VEQDynImplClass(allocator, true), solver_(&solver) {}

    TYVDynStaticEquilibriumMethodEnum method = eSEDefault;
    JointState defaultState = sSEPosition;  // what the search may change of a degree of freedom
    void SetJointState(VEQDynJoint& joint, int dof, JointState state);
    JointState GetJointState(const VEQDynJoint& joint, int dof) const;

    /// 0, or 1 when there is no equilibrium to be found; the model is as before then.
    int Run();

private:
    struct DofState {
        VEQDynPublicRef<VEQDynJoint> joint;
        int dof;
        JointState state;
    };

    ~VEQDynStaticAnalysisSolver() override = default;

    VEQDynPublicRef<VEQDynSolver> solver_;
    std::vector<DofState> dofStates_;
};
