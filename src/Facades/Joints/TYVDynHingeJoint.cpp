#include <TYVDynamics/TYVDynHingeJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/VEQDynHingeJoint.h"

TYVDynHingeJoint* TYVDynFactory::CreateHingeJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynHingeJoint>(MakeJoint<VEQDynHingeJoint>(allocator_, GetBody(a), GetBody(b)));
}

TYVDynHingeJoint::TYVDynHingeJoint(VEQDynHingeJoint& implementation, TYVDynFactory& factory)
    : TYVDynAxisJoint(implementation, factory) {}

VEQDynHingeJoint& TYVDynHingeJoint::GetTYVDynHingeJointImpl() const {
    return static_cast<VEQDynHingeJoint&>(*GetImplementation());
}

void TYVDynHingeJoint::SetLowerLimit(double angle, double restitution) {
    GetTYVDynHingeJointImpl().SetLowerLimit(angle, restitution);
}

void TYVDynHingeJoint::SetUpperLimit(double angle, double restitution) {
    GetTYVDynHingeJointImpl().SetUpperLimit(angle, restitution);
}

namespace {

bool Read(const VEQDynDofLimit& limit, double& value, double& restitution) {
    value = limit.value;
    restitution = limit.restitution;
    return limit.isOn;
}

}  // namespace

bool TYVDynHingeJoint::GetUpperLimit(double& angle, double& restitution) const {
    return Read(GetTYVDynHingeJointImpl().GetLimits().upper, angle, restitution);
}

bool TYVDynHingeJoint::GetLowerLimit(double& angle, double& restitution) const {
    return Read(GetTYVDynHingeJointImpl().GetLimits().lower, angle, restitution);
}

void TYVDynHingeJoint::RemoveLowerLimit() {
    GetTYVDynHingeJointImpl().RemoveLowerLimit();
}

void TYVDynHingeJoint::RemoveUpperLimit() {
    GetTYVDynHingeJointImpl().RemoveUpperLimit();
}

void TYVDynHingeJoint::SetMotor(double targetVelocity, double maxTorque) {
    VEQDynHingeJoint& joint = GetTYVDynHingeJointImpl();
    if (joint.GetSolver()) joint.SetMotor(targetVelocity, ToImplTorque(*GetTYVDynFactory(), maxTorque));
}

void TYVDynHingeJoint::GetMotor(double& targetVelocity, double& maxTorque) const {
    const VEQDynHingeJoint& joint = GetTYVDynHingeJointImpl();
    const VEQDynDofMotor motor = joint.GetSolver() ? joint.GetMotor() : VEQDynDofMotor();
    targetVelocity = motor.target;
    maxTorque = FromImplTorque(*GetTYVDynFactory(), motor.maximum);
}

void TYVDynHingeJoint::RemoveMotor() {
    if (GetTYVDynHingeJointImpl().GetSolver()) GetTYVDynHingeJointImpl().RemoveMotor();
}

bool TYVDynHingeJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed) {
    return GetTYVDynHingeJointImpl().SetFrictionParameters(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynHingeJoint::GetFrictionCoefficient() const {
    return GetTYVDynHingeJointImpl().GetFrictionCoefficient();
}

void TYVDynHingeJoint::SetSpringParameters(const double bearing[4]) {
    TYVDynFactory& factory = *GetTYVDynFactory();
    GetTYVDynHingeJointImpl().SetFrictionGeometry(
        {ToImplDistance(factory, bearing[0]), ToImplDistance(factory, bearing[1]), ToImplDistance(factory, bearing[2]),
         ToImplTorque(factory, bearing[3])});
}

double* TYVDynHingeJoint::GetSpringParameters(double bearing[4]) const {
    TYVDynFactory& factory = *GetTYVDynFactory();
    const VEQDynHingeJoint::Bearing& stored = GetTYVDynHingeJointImpl().GetFrictionGeometry();
    bearing[0] = FromImplDistance(factory, stored.axialArm);
    bearing[1] = FromImplDistance(factory, stored.pinRadius);
    bearing[2] = FromImplDistance(factory, stored.pinLength);
    bearing[3] = FromImplTorque(factory, stored.preload);
    return bearing;
}

void TYVDynHingeJoint::ComputeAngle(double& angle) const {
    angle = GetTYVDynHingeJointImpl().ComputeAngle();
}
