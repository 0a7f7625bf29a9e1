#include "Solvers/Meetings/HeldPlaces.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Numerics/Integrators/FreeRotation.h"

void HeldPlaces::Clear() {
    bodies_.clear();
    nbHeld_ = 0;
}

int HeldPlaces::Add(const VEQDynPhysical& body, Role role, double heaviestToPress) {
    bodies_.push_back({&body, role, heaviestToPress});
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
    return std::ranges::any_of(bodies_[a].places, [&](const Held& place) {
        return place.bodies[1] == b && place.push > 0.0 && HaveParted(place);
    });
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
    former_.clear();
    if (bodies_[a].CanMove() && bodies_[b].CanMove()) bodies_[a].isInHeap = bodies_[b].isInHeap = true;
    std::vector<Held>& held = bodies_[a].places;
    std::erase_if(held, [&](const Held& place) {
        const bool isFormer = place.bodies[1] == b;
        if (isFormer) former_.push_back(place);
        return isFormer;
    });
    const std::size_t first = held.size();
    const auto add = [&](const Place& place) {
        held.push_back({{a, b}, nbHeld_++, {}, bodies_[b].turn.MultTranspose(place.normal), place.deepest});
        held.back().arms[0] = bodies_[a].turn.MultTranspose(place.onA - GetCentre(a));
        held.back().arms[1] = bodies_[b].turn.MultTranspose(place.onB - GetCentre(b));
    };
    for (auto side = places.begin(); side != places.end();) {
        const auto end = std::find_if(side, places.end(), [&](const Place& one) { return one.normal != side->normal; });
        if (end - side > 1) add(FindMiddle({side, end}));
        std::for_each(side, end, add);
        side = end;
    }
    // What is round touches in another place then: the nearest one goes on for it. Who has gone out too far there, as
    // an edge does about which the other one has then turned back, may still be drawn back.
    const std::size_t end = held.size();
    for (const Held& place : former_) {
        if (place.push == 0.0) continue;
        if (HaveParted(place)) {
            held.push_back(place);
            continue;
        }
        if (places.empty()) continue;
        const VEQTYV3Point point = GetPointOnB(place);
        const auto distance = [&](const Held& one) { return (GetPointOnB(one) - point).SquareNorm(); };
        std::ranges::min_element(held.begin() + first, held.begin() + end, {}, distance)->push += place.push;
    }
}

VEQTYV3Vector HeldPlaces::FindPush(int a, int b) const {
    const Held* hardest = nullptr;
    for (const Held& place : bodies_[a].places) {
        if (place.bodies[1] != b || !(place.push > 0.0)) continue;
        if (!hardest || place.push > hardest->push) hardest = &place;
    }
    return hardest ? bodies_[b].turn * hardest->normal : VEQTYV3Vector();
}

/// As if the ways were small: whoever has turned far touches elsewhere, and has to be held anew.
void HeldPlaces::Push() {
    constexpr int mostSweeps = 20;
    constexpr double precision = 0.1;  // of the depth that is left
    rows_.clear();
    next_.assign(bodies_.size(), {});
    ListPlaces();
    PassOnPress();
    for (const Held* place : places_)
        rows_.push_back(MakeRow(*place));
    bool areHeld = false;
    for (int i = 1; i <= mostSweeps && !areHeld; ++i) {
        areHeld = true;
        for (Row& row : rows_) {
            Next &a = next_[row.bodies[0]], &b = next_[row.bodies[1]];
            if (std::max(a.sweep, b.sweep) < row.sweep) continue;  // nobody has moved since
            row.sweep = i;
            if (Push(row) <= precision * row.deepest) continue;
            a.sweep = b.sweep = i;
            areHeld = false;
        }
    }
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        if (next_[i].way == VEQDynTwist()) continue;
        bodies_[i].way += next_[i].way;
        bodies_[i].turn = MakeTurn(bodies_[i].way.angular).GetMatrix();
    }
    for (std::size_t i = 0; i < rows_.size(); ++i)
        places_[i]->push = rows_[i].push;
}

/// Those that have been held first push first, so that a blow goes on from one body to the next.
void HeldPlaces::ListPlaces() {
    places_.clear();
    for (Body& body : bodies_) {
        for (Held& place : body.places)
            places_.push_back(&place);
    }
    std::ranges::sort(places_, {}, &Held::number);
}

/// Who rests between one that goes on and another that rests would be squeezed into both.
void HeldPlaces::PassOnPress() {
    for (bool isAnyNew = true; isAnyNew;) {
        isAnyNew = false;
        for (const Held* place : places_) {
            for (const int side : {0, 1}) {
                const double pressed = bodies_[place->bodies[side]].heaviestToPress;
                Body& other = bodies_[place->bodies[1 - side]];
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
        for (const Held& place : body.places) {
            const auto [a, b] = place.bodies;
            if (place.push > 0.0 && bodies_[a].CanMove() && bodies_[b].CanMove()) groups.Join(a, b);
        }
    }
    return groups;
}

std::vector<char> HeldPlaces::FindHeldByMoved() const {
    std::vector<char> are(bodies_.size());
    const auto note = [&](int a, int b) {
        if (bodies_[a].body->IsActive() && bodies_[b].body->IsActive()) are[a] = are[b] = true;
    };
    for (int i = 0; i < GetNbBodies(); ++i) {
        if (bodies_[i].metInFlight >= 0) are[i] = are[bodies_[i].metInFlight] = true;  // gone back in time
        for (const Held& place : bodies_[i].places)
            note(place.bodies[0], place.bodies[1]);
    }
    return are;
}

HeldPlaces::Row HeldPlaces::MakeRow(const Held& place) const {
    const VEQTYV3Vector normal = bodies_[place.bodies[1]].turn * place.normal;
    Row row{{place.bodies[0], place.bodies[1]}, {}, {}, 0.0, -place.deepest, place.deepest, place.push};
    for (const int side : {0, 1}) {
        const Body& body = bodies_[place.bodies[side]];
        const VEQTYV3Vector arm = body.turn * place.arms[side], push = side == 0 ? normal : -normal;
        row.tooDeep -= Dot(GetCentre(place.bodies[side]) + arm, push);
        row.loads[side] = {push, Cross(arm, push)};
        if (!body.CanMove()) continue;
        row.answers[side] = body.body->ComputeResponse(row.loads[side]);
        row.answer += Dot(row.answers[side].linear, push) + Dot(row.answers[side].angular, row.loads[side].torque);
    }
    return row;
}

/// Returns how far that has taken them.
double HeldPlaces::Push(Row& row) {
    if (!(row.answer > 0.0)) return 0.0;
    double tooDeep = row.tooDeep;
    for (const int side : {0, 1}) {
        const VEQDynTwist& way = next_[row.bodies[side]].way;
        tooDeep -= Dot(row.loads[side].force, way.linear) + Dot(row.loads[side].torque, way.angular);
    }
    const double more = std::max(tooDeep / row.answer, -row.push);
    if (more == 0.0) return 0.0;
    row.push += more;
    for (const int side : {0, 1})
        next_[row.bodies[side]].way += more * row.answers[side];
    return std::abs(more) * row.answer;
}
