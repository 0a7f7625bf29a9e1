#include <TYVDynamics/TYVDynCurveJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Curves/VEQDynPointCurveJoint.h"

namespace {

/// The host's curve as joints take it; null for null, or without memory.
VEQDynRef<VEQDynCurve> WrapCurve(TYVDynFactory& factory, TYVDynUserCurve* userCurve) {
    VEQMemAllocator& allocator = *factory.GetMemAllocator();
    VEQDynRef<VEQDynCurve> curve;
    if (userCurve) curve = VEQDynRef<VEQDynCurve>::Adopt(new (allocator) VEQDynCurve(allocator, factory));
    if (curve) curve->SetUserCurve(userCurve);
    return curve;
}

TYVDynUserCurve* GetUserCurve(const VEQDynCurve* curve) {
    return curve ? curve->GetUserCurve() : nullptr;
}

}  // namespace

void TYVDynCurveJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynCurveJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynJointImpl().GetAnchorPoint()), x, y, z);
}

// A point on a curve

TYVDynPointCurveJoint* TYVDynFactory::CreatePointCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointCurveJoint>(MakeJoint<VEQDynPointCurveJoint>(allocator_, GetBody(a), GetBody(b)));
}

TYVDynPointCurveJoint::TYVDynPointCurveJoint(VEQDynPointCurveJoint& implementation, TYVDynFactory& factory)
    : TYVDynCurveJoint(implementation, factory) {}

VEQDynPointCurveJoint& TYVDynPointCurveJoint::GetTYVDynPointCurveJointImpl() const {
    return static_cast<VEQDynPointCurveJoint&>(*GetImplementation());
}

void TYVDynPointCurveJoint::SetCurve(TYVDynUserCurve* curve) {
    GetTYVDynPointCurveJointImpl().SetCurve(WrapCurve(*GetTYVDynFactory(), curve).Get());
}

TYVDynUserCurve* TYVDynPointCurveJoint::GetCurve() const {
    return GetUserCurve(GetTYVDynPointCurveJointImpl().GetCurve());
}

void TYVDynPointCurveJoint::SetMotor(double targetRate, double maxForce) {
    VEQDynPointCurveJoint& joint = GetTYVDynPointCurveJointImpl();
    if (joint.GetSolver()) joint.SetMotor(targetRate, ToImplForce(*GetTYVDynFactory(), maxForce));
}

void TYVDynPointCurveJoint::GetMotor(double& targetRate, double& maxForce) const {
    const VEQDynPointCurveJoint& joint = GetTYVDynPointCurveJointImpl();
    const VEQDynDofMotor motor = joint.GetSolver() ? joint.GetMotor() : VEQDynDofMotor();
    targetRate = motor.target;
    maxForce = FromImplForce(*GetTYVDynFactory(), motor.maximum);
}

void TYVDynPointCurveJoint::RemoveMotor() {
    VEQDynPointCurveJoint& joint = GetTYVDynPointCurveJointImpl();
    if (joint.GetSolver()) joint.SetMotorActive(false);
}

void TYVDynPointCurveJoint::GetFirstCurvePoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynPointCurveJointImpl().GetFirstCurvePoint()), x, y, z);
}

void TYVDynPointCurveJoint::GetSecondCurvePoint(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynPointCurveJointImpl().GetCurveTangent(), x, y, z);
}
