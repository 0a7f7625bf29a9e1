/*
 * Each setter here stores its value and then runs TakeHold, which gives the follower its upper
 * side from the direction and the anchor, turns the joint frame to the axes found there and renews
 * the degree-of-freedom values.
 */
#include "Joint/Curves/VEQDynSlideCurveJoint.h"

#include <utility>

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

/// The side stays up that has been so far.
void VEQDynSlideJoint::HoldAnew() {
    // The base class runs with the side in use, turned from B's frame into the world; the host's
    // vector returns afterwards for GetCurveDirection.
    const VEQTYV3Vector given = std::exchange(direction_, GetBodyB().GetTransformationRef() * follower_.GetUpperSide());
    VEQDynCurveJoint::HoldAnew();
    direction_ = given;
}

void VEQDynSlideJoint::TakeHold() {
    follower_.SetUpperSide(direction_, GetAnchorPoint());
    SetFrameOrientation(follower_.FindAxes(GetAnchorPoint()));
    UpdateDofValues(true);
}
