/*
 * Collects the collision and limit events of a step and tells when watched pairs have parted.
 * ResetEvents starts a round, AddCollisionEvents fills it from the contacts, and
 * MergePendingEvents then compares the watched pairs with what was found, so it has to come after
 * the contacts are in. Events name their collidables by plain pointers; left_ holds references on
 * those that might otherwise vanish while an event still names them.
 */
#include "Model/VEQDynEventManager.h"

#include <algorithm>
#include <unordered_set>

VEQTYV3Vector VEQDynCollisionEvent::GetImpulse() const {
    // An event of parting carries no contact, so that test has to come first. The reaction holds
    // the impulse spread over the step, and multiplying by the duration gives it back: a force of
    // 150 over 0.02 is an impulse of 3.
    if (HasParted() || contact->GetCollisionModelType() != CollisionModelRestitution) return {};
    VEQDynWrench onA, onB;
    contact->GetReactionWrenches(onA, onB);
    return duration * onA.force;
}

/// Contacts of which there are events already, as of blows within the step, in the order of their addresses. Mostly
/// there are none, and either list is short.
static std::vector<const VEQDynCollision*> FindKnown(const std::vector<VEQDynCollisionEvent>& events,
                                                     const std::vector<VEQDynRef<VEQDynCollision>>& contacts,
                                                     const std::vector<VEQDynRef<VEQDynCollision>>& acrossGaps) {
    std::vector<const VEQDynCollision*> sorted, known;
    if (events.empty()) return known;
    for (const auto* list : {&contacts, &acrossGaps}) {
        for (const VEQDynRef<VEQDynCollision>& contact : *list)
            sorted.push_back(contact.Get());
    }
    std::ranges::sort(sorted);
    for (const VEQDynCollisionEvent& event : events) {
        if (std::ranges::binary_search(sorted, event.contact.Get())) known.push_back(event.contact.Get());
    }
    // The matches were found in the order of the events; the caller searches the result by halves
    // and needs it sorted by address.
    std::ranges::sort(known);
    return known;
}

void VEQDynEventManager::ResetEvents() {
    // Swapping keeps the finished round readable as previousEvents_ and reuses the older list's
    // storage.
    previousEvents_.swap(events_);
    events_.clear();
    if (!left_.empty()) {
        // Starts with everything in left_ and strikes out what the previous events still name.
        // What remains can be released. Objects with a member index of 0 or more are never struck
        // out, so left_ lets go of them here.
        std::unordered_set<const VEQDynCollidable*> unnamed;
        for (const Collidable& collidable : left_)
            unnamed.insert(collidable.Get());
        for (const VEQDynCollisionEvent& event : previousEvents_) {
            for (const VEQDynCollidable* named : {event.a, event.b}) {
                if (named->memberIndex < 0) unnamed.erase(named);
            }
        }
        std::erase_if(left_, [&](const Collidable& collidable) { return unnamed.contains(collidable.Get()); });
    }
    for (auto& events : limitEvents_)
        events.clear();
}

void VEQDynEventManager::AddCollisionEvents(const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double duration,
                                            const std::vector<VEQDynRef<VEQDynCollision>>& acrossGaps) {
    // Taken once before anything is added, so it covers the contacts of earlier calls in this
    // round.
    const std::vector<const VEQDynCollision*> known = FindKnown(events_, contacts, acrossGaps);
    const auto add = [&](const VEQDynRef<VEQDynCollision>& contact) {
        VEQDynCollidable &a = *contact->GetCollidableA(), &b = *contact->GetCollidableB();
        if (contact->StandsForPair() || !IsWanted(a, b) || std::ranges::binary_search(known, contact.Get())) return;
        for (VEQDynCollidable* collidable : {&a, &b}) {
            if (collidable->memberIndex < 0) KeepAlive(*collidable);  // a detector of the host knows strangers, too
        }
        events_.push_back({&a, &b, contact, duration});
    };
    std::ranges::for_each(contacts, add);
    std::ranges::for_each(acrossGaps, add);
}

void VEQDynEventManager::ShowMoment(const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double duration,
                                    const std::function<void()>& look) {
    // With the step's own events set aside, events_ is empty and no contact counts as known, so
    // `look` sees all wanted contacts of this moment. What is in events_ afterwards is dropped
    // when the step's list returns.
    std::vector<VEQDynCollisionEvent> ofStep = std::exchange(events_, {});
    AddCollisionEvents(contacts, duration);
    look();
    events_ = std::move(ofStep);
}

/// Always beats never, and never beats the manager's own mode.
bool VEQDynEventManager::IsWanted(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const TYVDynEventGenerationMode modes[] = {a.GetEventGenerationMode(), b.GetEventGenerationMode()};
    const auto has = [&](TYVDynEventGenerationMode mode) { return modes[0] == mode || modes[1] == mode; };
    if (has(TYVDynEventGenerationMode_Always)) return true;
    return !has(TYVDynEventGenerationMode_Never) && generationMode != TYVDynEventGenerationMode_Never;
}

void VEQDynEventManager::MergePendingEvents() {
    // Nobody looks for the contacts of two bodies that rest; they still touch as they did when the last one fell
    // asleep.
    const auto rests = [](const VEQDynCollidable& c) { return c.GetSolver() && !c.IsActive() && !c.IsOutsideWorld(); };
    // A pair still touches if both bodies rest, or if an event of this round lies between them.
    // One resting body is not enough, as the other may have moved away.
    const auto touches = [&](const auto& pair) {
        const auto& [a, b] = pair;
        if (rests(*a) && rests(*b)) return true;
        return std::any_of(events_.begin(), events_.end(),
                           [&](const VEQDynCollisionEvent& event) { return event.IsBetween(a.Get(), b.Get()); });
    };
    // The pairs that have parted go to the end in the order in which they were watched. Events are
    // added only after the partition, because `touches` reads events_.
    const auto parted = std::stable_partition(watched_.begin(), watched_.end(), touches);
    for (auto pair = parted; pair != watched_.end(); ++pair) {
        events_.push_back({pair->first.Get(), pair->second.Get(), {}});
        // The references move to left_ before the pair is erased from watched_, since the new
        // event itself holds none.
        left_.push_back(pair->first);
        left_.push_back(pair->second);
    }
    // A parting is reported once; to hear of the next one, the pair must be watched again.
    watched_.erase(parted, watched_.end());
}

// Takes an index into the current events, which is good only until the list changes. A pair that
// is watched already also gives true but is not entered twice; a bad index or an event of parting
// gives false.
bool VEQDynEventManager::WatchCollisionEvent(int i) {
    if (i < 0 || i >= std::ssize(events_)) return false;
    const VEQDynCollisionEvent& event = events_[i];
    if (event.HasParted()) return false;
    const bool isWatched = std::any_of(watched_.begin(), watched_.end(), [&](const auto& pair) {
        return event.IsBetween(pair.first.Get(), pair.second.Get());
    });
    if (!isWatched) watched_.push_back({Collidable(event.a), Collidable(event.b)});
    return true;
}

bool VEQDynEventManager::AddLimitEvent(VEQDynImplClass& joint, bool upper) {
    // Index 0 collects lower limits and 1 upper ones. A joint appears at most once in each until
    // ResetEvents, and a repeated report returns false.
    auto& events = limitEvents_[upper];
    if (std::any_of(events.begin(), events.end(), [&](const auto& event) { return event == &joint; })) return false;
    events.emplace_back(&joint);
    return true;
}
