#include "Joint/Couplings/VEQDynScrewJoint.h"

#include <cmath>
#include <numbers>

double VEQDynScrewJoint::GetLead() const {
    return pitch_ / (2.0 * std::numbers::pi);
}

void VEQDynScrewJoint::SetRatio(double pitch) {
    if (!std::isfinite(pitch)) return;
    Change(*this, pitch_, pitch);
}

void VEQDynScrewJoint::SetMotor(VEQDynDofKind kind, double target, double maximum) {
    Change(*this, motorKind_, kind);
    Change(*this, motor_, {true, target, maximum});
}

int VEQDynScrewJoint::ResetValuePair() {
    Change(*this, motorKind_, DOF_UNKNOW);
    Change(*this, motor_, {});
    return 0;
}

void VEQDynScrewJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector axis = pose.GetAxisA(0);
    rows.HoldPoint(pose.GetAxisA(1));
    rows.HoldPoint(pose.GetAxisA(2));
    rows.HoldMainAxis();

    const double angle = CountAngle(pose, 0, 0);
    VEQDynConstraintRow& row = rows.Add(DOF_TRANSLATE, axis);
    for (int i = 0; i < 3; ++i) {
        row.jacobian[3 + i] += GetLead() * axis[i];
        row.jacobian[9 + i] -= GetLead() * axis[i];
    }
    row.error = Dot(pose.GetOffset(), axis) - GetLead() * angle;
    if (motor_.isOn) rows.Drive(motorKind_, axis, motor_, 0.0);
}

bool VEQDynScrewJoint::GetRelation(DofRelation& relation) {
    relation = {{this, this}, {0, 1}, GetLead(), 0.0, this};
    return true;
}

void VEQDynScrewJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    position[0] = position[3] = 0.0;
}

void VEQDynScrewJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Length(pitch_);
    motor_.ConvertUnits(units, motorKind_);
}
