#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <functional>
#include <vector>

#include "Frame/VEQDynPublicRef.h"

class VEQDynJoint;
class VEQDynRRTree;

/// What somebody asks who looks for a static equilibrium (`VEQDynMotionSolverImp::PreSolvePositions`).
struct EquilibriumSearch {
    /// `eSESymplecticEuler` may change positions only.
    TYVDynStaticEquilibriumMethodEnum method = eSEDefault;
    /// What may be changed of a degree of freedom of one of the host's joints. Of a joint that turns freely only the
    /// first one counts. One that may not be changed at all holds whatever pushes it.
    std::function<TYVDynStaticEquilibriumJointStateEnum(const VEQDynJoint& joint, int dof)> getJointState;
};

/// Accelerations below the tolerances still count as rest. False: there is no equilibrium that the mechanism can reach;
/// it is anywhere then.
bool FindEquilibrium(VEQDynRRTree& tree, const std::vector<VEQDynPublicRef<VEQDynJoint>>& joints,
                     const EquilibriumSearch& search, double linearTolerance, double angularTolerance);
