#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <vector>

#include "Support/VEQTYV3Vector.h"

class VEQDynPhysical;

/// How a body can move relative to another one, whatever ties them together: along joints, through closed loops.
struct RelativeMobility {
    /// The joint that allows the same; `eJoint`: no common one.
    TYVDynJointTypeEnum joint = eJoint;
    VEQTYV3Point point;                     // on the axis, when there is one
    std::vector<VEQTYV3Vector> axes;        // of the rotations; unit vectors, as the next ones
    std::vector<VEQTYV3Vector> directions;  // of the translations

    /// As the bodies stand, in joint coordinates.
    static RelativeMobility Measure(const VEQDynPhysical& a, const VEQDynPhysical& b);
};
