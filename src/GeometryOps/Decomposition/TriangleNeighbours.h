#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "Support/VEQTYV3Vector.h"

using IndexTriangle = std::array<int, 3>;

/// The same for both directions of an edge.
inline std::uint64_t GetEdgeKey(int a, int b) {
    return static_cast<std::uint64_t>(std::min(a, b)) << 32 | static_cast<std::uint64_t>(std::max(a, b));
}

/// For each triangle the ones beyond its edges, the first edge running from corner 0 to corner 1; −1 at an open border.
/// Where solids touch along an edge, the neighbours are those that bound the same solid.
std::vector<IndexTriangle> FindNeighbours(const std::vector<VEQTYV3Vector>& vertices,
                                          const std::vector<IndexTriangle>& triangles);

/// Of the solid within, seen from an apex; negative for the walls of a cavity. Where the surface is open, triangles
/// towards the apex close it.
inline double GetEnclosedVolume(const std::vector<VEQTYV3Vector>& vertices, const std::vector<IndexTriangle>& triangles,
                                const VEQTYV3Vector& apex) {
    double sixVolumes = 0.0;
    for (const auto& [a, b, c] : triangles)
        sixVolumes += Dot(vertices[a] - apex, Cross(vertices[b] - apex, vertices[c] - apex));
    return sixVolumes / 6.0;
}

/// Calls the function with the triangles of each connected component; each but the first has a neighbour before it.
template <class Visit>
void VisitComponents(const std::vector<IndexTriangle>& neighbours, Visit visit) {
    std::vector<bool> isReached(neighbours.size());
    std::vector<int> component;
    for (int seed = 0; seed < std::ssize(neighbours); ++seed) {
        if (isReached[seed]) continue;
        isReached[seed] = true;
        component.assign(1, seed);
        for (std::size_t i = 0; i < component.size(); ++i) {
            for (const int next : neighbours[component[i]]) {
                if (next < 0 || isReached[next]) continue;
                isReached[next] = true;
                component.push_back(next);
            }
        }
        visit(component);
    }
}
