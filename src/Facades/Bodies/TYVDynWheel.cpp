/*
 * Carries a wheel's suspension, drive and friction settings between host and implementation.
 * Setters refuse bad numbers and write directly into fields of the implementation; the radius,
 * forces and torques are converted by the factory, while directions, angles and friction limits
 * are stored as given. Results such as contact, sliding and spin are only read here, not computed.
 * CreateWheel ties the wheel to its body, and GetBody finds the way back.
 */
#include <TYVDynamics/TYVDynWheel.h>

#include <TYVDynamics/TYVDynRigidBody.h>

#include "Driver/VEQDynWheel.h"
#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"

TYVDynWheel* TYVDynFactory::CreateWheel(TYVDynRigidBody* body, int* error) {
    // A wheel needs a body: without one the missing-argument code is reported and nothing is
    // created.
    if (Refuse(error, body ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    auto* wheel = Create<TYVDynWheel>(allocator_);
    if (wheel) wheel->GetTYVDynWheelImpl().SetBody(body->GetTYVDynPhysicalImpl());
    return wheel;
}

TYVDynWheel::TYVDynWheel(VEQDynWheel& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {
    // Stiffness and damping are written as implementation values; their setters and getters do not
    // convert them either.
    implementation.stiffness = 4000.0;
    implementation.damping = 20.0;
    // Given in host units: a new wheel reads back a radius of 0.1 and an auxiliary length of 0.3
    // whatever the factory's scale.
    implementation.radius = ToImplDistance(factory, 0.1);
    implementation.auxiliaryLength = ToImplDistance(factory, 0.3);
}

VEQDynWheel& TYVDynWheel::GetTYVDynWheelImpl() const {
    return static_cast<VEQDynWheel&>(*GetImplementation());
}

void TYVDynWheel::ScaleMass(double factor) {
    // The implementation decides which fields contain mass, so a new field with mass in it has to
    // be handled in ConvertMasses.
    GetTYVDynWheelImpl().ConvertMasses(factor);
}

void TYVDynWheel::ScaleDistance(double factor) {
    // Fields here are already in implementation units, so scaling bypasses the setters, which
    // would convert again.
    GetTYVDynWheelImpl().ConvertDistances(factor);
}

void TYVDynWheel::SetAttachmentPoint(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Converted as an offset, not as a world position.
    GetTYVDynWheelImpl().attachmentPoint = ToImplDistanceVector(*GetTYVDynFactory(), {x, y, z});
}

void TYVDynWheel::SetSuspensionDirection(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // A direction has no unit. It is stored with the length it was given, without normalising
    // here.
    GetTYVDynWheelImpl().suspensionDirection = {x, y, z};
}

void TYVDynWheel::SetAxle(double x, double y, double z, int side) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynWheelImpl().axle = {x, y, z};
    // The side is stored as passed, without a check.
    GetTYVDynWheelImpl().side = side;
}

void TYVDynWheel::SetMountPosition(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Replaces only the translation of the mount and leaves its rotation.
    GetTYVDynWheelImpl().mount.SetVector(ToImplDistanceVector(*GetTYVDynFactory(), {x, y, z}));
}

void TYVDynWheel::GetWorldSuspensionDirection(double* x, double* y, double* z) const {
    const VEQTYV3Vector& direction = GetTYVDynWheelImpl().worldSuspensionDirection;
    *x = direction.x, *y = direction.y, *z = direction.z;
}

void TYVDynWheel::GetVectorA(double* x, double* y, double* z) const {
    *x = *y = *z = 0.0;
}

void TYVDynWheel::GetVectorB(double* x, double* y, double* z) const {
    *x = *y = *z = 0.0;
}

void TYVDynWheel::SetDriveTorque(double torque) {
    if (RefuseBadNumbers(*this, torque)) return;
    GetTYVDynWheelImpl().driveTorque = ToImplTorque(*GetTYVDynFactory(), torque);
}

void TYVDynWheel::SetBrakeTorque(double torque) {
    if (RefuseBadNumbers(*this, torque)) return;
    GetTYVDynWheelImpl().brakeTorque = ToImplTorque(*GetTYVDynFactory(), torque);
}

void TYVDynWheel::SetSteeringAngle(double angle) {
    if (RefuseBadNumbers(*this, angle)) return;
    GetTYVDynWheelImpl().steeringAngle = angle;
}

void TYVDynWheel::SetSuspensionStiffness(double stiffness) {
    if (RefuseBadNumbers(*this, stiffness)) return;
    GetTYVDynWheelImpl().stiffness = stiffness;
}

void TYVDynWheel::SetSuspensionDamping(double damping) {
    if (RefuseBadNumbers(*this, damping)) return;
    GetTYVDynWheelImpl().damping = damping;
}

void TYVDynWheel::SetAuxiliaryLength(double length) {
    if (RefuseBadNumbers(*this, length)) return;
    GetTYVDynWheelImpl().auxiliaryLength = ToImplDistance(*GetTYVDynFactory(), length);
}

double TYVDynWheel::GetSuspensionStiffness() const {
    return GetTYVDynWheelImpl().stiffness;
}

double TYVDynWheel::GetSuspensionDamping() const {
    return GetTYVDynWheelImpl().damping;
}

double TYVDynWheel::GetAuxiliaryLength() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynWheelImpl().auxiliaryLength);
}

double TYVDynWheel::GetAngularSpeed() const {
    return GetTYVDynWheelImpl().angularSpeed;
}

double TYVDynWheel::GetSpinAngle() const {
    return GetTYVDynWheelImpl().spinAngle;
}

void TYVDynWheel::SetRadius(double radius) {
    if (RefuseBadNumbers(*this, radius)) return;
    GetTYVDynWheelImpl().radius = ToImplDistance(*GetTYVDynFactory(), radius);
}

double TYVDynWheel::GetRadius() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynWheelImpl().radius);
}

void TYVDynWheel::SetRay(const double origin[3], const double direction[3]) {
    if (RefuseBadNumbers(*this, ReadVector(origin), ReadVector(direction))) return;
    // Turns a null pointer into the default vector instead of reading through it.
    const auto read = [](const double* v) { return v ? VEQTYV3Vector(v[0], v[1], v[2]) : VEQTYV3Vector(); };
    // The origin is a length and converts; the direction does not.
    GetTYVDynWheelImpl().ray = VEQDynRay{ToImplDistanceVector(*GetTYVDynFactory(), read(origin)), read(direction), 0.0};
}

void TYVDynWheel::SetContactOffset(double offset) {
    if (RefuseBadNumbers(*this, offset)) return;
    GetTYVDynWheelImpl().contactOffset = offset;
}

double TYVDynWheel::GetContactOffset() const {
    return GetTYVDynWheelImpl().contactOffset;
}

bool TYVDynWheel::IsSliding() const {
    return GetTYVDynWheelImpl().isSliding;
}

void TYVDynWheel::SetSlidingMode(TYVDynWheelSlidingMode mode) {
    GetTYVDynWheelImpl().slidingMode = mode;
}

void TYVDynWheel::SetForceLimits(double driveForce, double longitudinalFriction) {
    // Both limits accept infinity; one bad value refuses the pair, so neither is changed alone.
    if (RefuseBadNumbers(*this, OrInfinite{driveForce}, OrInfinite{longitudinalFriction})) return;
    GetTYVDynWheelImpl().driveForceLimit = ToImplForce(*GetTYVDynFactory(), driveForce);
    // A friction limit is stored without conversion, unlike the force beside it.
    GetTYVDynWheelImpl().longitudinalFrictionLimit = longitudinalFriction;
}

void TYVDynWheel::SetLateralFrictionLimit(double limit) {
    if (RefuseBadNumbers(*this, OrInfinite{limit})) return;
    GetTYVDynWheelImpl().lateralFrictionLimit = limit;
}

double TYVDynWheel::GetLongitudinalFrictionLimit() const {
    return GetTYVDynWheelImpl().longitudinalFrictionLimit;
}

double TYVDynWheel::GetLateralFrictionLimit() const {
    return GetTYVDynWheelImpl().lateralFrictionLimit;
}

bool TYVDynWheel::IsInContact() const {
    return GetTYVDynWheelImpl().isInContact;
}

TYVDynRigidBody* TYVDynWheel::GetBody() const {
    const VEQDynPhysical* body = GetTYVDynWheelImpl().GetBody();
    // The body came from a TYVDynRigidBody in CreateWheel, which is what makes this cast hold.
    return body ? static_cast<TYVDynRigidBody*>(body->GetPublicObject()) : nullptr;
}
