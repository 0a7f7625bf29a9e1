#pragma once

#include <vector>

#include <TYVDynamics/TYVDynEnumerations.h>

#include "Frame/VEQDynImplClass.h"

class VEQDynCollidable;

/// Collidables that collide with each other, and with those of other layers, by one rule each. Pairs with a collision
/// rule of their own ignore their layers.
class VEQDynCollisionLayer final : public VEQDynImplClass {
public:
    explicit VEQDynCollisionLayer(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    /// Between members of this layer.
    TYVDynCollisionRuleType GetRuleValue() const { return ruleValue_; }
    void SetRuleValue(TYVDynCollisionRuleType value);

    /// Called by collidables when they change their layer.
    void AddCollidable(VEQDynCollidable& collidable);
    void RemoveCollidable(const VEQDynCollidable& collidable);
    const std::vector<VEQDynCollidable*>& GetCollidables() const { return collidables_; }

    /// Between members of this layer and another one; both layers know it. `DefaultCollision` ends the relation.
    void SetLayerRelation(VEQDynCollisionLayer& other, TYVDynCollisionRuleType value);
    TYVDynCollisionRuleType GetRelationValue(const VEQDynCollisionLayer& other) const;
    /// Whether members collide with those of any other layer.
    bool HasActiveRelations() const;

private:
    struct Relation {
        VEQDynCollisionLayer* layer;  // not owned; relations end with either layer
        TYVDynCollisionRuleType value;
    };

    ~VEQDynCollisionLayer() override;
    void ContactsChanged();
    void ForgetLayer(const VEQDynCollisionLayer& other);

    TYVDynCollisionRuleType ruleValue_ = DefaultCollision;
    std::vector<VEQDynCollidable*> collidables_;  // not owned
    std::vector<Relation> relations_;
};
