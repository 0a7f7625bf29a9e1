#include "GeometryOps/Decomposition/TriangleNeighbours.h"

#include <cmath>
#include <numbers>
#include <span>

namespace {

/// Edge of a triangle, from its corner to the next one.
struct Side {
    std::uint64_t edge;
    bool isForward;  // runs from the lower vertex to the higher one
    int triangle, corner;
};

/// Where solids touch along an edge, puts the sides that run backward into the order of the forward ones with which
/// they bound a solid. Seen along the edge, a solid lies clockwise of its forward side, up to the next backward one.
void OrderAroundEdge(const std::vector<VEQTYV3Vector>& vertices, const std::vector<IndexTriangle>& triangles,
                     std::span<Side> sides) {
    const int a = static_cast<int>(sides[0].edge >> 32), b = static_cast<int>(sides[0].edge & 0xffffffff);
    const VEQTYV3Vector axis = vertices[b] - vertices[a];
    if (axis == VEQTYV3Vector()) return;
    const VEQTYV3Vector u = AnyPerpendicular(axis), v = Cross(axis, u) / axis.Norm();
    const auto getAngle = [&](const Side& side) {
        const VEQTYV3Vector arm = vertices[triangles[side.triangle][(side.corner + 2) % 3]] - vertices[a];
        return std::atan2(Dot(arm, v), Dot(arm, u));
    };
    const auto getTurn = [&](const Side& forward, const Side& backward) {
        constexpr double fullTurn = 2.0 * std::numbers::pi, coincident = 1e-9;
        const double turn = getAngle(forward) - getAngle(backward);
        return turn > coincident ? turn : turn + fullTurn;
    };
    auto backward = std::find_if(sides.begin(), sides.end(), [](const Side& side) { return !side.isForward; });
    for (auto forward = sides.begin(); forward->isForward && backward != sides.end(); ++forward, ++backward) {
        std::iter_swap(backward, std::min_element(backward, sides.end(), [&](const Side& x, const Side& y) {
                           return getTurn(*forward, x) < getTurn(*forward, y);
                       }));
    }
}

}  // namespace

std::vector<IndexTriangle> FindNeighbours(const std::vector<VEQTYV3Vector>& vertices,
                                          const std::vector<IndexTriangle>& triangles) {
    constexpr int mostAroundEdge = 100;  // more are nothing that makes sense
    std::vector<Side> sides;
    sides.reserve(3 * triangles.size());
    for (int t = 0; t < std::ssize(triangles); ++t) {
        for (int k = 0; k < 3; ++k) {
            const int a = triangles[t][k], b = triangles[t][(k + 1) % 3];
            sides.push_back({GetEdgeKey(a, b), a < b, t, k});
        }
    }
    std::sort(sides.begin(), sides.end(), [](const Side& a, const Side& b) {
        if (a.edge != b.edge) return a.edge < b.edge;
        return a.isForward != b.isForward ? a.isForward : a.triangle < b.triangle;
    });
    std::vector<IndexTriangle> neighbours(triangles.size(), {-1, -1, -1});
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) { return side.edge != first->edge; });
        if (end - first > 2 && end - first <= mostAroundEdge) OrderAroundEdge(vertices, triangles, {first, end});
        auto backward = std::find_if(first, end, [](const Side& side) { return !side.isForward; });
        const auto endForward = backward;
        const auto join = [&](const Side& a, const Side& b) {
            neighbours[a.triangle][a.corner] = b.triangle;
            neighbours[b.triangle][b.corner] = a.triangle;
        };
        while (first != endForward && backward != end)
            join(*first++, *backward++);
        for (auto [left, endLeft] : {std::pair(first, endForward), std::pair(backward, end)}) {
            for (; endLeft - left >= 2; left += 2)
                join(left[0], left[1]);
        }
        first = end;
    }
    return neighbours;
}
