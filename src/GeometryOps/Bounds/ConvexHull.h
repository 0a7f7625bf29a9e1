#pragma once

#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "Support/VEQTYV3Vector.h"

/// Whether exact computations with the position neither overflow nor meet anything but numbers.
inline bool IsUsablePosition(const VEQTYV3Vector& p) {
    constexpr double largest = 1e90;
    return std::abs(p.x) < largest && std::abs(p.y) < largest && std::abs(p.z) < largest;
}

/// Convex hull of points, free of rounding errors: its vertices are exactly the extreme points, its triangles run
/// counter-clockwise seen from outside and close the surface. Of equal points one is taken. Positions must be usable.
/// Returns triangles of point indices; none when all points lie in one plane.
std::vector<std::array<int, 3>> ComputeConvexHull(std::span<const VEQTYV3Vector> points);
