/*
 * Host side of a ball joint, placed by a single anchor point. Friction comes in two forms:
 * parameters kept by the joint itself, which work with a ball radius and a preload, and a
 * controller built separately for the joint. The constructor fills in the ball's dimensions, so
 * they are set before the host gets the joint.
 */
#include <TYVDynamics/TYVDynPointToPointJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Controllers/JointFriction.h"
#include "Joint/VEQDynPointToPointJoint.h"

TYVDynPointToPointJoint* TYVDynFactory::CreatePointToPointJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointToPointJoint>(MakeJoint<VEQDynPointToPointJoint>(*this, a, b));
}

TYVDynPointToPointJoint::TYVDynPointToPointJoint(VEQDynPointToPointJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {
    // Radius 1 and no preload. Going through the setter converts them, so the radius is one host
    // length whatever the implementation's unit is.
    constexpr double ball[] = {1.0, 0.0};  // in the host's units
    SetSpringParameters(ball);
}

VEQDynPointToPointJoint& TYVDynPointToPointJoint::GetTYVDynPointToPointJointImpl() const {
    return static_cast<VEQDynPointToPointJoint&>(*GetImplementation());
}

void TYVDynPointToPointJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynPointToPointJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo),
                                                    GetBody(relativeTo));
}

void TYVDynPointToPointJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynPointToPointJointImpl().GetAnchorPoint()), x, y, z);
}

bool TYVDynPointToPointJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed,
                                                    double dynamicCoefficient, double highSpeed) {
    // A refused number gives false and leaves the friction as it was. Only the high speed may be
    // infinite.
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed})) return false;
    // The joint takes the friction itself; the hinge and the slider go through HostDofLaw instead.
    return GetTYVDynPointToPointJointImpl().SetFrictionParameters(staticCoefficient, lowSpeed, dynamicCoefficient,
                                                                  highSpeed);
}

double TYVDynPointToPointJoint::GetFrictionCoefficient() const {
    return GetTYVDynPointToPointJointImpl().GetFrictionCoefficient();
}

void TYVDynPointToPointJoint::SetSpringParameters(const double values[2]) {
    if (RefuseBadNumbers(*this, HostArray{values, 2})) return;
    // The order is radius, then preload, and the preload is a torque. The getter must undo exactly
    // this: if a host length were 1000 units, a radius of 0.5 would be stored as 500 and read back
    // as 0.5.
    GetTYVDynPointToPointJointImpl().SetFrictionGeometry(
        {ToImplDistance(*GetTYVDynFactory(), values[0]), ToImplTorque(*GetTYVDynFactory(), values[1])});
}

double* TYVDynPointToPointJoint::GetSpringParameters(double values[2]) const {
    const auto& stored = GetTYVDynPointToPointJointImpl().GetFrictionGeometry();
    values[0] = FromImplDistance(*GetTYVDynFactory(), stored.ballRadius);
    values[1] = FromImplTorque(*GetTYVDynFactory(), stored.preload);
    // This is the caller's array, which needs room for two values.
    return values;
}

void TYVDynPointToPointJoint::AddFrictionController(double staticCoefficient, double lowSpeed,
                                                    double dynamicCoefficient, double highSpeed, double radius) {
    if (RefuseBadNumbers(*this, staticCoefficient, lowSpeed, dynamicCoefficient, OrInfinite{highSpeed}, radius)) return;
    // The radius stays in host units here and is independent of the one set by
    // SetSpringParameters.
    BuildPointToPointJointFriction(GetTYVDynJointImpl(), {staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed},
                                   radius);
}
