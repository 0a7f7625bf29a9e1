#include "Solvers/VEQDynMSProximityIsland.h"

#include <algorithm>
#include <utility>

#include "Model/VEQDynPhysical.h"

VEQDynMSProximityIsland::VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies,
                                                 std::vector<VEQDynPhysical*> supports)
    : bodies_(std::move(bodies)), supports_(std::move(supports)) {
    for (VEQDynPhysical* body : bodies_) {
        body->FallAsleep();
        body->proximityIsland = this;
    }
}

VEQDynMSProximityIsland::~VEQDynMSProximityIsland() {
    for (VEQDynPhysical* body : bodies_)
        body->proximityIsland = nullptr;
}

void VEQDynMSProximityIsland::WakeUp() {
    asleep_ = false;
    for (VEQDynPhysical* body : std::exchange(bodies_, {})) {
        body->proximityIsland = nullptr;
        if (!body->IsFixed()) body->WakeUpAlone();
    }
}

bool VEQDynMSProximityIsland::RestsOn(const VEQDynPhysical& support) const {
    return std::find(supports_.begin(), supports_.end(), &support) != supports_.end();
}

bool VEQDynMSProximityIsland::IsDisturbed() const {
    const auto hasNewSurface = [](const VEQDynPhysical* body) {
        return body->GetMaterial() && body->GetMaterial()->hasChanged;
    };
    return !asleep_ || std::any_of(bodies_.begin(), bodies_.end(), hasNewSurface) ||
           std::any_of(supports_.begin(), supports_.end(),
                       [&](const VEQDynPhysical* body) { return !body->IsFixed() || hasNewSurface(body); });
}

void VEQDynMSProximityIsland::RemoveBody(VEQDynPhysical& body) {
    const bool wasMember = std::erase(bodies_, &body) > 0;
    if (wasMember) body.proximityIsland = nullptr;
    if (std::erase(supports_, &body) > 0 || wasMember) WakeUp();
}

void VEQDynMSProximityIsland::Absorb(VEQDynMSProximityIsland& other) {
    for (VEQDynPhysical* body : other.bodies_)
        body->proximityIsland = this;
    const auto append = [](auto& to, auto& from) {
        to.insert(to.end(), from.begin(), from.end());
        from.clear();
    };
    append(bodies_, other.bodies_);
    append(supports_, other.supports_);
    other.asleep_ = false;
}
