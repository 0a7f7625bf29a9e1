#include "Joint/VEQDynSliderJoint.h"

#include <cmath>

VEQDynSliderJoint::VEQDynSliderJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eSlider, {JointStep::eSlideX}) {
    MakeLaws();
    if (IsComplete()) HoldAsTheyStand();
}

void VEQDynSliderJoint::SetFrictionGeometry(const Guide& guide) {
    Change(*this, guide_, guide);
}

double VEQDynSliderJoint::ComputeFriction(const JointPose& pose, int i) const {
    const BearingLoad load(*this, pose);
    double force = std::hypot(load.force.y, load.force.z);
    if (guide_.length != 0.0) force += std::hypot(load.torque.y, load.torque.z) / guide_.length;
    if (guide_.torsionArm != 0.0) force += std::abs(load.torque.x) / guide_.torsionArm;
    return load.ComputeFriction(GetLaw(i).friction, eSliding, force, guide_.preload);
}

void VEQDynSliderJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Length(guide_.torsionArm);
    units.Length(guide_.length);
    units.Force(guide_.preload);
}
