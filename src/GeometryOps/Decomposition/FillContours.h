#pragma once

#include <array>
#include <utility>
#include <vector>

struct ContourPoint {
    double x = 0.0, y = 0.0;
};

/// Closed lines among directed edges, each with the vertices in its order and none of them twice. Lines with open ends
/// are left out.
std::vector<std::vector<int>> TraceLoops(const std::vector<std::pair<int, int>>& edges);

/// Triangles between points that fill an area of the plane; the directed edges around it have the area on their left.
/// There may be several areas, with holes. The triangles close every closed line of edges, also one that crosses
/// itself; edges of lines with open ends are left out.
std::vector<std::array<int, 3>> FillContours(const std::vector<ContourPoint>& points,
                                             const std::vector<std::pair<int, int>>& edges);
