#include "Joint/VEQDynHingeJoint.h"

#include <cmath>

double VEQDynHingeJoint::ComputeAngle() const {
    return ContinueAngle(MeasureAngle(JointPose(*this), 0), lastAngle_);
}

void VEQDynHingeJoint::SetLowerLimit(double angle, double restitution) {
    limits_.lower.Set(angle, restitution);
    WakeBodies();
}

void VEQDynHingeJoint::SetUpperLimit(double angle, double restitution) {
    limits_.upper.Set(angle, restitution);
    WakeBodies();
}

void VEQDynHingeJoint::RemoveLowerLimit() {
    limits_.lower.Remove();
    WakeBodies();
}

void VEQDynHingeJoint::RemoveUpperLimit() {
    limits_.upper.Remove();
    WakeBodies();
}

void VEQDynHingeJoint::SetMotor(double velocity, double maximumTorque) {
    motor_.Set(velocity, maximumTorque);
    WakeBodies();
}

void VEQDynHingeJoint::RemoveMotor() {
    motor_.Remove();
    WakeBodies();
}

bool VEQDynHingeJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed) {
    WakeBodies();
    return SetFrictionLaw(friction_, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

void VEQDynHingeJoint::SetFrictionGeometry(const Bearing& bearing) {
    bearing_ = bearing;
    WakeBodies();
}

void VEQDynHingeJoint::AddRows(JointRows& rows) {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint();
    rows.HoldMainAxis();
    const VEQTYV3Vector axis = pose.GetAxisA(0);
    const double torque = HasFriction(friction_) ? ComputeFrictionTorque(pose) : 0.0;
    if (limits_.IsOn()) {
        lastAngle_ = ContinueAngle(MeasureAngle(pose, 0), lastAngle_);
        if (rows.Limit(DOF_ROTATE, axis, lastAngle_, limits_, torque)) return;
    }
    rows.Drive(DOF_ROTATE, axis, motor_, torque);
}

double VEQDynHingeJoint::ComputeFrictionTorque(const JointPose& pose) const {
    const double coefficient = ComputeSpeedDependentFriction(GetBodyA(), GetBodyB(), friction_, pose.anchorA, eTurning);
    if (coefficient == 0.0) return 0.0;
    const BearingLoad load(*this, pose);
    double torque =
        bearing_.pinRadius * std::hypot(load.force.y, load.force.z) + bearing_.axialArm * std::abs(load.force.x);
    if (bearing_.pinLength != 0.0) {
        torque += bearing_.pinRadius / bearing_.pinLength * std::hypot(load.torque.y, load.torque.z);
    }
    if (friction_.staticCoefficient != 0.0) torque += bearing_.preload / friction_.staticCoefficient;
    return coefficient * torque;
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
    VEQDynJoint::UpdateDofValues(withPositions);
    if (!withPositions || IsDecomposed()) return;
    VEQDynDofValues values;
    GetDofValues(0, values);
    values.value = ComputeAngle();
    SetDofValues(0, values);
}

void VEQDynHingeJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    motor_.ConvertUnits(units, DOF_ROTATE);
    units.Length(bearing_.axialArm);
    units.Length(bearing_.pinRadius);
    units.Length(bearing_.pinLength);
    units.Torque(bearing_.preload);
}
