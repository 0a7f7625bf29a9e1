#include "Joint/Curves/VEQDynSlideCurveJoint.h"

void VEQDynSlideJoint::SetCurve(VEQDynCurve* curve) {
    VEQDynCurveJoint::SetCurve(curve);
    TakeHold();
}

void VEQDynSlideJoint::SetCurveDirection(const VEQTYV3Vector& direction) {
    direction_ = direction;
    TakeHold();
}

void VEQDynSlideJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQDynCurveJoint::SetAnchorPoint(point, relativeTo);
    TakeHold();
}

void VEQDynSlideJoint::TakeHold() {
    follower_.SetUpperSide(direction_, GetAnchorPoint());
    SetFrameOrientation(follower_.FindAxes(GetAnchorPoint()));
    UpdateDofValues(true);
}
