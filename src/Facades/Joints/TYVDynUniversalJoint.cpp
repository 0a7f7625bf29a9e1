/*
 * Offers universal and constant velocity joints to the host, both resting on the same engine class
 * and told apart by the kind given at creation. Numbers from the host are checked before they
 * reach the engine, and a refused call returns with the joint unchanged. The universal joint's
 * engine side wants a shaft and an arm for each axis, where the host gives only the arm, so a
 * shaft is made up on the way in and dropped on the way out. Bearing values travel as two groups
 * of four in one array.
 */
#include <TYVDynamics/TYVDynUniversalJoint.h>

#include "Facades/Joints/HostBearing.h"
#include "Joint/Couplings/VEQDynUniversalJoint.h"

namespace {

// Serves both facades, and is correct for them only because their factory methods both build a
// VEQDynUniversalJoint. Any other joint would be cast wrongly without notice.
VEQDynUniversalJoint& GetJoint(const TYVDynJoint& joint) {
    return static_cast<VEQDynUniversalJoint&>(joint.GetTYVDynJointImpl());
}

/// Any shaft will do that the arm stands across.
VEQTYV3Vector GetShaft(const VEQTYV3Vector& arm) {
    // A default vector has no direction to stand across, so it goes on unchanged, as shaft and arm
    // alike, instead of into AnyPerpendicular.
    return arm == VEQTYV3Vector() ? arm : AnyPerpendicular(arm);
}

}  // namespace

TYVDynUniversalJoint* TYVDynFactory::CreateUniversalJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynUniversalJoint>(MakeJoint<VEQDynUniversalJoint>(*this, a, b, eUniversal));
}

TYVDynUniversalJoint::TYVDynUniversalJoint(VEQDynUniversalJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {
    // Both arms start with the same built-in bearing, so there is friction geometry even if the
    // host never calls SetSpringParameters.
    for (const int arm : {0, 1})
        GetJoint(*this).SetFrictionGeometry(arm, ReadBearing(factory, ownBearing));
}

VEQDynUniversalJoint& TYVDynUniversalJoint::GetTYVDynUniversalJointImpl() const {
    return GetJoint(*this);
}

void TYVDynUniversalJoint::SetFirstAxis(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The host's axis is the arm, the second argument; the shaft before it is derived. The order
    // matters, as both are vectors and a swap would compile.
    GetJoint(*this).SetFirstAxis(GetShaft({x, y, z}), {x, y, z}, GetBody(relativeTo));
}

void TYVDynUniversalJoint::SetSecondAxis(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetJoint(*this).SetSecondAxis(GetShaft({x, y, z}), {x, y, z}, GetBody(relativeTo));
}

void TYVDynUniversalJoint::GetFirstAxis(double& x, double& y, double& z) const {
    VEQTYV3Vector shaft, arm;
    // The shaft is read only because the engine returns both. It was an arbitrary choice in
    // SetFirstAxis, so the host is not given it.
    GetJoint(*this).GetFirstAxis(shaft, arm);
    WriteVector(arm, x, y, z);
}

void TYVDynUniversalJoint::GetSecondAxis(double& x, double& y, double& z) const {
    VEQTYV3Vector shaft, arm;
    GetJoint(*this).GetSecondAxis(shaft, arm);
    WriteVector(arm, x, y, z);
}

void TYVDynUniversalJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetJointPoint(*this, {x, y, z}, relativeTo);
}

void TYVDynUniversalJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(GetJointPoint(*this), x, y, z);
}

bool TYVDynUniversalJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                 double highSpeed) {
    // The high speed alone may be infinite; the other three must be ordinary numbers. False can
    // thus come from this check or from the engine.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    return GetJoint(*this).SetFrictionParameters(staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

double TYVDynUniversalJoint::GetFrictionCoefficient() const {
    return GetJoint(*this).GetFrictionCoefficient();
}

void TYVDynUniversalJoint::SetSpringParameters(const double values[8]) {
    // All eight values are checked before the first arm is changed, so a bad number in the second
    // group cannot leave the joint half updated.
    if (RefuseBadNumbers(*this, HostArray{values, 8})) return;
    // Arm 0 reads values 0 to 3 and arm 1 reads values 4 to 7, as 4 * 1 = 4.
    for (const int arm : {0, 1})
        GetJoint(*this).SetFrictionGeometry(arm, ReadBearing(*GetTYVDynFactory(), values + 4 * arm));
}

// Fills the caller's array in the layout that SetSpringParameters reads, and returns the same
// pointer, so the call can be used directly as an argument.
double* TYVDynUniversalJoint::GetSpringParameters(double values[8]) const {
    for (const int arm : {0, 1})
        WriteBearing(*GetTYVDynFactory(), GetJoint(*this).GetFrictionGeometry(arm), values + 4 * arm);
    return values;
}

// Constant velocity

TYVDynConstantVelocityJoint* TYVDynFactory::CreateConstantVelocityJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    // The kind is the only difference from CreateUniversalJoint on the engine's side.
    return Publish<TYVDynConstantVelocityJoint>(MakeJoint<VEQDynUniversalJoint>(*this, a, b, eConstantVelocity));
}

TYVDynConstantVelocityJoint::TYVDynConstantVelocityJoint(VEQDynUniversalJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

VEQDynUniversalJoint& TYVDynConstantVelocityJoint::GetTYVDynConstantVelocityJointImpl() const {
    return GetJoint(*this);
}

void TYVDynConstantVelocityJoint::SetFirstAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Here the engine takes a bare direction, so no shaft has to be made up.
    GetJoint(*this).SetFirstAxisDirection({x, y, z}, GetBody(relativeTo));
}

void TYVDynConstantVelocityJoint::SetSecondAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetJoint(*this).SetSecondAxisDirection({x, y, z}, GetBody(relativeTo));
}

void TYVDynConstantVelocityJoint::GetFirstAxisDirection(double& x, double& y, double& z) const {
    WriteVector(GetJoint(*this).GetFirstAxisDirection(), x, y, z);
}

void TYVDynConstantVelocityJoint::GetSecondAxisDirection(double& x, double& y, double& z) const {
    WriteVector(GetJoint(*this).GetSecondAxisDirection(), x, y, z);
}

void TYVDynConstantVelocityJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetJointPoint(*this, {x, y, z}, relativeTo);
}

void TYVDynConstantVelocityJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(GetJointPoint(*this), x, y, z);
}
