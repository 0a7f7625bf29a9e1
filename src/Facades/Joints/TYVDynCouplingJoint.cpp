/*
 * Couples two axes for the host through a gear, rack or cable joint. The three types differ in how
 * they are made and in their implementation type, while axes, ratio and coupled joints are handled
 * once, in TYVDynCouplingJoint, through the shared type VEQDynAxisCoupling. Axis points and the
 * ratio of a rack are lengths and are converted to the implementation's units; directions and
 * other ratios are not. Getters undo what the setters do, so each pair must change together.
 */
#include <TYVDynamics/TYVDynCouplingJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Couplings/VEQDynGearJoint.h"

TYVDynGearJoint* TYVDynFactory::CreateGearJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynGearJoint>(MakeJoint<VEQDynGearJoint>(*this, a, b));
}

TYVDynRackJoint* TYVDynFactory::CreateRackJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynRackJoint>(MakeJoint<VEQDynRackJoint>(*this, a, b));
}

TYVDynCableJoint* TYVDynFactory::CreateCableJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynCableJoint>(MakeJoint<VEQDynCableJoint>(*this, a, b));
}

TYVDynGearJoint::TYVDynGearJoint(VEQDynGearJoint& implementation, TYVDynFactory& factory)
    : TYVDynCouplingJoint(implementation, factory) {}

TYVDynRackJoint::TYVDynRackJoint(VEQDynRackJoint& implementation, TYVDynFactory& factory)
    : TYVDynCouplingJoint(implementation, factory) {
    // Needs the implementation that the base constructor has taken, so it belongs in the body.
    // Going through the facade's setter makes this 1 a length in the host's unit: with a
    // conversion factor of 0.01 the rack would start at 0.01 inside.
    SetRatio(1.0);
}

TYVDynCableJoint::TYVDynCableJoint(VEQDynCableJoint& implementation, TYVDynFactory& factory)
    : TYVDynCouplingJoint(implementation, factory) {}

VEQDynGearJoint& TYVDynGearJoint::GetTYVDynGearJointImpl() const {
    return static_cast<VEQDynGearJoint&>(*GetImplementation());
}

VEQDynRackJoint& TYVDynRackJoint::GetTYVDynRackJointImpl() const {
    return static_cast<VEQDynRackJoint&>(*GetImplementation());
}

VEQDynCableJoint& TYVDynCableJoint::GetTYVDynCableJointImpl() const {
    return static_cast<VEQDynCableJoint&>(*GetImplementation());
}

// Casts to the type that the gear, rack and cable implementations share. The cast is unchecked, so
// a new kind of coupling must also bring an implementation derived from VEQDynAxisCoupling.
VEQDynAxisCoupling& TYVDynCouplingJoint::GetCoupling() const {
    return static_cast<VEQDynAxisCoupling&>(*GetImplementation());
}

void TYVDynCouplingJoint::SetFirstAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // A direction carries no length unit, so it goes in as given, unlike the axis points below.
    GetCoupling().SetFirstAxisDirection({x, y, z}, GetBody(relativeTo));
}

void TYVDynCouplingJoint::SetSecondAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetCoupling().SetSecondAxisDirection({x, y, z}, GetBody(relativeTo));
}

void TYVDynCouplingJoint::GetFirstAxisDirection(double* x, double* y, double* z) const {
    // The three pointers are dereferenced to bind references, so each must point to a valid
    // double.
    WriteVector(GetCoupling().GetFirstAxisDirection(), *x, *y, *z);
}

void TYVDynCouplingJoint::GetSecondAxisDirection(double* x, double* y, double* z) const {
    WriteVector(GetCoupling().GetSecondAxisDirection(), *x, *y, *z);
}

void TYVDynCouplingJoint::SetFirstAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The body is needed twice, for converting the point and for telling the coupling what the
    // point is relative to. Both uses must name the same body.
    GetCoupling().SetFirstAxisPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynCouplingJoint::SetSecondAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetCoupling().SetSecondAxisPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynCouplingJoint::GetFirstAxisPoint(double* x, double* y, double* z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetCoupling().GetFirstAxisPoint()), *x, *y, *z);
}

void TYVDynCouplingJoint::GetSecondAxisPoint(double* x, double* y, double* z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetCoupling().GetSecondAxisPoint()), *x, *y, *z);
}

void TYVDynCouplingJoint::SetRatio(double ratio) {
    if (RefuseBadNumbers(*this, ratio)) return;
    // A rack's ratio has the unit of a length, so it must follow the host's length unit. With a
    // factor of 0.01, a rack ratio of 5 is stored as 0.05, while a gear ratio of 5 stays 5.
    GetCoupling().SetRatio(GetJointType() == eRack ? ToImplDistance(*GetTYVDynFactory(), ratio) : ratio);
}

double TYVDynCouplingJoint::GetRatio() const {
    const double ratio = GetCoupling().GetRatio();
    // Mirrors the choice in SetRatio: the rack's 0.05 from that example is read back as 5. Testing
    // a different type here would give the host a scaled ratio.
    return GetJointType() == eRack ? FromImplDistance(*GetTYVDynFactory(), ratio) : ratio;
}

void TYVDynCouplingJoint::SetCoupledJoints(TYVDynJoint* first, TYVDynJoint* second) {
    // The coupling works on implementation joints, so both facades are translated first.
    GetCoupling().SetCoupledJoints(GetJoint(first), GetJoint(second));
}

void TYVDynCouplingJoint::SynchronizeCoupling() {}
