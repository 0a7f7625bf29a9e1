/*
 * Lets the host tie bodies to curves that it describes itself: a point on a curve, a slide that
 * follows one, and a curve running on another curve. Each host curve is wrapped in a VEQDynCurve
 * before a joint sees it, and the getters unwrap it, so the host gets its own pointer back. Shared
 * behaviour sits in base facades for the anchor, the single curve and the slide, which cast the
 * implementation to the matching base type. Positions are converted between the host's units and
 * the implementation's, while directions and tangents are passed as they are.
 */
#include <TYVDynamics/TYVDynCurveJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Curves/VEQDynPointCurveJoint.h"
#include "Joint/Curves/VEQDynSlideCurveJoint.h"
#include "Joint/Curves/VEQDynSlideCurveOnCurveJoint.h"

void TYVDynAnchoredJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The anchor is a position, so it is converted, and relativeTo must be the same body for the
    // conversion and for the joint.
    GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynAnchoredJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynJointImpl().GetAnchorPoint()), x, y, z);
}

// Curves

namespace {

/// The host's curve as joints take it; null for null, or without memory.
VEQDynRef<VEQDynCurve> WrapCurve(TYVDynFactory& factory, TYVDynUserCurve* userCurve) {
    // The allocator serves twice: it provides the memory for the wrapper and is handed to the
    // wrapper's constructor.
    VEQMemAllocator& allocator = *factory.GetMemAllocator();
    VEQDynRef<VEQDynCurve> curve;
    // Adopt takes over the reference that comes with the new object instead of adding one. A
    // second count would keep the wrapper alive after its last holder has let go.
    if (userCurve) curve = VEQDynRef<VEQDynCurve>::Adopt(new (allocator) VEQDynCurve(allocator, factory));
    // Tests the wrapper and not userCurve, because it is also null when the allocation failed.
    if (curve) curve->SetUserCurve(userCurve);
    return curve;
}

// Returns the pointer that was put in by WrapCurve, not the wrapper, and null for a joint without
// a curve.
TYVDynUserCurve* GetUserCurve(const VEQDynCurve* curve) {
    return curve ? curve->GetUserCurve() : nullptr;
}

}  // namespace

VEQDynCurveJoint& TYVDynCurveJoint::GetCurveJoint() const {
    return static_cast<VEQDynCurveJoint&>(GetTYVDynJointImpl());
}

void TYVDynCurveJoint::SetCurve(TYVDynUserCurve* curve) {
    // The reference made by WrapCurve ends with this statement, so the joint has to hold its own
    // to keep the wrapper. A null curve reaches the joint as null. Setting the same host curve
    // again makes a new wrapper.
    GetCurveJoint().SetCurve(WrapCurve(*GetTYVDynFactory(), curve).Get());
}

TYVDynUserCurve* TYVDynCurveJoint::GetCurve() const {
    return GetUserCurve(GetCurveJoint().GetCurve());
}

// A point on a curve

TYVDynPointCurveJoint* TYVDynFactory::CreatePointCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointCurveJoint>(MakeJoint<VEQDynPointCurveJoint>(*this, a, b));
}

TYVDynPointCurveJoint::TYVDynPointCurveJoint(VEQDynPointCurveJoint& implementation, TYVDynFactory& factory)
    : TYVDynCurveJoint(implementation, factory) {}

VEQDynPointCurveJoint& TYVDynPointCurveJoint::GetTYVDynPointCurveJointImpl() const {
    return static_cast<VEQDynPointCurveJoint&>(*GetImplementation());
}

void TYVDynPointCurveJoint::SetMotor(double targetRate, double maxForce) {
    if (RefuseBadNumbers(*this, targetRate, OrInfinite{maxForce})) return;
    // HostMotor is a temporary that works directly on the implementation's motor, so the facade
    // has nothing of its own to keep in step. The force bound may be infinite, the target rate may
    // not.
    HostMotor(*this, GetTYVDynPointCurveJointImpl().GetMotor()).SetMotor(targetRate, maxForce);
}

void TYVDynPointCurveJoint::GetMotor(double& targetRate, double& maxForce) const {
    HostMotor(*this, GetTYVDynPointCurveJointImpl().GetMotor()).GetMotor(targetRate, maxForce);
}

/// The values stay while the motor is off.
void TYVDynPointCurveJoint::RemoveMotor() {
    VEQDynDofMotor& motor = GetTYVDynPointCurveJointImpl().GetMotor();
    // This must be a copy made before the removal. A reference would show whatever RemoveMotor
    // leaves in the motor, and the former numbers would be gone.
    const VEQDynDofMotor former = motor;
    HostMotor(*this, motor).RemoveMotor();
    // The saved numbers are already in the implementation's units, so they go straight back
    // without HostMotor, which would convert them again. The switch is left as RemoveMotor set it.
    // A motor set to rate 2 and force 50 therefore still reports 2 and 50 once it is off.
    motor.target = former.target;
    motor.maximum = former.maximum;
}

void TYVDynPointCurveJoint::GetFirstCurvePoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetCurveJoint().GetFirstCurvePoint()), x, y, z);
}

void TYVDynPointCurveJoint::GetSecondCurvePoint(double& x, double& y, double& z) const {
    // What comes out is the tangent of the curve and not a second position, so it skips the
    // conversion that GetFirstCurvePoint applies. Converting it would scale a direction by a
    // length unit.
    WriteVector(GetCurveJoint().GetCurveTangent(), x, y, z);
}

TYVDynPointCurveJoint2D* TYVDynFactory::CreatePointCurveJoint2D(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointCurveJoint2D>(MakeJoint<VEQDynPointCurveJoint2D>(*this, a, b));
}

TYVDynPointCurveJoint2D::TYVDynPointCurveJoint2D(VEQDynPointCurveJoint2D& implementation, TYVDynFactory& factory)
    : TYVDynCurveJoint(implementation, factory) {}

VEQDynPointCurveJoint2D& TYVDynPointCurveJoint2D::GetTYVDynPointCurveJoint2DImpl() const {
    return static_cast<VEQDynPointCurveJoint2D&>(*GetImplementation());
}

void TYVDynPointCurveJoint2D::GetFirstCurvePoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetCurveJoint().GetFirstCurvePoint()), x, y, z);
}

void TYVDynPointCurveJoint2D::GetCurveParameters(double& a, double& b, double& c) const {
    // The three parameters are the components of the curve's tangent, again without conversion.
    WriteVector(GetCurveJoint().GetCurveTangent(), a, b, c);
}

// A slide that turns with the curve

VEQDynSlideJoint& TYVDynSlideJoint::GetSlideJoint() const {
    // Serves both slide facades below, so their implementations must both derive from
    // VEQDynSlideJoint; the cast does not check it.
    return static_cast<VEQDynSlideJoint&>(GetTYVDynJointImpl());
}

void TYVDynSlideJoint::SetCurveDirection(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // As a direction, this needs no unit conversion, and no body is given for it.
    GetSlideJoint().SetCurveDirection({x, y, z});
}

void TYVDynSlideJoint::GetCurveDirection(double& x, double& y, double& z) const {
    WriteVector(GetSlideJoint().GetCurveDirection(), x, y, z);
}

TYVDynSlideCurveJoint* TYVDynFactory::CreateSlideCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynSlideCurveJoint>(MakeJoint<VEQDynSlideCurveJoint>(*this, a, b));
}

TYVDynSlideCurveJoint::TYVDynSlideCurveJoint(VEQDynSlideCurveJoint& implementation, TYVDynFactory& factory)
    : TYVDynSlideJoint(implementation, factory) {}

VEQDynSlideCurveJoint& TYVDynSlideCurveJoint::GetTYVDynSlideCurveJointImpl() const {
    return static_cast<VEQDynSlideCurveJoint&>(*GetImplementation());
}

TYVDynSlideCurveJoint2D* TYVDynFactory::CreateSlideCurveJoint2D(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynSlideCurveJoint2D>(MakeJoint<VEQDynSlideCurveJoint2D>(*this, a, b));
}

TYVDynSlideCurveJoint2D::TYVDynSlideCurveJoint2D(VEQDynSlideCurveJoint2D& implementation, TYVDynFactory& factory)
    : TYVDynSlideJoint(implementation, factory) {}

VEQDynSlideCurveJoint2D& TYVDynSlideCurveJoint2D::GetTYVDynSlideCurveJoint2DImpl() const {
    return static_cast<VEQDynSlideCurveJoint2D&>(*GetImplementation());
}

// A curve on a curve

TYVDynSlideCurveOnCurveJoint* TYVDynFactory::CreateSlideCurveOnCurveJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynSlideCurveOnCurveJoint>(MakeJoint<VEQDynSlideCurveOnCurveJoint>(*this, a, b));
}

// Builds on TYVDynAnchoredJoint and not on TYVDynCurveJoint, whose methods handle a single curve.
// The two curves here are told apart by an index instead.
TYVDynSlideCurveOnCurveJoint::TYVDynSlideCurveOnCurveJoint(VEQDynSlideCurveOnCurveJoint& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynAnchoredJoint(implementation, factory) {}

VEQDynSlideCurveOnCurveJoint& TYVDynSlideCurveOnCurveJoint::GetTYVDynSlideCurveOnCurveJointImpl() const {
    return static_cast<VEQDynSlideCurveOnCurveJoint&>(*GetImplementation());
}

void TYVDynSlideCurveOnCurveJoint::SetFirstCurve(TYVDynUserCurve* curve) {
    // Index 0 is the first curve and 1 the second, for curves and their directions alike. Setting
    // one leaves the other alone.
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurve(0, WrapCurve(*GetTYVDynFactory(), curve).Get());
}

void TYVDynSlideCurveOnCurveJoint::SetSecondCurve(TYVDynUserCurve* curve) {
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurve(1, WrapCurve(*GetTYVDynFactory(), curve).Get());
}

TYVDynUserCurve* TYVDynSlideCurveOnCurveJoint::GetFirstCurve() const {
    // Unwraps the curve as the single-curve joints do, so the result is null if this slot has no
    // curve.
    return GetUserCurve(GetTYVDynSlideCurveOnCurveJointImpl().GetCurve(0));
}

TYVDynUserCurve* TYVDynSlideCurveOnCurveJoint::GetSecondCurve() const {
    return GetUserCurve(GetTYVDynSlideCurveOnCurveJointImpl().GetCurve(1));
}

void TYVDynSlideCurveOnCurveJoint::SetFirstCurveDirection(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The index must match the one in SetFirstCurve, or the direction would end up with the other
    // curve.
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurveDirection(0, {x, y, z});
}

void TYVDynSlideCurveOnCurveJoint::GetFirstCurveDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynSlideCurveOnCurveJointImpl().GetCurveDirection(0), x, y, z);
}

void TYVDynSlideCurveOnCurveJoint::SetSecondCurveDirection(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurveDirection(1, {x, y, z});
}

void TYVDynSlideCurveOnCurveJoint::GetSecondCurveDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynSlideCurveOnCurveJointImpl().GetCurveDirection(1), x, y, z);
}

void TYVDynSlideCurveOnCurveJoint::SetCurveOption(bool coupled) {
    // Passes on the switch alone. The ratio has its own setter, SetCurveValue, and neither call
    // hands over the other's value.
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurveOption(coupled);
}

bool TYVDynSlideCurveOnCurveJoint::GetCurveOption() const {
    return GetTYVDynSlideCurveOnCurveJointImpl().GetCurveOption();
}

void TYVDynSlideCurveOnCurveJoint::SetCurveValue(double ratio) {
    if (RefuseBadNumbers(*this, ratio)) return;
    // The ratio goes in without a unit conversion, and GetCurveValue returns it the same way.
    // Infinite ratios are refused.
    GetTYVDynSlideCurveOnCurveJointImpl().SetCurveValue(ratio);
}

void TYVDynSlideCurveOnCurveJoint::GetCurveValue(double& ratio) const {
    ratio = GetTYVDynSlideCurveOnCurveJointImpl().GetCurveValue();
}
