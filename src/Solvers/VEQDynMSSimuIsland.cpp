#include "Solvers/VEQDynMSSimuIsland.h"

#include "Joint/VEQDynJoint.h"

void VEQDynMSSimuIsland::AddConstraint(VEQDynConstraint* relation) {
    if (!relation) return;
    VEQDynCollision* contact = relation->AsCollision();
    if (!contact) {
        joints_.push_back(static_cast<VEQDynJoint*>(relation));
    } else if (contact->PushesApart()) {
        contacts_.push_back(contact);
    }
}

void VEQDynMSSimuIsland::Reset() {
    bodies_.clear();
    contacts_.clear();
    joints_.clear();
}
