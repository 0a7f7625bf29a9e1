/*
 * Averages over time what joints and contacts carry in the parts of a step. Add() multiplies the
 * wrenches of contacts by the length of their part, so that until Tell() they hold impulses.
 * Tell() adds those of earlier parts to the nearest contact of the same pair in the last part,
 * divides by the whole duration and starts afresh.
 */
#include "Driver/Steps/LoadsOfParts.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace {

void ScaleLoads(VEQDynCollision& contact, double factor) {
    VEQDynWrench onA, onB;
    contact.GetReactionWrenches(onA, onB);
    contact.SetReactionWrenches(factor * onA, factor * onB);
}

// The order of A and B counts: the same two bodies the other way round are another pair.
auto GetPair(const VEQDynRef<VEQDynCollision>* contact) {
    return std::pair((*contact)->GetCollidableA(), (*contact)->GetCollidableB());
}

}  // namespace

void LoadsOfParts::Begin() {
    ofJoints_.Clear();
    former_.clear();
    latest_.clear();
}

void LoadsOfParts::Add(double duration, const Joints& joints, const Contacts& touching, const Contacts& parted) {
    ofJoints_.Add(duration, joints);
    // The part before is no longer the last one. Of its contacts, those whose first multiplier is
    // 0 are dropped here.
    std::ranges::copy_if(latest_, std::back_inserter(former_),
                         [](const auto& contact) { return contact->GetRowMultipliers()[0] != 0.0; });
    former_.insert(former_.end(), parted.begin(), parted.end());
    latest_ = touching;
    for (const Contacts* contacts : {&touching, &parted}) {
        for (const auto& contact : *contacts)
            ScaleLoads(*contact, duration);
    }
}

LoadsOfParts::Contacts LoadsOfParts::Tell(const Joints& joints) {
    ofJoints_.Tell(joints);
    byPair_.clear();
    for (const auto& contact : latest_)
        byPair_.push_back(&contact);
    // Sorted by pair for the search below; the address, which is the place in `latest_`, settles
    // ties.
    std::ranges::sort(byPair_, {}, [](const auto* contact) { return std::pair(GetPair(contact), contact); });
    std::erase_if(former_, [&](const auto& contact) {
        VEQDynCollision* nearest = nullptr;
        double least = HUGE_VAL;
        for (const auto* other : std::ranges::equal_range(byPair_, GetPair(&contact), {}, GetPair)) {
            const double distance = ((*other)->GetContactInfo().point - contact->GetContactInfo().point).SquareNorm();
            if (distance < least) nearest = other->Get();
            least = std::min(distance, least);
        }
        // Its pair has no contact in the last part, so it stays in `former_` and is returned.
        if (!nearest) return false;
        VEQDynWrench onA, onB, formerOnA, formerOnB;
        nearest->GetReactionWrenches(onA, onB);
        contact->GetReactionWrenches(formerOnA, formerOnB);
        nearest->SetReactionWrenches(onA += formerOnA, onB += formerOnB);
        return true;
    });
    // 100 N for 0.25 s and 20 N for 0.75 s are 25 + 15 = 40 Ns by now; over 1 s that makes 40 N.
    for (const Contacts* contacts : {&latest_, &former_}) {
        for (const auto& contact : *contacts)
            ScaleLoads(*contact, 1.0 / ofJoints_.GetDuration());
    }
    // Copied first, as Begin() empties `former_`.
    Contacts parted = former_;
    Begin();
    return parted;
}
