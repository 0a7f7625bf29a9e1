#pragma once

#include "Frame/VEQDynPublicRef.h"
#include "Joint/VEQDynJoint.h"

class TYVDynFactory;
struct RelativeMobility;

/// Makes the joint that lets two bodies move as they can: a hinge, a slider, a rigid, planar or cylindrical joint. Null
/// for any other mobility.
VEQDynPublicRef<VEQDynJoint> MakeEquivalentJoint(TYVDynFactory& factory, VEQDynPhysical& a, VEQDynPhysical& b,
                                                 const RelativeMobility& mobility);
