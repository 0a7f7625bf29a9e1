/*
 * Keeps the back pointers of the sleeping bodies and the counters of their supports in step with
 * two lists: the constructor sets them, waking and destruction undo them, `Absorb` hands them
 * over. Destruction lets go of the bodies without waking them.
 */
#include "Model/VEQDynMSProximityIsland.h"

#include <algorithm>
#include <utility>

#include "Model/VEQDynPhysical.h"

VEQDynMSProximityIsland::VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies,
                                                 std::vector<VEQDynPhysical*> supports, bool& hasWoken)
    : bodies_(std::move(bodies)), supports_(std::move(supports)), hasWoken_(hasWoken) {
    for (VEQDynPhysical* body : bodies_) {
        body->FallAsleep();
        body->proximityIsland = this;
    }
    for (VEQDynPhysical* support : supports_)
        ++support->nbSleepingOn;
}

VEQDynMSProximityIsland::~VEQDynMSProximityIsland() {
    for (VEQDynPhysical* body : bodies_)
        body->proximityIsland = nullptr;
    LeaveSupports();
}

void VEQDynMSProximityIsland::LeaveSupports() {
    // The list is emptied as it is read, so the call from the destructor after a `WakeUp` counts
    // nothing down twice.
    for (VEQDynPhysical* support : std::exchange(supports_, {}))
        --support->nbSleepingOn;
}

void VEQDynMSProximityIsland::WakeUp() {
    asleep_ = false;
    hasWoken_ = true;
    LeaveSupports();
    for (VEQDynPhysical* body : std::exchange(bodies_, {})) {
        body->proximityIsland = nullptr;
        if (!body->IsFixed()) body->WakeUpAlone();
    }
}

bool VEQDynMSProximityIsland::RestsOnChanged() const {
    return std::ranges::any_of(supports_, [](const VEQDynPhysical* support) { return support->isQueued; });
}

void VEQDynMSProximityIsland::RemoveBody(VEQDynPhysical& body) {
    const bool wasMember = std::erase(bodies_, &body) > 0;
    if (wasMember) body.proximityIsland = nullptr;
    const bool wasSupport = std::ranges::find(supports_, &body) != supports_.end();
    // A member is out of the list by now and is not woken itself; a support is still in its list,
    // so that its counter goes down.
    if (wasSupport || wasMember) WakeUp();
}

void VEQDynMSProximityIsland::Absorb(VEQDynMSProximityIsland& other) {
    for (VEQDynPhysical* body : other.bodies_)
        body->proximityIsland = this;
    const auto append = [](auto& to, auto& from) {
        to.insert(to.end(), from.begin(), from.end());
        from.clear();
    };
    append(bodies_, other.bodies_);
    // A support of both islands now stands here twice, which fits its counter: each island had
    // added one.
    append(supports_, other.supports_);
    other.asleep_ = false;
    hasWoken_ = true;
}
