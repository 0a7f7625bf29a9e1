#include "Solvers/Meetings/HeldPlaces.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Model/VEQDynPhysical.h"
#include "Numerics/Integrators/FreeRotation.h"

void HeldPlaces::Clear() {
    bodies_.clear();
    places_.clear();
    pairs_.clear();
}

int HeldPlaces::Add(const VEQDynPhysical& body, Role role, double heaviestToPress) {
    bodies_.push_back({&body, heaviestToPress, role});
    return GetNbBodies() - 1;
}

VEQTYVTransformation HeldPlaces::GetPlacement(int body) const {
    const Body& held = bodies_[body];
    const VEQTYVTransformation& placement = held.body->GetTransformationRef();
    if (held.way == VEQDynTwist()) return placement;
    const VEQTYV3Vector middle = held.body->GetState().comPosition;
    return {middle + held.way.linear + held.turn * (placement.GetVector() - middle), held.turn * placement.GetMatrix()};
}

VEQTYV3Point HeldPlaces::GetCentre(int body) const {
    return bodies_[body].body->GetState().comPosition + bodies_[body].way.linear;
}

VEQTYV3Point HeldPlaces::GetPointOnB(const Held& place) const {
    const Body& b = bodies_[place.bodies[1]];
    return GetCentre(place.bodies[1]) + b.turn * place.arms[1];
}

double HeldPlaces::MeasureDepth(const Held& place) const {
    const Body &a = bodies_[place.bodies[0]], &b = bodies_[place.bodies[1]];
    return Dot(GetPointOnB(place) - (GetCentre(place.bodies[0]) + a.turn * place.arms[0]), b.turn * place.normal);
}

bool HeldPlaces::HaveParted(int a, int b) const {
    bool have = false;
    VisitPlaces(a, b, [&](int place) { have |= places_[place].push > 0.0 && HaveParted(places_[place]); });
    return have;
}

namespace {

/// Where all of a side holds, so does its middle. Pushed there first, what lands flat stays so.
HeldPlaces::Place FindMiddle(std::span<const HeldPlaces::Place> side) {
    HeldPlaces::Place middle{{}, {}, side.front().normal, 0.0};
    const double share = 1.0 / static_cast<double>(side.size());
    for (const HeldPlaces::Place& place : side) {
        middle.onA = middle.onA + share * VEQTYV3Vector(place.onA);
        middle.onB = middle.onB + share * VEQTYV3Vector(place.onB);
        middle.deepest += share * place.deepest;
    }
    return middle;
}

}  // namespace

void HeldPlaces::GoBack(int a, int b, const VEQTYV3Vector& way) {
    Body &one = bodies_[a], &other = bodies_[b];
    double share = 1.0;
    if (other.CanMove()) {
        share = other.body->GetMass() / (one.body->GetMass() + other.body->GetMass());
        other.way.linear = (1.0 - share) * way;
    }
    one.metInFlight = b;
    one.way.linear = -share * way;
}

void HeldPlaces::Hold(int a, int b, std::span<const Place> places) {
    if (bodies_[a].CanMove() && bodies_[b].CanMove()) bodies_[a].isInHeap = bodies_[b].isInHeap = true;
    const int first = static_cast<int>(places_.size());
    const auto add = [&](const Place& place) {
        places_.push_back({{a, b}, place.deepest, 0.0, {}, bodies_[b].turn.MultTranspose(place.normal)});
        places_.back().arms[0] = bodies_[a].turn.MultTranspose(place.onA - GetCentre(a));
        places_.back().arms[1] = bodies_[b].turn.MultTranspose(place.onB - GetCentre(b));
    };
    for (auto side = places.begin(); side != places.end();) {
        const auto end = std::find_if(side, places.end(), [&](const Place& one) { return one.normal != side->normal; });
        if (end - side > 1) add(FindMiddle({side, end}));
        std::for_each(side, end, add);
        side = end;
    }
    // What is round touches in another place then: the nearest one goes on for it. Who has gone out too far there, as
    // an edge does about which the other one has then turned back, may still be drawn back.
    VisitPlaces(a, b, [&](int number) {
        Held& place = places_[number];
        if (place.push != 0.0 && HaveParted(place)) return;
        const double push = std::exchange(place.push, 0.0);
        place.isFormer = true;
        if (push == 0.0 || places.empty()) return;
        const VEQTYV3Point point = GetPointOnB(place);
        const auto distance = [&](const Held& one) { return (GetPointOnB(one) - point).SquareNorm(); };
        std::ranges::min_element(places_.begin() + first, places_.end(), {}, distance)->push += push;
    });
}

VEQTYV3Vector HeldPlaces::FindPush(int a, int b) const {
    const Held* hardest = nullptr;
    VisitPlaces(a, b, [&](int place) {
        const Held& one = places_[place];
        if (one.push > (hardest ? hardest->push : 0.0)) hardest = &one;
    });
    return hardest ? bodies_[b].turn * hardest->normal : VEQTYV3Vector();
}

void HeldPlaces::Push(ThreadTeam& threads) {
    constexpr int placesPerHelper = 400;  // take longer than it takes to wake one
    ListPairs();
    PassOnPress();
    ListGroups();
    rows_.resize(threads.GetNbThreads());
    threads.Run(
        static_cast<int>(groups_.size()), 1, [this](int i, int thread) { PushGroup(groups_[i], rows_[thread]); },
        static_cast<int>(places_.size()) / placesPerHelper);
}

void HeldPlaces::ListPairs() {
    std::erase_if(places_, [](const Held& place) { return place.isFormer; });
    pairs_.clear();
    for (Body& body : bodies_)
        body.lastPair = -1;
    for (int i = 0, end = static_cast<int>(places_.size()), first = 0; i < end; first = i) {
        const auto [a, b] = places_[i].bodies;
        while (i < end && places_[i].bodies[0] == a && places_[i].bodies[1] == b)
            ++i;
        const int former = std::exchange(bodies_[a].lastPair, static_cast<int>(pairs_.size()));
        pairs_.push_back({b, first, i, former});
    }
}

/// Those who stand hand on no push from one to another one.
void HeldPlaces::ListGroups() {
    DisjointSets together(GetNbBodies());
    for (const Pair& pair : pairs_) {
        const auto [a, b] = places_[pair.first].bodies;
        if (bodies_[a].CanMove() && bodies_[b].CanMove()) together.Join(a, b);
    }
    std::vector<int> firstPairs(bodies_.size(), -1);
    for (int i = static_cast<int>(pairs_.size()) - 1; i >= 0; --i) {
        const auto [a, b] = places_[pairs_[i].first].bodies;
        if (!bodies_[a].CanMove() && !bodies_[b].CanMove()) continue;
        pairs_[i].next = std::exchange(firstPairs[together.Find(bodies_[a].CanMove() ? a : b)], i);
    }
    groups_.clear();
    std::ranges::copy_if(firstPairs, std::back_inserter(groups_), [](int pair) { return pair >= 0; });
}

/// As if the ways were small: whoever has turned far touches elsewhere, and has to be held anew. Those that have been
/// held first push first, so that a blow goes on from one body to the next.
void HeldPlaces::PushGroup(int firstPair, std::vector<Row>& rows) {
    constexpr int mostSweeps = 20;
    constexpr double precision = 0.1;  // of the depth that is left
    rows.clear();
    for (int pair = firstPair; pair >= 0; pair = pairs_[pair].next) {
        for (int i = pairs_[pair].first; i < pairs_[pair].end; ++i)
            rows.push_back(MakeRow(places_[i]));
    }
    bool areHeld = false;
    for (int i = 1; i <= mostSweeps && !areHeld; ++i) {
        areHeld = true;
        for (Row& row : rows) {
            Body &a = bodies_[row.place->bodies[0]], &b = bodies_[row.place->bodies[1]];
            if (std::max(a.sweep, b.sweep) < row.sweep) continue;  // nobody has moved since
            row.sweep = i;
            if (Push(row, a, b) <= precision * row.place->deepest) continue;
            for (Body* body : {&a, &b}) {
                if (body->CanMove()) body->sweep = i;
            }
            areHeld = false;
        }
    }
    for (const Row& row : rows) {
        for (const int number : row.place->bodies) {
            Body& body = bodies_[number];
            if (!body.CanMove()) continue;
            body.sweep = 0;
            if (body.further == VEQDynTwist()) continue;
            body.way += std::exchange(body.further, {});
            body.turn = MakeTurn(body.way.angular).GetMatrix();
        }
    }
}

/// Who rests between one that goes on and another that rests would be squeezed into both.
void HeldPlaces::PassOnPress() {
    for (bool isAnyNew = true; isAnyNew;) {
        isAnyNew = false;
        for (const Held& place : places_) {
            for (const int side : {0, 1}) {
                const double pressed = bodies_[place.bodies[side]].heaviestToPress;
                Body& other = bodies_[place.bodies[1 - side]];
                const bool isAny = other.CanMove() || (other.role == Role::eRests && other.body->GetMass() <= pressed);
                if (!isAny || other.heaviestToPress >= pressed) continue;
                other.role = Role::eMoves;
                other.heaviestToPress = pressed;
                isAnyNew = true;
            }
        }
    }
}

DisjointSets HeldPlaces::FindGroups() const {
    DisjointSets groups(GetNbBodies());
    for (const Body& body : bodies_) {
        if (body.metInFlight >= 0 && bodies_[body.metInFlight].CanMove())
            groups.Join(static_cast<int>(&body - bodies_.data()), body.metInFlight);
    }
    VisitPushes([&](int a, int b) {
        if (bodies_[a].CanMove() && bodies_[b].CanMove()) groups.Join(a, b);
    });
    return groups;
}

std::vector<char> HeldPlaces::FindHeldByMoved() const {
    std::vector<char> are(bodies_.size());
    for (int i = 0; i < GetNbBodies(); ++i) {
        if (bodies_[i].metInFlight >= 0) are[i] = are[bodies_[i].metInFlight] = true;  // gone back in time
    }
    for (const Held& place : places_) {
        const auto [a, b] = place.bodies;
        if (!place.isFormer && bodies_[a].body->IsActive() && bodies_[b].body->IsActive()) are[a] = are[b] = true;
    }
    return are;
}

HeldPlaces::Row HeldPlaces::MakeRow(Held& place) const {
    const VEQTYV3Vector normal = bodies_[place.bodies[1]].turn * place.normal;
    Row row{&place, 0, -place.deepest, 0.0, {}, {}, normal};
    for (const int side : {0, 1}) {
        const Body& body = bodies_[place.bodies[side]];
        const VEQTYV3Vector arm = body.turn * place.arms[side], push = side == 0 ? normal : -normal;
        row.tooDeep -= Dot(GetCentre(place.bodies[side]) + arm, push);
        row.torques[side] = Cross(arm, push);
        if (!body.CanMove()) continue;
        row.answers[side] = body.body->ComputeResponse({push, row.torques[side]});
        row.answer += Dot(row.answers[side].linear, push) + Dot(row.answers[side].angular, row.torques[side]);
    }
    return row;
}

/// Returns how far that has taken them.
double HeldPlaces::Push(const Row& row, Body& a, Body& b) {
    if (!(row.answer > 0.0)) return 0.0;
    const double tooDeep = row.tooDeep - (Dot(row.normal, a.further.linear) + Dot(row.torques[0], a.further.angular)) -
                           (Dot(row.torques[1], b.further.angular) - Dot(row.normal, b.further.linear));
    const double more = std::max(tooDeep / row.answer, -row.place->push);
    if (more == 0.0) return 0.0;
    row.place->push += more;
    if (a.CanMove()) a.further += more * row.answers[0];
    if (b.CanMove()) b.further += more * row.answers[1];
    return std::abs(more) * row.answer;
}
