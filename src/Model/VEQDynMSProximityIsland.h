#pragma once

#include <vector>

class VEQDynPhysical;

/// Bodies that came to rest together, on something that stands still. They sleep until one of them is hit or changes,
/// or something on which they rest does, and then wake together.
class VEQDynMSProximityIsland {
public:
    /// Puts the bodies to sleep. Holds no reference on bodies: one that goes takes itself out. `hasWoken` is set when
    /// the bodies wake.
    VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies, std::vector<VEQDynPhysical*> supports, bool& hasWoken);
    ~VEQDynMSProximityIsland();
    VEQDynMSProximityIsland(const VEQDynMSProximityIsland&) = delete;
    VEQDynMSProximityIsland& operator=(const VEQDynMSProximityIsland&) = delete;

    const std::vector<VEQDynPhysical*>& GetBodies() const { return bodies_; }
    const std::vector<VEQDynPhysical*>& GetSupports() const { return supports_; }
    bool IsAsleep() const { return asleep_; }
    /// Wakes every body and lets go of it.
    void WakeUp();
    /// Whether the host has changed something on which the bodies rest.
    bool RestsOnChanged() const;
    /// A body leaves the model: those that rested with it or on it wake.
    void RemoveBody(VEQDynPhysical& body);
    /// Takes over the bodies of an island that turned out to touch this one.
    void Absorb(VEQDynMSProximityIsland& other);

private:
    void LeaveSupports();

    std::vector<VEQDynPhysical*> bodies_;
    std::vector<VEQDynPhysical*> supports_;  // fixed bodies
    bool asleep_ = true;
    bool& hasWoken_;
};
