#include "Solvers/Meetings/MechanismMeetings.h"

#include <algorithm>
#include <cmath>

#include "Frame/UnitScaling.h"
#include "Joint/PairJoints.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Controllers/LedBody.h"
#include "Model/LastWay.h"
#include "Model/Simulation.h"
#include "Solvers/Meetings/MeetingRules.h"

namespace {

/// Whether a motor or a hand leads it.
bool IsTakenAlong(const VEQDynPhysical& body) {
    const auto drives = [](const VEQDynConstraint* constraint) {  // motors between bodies, too
        return constraint->IsJoint() && static_cast<const VEQDynJoint*>(constraint)->IsDriving();
    };
    return body.GetMotionNotes().mayGoFar || IsLed(body) || std::ranges::any_of(body.constraints, drives);
}

}  // namespace

void MechanismMeetings::Find(std::span<VEQDynPhysical* const> moved) {
    Arrive();
    mechanisms_.clear();
    FindJointed(moved, bodies_);
    if (!bodies_.empty()) FindWaysBack(moved);
    auto next = waysBack_.begin();
    for (VEQDynPhysical* body : moved) {
        if (next != waysBack_.end() && next->body == body) {
            body->delay.time += (1.0 - next++->time) * travellers_.GetStep();
        } else {
            body->delay = {};
        }
    }
}

void MechanismMeetings::Arrive() {
    waysBack_.clear();
    ends_.clear();
    metLoose_.clear();
    runInto_.clear();
}

void MechanismMeetings::LookBack() {
    travellers_.Begin(false, true);
    for (VEQDynPhysical* body : bodies_)
        travellers_.LookBack(*body, HasStrayed(*body, farToSee), false);
    travellers_.FindNeighbours([](const VEQDynCollidable& other) { return !other.IsFixed() && other.AsPhysical(); });
}

void MechanismMeetings::FindWaysBack(std::span<VEQDynPhysical* const> moved) {
    LookBack();
    std::vector<Travellers::Pair>& neighbours = travellers_.GetNeighbours();
    if (neighbours.empty()) return;
    contacts_.Read();
    if (FindParties()) LookBack();
    std::erase_if(neighbours, [this](const Travellers::Pair& pair) {
        const auto& [a, b] = pair;
        const bool isAnyLoose = IsLoose(travellers_[a].GetBody()) || IsLoose(travellers_[b].GetBody());
        return isAnyLoose ? GetParty(a) == GetParty(b) : GetMechanism(a) == GetMechanism(b);
    });
    if (neighbours.empty()) return;
    for (auto& [a, b] : neighbours) {
        if (IsLedByJoints(travellers_[b].GetBody()) && IsLoose(travellers_[a].GetBody())) std::swap(a, b);
    }
    FindMechanisms(moved);
    FindWhoGoesOn();
    for (const auto& [a, b] : neighbours)
        Expect(a, b);
    while (travellers_.IsAnyExpected()) {
        const Travellers::Meeting next = travellers_.TakeFirst();
        if (!travellers_.IsStillExpected(next)) continue;
        VEQDynPhysical &one = travellers_[next.a].GetBody(), &other = travellers_[next.b].GetBody();
        if (other.IsActive() && !IsLedByJoints(other)) metLoose_.push_back({&other, &one, next.time});
        for (const int body : {next.a, next.b})
            StopParty(GetParty(body), next.time);
    }
    FindLooseToGoBack();
    FindRunInto();
    for (VEQDynPhysical* body : moved) {
        if (!body->IsActive() || !IsLedByJoints(*body) || body->detectorIndex < 0) continue;
        const double end = mechanisms_[FindParty(body->detectorIndex)].end;
        if (end == 1.0) continue;
        waysBack_.push_back({body, BodyWay(*body, travellers_.GetStep(), true).GetWayBack(end), end});
        ends_.resize(mechanisms_.size(), 1.0);
        ends_[body->detectorIndex] = end;
    }
}

void MechanismMeetings::FindMechanisms(std::span<VEQDynPhysical* const> moved) {
    mechanisms_.assign(detector_.GetCollidables().size(), {});
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        mechanisms_[FindMechanism(i)].hasLinks |= FindMechanism(i) != static_cast<int>(i);
    const auto notePush = [this](const VEQDynCollidable& body, const VEQDynCollidable& other) {
        if (body.detectorIndex < 0 || other.detectorIndex < 0) return;
        const int own = FindMechanism(body.detectorIndex), by = FindMechanism(other.detectorIndex);
        if (own == by) return;
        int& pushedBy = mechanisms_[own].pushedBy;
        pushedBy = pushedBy == Mechanism::nobody || pushedBy == by ? by : Mechanism::several;
    };
    const auto pushes = [](const auto& contact) { return contact->GetRowMultipliers()[0] > 0.0; };
    for (const VEQDynPhysical* body : moved) {  // either of two may know of their contacts
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.GetAge() != -1 || std::ranges::none_of(item.GetCollisions(), pushes)) continue;
            notePush(*body, *item.GetOther());
            notePush(*item.GetOther(), *body);
        }
    }
    for (VEQDynPhysical* body : bodies_) {  // the blow for which it has waited has come
        if (body->detectorIndex >= 0 && mechanisms_[FindMechanism(body->detectorIndex)].pushedBy != Mechanism::nobody)
            body->delay = {};
    }
    pairsOfParties_.clear();
    const std::vector<Travellers::Pair>& neighbours = travellers_.GetNeighbours();
    for (std::size_t i = 0; i < neighbours.size(); ++i) {
        const int a = GetParty(neighbours[i].first), b = GetParty(neighbours[i].second);
        pairsOfParties_.emplace_back(a, i);
        if (b != a) pairsOfParties_.emplace_back(b, i);
    }
    std::ranges::sort(pairsOfParties_);
}

/// Loose ones who have rested where a mechanism goes on make way for it: they wake.
void MechanismMeetings::FindRunInto() {
    for (const auto& [a, b] : travellers_.GetNeighbours()) {
        const VEQDynPhysical& mechanism = travellers_[a].GetBody();
        VEQDynPhysical& other = travellers_[b].GetBody();
        if (!other.GetInertia() || !other.constraints.empty() || IsStopped(a)) continue;
        if (HaveStayedBeside(mechanism, other, GetFarToSee(mechanism, other, farToSee))) continue;
        const Mechanism& party = mechanisms_[GetParty(a)];
        if (!party.isDriven && other.GetMass() > party.mass) continue;
        if (contacts_.HaveStayedOutside(mechanism, other) || !travellers_.Meet(a, b).FindOverlap()) continue;
        other.WakeUp();
        runInto_.push_back(&other);
    }
    if (!runInto_.empty()) contacts_.LookAgain();
}

/// Loose ones that a mechanism pushes go along with it, and so do those that they push: they go back together. Adds
/// them to those who look back; false if none of them has moved.
bool MechanismMeetings::FindParties() {
    together_ = contacts_.GetTied();
    const auto getMoving = [this](int index) {
        VEQDynPhysical* const body = detector_.GetCollidables()[index]->AsPhysical();
        return body && body->IsActive() ? body : nullptr;
    };
    std::vector<int> loose;
    for (const StepContacts::Touching& touching : contacts_.GetTouching()) {
        const auto& [a, b] = touching.pair;
        const VEQDynPhysical *one = getMoving(a), *other = getMoving(b);
        if (!one || !other || (!IsLoose(*one) && !IsLoose(*other))) continue;
        if (!touching.hasPushed && !HaveStayedBeside(*one, *other, GetFarToSee(*one, *other, farToSee))) continue;
        together_.Join(a, b);
        if (IsLoose(*one)) loose.push_back(a);
        if (IsLoose(*other)) loose.push_back(b);
    }
    if (loose.empty()) return false;
    std::vector<char> haveMechanism(detector_.GetCollidables().size());
    for (const VEQDynPhysical* body : bodies_) {
        if (body->detectorIndex >= 0) haveMechanism[FindParty(body->detectorIndex)] = true;
    }
    std::ranges::sort(loose);
    const auto again = std::ranges::unique(loose);
    loose.erase(again.begin(), again.end());
    const std::size_t nbJointed = bodies_.size();
    for (const int index : loose) {
        VEQDynPhysical* const body = getMoving(index);
        if (haveMechanism[FindParty(index)] && MeasureLastWay(*body) > farToSee) bodies_.push_back(body);
    }
    return bodies_.size() > nbJointed;
}

/// Loose ones of a party that has met somebody.
void MechanismMeetings::FindLooseToGoBack() {
    for (const StepContacts::Touching& touching : contacts_.GetTouching()) {
        const auto& [a, b] = touching.pair;
        const double end = mechanisms_[FindParty(a)].end;
        if (FindParty(a) != FindParty(b) || end == 1.0) continue;
        VEQDynPhysical *one = detector_.GetCollidables()[a]->AsPhysical(),
                       *other = detector_.GetCollidables()[b]->AsPhysical();
        if (IsLoose(*one) && MayMeetOthers(*one)) metLoose_.push_back({one, other, end});
        if (IsLoose(*other) && MayMeetOthers(*other)) metLoose_.push_back({other, one, end});
    }
}

/// What a motor or a hand leads would come late, and what lies in a large heap would come to rest late, as it meets
/// others again and again.
void MechanismMeetings::FindWhoGoesOn() {
    pushing_.clear();
    const auto goesOn = [this](int body) { mechanisms_[FindParty(body)].goesOn = true; };
    for (const VEQDynPhysical* body : bodies_) {
        if (body->detectorIndex < 0) continue;
        Mechanism& party = mechanisms_[FindParty(body->detectorIndex)];
        party.heaviest = std::max(party.heaviest, body->GetMass());
        party.mass += body->GetMass();
        if (!IsTakenAlong(*body)) continue;
        goesOn(body->detectorIndex);
        mechanisms_[FindParty(body->detectorIndex)].isDriven = true;
    }
    for (const StepContacts::Touching& touching : contacts_.GetTouching()) {
        const auto& [a, b] = touching.pair;
        if (!touching.hasPushed) continue;
        pushing_.emplace_back(std::minmax(FindMechanism(a), FindMechanism(b)));
        const bool goAlong = FindMechanism(a) != FindMechanism(b) && FindParty(a) == FindParty(b);
        if (goAlong && contacts_.GetHeap(a).nbBodies > mostInHeap) goesOn(a);
    }
    for (const auto& contact : detector_.GetContactsAhead()) {  // who are a hair apart after a blow
        const VEQDynContactData& found = contact->GetContactInfo();
        if (found.isAhead || !(contact->GetRowMultipliers()[0] > 0.0)) continue;
        const bool goOnTogether =
            MeasureGapAfterBlow(*contact->GetCollidableA()->AsPhysical(), *contact->GetCollidableB()->AsPhysical(),
                                travellers_.GetStep()) > 0.0;
        if (goOnTogether) pushing_.emplace_back(std::minmax(FindMechanism(found.indexA), FindMechanism(found.indexB)));
    }
    std::ranges::sort(pushing_);
    LetPushedGoOn();
}

/// Who is pushed along by one that goes on does so, too: it would go back into that, as washing into the drum that
/// spins it.
void MechanismMeetings::LetPushedGoOn() {
    pushedAlong_ = together_;
    const auto hasMoved = [this](int index) {
        const VEQDynPhysical* body = detector_.GetCollidables()[index]->AsPhysical();
        return body && body->IsActive() && MeasureLastWay(*body) > farToSeeOfJointed;
    };
    for (const StepContacts::Touching& touching : contacts_.GetTouching()) {
        const auto& [a, b] = touching.pair;
        if (touching.hasPushed && hasMoved(a) && hasMoved(b)) pushedAlong_.Join(a, b);
    }
    std::vector<char> goOn(mechanisms_.size());
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        goOn[pushedAlong_.Find(i)] |= mechanisms_[i].goesOn;
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        mechanisms_[i].goesOn = goOn[pushedAlong_.Find(i)];
}

bool MechanismMeetings::HavePushed(int a, int b) {
    const std::pair<int, int> pair(std::minmax(GetMechanism(a), GetMechanism(b)));
    return std::ranges::binary_search(pushing_, pair);
}

/// Whether a body has come from the front to one that goes on, and farther than that: it stops there, as the blow comes
/// from it.
static bool ComesToMeet(const VEQDynPhysical& body, const VEQDynPhysical& other) {
    const VEQTYV3Vector way = GetLastWay(body), wayOfOther = GetLastWay(other);
    return Dot(way, wayOfOther) < 0.0 && way.Norm() > wayOfOther.Norm() + MeasureLastWayOfEnds(other);
}

/// Those who push each other already go on together, or apart, unless one of them has been stopped.
void MechanismMeetings::Expect(int a, int b) {
    const bool isAnyStopped = IsStopped(a) || IsStopped(b);
    const VEQDynPhysical &one = travellers_[a].GetBody(), &other = travellers_[b].GetBody();
    const StepContacts::Touching* touching = contacts_.FindTouching(one, other);
    const bool mayHavePassed = !HaveStayedBeside(one, other, GetFarToPass(one, other));
    const bool havePushed =
        IsLedByJoints(one) && IsLedByJoints(other) ? HavePushed(a, b) : touching && touching->hasPushed;
    if (!isAnyStopped && (havePushed || (!mayHavePassed && contacts_.HaveStayedOutside(one, other)))) return;
    // From where they touched when it began, without a push by others, the next step would be the same one again.
    const Mechanism &ofOne = mechanisms_[GetMechanism(a)], &ofOther = mechanisms_[GetMechanism(b)];
    const bool areAlone = !ofOne.IsPushedByOthers(GetMechanism(b)) && !ofOther.IsPushedByOthers(GetMechanism(a));
    if (!isAnyStopped && touching && areAlone) return;
    const auto passesOn = [this](int traveller, const VEQDynPhysical& body) {
        return mechanisms_[GetParty(traveller)].goesOn && MeasureLastWay(body) > shallowOnSide;
    };
    const bool isOfMechanism = travellers_[b].looksBack || IsLedByJoints(other);  // or goes along with one
    const bool goesOneOn = passesOn(a, one), goesOtherOn = isOfMechanism && passesOn(b, other);
    if (goesOneOn && (goesOtherOn || !isOfMechanism || !ComesToMeet(other, one))) return;
    if (goesOtherOn && !ComesToMeet(one, other)) return;
    if (!isOfMechanism && !MayStopAt(one, other)) return;
    const auto hasWaited = [](const VEQDynPhysical& body) { return IsLedByJoints(body) && body.delay.time > 0.0; };
    const double time = travellers_.Meet(a, b).FindMeetingOfMechanisms(
        mayHavePassed, touching, ofOne.hasLinks || ofOther.hasLinks, hasWaited(one) || hasWaited(other));
    if (time < 1.0) travellers_.Expect(time, a, b);
}

/// Whether a mechanism stops where it has met a loose one. A lighter one makes way, and `ThrownBodies` see to that,
/// unless the mechanism goes back anyway.
bool MechanismMeetings::MayStopAt(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose) {
    const auto hasMoved = [](const VEQDynPhysical& body) { return MeasureLastWay(body) > shallowOnSide; };
    const int party = FindParty(mechanism.detectorIndex), ofLoose = FindParty(loose.detectorIndex);
    if (!hasMoved(mechanism) || IsLed(loose) ||
        (contacts_.IsPressed(loose) && hasMoved(loose) && mechanisms_[ofLoose].goesOn))
        return false;
    // What is carried along may meet others without end: that must not hold up whoever carries it.
    if (IsLoose(mechanism)) return loose.GetMass() >= mechanisms_[party].heaviest;
    return loose.GetMass() >= mechanism.GetMass() || party == ofLoose || mechanisms_[party].end < 1.0;
}

void MechanismMeetings::StopParty(int party, double time) {
    double& end = mechanisms_[party].end;
    if (end <= time || mechanisms_[party].goesOn) return;
    end = time;
    const auto pairs = std::ranges::equal_range(pairsOfParties_, party, {}, &std::pair<int, int>::first);
    for (const auto& [own, pair] : pairs) {
        for (const int one : {travellers_.GetNeighbours()[pair].first, travellers_.GetNeighbours()[pair].second}) {
            if (GetParty(one) == party) travellers_.Ask(one).way->EndAt(time);
        }
    }
    for (const auto& [own, pair] : pairs)
        Expect(travellers_.GetNeighbours()[pair].first, travellers_.GetNeighbours()[pair].second);
}

double MechanismMeetings::MeasureHeaviestToPress(const VEQDynPhysical& body) {
    if (mechanisms_.empty() || !body.IsActive() || !IsLedByJoints(body) || GoesBack(body)) return 0.0;
    const Mechanism& party = mechanisms_[FindParty(body.detectorIndex)];
    return party.isDriven ? HUGE_VAL : party.mass;
}
