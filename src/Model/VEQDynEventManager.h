#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <cstddef>
#include <functional>
#include <utility>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/VEQDynCollidable.h"

/// Contact of a step; or, once, that a pair which the host watches has parted.
struct VEQDynCollisionEvent {
    VEQDynCollidable* a;  // not owned: the manager keeps alive who leaves
    VEQDynCollidable* b;
    VEQDynRef<VEQDynCollision> contact;  // null when the pair has parted
    double duration = 0.0;               // of the forces that it tells

    bool HasParted() const { return !contact; }
    /// Which A has got meanwhile, where the collision model answers by impulses; else zero.
    VEQTYV3Vector GetImpulse() const;
    bool IsBetween(const VEQDynCollidable* c, const VEQDynCollidable* d) const {
        return (a == c && b == d) || (a == d && b == c);
    }
};

/// What happened in the last step, for the host to read between steps: which collidables touched, which watched pairs
/// parted, which joints reached a limit. The solver fills it: `ResetEvents`, then `AddCollisionEvents`, then
/// `MergePendingEvents`.
class VEQDynEventManager final : public VEQDynImplClass {
public:
    explicit VEQDynEventManager(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    /// A new step begins: the present collision events become the previous ones, all others go.
    void ResetEvents();
    /// They tell what has pushed for so long. Those without a feature on A stand for pairs that nobody has looked at,
    /// and make no event. Those that push across gaps are none of the others.
    void AddCollisionEvents(const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double duration,
                            const std::vector<VEQDynRef<VEQDynCollision>>& acrossGaps = {});
    /// Keeps a collidable alive that its solver lets go, for as long as events name it.
    void KeepAlive(VEQDynCollidable& collidable) { left_.emplace_back(&collidable); }
    /// Reports the watched pairs that no longer touch, and stops watching them.
    void MergePendingEvents();

    /// Shows these contacts alone, as those of a moment within the step, while somebody looks.
    void ShowMoment(const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double duration,
                    const std::function<void()>& look);

    const std::vector<VEQDynCollisionEvent>& GetCollisionEvents() const { return events_; }
    const std::vector<VEQDynCollisionEvent>& GetPreviousCollisionEvents() const { return previousEvents_; }
    /// Watches the pair of a present event. False when there is no such event or its pair has parted.
    bool WatchCollisionEvent(int i);

    /// A joint has reached its upper or its lower limit. False when it has already said so in this step.
    bool AddLimitEvent(VEQDynImplClass& joint, bool upper);
    const std::vector<VEQDynPublicRef<VEQDynImplClass>>& GetLimitEvents(bool upper) const {
        return limitEvents_[upper];
    }
    /// Forgets those that have come since there were so many: the step in which they happened is taken back.
    void TakeBackLimitEvents(bool upper, std::size_t count) { limitEvents_[upper].resize(count); }

    /// Counts for pairs of collidables that leave the choice to it.
    TYVDynEventGenerationMode generationMode = TYVDynEventGenerationMode_Always;

private:
    ~VEQDynEventManager() override = default;
    bool IsWanted(const VEQDynCollidable& a, const VEQDynCollidable& b) const;

    using Collidable = VEQDynPublicRef<VEQDynCollidable>;

    std::vector<VEQDynCollisionEvent> events_;
    std::vector<VEQDynCollisionEvent> previousEvents_;
    std::vector<Collidable> left_;  // that events may name
    std::vector<std::pair<Collidable, Collidable>> watched_;
    std::vector<VEQDynPublicRef<VEQDynImplClass>> limitEvents_[2];
};
