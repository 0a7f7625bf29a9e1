#include "Solvers/VEQDynMSSimuIsland.h"

#include <algorithm>

void VEQDynMSSimuIsland::AddConstraint(VEQDynConstraint* relation) {
    if (!relation) return;
    VEQDynCollision* contact = relation->AsCollision();
    if (contact && contact->GetNbConstraintRows() == 3 && !contact->HasReaction()) {
        frictionContacts_.push_back(contact);
    } else {
        relations_.push_back(relation);
    }
}

void VEQDynMSSimuIsland::RemoveJoint(const VEQDynConstraint* relation) {
    std::erase(relations_, relation);
}

int VEQDynMSSimuIsland::CountContacts() const {
    return static_cast<int>(frictionContacts_.size()) +
           static_cast<int>(std::ranges::count_if(relations_, [](auto* relation) { return relation->AsCollision(); }));
}

void VEQDynMSSimuIsland::Reset() {
    bodies_.clear();
    frictionContacts_.clear();
    relations_.clear();
}

bool VEQDynMSSimuIsland::HasJoints() const {
    return std::ranges::any_of(relations_, [](const VEQDynConstraint* relation) {
        return relation->GetConstraintKind() != VEQDynConstraint::eContactKind;
    });
}
