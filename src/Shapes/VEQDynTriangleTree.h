#pragma once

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

private:
    static constexpr int leafSize = 4;

    /// Subtree over the leaves [first, end). Its left half follows its node, its right half that half.
    struct Range {
        int node, first, end;
        double squareDistance;

        int GetMiddle() const { return (first + end) / 2; }
    };
    VEQDynAABB BuildNode(const VEQDynIPolyMesh& mesh, const Range& range);
    static double GetSquareDistance(const VEQDynAABB& box, const VEQTYV3Vector& p);

    int nbLeaves_ = 0;
    std::vector<int> triangles_;  // leaf after leaf
    std::vector<VEQDynAABB> boxes_;
};

template <class Visit>
void VEQDynTriangleTree::VisitNear(const VEQTYV3Vector& p, double squareReach, Visit visit) const {
    if (nbLeaves_ == 0) return;
    Range stack[64];  // one open half a level
    int size = 0;
    stack[size++] = {0, 0, nbLeaves_, GetSquareDistance(boxes_[0], p)};
    while (size > 0) {
        const Range range = stack[--size];
        if (!(range.squareDistance <= squareReach)) continue;
        if (range.end - range.first == 1) {
            const int end = std::min(leafSize * range.end, static_cast<int>(triangles_.size()));
            for (int i = leafSize * range.first; i < end; ++i)
                squareReach = visit(triangles_[static_cast<std::size_t>(i)]);
            continue;
        }
        const int middle = range.GetMiddle();
        const int left = range.node + 1, right = range.node + 2 * (middle - range.first);
        Range near{left, range.first, middle, GetSquareDistance(boxes_[static_cast<std::size_t>(left)], p)};
        Range far{right, middle, range.end, GetSquareDistance(boxes_[static_cast<std::size_t>(right)], p)};
        if (far.squareDistance < near.squareDistance) std::swap(near, far);
        stack[size++] = far;
        stack[size++] = near;
    }
}
