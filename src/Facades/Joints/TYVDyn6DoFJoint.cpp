#include <TYVDynamics/TYVDyn6DoFJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/VEQDyn6DoFJoint.h"

TYVDyn6DoFJoint* TYVDynFactory::Create6DoFJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDyn6DoFJoint>(MakeJoint<VEQDyn6DoFJoint>(*this, a, b));
}

TYVDyn6DoFJoint::TYVDyn6DoFJoint(VEQDyn6DoFJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

VEQDyn6DoFJoint& TYVDyn6DoFJoint::GetTYVDyn6DoFJointImpl() const {
    return static_cast<VEQDyn6DoFJoint&>(*GetImplementation());
}

int TYVDyn6DoFJoint::ConstrainDof(int i) {
    return GetTYVDyn6DoFJointImpl().ConstrainDof(i);
}

int TYVDyn6DoFJoint::ReleaseDof(int i) {
    return GetTYVDyn6DoFJointImpl().ReleaseDof(i);
}

int TYVDyn6DoFJoint::IsDofConstrained(int i) const {
    return GetTYVDyn6DoFJointImpl().IsDofConstrained(i);
}

void TYVDyn6DoFJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDyn6DoFJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo),
                                            GetBody(relativeTo));
}

void TYVDyn6DoFJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDyn6DoFJointImpl().GetAnchorPoint()), x, y, z);
}

int TYVDyn6DoFJoint::SetOrientation(double x1, double y1, double z1, double x2, double y2, double z2,
                                    TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x1, y1, z1, x2, y2, z2)) return -1;
    return GetTYVDyn6DoFJointImpl().SetOrientation({x1, y1, z1}, {x2, y2, z2}, GetBody(relativeTo));
}

int TYVDyn6DoFJoint::SetAxis(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return -1;
    return GetTYVDyn6DoFJointImpl().SetMainAxis({x, y, z}, GetBody(relativeTo));
}

void TYVDyn6DoFJoint::GetFrameAOrientation(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2,
                                           double& x3, double& y3, double& z3) const {
    const VEQTYV3x3Matrix axes = GetTYVDyn6DoFJointImpl().GetFrameAOrientation();
    WriteVector(axes.GetColumn(0), x1, y1, z1);
    WriteVector(axes.GetColumn(1), x2, y2, z2);
    WriteVector(axes.GetColumn(2), x3, y3, z3);
}

void TYVDyn6DoFJoint::GetFrameBOrientation(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2,
                                           double& x3, double& y3, double& z3) const {
    const VEQTYV3x3Matrix axes = GetTYVDyn6DoFJointImpl().GetFrameBOrientation();
    WriteVector(axes.GetColumn(0), x1, y1, z1);
    WriteVector(axes.GetColumn(1), x2, y2, z2);
    WriteVector(axes.GetColumn(2), x3, y3, z3);
}

int TYVDyn6DoFJoint::ComputeDofValue(int i, double& value) const {
    const int status = GetTYVDyn6DoFJointImpl().ComputeDofValue(i, value);
    if (status == 0 && i < 3) value = FromImplDistance(*GetTYVDynFactory(), value);
    return status;
}

bool TYVDyn6DoFJoint::SetDofFrictionParameters(int i, double staticCoefficient, double lowSpeed,
                                               double dynamicCoefficient, double highSpeed) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return VEQDyn6DoFJoint::IsDof(i) &&
           HostDofLaw(*this, i).SetFriction(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDyn6DoFJoint::GetDofFrictionCoefficient(int i) const {
    return VEQDyn6DoFJoint::IsDof(i) ? HostDofLaw(*this, i).GetFrictionCoefficient() : -1.0;
}
