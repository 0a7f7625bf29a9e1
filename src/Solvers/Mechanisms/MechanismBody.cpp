#include "Solvers/Mechanisms/MechanismBody.h"

#include "Joint/JointRows.h"
#include "Model/Forces/VEQDynForce.h"

static VEQDynWrench MeasurePush(const VEQDynPhysical& body) {
    VEQDynWrench push = body.GetAppliedForce(false);
    for (const auto& element : body.GetForceElements()) {
        if (!element->IsOfSpring()) continue;
        const VEQTYV3Vector force = element->GetForce(),
                            arm = element->GetApplicationPoint() - body.GetState().comPosition;
        push = push - VEQDynWrench{force, element->GetTorque() + Cross(arm, force)};
    }
    return push;
}

void MechanismBody::Begin(VEQDynPhysical& moved, double h) {
    UnitMassBody::Begin(moved, h);
    push = MeasurePush(moved);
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

bool MechanismBody::IsPushedAsBefore(double h) const {
    constexpr double rounding = 1e-6;
    const double turn = h * startVelocity.angular.Norm() + rounding;
    const VEQDynWrench &former = body->formerPush, change = push - former,
                       whole = body->GetAppliedForce(false);  // those of springs leave some rounding in the push
    const double ofForce = turn * former.force.Norm() + rounding * whole.force.Norm(),
                 ofTorque = turn * former.torque.Norm() + rounding * whole.torque.Norm() + body->GetRadius() * ofForce;
    return change.force.Norm() <= ofForce && change.torque.Norm() <= ofTorque;
}

void MechanismBody::MeasureInertia() {
    UnitMassBody::MeasureInertia();
    if (isTaut) toPrincipalAxes = softening * toPrincipalAxes;
}

double MechanismBody::Multiply(const VEQDynTwist& a, const VEQDynTwist& b, const VEQTYV3x3Matrix& axes) const {
    if (!body->GetInertia()) return 0.0;
    return body->GetMass() * Dot(a.linear, b.linear) + Dot(a.angular, body->ComputeSpin(b.angular, axes));
}
