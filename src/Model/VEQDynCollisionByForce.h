#pragma once

#include "Model/VEQDynCollision.h"

/// Contact answered by a penalty force, which the equations of motion compute from the pair's model. It gives no rows;
/// it follows the bodies from one detection to the next.
class VEQDynCollisionByForce final : public VEQDynCollision {
public:
    VEQDynCollisionByForce(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                           const VEQDynContactData& contact)
        : VEQDynCollision(allocator, a, b, contact, true) {
        SetReactionForceComputed(true);
    }

    TYVDynCollisionModelType GetCollisionModelType() const override { return CollisionModelImpact; }
    void UpdateContact() override {}
    void ComputeContactForce() override { FollowBodies(); }

private:
    ~VEQDynCollisionByForce() override = default;
};
