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
    if (!GetCurve()) return;
    const VEQTYV3Point anchor = rows.GetPose().anchorA;
    follower_.Follow(anchor);
    const CurveFollower::Place place = follower_.GetPlace();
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
    if (const int end = follower_.GetEnd()) {
        const double beyond = Dot(anchor - curvePoint_, tangent_);
        if (end * beyond >= 0.0) {
            VEQDynConstraintRow& row = rows.Add(DOF_TRANSLATE, -tangent_);
            (end > 0 ? row.upperForce : row.lowerForce) = 0.0;  // pushes inwards only
            row.error = beyond;
            return;
        }
    }
    VEQDynDofMotor motor = motor_;
    motor.target *= speed;
    rows.Drive(DOF_TRANSLATE, -tangent_, motor, 0.0);
}

VEQDynDofInfo VEQDynPointCurveJoint::GetOwnDofInfo(int i) const {
    if (i > 0) return DofAlongFrameA(i - 1, DOF_ROTATE);
    const CurveFollower::Place place = follower_.GetPlace();
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse();
    return {toA * place.point, toA * place.derivative, DOF_UNKNOW};
}

void VEQDynPointCurveJoint::UpdateDofValues(bool withPositions) {
    VEQDynJoint::UpdateDofValues(withPositions);
    if (IsDecomposed() || !GetCurve()) return;
    const JointPose pose(*this);
    follower_.Follow(pose.anchorA);
    const CurveFollower::Place place = follower_.GetPlace();
    const VEQTYV3Vector velocity = GetBodyA().GetPointVelocity(pose.anchorA) - GetBodyB().GetPointVelocity(place.point);
    VEQDynDofValues values;
    GetDofValues(0, values);
    values.rate = Dot(velocity, place.derivative) / std::max(place.derivative.SquareNorm(), 1e-300);
    if (withPositions) values.value = follower_.GetParameter();
    SetDofValues(0, values);
}

void VEQDynPointCurveJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    if (!GetCurve()) return;
    CurveFollower follower = follower_;
    const VEQTYV3Point anchor = GetAnchorPoint();
    follower.Follow(anchor);
    const VEQTYV3Vector offset = follower.GetPlace().point - anchor;
    for (int i = 0; i < 3; ++i)
        position[i] = offset[i];
}

void VEQDynPointCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Force(motor_.maximum);
}
