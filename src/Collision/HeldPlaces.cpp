/*
 * Solves for the ways of two bodies by repeated sweeps over the places. Each place is kept in the
 * axes that the bodies had before these ways, so that every push can turn it anew; a push along
 * its normal moves both bodies as their inertia answers, and the sums of these answers are the
 * ways from which placements are made.
 */
#include "Collision/HeldPlaces.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Numerics/Integrators/FreeRotation.h"

VEQTYV3x3Matrix HeldPlaces::GetTurn(int side) const {
    return MakeTurn(ways_[side].angular).GetMatrix();
}

VEQTYVTransformation HeldPlaces::GetPlacement(int side) const {
    const VEQTYVTransformation& placement = sides_[side].body->GetTransformationRef();
    if (!sides_[side].canMove) return placement;
    const VEQTYV3Vector middle = sides_[side].body->GetState().comPosition;
    const VEQTYV3x3Matrix turn = GetTurn(side);
    return {middle + ways_[side].linear + turn * (placement.GetVector() - middle), turn * placement.GetMatrix()};
}

void HeldPlaces::Add(const VEQTYV3Point& onA, const VEQTYV3Point& onB, const VEQTYV3Vector& normal, double deepest) {
    Place place{{onA, onB}, GetTurn(1).MultTranspose(normal), deepest};
    for (const int side : {0, 1}) {
        const VEQTYV3Vector middle = sides_[side].body->GetState().comPosition;
        place.arms[side] = GetTurn(side).MultTranspose(place.arms[side] - middle - ways_[side].linear);
    }
    places_.push_back(place);
}

void HeldPlaces::Push() {
    constexpr int mostSweeps = 100;
    bool areHeld = false;
    for (int i = 0; i < mostSweeps && !areHeld; ++i) {
        areHeld = true;
        // One push may undo another, hence the sweeps. `&=` does not cut short, so each place gets
        // its turn even after one has failed.
        for (Place& place : places_)
            areHeld &= Push(place);
    }
}

/// Whether that was hardly necessary.
bool HeldPlaces::Push(Place& place) {
    const VEQTYV3Vector normal = GetTurn(1) * place.normal;
    constexpr double precision = 1e-6;
    VEQDynTwist answers[2];
    double depth = 0.0, answer = 0.0;
    for (const int side : {0, 1}) {
        const VEQDynPhysical& body = *sides_[side].body;
        const VEQTYV3Vector arm = GetTurn(side) * place.arms[side], push = side == 0 ? normal : -normal;
        // Both sides together give (B - A) along the normal, positive for an overlap. A body that
        // cannot move still counts here.
        depth -= Dot(body.GetState().comPosition + ways_[side].linear + arm, push);
        if (!sides_[side].canMove) continue;
        answers[side] = body.ComputeResponse({push, Cross(arm, push)});
        if (!sides_[side].canTurn) answers[side].angular = {};
        answer += Dot(answers[side].linear + Cross(answers[side].angular, arm), push);
    }
    if (!(answer > 0.0)) return true;
    // The total push may shrink again but not fall below 0, so no place pulls the bodies together.
    // Depth 0.1, allowed 0.02 and answer 2 give 0.04 more.
    const double more = std::max((depth - place.deepest) / answer, -place.push);
    place.push += more;
    for (const int side : {0, 1})
        ways_[side] += more * answers[side];
    return std::abs(more) * answer <= precision * place.deepest;
}
