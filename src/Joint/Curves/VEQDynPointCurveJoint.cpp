/*
 * Ties the anchor to the curve by two rows across its tangent, so that it can only slide along;
 * the planar joint adds no ties of its own.
 */
#include "Joint/Curves/VEQDynPointCurveJoint.h"

using enum JointStep;

VEQDynPointCurveJoint::VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynCurveJoint(allocator, a, b, ePointCurve, {eOffCurve, eTurnX, eTurnY, eTurnZ}) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

void VEQDynPointCurveJoint::AddTies(JointRows& rows) const {
    const CurveFollower::Place place = follower_.FindPlace(rows.GetPose().anchorA);
    // Without a tangent there is nothing to build the two cross directions from, so the point is
    // not held.
    if (place.derivative == VEQTYV3Vector()) return;
    rows.HoldAt(place.point);
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(place.derivative, u, w);
    rows.HoldPoint(u);
    rows.HoldPoint(w);
}

void VEQDynPointCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynCurveJoint::ConvertUnits(units);
    // Only the motor's maximum is converted here; its target is a rate of the curve's parameter.
    units.Force(motor_.maximum);
}

VEQDynPointCurveJoint2D::VEQDynPointCurveJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynCurveJoint(allocator, a, b, ePointCurve2D, {eOffCurve, eTurnZ}) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}
