#include "Solvers/Mechanisms/ContactsOnWay.h"

#include <algorithm>

#include "Model/Contacts/VEQDynCollision.h"
#include "Model/LastWay.h"

void ContactsOnWay::Clear() {
    contacts_.clear();
    asked_ = -1;
}

void ContactsOnWay::Add(const JointedBodies& jointed, const VEQDynCollision& contact, double pressed) {
    const Loads apart = GetPushApart(jointed, contact);
    double room = pressed;
    jointed.ForEachMoved(contact, [&](int side, int index) {
        const MechanismBody& b = jointed.GetBodyAt(index);
        room += ComputePower(apart[side], {GetLastWay(*b.body), GetLastTurn(*b.body)});
    });
    contacts_.push_back({&contact, apart, std::max(room, 0.0)});
}

/// What drives the bodies of a contact apart, along its normal, where they begin their way: joints push them there,
/// too.
ContactsOnWay::Loads ContactsOnWay::GetPushApart(const JointedBodies& jointed, const VEQDynCollision& contact) {
    const VEQTYV3Vector& normal = contact.GetContactInfo().normal;
    VEQTYV3Vector way;  // in the parts of the step that have passed
    int nbMoved = 0;
    jointed.ForEachMoved(contact, [&](int, int index) {
        const MechanismBody& b = jointed.GetBodyAt(index);
        way += b.startPosition - b.body->GetPreviousState().comPosition;
        ++nbMoved;
    });
    const VEQTYV3Vector point = VEQTYV3Vector(contact.GetMeetingPoint()) + 1.0 / std::max(nbMoved, 1) * way;
    Loads loads;
    jointed.ForEachMoved(contact, [&](int side, int index) {
        const VEQTYV3Vector force = side == 0 ? normal : -normal;
        loads[side] = {force, Cross(point - jointed.GetBodyAt(index).startPosition, force)};
    });
    return loads;
}

void ContactsOnWay::MayGoBack(const JointedBodies& jointed) {
    for (Contact& c : contacts_) {
        double way = 0.0;
        jointed.ForEachMoved(
            *c.contact, [&](int side, int index) { way += ComputePower(c.apart[side], jointed.GetBodyAt(index).way); });
        c.room = std::max(way, 0.0);
    }
}

void ContactsOnWay::BeginClosing() {
    for (Contact& c : contacts_)
        c.push = c.wayPush = 0.0;
}

bool ContactsOnWay::KeepApart(const JointedBodies& jointed, const BodyTree& tree, const Ask& ask, double slight,
                              Values& ways) {
    bool isAnyTooNear = false;
    for (Contact& c : contacts_) {
        c.missing = -c.room;
        jointed.ForEachMoved(*c.contact, [&](int side, int index) {
            c.missing -=
                ComputePower(c.apart[side], jointed.GetBodyAt(index).correction + jointed.ToTwist(index, ways));
        });
        c.wayPush = 0.0;
        isAnyTooNear |= c.missing > slight;
    }
    if (!isAnyTooNear) return false;
    if (asked_ != tree.GetVersion()) AskAll(tree, ask);
    FindPushes();
    std::ranges::fill(ways, 0.0);
    for (const Contact& c : contacts_)
        jointed.PushBodies(*c.contact, c.apart, c.wayPush, ways);
    return true;
}

/// Joints may hold the bodies otherwise by now than where the step has begun.
void ContactsOnWay::AskAll(const BodyTree& tree, const Ask& ask) {
    constexpr double little = 1e-5;  // what joints do not allow would take pushes without bounds
    pushes_.Begin(tree.GetNbBlocks());
    for (std::size_t i = 0; i < contacts_.size(); ++i) {
        const auto [response, softness] = ask(i, contacts_[i].apart);
        pushes_.AddBlocks(response);
        Impulses::Row& row = pushes_.AddDrive();
        row.LetPush(Impulses::Row::Role::eTouches, 1);
        row.softness = std::max(softness, little * row.response);
    }
    asked_ = tree.GetVersion();
}

/// The smallest that take the bodies of each contact apart by what is missing.
void ContactsOnWay::FindPushes() {
    constexpr double far = 1e3;  // times as far as what is missing: nobody comes that near
    const double most = far * std::ranges::max_element(contacts_, {}, &Contact::missing)->missing;
    for (std::size_t i = 0; i < contacts_.size(); ++i) {
        Impulses::Row& row = pushes_.GetDrives()[i];
        row.speed = std::min(-contacts_[i].missing, most);
        row.impulse = 0.0;
    }
    pushes_.Solve({1e-9, 1}, 0.0);
    for (std::size_t i = 0; i < contacts_.size(); ++i)
        contacts_[i].wayPush = pushes_.GetDrives()[i].impulse;
}

void ContactsOnWay::Shorten(double share) {
    for (Contact& c : contacts_)
        c.wayPush *= share;
}

void ContactsOnWay::Go(double sign) {
    for (Contact& c : contacts_)
        c.push += sign * c.wayPush;
}
