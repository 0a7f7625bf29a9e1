#include "Model/VEQDynEventManager.h"

#include <algorithm>

bool VEQDynCollisionEvent::IsSamePair(const VEQDynCollisionEvent& other) const {
    return (a == other.a.Get() && b == other.b.Get()) || (a == other.b.Get() && b == other.a.Get());
}

void VEQDynEventManager::ResetEvents() {
    previousEvents_.swap(events_);
    events_.clear();
    for (auto& events : limitEvents_)
        events.clear();
}

void VEQDynEventManager::AddCollisionEvents(const std::vector<VEQDynRef<VEQDynCollision>>& contacts) {
    for (const VEQDynRef<VEQDynCollision>& contact : contacts) {
        VEQDynCollidable &a = *contact->GetCollidableA(), &b = *contact->GetCollidableB();
        if (contact->StandsForPair() || !IsWanted(a, b)) continue;
        events_.push_back({VEQDynPublicRef(&a), VEQDynPublicRef(&b), contact});
    }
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
    const auto touches = [&](const VEQDynCollisionEvent& pair) {
        if (rests(*pair.a) && rests(*pair.b)) return true;
        return std::any_of(events_.begin(), events_.end(),
                           [&](const VEQDynCollisionEvent& event) { return event.IsSamePair(pair); });
    };
    const auto parted = std::stable_partition(watched_.begin(), watched_.end(), touches);
    std::move(parted, watched_.end(), std::back_inserter(events_));
    watched_.erase(parted, watched_.end());
}

bool VEQDynEventManager::WatchCollisionEvent(int i) {
    if (i < 0 || i >= static_cast<int>(events_.size())) return false;
    const VEQDynCollisionEvent& event = events_[static_cast<std::size_t>(i)];
    if (event.HasParted()) return false;
    const bool isWatched = std::any_of(watched_.begin(), watched_.end(),
                                       [&](const VEQDynCollisionEvent& pair) { return pair.IsSamePair(event); });
    if (!isWatched) watched_.push_back({event.a, event.b, {}});
    return true;
}

void VEQDynEventManager::ComputeImpulseForces(double step) {
    for (const VEQDynCollisionEvent& event : previousEvents_) {
        if (event.contact && event.contact->GetCollisionModelType() == CollisionModelRestitution) {
            event.contact->ReportImpulse(step);
        }
    }
}

bool VEQDynEventManager::AddLimitEvent(VEQDynImplClass& joint, bool upper) {
    auto& events = limitEvents_[upper];
    if (std::any_of(events.begin(), events.end(), [&](const auto& event) { return event == &joint; })) return false;
    events.emplace_back(&joint);
    return true;
}
