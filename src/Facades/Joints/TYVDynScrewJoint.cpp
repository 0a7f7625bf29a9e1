/*
 * Host side of a screw joint, defined by an axis direction, a point on that axis and a pitch. The
 * pitch is a length, stored by the implementation as its ratio and converted both ways. The
 * friction controller reads it back, so the pitch should be set before the controller is added.
 */
#include <TYVDynamics/TYVDynScrewJoint.h>

#include <numbers>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Controllers/JointFriction.h"
#include "Joint/Couplings/VEQDynScrewJoint.h"

TYVDynScrewJoint* TYVDynFactory::CreateScrewJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynScrewJoint>(MakeJoint<VEQDynScrewJoint>(*this, a, b));
}

TYVDynScrewJoint::TYVDynScrewJoint(VEQDynScrewJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {
    // One host length until the host sets another; the setter does the conversion.
    SetPitch(1.0);
}

VEQDynScrewJoint& TYVDynScrewJoint::GetTYVDynScrewJointImpl() const {
    return static_cast<VEQDynScrewJoint&>(*GetImplementation());
}

void TYVDynScrewJoint::SetAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseAxis(*this, {x, y, z})) return;
    GetTYVDynScrewJointImpl().SetAxis({x, y, z}, GetBody(relativeTo));
}

void TYVDynScrewJoint::GetAxisDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynScrewJointImpl().GetAxis(), x, y, z);
}

void TYVDynScrewJoint::SetAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The point on the axis is the implementation joint's anchor point.
    GetTYVDynScrewJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo),
                                             GetBody(relativeTo));
}

void TYVDynScrewJoint::GetAxisPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynScrewJointImpl().GetAnchorPoint()), x, y, z);
}

void TYVDynScrewJoint::SetPitch(double pitch) {
    // A refused pitch leaves the earlier one in force.
    if (RefuseBadNumbers(*this, pitch)) return;
    GetTYVDynScrewJointImpl().SetRatio(ToImplDistance(*GetTYVDynFactory(), pitch));
}

double TYVDynScrewJoint::GetPitch() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynScrewJointImpl().GetRatio());
}

void TYVDynScrewJoint::AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed, double length, double radius) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed}, length, radius))
        return;
    // Dividing by a full turn gives the travel per radian: a pitch of 1 gives about 0.159. The
    // number is fixed at this call, so a later SetPitch does not change what was passed. Length
    // and radius stay in host units too.
    BuildScrewJointFriction(GetTYVDynJointImpl(), {staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed}, length,
                            radius, GetPitch() / (2.0 * std::numbers::pi));
}
