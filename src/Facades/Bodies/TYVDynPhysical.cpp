/*
 * Gives the host access to the motion, damping, sleep settings, forces and energies of a physical
 * body. Values cross the boundary through the factory's unit conversion, except those without mass
 * or length in them, such as angular velocities, dampings and times. Velocity setters replace one
 * half of the motion and wake the body, while the reading side asks the implementation for its
 * mass motion. Material and inertia are handed over as implementation objects and found again
 * through their public objects.
 */
#include <TYVDynamics/TYVDynPhysical.h>

#include <TYVDynamics/TYVDynInertia.h>
#include <TYVDynamics/TYVDynMaterial.h>

#include "Facades/HostValues.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"

namespace {

/// Thresholds of a body that never sleeps.
constexpr double neverSleepTime = 1e6;

void WritePlacement(TYVDynFactory& factory, const VEQDynPhysical::MassMotion& whole, double placement[7]) {
    WriteVector(FromImplPosition(factory, whole.position), placement);
    // Relies on the quaternion holding its four components side by side with w in front; they land
    // in placement[3] to placement[6].
    std::copy_n(&whole.orientation.w, 4, placement + 3);
}

/// Linear, then angular.
void WriteMotion(TYVDynFactory& factory, const VEQDynTwist& motion, double values[6]) {
    WriteVector(FromImplDistanceVector(factory, motion.linear), values);
    WriteVector(motion.angular, values + 3);
}

}  // namespace

TYVDynPhysical::TYVDynPhysical(VEQDynPhysical& implementation, TYVDynFactory& factory)
    : TYVDynCollidable(implementation, factory) {}

VEQDynPhysical& TYVDynPhysical::GetTYVDynPhysicalImpl() const {
    return static_cast<VEQDynPhysical&>(*GetImplementation());
}

void TYVDynPhysical::ScaleMass(double factor) {
    // Mass itself belongs to the inertia object, which has a ScaleMass of its own; only impulses
    // kept in the body are converted here.
    GetTYVDynPhysicalImpl().ScaleAppliedImpulsesForMass(factor);
}

void TYVDynPhysical::SetMaterial(TYVDynMaterial* material) {
    GetTYVDynPhysicalImpl().SetMaterial(material ? &material->GetTYVDynMaterialImpl() : nullptr);
}

TYVDynMaterial* TYVDynPhysical::GetMaterial() const {
    const VEQDynMaterial* material = GetTYVDynPhysicalImpl().GetMaterial();
    return material ? static_cast<TYVDynMaterial*>(material->GetPublicObject()) : nullptr;
}

void TYVDynPhysical::SetInertia(TYVDynInertia* inertia) {
    GetTYVDynPhysicalImpl().SetInertia(inertia ? &inertia->GetTYVDynInertiaImpl() : nullptr);
}

TYVDynInertia* TYVDynPhysical::GetInertia() const {
    const VEQDynInertia* inertia = GetTYVDynPhysicalImpl().GetInertia();
    return inertia ? static_cast<TYVDynInertia*>(inertia->GetPublicObject()) : nullptr;
}

// Motion

TYVDynHRESULT TYVDynPhysical::SetLinearVelocity(double vx, double vy, double vz) {
    if (RefuseBadNumbers(*this, vx, vy, vz)) return TYVDynBadValue;
    VEQDynPhysical& body = GetTYVDynPhysicalImpl();
    if (body.IsFixed()) return bodyIsFixed;
    // SetVelocity replaces both parts at once, so the present angular velocity is passed back in
    // to survive.
    body.SetVelocity(ToImplDistanceVector(*GetTYVDynFactory(), {vx, vy, vz}), body.GetState().angularVelocity);
    // A sleeping body would otherwise keep resting despite its new velocity.
    body.WakeUp();
    return TYVDynSuccess;
}

void TYVDynPhysical::GetLinearVelocity(double& vx, double& vy, double& vz) const {
    const VEQTYV3Vector velocity = GetTYVDynPhysicalImpl().FindMassMotion().velocity.linear;
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), velocity), vx, vy, vz);
}

TYVDynHRESULT TYVDynPhysical::SetAngularVelocity(double wx, double wy, double wz) {
    if (RefuseBadNumbers(*this, wx, wy, wz)) return TYVDynBadValue;
    VEQDynPhysical& body = GetTYVDynPhysicalImpl();
    if (body.IsFixed()) return bodyIsFixed;
    body.SetVelocity(body.GetState().linearVelocity, {wx, wy, wz});
    body.WakeUp();
    return TYVDynSuccess;
}

void TYVDynPhysical::GetAngularVelocity(double& wx, double& wy, double& wz) const {
    WriteVector(GetTYVDynPhysicalImpl().FindMassMotion().velocity.angular, wx, wy, wz);
}

void TYVDynPhysical::GetAcceleration(double acceleration[6]) const {
    WriteMotion(*GetTYVDynFactory(), GetTYVDynPhysicalImpl().FindMassMotion().acceleration, acceleration);
}

void TYVDynPhysical::GetCenterOfMassPlacement(double placement[7]) const {
    WritePlacement(*GetTYVDynFactory(), GetTYVDynPhysicalImpl().FindMassMotion(), placement);
}

void TYVDynPhysical::GetPreviousState(double placement[7], double velocity[6], double acceleration[6]) const {
    const VEQDynPhysical::MassMotion former = GetTYVDynPhysicalImpl().FindFormerMassMotion();
    WritePlacement(*GetTYVDynFactory(), former, placement);
    WriteMotion(*GetTYVDynFactory(), former.velocity, velocity);
    // Placement and velocity above come from one former motion; the acceleration is read from the
    // current one.
    GetAcceleration(acceleration);
}

void TYVDynPhysical::GetCenterOfMassPosition(double& x, double& y, double& z) const {
    const VEQDynPhysical& body = GetTYVDynPhysicalImpl();
    VEQTYV3Vector center;
    // An inertia of its own takes precedence, even with zero mass: its centre of gravity is
    // carried into the world by the body's placement. For a centre of (0, 1, 0) on an unrotated
    // body at (5, 0, 0) that is (5, 1, 0) before unit conversion. Without an inertia the mass
    // motion is used if it has mass; otherwise the default vector is written unconverted.
    if (const VEQDynInertia* inertia = body.GetInertia()) {
        const VEQTYV3Point p = body.GetTransformationRef() * VEQTYV3Point(inertia->GetCenterOfGravity());
        center = FromImplPosition(*GetTYVDynFactory(), p);
    } else if (const VEQDynPhysical::MassMotion whole = body.FindMassMotion(); whole.mass > 0.0) {
        center = FromImplPosition(*GetTYVDynFactory(), whole.position);
    }
    WriteVector(center, x, y, z);
}

void TYVDynPhysical::SetLinearDamping(double damping) {
    if (RefuseBadNumbers(*this, damping)) return;
    GetTYVDynPhysicalImpl().SetLinearDamping(damping);
}

double TYVDynPhysical::GetLinearDamping() const {
    return GetTYVDynPhysicalImpl().GetLinearDamping();
}

void TYVDynPhysical::SetAngularDamping(double damping) {
    if (RefuseBadNumbers(*this, damping)) return;
    GetTYVDynPhysicalImpl().SetAngularDamping(damping);
}

double TYVDynPhysical::GetAngularDamping() const {
    return GetTYVDynPhysicalImpl().GetAngularDamping();
}

// Sleep

void TYVDynPhysical::SetAutoSleep(bool enabled) {
    VEQDynPhysical& body = GetTYVDynPhysicalImpl();
    if (!enabled) {
        // Time is set to 1e6 seconds, more than eleven days, and the speed threshold to zero.
        body.SetSleepParameters(0, neverSleepTime, 0.0);
        // New thresholds alone would not rouse a body that already sleeps.
        if (!body.IsAwake()) body.WakeUp();
    } else if (!body.IsAutoSleepEnabled()) {
        // Loaded only on the change from off to on, so enabling twice keeps thresholds the host
        // has set.
        body.SetDefaultSleepParameters();
    }
}

bool TYVDynPhysical::IsAutoSleep() const {
    return GetTYVDynPhysicalImpl().IsAutoSleepEnabled();
}

void TYVDynPhysical::SetSleepTimeThreshold(double seconds) {
    if (RefuseBadNumbers(*this, OrInfinite{seconds})) return;
    // Must run first: switching sleep on may load the defaults, which would overwrite the new time
    // if it were set before.
    SetAutoSleep(true);
    // Negative arguments mark the thresholds this call leaves alone.
    GetTYVDynPhysicalImpl().SetSleepParameters(-1, seconds, -1.0);
}

double TYVDynPhysical::GetSleepTimeThreshold() const {
    return GetTYVDynPhysicalImpl().GetSleepTimeThreshold();
}

void TYVDynPhysical::SetSleepVelocityThreshold(double speed) {
    if (RefuseBadNumbers(*this, speed)) return;
    SetAutoSleep(true);
    // A speed is a length per time, so it converts like a distance.
    GetTYVDynPhysicalImpl().SetSleepParameters(-1, -1.0, ToImplDistance(*GetTYVDynFactory(), speed));
}

double TYVDynPhysical::GetSleepVelocityThreshold() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynPhysicalImpl().GetSleepVelocityThreshold());
}

// Forces and energies

void TYVDynPhysical::GetAppliedForce(double force[6]) const {
    // Run for its effect on the body; the applied force is read only afterwards.
    GetTYVDynPhysicalImpl().ComputeResultantForce(0.0);
    const VEQDynWrench wrench = GetTYVDynPhysicalImpl().GetAppliedForce(true);
    WriteVector(FromImplForce(*GetTYVDynFactory(), wrench.force), force);
    WriteVector(FromImplTorque(*GetTYVDynFactory(), wrench.torque), force + 3);
}

int TYVDynPhysical::GetNbForceElements() const {
    return GetTYVDynPhysicalImpl().GetForceElements().size();
}

TYVDynObject* TYVDynPhysical::GetForceElement(int i) const {
    // With 3 elements, 0 to 2 are valid; -1 and 3 give null.
    if (i < 0 || i >= GetNbForceElements()) return nullptr;
    return GetTYVDynPhysicalImpl().GetForceElements()[i]->GetPublicObject();
}

double TYVDynPhysical::GetKineticEnergy() const {
    // Energy scales as torque does, by mass times length squared.
    return FromImplTorque(*GetTYVDynFactory(), GetTYVDynPhysicalImpl().ComputeKineticEnergy());
}

double TYVDynPhysical::GetGravityPotentialEnergy() const {
    return FromImplTorque(*GetTYVDynFactory(), GetTYVDynPhysicalImpl().ComputeGravityPotentialEnergy());
}
