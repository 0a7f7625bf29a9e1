#pragma once

#include <iterator>
#include <span>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"

/// How long ago one body last touched one other object. Of two bodies that move, one knows the contacts for both.
class VEQDynCollisionMapItem {
public:
    explicit VEQDynCollisionMapItem(VEQDynCollidable& other) : other_(&other) {}

    VEQDynCollidable* GetOther() const { return other_; }
    const std::vector<VEQDynRef<VEQDynCollision>>& GetCollisions() const { return collisions_; }
    /// The contacts of a pass take the place of those of former passes. They are taken out of their list.
    void TakeCollisions(std::span<VEQDynRef<VEQDynCollision>> collisions) {
        age_ = 0;
        collisions_.assign(std::move_iterator(collisions.begin()), std::move_iterator(collisions.end()));
    }
    /// Lets one pass go by.
    void Age() { --age_; }
    int GetAge() const { return age_; }

private:
    VEQDynCollidable* other_;  // not owned; it takes its entries away when it goes
    int age_ = 0;              // 0, then −1, −2 ... with every pass without a contact
    std::vector<VEQDynRef<VEQDynCollision>> collisions_;
};
