#include "Joint/Couplings/VEQDynConeJoint.h"

#include <algorithm>
#include <cmath>

#include "Joint/Couplings/SwingTwist.h"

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
    angles_[0] = first;
    angles_[1] = second;
    WakeBodies();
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

void VEQDynConeJoint::AddRows(JointRows& rows) {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint();
    const bool isAtEdge = HoldSwing(rows);
    if (rows.IsForPositions()) return;
    const SwingTwist bend(pose);
    rows.Limit(DOF_ROTATE, bend.twisting, bend.twist, twistLimits_);
    rows.Drive(DOF_ROTATE, pose.GetAxisA(1), motors_[0], 0.0);
    rows.Drive(DOF_ROTATE, pose.GetAxisA(2), motors_[1], 0.0);
    rows.Drive(DOF_ROTATE, pose.GetAxisB(0), motors_[2], 0.0);
    if (HasFriction(friction_[0]) || HasFriction(friction_[1])) AddFriction(rows, isAtEdge);
}

/// True at the edge of the cone. With the swing s = (s₁, s₂) and f(s) = |(s₁/θ₁, s₂/θ₂)|, B has to stay where f ≤ 1;
/// the row holds it behind the edge's tangent in the direction in which it is going to be swung.
bool VEQDynConeJoint::HoldSwing(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    if (IsLocked(0) && IsLocked(1)) {
        rows.HoldMainAxis();
        return true;
    }
    // A swing about y alone leaves x in the plane across y, and the same with z.
    if (IsLocked(0)) rows.HoldSquare(pose.GetAxisA(2), pose.GetAxisB(0));
    if (IsLocked(1)) rows.HoldSquare(pose.GetAxisA(1), pose.GetAxisB(0));
    if (rows.IsForPositions()) return false;

    const SwingTwist bend(pose);
    const VEQTYV3Vector spin = pose.velocityB.angular - pose.velocityA.angular;
    const double step = rows.IsForFollowing() ? 0.0 : rows.GetStep();
    double swing[2], slope[2], length = 0.0;
    for (const int i : {0, 1}) {
        const VEQTYV3Vector axis = pose.GetAxisA(1 + i);
        swing[i] = bend.angle * Dot(bend.axis, axis);
        const double next = swing[i] + step * Dot(spin, axis);
        slope[i] = IsLocked(i) ? 0.0 : next / (angles_[i] * angles_[i]);
        if (!IsLocked(i)) length += next * next / (angles_[i] * angles_[i]);
    }
    if (!(length > 0.0)) return false;
    const VEQTYV3Vector gradient =
        1.0 / std::sqrt(length) * (slope[0] * pose.GetAxisA(1) + slope[1] * pose.GetAxisA(2));
    // How f changes as B turns: the swing's length follows the turn about its axis k; its direction, which is wound
    // around the cone, a turn about k × b.
    const VEQTYV3Vector around = Cross(pose.GetAxisA(0), bend.axis);
    const double winding = bend.angle > 1e-6 ? bend.angle / std::max(std::sin(bend.angle), 1e-6) : 1.0;
    VEQTYV3Vector outwards =
        Dot(gradient, bend.axis) * bend.axis - winding * Dot(gradient, around) * Cross(bend.axis, pose.GetAxisB(0));
    const double steepness = outwards.Normalize();
    const double value = (Dot(gradient, swing[0] * pose.GetAxisA(1) + swing[1] * pose.GetAxisA(2)) - 1.0) / steepness;
    VEQDynDofLimits edge;
    edge.upper.Set(0.0, 0.0);
    rows.Limit(DOF_ROTATE, outwards, value, edge);
    return value > -leastAngle;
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
