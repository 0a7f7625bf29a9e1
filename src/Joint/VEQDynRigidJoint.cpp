#include "Joint/VEQDynRigidJoint.h"

VEQDynRigidJoint::VEQDynRigidJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eRigid, JointFreedom::None()),
      rotation_(a.GetTransformationRef().GetMatrix().MultTranspose(b.GetTransformationRef().GetMatrix())) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

void VEQDynRigidJoint::HoldAnew() {
    VEQDynJoint::HoldAnew();
    rotation_ =
        GetBodyA().GetTransformationRef().GetMatrix().MultTranspose(GetBodyB().GetTransformationRef().GetMatrix());
}

/// The nodes of a flexible body turn with it as it bends: there the frames have to stand alike by themselves.
VEQTYVTransformation VEQDynRigidJoint::GetHeldFrameB() const {
    const VEQTYVTransformation frame = GetFrameBPlacement();
    const bool bends = GetBodyA().GetFlexibleDescriptor() || GetBodyB().GetFlexibleDescriptor();
    if (isHeldByTree && bends) return frame;
    return {frame.GetVector(), rotation_.MultTranspose(GetFrameAPlacement().GetMatrix())};
}
