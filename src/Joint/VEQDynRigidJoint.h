#pragma once

#include "Joint/VEQDynJoint.h"

/// Welds B to A as they stand when the joint is made, or switched on again.
class VEQDynRigidJoint final : public VEQDynJoint {
public:
    VEQDynRigidJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynRigidJoint"; }

    /// Gives both frames this orientation in the world. What the joint holds stays as it is.
    void SetRelativePlacement(const VEQTYV3x3Matrix& world) { SetFrameOrientation(world); }
    /// Which parts of the relative motion it locks in joint coordinates.
    void SetKeyframeFlags(bool translation, bool rotation) {
        locksTranslation_ = translation, locksRotation_ = rotation;
    }
    bool LocksTranslation() const { return locksTranslation_; }
    bool LocksRotation() const { return locksRotation_; }
    void HoldAnew() override;

private:
    ~VEQDynRigidJoint() override = default;
    void AddRows(JointRows& rows) const override;

    VEQTYV3x3Matrix rotation_;  // of B in the frame of A, as it has to stay
    bool locksTranslation_ = true;
    bool locksRotation_ = true;
};
