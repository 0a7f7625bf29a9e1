/*
 * Picks out the deepest contact that is news, by looking up each contact's pair in a sorted list.
 * Each search replaces that list with the known pairs that still touch, however lightly, plus the
 * one returned.
 */
#include "Driver/DeepPairs.h"

#include <algorithm>

#include "Model/Contacts/VEQDynCollision.h"

VEQDynCollisionDetection::Penetration DeepPairs::FindNews(const VEQDynCollisionDetection& detector, double tolerance) {
    const auto getPair = [](const VEQDynCollision& contact) {
        return Pair(std::minmax<const VEQDynCollidable*>(contact.GetCollidableA(), contact.GetCollidableB()));
    };
    // Only a ratio above 1.0 counts; at exactly 1.0 the contact stays null.
    VEQDynCollisionDetection::Penetration worst{1.0};
    std::vector<Pair> touching;  // of those whom he knows
    for (const auto& contact : detector.GetCollisions()) {
        if (std::ranges::binary_search(known_, getPair(*contact))) {
            touching.push_back(getPair(*contact));
        } else if (const double ratio = detector.MeasurePenetration(*contact, tolerance); ratio > worst.ratio) {
            worst = {ratio, contact.Get()};
        }
    }
    if (worst.contact) touching.push_back(getPair(*worst.contact));
    // The next binary search needs this order, and unique needs equal pairs side by side, as two
    // bodies may touch at several points.
    std::ranges::sort(touching);
    const auto [end, last] = std::ranges::unique(touching);
    touching.erase(end, last);
    known_.swap(touching);
    return worst;
}

void DeepPairs::Forget(const VEQDynCollidable& one) {
    std::erase_if(known_, [&](const Pair& pair) { return pair.first == &one || pair.second == &one; });
}
