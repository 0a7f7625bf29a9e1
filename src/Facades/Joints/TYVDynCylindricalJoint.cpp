/*
 * Gives the host a joint that both turns about an axis and slides along it, each with limits, a
 * motor and friction. Most calls build a short-lived HostDofLaw for one of the two freedoms, 0 for
 * the rotation and 1 for the translation, and let it do the work on the joint. Setters refuse bad
 * numbers before that point. The friction geometry is a separate setting, stored on the
 * implementation itself and converted value by value, and AddFrictionController builds friction
 * from ten numbers in one call.
 */
#include <TYVDynamics/TYVDynCylindricalJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Controllers/JointFriction.h"
#include "Joint/VEQDynCylindricalJoint.h"

TYVDynCylindricalJoint* TYVDynFactory::CreateCylindricalJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynCylindricalJoint>(MakeJoint<VEQDynCylindricalJoint>(*this, a, b));
}

TYVDynCylindricalJoint::TYVDynCylindricalJoint(VEQDynCylindricalJoint& implementation, TYVDynFactory& factory)
    : TYVDynAxisJoint(implementation, factory) {
    // In the order of SetSpringParameters this is a pin radius of 1, a length of 1 and no preload
    // force or torque.
    constexpr double bearing[] = {1.0, 1.0, 0.0, 0.0};  // in the host's units
    // Going through the setter converts these defaults: if the length factor were 0.01, radius and
    // length would be stored as 0.01 each. The base constructor has run by now, so the
    // implementation can be reached.
    SetSpringParameters(bearing);
}

VEQDynCylindricalJoint& TYVDynCylindricalJoint::GetTYVDynCylindricalJointImpl() const {
    return static_cast<VEQDynCylindricalJoint&>(*GetImplementation());
}

void TYVDynCylindricalJoint::SetLowerLimit(double value, double restitution) {
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    // The flag picks the side, false for the lower limit and true for the upper. Index 1 is the
    // translation; with 0 this would limit the rotation instead.
    HostDofLaw(*this, 1).SetLimit(false, value, restitution);
}

void TYVDynCylindricalJoint::RemoveLowerLimit() {
    HostDofLaw(*this, 1).RemoveLimit(false);
}

void TYVDynCylindricalJoint::SetUpperLimit(double value, double restitution) {
    // The limit may lie at infinity, but the restitution must be finite.
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    HostDofLaw(*this, 1).SetLimit(true, value, restitution);
}

void TYVDynCylindricalJoint::RemoveUpperLimit() {
    HostDofLaw(*this, 1).RemoveLimit(true);
}

void TYVDynCylindricalJoint::SetLowerRotationLimit(double value, double restitution) {
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    // Same call as for the translation but with index 0. The index is the one thing that tells
    // these two families of methods apart, so check it when copying one.
    HostDofLaw(*this, 0).SetLimit(false, value, restitution);
}

void TYVDynCylindricalJoint::RemoveLowerRotationLimit() {
    HostDofLaw(*this, 0).RemoveLimit(false);
}

void TYVDynCylindricalJoint::SetUpperRotationLimit(double value, double restitution) {
    if (RefuseBadNumbers(*this, OrInfinite{value}, restitution)) return;
    HostDofLaw(*this, 0).SetLimit(true, value, restitution);
}

void TYVDynCylindricalJoint::RemoveUpperRotationLimit() {
    HostDofLaw(*this, 0).RemoveLimit(true);
}

void TYVDynCylindricalJoint::SetTranslationMotor(double targetVelocity, double maxForce) {
    // An infinite force bound is accepted, an infinite target velocity is not.
    if (RefuseBadNumbers(*this, targetVelocity, OrInfinite{maxForce})) return;
    HostDofLaw(*this, 1).SetMotor(targetVelocity, maxForce);
}

void TYVDynCylindricalJoint::GetTranslationMotor(double& targetVelocity, double& maxForce) const {
    HostDofLaw(*this, 1).GetMotor(targetVelocity, maxForce);
}

void TYVDynCylindricalJoint::RemoveTranslationMotor() {
    HostDofLaw(*this, 1).RemoveMotor();
}

void TYVDynCylindricalJoint::SetRotationMotor(double targetVelocity, double maxTorque) {
    if (RefuseBadNumbers(*this, targetVelocity, OrInfinite{maxTorque})) return;
    // The law is told just the index, so the same SetMotor takes a torque here and a force for the
    // translation.
    HostDofLaw(*this, 0).SetMotor(targetVelocity, maxTorque);
}

void TYVDynCylindricalJoint::GetRotationMotor(double& targetVelocity, double& maxTorque) const {
    HostDofLaw(*this, 0).GetMotor(targetVelocity, maxTorque);
}

void TYVDynCylindricalJoint::RemoveRotationMotor() {
    HostDofLaw(*this, 0).RemoveMotor();
}

bool TYVDynCylindricalJoint::SetTranslationFrictionParameters(double staticCoefficient, double lowSpeed,
                                                              double dynamicCoefficient, double highSpeed) {
    // False covers two cases: a refused number, where the law is not reached, and a false answer
    // from the law itself. An infinite highSpeed is not refused.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return HostDofLaw(*this, 1).SetFriction(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynCylindricalJoint::GetTranslationFrictionCoefficient() const {
    return HostDofLaw(*this, 1).GetFrictionCoefficient();
}

bool TYVDynCylindricalJoint::SetRotationFrictionParameters(double staticCoefficient, double lowSpeed,
                                                           double dynamicCoefficient, double highSpeed) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return HostDofLaw(*this, 0).SetFriction(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynCylindricalJoint::GetRotationFrictionCoefficient() const {
    return HostDofLaw(*this, 0).GetFrictionCoefficient();
}

void TYVDynCylindricalJoint::SetSpringParameters(const double values[4]) {
    // The array must hold four readable values. One bad value refuses all four, so the geometry is
    // not left half updated.
    if (RefuseBadNumbers(*this, HostArray{values, 4})) return;
    // What is stored is friction geometry, whatever the name says. The order is pin radius,
    // length, preload force, preload torque, each with its own conversion; swapped entries would
    // compile and be scaled by the wrong unit.
    GetTYVDynCylindricalJointImpl().SetFrictionGeometry(
        {ToImplDistance(*GetTYVDynFactory(), values[0]), ToImplDistance(*GetTYVDynFactory(), values[1]),
         ToImplForce(*GetTYVDynFactory(), values[2]), ToImplTorque(*GetTYVDynFactory(), values[3])});
}

double* TYVDynCylindricalJoint::GetSpringParameters(double values[4]) const {
    // Reads the fields in the order in which SetSpringParameters takes them, so an array read here
    // can be passed back unchanged.
    const auto& stored = GetTYVDynCylindricalJointImpl().GetFrictionGeometry();
    values[0] = FromImplDistance(*GetTYVDynFactory(), stored.pinRadius);
    values[1] = FromImplDistance(*GetTYVDynFactory(), stored.length);
    values[2] = FromImplForce(*GetTYVDynFactory(), stored.preloadForce);
    values[3] = FromImplTorque(*GetTYVDynFactory(), stored.preloadTorque);
    // Returns the caller's own array, which needs room for four values; nothing is allocated.
    return values;
}

void TYVDynCylindricalJoint::AddFrictionController(double rotationStaticCoefficient, double rotationLowSpeed,
                                                   double rotationDynamicCoefficient, double rotationHighSpeed,
                                                   double translationStaticCoefficient, double translationLowSpeed,
                                                   double translationDynamicCoefficient, double translationHighSpeed,
                                                   double length, double radius) {
    // One bad number among the ten stops the whole call before any friction is built. Just the two
    // high speeds may be infinite.
    if (RefuseBadNumbers(*this, rotationStaticCoefficient, rotationLowSpeed, rotationDynamicCoefficient,
                         OrInfinite{rotationHighSpeed}, translationStaticCoefficient, translationLowSpeed,
                         translationDynamicCoefficient, OrInfinite{translationHighSpeed}, length, radius))
        return;
    // The rotation group comes before the translation group, and both are four doubles, so the
    // compiler would not notice a swap. Length comes before radius here, the reverse of
    // SetSpringParameters. The values are passed on as given, with no conversion in this method.
    BuildCylindricalJointFriction(
        GetTYVDynJointImpl(),
        {rotationStaticCoefficient, rotationLowSpeed, rotationDynamicCoefficient, rotationHighSpeed},
        {translationStaticCoefficient, translationLowSpeed, translationDynamicCoefficient, translationHighSpeed},
        length, radius);
}
