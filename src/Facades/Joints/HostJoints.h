#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/VEQDynJoint.h"

// What the public joints share: how hosts make them, and give them points and loads.

/// Implementation of a body; null for null.
inline VEQDynPhysical* GetBody(const TYVDynPhysical* body) {
    return body ? &body->GetTYVDynPhysicalImpl() : nullptr;
}

/// A host's point, in the frame of a body or in the world, for a setter that takes both.
inline VEQTYV3Point ToImplPoint(TYVDynFactory& factory, const VEQTYV3Vector& point, const TYVDynPhysical* relativeTo) {
    return relativeTo ? VEQTYV3Point(ToImplDistanceVector(factory, point)) : ToImplPosition(factory, point);
}

inline void WriteWrench(TYVDynFactory& factory, const VEQDynWrench& wrench, double* values) {
    WriteVector(FromImplForce(factory, wrench.force), values);
    WriteVector(FromImplTorque(factory, wrench.torque), values + 3);
}
inline VEQDynWrench ReadWrench(TYVDynFactory& factory, const double* values) {
    return {ToImplForce(factory, ReadVector(values)), ToImplTorque(factory, ReadVector(values + 3))};
}
