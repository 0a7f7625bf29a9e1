#pragma once

#include <vector>

#include "Frame/VEQDynRef.h"
#include "Model/VEQDynCollision.h"

/// Contacts of recent passes between one body and one other object.
class VEQDynCollisionMapItem {
public:
    explicit VEQDynCollisionMapItem(VEQDynCollidable& other) : other_(&other) {}

    VEQDynCollidable* GetOther() const { return other_; }
    const std::vector<VEQDynRef<VEQDynCollision>>& GetCollisions() const { return collisions_; }
    /// Whether the contacts are of the latest pass.
    bool IsFresh() const { return age_ == 0; }

    /// The first contact of a pass replaces those of former passes.
    void AddCollision(VEQDynCollision& collision) {
        if (age_ < 0) collisions_.clear();
        age_ = 0;
        collisions_.emplace_back(&collision);
    }
    /// Lets one pass go by.
    void Age() { --age_; }
    int GetAge() const { return age_; }

private:
    VEQDynCollidable* other_;  // not owned; it takes its entries away when it goes
    int age_ = 0;              // 0, then −1, −2 ... with every pass without a contact
    std::vector<VEQDynRef<VEQDynCollision>> collisions_;
};
