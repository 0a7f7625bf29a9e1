#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Frame/Revision.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynMesh;

/// Boxes around the triangles of a mesh, one inside the other: what rays, collisions and searches near a point walk.
/// All have the same axes, so that a query is turned once and then compares numbers.
///
/// The nodes stand in depth-first order, so a walk needs no stack:
/// `for (std::size_t i = 0; i < tree.GetNbNodes(); i = isHit(i) ? i + 1 : tree.GetNext(i))`.
/// An inner node has two children: the node after it and that one's next.
class VEQDynBoxTree {
public:
    struct Triangle {
        VEQTYV3Vector corners[3];  // mesh frame, in the oriented order
        int index = -1;            // in the mesh
    };
    /// Some that stand one after the other, for loops: `for (const Triangle& triangle : tree.GetTriangles(node))`.
    class Triangles {
    public:
        class Iterator {
        public:
            Iterator(const VEQDynBoxTree& tree, std::size_t i) : tree_(&tree), i_(i) {}
            Triangle operator*() const { return tree_->GetTriangle(i_); }
            Iterator& operator++() {
                ++i_;
                return *this;
            }
            bool operator==(const Iterator&) const = default;

        private:
            const VEQDynBoxTree* tree_;
            std::size_t i_;
        };

        Triangles(const VEQDynBoxTree& tree, std::size_t first, std::size_t end)
            : tree_(tree), first_(first), end_(end) {}
        Iterator begin() const { return {tree_, first_}; }
        Iterator end() const { return {tree_, end_}; }
        std::size_t size() const { return end_ - first_; }

    private:
        const VEQDynBoxTree& tree_;
        std::size_t first_, end_;
    };
    struct Box {
        VEQTYVTransformation placement;  // centred on its origin, in the mesh frame
        VEQTYV3Vector halfExtents;
    };

    static constexpr int leafSize = 10;  // triangles in a leaf, at most

    VEQDynBoxTree() = default;
    /// Over the given triangles of a mesh; those that are missing or not finite are left out. The boxes get the axes of
    /// `alignment`, a rotation, or else those that make the box around all triangles small. They reach a little beyond
    /// their triangles, by 1e-5 of the mesh's size.
    VEQDynBoxTree(const VEQDynMesh& mesh, std::span<const int> triangles, const VEQTYV3x3Matrix* alignment = nullptr);
    explicit VEQDynBoxTree(std::vector<Triangle> triangles, const VEQTYV3x3Matrix* alignment = nullptr,
                           ModelMemory<Triangle> memory = {});

    bool IsEmpty() const { return nodes_.empty(); }
    /// When it has been made: no two trees that hold triangles have the same.
    const Revision& GetRevision() const { return revision_; }
    std::size_t GetNbNodes() const { return nodes_.size(); }
    /// Node after the subtree.
    std::size_t GetNext(std::size_t node) const { return nodes_[node].next; }
    bool IsLeaf(std::size_t node) const { return GetNext(node) == node + 1; }
    Box GetBox(std::size_t node) const;
    /// The axes of the boxes, in the mesh frame.
    const VEQTYV3x3Matrix& GetAxes() const { return axes_; }
    /// Place of a node's first one among all triangles.
    std::size_t GetFirstTriangle(std::size_t node) const {
        return node < nodes_.size() ? static_cast<std::size_t>(nodes_[node].firstTriangle) : triangles_.size();
    }
    Triangles GetTriangles() const { return {*this, 0, triangles_.size()}; }
    /// Of the whole subtree.
    Triangles GetTriangles(std::size_t node) const {
        return {*this, GetFirstTriangle(node), GetFirstTriangle(GetNext(node))};
    }
    /// Number of levels.
    int FindDepth() const;

    /// Calls `visit(triangle)`, which returns the square of the distance within which triangles still matter, for every
    /// triangle that may lie that near to a point. The nearer part of a node comes first, and nothing beyond the reach.
    template <class Visit>
    void VisitNear(const VEQTYV3Vector& p, double reach, Visit visit) const;
    /// The same along a ray with a direction of unit length: `visit` returns the distance up to which triangles still
    /// matter, and triangles within the margin of the ray count, too.
    template <class Visit>
    void VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin, Visit visit) const;
    /// Calls `visit(triangle)` for those in leaves that come within the reach of something that covers these parts of
    /// the axes, until it returns false. The reach may shrink on the way.
    template <class Visit>
    void VisitAround(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const double& reach, Visit visit) const;

private:
    /// In the tree's own coordinates, in which the mesh fits [−1, 1]: single precision is enough there.
    struct Bounds {
        float min[3], max[3];
    };
    struct Node {
        Bounds bounds;
        int next = 0;  // node after the subtree
        int firstTriangle = 0;
    };

    /// Triangles and vertices stand near those that lie near them. Vertices are shared by the triangles of a leaf and
    /// those of the leaf before.
    struct Corners {
        int index;                   // of the triangle in the mesh
        int first;                   // vertex
        std::int16_t second, third;  // from the first one
    };

    Triangle GetTriangle(std::size_t i) const {
        const Corners& corners = triangles_[i];
        const VEQTYV3Vector* first = vertices_.data() + corners.first;
        return {{first[0], first[corners.second], first[corners.third]}, corners.index};
    }
    /// `getTriangle(i, triangle)` tells one of so many triangles, and whether there is one; it is asked again and
    /// again, because a copy of a large mesh takes longer.
    template <class Ask>
    void Build(int nbTriangles, const Ask& getTriangle, const VEQTYV3x3Matrix* alignment);
    void AddTriangle(const Triangle& triangle, std::size_t firstShared);
    VEQTYV3Vector ToTree(const VEQTYV3Vector& p) const { return axes_.MultTranspose(p - centre_) / scale_; }

    /// Calls `visit(triangle)`, which returns the reach from then on, for the triangles of every leaf that lies within
    /// the reach. `measure(bounds)` tells how far a node lies, infinitely far where it never matters.
    template <class Measure, class Visit>
    void VisitWithin(double reach, Measure measure, Visit visit) const;

    class Builder;

    Revision revision_;
    VEQTYV3x3Matrix axes_;
    VEQTYV3Vector centre_;
    double scale_ = 1.0;
    ModelArray<Node> nodes_;
    ModelArray<Corners> triangles_;
    ModelArray<VEQTYV3Vector> vertices_;
};

template <class Visit>
void VEQDynBoxTree::VisitNear(const VEQTYV3Vector& p, double reach, Visit visit) const {
    const VEQTYV3Vector place = ToTree(p);
    const auto measure = [&](const Bounds& bounds) {
        const auto gap = [&](int axis) {
            const double x = place[axis];
            return std::max({bounds.min[axis] - x, x - bounds.max[axis], 0.0});
        };
        return VEQTYV3Vector(gap(0), gap(1), gap(2)).SquareNorm() * scale_ * scale_;
    };
    VisitWithin(reach * reach, measure, visit);
}

template <class Visit>
void VEQDynBoxTree::VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin,
                               Visit visit) const {
    constexpr double farthest = 2.0;  // from the middle of the tree that any box reaches
    constexpr float infinity = std::numeric_limits<float>::infinity(), flat = 1e-18F;
    // Single precision sees the boxes from nearby.
    const VEQTYV3Vector along = axes_.MultTranspose(direction), far = ToTree(origin);
    const double start = std::max(-Dot(far, along) - farthest - margin / scale_, 0.0);
    const VEQTYV3Vector from = far + start * along;
    const float wider = static_cast<float>(margin / scale_);
    float inverse[3], placeForMin[3], placeForMax[3];
    for (int axis = 0; axis < 3; ++axis) {
        const float slope = static_cast<float>(along[axis]), place = static_cast<float>(from[axis]);
        inverse[axis] = 1.0F / (std::abs(slope) > flat ? slope : flat);
        placeForMin[axis] = place + wider;
        placeForMax[axis] = place - wider;
    }
    const auto measure = [&](const Bounds& bounds) {
        float first = 0.0F, last = infinity;
        for (int axis = 0; axis < 3; ++axis) {
            const float a = (bounds.min[axis] - placeForMin[axis]) * inverse[axis];
            const float b = (bounds.max[axis] - placeForMax[axis]) * inverse[axis];
            first = std::max(first, std::min(a, b));
            last = std::min(last, std::max(a, b));
        }
        return first <= last ? (start + static_cast<double>(first)) * scale_ : static_cast<double>(infinity);
    };
    VisitWithin(std::numeric_limits<double>::max(), measure, visit);
}

template <class Visit>
void VEQDynBoxTree::VisitAround(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const double& reach,
                                Visit visit) const {
    const VEQTYV3Vector origin = axes_.MultTranspose(centre_), min = (from - origin) / scale_,
                        max = (to - origin) / scale_;
    float low[3], high[3];
    double lastReach = std::numeric_limits<double>::quiet_NaN();
    const auto isBeside = [&](const Bounds& bounds) {
        if (reach != lastReach) {
            lastReach = reach;
            for (int axis = 0; axis < 3; ++axis) {
                low[axis] = static_cast<float>(min[axis] - reach / scale_);
                high[axis] = static_cast<float>(max[axis] + reach / scale_);
            }
        }
        return bounds.min[0] > high[0] || bounds.max[0] < low[0] || bounds.min[1] > high[1] || bounds.max[1] < low[1] ||
               bounds.min[2] > high[2] || bounds.max[2] < low[2];
    };
    for (std::size_t i = 0; i < nodes_.size();) {
        if (isBeside(nodes_[i].bounds)) {
            i = GetNext(i);
            continue;
        }
        if (IsLeaf(i)) {
            for (const Triangle& triangle : GetTriangles(i)) {
                if (!visit(triangle)) return;
            }
        }
        ++i;
    }
}

template <class Measure, class Visit>
void VEQDynBoxTree::VisitWithin(double reach, Measure measure, Visit visit) const {
    constexpr int nbLevelsAtMost = 256;  // no child has more than 7/8 of the triangles
    struct Waiting {
        std::size_t node;
        double distance;
    };
    Waiting waiting[nbLevelsAtMost];
    int nbWaiting = 0;
    if (!nodes_.empty()) waiting[nbWaiting++] = {0, measure(nodes_[0].bounds)};
    while (nbWaiting > 0) {
        const auto [i, distance] = waiting[--nbWaiting];
        if (!(distance <= reach)) continue;
        if (IsLeaf(i)) {
            for (const Triangle& triangle : GetTriangles(i))
                reach = std::min(reach, visit(triangle));
            continue;
        }
        const std::size_t first = i + 1, second = GetNext(first);
        Waiting near{first, measure(nodes_[first].bounds)}, far{second, measure(nodes_[second].bounds)};
        if (far.distance < near.distance) std::swap(near, far);
        if (far.distance <= reach) waiting[nbWaiting++] = far;
        if (near.distance <= reach) waiting[nbWaiting++] = near;
    }
}
