/*
 * Host side of a planar joint, which is placed by an anchor point and a normal. The point is
 * converted between host and implementation units, while the normal is passed as a plain
 * direction.
 */
#include <TYVDynamics/TYVDynPlanarJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/VEQDynPlanarJoint.h"

TYVDynPlanarJoint* TYVDynFactory::CreatePlanarJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPlanarJoint>(MakeJoint<VEQDynPlanarJoint>(*this, a, b));
}

TYVDynPlanarJoint::TYVDynPlanarJoint(VEQDynPlanarJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

VEQDynPlanarJoint& TYVDynPlanarJoint::GetTYVDynPlanarJointImpl() const {
    return static_cast<VEQDynPlanarJoint&>(*GetImplementation());
}

void TYVDynPlanarJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynPlanarJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo),
                                              GetBody(relativeTo));
}

void TYVDynPlanarJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynPlanarJointImpl().GetAnchorPoint()), x, y, z);
}

int TYVDynPlanarJoint::SetNormal(double x, double y, double z, TYVDynPhysical* relativeTo) {
    // Only a bad number gives -1. An axis turned down by the second test keeps the previous
    // normal, and the result is still 0.
    if (RefuseBadNumbers(*this, x, y, z)) return -1;
    if (!RefuseAxis(*this, {x, y, z})) GetTYVDynPlanarJointImpl().SetNormal({x, y, z}, GetBody(relativeTo));
    return 0;
}

void TYVDynPlanarJoint::GetNormal(double& x, double& y, double& z) const {
    // The implementation keeps the normal as its axis, so there is no separate value to keep in
    // step.
    WriteVector(GetTYVDynPlanarJointImpl().GetAxis(), x, y, z);
}
