#pragma once

#include <utility>
#include <vector>

#include "Collision/VEQDynCollisionDetection.h"

/// Bodies of whom the host knows that they are deeper in each other than they may be. He hears of two of them once, and
/// again only after they have parted.
class DeepPairs {
public:
    /// After a search for contacts: the worst of two of whom he does not know yet, and now does. No contact: there are
    /// none.
    VEQDynCollisionDetection::Penetration FindNews(const VEQDynCollisionDetection& detector, double tolerance);
    /// Of a body that leaves: another one may be made in its place.
    void Forget(const VEQDynCollidable& one);

private:
    using Pair = std::pair<const VEQDynCollidable*, const VEQDynCollidable*>;
    std::vector<Pair> known_;  // in order
};
