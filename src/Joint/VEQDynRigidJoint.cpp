/*
 * Keeps B's rotation relative to A as measured when the joint is made or held anew, and derives
 * from it the frame orientations that the joint holds. Usually frame B is turned to match A.
 */
#include "Joint/VEQDynRigidJoint.h"

#include "Model/Flexible/VEQDynFlexibleDescriptor.h"

VEQDynRigidJoint::VEQDynRigidJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eRigid, JointFreedom::None()), rotation_(MeasureRotation()) {
    if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
}

VEQTYV3x3Matrix VEQDynRigidJoint::MeasureRotation() const {
    // A's transpose times B, so that A's matrix times rotation_ gives B's.
    return GetBodyA().GetTransformationRef().GetMatrix().MultTranspose(GetBodyB().GetTransformationRef().GetMatrix());
}

void VEQDynRigidJoint::HoldAnew() {
    VEQDynJoint::HoldAnew();
    rotation_ = MeasureRotation();
}

void VEQDynRigidJoint::VisitReferences(const ReferenceVisitor& visit) {
    for (int i = 0; i < 9; ++i)
        visit(rotation_(i / 3, i % 3));
}

const VEQDynFlexibleNode* VEQDynRigidJoint::FindNode(bool ofA) const {
    const VEQDynPhysical& body = ofA ? GetBodyA() : GetBodyB();
    if (!isHeldByTree || !body.GetFlexibleDescriptor()) return nullptr;
    return dynamic_cast<const VEQDynFlexibleNode*>(ofA ? GetFrameA() : GetFrameB());
}

// A node of a flexible body turns with it as it bends, so that the other frame is the one to be turned.

VEQTYVTransformation VEQDynRigidJoint::GetHeldFrameA() const {
    const VEQTYVTransformation frame = GetFrameAPlacement();
    const VEQDynFlexibleNode* node = FindNode(false);
    // Only a node on B alone makes A the frame to turn; with nodes on both sides, both frames stay
    // as placed.
    if (!node || FindNode(true)) return frame;
    return {frame.GetVector(), rotation_ * node->GetRestPlacement().GetMatrix()};
}

VEQTYVTransformation VEQDynRigidJoint::GetHeldFrameB() const {
    const VEQTYVTransformation frame = GetFrameBPlacement();
    if (FindNode(false)) return frame;
    const VEQDynFlexibleNode* node = FindNode(true);
    const VEQTYVTransformation ofA = node ? node->GetRestPlacement() : GetFrameAPlacement();
    // With B a quarter turn about z from A and frame A unturned, frame B gets the opposite quarter
    // turn, so both agree in the world. A node counts with its rest placement, which bending
    // leaves out.
    return {frame.GetVector(), rotation_.MultTranspose(ofA.GetMatrix())};
}
