/*
 * Gives the host a cone joint with an anchor, a cone axis, two stops on the twist, three motors
 * and friction. The factory makes the implementation first and then publishes the facade over it;
 * the settings live in the implementation, and the methods here fetch it anew for each call.
 * Setters that take numbers refuse bad ones before they write anything. Torques are converted
 * between the host's units and the implementation's, while angles and speeds pass unchanged.
 * File-local helpers do the work for stops, motors and friction, so the numbered methods differ in
 * little more than the stop or index they pick.
 */
#include <TYVDynamics/TYVDynConeJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Couplings/VEQDynConeJoint.h"

TYVDynConeJoint* TYVDynFactory::CreateConeJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynConeJoint>(MakeJoint<VEQDynConeJoint>(*this, a, b));
}

TYVDynConeJoint::TYVDynConeJoint(VEQDynConeJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

// The downcast is unchecked. It holds because the constructor takes a VEQDynConeJoint and nothing
// else; over any other implementation type it would be undefined behaviour.
VEQDynConeJoint& TYVDynConeJoint::GetTYVDynConeJointImpl() const {
    return static_cast<VEQDynConeJoint&>(*GetImplementation());
}

void TYVDynConeJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    // A refused call returns before the write, so the joint keeps its former anchor. The other
    // setters that take numbers begin the same way.
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetJointPoint(*this, {x, y, z}, relativeTo);
}

void TYVDynConeJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(GetJointPoint(*this), x, y, z);
}

void TYVDynConeJoint::SetConeAxis(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    VEQTYV3Vector first, second;
    // The implementation takes two unit vectors perpendicular to the axis, not the axis itself.
    // For (0, 0, 5) both lie in the xy plane, and as nothing else is passed on, the length 5 is
    // lost.
    VEQDynJoint::ComputeOrthonormalBasis({x, y, z}, first, second);
    GetTYVDynConeJointImpl().SetConeAxis(first, second, GetBody(relativeTo));
}

void TYVDynConeJoint::GetConeAxis(double& x, double& y, double& z) const {
    // The implementation hands out all three vectors at once. The two perpendicular ones are
    // dropped, since the host gave just the axis.
    VEQTYV3Vector first, second, axis;
    GetTYVDynConeJointImpl().GetConeAxis(first, second, axis);
    WriteVector(axis, x, y, z);
}

// Despite the name, the outputs are two swing angles and the twist angle, in that order, and not
// the coordinates of a point. That is why no position conversion takes place.
void TYVDynConeJoint::ComputeConeAxisPoint(double& first, double& second, double& twist) const {
    GetTYVDynConeJointImpl().ComputeSwingTwistAngles(first, second, twist);
}

void TYVDynConeJoint::SetConeAngles(double first, double second) {
    // Neither angle is wrapped in OrInfinite, so an infinite cone angle is refused, unlike an
    // infinite value for a twist stop.
    if (RefuseBadNumbers(*this, first, second)) return;
    GetTYVDynConeJointImpl().SetConeAngles(first, second);
}

void TYVDynConeJoint::GetConeAngles(double& first, double& second) const {
    GetTYVDynConeJointImpl().GetConeAngles(first, second);
}

// Stops of the twist

namespace {

// Writes the switch together with both numbers, so setting a stop also turns it on.
void SetStop(const VEQDynConeJoint& joint, VEQDynDofLimit& stop, double value, double restitution) {
    Change(joint, stop, {true, value, restitution});
}

// Clears the switch and leaves the numbers. After a stop at 0.5 with restitution 0.2 is removed,
// GetStop returns false but still writes 0.5 and 0.2.
void RemoveStop(const VEQDynConeJoint& joint, VEQDynDofLimit& stop) {
    Change(joint, stop.isOn, false);
}

// Fills both outputs even when the stop is off, so callers must look at the result before they
// treat the numbers as an active limit.
bool GetStop(const VEQDynDofLimit& stop, double& value, double& restitution) {
    value = stop.value;
    restitution = stop.restitution;
    return stop.isOn;
}

}  // namespace

void TYVDynConeJoint::RemoveFirstLimit() {
    // GetTwistLimits must give access to the implementation's own limits, because the change is
    // made in place; on a copy it would be lost. The first limit is the lower stop, the second the
    // upper.
    RemoveStop(GetTYVDynConeJointImpl(), GetTYVDynConeJointImpl().GetTwistLimits().lower);
}

void TYVDynConeJoint::RemoveSecondLimit() {
    RemoveStop(GetTYVDynConeJointImpl(), GetTYVDynConeJointImpl().GetTwistLimits().upper);
}

void TYVDynConeJoint::SetFirstLimit(double value, double restitution) {
    // The value may be infinite but the restitution may not. The value is an angle, so it is
    // stored as given.
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    SetStop(GetTYVDynConeJointImpl(), GetTYVDynConeJointImpl().GetTwistLimits().lower, value, restitution);
}

void TYVDynConeJoint::SetSecondLimit(double value, double restitution) {
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    SetStop(GetTYVDynConeJointImpl(), GetTYVDynConeJointImpl().GetTwistLimits().upper, value, restitution);
}

bool TYVDynConeJoint::GetFirstLimit(double& value, double& restitution) const {
    return GetStop(GetTYVDynConeJointImpl().GetTwistLimits().lower, value, restitution);
}

bool TYVDynConeJoint::GetSecondLimit(double& value, double& restitution) const {
    return GetStop(GetTYVDynConeJointImpl().GetTwistLimits().upper, value, restitution);
}

// Motors

namespace {

// The callers pass 0, 1 or 2 for the first, second and third motor; the index is not checked here.
// As with the stops, the target and torque bound stay behind when the motor goes off.
void RemoveMotor(VEQDynConeJoint& joint, int i) {
    Change(joint, joint.GetMotor(i).isOn, false);
}

// Turns the motor on with its new numbers. Just the torque bound is converted: if ToImplTorque
// multiplied by 0.01, a target of 2 and a maxTorque of 50 would be stored as 2 and 0.5.
void SetMotor(TYVDynFactory& factory, VEQDynConeJoint& joint, int i, double target, double maxTorque) {
    Change(joint, joint.GetMotor(i), {true, target, ToImplTorque(factory, maxTorque)});
}

// Undoes the conversion of SetMotor, so the two must change together. Members call these helpers
// by plain name; a member of the class with the same name would hide them.
bool GetMotor(TYVDynFactory& factory, const VEQDynConeJoint& joint, int i, double& target, double& maxTorque) {
    const VEQDynDofMotor& motor = joint.GetMotor(i);
    target = motor.target;
    maxTorque = FromImplTorque(factory, motor.maximum);
    return motor.isOn;
}

}  // namespace

void TYVDynConeJoint::RemoveFirstMotor() {
    RemoveMotor(GetTYVDynConeJointImpl(), 0);
}

void TYVDynConeJoint::RemoveSecondMotor() {
    RemoveMotor(GetTYVDynConeJointImpl(), 1);
}

void TYVDynConeJoint::RemoveThirdMotor() {
    RemoveMotor(GetTYVDynConeJointImpl(), 2);
}

void TYVDynConeJoint::SetFirstMotor(double target, double maxTorque) {
    // The torque bound may be infinite, but the target must be finite.
    if (RefuseBadNumbers(*this, target, OrInfinite{maxTorque})) return;
    SetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 0, target, maxTorque);
}

void TYVDynConeJoint::SetSecondMotor(double target, double maxTorque) {
    if (RefuseBadNumbers(*this, target, OrInfinite{maxTorque})) return;
    SetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 1, target, maxTorque);
}

void TYVDynConeJoint::SetThirdMotor(double target, double maxTorque) {
    if (RefuseBadNumbers(*this, target, OrInfinite{maxTorque})) return;
    SetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 2, target, maxTorque);
}

bool TYVDynConeJoint::GetFirstMotor(double& target, double& maxTorque) const {
    return GetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 0, target, maxTorque);
}

bool TYVDynConeJoint::GetSecondMotor(double& target, double& maxTorque) const {
    return GetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 1, target, maxTorque);
}

bool TYVDynConeJoint::GetThirdMotor(double& target, double& maxTorque) const {
    return GetMotor(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 2, target, maxTorque);
}

// Friction

namespace {

// Both coefficients are converted as torques, whatever their name suggests, while the two speeds
// go through as given. All four are plain doubles, so a mixed-up order would still compile.
bool SetFriction(TYVDynFactory& factory, VEQDynConeJoint& joint, int i, double staticCoefficient, double lowSpeed,
                 double dynamicCoefficient, double highSpeed) {
    return SetFrictionLaw(joint, joint.GetFriction(i), ToImplTorque(factory, staticCoefficient), lowSpeed,
                          ToImplTorque(factory, dynamicCoefficient), highSpeed);
}

}  // namespace

bool TYVDynConeJoint::SetFirstFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                 double highSpeed) {
    // Here false means that a number was refused and nothing changed; further on, the result is
    // the answer of SetFrictionLaw. Of the four numbers, just highSpeed may be infinite.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return SetFriction(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 0, staticCoefficient, lowSpeed,
                       dynamicCoefficient, highSpeed);
}

double TYVDynConeJoint::GetFirstFrictionCoefficient() const {
    // Returns the static coefficient alone, converted back to the host's torque unit to match what
    // SetFirstFrictionParameters was given.
    return FromImplTorque(*GetTYVDynFactory(), GetTYVDynConeJointImpl().GetFriction(0).staticCoefficient);
}

bool TYVDynConeJoint::SetSecondFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                  double highSpeed) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return SetFriction(*GetTYVDynFactory(), GetTYVDynConeJointImpl(), 1, staticCoefficient, lowSpeed,
                       dynamicCoefficient, highSpeed);
}

double TYVDynConeJoint::GetSecondFrictionCoefficient() const {
    return FromImplTorque(*GetTYVDynFactory(), GetTYVDynConeJointImpl().GetFriction(1).staticCoefficient);
}
