#include <algorithm>
#include <cmath>
#include <utility>

#include "Model/LastWay.h"
#include "Numerics/SixNumbers.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Solvers/Mechanisms/MechanismSimulator.h"
#include "Solvers/Meetings/SunkBodies.h"
#include "Solvers/VEQDynMSSimuIsland.h"

// Where a mechanism lands. Its bodies are in others before a contact stops them, so they get out again. One that has
// flown or swung freely until then goes back in time as a whole. Where it has touched something before, or a motor
// leads a part of it, its bodies get out as their joints let them, and that part stays where it is, as long as others
// can make way. They keep their speeds: the next step begins with the blow.

/// The places of an island where it has got into others. Whoever is pushed out of one has to stay in touch there, or
/// the next step would not find the contact.
class MechanismSimulator::SunkPlaces {
public:
    explicit SunkPlaces(std::span<const SunkPlace> places)
        : places_(places.begin(), places.end()), pushes_(places.size()) {
        for (const SunkPlace& place : places) {
            if (pairs_.empty() || pairs_.back() != place.pair) pairs_.push_back(place.pair);
        }
    }
    std::span<const SunkPlace> Get() const { return places_; }
    /// How hard a place has been pushed so far, and may be pulled back, if a push moves it by its response.
    double GetPush(std::size_t place, double response) {
        if (pushes_[place] == HUGE_VAL) pushes_[place] = response > 0.0 ? raised_ / response : 0.0;
        return pushes_[place];
    }
    /// It has got out so far as all went back in time. What turns about it must not draw it in again by any force.
    void Raise(std::size_t place, double way) {
        pushes_[place] = HUGE_VAL;
        raised_ = way;
    }
    void Push(std::size_t place, double push) { pushes_[place] += push; }
    bool IsAnyWrong() const {
        constexpr double precise = 0.5;
        for (std::size_t i = 0; i < places_.size(); ++i) {
            const double error = pushes_[i] > 0.0 ? std::abs(places_[i].way) : places_[i].way;
            if (error > precise * places_[i].kept) return true;
        }
        return false;
    }
    /// Calls `move`, which moves the bodies, and measures the places anew. What is round touches in another one then:
    /// the nearest goes on for it.
    template <class Move>
    void Follow(const LookAgain& lookAgain, const Move& move) {
        std::vector<SunkPlace> former = places_;
        for (SunkPlace& place : former)
            place.point = place.body->GetTransformationRef().Inverse() * place.point;
        move();
        const Values formerPushes = pushes_;
        places_.clear();
        for (const int pair : pairs_)
            lookAgain(pair, places_);
        pushes_.assign(places_.size(), 0.0);
        for (std::size_t i = 0; i < former.size(); ++i) {
            if (!(formerPushes[i] > 0.0)) continue;
            const VEQTYV3Point point = former[i].body->GetTransformationRef() * former[i].point;
            double least = HUGE_VAL;
            std::size_t nearest = 0;
            for (std::size_t k = 0; k < places_.size(); ++k) {
                const double square = (places_[k].point - point).SquareNorm();
                if (places_[k].pair != former[i].pair || square >= least) continue;
                least = square;
                nearest = k;
            }
            if (least < HUGE_VAL) pushes_[nearest] += formerPushes[i];
        }
    }

private:
    std::vector<int> pairs_;
    std::vector<SunkPlace> places_;
    Values pushes_;        // infinite: of whom the first round will tell
    double raised_ = 0.0;  // by going back in time
};

/// How long ago the speeds of its bodies belonged to their places.
double MechanismSimulator::GetLag(const Mechanism& mechanism, double h) const {
    const VEQDynPhysical& body = *GetBodies(mechanism).front().body;
    if (body.tree) return body.tree->GetLag();
    return body.lead.time > 0.0 ? 0.0 : 0.5 * h;
}

/// Returns the speeds that the joints ask for.
MechanismSimulator::Values MechanismSimulator::BeginToGetApart(VEQDynMSSimuIsland& island, double h) {
    GatherMoved(island);
    FindLinks(island);
    rows_.resize(std::max(rows_.size(), links_.size() * VEQDynJoint::maxRows));
    std::size_t nbRows = 0;
    for (Link& link : links_) {
        link.firstRow = nbRows;
        link.nbRows = BuildTies(link, true, &rows_[nbRows]);
        nbRows += link.nbRows;
    }
    areTouched_ = false;
    touching_.clear();
    contactsOnWay_.Clear();
    MeasureJoints(h);
    RenewRows(h);
    flights_.clear();
    for (Mechanism& mechanism : mechanisms_) {
        mechanism.energy = KeptMotion::SumEnergies(GetBodies(mechanism), GetLag(mechanism, h));
        flights_.emplace_back(GetBodies(mechanism), GetLag(mechanism, h));
    }
    return hardBias_;
}

/// A blow has changed the speeds when the step began, loads do so all the time.
void MechanismSimulator::GoBack(VEQDynMSSimuIsland& island, std::span<const WayBack> ways, double h) {
    const Values formerSpeeds = BeginToGetApart(island, h);
    for (Body& b : bodies_)
        b.way = {};
    for (const auto& [body, way, time] : ways) {
        bodies_[body->solverIndex].way = way;
        body->CountTurn(way.angular);
        if (!island.GetContacts().empty()) continue;
        const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
        const VEQDynTwist v = body->GetVelocity(),
                          then = v - (1.0 - time) * (v - VEQDynTwist{former.velocity[0], former.velocity[1]});
        body->SetVelocity(then.linear, then.angular);
    }
    GoBesides(h);
    BeginAnew();
    FollowPlaces(formerSpeeds, h);
}

void MechanismSimulator::GetApart(VEQDynMSSimuIsland& island, std::span<const SunkPlace> places,
                                  const LookAgain& lookAgain, double h) {
    const Values formerSpeeds = BeginToGetApart(island, h);
    constexpr int mostRounds = 8;
    SunkPlaces left(places);
    if (island.GetContacts().empty() && std::ranges::none_of(island.GetJoints(), &VEQDynJoint::IsDriven)) {
        left.Follow(lookAgain, [&] { GoBackInTime(left, h); });
    }
    for (int round = 0; round < mostRounds && left.IsAnyWrong(); ++round)
        left.Follow(lookAgain, [&] { GoOut(left, h); });
    FollowPlaces(formerSpeeds, h);
}

/// What has flown or swung freely until now was there not long ago, all of it. Who has met others first stays in touch.
void MechanismSimulator::GoBackInTime(SunkPlaces& places, double h) {
    const auto [first, share] = FindFirstMeeting(places.Get());
    if (first < 0) return;
    places.Raise(first, places.Get()[first].way);
    for (Body& b : bodies_) {
        const VEQDynPhysical::PreviousState& former = b.body->GetPreviousState();
        const VEQDynTwist v = b.velocity - share * (b.velocity - VEQDynTwist{former.velocity[0], former.velocity[1]});
        b.body->SetVelocity(v.linear, v.angular);
        b.way = -share * VEQDynTwist{GetLastWay(*b.body), GetLastTurn(*b.body)};
        b.body->CountTurn(b.way.angular);
    }
    GoBesides(h);
    BeginAnew();
}

/// One round, as far as the bodies may turn at once, and their joints up to their end stops. Motors hold theirs.
void MechanismSimulator::GoOut(SunkPlaces& places, double h) {
    constexpr int nbSweeps = 50;
    struct Pushed {
        int a, b;
        Loads loads;
    };
    std::vector<Pushed> pushed;
    pushesOut_.Begin(tree_->GetNbBlocks());
    const auto add = [&](int a, int b, const Loads& loads, double way) -> Impulses::Row& {
        constexpr double little = 1e-5;  // what joints do not allow would take pushes without bounds
        double own[2 * width] = {};
        if (a >= 0) bodies_[a].Respond(loads[0], own);
        if (b >= 0) bodies_[b].Respond(loads[1], own + width);
        pushed.push_back({a, b, loads});
        response_.clear();
        tree_->Respond(a, b, &own, 1, response_);
        pushesOut_.AddBlocks(response_);
        Impulses::Row& row = pushesOut_.AddDrive();
        row.speed = -way;
        row.upper = HUGE_VAL;
        row.softness = little * row.response;
        return row;
    };
    for (std::size_t i = 0; i < places.Get().size(); ++i) {
        const auto& [pair, body, other, point, out, way, kept] = places.Get()[i];
        const auto getLoad = [&](const VEQDynPhysical& one, const VEQTYV3Vector& push) {
            return VEQDynWrench{push, Cross(point - VEQTYV3Point(one.GetState().comPosition), push)};
        };
        const Loads loads{getLoad(*body, out), other ? getLoad(*other, -out) : VEQDynWrench()};
        Impulses::Row& row = add(body->solverIndex, other ? other->solverIndex : -1, loads, way);
        row.lower = -places.GetPush(i, row.response);
    }
    VEQDynConstraintRow rows[2 * VEQDynJoint::maxRows];
    for (const Link& link : links_) {
        if (link.half.tied) continue;
        for (const VEQDynConstraintRow& row : std::span(rows, link.joint->BuildRows(0.0, rows))) {
            if (row.IsHardStop() && std::isfinite(row.room)) {
                add(link.a, link.b, GetLoads(row, row.side), std::min(row.side * row.room, 0.0));
            } else if (row.role == VEQDynConstraintRow::Role::eDrives && row.bias != 0.0) {
                // What a motor leads would come late: it only makes way where others cannot.
                constexpr double slight = 0.01;
                Impulses::Row& drive = add(link.a, link.b, GetLoads(row, 1), 0.0);
                drive.lower = -HUGE_VAL;
                drive.softness = slight * drive.response;
            }
        }
    }
    pushesOut_.Solve({1e-9, nbSweeps}, 0.0);
    Values ways(changes_.size());
    for (std::size_t i = 0; i < pushed.size(); ++i) {
        const double push = pushesOut_.GetDrives()[i].impulse;
        if (i < places.Get().size()) places.Push(i, push);
        double change[width];
        for (const auto& [index, load] :
             {std::pair(pushed[i].a, pushed[i].loads[0]), std::pair(pushed[i].b, pushed[i].loads[1])}) {
            if (index < 0 || push == 0.0) continue;
            bodies_[index].Respond(load, change);
            Add6(push, change, &ways[width * index]);
        }
    }
    HoldWays(GetWhole(), ways);
    PlanWays(ways);
    GoBesides(h);
    BeginAnew();
}

/// The joints push the bodies where they stand now.
void MechanismSimulator::BeginAnew() {
    for (Body& b : bodies_)
        b.MeasureInertia();
    MeasureErrors(true);
    tree_->Factorize(hardRows_.data(), hardSoftness_.data());
}

/// The joints let the bodies go in other directions where they stand now. What these gain or lose in height they have
/// from their speeds.
void MechanismSimulator::FollowPlaces(const Values& formerSpeeds, double h) {
    for (Body& b : bodies_) {
        b.velocity = b.body->GetVelocity();
        b.MeasureInertia();
    }
    RenewRows(h);
    for (std::size_t k = 0; k < formerSpeeds.size(); ++k)
        hardBias_[k] = hardSoftness_[k] > 0.0 ? 0.0 : hardBias_[k] - formerSpeeds[k];
    tree_->Factorize(hardRows_.data(), hardSoftness_.data());
    std::ranges::fill(hardImpulses_, 0.0);
    std::ranges::fill(changes_, 0.0);
    SolveHardRows(GetWhole(), hardBias_, hardImpulses_, changes_);
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        const VEQDynTwist v = bodies_[i].velocity + ToTwist(i, changes_);
        bodies_[i].body->SetVelocity(v.linear, v.angular);
    }
    for (const Mechanism& mechanism : mechanisms_) {
        if (IsFree(mechanism)) {
            const Flight now(GetBodies(mechanism), GetLag(mechanism, h));
            now.GoOnLike(flights_[GetNumber(mechanism)], GetBodies(mechanism));
            continue;
        }
        double moving = 0.0;
        for (const Body& b : GetBodies(mechanism)) {
            const VEQDynTwist v = b.body->GetVelocity();
            moving += b.Multiply(v, v, b.body->GetState().principalAxes);
        }
        const double gain = KeptMotion::SumEnergies(GetBodies(mechanism), GetLag(mechanism, h)) - mechanism.energy;
        if (gain == 0.0 || !(moving > 0.0)) continue;
        const double share = std::sqrt(std::max(1.0 - gain / moving, 0.0));
        for (const Body& b : GetBodies(mechanism)) {
            const VEQDynTwist v = share * b.body->GetVelocity();
            b.body->SetVelocity(v.linear, v.angular);
            b.body->lead.speed = share * b.body->lead.speed;
        }
    }
}
