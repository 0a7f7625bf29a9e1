#include "Driver/Steps/LoadsOfParts.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace {

/// Adds a multiple of the loads that a joint or contact has.
void AddLoads(const VEQDynConstraint& relation, double factor, VEQDynWrench& onA, VEQDynWrench& onB) {
    VEQDynWrench a, b;
    relation.GetReactionWrenches(a, b);
    onA += VEQDynWrench{factor * a.force, factor * a.torque};
    onB += VEQDynWrench{factor * b.force, factor * b.torque};
}

void ScaleLoads(VEQDynConstraint& relation, double factor) {
    VEQDynWrench onA, onB;
    AddLoads(relation, factor, onA, onB);
    relation.SetReactionWrenches(onA, onB);
}

auto GetPair(const VEQDynRef<VEQDynCollision>* contact) {
    return std::pair((*contact)->GetCollidableA(), (*contact)->GetCollidableB());
}

}  // namespace

void LoadsOfParts::Begin() {
    duration_ = 0.0;
    joints_.clear();
    former_.clear();
    latest_.clear();
}

void LoadsOfParts::AddJoint(double duration, const VEQDynPublicRef<VEQDynJoint>& joint) {
    const auto isSame = [&](const Carried& carried) { return carried.joint == joint; };
    auto carried = std::find_if(joints_.begin() + static_cast<std::ptrdiff_t>(next_), joints_.end(), isSame);
    if (carried == joints_.end()) carried = joints_.insert(joints_.end(), {joint, {}, {}});
    next_ = carried - joints_.begin() + 1;
    AddLoads(*joint, duration, carried->onA, carried->onB);
    for (const auto& part : joint->GetElementaryJoints())
        AddJoint(duration, part);
}

void LoadsOfParts::Add(double duration, const Joints& joints, const Contacts& touching, const Contacts& parted) {
    duration_ += duration;
    next_ = 0;
    for (const auto& joint : joints)
        AddJoint(duration, joint);
    std::ranges::copy_if(latest_, std::back_inserter(former_),
                         [](const auto& contact) { return contact->GetRowMultipliers()[0] != 0.0; });
    former_.insert(former_.end(), parted.begin(), parted.end());
    latest_ = touching;
    for (const Contacts* contacts : {&touching, &parted}) {
        for (const auto& contact : *contacts)
            ScaleLoads(*contact, duration);
    }
}

LoadsOfParts::Contacts LoadsOfParts::Tell() {
    const double share = 1.0 / duration_;
    for (const Carried& carried : joints_) {
        if (carried.joint->IsBroken()) continue;  // it tells what has broken it
        carried.joint->SetReactionWrenches(carried.onA, carried.onB);
        ScaleLoads(*carried.joint, share);
    }
    byPair_.clear();
    for (const auto& contact : latest_)
        byPair_.push_back(&contact);
    std::ranges::sort(byPair_, {}, [](const auto* contact) { return std::pair(GetPair(contact), contact); });
    std::erase_if(former_, [&](const auto& contact) {
        VEQDynCollision* nearest = nullptr;
        double least = HUGE_VAL;
        for (const auto* other : std::ranges::equal_range(byPair_, GetPair(&contact), {}, GetPair)) {
            const double distance = ((*other)->GetContactInfo().point - contact->GetContactInfo().point).SquareNorm();
            if (distance < least) nearest = other->Get();
            least = std::min(distance, least);
        }
        if (!nearest) return false;
        VEQDynWrench onA, onB;
        nearest->GetReactionWrenches(onA, onB);
        AddLoads(*contact, 1.0, onA, onB);
        nearest->SetReactionWrenches(onA, onB);
        return true;
    });
    for (const Contacts* contacts : {&latest_, &former_}) {
        for (const auto& contact : *contacts)
            ScaleLoads(*contact, share);
    }
    Contacts parted = former_;
    Begin();
    return parted;
}
