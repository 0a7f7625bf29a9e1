#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynCollisionLayer;

/// Group of collidables that collide with each other, and with those of other layers, by one rule each. Pairs with a
/// collision rule of their own ignore their layers.
class TYVDynCollisionLayer final : public TYVDynObject {
public:
    using Implementation = VEQDynCollisionLayer;
    TYVDynCollisionLayer(VEQDynCollisionLayer& implementation, TYVDynFactory& factory);

    /// Between members of this layer.
    virtual void SetRuleValue(TYVDynCollisionRuleType value);
    /// Between members of this layer and of another one, which both know it. `DefaultCollision` ends the relation.
    virtual void SetLayerRelation(TYVDynCollisionLayer* other, TYVDynCollisionRuleType value);
    virtual VEQDynCollisionLayer& GetTYVDynCollisionLayerImpl() const;
};
