/*
 * Keeps track of where an anchor point of body A stands on a curve of body B, and lets end stops
 * and a motor act along it. The follower finds the place for the anchor; the length of the
 * derivative there turns parameter rates into speeds and back. Directions handed to the solver are
 * those of B relative to A, so they run against the tangent.
 */
#include "Joint/Curves/VEQDynCurveJoint.h"

#include <algorithm>
#include <cmath>

#include "Joint/JointKind.h"

void VEQDynCurveJoint::SetCurve(VEQDynCurve* curve) {
    follower_.SetCurve(curve, GetBodyB());
    ReportNewGuide(*this);
}

bool VEQDynCurveJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed) {
    return SetFrictionLaw(*this, friction_, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

std::optional<JointKind> VEQDynCurveJoint::Describe() const {
    JointKind kind(GetFreedom());
    kind.HoldOnGuide(follower_);
    return kind;
}

void VEQDynCurveJoint::AddActions(JointRows& rows) const {
    // The empty motor leaves only the end stops to act.
    if (isHeldByTree) ActAlongCurve(rows, {});
}

void VEQDynCurveJoint::Remember(const JointPose& pose, double /*h*/) {
    const CurveFollower::Place place = follower_.FindPlace(pose.anchorA);
    curvePoint_ = place.point;
    tangent_ = place.derivative;
    tangent_.Normalize();
}

void VEQDynCurveJoint::ActAlongCurve(JointRows& rows, const VEQDynDofMotor& motor) const {
    const CurveFollower::Place place = follower_.FindPlace(rows.GetPose().anchorA);
    VEQTYV3Vector tangent = place.derivative;
    const double speed = tangent.Normalize();  // of the point, for a parameter that runs with 1 a second
    // Where the derivative vanishes there is no direction to act along, so neither stops nor motor
    // are added.
    if (speed == 0.0) return;
    rows.HoldAt(place.point);
    // Motion of A along the curve: that of B relative to A, backwards.
    VEQDynDofLaw law{{}, motor, {}};
    // From a parameter rate to a speed: with a derivative of length 5, a target of 2 becomes 10.
    law.motor.target *= speed;
    for (const int side : {-1, 1}) {
        const double room = follower_.GetRoom(side);
        // Limits count from the present place as 0: room of 0.3 behind and 0.7 ahead gives -0.3
        // and 0.7. An endless side gets no stop.
        if (room < HUGE_VAL) (side > 0 ? law.limits.upper : law.limits.lower).Set(side * room, 0.0);
    }
    rows.AddLaw(DOF_TRANSLATE, -tangent, 0.0, law, 0.0);
}

VEQDynDofInfo VEQDynCurveJoint::GetOwnDofInfo(int i) const {
    if (i > 0) return VEQDynJoint::GetOwnDofInfo(i);
    const CurveFollower::Place place = follower_.FindPlace(GetAnchorPoint());
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse();
    return {toA * place.point, toA * place.derivative, DOF_UNKNOW};
}

VEQDynDofPath VEQDynCurveJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    if (i > 0) return VEQDynJoint::GetOwnDofPath(pose, i);
    const CurveFollower::Place place = follower_.FindPlace(pose.anchorA);
    VEQTYV3Vector tangent = place.derivative;
    const double unit = tangent.Normalize();
    return {place.point, -tangent, unit};
}

VEQDynDofValues VEQDynCurveJoint::MeasureOwnDof(const JointPose& pose, int i) const {
    if (i > 0) return VEQDynJoint::MeasureOwnDof(pose, i);
    // Without a curve the stored values stand.
    if (!GetCurve()) return GetOwnDofValues(0);
    const CurveFollower::Place place = follower_.FindPlace(pose.anchorA);
    const VEQTYV3Vector velocity = GetBodyA().GetPointVelocity(pose.anchorA) - GetBodyB().GetPointVelocity(place.point);
    VEQDynDofValues values = GetOwnDofValues(0);
    // The reverse of the motor's scaling: a velocity of 10 along a derivative of length 5 gives 10
    // * 5 / 25 = 2. The floor makes the rate 0, not 0 / 0, where the derivative vanishes.
    values.rate = Dot(velocity, place.derivative) / std::max(place.derivative.SquareNorm(), 1e-300);
    values.value = place.parameter;
    return values;
}

void VEQDynCurveJoint::GetRelativePosition(double (&position)[6]) const {
    const VEQTYV3Point anchor = GetAnchorPoint();
    const VEQTYV3Vector offset = follower_.FindPlace(anchor).point - anchor;
    for (int i = 0; i < 3; ++i) {
        position[i] = offset[i];
        position[3 + i] = 0.0;
    }
}

void VEQDynCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    follower_.ConvertUnits(units);
}
