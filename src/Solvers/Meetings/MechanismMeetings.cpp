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
#include "Solvers/Meetings/Meetings.h"

namespace {

/// Whether a motor or a hand leads it.
bool IsTakenAlong(const VEQDynPhysical& body) {
    const auto drives = [](const VEQDynConstraint* constraint) {  // motors between bodies, too
        return constraint->IsJoint() && static_cast<const VEQDynJoint*>(constraint)->IsDriving();
    };
    return body.GetMotionNotes().isDriven || IsLed(body) || std::ranges::any_of(body.constraints, drives);
}

}  // namespace

/// False if none of them has gone far enough for anybody to see.
bool Meetings::GatherJointed(std::span<VEQDynPhysical* const> moved) {
    thrown_.clear();
    std::ranges::copy_if(moved, std::back_inserter(thrown_), [](const auto* body) {
        return body->IsActive() && body->GetInertia() && IsLedByJoints(*body);
    });
    const auto isFast = [](const VEQDynPhysical* body) { return MeasureLastWay(*body) > farToSeeOfJointed; };
    return std::ranges::any_of(thrown_, isFast);
}

const std::vector<WayBack>& Meetings::FindMet(std::span<VEQDynPhysical* const> moved) {
    waysBack_.clear();
    runInto_.clear();
    metLoose_.clear();
    mechanisms_.clear();
    leftOfStep_.assign(detector_.GetCollidables().size(), 1.0);
    if (GatherJointed(moved)) FindWaysBack(moved);
    auto next = waysBack_.begin();
    for (VEQDynPhysical* body : moved) {
        if (next != waysBack_.end() && next->body == body) {
            body->delay.time += (1.0 - next++->time) * step_;
        } else {
            body->delay = {};
        }
    }
    return waysBack_;
}

void Meetings::FindWaysBack(std::span<VEQDynPhysical* const> moved) {
    const auto lookBack = [this] {
        Begin(false, true);
        for (VEQDynPhysical* body : thrown_)
            LookBack(*body, true, false);
        FindNeighbours([](const VEQDynCollidable& other) { return !other.IsFixed() && other.AsPhysical(); });
    };
    lookBack();
    if (neighbours_.empty()) return;
    FindTouching();
    FindTied();
    if (FindParties()) lookBack();
    std::erase_if(neighbours_, [this](const std::pair<int, int>& pair) {
        const auto& [a, b] = pair;
        const bool isAnyLoose =
            IsLoose(*travellers_[a].collidable->AsPhysical()) || IsLoose(*travellers_[b].collidable->AsPhysical());
        return isAnyLoose ? GetParty(a) == GetParty(b) : GetMechanism(a) == GetMechanism(b);
    });
    if (neighbours_.empty()) return;
    for (auto& [a, b] : neighbours_) {
        if (IsLedByJoints(*travellers_[b].collidable->AsPhysical()) &&
            IsLoose(*travellers_[a].collidable->AsPhysical()))
            std::swap(a, b);
    }
    FindMechanisms(moved);
    FindWhoGoesOn();
    expected_.clear();
    for (const auto& [a, b] : neighbours_)
        ExpectOfMechanisms(a, b);
    while (!expected_.empty()) {
        const Meeting next = TakeFirst();
        if (!IsStillExpected(next)) continue;
        VEQDynPhysical &one = *travellers_[next.a].collidable->AsPhysical(),
                       &other = *travellers_[next.b].collidable->AsPhysical();
        if (other.IsActive() && !IsLedByJoints(other)) metLoose_.push_back({&other, &one, next.time});
        for (const int body : {next.a, next.b})
            StopParty(GetParty(body), next.time);
    }
    FindLooseToGoBack();
    FindRunInto();
    for (VEQDynPhysical* body : moved) {
        if (!body->IsActive() || !IsLedByJoints(*body) || body->detectorIndex < 0) continue;
        const double end = mechanisms_[together_.Find(body->detectorIndex)].end;
        if (end == 1.0) continue;
        waysBack_.push_back({body, BodyWay(*body, step_, true).GetWayBack(end), end});
    }
}

void Meetings::FindMechanisms(std::span<VEQDynPhysical* const> moved) {
    mechanisms_.assign(detector_.GetCollidables().size(), {});
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        mechanisms_[tied_.Find(i)].hasLinks |= tied_.Find(i) != static_cast<int>(i);
    const auto notePush = [this](const VEQDynCollidable& body, const VEQDynCollidable& other) {
        if (body.detectorIndex < 0 || other.detectorIndex < 0) return;
        const int own = tied_.Find(body.detectorIndex), by = tied_.Find(other.detectorIndex);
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
    for (VEQDynPhysical* body : thrown_) {  // the blow for which it has waited has come
        if (body->detectorIndex >= 0 && mechanisms_[tied_.Find(body->detectorIndex)].pushedBy != Mechanism::nobody)
            body->delay = {};
    }
    pairsOfParties_.clear();
    for (std::size_t i = 0; i < neighbours_.size(); ++i) {
        const int a = GetParty(neighbours_[i].first), b = GetParty(neighbours_[i].second);
        pairsOfParties_.emplace_back(a, i);
        if (b != a) pairsOfParties_.emplace_back(b, i);
    }
    std::ranges::sort(pairsOfParties_);
}

/// Loose ones who have rested where a mechanism goes on make way for it: they wake.
void Meetings::FindRunInto() {
    for (const auto& [a, b] : neighbours_) {
        const VEQDynPhysical& mechanism = *travellers_[a].collidable->AsPhysical();
        VEQDynPhysical& other = *travellers_[b].collidable->AsPhysical();
        if (!other.GetInertia() || !other.constraints.empty() || Ask(a).way->GetEnd() < 1.0) continue;
        if (HaveStayedBeside(mechanism, other, GetFarToSee(mechanism, other, farToSee))) continue;
        const Mechanism& party = mechanisms_[GetParty(a)];
        if (!party.isDriven && other.GetMass() > party.mass) continue;
        if (HaveStayedOutside(mechanism, other) || !Meet(a, b).FindOverlap()) continue;
        other.WakeUp();
        runInto_.push_back(&other);
    }
}

/// Loose ones that a mechanism pushes go along with it, and so do those that they push: they go back together. Adds
/// them to those who look back; false if none of them has moved.
bool Meetings::FindParties() {
    together_ = tied_;
    const auto getMoving = [this](int index) {
        VEQDynPhysical* const body = detector_.GetCollidables()[index]->AsPhysical();
        return body && body->IsActive() ? body : nullptr;
    };
    std::vector<int> loose;
    for (const Touching& touching : touching_) {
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
    for (const VEQDynPhysical* body : thrown_) {
        if (body->detectorIndex >= 0) haveMechanism[together_.Find(body->detectorIndex)] = true;
    }
    std::ranges::sort(loose);
    const auto again = std::ranges::unique(loose);
    loose.erase(again.begin(), again.end());
    const std::size_t nbJointed = thrown_.size();
    for (const int index : loose) {
        VEQDynPhysical* const body = getMoving(index);
        if (haveMechanism[together_.Find(index)] && MeasureLastWay(*body) > farToSee) thrown_.push_back(body);
    }
    return thrown_.size() > nbJointed;
}

/// Loose ones of a party that has met somebody.
void Meetings::FindLooseToGoBack() {
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        const double end = mechanisms_[together_.Find(a)].end;
        if (together_.Find(a) != together_.Find(b) || end == 1.0) continue;
        VEQDynPhysical *one = detector_.GetCollidables()[a]->AsPhysical(),
                       *other = detector_.GetCollidables()[b]->AsPhysical();
        if (IsLoose(*one) && MayMeetOthers(*one)) metLoose_.push_back({one, other, end});
        if (IsLoose(*other) && MayMeetOthers(*other)) metLoose_.push_back({other, one, end});
    }
}

/// What a motor or a hand leads would come late, and what lies in a large heap would come to rest late, as it meets
/// others again and again. Nobody is kept for more than two steps on end.
void Meetings::FindWhoGoesOn() {
    pushing_.clear();
    const auto goesOn = [this](int body) { mechanisms_[together_.Find(body)].goesOn = true; };
    for (const VEQDynPhysical* body : thrown_) {
        if (body->detectorIndex < 0) continue;
        Mechanism& party = mechanisms_[together_.Find(body->detectorIndex)];
        party.heaviest = std::max(party.heaviest, body->GetMass());
        party.mass += body->GetMass();
        if (body->delay.time > 2.0 * step_) goesOn(body->detectorIndex);  // it hangs in the air
        if (!IsTakenAlong(*body)) continue;
        goesOn(body->detectorIndex);
        mechanisms_[together_.Find(body->detectorIndex)].isDriven = true;
    }
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        if (!touching.hasPushed) continue;
        pushing_.emplace_back(std::minmax(tied_.Find(a), tied_.Find(b)));
        const bool goAlong = tied_.Find(a) != tied_.Find(b) && together_.Find(a) == together_.Find(b);
        if (goAlong && heaps_[inHeap_.Find(a)].nbBodies > mostInHeap) goesOn(a);
    }
    for (const auto& contact : detector_.GetContactsAhead()) {  // who are a hair apart after a blow
        const VEQDynContactData& found = contact->GetContactInfo();
        if (found.isAhead || !(contact->GetRowMultipliers()[0] > 0.0)) continue;
        const bool goOnTogether = MeasureGapAfterBlow(*contact->GetCollidableA()->AsPhysical(),
                                                      *contact->GetCollidableB()->AsPhysical(), step_) > 0.0;
        if (goOnTogether) pushing_.emplace_back(std::minmax(tied_.Find(found.indexA), tied_.Find(found.indexB)));
    }
    std::ranges::sort(pushing_);
    LetPushedGoOn();
}

/// Who is pushed along by one that goes on does so, too: it would go back into that, as washing into the drum that
/// spins it.
void Meetings::LetPushedGoOn() {
    pushedAlong_ = together_;
    const auto hasMoved = [this](int index) {
        const VEQDynPhysical* body = detector_.GetCollidables()[index]->AsPhysical();
        return body && body->IsActive() && MeasureLastWay(*body) > farToSeeOfJointed;
    };
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        if (touching.hasPushed && hasMoved(a) && hasMoved(b)) pushedAlong_.Join(a, b);
    }
    std::vector<char> goOn(mechanisms_.size());
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        goOn[pushedAlong_.Find(i)] |= mechanisms_[i].goesOn;
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        mechanisms_[i].goesOn = goOn[pushedAlong_.Find(i)];
}

bool Meetings::HaveMechanismsPushed(int a, int b) {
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
void Meetings::ExpectOfMechanisms(int a, int b) {
    const bool isAnyStopped = Ask(a).way->GetEnd() < 1.0 || Ask(b).way->GetEnd() < 1.0;
    const VEQDynPhysical &one = *travellers_[a].collidable->AsPhysical(),
                         &other = *travellers_[b].collidable->AsPhysical();
    const Touching* touching = FindTouching(one, other);
    const bool mayHavePassed = !HaveStayedBeside(one, other, GetFarToPass(one, other));
    const bool havePushed =
        IsLedByJoints(one) && IsLedByJoints(other) ? HaveMechanismsPushed(a, b) : touching && touching->hasPushed;
    if (!isAnyStopped && (havePushed || (!mayHavePassed && HaveStayedOutside(one, other)))) return;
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
    const double time = Meet(a, b).FindMeetingOfMechanisms(mayHavePassed, touching, ofOne.hasLinks || ofOther.hasLinks,
                                                           hasWaited(one) || hasWaited(other));
    if (time < 1.0) ExpectAt(time, a, b);
}

/// Whether a mechanism stops where it has met a loose one. A lighter one makes way, and `StopThrown` sees to that,
/// unless others are behind it, or the mechanism goes back anyway. Whoever sleeps lies on something.
bool Meetings::MayStopAt(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose) {
    const auto hasMoved = [](const VEQDynPhysical& body) { return MeasureLastWay(body) > shallowOnSide; };
    const int party = together_.Find(mechanism.detectorIndex), ofLoose = together_.Find(loose.detectorIndex);
    if (!hasMoved(mechanism) || IsLed(loose) || (IsPressed(loose) && hasMoved(loose) && mechanisms_[ofLoose].goesOn))
        return false;
    // What is carried along may meet others without end: that must not hold up whoever carries it.
    if (IsLoose(mechanism)) return loose.GetMass() >= mechanisms_[party].heaviest;
    if (loose.GetMass() >= mechanism.GetMass() || party == ofLoose || mechanisms_[party].end < 1.0) return true;
    return !IsHeldOnGround(mechanism) && (!loose.IsAwake() || IsAnyBehind(mechanism, loose));
}

/// Whether a mechanism would press a lighter one against somebody within the step who does not make way, maybe by
/// others who do.
bool Meetings::IsAnyBehind(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose) {
    constexpr double ahead = 0.5;          // cosine
    constexpr std::size_t mostInRow = 50;  // of a heap, nobody sees whether the last ones give way
    if (all_.IsEmpty()) SortAll();
    const double heaviest = mechanisms_[together_.Find(mechanism.detectorIndex)].mass;
    const auto makesWay = [heaviest](const VEQDynPhysical& body) {
        return !body.IsFixed() && !IsLedByJoints(body) && body.GetMass() <= heaviest;
    };
    TYVDynFactory& factory = detector_.GetSimulation().GetFactory();
    struct Reached {
        double time;  // when he is pressed
        int traveller;
    };
    std::vector<Reached> row{{0.0, places_[loose.detectorIndex]}};
    bool isAny = false;
    for (std::size_t i = 0; i < row.size() && row.size() <= mostInRow && !isAny; ++i) {
        std::swap(row[i], *std::ranges::min_element(row.begin() + i, row.end(), {}, &Reached::time));
        const auto [time, traveller] = row[i];
        WayBounds bounds(*travellers_[traveller].collidable, step_, directions_);
        bounds.Stretch(GetLastWay(mechanism), directions_);
        all_.VisitNear(bounds, [&](const WayBounds& near) {
            const VEQDynPhysical& other = *near.collidable->AsPhysical();
            const int next = FindPlace(*near.collidable);
            if (isAny || std::ranges::count(row, next, &Reached::traveller) || AreTied(mechanism, other)) return;
            if (detector_.IsIgnored(*bounds.collidable, other)) return;
            VEQTYV3Vector way = GetLastWay(mechanism);
            if (other.IsActive()) way = way - GetLastWay(other);
            const auto [normal, depth] = Meet(traveller, next).FindSide(0.0, FromImplDistance(factory, way.Norm()));
            const double nearer = -Dot(way, normal), gap = std::max(ToImplDistance(factory, -depth), 0.0);
            if (!(nearer > ahead * way.Norm()) || !((1.0 - time) * nearer > gap)) return;
            isAny = !makesWay(other);
            row.push_back({time + gap / nearer, next});
        });
    }
    return isAny;
}

void Meetings::SortAll() {
    for (const auto& collidable : detector_.GetCollidables()) {
        if (collidable && collidable->AsPhysical() && MayMeetOthers(*collidable))
            all_.Add({*collidable, step_, directions_});
    }
    all_.Sort(axis_);
}

void Meetings::StopParty(int party, double time) {
    double& end = mechanisms_[party].end;
    if (end <= time || mechanisms_[party].goesOn) return;
    end = time;
    const auto pairs = std::ranges::equal_range(pairsOfParties_, party, {}, &std::pair<int, int>::first);
    for (const auto& [own, pair] : pairs) {
        for (const int one : {neighbours_[pair].first, neighbours_[pair].second}) {
            if (GetParty(one) == party) Ask(one).way->EndAt(time);
        }
    }
    for (const auto& [own, pair] : pairs)
        ExpectOfMechanisms(neighbours_[pair].first, neighbours_[pair].second);
}

const std::vector<SunkPlace>& Meetings::FindSunk(std::span<VEQDynPhysical* const> moved) {
    waysBack_.clear();  // they have gone back
    sunk_.clear();
    sunkPairs_.clear();
    if (!GatherJointed(moved)) return sunk_;
    FindTouching();
    Begin(true, true);
    for (VEQDynPhysical* body : thrown_)
        LookBack(*body, true, false);
    FindNeighbours([](const VEQDynCollidable& other) { return other.IsFixed() || other.IsActive(); });
    const auto getIsland = [this](int traveller) {
        return travellers_[traveller].collidable->AsPhysical()->GetMotionNotes().islandIndex;
    };
    double deepest = 0.0;
    std::vector<int> islands;  // that have got into others
    std::erase_if(neighbours_, [&](const std::pair<int, int>& pair) {
        const auto& [a, b] = pair;
        const bool canBothMove = travellers_[b].collidable->IsActive();
        if (canBothMove && getIsland(a) != getIsland(b)) return true;
        const double come = NoteSunk(a, b);
        deepest = std::max(deepest, come);
        if (come > 0.0) islands.push_back(getIsland(a));
        return come > 0.0 || (canBothMove && !AreTied(*travellers_[a].collidable, *travellers_[b].collidable));
    });
    if (deepest == 0.0) return sunk_;
    std::ranges::sort(islands);
    // What gets one limb out must not lead the next one in.
    for (const auto& [a, b] : neighbours_) {
        if (!std::ranges::binary_search(islands, getIsland(a))) continue;
        Encounter encounter = Meet(a, b);
        const auto [normal, depth] =
            encounter.FindSide(1.0, FromImplDistance(detector_.GetSimulation().GetFactory(), deepest));
        if (normal != VEQTYV3Vector())
            sunkPairs_.push_back({a, b, normal, deepest, std::max(depth, encounter.GetKept()), true});
    }
    for (std::size_t i = 0; i < sunkPairs_.size(); ++i)
        MeasurePlaces(i, sunk_);
    return sunk_;
}

/// Whether two touch no farther from a joint than one is thick: there parts are often drawn into each other, or have
/// only bent about their pin.
bool Meetings::TouchAtJoint(VEQDynPhysical& a, VEQDynPhysical& b, const VEQTYV3Point& point,
                            const VEQTYV3Vector& normal) {
    const double thinner = b.IsActive() ? std::min(a.GetHalfThickness(), b.GetHalfThickness()) : a.GetHalfThickness();
    return PairJoints(a, b).MeasureLever(point, normal) <= 2.0 * thinner;
}

/// Notes a pair where a body has got in, and tells how deep. Who has been in the other one before may stay so.
double Meetings::NoteSunk(int a, int b) {
    VEQDynPhysical& body = *travellers_[a].collidable->AsPhysical();
    VEQDynCollidable& other = *travellers_[b].collidable;
    const double far = GetFarToSee(body, *other.AsPhysical(), farToSeeOfJointed);
    if (HaveStayedBeside(body, *other.AsPhysical(), far) || HaveStayedOutside(body, other)) return 0.0;
    // Loose ones are knocked away by the next step, or carry on what lies on them. Who has turned far into one by the
    // blow gets out at once.
    const bool isLoose = other.IsActive() && !travellers_[b].looksBack;
    Encounter encounter = Meet(a, b);
    const auto overlap =
        encounter.FindOverlap(isLoose ? !IsHeldOnGround(body) : other.IsActive() && AreTied(body, other));
    if (!overlap || TouchAtJoint(body, *other.AsPhysical(), overlap->point, overlap->normal)) return 0.0;
    if (isLoose && overlap->depth < far) return 0.0;
    TYVDynFactory& factory = detector_.GetSimulation().GetFactory();
    double kept = encounter.GetKept();
    const double depth = FromImplDistance(factory, overlap->depth) + kept;
    kept = std::max(kept, encounter.FindSide(0.0, kept).depth);
    const bool staysIn = IsPressed(body) && !MayHavePassed(body) && HasOthersBehind(body, overlap->normal, nullptr);
    if (!(depth > kept) || staysIn) return 0.0;
    const double come = ToImplDistance(factory, depth - kept);
    const bool yields = isLoose && !HasOthersBehind(*other.AsPhysical(), -overlap->normal, &body);
    sunkPairs_.push_back({a, b, overlap->normal, come, kept, yields || (other.IsActive() && !isLoose)});
    return come;
}

void Meetings::MeasurePlaces(int pair, std::vector<SunkPlace>& places) {
    const auto& [a, b, normal, nearer, kept, yields] = sunkPairs_[pair];
    TYVDynFactory& factory = detector_.GetSimulation().GetFactory();
    travellers_[a].way.reset();
    if (travellers_[b].collidable->IsActive()) travellers_[b].way.reset();
    VEQDynPhysical* const body = travellers_[a].collidable->AsPhysical();
    VEQDynPhysical* const other = travellers_[b].collidable->AsPhysical();
    Encounter encounter = Meet(a, b);
    for (const VEQDynCDContact& contact : encounter.FindPlaces(normal, FromImplDistance(factory, nearer))) {
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        if (TouchAtJoint(*body, *other, point, contact.normal)) continue;
        places.push_back({pair, body, other->IsActive() && yields ? other : nullptr, point, contact.normal,
                          ToImplDistance(factory, contact.depth - kept), ToImplDistance(factory, kept)});
    }
}

/// Loose ones have stopped where the others were before these got out: what lies in a box would go on into its bottom.
void Meetings::StopAtSunk(std::span<VEQDynPhysical* const> moved) {
    const auto hasGotOut = [](const SunkPlace& place) { return place.way > 0.0; };
    const auto isLoose = [](const VEQDynPhysical* body) { return IsLoose(*body); };
    if (std::ranges::none_of(sunk_, hasGotOut) || std::ranges::none_of(moved, isLoose)) return;
    FindTied();
    haveGotOut_.assign(detector_.GetCollidables().size(), false);
    for (const SunkPlace& place : sunk_)
        haveGotOut_[tied_.Find(place.body->detectorIndex)] |= hasGotOut(place);
    runInto_.clear();
    metLoose_.clear();
    StopThrown(moved);
    haveGotOut_.clear();
}
