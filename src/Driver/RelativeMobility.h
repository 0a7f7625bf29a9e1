#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <vector>

#include "Support/VEQTYV3Vector.h"

class VEQDynPhysical;
class VEQDynRRTree;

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

/// What a load of one on B, and its opposite on A, does along each degree of freedom of a mechanism: a torque about x,
/// y or z (0 to 2), or a force along them at a point (3 to 5).
std::vector<double> PushApart(const VEQDynRRTree& tree, const VEQDynPhysical& a, const VEQDynPhysical& b,
                              const VEQTYV3Point& point, int load);
