#pragma once

#include <vector>

#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "Joint/JointKind.h"

using PlacementPtr = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using SpatialPtr = VEQDynFunctionPtr<VEQDynSpatialVectorFunction>;
using RealPtr = VEQDynFunctionPtr<VEQDynRealFunction>;
using VariablePtr = VEQDynFunctionPtr<VEQDynRealVariableFunction>;

/// How a frame moves relative to another one, as functions of the joint's coordinates and their rates. Velocities are
/// those of the moving frame, in its own axes and at its origin.
struct JointMotion {
    PlacementPtr placement;        // in the other frame
    std::vector<SpatialPtr> axes;  // velocity for a rate of one, of each dof
    SpatialPtr velocity;           // the axes times the rates
    SpatialPtr bias;               // rate of the velocity while the rates stay
};

/// One motion after the other.
JointMotion Then(const JointMotion& first, const JointMotion& second);
/// The same motion as the moving frame sees it.
JointMotion Reverse(const JointMotion& motion);

/// Motion of frame B relative to frame A or, reversed, of A relative to B. The coordinates mean the same in both.
JointMotion BuildJointMotion(VEQDynFunctionFactory& factory, const JointKind& kind, bool isReversed,
                             const VariablePtr* positions, const VariablePtr* rates);
