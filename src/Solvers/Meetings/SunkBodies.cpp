#include "Solvers/Meetings/SunkBodies.h"

#include <algorithm>

#include "Frame/UnitScaling.h"
#include "Joint/PairJoints.h"
#include "Model/Simulation.h"
#include "Solvers/Meetings/MeetingRules.h"

/// Whether two touch no farther from a joint than one is thick: there parts are often drawn into each other, or have
/// only bent about their pin.
static bool TouchAtJoint(VEQDynPhysical& a, VEQDynPhysical& b, const VEQTYV3Point& point, const VEQTYV3Vector& normal) {
    const double thinner = b.IsActive() ? std::min(a.GetHalfThickness(), b.GetHalfThickness()) : a.GetHalfThickness();
    return PairJoints(a, b).MeasureLever(point, normal) <= 2.0 * thinner;
}

const std::vector<SunkPlace>& SunkBodies::Find(std::span<VEQDynPhysical* const> moved) {
    places_.clear();
    pairs_.clear();
    FindJointed(moved, jointed_);
    if (jointed_.empty()) return places_;
    contacts_.Read();
    travellers_.Begin(true, true);
    for (VEQDynPhysical* body : jointed_)
        travellers_.LookBack(*body, HasStrayed(*body, farToSeeOfJointed), false);
    travellers_.FindNeighbours([](const VEQDynCollidable& other) { return other.IsFixed() || other.IsActive(); });
    const auto getIsland = [this](int traveller) {
        return travellers_[traveller].GetBody().GetMotionNotes().islandIndex;
    };
    for (const auto& [a, b] : travellers_.GetNeighbours()) {
        if (!travellers_[b].collidable->IsActive() || getIsland(a) == getIsland(b)) Note(a, b);
    }
    for (std::size_t i = 0; i < pairs_.size(); ++i)
        MeasurePlaces(i, places_);
    return places_;
}

/// Who has been in the other one before may stay so.
void SunkBodies::Note(int a, int b) {
    VEQDynPhysical& body = travellers_[a].GetBody();
    VEQDynCollidable& other = *travellers_[b].collidable;
    const double far = GetFarToSee(body, *other.AsPhysical(), farToSeeOfJointed);
    if (HaveStayedBeside(body, *other.AsPhysical(), far) || contacts_.HaveStayedOutside(body, other)) return;
    // Loose ones are knocked away by the next step, or carry on what lies on them. Who has turned far into one by the
    // blow gets out at once.
    const bool isLoose = other.IsActive() && !travellers_[b].looksBack;
    Encounter encounter = travellers_.Meet(a, b);
    const auto overlap = encounter.FindOverlap(isLoose ? !contacts_.IsHeldOnGround(body)
                                                       : other.IsActive() && contacts_.AreTied(body, other));
    if (!overlap || TouchAtJoint(body, *other.AsPhysical(), overlap->point, overlap->normal)) return;
    if (isLoose && overlap->depth < far) return;
    TYVDynFactory& factory = detector_.GetSimulation().GetFactory();
    double kept = encounter.GetKept();
    const double depth = FromImplDistance(factory, overlap->depth) + kept;
    kept = std::max(kept, encounter.FindSide(0.0, kept).depth);
    if (!(depth > kept)) return;
    const bool yields =
        other.IsActive() && !(isLoose && contacts_.HasOthersBehind(*other.AsPhysical(), -overlap->normal, body));
    pairs_.push_back({a, b, overlap->normal, depth - kept, kept, yields});
}

void SunkBodies::MeasurePlaces(int pair, std::vector<SunkPlace>& places) {
    const auto& [a, b, normal, come, kept, yields] = pairs_[pair];
    TYVDynFactory& factory = detector_.GetSimulation().GetFactory();
    travellers_[a].way.reset();
    if (travellers_[b].collidable->IsActive()) travellers_[b].way.reset();
    VEQDynPhysical* const body = &travellers_[a].GetBody();
    VEQDynPhysical* const other = &travellers_[b].GetBody();
    Encounter encounter = travellers_.Meet(a, b);
    for (const VEQDynCDContact& contact : encounter.FindPlaces(normal, come)) {
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        if (TouchAtJoint(*body, *other, point, contact.normal)) continue;
        places.push_back({pair, body, other->IsActive() && yields ? other : nullptr, point, contact.normal,
                          ToImplDistance(factory, contact.depth - kept), ToImplDistance(factory, kept)});
    }
}

std::vector<char> SunkBodies::FindWhoGotOut() {
    const auto hasGotOut = [](const SunkPlace& place) { return place.way > 0.0; };
    if (std::ranges::none_of(places_, hasGotOut)) return {};
    DisjointSets& mechanisms = contacts_.GetTied();
    const int nbBodies = static_cast<int>(detector_.GetCollidables().size());
    std::vector<char> haveGotOut(nbBodies);
    for (const SunkPlace& place : places_)
        haveGotOut[mechanisms.Find(place.body->detectorIndex)] |= hasGotOut(place);
    for (int i = 0; i < nbBodies; ++i)  // the first one of each has the smallest number
        haveGotOut[i] = haveGotOut[mechanisms.Find(i)];
    return haveGotOut;
}

FirstMeeting FindFirstMeeting(std::span<const SunkPlace> places) {
    FirstMeeting first;
    for (std::size_t i = 0; i < places.size(); ++i) {
        const auto& [pair, body, other, point, out, way, kept] = places[i];
        const auto getCome = [&](const VEQDynPhysical& one) {
            return -Dot(GetLastWay(one) + Cross(GetLastTurn(one), point - VEQTYV3Point(one.GetState().comPosition)),
                        out);
        };
        const double come = getCome(*body) - (other ? getCome(*other) : 0.0);
        if (way > first.share * come && way < come) first = {static_cast<int>(i), way / come};
    }
    return first;
}
