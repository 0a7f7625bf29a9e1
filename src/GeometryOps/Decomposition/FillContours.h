#pragma once

#include <array>
#include <utility>
#include <vector>

struct ContourPoint {
    double x = 0.0, y = 0.0;
};

/// Triangles between points that fill an area of the plane; the directed edges around it have the area on their left.
/// There may be several areas, with holes. The triangles close every closed line of edges, also one that crosses
/// itself; edges of lines with open ends are left out.
std::vector<std::array<int, 3>> FillContours(const std::vector<ContourPoint>& points,
                                             const std::vector<std::pair<int, int>>& edges);
