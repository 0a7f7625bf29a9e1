#include "Joint/VEQDynSliderJoint.h"

#include <TYVDynamics/TYVDynObject.h>

#include <cmath>

#include "Frame/UnitScaling.h"

VEQDynSliderJoint::VEQDynSliderJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eSlider, {JointStep::eSlideX}) {
    MakeLaws();
    if (IsComplete()) HoldAsTheyStand();
}

void VEQDynSliderJoint::SetFrictionGeometry(const Guide& guide) {
    Change(*this, guide_, guide);
}

void VEQDynSliderJoint::Debug_SetSliderJointData(double* const data, unsigned char* const flags) {
    TYVDynFactory* factory = GetPublicObject() ? GetPublicObject()->GetTYVDynFactory() : nullptr;
    const UnitChange units{factory ? factory->GetScaleDistance() : 1.0, factory ? factory->GetScaleMass() : 1.0};
    const auto read = [data](int first) { return VEQTYV3Vector(data[first], data[first + 1], data[first + 2]); };
    TurnFrames(VEQTYV3x3Matrix::FromColumns(read(0), read(6), read(9)),
               VEQTYV3x3Matrix::FromColumns(read(3), read(12), read(15)));
    CountFrom(units.distance * read(22));
    VEQDynDofLaw law{{{flags[0] != 0, data[21], data[19]}, {flags[1] != 0, data[20], data[18]}},
                     {flags[2] != 0, data[25], data[26]},
                     {}};
    law.ConvertUnits(units, DOF_TRANSLATE);
    SetLaw(law.limits, law.motor);
}

/// Frame B goes along the axis to where the way is 0 for this offset.
void VEQDynSliderJoint::CountFrom(const VEQTYV3Vector& offset) {
    const JointPose pose(*this);
    const VEQTYV3Vector axis = pose.GetAxisA(0), start = GetBodyA().GetTransformationRef() * offset;
    const double way = Dot(pose.centerB - pose.centerA - start, axis);
    VEQTYVTransformation frame = GetFrameB()->GetTransformation();
    frame.SetVector(frame.GetVector() + (way - Dot(pose.GetOffset(), axis)) * axis);
    GetFrameB()->SetWorldTransformation(frame);
    UpdateDofValues(true);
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
