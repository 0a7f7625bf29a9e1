#include "Joint/VEQDynCylindricalJoint.h"

#include <cmath>

VEQDynCylindricalJoint::VEQDynCylindricalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eCylindrical, {JointStep::eTurnX, JointStep::eSlideX}) {
    MakeLaws();
    if (IsComplete()) HoldAsTheyStand();
}

void VEQDynCylindricalJoint::SetFrictionGeometry(const Bearing& bearing) {
    Change(*this, bearing_, bearing);
}

double VEQDynCylindricalJoint::ComputeFriction(const JointPose& pose, int i) const {
    const BearingLoad load(*this, pose);
    double across = std::hypot(load.force.y, load.force.z);
    if (bearing_.length != 0.0) across += std::hypot(load.torque.y, load.torque.z) / bearing_.length;
    const FrictionLaw& ofSlide = GetLaw(1).friction;
    if (ofSlide.staticCoefficient != 0.0) across += bearing_.preloadForce / ofSlide.staticCoefficient;
    if (i == 1) return load.ComputeFriction(ofSlide, eSliding, across, 0.0);
    return load.ComputeFriction(GetLaw(0).friction, eTurning, bearing_.pinRadius * across, bearing_.preloadTorque);
}

void VEQDynCylindricalJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Length(bearing_.pinRadius);
    units.Length(bearing_.length);
    units.Force(bearing_.preloadForce);
    units.Torque(bearing_.preloadTorque);
}
