#include "Joint/Curves/VEQDynSlideCurveJoint.h"

#include "Joint/JointKind.h"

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

std::optional<JointKind> VEQDynSlideJoint::Describe() const {
    if (!follower_.IsUsable()) return std::nullopt;
    JointKind kind(GetFreedom());
    kind.curves = {{follower_, GetFrameBPlacement()}};
    return kind;
}

void VEQDynSlideJoint::TakeHold() {
    follower_.SetUpperSide(direction_, GetAnchorPoint());
    SetFrameOrientation(follower_.FindAxes(GetAnchorPoint()));
    UpdateDofValues(true);
}
