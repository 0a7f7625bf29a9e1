#pragma once

#include "Model/Contacts/VEQDynCollision.h"

/// Contact answered by a penalty force, which the equations of motion compute from the pair's model. It gives no rows;
/// it follows the bodies from one detection to the next.
class VEQDynCollisionByForce : public VEQDynCollision {
public:
    VEQDynCollisionByForce(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                           const VEQDynContactData& contact, const VEQDynContactLaw& law);

    TYVDynCollisionModelType GetCollisionModelType() const override { return CollisionModelImpact; }
    void UpdateContact() override {}
    /// Bodies that have parted have depth 0.
    void ComputeContactForce() override;

protected:
    ~VEQDynCollisionByForce() override = default;

private:
    VEQTYV3Point pointOnA_;  // frame of A
    VEQTYV3Point pointOnB_;  // frame of B
    VEQTYV3Vector normal_;   // frame of A
};
