/*
 * Couples turning about an axis with sliding along it, as a constraint row between the bodies or
 * as a linear relation between two joint coordinates. Both rest on the same lead, the pitch
 * divided by 2π.
 */
#include "Joint/Couplings/VEQDynScrewJoint.h"

#include <cmath>
#include <numbers>

#include "Model/Simulation.h"

int VEQDynScrewJoint::GetNbDof(bool /*freeOnly*/) const {
    const Simulation* solver = motionIndex >= 0 ? GetSolver() : nullptr;
    return solver && solver->IsInJointCoordinates() ? 2 : 1;
}

double VEQDynScrewJoint::GetLead() const {
    return pitch_ / (2.0 * std::numbers::pi);
}

void VEQDynScrewJoint::SetRatio(double pitch) {
    if (!std::isfinite(pitch)) return;
    Change(*this, pitch_, pitch);
}

void VEQDynScrewJoint::SetMotor(int dof, double target, double maximum) {
    // The other freedom's motor goes first, so that at most one of the two coupled freedoms is
    // driven.
    Change(*this, GetLaw(1 - dof).motor, {});
    Change(*this, GetLaw(dof).motor, {true, target, maximum});
}

int VEQDynScrewJoint::ResetValuePair() {
    for (const int dof : {0, 1})
        Change(*this, GetLaw(dof).motor, {});
    return 0;
}

void VEQDynScrewJoint::AddTies(JointRows& rows) const {
    VEQDynJoint::AddTies(rows);
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector axis = pose.GetAxisA(0);
    VEQDynConstraintRow& row = rows.Add(DOF_TRANSLATE, axis);
    for (int i = 0; i < 3; ++i) {
        row.jacobian[3 + i] += GetLead() * axis[i];
        row.jacobian[9 + i] -= GetLead() * axis[i];
    }
    // Zero when the slide equals lead times turn: at a pitch of 6.28 the lead is about 1, and a
    // turn of 0.5 radians asks for a slide of 0.5.
    row.error = MeasureOwnValue(pose, 1) - GetLead() * MeasureOwnValue(pose, 0);
}

bool VEQDynScrewJoint::GetRelation(DofRelation& relation) {
    relation = {{this, this}, {0, 1}, GetLead(), 0.0, this};
    return true;
}

void VEQDynScrewJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Length(pitch_);
}
