#pragma once

#include <optional>
#include <vector>

#include "Collision/VEQDynCDSweepPruneKDOP.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Model/VEQDynCollidable.h"
#include "Model/VEQDynCollision.h"

/// Finds the contacts of a model: candidate pairs by the broad phase, their contacts by the narrow phase, and for each
/// contact a response of the kind that the pair's collision model asks for.
class VEQDynCollisionDetection {
public:
    VEQDynCollisionDetection(VEQMemAllocator& allocator, VEQDynSolver& solver, VEQDynBroadPhaseMethod method);
    ~VEQDynCollisionDetection();
    VEQDynCollisionDetection(const VEQDynCollisionDetection&) = delete;
    VEQDynCollisionDetection& operator=(const VEQDynCollisionDetection&) = delete;

    void AddCollidable(VEQDynCollidable& collidable);
    void RemoveCollidable(VEQDynCollidable& collidable);

    /// One pass. `modelChanged`: pairs at rest, which are not looked at, are each reported by one empty contact, so
    /// that the motion solver learns who touches whom.
    void ComputeCollisions(bool modelChanged);
    /// Of the last pass, by indices of the pair, then by features. The first collidable is the one with the lower
    /// index.
    const std::vector<VEQDynRef<VEQDynCollision>>& GetCollisions() const { return collisions_; }
    void ClearCollisions() { collisions_.clear(); }
    /// Deepest contact; −1 without any.
    double GetMaxPenetration() const;
    /// Largest ratio of depth to tolerance, of the pair's rule or the one given.
    double GetMaxPenetrationRatio(double configuredTolerance) const;

    /// Adds a contact that somebody else has found to those of the last pass.
    void AddContact(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact,
                    const VEQTYV3Point* triangle);

private:
    class CollisionPool;

    void TakeOverCollidables();
    void ComputePair(int i, int j, bool modelChanged);
    void FindContacts(const VEQDynCollidable& a, const VEQDynCollidable& b);
    VEQDynCollision* AddResponse(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact,
                                 const VEQDynContactLaw& law);
    bool IsIgnored(TYVDynCollisionRuleType rule) const;

    VEQMemAllocator& allocator_;
    VEQDynSolver& solver_;
    VEQDynBroadPhaseMethod method_;
    std::optional<VEQDynCDSweepPruneKDOP> broadPhase_;
    VEQDynNarrowPhase narrowPhase_;
    VEQMemAllocator* collisionAllocator_;  // recycles the memory of responses from pass to pass

    std::vector<VEQDynPublicRef<VEQDynCollidable>> collidables_;  // null where one has been removed since the last pass
    bool collidablesChanged_ = false;
    std::vector<VEQDynRef<VEQDynCollision>> collisions_;
    std::vector<VEQDynCDContact> contacts_;  // of the pair in hand, in the host's units
};
