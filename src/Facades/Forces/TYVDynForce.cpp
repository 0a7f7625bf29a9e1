/*
 * Passes calls on a public force through to the model force behind it, turning host units into
 * model units on the way in and back on the way out. Setters that take coordinates or load
 * components first refuse bad numbers and then leave the model as it was. Changes of force and
 * torque share one path, which compares the load before and after and wakes the bodies if it
 * differs. Optional reference frames cross over as pointers to model objects, with null kept as
 * null.
 */
#include <TYVDynamics/TYVDynForce.h>

#include "Facades/ForceFrame.h"
#include "Model/VEQDynPhysical.h"

// Without a body there is nothing to act on, so the result is null and the caller has to check it.
TYVDynForce* TYVDynFactory::CreateForce(TYVDynPhysical* body) {
    return body ? Create<TYVDynForce>(allocator_, body->GetTYVDynPhysicalImpl(), false) : nullptr;
}

TYVDynForce::TYVDynForce(VEQDynForce& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {}

// The unchecked cast holds because the constructor takes nothing but a VEQDynForce as the
// implementation.
VEQDynForce& TYVDynForce::GetTYVDynForceImpl() const {
    return static_cast<VEQDynForce&>(*GetImplementation());
}

void TYVDynForce::ScaleMass(double factor) {
    GetTYVDynForceImpl().ConvertParameters(1.0, factor);
}

// Parameters and frame are converted by separate calls, so both are needed. ScaleMass has no frame
// step, since a placement contains no mass.
void TYVDynForce::ScaleDistance(double factor) {
    GetTYVDynForceImpl().ConvertParameters(factor, 1.0);
    ConvertFrame(GetTYVDynForceImpl(), factor);
}

// The way back to the public side goes through TYVDynCollidable and AsPhysical. The result is null
// both when the force has no body and when its body has no public object, and GetRigidBody relies
// on that.
TYVDynPhysical* TYVDynForce::GetPhysical() const {
    const VEQDynPhysical* body = GetTYVDynForceImpl().GetPhysical();
    return body && body->GetPublicObject() ? static_cast<TYVDynCollidable*>(body->GetPublicObject())->AsPhysical()
                                           : nullptr;
}

TYVDynRigidBody* TYVDynForce::GetRigidBody() const {
    TYVDynPhysical* body = GetPhysical();
    return body ? body->AsRigidBody() : nullptr;
}

void TYVDynForce::SetBodyFixed(bool fixed) {
    Change(GetTYVDynForceImpl(), GetTYVDynForceImpl().isBodyFixed, fixed);
}

bool TYVDynForce::IsBodyFixed() const {
    return GetTYVDynForceImpl().isBodyFixed;
}

void TYVDynForce::SetConstantValues(bool constant) {
    GetTYVDynForceImpl().hasConstantValues = constant;
}

bool TYVDynForce::HasConstantValues() const {
    return GetTYVDynForceImpl().hasConstantValues;
}

// Where it applies

void TYVDynForce::SetApplicationPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    ::SetApplicationPoint(GetTYVDynForceImpl(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynForce::SetApplicationNode(TYVDynPositionableNode* node) {
    // A null node is ignored and the present node stays; it does not detach the force.
    if (node) GetTYVDynForceImpl().SetApplicationNode(node->GetTYVDynPositionableNodeImpl());
}

TYVDynPositionableNode* TYVDynForce::GetApplicationNode() const {
    // The name handed over is the force's own id with a suffix, so an id of "F1" gives "F1InBody".
    return GetPublicFrame(GetTYVDynForceImpl(), *GetTYVDynFactory(), GetUniqueStringId() + "InBody");
}

void TYVDynForce::GetApplicationPoint(double* x, double* y, double* z) const {
    ::GetApplicationPoint(GetTYVDynForceImpl(), *GetTYVDynFactory(), x, y, z);
}

// The load

namespace {

const VEQDynPositionable* GetFrame(const TYVDynPositionable* frame) {
    return frame ? &frame->GetTYVDynPositionableImpl() : nullptr;
}

/// The body wakes when it is another load.
template <class Set>
void SetLoad(const TYVDynForce& load, Set set) {
    VEQDynForce& force = load.GetTYVDynForceImpl();
    // These must be copies taken before set runs, because set overwrites the values they are
    // compared with.
    const VEQTYV3Vector formerForce = force.GetForce(), formerTorque = force.GetTorque();
    set(force);
    // Setting (0, 0, 10) over (0, 0, 10) wakes nothing, while (0, 0, 11) does. Both vectors are
    // compared, so the same path serves force and torque.
    if (force.GetForce() != formerForce || force.GetTorque() != formerTorque) force.WakeBodies();
}

}  // namespace

void TYVDynForce::SetForce(double fx, double fy, double fz, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, fx, fy, fz)) return;
    SetLoad(*this, [&](VEQDynForce& force) {
        force.SetForce(ToImplForce(*GetTYVDynFactory(), VEQTYV3Vector(fx, fy, fz)), GetFrame(relativeTo));
    });
}

void TYVDynForce::SetForceInBodyFrame(double fx, double fy, double fz, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, fx, fy, fz)) return;
    SetLoad(*this, [&](VEQDynForce& force) {
        // The final true is the one difference from SetForce; conversion, frame and waking are the
        // same.
        force.SetForce(ToImplForce(*GetTYVDynFactory(), VEQTYV3Vector(fx, fy, fz)), GetFrame(relativeTo), true);
    });
}

void TYVDynForce::SetTorque(double tx, double ty, double tz, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, tx, ty, tz)) return;
    SetLoad(*this, [&](VEQDynForce& force) {
        force.SetTorque(ToImplTorque(*GetTYVDynFactory(), VEQTYV3Vector(tx, ty, tz)), GetFrame(relativeTo));
    });
}

void TYVDynForce::SetTorqueInBodyFrame(double tx, double ty, double tz, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, tx, ty, tz)) return;
    SetLoad(*this, [&](VEQDynForce& force) {
        force.SetTorque(ToImplTorque(*GetTYVDynFactory(), VEQTYV3Vector(tx, ty, tz)), GetFrame(relativeTo), true);
    });
}

// The three pointers are dereferenced without a test, so each must point to a double. The frame
// may be null.
void TYVDynForce::GetForce(double* fx, double* fy, double* fz, TYVDynPositionable* frame) const {
    WriteVector(FromImplForce(*GetTYVDynFactory(), GetTYVDynForceImpl().GetForce(GetFrame(frame))), *fx, *fy, *fz);
}

void TYVDynForce::GetTorque(double* tx, double* ty, double* tz, TYVDynPositionable* frame) const {
    WriteVector(FromImplTorque(*GetTYVDynFactory(), GetTYVDynForceImpl().GetTorque(GetFrame(frame))), *tx, *ty, *tz);
}

// Related positionables

namespace {

void SetRelated(VEQDynForce& force, int i, const TYVDynPositionable* positionable) {
    force.SetRelatedPositionable(i, positionable ? &positionable->GetTYVDynPositionableImpl() : nullptr);
}

// Null comes back for an empty slot and also for a related positionable that has no public object.
TYVDynPositionable* GetRelated(const VEQDynForce& force, int i) {
    const VEQDynPositionable* related = force.GetRelatedPositionable(i);
    return related ? static_cast<TYVDynPositionable*>(related->GetPublicObject()) : nullptr;
}

}  // namespace

// A is slot 0 and B is slot 1; setter and getter have to agree on the index.
void TYVDynForce::SetRelatedPositionableA(TYVDynPositionable* positionable) {
    SetRelated(GetTYVDynForceImpl(), 0, positionable);
}

TYVDynPositionable* TYVDynForce::GetRelatedPositionableA() const {
    return GetRelated(GetTYVDynForceImpl(), 0);
}

void TYVDynForce::SetRelatedPositionableB(TYVDynPositionable* positionable) {
    SetRelated(GetTYVDynForceImpl(), 1, positionable);
}

TYVDynPositionable* TYVDynForce::GetRelatedPositionableB() const {
    return GetRelated(GetTYVDynForceImpl(), 1);
}
