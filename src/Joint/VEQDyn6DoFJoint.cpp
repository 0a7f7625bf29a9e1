#include "Joint/VEQDyn6DoFJoint.h"

#include <cmath>

namespace {

JointFreedom MakeFreedom() {
    JointFreedom freedom = JointFreedom::Whole();
    freedom.gimbalOrder = {0, 1, 2};
    return freedom;
}

}  // namespace

VEQDyn6DoFJoint::VEQDyn6DoFJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, e6DoF, MakeFreedom()) {
    MakeLaws();
    if (!IsComplete()) return;
    SetAnchorPoint({});
    SetFrameOrientation(VEQTYV3x3Matrix());
}

int VEQDyn6DoFJoint::SetConstrained(int i, bool constrained) {
    if (!IsDof(i)) return -1;
    LockDof(i, constrained);
    return 0;
}

int VEQDyn6DoFJoint::SetOrientation(VEQTYV3Vector x, VEQTYV3Vector y, const VEQDynPositionable* relativeTo) {
    constexpr double square = 1e-6;
    if (x.Normalize() == 0.0 || y.Normalize() == 0.0 || !(std::abs(Dot(x, y)) <= square)) return -1;
    const VEQTYV3x3Matrix axes = VEQTYV3x3Matrix::FromColumns(x, y, Cross(x, y));
    SetFrameOrientation(relativeTo ? relativeTo->GetTransformation().GetMatrix() * axes : axes);
    return 0;
}

int VEQDyn6DoFJoint::SetMainAxis(const VEQTYV3Vector& x, const VEQDynPositionable* relativeTo) {
    if (x == VEQTYV3Vector()) return -1;
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(x, u, w);
    return SetOrientation(x, u, relativeTo);
}

int VEQDyn6DoFJoint::ComputeDofValue(int i, double& value) const {
    if (!IsDof(i)) return -1;
    value = MeasureOwnValue(JointPose(*this), i);
    return 0;
}

double VEQDyn6DoFJoint::ComputeFriction(const JointPose& pose, int i) const {
    const FrictionLaw& law = GetLaw(i).friction;
    const double coefficient =
        ComputeSpeedDependentFriction(GetBodyA(), GetBodyB(), law, pose.anchorA, i < 3 ? eSliding : eTurning);
    const VEQTYV3Vector axis = GetOwnDofAxis(pose, i);
    if (i >= 3) return ComputeTangentialMomentBound(GetBodyA(), GetBodyB(), coefficient, axis, pose.anchorA);
    const VEQTYV3x3Matrix rows =
        VEQTYV3x3Matrix::FromColumns(axis, pose.GetAxisA((i + 1) % 3), pose.GetAxisA((i + 2) % 3)).Transpose();
    return ComputeTangentialForceBound(GetBodyA(), GetBodyB(), coefficient, rows);
}
