#pragma once

#include <vector>

class VEQDynPhysical;

/// Bodies that came to rest together, on something that stands still. They sleep until one of them is hit or their
/// support changes, and then wake together.
class VEQDynMSProximityIsland {
public:
    /// Puts the bodies to sleep. Holds no reference on bodies: one that goes takes itself out.
    VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies, std::vector<VEQDynPhysical*> supports);
    ~VEQDynMSProximityIsland();
    VEQDynMSProximityIsland(const VEQDynMSProximityIsland&) = delete;
    VEQDynMSProximityIsland& operator=(const VEQDynMSProximityIsland&) = delete;

    const std::vector<VEQDynPhysical*>& GetBodies() const { return bodies_; }
    const std::vector<VEQDynPhysical*>& GetSupports() const { return supports_; }
    bool IsAsleep() const { return asleep_; }
    /// Wakes every body and lets go of it.
    void WakeUp();
    bool RestsOn(const VEQDynPhysical& support) const;
    /// The support has begun to move, or one of the materials has changed.
    bool IsDisturbed() const;
    /// A body leaves the model: those that rested with it or on it wake.
    void RemoveBody(VEQDynPhysical& body);
    /// Takes over the bodies of an island that turned out to touch this one.
    void Absorb(VEQDynMSProximityIsland& other);

private:
    std::vector<VEQDynPhysical*> bodies_;
    std::vector<VEQDynPhysical*> supports_;  // fixed bodies
    bool asleep_ = true;
};
