#include "Joint/VEQDynRigidJoint.h"

VEQDynRigidJoint::VEQDynRigidJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eRigid, JointFreedom::None()), rotation_(MeasureRotation()) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

VEQTYV3x3Matrix VEQDynRigidJoint::MeasureRotation() const {
    return GetBodyA().GetTransformationRef().GetMatrix().MultTranspose(GetBodyB().GetTransformationRef().GetMatrix());
}

void VEQDynRigidJoint::HoldAnew() {
    VEQDynJoint::HoldAnew();
    rotation_ = MeasureRotation();
}

void VEQDynRigidJoint::Resume() {
    constexpr double error = 1e-6;  // more than a step leaves
    const VEQTYV3x3Matrix rotation = MeasureRotation();
    if (JointRows::ComputeTurn(rotation_, rotation).Norm() > error) rotation_ = rotation;
}

/// The nodes of a flexible body turn with it as it bends: there the frames have to stand alike by themselves.
VEQTYVTransformation VEQDynRigidJoint::GetHeldFrameB() const {
    const VEQTYVTransformation frame = GetFrameBPlacement();
    const bool bends = GetBodyA().GetFlexibleDescriptor() || GetBodyB().GetFlexibleDescriptor();
    if (isHeldByTree && bends) return frame;
    return {frame.GetVector(), rotation_.MultTranspose(GetFrameAPlacement().GetMatrix())};
}
