#include "Joint/Curves/VEQDynSlideCurveOnCurveJoint.h"

void VEQDynSlideCurveOnCurveJoint::SetCurve(int i, VEQDynCurve* curve) {
    At(i).follower.SetCurve(curve, i == 0 ? GetBodyA() : GetBodyB());
    ReportNewGuide(*this);
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetCurveDirection(int i, const VEQTYV3Vector& direction) {
    At(i).direction = direction;
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetCurveOption(bool coupled) {
    isCoupled_ = coupled;
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetCurveValue(double ratio) {
    ratio_ = ratio;
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQDynJoint::SetAnchorPoint(point, relativeTo);
    TakeHold();
}

/// The curves touch near the anchor, and go the same way there.
void VEQDynSlideCurveOnCurveJoint::TakeHold() {
    const VEQTYV3Point anchor = GetAnchorPoint();
    VEQTYV3Vector tangents[2];
    for (const int i : {0, 1}) {
        At(i).follower.SetUpperSide(At(i).direction, anchor);
        const CurveFollower::Place place = At(i).follower.FindPlace(anchor);
        tangents[i] = place.derivative;
        SetDofValues(i, {place.parameter, 0.0, 0.0});
    }
    At(1).follower.SetForwards(Dot(tangents[0], tangents[1]) < 0.0 ? -1 : 1);
    SetFrameOrientation(At(0).follower.FindAxes(anchor));
    VEQDynDofValues first, second;
    GetDofValues(0, first);
    GetDofValues(1, second);
    offset_ = second.value - ratio_ * first.value;
}

/// Only the equations know where the curves touch.
void VEQDynSlideCurveOnCurveJoint::UpdateDofValues(bool /*withPositions*/) {}

bool VEQDynSlideCurveOnCurveJoint::GetRelation(DofRelation& relation) {
    if (isCoupled_) relation = {{this, this}, {0, 1}, ratio_, offset_};
    return isCoupled_;
}

VEQDynDofInfo VEQDynSlideCurveOnCurveJoint::GetOwnDofInfo(int i) const {
    VEQDynDofValues values;
    GetDofValues(i, values);
    const VEQTYVTransformation& body = (i == 0 ? GetBodyA() : GetBodyB()).GetTransformationRef();
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse();
    return {toA * (body * VEQTYV3Point(At(i).follower.ComputeDerivative(values.value, 0))),
            toA * (body * At(i).follower.ComputeDerivative(values.value, 1)), DOF_UNKNOW};
}

void VEQDynSlideCurveOnCurveJoint::GetRelativePosition(double (&position)[6]) const {
    const VEQDynDofInfo first = GetOwnDofInfo(0), second = GetOwnDofInfo(1);
    const VEQTYV3Vector offset = GetBodyA().GetTransformationRef() * VEQTYV3Vector(second.origin - first.origin);
    for (int i = 0; i < 3; ++i) {
        position[i] = offset[i];
        position[3 + i] = 0.0;
    }
}

void VEQDynSlideCurveOnCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    for (Curve& curve : curves_)
        curve.follower.ConvertUnits(units);
}
