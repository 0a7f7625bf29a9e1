#pragma once

#include <array>
#include <span>
#include <vector>

#include "Support/VEQTYV3Vector.h"

/// Convex hull of points, free of rounding errors: its vertices are exactly the extreme points, its triangles run
/// counter-clockwise seen from outside and close the surface. Of equal points one is taken.
/// Returns triangles of point indices; none when all points lie in one plane.
std::vector<std::array<int, 3>> ComputeConvexHull(std::span<const VEQTYV3Vector> points);
