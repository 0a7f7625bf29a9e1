#include <TYVDynamics/TYVDynCVJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Couplings/VEQDynCVJoint.h"

TYVDynCVJoint* TYVDynFactory::CreateCVJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynCVJoint>(MakeJoint<VEQDynCVJoint>(*this, a, b));
}

TYVDynCVJoint::TYVDynCVJoint(VEQDynCVJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

VEQDynCVJoint& TYVDynCVJoint::GetTYVDynCVJointImpl() const {
    return static_cast<VEQDynCVJoint&>(*GetImplementation());
}

void TYVDynCVJoint::SetReferenceBody(TYVDynPhysical* body) {
    referenceBody_ = body;
    GetTYVDynCVJointImpl().SetReferenceBody(GetBody(body));
}

TYVDynPhysical* TYVDynCVJoint::GetReferenceBody() const {
    return referenceBody_;
}

void TYVDynCVJoint::SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynCVJointImpl().SetFirstPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynCVJoint::GetFirstPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynCVJointImpl().GetFirstPoint()), x, y, z);
}

void TYVDynCVJoint::SetSecondPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynCVJointImpl().SetSecondPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynCVJoint::GetSecondPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynCVJointImpl().GetSecondPoint()), x, y, z);
}

namespace {

void WriteAxis(const VEQDynCVJoint::Axis& axis, double& x1, double& y1, double& z1, double& x2, double& y2,
               double& z2) {
    WriteVector(axis.direction, x1, y1, z1);
    WriteVector(axis.arm, x2, y2, z2);
}

}  // namespace

void TYVDynCVJoint::SetFirstAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                                 TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x1, y1, z1, x2, y2, z2)) return;
    GetTYVDynCVJointImpl().SetFirstAxis({{x1, y1, z1}, {x2, y2, z2}}, GetBody(relativeTo));
}

void TYVDynCVJoint::GetFirstAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const {
    WriteAxis(GetTYVDynCVJointImpl().GetFirstAxis(), x1, y1, z1, x2, y2, z2);
}

void TYVDynCVJoint::SetSecondAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                                  TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x1, y1, z1, x2, y2, z2)) return;
    GetTYVDynCVJointImpl().SetSecondAxis({{x1, y1, z1}, {x2, y2, z2}}, GetBody(relativeTo));
}

void TYVDynCVJoint::GetSecondAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const {
    WriteAxis(GetTYVDynCVJointImpl().GetSecondAxis(), x1, y1, z1, x2, y2, z2);
}

void TYVDynCVJoint::SetThirdAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                                 TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x1, y1, z1, x2, y2, z2)) return;
    GetTYVDynCVJointImpl().SetThirdAxis({{x1, y1, z1}, {x2, y2, z2}}, GetBody(relativeTo));
}

void TYVDynCVJoint::GetThirdAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const {
    WriteAxis(GetTYVDynCVJointImpl().GetThirdAxis(), x1, y1, z1, x2, y2, z2);
}

void TYVDynCVJoint::SetFourthAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                                  TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x1, y1, z1, x2, y2, z2)) return;
    GetTYVDynCVJointImpl().SetFourthAxis({{x1, y1, z1}, {x2, y2, z2}}, GetBody(relativeTo));
}

void TYVDynCVJoint::GetFourthAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const {
    WriteAxis(GetTYVDynCVJointImpl().GetFourthAxis(), x1, y1, z1, x2, y2, z2);
}
