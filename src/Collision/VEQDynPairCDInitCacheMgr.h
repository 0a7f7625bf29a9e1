#pragma once

#include <vector>

#include "Shapes/VEQDynShape.h"

/// Where the search for the contacts of two shapes ended in the last pass.
struct VEQDynPairCDInit {
    int i, leafA, j, leafB;  // indices of the two collidables in the detector, and of the shapes within theirs
    VEQDynSupportMappingData a, b;
    VEQTYV3Vector direction;  // a `VEQDynCollisionDetectionOp::GetSearchDirection`; zero when it has not been searched
    int life;                 // passes that it outlives without use
};

/// Lets searches begin where they ended in the last pass. What comes of a pair depends on its own past alone, not on
/// the number of threads.
class VEQDynPairCDInitCacheMgr {
public:
    /// Forgets everything.
    void Resize(int nbCollidables) { lists_.assign(nbCollidables, {}); }

    /// The entry of a pair of shapes, with a new life; null for a new pair. Several threads may look up different
    /// pairs.
    VEQDynPairCDInit* Lookup(int i, int leafA, int j, int leafB);
    /// A new entry in the list of a thread, which is to be merged after the pass. It stays where it is until the next
    /// one comes.
    static VEQDynPairCDInit& Add(std::vector<VEQDynPairCDInit>& ofThread, int i, int leafA, int j, int leafB) {
        return ofThread.emplace_back(VEQDynPairCDInit{i, leafA, j, leafB, {}, {}, {}, life});
    }
    void MergeThreadList(std::vector<VEQDynPairCDInit>& ofThread);
    /// Ends a pass: forgets pairs that have not been looked up for some time.
    void Age();

private:
    static constexpr int life = 5;

    std::vector<std::vector<VEQDynPairCDInit>> lists_;  // by the first collidable
};
