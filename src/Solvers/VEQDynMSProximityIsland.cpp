#include "Solvers/VEQDynMSProximityIsland.h"

#include <algorithm>
#include <utility>

#include "Model/VEQDynPhysical.h"

VEQDynMSProximityIsland::VEQDynMSProximityIsland(std::vector<VEQDynPhysical*> bodies,
                                                 std::vector<VEQDynPhysical*> supports,
                                                 std::vector<VEQDynRef<VEQDynCollision>> contacts)
    : bodies_(std::move(bodies)), supports_(std::move(supports)), contacts_(std::move(contacts)) {
    for (VEQDynPhysical* body : bodies_) {
        body->Freeze();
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
        body->WakeUpAlone();
    }
}

bool VEQDynMSProximityIsland::IsDisturbed() const {
    const auto hasNewMotor = [](const VEQDynPhysical* body) {
        return body->GetMaterial() && body->GetMaterial()->motorChanged;
    };
    return !asleep_ || std::any_of(bodies_.begin(), bodies_.end(), hasNewMotor) ||
           std::any_of(supports_.begin(), supports_.end(),
                       [&](const VEQDynPhysical* body) { return !body->IsFixed() || hasNewMotor(body); });
}

void VEQDynMSProximityIsland::RemoveBody(VEQDynPhysical& body) {
    const bool wasMember = std::erase(bodies_, &body) > 0;
    if (wasMember) body.proximityIsland = nullptr;
    if (std::erase(supports_, &body) == 0 && !wasMember) return;
    std::erase_if(contacts_, [&](const VEQDynRef<VEQDynCollision>& contact) { return contact->Involves(&body); });
    WakeUp();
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
    append(contacts_, other.contacts_);
    other.asleep_ = false;
}
