#include "Model/Contacts/VEQDynCollisionLayer.h"

#include <algorithm>
#include <utility>

#include "Model/VEQDynCollidable.h"

VEQDynCollisionLayer::~VEQDynCollisionLayer() {
    for (const Relation& relation : relations_)
        relation.layer->ForgetLayer(*this);
}

void VEQDynCollisionLayer::SetRuleValue(TYVDynCollisionRuleType value) {
    if (std::exchange(ruleValue_, value) != value) ContactsChanged();
}

void VEQDynCollisionLayer::ContactsChanged() {
    for (VEQDynCollidable* member : collidables_)
        member->ContactsChanged();
}

void VEQDynCollisionLayer::AddCollidable(VEQDynCollidable& collidable) {
    if (std::find(collidables_.begin(), collidables_.end(), &collidable) == collidables_.end()) {
        collidables_.push_back(&collidable);
    }
}

void VEQDynCollisionLayer::RemoveCollidable(const VEQDynCollidable& collidable) {
    std::erase(collidables_, &collidable);
}

void VEQDynCollisionLayer::ForgetLayer(const VEQDynCollisionLayer& other) {
    std::erase_if(relations_, [&](const Relation& relation) { return relation.layer == &other; });
}

void VEQDynCollisionLayer::SetLayerRelation(VEQDynCollisionLayer& other, TYVDynCollisionRuleType value) {
    if (&other == this || GetRelationValue(other) == value) return;
    ContactsChanged();
    ForgetLayer(other);
    other.ForgetLayer(*this);
    if (value == DefaultCollision) return;
    relations_.push_back({&other, value});
    other.relations_.push_back({this, value});
}

TYVDynCollisionRuleType VEQDynCollisionLayer::GetRelationValue(const VEQDynCollisionLayer& other) const {
    for (const Relation& relation : relations_) {
        if (relation.layer == &other) return relation.value;
    }
    return DefaultCollision;
}

bool VEQDynCollisionLayer::HasActiveRelations() const {
    return std::any_of(relations_.begin(), relations_.end(),
                       [](const Relation& relation) { return relation.value != NoCollisionNoReaction; });
}
