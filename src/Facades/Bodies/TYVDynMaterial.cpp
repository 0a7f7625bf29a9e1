/*
 * Manages the restitution, friction and surface motor of a material. Coefficient and operator
 * setters validate where a range applies, then store through Change, which hands over the
 * material's revision together with the field. The motor takes another path: SetMotor and the two
 * scaling methods gather a complete set of values and pass it to AttachMotor, which builds a new
 * motor and swaps it in only if something differs. GetMotor reverses the conversions of SetMotor,
 * so both need the same body to agree.
 */
#include <TYVDynamics/TYVDynMaterial.h>

#include <TYVDynamics/TYVDynRigidBody.h>

#include <utility>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynMaterial.h"

namespace {

/// False for NaN, too.
bool IsShare(double coefficient) {
    return coefficient >= 0.0 && coefficient <= 1.0;
}

// Callers come here before they store anything, which is what makes the message's last words true.
TYVDynHRESULT RefuseCoefficient(const HostCall& call) {
    Report(call, "a coefficient is negative or above 1; nothing has been changed");
    return TYVDynMaterial::badCoefficient;
}

/// Somebody who is thrown back by it may get faster.
bool IsRestitution(double coefficient, bool mayBeAboveOne) {
    // A value of 1.2 passes only with mayBeAboveOne. NaN fails both comparisons, and infinity is
    // stopped by isfinite.
    return IsShare(coefficient) || (mayBeAboveOne && coefficient > 1.0 && std::isfinite(coefficient));
}

template <class Value>
TYVDynHRESULT Change(VEQDynMaterial& material, Value& stored, Value value) {
    // With the revision as first argument this picks another overload, not this template again.
    // Value is deduced from both the field and the new value, so their types must match exactly.
    Change(material.revision, stored, value);
    return TYVDynSuccess;
}

}  // namespace

TYVDynMaterial* TYVDynFactory::CreateMaterial(double restitution, double friction, int* error,
                                              bool allowRestitutionAboveOne) {
    // The permission to exceed 1 concerns restitution alone; friction must stay within 0 to 1
    // regardless.
    const bool isGood = IsRestitution(restitution, allowRestitutionAboveOne) && IsShare(friction);
    if (Refuse(error, isGood ? TYVDynCreateError_None : TYVDynCreateError_BadCoefficient)) return nullptr;
    return Create<TYVDynMaterial>(allocator_, restitution, friction);
}

TYVDynMaterial::TYVDynMaterial(VEQDynMaterial& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynMaterial& TYVDynMaterial::GetTYVDynMaterialImpl() const {
    return static_cast<VEQDynMaterial&>(*GetImplementation());
}

TYVDynHRESULT TYVDynMaterial::SetRestitution(double restitution, bool allowAboveOne) {
    if (!IsRestitution(restitution, allowAboveOne)) return RefuseCoefficient(*this);
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().restitution, restitution);
}

double TYVDynMaterial::GetRestitution() const {
    return GetTYVDynMaterialImpl().restitution;
}

TYVDynHRESULT TYVDynMaterial::SetRestitutionOperator(TYVDynMaterialOperator how) {
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().restitutionOperator, how);
}

TYVDynMaterialOperator TYVDynMaterial::GetRestitutionOperator() const {
    return GetTYVDynMaterialImpl().restitutionOperator;
}

TYVDynHRESULT TYVDynMaterial::SetFriction(double friction) {
    if (!IsShare(friction)) return RefuseCoefficient(*this);
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().friction, friction);
}

double TYVDynMaterial::GetFriction() const {
    return GetTYVDynMaterialImpl().friction;
}

TYVDynHRESULT TYVDynMaterial::SetDynamicFriction(double friction) {
    // OrInfinite admits infinity, and unlike SetFriction this does not test against an upper limit
    // of 1.
    if (RefuseBadNumbers(*this, OrInfinite{friction})) return badCoefficient;
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().dynamicFriction, friction);
}

double TYVDynMaterial::GetDynamicFriction() const {
    return GetTYVDynMaterialImpl().dynamicFriction;
}

TYVDynHRESULT TYVDynMaterial::SetDynamicFrictionEnabled(bool enabled) {
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().dynamicFrictionEnabled, enabled);
}

bool TYVDynMaterial::IsDynamicFrictionEnabled() const {
    return GetTYVDynMaterialImpl().dynamicFrictionEnabled;
}

TYVDynHRESULT TYVDynMaterial::SetSecondFriction(double friction) {
    if (RefuseBadNumbers(*this, OrInfinite{friction})) return badCoefficient;
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().secondFriction, friction);
}

double TYVDynMaterial::GetSecondFriction() const {
    return GetTYVDynMaterialImpl().secondFriction;
}

TYVDynHRESULT TYVDynMaterial::SetFrictionOperator(TYVDynMaterialOperator how) {
    return Change(GetTYVDynMaterialImpl(), GetTYVDynMaterialImpl().frictionOperator, how);
}

TYVDynMaterialOperator TYVDynMaterial::GetFrictionOperator() const {
    return GetTYVDynMaterialImpl().frictionOperator;
}

// Surface motor. It is stored in the frame of the body that carries the material, and never changes: the material gets
// a new one.

namespace {

void AttachMotor(VEQDynMaterial& material, const VEQTYV3Vector& velocity, const VEQTYV3Point& axisPoint,
                 const VEQTYV3Vector& angularVelocity, double forceLimit, bool active) {
    VEQMemAllocator& allocator = material.GetMemAllocator();
    const auto motor = VEQDynRef<VEQDynMotor>::Adopt(
        new (allocator) VEQDynMotor(allocator, velocity, axisPoint, angularVelocity, forceLimit, active));
    const VEQDynMotor* former = material.GetMotor();
    // Null is tested first because the comparison dereferences both motors. Equal values keep the
    // former motor, so a host that repeats the same call does not replace the object each time.
    if (!former || !motor || !former->HasSameValues(*motor)) material.SetMotor(motor.Get());
}

}  // namespace

void TYVDynMaterial::ScaleMass(double factor) {
    VEQDynMaterial& material = GetTYVDynMaterialImpl();
    const VEQDynMotor* motor = material.GetMotor();
    // The coefficients have no unit, so without a motor there is nothing to scale.
    if (!motor) return;
    // Of the motor's values only the force limit contains mass.
    AttachMotor(material, motor->GetLinearVelocity(), motor->GetAxisPoint(), motor->GetAngularVelocity(),
                motor->GetForceLimit() * factor, motor->IsActive());
}

void TYVDynMaterial::ScaleDistance(double factor) {
    VEQDynMaterial& material = GetTYVDynMaterialImpl();
    const VEQDynMotor* motor = material.GetMotor();
    if (!motor) return;
    // Velocity, axis point and force each contain one length, angular velocity none. Factor 100
    // turns a speed of 2 into 200 and a limit of 5 into 500; a turn rate of 3 stays 3.
    AttachMotor(material, motor->GetLinearVelocity() * factor, motor->GetAxisPoint() * factor,
                motor->GetAngularVelocity(), motor->GetForceLimit() * factor, motor->IsActive());
}

void TYVDynMaterial::SetMotor(const double v[3], const double a[3], const double w[3], double forceLimit,
                              TYVDynRigidBody* body, bool active) {
    if (RefuseBadNumbers(*this, ReadVector(v), ReadVector(a), ReadVector(w), OrInfinite{forceLimit})) return;
    TYVDynFactory& factory = *GetTYVDynFactory();
    VEQTYV3Vector velocity = ToImplDistanceVector(factory, ReadVector(v)), angularVelocity = ReadVector(w);
    VEQTYV3Point axisPoint = ToImplDistanceVector(factory, ReadVector(a));
    // Given a body, the host's values are in the world and are moved into the body's frame at its
    // present placement, so the motor turns with the body afterwards. Without one they are stored
    // as given, apart from units.
    if (body) {
        const VEQTYVTransformation toBody = body->GetTYVDynRigidBodyImpl().GetTransformationRef().Inverse();
        velocity = toBody * velocity;
        // Converted afresh from a as a world position; the distance conversion above is meant for
        // a point already local to the carrier.
        axisPoint = toBody * ToImplPosition(factory, ReadVector(a));
        angularVelocity = toBody * angularVelocity;
    }
    AttachMotor(GetTYVDynMaterialImpl(), velocity, axisPoint, angularVelocity, ToImplForce(factory, forceLimit),
                active);
}

TYVDynHRESULT TYVDynMaterial::GetMotor(double v[3], double a[3], double w[3], double* forceLimit, TYVDynRigidBody* body,
                                       bool* active) const {
    const VEQDynMotor* motor = GetTYVDynMaterialImpl().GetMotor();
    // The outputs stay untouched in this case, so the caller must look at the result first.
    if (!motor) return noMotor;
    TYVDynFactory& factory = *GetTYVDynFactory();
    const VEQTYVTransformation toWorld =
        body ? body->GetTYVDynRigidBodyImpl().GetTransformationRef() : VEQTYVTransformation();
    WriteVector(FromImplDistanceVector(factory, toWorld * motor->GetLinearVelocity()), v);
    // Mirrors the two conversions of SetMotor: a world position with a body, a plain distance
    // without. Mixing them could return a different point than was set.
    WriteVector(body ? FromImplPosition(factory, toWorld * motor->GetAxisPoint())
                     : FromImplDistanceVector(factory, motor->GetAxisPoint()),
                a);
    WriteVector(toWorld * motor->GetAngularVelocity(), w);
    *forceLimit = FromImplForce(factory, motor->GetForceLimit());
    *active = motor->IsActive();
    return TYVDynSuccess;
}

bool TYVDynMaterial::IsMotorActive() const {
    const VEQDynMotor* motor = GetTYVDynMaterialImpl().GetMotor();
    return motor && motor->IsActive();
}
