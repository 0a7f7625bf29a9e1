#include "Joint/Curves/VEQDynPointCurveJoint.h"

VEQDynPointCurveJoint::VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynCurveJoint(allocator, a, b, ePointCurve, 4) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

void VEQDynPointCurveJoint::AddRows(JointRows& rows) const {
    AddRowsAlongCurve(rows, motor_);
    const VEQTYV3Vector tangent = follower_.FindPlace(rows.GetPose().anchorA).derivative;
    if (tangent == VEQTYV3Vector()) return;
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(tangent, u, w);
    rows.HoldPoint(u);
    rows.HoldPoint(w);
}

VEQDynDofInfo VEQDynPointCurveJoint::GetOwnDofInfo(int i) const {
    return i > 0 ? DofAlongFrameA(i - 1, DOF_ROTATE) : VEQDynCurveJoint::GetOwnDofInfo(i);
}

void VEQDynPointCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynCurveJoint::ConvertUnits(units);
    units.Force(motor_.maximum);
}

VEQDynPointCurveJoint2D::VEQDynPointCurveJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynCurveJoint(allocator, a, b, ePointCurve2D, 2) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

VEQDynDofInfo VEQDynPointCurveJoint2D::GetOwnDofInfo(int i) const {
    return i > 0 ? DofAlongFrameA(2, DOF_ROTATE) : VEQDynCurveJoint::GetOwnDofInfo(i);
}
