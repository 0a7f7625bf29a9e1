#pragma once

#include "Joint/VEQDynJoint.h"

class VEQDynFlexibleNode;

/// Welds B to A as they stand when the joint is made, or switched on again.
class VEQDynRigidJoint final : public VEQDynJoint {
public:
    VEQDynRigidJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynRigidJoint"; }

    /// Gives both frames this orientation in the world. What the joint holds stays as it is.
    void SetRelativePlacement(const VEQTYV3x3Matrix& world) { SetFrameOrientation(world); }
    /// Turned so that both frames stand alike while the joint holds, however the host has turned them.
    VEQTYVTransformation GetHeldFrameA() const override;
    VEQTYVTransformation GetHeldFrameB() const override;
    void HoldAnew() override;
    void VisitReferences(const ReferenceVisitor& visit) override;

private:
    ~VEQDynRigidJoint() override = default;
    VEQTYV3x3Matrix MeasureRotation() const;
    /// Null where the equations hold no node of a flexible body.
    const VEQDynFlexibleNode* FindNode(bool ofA) const;

    VEQTYV3x3Matrix rotation_;  // of B in the frame of A, as it has to stay
};
