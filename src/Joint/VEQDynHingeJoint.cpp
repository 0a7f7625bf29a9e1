#include "Joint/VEQDynHingeJoint.h"

#include <cmath>

double VEQDynHingeJoint::ComputeAngle() const {
    return CountAngle(JointPose(*this), 0, 0);
}

void VEQDynHingeJoint::SetFrictionGeometry(const Bearing& bearing) {
    Change(*this, bearing_, bearing);
}

void VEQDynHingeJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint();
    rows.HoldMainAxis();
    const double angle = law_.limits.IsOn() ? CountAngle(pose, 0, 0) : 0.0;
    const double friction =
        HasFriction(law_.friction) ? bearing_.ComputeFriction(law_.friction, BearingLoad(*this, pose)) : 0.0;
    rows.AddLaw(DOF_ROTATE, pose.GetAxisA(0), angle, law_, friction);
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

void VEQDynHingeJoint::SetFramePlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    VEQDynJoint::SetFramePlacements(a, b);
    SetAnchorPoint(a.GetVector(), &GetBodyA());
    SetAxis(a.GetMatrix().GetColumn(0), &GetBodyA());
}

void VEQDynHingeJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    position[3] = 0.0;
}

void VEQDynHingeJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    law_.ConvertUnits(units, DOF_ROTATE);
    bearing_.ConvertUnits(units);
}
