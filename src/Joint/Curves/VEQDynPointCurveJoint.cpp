#include "Joint/Curves/VEQDynPointCurveJoint.h"

#include <algorithm>
#include <cmath>

VEQDynPointCurveJoint::VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, ePointCurve, 4) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

void VEQDynPointCurveJoint::SetCurve(VEQDynCurve* curve) {
    follower_.SetCurve(curve, GetBodyB());
    WakeBodies();
}

void VEQDynPointCurveJoint::SetMotor(double target, double maximumForce) {
    motor_.Set(target, maximumForce);
    WakeBodies();
}

void VEQDynPointCurveJoint::SetMotorActive(bool active) {
    motor_.isOn = active;
    WakeBodies();
}

bool VEQDynPointCurveJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                  double highSpeed) {
    return SetFrictionLaw(friction_, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

void VEQDynPointCurveJoint::AddRows(JointRows& rows) {
    const CurveFollower::Place place = follower_.FindPlace(rows.GetPose().anchorA);
    curvePoint_ = place.point;
    tangent_ = place.derivative;
    const double speed = tangent_.Normalize();  // of the point, for a parameter that runs with 1 a second
    if (speed == 0.0) return;
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(tangent_, u, w);
    rows.HoldAt(curvePoint_);
    rows.HoldPoint(u);
    rows.HoldPoint(w);
    // Motion of A along the curve: that of B relative to A, backwards.
    VEQDynDofLaw law{{}, motor_, {}};
    law.motor.target *= speed;
    for (const int side : {-1, 1}) {
        const double room = follower_.GetRoom(side);
        if (room < HUGE_VAL) (side > 0 ? law.limits.upper : law.limits.lower).Set(side * room, 0.0);
    }
    rows.AddLaw(DOF_TRANSLATE, -tangent_, 0.0, law, 0.0);
}

VEQDynDofInfo VEQDynPointCurveJoint::GetOwnDofInfo(int i) const {
    if (i > 0) return DofAlongFrameA(i - 1, DOF_ROTATE);
    const CurveFollower::Place place = follower_.FindPlace(GetAnchorPoint());
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse();
    return {toA * place.point, toA * place.derivative, DOF_UNKNOW};
}

void VEQDynPointCurveJoint::UpdateDofValues(bool withPositions) {
    VEQDynJoint::UpdateDofValues(withPositions);
    if (!GetCurve()) return;
    const JointPose pose(*this);
    const CurveFollower::Place place = follower_.FindPlace(pose.anchorA);
    const VEQTYV3Vector velocity = GetBodyA().GetPointVelocity(pose.anchorA) - GetBodyB().GetPointVelocity(place.point);
    VEQDynDofValues values;
    GetDofValues(0, values);
    values.rate = Dot(velocity, place.derivative) / std::max(place.derivative.SquareNorm(), 1e-300);
    if (withPositions) values.value = place.parameter;
    SetDofValues(0, values);
}

void VEQDynPointCurveJoint::GetRelativePosition(double (&position)[6]) const {
    const VEQTYV3Point anchor = GetAnchorPoint();
    const VEQTYV3Vector offset = follower_.FindPlace(anchor).point - anchor;
    for (int i = 0; i < 3; ++i) {
        position[i] = offset[i];
        position[3 + i] = 0.0;
    }
}

void VEQDynPointCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Force(motor_.maximum);
    follower_.ConvertUnits(units);
}
