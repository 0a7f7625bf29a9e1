#include "Deformables/CollidableHold.h"

#include "Deformables/VEQDynCloth.h"
#include "Deformables/VEQDynSoftBody.h"

CollidableHold::CollidableHold(VEQDynCollidable* collidable) {
    if (collidable && collidable->GetObjectType() == eSoft) {
        known_ = static_cast<VEQDynSoftBody*>(collidable)->GetLife().state_;
    } else if (collidable && collidable->GetObjectType() == eCloth) {
        known_ = static_cast<VEQDynCloth*>(collidable)->GetLife().state_;
    } else {
        held_ = VEQDynPublicRef<VEQDynCollidable>(collidable);
    }
}
