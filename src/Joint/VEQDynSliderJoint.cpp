#include "Joint/VEQDynSliderJoint.h"

#include <cmath>

VEQDynSliderJoint::VEQDynSliderJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eSlider, 1) {
    if (IsComplete()) HoldAsTheyStand();
}

double VEQDynSliderJoint::ComputeTranslation() const {
    const JointPose pose(*this);
    return Dot(pose.GetOffset(), pose.GetAxisA(0));
}

void VEQDynSliderJoint::SetFrictionGeometry(const Guide& guide) {
    Change(*this, guide_, guide);
}

void VEQDynSliderJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    rows.HoldAxes();
    rows.HoldPoint(pose.GetAxisA(1));
    rows.HoldPoint(pose.GetAxisA(2));
    const VEQTYV3Vector axis = pose.GetAxisA(0);
    rows.AddLaw(DOF_TRANSLATE, axis, Dot(pose.GetOffset(), axis), law_, ComputeFrictionForce(pose));
}

double VEQDynSliderJoint::ComputeFrictionForce(const JointPose& pose) const {
    if (!HasFriction(law_.friction)) return 0.0;
    const BearingLoad load(*this, pose);
    double force = std::hypot(load.force.y, load.force.z);
    if (guide_.length != 0.0) force += std::hypot(load.torque.y, load.torque.z) / guide_.length;
    if (guide_.torsionArm != 0.0) force += std::abs(load.torque.x) / guide_.torsionArm;
    return load.ComputeFriction(law_.friction, eSliding, force, guide_.preload);
}

void VEQDynSliderJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    position[0] = 0.0;
}

void VEQDynSliderJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    law_.ConvertUnits(units, DOF_TRANSLATE);
    units.Length(guide_.torsionArm);
    units.Length(guide_.length);
    units.Force(guide_.preload);
}
