#pragma once

#include <algorithm>

#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"

/// How deep contacts let bodies into each other.

/// Contacts are springs so stiff that a cube sinks into the floor by about this share of its half edge under its own
/// weight on earth, whatever its mass. Softer ones would let high stacks buckle, harder ones take long to solve.
inline constexpr double restingDepth = 1.5e-4;

/// In metres: longer bodies sink in no deeper than those of this half length.
inline constexpr double mostHalfLength = 0.2;

/// What springs or the host press harder than so many times its weight meets a stiffer contact: a light follower on its
/// cam. Loads from other bodies do not count, or light ones would jump out from under them.
inline constexpr double mostWeights = 10.0;

/// Depth, as a share of the half length, beyond which contacts are hard: no load brings bodies deeper, and they go
/// apart besides, by this share of the rest in a second. Small bodies fall as far in a single step, so they may be
/// deeper, and so much is the most for any.
inline constexpr double deepDepth = 0.004, mostDeepDepth = 0.008, correctionRate = 20.0;

/// In metres.
inline constexpr double gravityOnEarth = 9.81;

/// Null for one that cannot move.
inline const VEQDynPhysical* MovableBody(const VEQDynCollidable* collidable) {
    const VEQDynPhysical* body = collidable->AsPhysical();
    return body && !body->IsFixed() ? body : nullptr;
}

/// The length of a metre.
inline double GetMetre(const VEQDynCollidable& one) {
    return one.GetWorld() ? one.GetWorld()->GetMetre() : 1.0;
}

/// Of what a body resists turning where inertia is ignored: a mass of one at the distance of a metre.
inline double GetInverseUnitMoment(const VEQDynCollidable& one) {
    return 1.0 / (GetMetre(one) * GetMetre(one));
}

/// As deep as a load may press bodies into each other, of which the shorter one has this half length.
inline double GetDeepest(double halfLength, double h, double metre) {
    const double fall = 0.5 * h * h * gravityOnEarth * metre;
    return std::min(std::max(fall, deepDepth * halfLength),
                    mostDeepDepth * std::min(halfLength, mostHalfLength * metre));
}
