/*
 * Host side of a slider: motor and friction law go through HostDofLaw, made on this joint for each
 * call, while the guide's dimensions and the travel go to the implementation joint. Lengths and
 * the preload force are converted here in both directions. The constructor sets a default guide
 * before the host gets the joint.
 */
#include <TYVDynamics/TYVDynSliderJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Controllers/JointFriction.h"
#include "Joint/VEQDynSliderJoint.h"

TYVDynSliderJoint* TYVDynFactory::CreateSliderJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynSliderJoint>(MakeJoint<VEQDynSliderJoint>(*this, a, b));
}

TYVDynSliderJoint::TYVDynSliderJoint(VEQDynSliderJoint& implementation, TYVDynFactory& factory)
    : TYVDynAxisJoint(implementation, factory) {
    // Torsion arm 1, length 1 and no preload, in the order SetSpringParameters reads them. The
    // setter converts them, so both lengths are one host unit.
    constexpr double guide[] = {1.0, 1.0, 0.0};  // in the host's units
    SetSpringParameters(guide);
}

VEQDynSliderJoint& TYVDynSliderJoint::GetTYVDynSliderJointImpl() const {
    return static_cast<VEQDynSliderJoint&>(*GetImplementation());
}

void TYVDynSliderJoint::SetMotor(double targetVelocity, double maxForce) {
    // The force may be infinite, but the target velocity must be finite.
    if (RefuseBadNumbers(*this, targetVelocity, OrInfinite{maxForce})) return;
    HostDofLaw(*this).SetMotor(targetVelocity, maxForce);
}

void TYVDynSliderJoint::GetMotor(double& targetVelocity, double& maxForce) const {
    HostDofLaw(*this).GetMotor(targetVelocity, maxForce);
}

void TYVDynSliderJoint::RemoveMotor() {
    HostDofLaw(*this).RemoveMotor();
}

bool TYVDynSliderJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                              double highSpeed) {
    // False also stands for refused numbers, in which case the law is not touched.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return HostDofLaw(*this).SetFriction(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynSliderJoint::GetFrictionCoefficient() const {
    return HostDofLaw(*this).GetFrictionCoefficient();
}

void TYVDynSliderJoint::SetSpringParameters(const double values[3]) {
    // Reads three values from the array, and one bad value refuses all three.
    if (RefuseBadNumbers(*this, ReadVector(values))) return;
    // Two lengths and then a force. The preload here is a force, where the ball joint's is a
    // torque, so it needs the other conversion. The getter has to keep the same order and units.
    GetTYVDynSliderJointImpl().SetFrictionGeometry({ToImplDistance(*GetTYVDynFactory(), values[0]),
                                                    ToImplDistance(*GetTYVDynFactory(), values[1]),
                                                    ToImplForce(*GetTYVDynFactory(), values[2])});
}

double* TYVDynSliderJoint::GetSpringParameters(double values[3]) const {
    const auto& stored = GetTYVDynSliderJointImpl().GetFrictionGeometry();
    values[0] = FromImplDistance(*GetTYVDynFactory(), stored.torsionArm);
    values[1] = FromImplDistance(*GetTYVDynFactory(), stored.length);
    values[2] = FromImplForce(*GetTYVDynFactory(), stored.preload);
    // The same array the caller passed, filled with three values.
    return values;
}

double TYVDynSliderJoint::ComputeTranslation() const {
    // The travel is a length and is converted, whereas the hinge's angle is returned as computed.
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynSliderJointImpl().ComputeTranslation());
}

void TYVDynSliderJoint::AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                              double highSpeed, double length, double width) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed}, length, width))
        return;
    // Length and width go on in host units, apart from the guide set by SetSpringParameters;
    // changing one does not change the other.
    BuildSliderJointFriction(GetTYVDynJointImpl(), {staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed}, length,
                             width);
}
