#pragma once

#include <cstdint>

#include "Support/VEQTYV3Vector.h"

/// Contact point of two shapes A and B. The point of A that touches it is point − depth · normal.
struct VEQDynCDContact {
    static constexpr std::uint32_t noVertex = 0xFFFFFFFF;

    std::uint32_t featureA[3] = {noVertex, noVertex, noVertex};  // vertices of the vertex, edge or face that touches
    std::uint32_t featureB[3] = {noVertex, noVertex, noVertex};
    std::uint32_t elementA = 0;  // triangle of a mesh, sphere of a sphere set, feature code of other shapes
    std::uint32_t elementB = 0;
    VEQTYV3Vector point;   // on B, world
    VEQTYV3Vector normal;  // from B towards A, unit length, world
    double depth = 0.0;    // along the normal, positive where the shapes overlap
};
