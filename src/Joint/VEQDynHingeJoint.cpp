#include "Joint/VEQDynHingeJoint.h"

#include <cmath>

double VEQDynHingeJoint::ComputeAngle() const {
    return ContinueAngle(MeasureAngle(JointPose(*this), 0), lastAngle_);
}

void VEQDynHingeJoint::SetFrictionGeometry(const Bearing& bearing) {
    bearing_ = bearing;
    WakeBodies();
}

void VEQDynHingeJoint::AddRows(JointRows& rows) {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint();
    rows.HoldMainAxis();
    if (law_.limits.IsOn()) lastAngle_ = ContinueAngle(MeasureAngle(pose, 0), lastAngle_);
    rows.AddLaw(DOF_ROTATE, pose.GetAxisA(0), lastAngle_, law_, ComputeFrictionTorque(pose));
}

double VEQDynHingeJoint::ComputeFrictionTorque(const JointPose& pose) const {
    if (!HasFriction(law_.friction)) return 0.0;
    const BearingLoad load(*this, pose);
    double torque =
        bearing_.pinRadius * std::hypot(load.force.y, load.force.z) + bearing_.axialArm * std::abs(load.force.x);
    if (bearing_.pinLength != 0.0) {
        torque += bearing_.pinRadius / bearing_.pinLength * std::hypot(load.torque.y, load.torque.z);
    }
    return load.ComputeFriction(law_.friction, eTurning, torque, bearing_.preload);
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

void VEQDynHingeJoint::UpdateDofValues(bool withPositions) {
    if (withPositions && !IsDecomposed()) lastAngle_ = ComputeAngle();
    VEQDynJoint::UpdateDofValues(withPositions);
}

void VEQDynHingeJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    law_.ConvertUnits(units, DOF_ROTATE);
    units.Length(bearing_.axialArm);
    units.Length(bearing_.pinRadius);
    units.Length(bearing_.pinLength);
    units.Torque(bearing_.preload);
}
