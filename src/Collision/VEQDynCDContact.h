#pragma once

#include <cmath>
#include <utility>

#include "Support/VEQTYV3Vector.h"

/// One contact between operand A and operand B.
struct VEQDynCDContact {
    static constexpr unsigned none = ~0u;

    unsigned featureA[3] = {none, none, none};  // vertices of the touching vertex, edge or face
    unsigned featureB[3] = {none, none, none};
    unsigned elementA = 0;  // touching part of A: triangle, sphere, region ...
    unsigned elementB = 0;
    VEQTYV3Point point;          // world, on the surface of B; the deepest point of A is point − depth · normal
    VEQTYV3Vector normal;        // world, unit, from B towards A
    double depth = 0.0;          // positive when the shapes overlap
    double frictionLever = 1.0;  // see `VEQDynContactData`
    bool isAhead = false;        // they are apart: so they will touch when they come to each other

    /// The same with A and B exchanged.
    VEQDynCDContact GetSwapped() const {
        VEQDynCDContact swapped = *this;
        swapped.point = point - depth * normal;
        swapped.normal = -normal;
        std::swap(swapped.featureA, swapped.featureB);
        std::swap(swapped.elementA, swapped.elementB);
        return swapped;
    }

    /// Shapes that reach to infinity may touch others nowhere, or without a direction.
    bool IsSound() const { return std::isfinite(depth + point.SquareNorm()) && std::abs(normal.Norm() - 1.0) < 0.01; }
};
