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

void VEQDynRigidJoint::AddTies(JointRows& rows) const {
    rows.HoldPoint();
    rows.HoldTurn(JointRows::ComputeTurn(GetBodyA().GetTransformationRef().GetMatrix() * rotation_,
                                         GetBodyB().GetTransformationRef().GetMatrix()));
}
