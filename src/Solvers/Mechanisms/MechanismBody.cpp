#include "Solvers/Mechanisms/MechanismBody.h"

#include "Joint/JointRows.h"

void MechanismBody::Begin(VEQDynPhysical& moved, double h) {
    UnitMassBody::Begin(moved, h);
    foreseenTurn = moved.GetState().angularVelocity;
    const VEQDynPhysical::Lead& lead = moved.lead;
    if (lead.time == 0.0) return;  // who does not swing freely has taken it back already
    const VEQDynTwist speed = moved.GetVelocity() - lead.speed;
    moved.SetVelocity(speed.linear, speed.angular);
    foreseenTurn = speed.angular;
    startVelocity = startVelocity - lead.speed;
    velocity = velocity - lead.speed;
}

/// Without torque a body keeps its spin, so its angular velocity changes on the way.
void MechanismBody::ForeseeWay(double h) {
    if (!body->GetInertia()) return;
    const VEQDynBodyState& state = body->GetState();
    const VEQTYV3Vector &w = state.angularVelocity, ownSpin = body->ComputeSpin();
    energy = body->GetMass() * state.linearVelocity.SquareNorm() + Dot(w, ownSpin);
    if (!IsWide(h * w)) precession = 0.5 * h * (state.worldInverseInertia * Cross(ownSpin, w));
}

void MechanismBody::MeasureInertia() {
    UnitMassBody::MeasureInertia();
    if (isTaut) toPrincipalAxes = softening * toPrincipalAxes;
}

double MechanismBody::Multiply(const VEQDynTwist& a, const VEQDynTwist& b, const VEQTYV3x3Matrix& axes) const {
    if (!body->GetInertia()) return 0.0;
    return body->GetMass() * Dot(a.linear, b.linear) + Dot(a.angular, body->ComputeSpin(b.angular, axes));
}
