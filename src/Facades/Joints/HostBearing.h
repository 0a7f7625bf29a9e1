#pragma once

#include "Facades/Joints/HostJoints.h"
#include "Joint/VEQDynHingeJoint.h"

/// Of a new hinge, in the host's units.
inline constexpr double ownBearing[] = {2.0, 1.0, 1.0, 0.0};

/// Shape of a hinge's bearing as hosts have it: three lengths and a torque.
inline VEQDynHingeJoint::Bearing ReadBearing(TYVDynFactory& factory, const double* values) {
    return {ToImplDistance(factory, values[0]), ToImplDistance(factory, values[1]), ToImplDistance(factory, values[2]),
            ToImplTorque(factory, values[3])};
}
inline void WriteBearing(TYVDynFactory& factory, const VEQDynHingeJoint::Bearing& bearing, double* values) {
    values[0] = FromImplDistance(factory, bearing.axialArm);
    values[1] = FromImplDistance(factory, bearing.pinRadius);
    values[2] = FromImplDistance(factory, bearing.pinLength);
    values[3] = FromImplTorque(factory, bearing.preload);
}
