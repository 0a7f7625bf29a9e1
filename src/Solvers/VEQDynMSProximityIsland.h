#pragma once

#include <vector>

#include "Frame/VEQDynRef.h"
#include "Model/VEQDynCollision.h"

class VEQDynPhysical;

/// Bodies that came to rest together, on something that stands still. They sleep until one of them is hit or their
/// support changes, and then wake together.
class VEQDynMSProximityIsland {
public:
    /// Puts the bodies to sleep. Holds no reference on bodies: one that goes takes itself out.
    VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies, std::vector<VEQDynPhysical*> supports,
                            std::vector<VEQDynRef<VEQDynCollision>> contacts);
    ~VEQDynMSProximityIsland();
    VEQDynMSProximityIsland(const VEQDynMSProximityIsland&) = delete;
    VEQDynMSProximityIsland& operator=(const VEQDynMSProximityIsland&) = delete;

    bool IsAsleep() const { return asleep_; }
    /// Wakes every body and lets go of it.
    void WakeUp();
    /// The support has begun to move, or a surface motor was attached to one of the materials.
    bool IsDisturbed() const;
    /// A body leaves the model: those that rested with it wake.
    void RemoveBody(VEQDynPhysical& body);
    /// Takes over the bodies and contacts of an island that turned out to touch this one.
    void Absorb(VEQDynMSProximityIsland& other);

    /// What held the bodies in place when they fell asleep; the first step after waking needs it, because the detector
    /// does not look at sleeping pairs.
    const std::vector<VEQDynRef<VEQDynCollision>>& GetContacts() const { return contacts_; }

private:
    std::vector<VEQDynPhysical*> bodies_;
    std::vector<VEQDynPhysical*> supports_;  // fixed bodies
    std::vector<VEQDynRef<VEQDynCollision>> contacts_;
    bool asleep_ = true;
};
