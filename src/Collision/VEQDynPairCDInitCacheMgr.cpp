/*
 * Holds the entries of shape pairs in one list per first collidable: a lookup renews an entry's
 * life, new entries are merged in after the pass, and ageing drops those left unused.
 */
#include "Collision/VEQDynPairCDInitCacheMgr.h"

VEQDynPairCDInit* VEQDynPairCDInitCacheMgr::Lookup(int i, int leafA, int j, int leafB) {
    if (i < 0 || i >= std::ssize(lists_)) return nullptr;
    for (VEQDynPairCDInit& entry : lists_[i]) {
        if (entry.j != j || entry.leafA != leafA || entry.leafB != leafB) continue;
        entry.life = life;
        return &entry;
    }
    return nullptr;
}

void VEQDynPairCDInitCacheMgr::MergeThreadList(std::vector<VEQDynPairCDInit>& ofThread) {
    for (const VEQDynPairCDInit& entry : ofThread) {
        const std::size_t list = entry.i;
        if (list < lists_.size()) lists_[list].push_back(entry);  // else of a pass that ended with an exception
    }
    ofThread.clear();
}

void VEQDynPairCDInitCacheMgr::Age() {
    // An entry with a life of 5 outlasts five calls without a lookup and goes at the sixth.
    for (auto& list : lists_)
        std::erase_if(list, [](VEQDynPairCDInit& entry) { return --entry.life < 0; });
}
