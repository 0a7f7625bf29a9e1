#include "Joint/Couplings/VEQDynConeJoint.h"

#include <algorithm>
#include <cmath>

#include "Joint/Couplings/SwingTwist.h"
#include "Model/Simulation.h"

void VEQDynConeJoint::SetConeAxis(const VEQTYV3Vector& first, const VEQTYV3Vector& second,
                                  const VEQDynPositionable* relativeTo) {
    VEQTYV3Vector axis = Cross(first, second), u = first;
    if (!(axis.Normalize() > 0.0) || !(u.Normalize() > 0.0)) return;
    const VEQTYV3x3Matrix cone = VEQTYV3x3Matrix::FromColumns(axis, u, Cross(axis, u));
    SetFrameOrientation(relativeTo ? relativeTo->GetTransformation().GetMatrix() * cone : cone);
}

void VEQDynConeJoint::GetConeAxis(VEQTYV3Vector& first, VEQTYV3Vector& second, VEQTYV3Vector& axis) const {
    const VEQTYV3x3Matrix cone = GetBodyA().GetTransformationRef().GetMatrix() * GetFrameAPlacement().GetMatrix();
    axis = cone.GetColumn(0);
    first = cone.GetColumn(1);
    second = cone.GetColumn(2);
}

void VEQDynConeJoint::SetConeAngles(double first, double second) {
    Change(*this, angles_[0], first);
    Change(*this, angles_[1], second);
    for (const int i : {0, 1})
        LockDof(i, angles_[i] < leastAngle);
}

void VEQDynConeJoint::GetConeAngles(double& first, double& second) const {
    first = angles_[0];
    second = angles_[1];
}

void VEQDynConeJoint::ComputeSwingTwistAngles(double& first, double& second, double& twist) const {
    const JointPose pose(*this);
    const SwingTwist bend(pose);
    first = bend.angle * Dot(bend.axis, pose.GetAxisA(1));
    second = bend.angle * Dot(bend.axis, pose.GetAxisA(2));
    twist = bend.twist;
}

bool VEQDynConeJoint::IsDriving() const {
    return std::any_of(std::begin(motors_), std::end(motors_), [](const auto& motor) { return motor.IsDriving(); });
}

void VEQDynConeJoint::AddActions(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    const bool isAtEdge = StopSwing(rows);
    const SwingTwist bend(pose);
    rows.Limit(DOF_ROTATE, bend.twisting, bend.twist, twistLimits_);
    rows.Drive(DOF_ROTATE, pose.GetAxisA(1), motors_[0], 0.0);
    rows.Drive(DOF_ROTATE, pose.GetAxisA(2), motors_[1], 0.0);
    rows.Drive(DOF_ROTATE, pose.GetAxisB(0), motors_[2], 0.0);
    if (HasFriction(friction_[0]) || HasFriction(friction_[1])) AddFriction(rows, isAtEdge);
}

/// With the swing s = (s₁, s₂), f(s) = |(s₁/θ₁, s₂/θ₂)| is 1 at the edge. Its slope is the one by which it grows as B
/// turns: the swing's length follows the turn about its axis k; its direction, which is wound around the cone, a turn
/// about k × b.
VEQDynConeJoint::Height VEQDynConeJoint::MeasureHeight(const JointPose& pose, const VEQTYV3Vector& axisOfB) const {
    VEQTYV3Vector axis = Cross(pose.GetAxisA(0), axisOfB);
    const double sine = axis.Normalize(), angle = std::atan2(sine, Dot(pose.GetAxisA(0), axisOfB));
    VEQTYV3Vector gradient;
    double square = 0.0;
    for (const int i : {0, 1}) {
        if (IsLocked(i)) continue;
        const double swing = angle * Dot(axis, pose.GetAxisA(1 + i)) / angles_[i];
        square += swing * swing;
        gradient += swing / angles_[i] * pose.GetAxisA(1 + i);
    }
    const double value = std::sqrt(square);
    if (!(value > 0.0)) return {};
    const double winding = angle / std::max(sine, 1e-6);
    const VEQTYV3Vector around = Cross(pose.GetAxisA(0), axis);
    return {value, 1.0 / value * (Dot(gradient, axis) * axis - winding * Dot(gradient, around) * Cross(axis, axisOfB))};
}

/// How much faster the height would grow after a time of one by the loads on the body, if nothing else held it.
double VEQDynConeJoint::MeasurePress(const JointPose& pose, const VEQTYV3Vector& slope) const {
    const bool isB = GetBodyB().IsActive();
    const VEQDynPhysical& body = isB ? GetBodyB() : GetBodyA();
    if (!body.GetInertia()) return 0.0;
    const VEQTYV3Vector arm = (isB ? pose.centerB : pose.centerA) - pose.anchorA, across = Cross(slope, arm);
    const VEQDynWrench load = body.GetAppliedForce(true);
    const double torque = Dot(slope, load.torque + Cross(arm, load.force)),
                 inertia = Dot(slope, body.GetState().worldInverseInertia.Inverse() * slope) +
                           body.GetInertia()->GetMass() * across.SquareNorm();
    return (isB ? 1.0 : -1.0) * slope.SquareNorm() * torque / inertia;
}

/// True at the edge of the cone. The row pushes B back from where it meets the edge, just so much that it is there at
/// the end of the step. So it glides along the edge without losing speed.
bool VEQDynConeJoint::StopSwing(JointRows& rows) const {
    if (IsLocked(0) && IsLocked(1)) return true;
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector spin = pose.velocityB.angular - pose.velocityA.angular;
    const auto measureAfter = [&](double time) {
        const VEQTYV3Vector axis = pose.GetAxisB(0);
        VEQTYV3Vector around = spin;
        const double turn = time * around.Normalize();
        return MeasureHeight(pose, std::cos(turn) * axis + std::sin(turn) * Cross(around, axis) +
                                       (1.0 - std::cos(turn)) * Dot(around, axis) * around);
    };
    const double step = rows.GetStep();
    const Height now = MeasureHeight(pose, pose.GetAxisB(0)), end = step > 0.0 ? measureAfter(step) : now;
    Height edge = end;
    if (end.value > 1.0) {
        const double arrival = step * std::clamp((1.0 - now.value) / (end.value - now.value), 0.0, 1.0);
        edge = measureAfter(arrival);
        // In joint coordinates what holds against loads acts throughout the step, and must not drive B on.
        const Simulation* solver = GetSolver();
        const double press = solver && solver->IsInJointCoordinates() ? MeasurePress(pose, edge.slope) : 0.0;
        const double turning = (end.value - 1.0) / step;
        if (press > 0.0) edge = measureAfter(std::lerp(arrival, step, 0.5 * step * press / (step * press + turning)));
    }
    VEQTYV3Vector outwards = edge.slope;
    const double steepness = outwards.Normalize();
    if (!(steepness > 0.0)) return false;
    const double room = (1.0 - now.value) / steepness;
    const double excess = std::min((end.value - std::max(now.value, 1.0)) / steepness, step * spin.Norm());
    rows.HoldBehind(outwards, room, Dot(spin, outwards) - (step > 0.0 ? excess / step : 0.0));
    return room < leastAngle;
}

void VEQDynConeJoint::AddFriction(JointRows& rows, bool isAtEdge) const {
    const JointPose& pose = rows.GetPose();
    const auto getTorque = [&](const FrictionLaw& law) {
        return ComputeSpeedDependentFriction(GetBodyA(), GetBodyB(), law, pose.anchorA, eTurning);
    };
    const SwingTwist bend(pose);
    const double torque = getTorque(friction_[0]);
    rows.Drive(DOF_ROTATE, bend.axis, {}, torque);
    rows.Drive(DOF_ROTATE, Cross(bend.axis, pose.GetAxisB(0)), {},
               isAtEdge && HasFriction(friction_[1]) ? getTorque(friction_[1]) : torque);
    rows.Drive(DOF_ROTATE, pose.GetAxisB(0), {}, torque);
}

void VEQDynConeJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    for (VEQDynDofMotor& motor : motors_)
        motor.ConvertUnits(units, DOF_ROTATE);
    for (FrictionLaw& law : friction_) {
        units.Torque(law.staticCoefficient);
        units.Torque(law.dynamicCoefficient);
    }
}
