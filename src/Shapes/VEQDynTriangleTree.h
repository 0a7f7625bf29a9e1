#pragma once

#include <limits>
#include <vector>

#include "Shapes/VEQDynAABB.h"

class VEQDynIPolyMesh;

/// Finds the triangles near a point: boxes around groups of triangles that lie next to each other, one inside the
/// other.
class VEQDynTriangleTree {
public:
    /// Reads the triangles of the mesh whose vertices are there and finite.
    explicit VEQDynTriangleTree(const VEQDynIPolyMesh& mesh);

    /// Calls `visit(triangle)`, which returns the square of the distance within which triangles still matter, for every
    /// triangle that may lie that near; the nearest groups come first.
    template <class Visit>
    void VisitNear(const VEQTYV3Vector& p, double squareReach, Visit visit) const;

    /// The same along a ray with a direction of unit length: `visit` returns the distance up to which triangles still
    /// matter, and triangles within the margin of the ray count, too.
    template <class Visit>
    void VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin, Visit visit) const;

private:
    static constexpr int leafSize = 4;

    /// Subtree over the leaves [first, end). Its left half follows its node, its right half that half.
    struct Range {
        int node, first, end;
        double distance;  // or its square

        int GetMiddle() const { return (first + end) / 2; }
    };
    VEQDynAABB BuildNode(const VEQDynIPolyMesh& mesh, const Range& range);
    static double GetSquareDistance(const VEQDynAABB& box, const VEQTYV3Vector& p);

    /// Calls `visit(triangle)`, which returns the reach from then on, for the triangles of every node whose distance
    /// lies within the reach. `measure` gives the distance of a box; nearer nodes come first.
    template <class Measure, class Visit>
    void VisitWithin(double reach, Measure measure, Visit visit) const;

    int nbLeaves_ = 0;
    std::vector<int> triangles_;  // leaf after leaf
    std::vector<VEQDynAABB> boxes_;
};

template <class Visit>
void VEQDynTriangleTree::VisitNear(const VEQTYV3Vector& p, double squareReach, Visit visit) const {
    VisitWithin(
        squareReach, [&](const VEQDynAABB& box) { return GetSquareDistance(box, p); }, visit);
}

template <class Visit>
void VEQDynTriangleTree::VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin,
                                    Visit visit) const {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    const auto measure = [&](const VEQDynAABB& box) {
        double first = 0.0, last = infinity;
        for (int axis = 0; axis < 3; ++axis) {
            const double low = box.min[axis] - margin - origin[axis], high = box.max[axis] + margin - origin[axis];
            if (direction[axis] == 0.0) {
                if (low > 0.0 || high < 0.0) return infinity;
                continue;
            }
            const double a = low / direction[axis], b = high / direction[axis];
            first = std::max(first, std::min(a, b));
            last = std::min(last, std::max(a, b));
        }
        return first <= last ? first : infinity;
    };
    // Boxes that the ray misses lie beyond every reach.
    constexpr double farthest = std::numeric_limits<double>::max();
    VisitWithin(farthest, measure, [&](int triangle) { return std::min(visit(triangle), farthest); });
}

template <class Measure, class Visit>
void VEQDynTriangleTree::VisitWithin(double reach, Measure measure, Visit visit) const {
    if (nbLeaves_ == 0) return;
    Range stack[64];  // one open half a level
    int size = 0;
    stack[size++] = {0, 0, nbLeaves_, measure(boxes_[0])};
    while (size > 0) {
        const Range range = stack[--size];
        if (!(range.distance <= reach)) continue;
        if (range.end - range.first == 1) {
            const int end = std::min(leafSize * range.end, static_cast<int>(triangles_.size()));
            for (int i = leafSize * range.first; i < end; ++i)
                reach = visit(triangles_[static_cast<std::size_t>(i)]);
            continue;
        }
        const int middle = range.GetMiddle();
        const int left = range.node + 1, right = range.node + 2 * (middle - range.first);
        Range near{left, range.first, middle, measure(boxes_[static_cast<std::size_t>(left)])};
        Range far{right, middle, range.end, measure(boxes_[static_cast<std::size_t>(right)])};
        if (far.distance < near.distance) std::swap(near, far);
        stack[size++] = far;
        stack[size++] = near;
    }
}
