#include "Joint/VEQDynHingeJoint.h"

#include <cmath>

void VEQDynHingeJoint::SetFrictionGeometry(const Bearing& bearing) {
    Change(*this, bearing_, bearing);
}

double VEQDynHingeJoint::ComputeFriction(const JointPose& pose, int i) const {
    return bearing_.ComputeFriction(GetLaw(i).friction, BearingLoad(*this, pose));
}

double VEQDynHingeJoint::Bearing::ComputeFriction(const FrictionLaw& law, const BearingLoad& load) const {
    double torque = pinRadius * std::hypot(load.force.y, load.force.z) + axialArm * std::abs(load.force.x);
    if (pinLength != 0.0) torque += pinRadius / pinLength * std::hypot(load.torque.y, load.torque.z);
    return load.ComputeFriction(law, eTurning, torque, preload);
}

void VEQDynHingeJoint::Bearing::ConvertUnits(const UnitChange& units) {
    units.Length(axialArm);
    units.Length(pinRadius);
    units.Length(pinLength);
    units.Torque(preload);
}

void VEQDynHingeJoint::Debug_SetHingeJointData(double* const data, unsigned char* const flags) {
    const auto read = [data](int first) { return VEQTYV3Vector(data[first], data[first + 1], data[first + 2]); };
    const VEQTYV3Vector axis = read(12), across = read(6);
    TurnFrames(VEQTYV3x3Matrix::FromColumns(read(9), read(0), -read(3)),
               VEQTYV3x3Matrix::FromColumns(axis, across, Cross(axis, across)));
    SetLaw({{flags[0] != 0, data[18], data[16]}, {flags[1] != 0, data[17], data[15]}},
           {flags[2] != 0, data[19], data[20]});
}

void VEQDynHingeJoint::SetFramePlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    VEQDynJoint::SetFramePlacements(a, b);
    SetAnchorPoint(a.GetVector(), &GetBodyA());
    SetAxis(a.GetMatrix().GetColumn(0), &GetBodyA());
}

void VEQDynHingeJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    bearing_.ConvertUnits(units);
}
