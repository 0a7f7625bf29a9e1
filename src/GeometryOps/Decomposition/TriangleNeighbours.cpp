#include "GeometryOps/Decomposition/TriangleNeighbours.h"

#include <cmath>
#include <numbers>
#include <numeric>
#include <span>

namespace {

/// Edge of a triangle, from its corner to the next one.
struct Side {
    int lower, higher;  // vertices
    int triangle;
    signed char corner;
    bool isForward;  // runs from the lower vertex to the higher one
};

/// Where solids touch along an edge, puts the sides that run backward into the order of the forward ones with which
/// they bound a solid. Seen along the edge, a solid lies clockwise of its forward side, up to the next backward one.
void OrderAroundEdge(const std::vector<VEQTYV3Vector>& vertices, const std::vector<IndexTriangle>& triangles,
                     std::span<Side> sides) {
    const int a = sides[0].lower;
    const VEQTYV3Vector axis = vertices[sides[0].higher] - vertices[a];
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

/// By edge. Counted by their lower vertex, of which each has few, they are soon in order.
std::vector<Side> SortSides(std::size_t nbVertices, const std::vector<IndexTriangle>& triangles) {
    std::vector<Side> sides(3 * triangles.size());
    std::vector<int> ends(nbVertices + 1);  // by lower vertex; where they begin until they are there
    for (const IndexTriangle& t : triangles) {
        for (int k = 0; k < 3; ++k)
            ++ends[std::min(t[k], t[(k + 1) % 3]) + 1];
    }
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    for (int t = 0; t < std::ssize(triangles); ++t) {
        for (int k = 0; k < 3; ++k) {
            const auto [lower, higher] = std::minmax({triangles[t][k], triangles[t][(k + 1) % 3]});
            sides[ends[lower]++] = {lower, higher, t, static_cast<signed char>(k), triangles[t][k] == lower};
        }
    }
    int first = 0;
    for (const int end : ends) {
        std::sort(sides.begin() + first, sides.begin() + end, [](const Side& a, const Side& b) {
            if (a.higher != b.higher) return a.higher < b.higher;
            return a.isForward != b.isForward ? a.isForward : a.triangle < b.triangle;
        });
        first = end;
    }
    return sides;
}

}  // namespace

std::vector<IndexTriangle> FindNeighbours(const std::vector<VEQTYV3Vector>& vertices,
                                          const std::vector<IndexTriangle>& triangles) {
    constexpr int mostAroundEdge = 100;  // more are nothing that makes sense
    std::vector<Side> sides = SortSides(vertices.size(), triangles);
    std::vector<IndexTriangle> neighbours(triangles.size(), {-1, -1, -1});
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) {
            return side.lower != first->lower || side.higher != first->higher;
        });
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
