/*
 * Shared base for joints defined by points and directions on geometric elements. Points pass
 * through the unit conversion both ways, while directions and vectors go through unconverted.
 * Setters turn the host body into the implementation's and leave the joint unchanged if a number
 * is refused.
 */
#include <TYVDynamics/TYVDynGeometricJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Geometric/VEQDynGeometricJoint.h"

VEQDynGeometricJoint& TYVDynGeometricJoint::GetGeometry() const {
    return static_cast<VEQDynGeometricJoint&>(GetTYVDynJointImpl());
}

void TYVDynGeometricJoint::SetPoint(TYVDynGeometricElement element, double x, double y, double z,
                                    TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetGeometry().SetPoint(element, ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynGeometricJoint::SetPlanePoint(TYVDynGeometricElement element, double x, double y, double z,
                                         TYVDynPhysical* relativeTo) {
    // A bad z still refuses the call, although its value is dropped below.
    if (RefuseBadNumbers(*this, x, y, z)) return;
    VEQTYV3Point point = ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo);
    // Cleared after the conversion, so the converted z is zero whatever ToImplPoint made of it.
    point.z = 0.0;
    GetGeometry().SetPoint(element, point, GetBody(relativeTo));
}

void TYVDynGeometricJoint::SetDirection(TYVDynGeometricElement element, double x, double y, double z,
                                        TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // A direction has no length unit, so it skips ToImplPoint.
    GetGeometry().SetDirection(element, {x, y, z}, GetBody(relativeTo));
}

void TYVDynGeometricJoint::GetPoint(TYVDynGeometricElement element, double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetGeometry().GetPoint(element)), x, y, z);
}

void TYVDynGeometricJoint::GetDirection(TYVDynGeometricElement element, double& x, double& y, double& z) const {
    WriteVector(GetGeometry().GetDirection(element), x, y, z);
}

void TYVDynGeometricJoint::GetVector(TYVDynGeometricElement element, double& x, double& y, double& z) const {
    WriteVector(GetGeometry().GetVector(element), x, y, z);
}

void TYVDynGeometricJoint::GetGivenDirection(TYVDynGeometricElement element, double* x, double* y, double* z) const {
    // Unlike the other getters this one takes pointers, and all three must be valid.
    WriteVector(GetGeometry().GetGivenDirection(element), *x, *y, *z);
}
