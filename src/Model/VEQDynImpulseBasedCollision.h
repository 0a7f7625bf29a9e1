#pragma once

#include "Model/VEQDynCollision.h"

/// Contact answered by an impulse, for the articulated-tree motion solver. It gives no rows.
class VEQDynImpulseBasedCollision final : public VEQDynCollision {
public:
    VEQDynImpulseBasedCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                                const VEQDynContactData& contact)
        : VEQDynCollision(allocator, a, b, contact, true) {
        ComputeContactFrame();
    }

    TYVDynCollisionModelType GetCollisionModelType() const override { return CollisionModelRestitution; }
    void UpdateContact() override { ComputeContactFrame(); }

private:
    ~VEQDynImpulseBasedCollision() override = default;
};
