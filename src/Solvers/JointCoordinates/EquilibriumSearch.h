#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <functional>

class VEQDynJoint;

/// What somebody asks who looks for a static equilibrium (`VEQDynMotionSolverImp::PreSolvePositions`).
struct EquilibriumSearch {
    /// `eSESymplecticEuler` may change positions only.
    TYVDynStaticEquilibriumMethodEnum method = eSEDefault;
    /// What may be changed of a degree of freedom of one of the host's joints. Of a joint that turns freely only the
    /// first one counts. One that may not be changed at all holds whatever pushes it.
    std::function<TYVDynStaticEquilibriumJointStateEnum(const VEQDynJoint& joint, int dof)> getJointState;
};
