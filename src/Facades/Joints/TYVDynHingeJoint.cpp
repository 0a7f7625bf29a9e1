/*
 * Host side of a hinge: limits, motor and friction law go through HostDofLaw, a short-lived helper
 * made on this joint for each call. The bearing's dimensions and the angle go straight to the
 * implementation joint. Setters test their numbers first, and a refused call changes nothing.
 */
#include <TYVDynamics/TYVDynHingeJoint.h>

#include "Facades/Joints/HostBearing.h"
#include "Joint/Controllers/JointFriction.h"

TYVDynHingeJoint* TYVDynFactory::CreateHingeJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynHingeJoint>(MakeJoint<VEQDynHingeJoint>(*this, a, b));
}

TYVDynHingeJoint::TYVDynHingeJoint(VEQDynHingeJoint& implementation, TYVDynFactory& factory)
    : TYVDynAxisJoint(implementation, factory) {
    // The default bearing goes through the public setter so that it is tested and converted from
    // host units just as a host's own values would be.
    SetSpringParameters(ownBearing);
}

VEQDynHingeJoint& TYVDynHingeJoint::GetTYVDynHingeJointImpl() const {
    return static_cast<VEQDynHingeJoint&>(*GetImplementation());
}

void TYVDynHingeJoint::SetLowerLimit(double value, double restitution) {
    // The limit itself may be infinite, but the restitution has to be finite.
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    // The flag picks the side: false is the lower limit, true the upper one, here and in the calls
    // that remove or read limits.
    HostDofLaw(*this).SetLimit(false, value, restitution);
}

void TYVDynHingeJoint::RemoveLowerLimit() {
    HostDofLaw(*this).RemoveLimit(false);
}

void TYVDynHingeJoint::SetUpperLimit(double value, double restitution) {
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    HostDofLaw(*this).SetLimit(true, value, restitution);
}

void TYVDynHingeJoint::RemoveUpperLimit() {
    HostDofLaw(*this).RemoveLimit(true);
}

bool TYVDynHingeJoint::GetLowerLimit(double& value, double& restitution) const {
    return HostDofLaw(*this).GetLimit(false, value, restitution);
}

bool TYVDynHingeJoint::GetUpperLimit(double& value, double& restitution) const {
    return HostDofLaw(*this).GetLimit(true, value, restitution);
}

void TYVDynHingeJoint::SetMotor(double targetVelocity, double maxTorque) {
    // An infinite torque is accepted, an infinite target velocity is not.
    if (RefuseBadNumbers(*this, targetVelocity, OrInfinite{maxTorque})) return;
    HostDofLaw(*this).SetMotor(targetVelocity, maxTorque);
}

void TYVDynHingeJoint::GetMotor(double& targetVelocity, double& maxTorque) const {
    HostDofLaw(*this).GetMotor(targetVelocity, maxTorque);
}

void TYVDynHingeJoint::RemoveMotor() {
    HostDofLaw(*this).RemoveMotor();
}

bool TYVDynHingeJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed) {
    // False also means that the numbers were refused; otherwise the result is the law's own
    // answer. Only the high speed may be infinite.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return HostDofLaw(*this).SetFriction(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynHingeJoint::GetFrictionCoefficient() const {
    return HostDofLaw(*this).GetFrictionCoefficient();
}

void TYVDynHingeJoint::SetSpringParameters(const double values[4]) {
    // Reads four values, so a shorter array would be overrun.
    if (RefuseBadNumbers(*this, HostArray{values, 4})) return;
    // ReadBearing here and WriteBearing in the getter must agree on the order and units of the
    // four values.
    GetTYVDynHingeJointImpl().SetFrictionGeometry(ReadBearing(*GetTYVDynFactory(), values));
}

double* TYVDynHingeJoint::GetSpringParameters(double values[4]) const {
    WriteBearing(*GetTYVDynFactory(), GetTYVDynHingeJointImpl().GetFrictionGeometry(), values);
    // The caller's own array is handed back, so the call can be used inside an expression; nothing
    // is allocated.
    return values;
}

void TYVDynHingeJoint::ComputeAngle(double& angle) const {
    angle = GetTYVDynHingeJointImpl().ComputeAngle();
}

void TYVDynHingeJoint::AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed, double bearingDistance, double bearingRadius,
                                             double axialRadius) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed}, bearingDistance,
                         bearingRadius, axialRadius))
        return;
    // Separate from SetFrictionParameters, which sets the law on the joint's degree of freedom.
    // The bearing lengths are passed in host units here, without the conversion
    // SetSpringParameters makes.
    BuildHingeJointFriction(GetTYVDynJointImpl(), {staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed},
                            bearingDistance, bearingRadius, axialRadius);
}
