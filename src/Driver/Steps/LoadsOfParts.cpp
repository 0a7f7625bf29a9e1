#include "Driver/Steps/LoadsOfParts.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <utility>

#include "Model/VEQDynEventManager.h"

namespace {

/// Adds a share of the loads that a joint or contact has.
void AddLoads(const VEQDynConstraint& relation, double share, VEQDynWrench& onA, VEQDynWrench& onB) {
    VEQDynWrench a, b;
    relation.GetReactionWrenches(a, b);
    onA += VEQDynWrench{share * a.force, share * a.torque};
    onB += VEQDynWrench{share * b.force, share * b.torque};
}

}  // namespace

void LoadsOfParts::AddJoint(double share, const VEQDynPublicRef<VEQDynJoint>& joint) {
    Carried& carried = joints_[joint.Get()];
    carried.keptAlive = joint;
    AddLoads(*joint, share, carried.onA, carried.onB);
    for (const auto& part : joint->GetElementaryJoints())
        AddJoint(share, part);
}

void LoadsOfParts::Add(double share, const Joints& joints, const Contacts& contacts) {
    for (const auto& joint : joints)
        AddJoint(share, joint);
    std::ranges::copy_if(latest_, std::back_inserter(former_),
                         [](const auto& contact) { return contact->GetRowMultipliers()[0] != 0.0; });
    latest_ = contacts;
    for (const auto& contact : latest_) {
        VEQDynWrench onA, onB;
        AddLoads(*contact, share, onA, onB);
        contact->SetReactionWrenches(onA, onB);
    }
}

void LoadsOfParts::Tell(VEQDynEventManager& events) {
    for (const auto& [joint, carried] : joints_)
        joint->SetReactionWrenches(carried.onA, carried.onB);
    using Pair = std::pair<const VEQDynCollidable*, const VEQDynCollidable*>;
    std::multimap<Pair, VEQDynCollision*> touching;
    for (const auto& contact : latest_)
        touching.emplace(Pair(contact->GetCollidableA(), contact->GetCollidableB()), contact.Get());
    Contacts parted;
    for (const auto& contact : former_) {
        VEQDynCollision* nearest = nullptr;
        double least = HUGE_VAL;
        const auto [first, last] = touching.equal_range({contact->GetCollidableA(), contact->GetCollidableB()});
        for (auto other = first; other != last; ++other) {
            const double distance =
                (other->second->GetContactInfo().point - contact->GetContactInfo().point).SquareNorm();
            if (distance < least) nearest = other->second;
            least = std::min(distance, least);
        }
        if (!nearest) {
            parted.push_back(contact);
            continue;
        }
        VEQDynWrench onA, onB;
        nearest->GetReactionWrenches(onA, onB);
        AddLoads(*contact, 1.0, onA, onB);
        nearest->SetReactionWrenches(onA, onB);
    }
    events.AddCollisionEvents(parted);
}
