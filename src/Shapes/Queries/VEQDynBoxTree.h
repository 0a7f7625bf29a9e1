#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynMesh;

/// Boxes around the triangles of a mesh, one inside the other: what rays, collisions and searches near a point walk.
///
/// The nodes stand in depth-first order, so a walk needs no stack:
/// `for (std::size_t i = 0; i < nodes.size(); i = isHit(nodes[i]) ? i + 1 : nodes[i].next)`.
class VEQDynBoxTree {
public:
    /// An inner node has two children: the node after it and that one's `next`.
    struct Node {
        VEQTYVTransformation placement;  // of the box, centred on its origin, in the mesh frame
        VEQTYV3Vector halfExtents;
        int firstTriangle = 0, nbTriangles = 0;  // places in the tree's list of triangles, of the whole subtree
        int next = 0;                            // node after the subtree
        bool isLeaf = true;
    };
    /// Triangles stand near those that lie near them.
    struct Triangle {
        VEQTYV3Vector corners[3];  // mesh frame, in the oriented order
        int index = -1;            // in the mesh
    };

    static constexpr int leafSize = 10;  // triangles in a leaf, at most

    VEQDynBoxTree() = default;
    /// Over the given triangles of a mesh; those that are missing or not finite are left out. Each box has the frame
    /// that makes it small, unless all get the axes of `alignment`, a rotation. Boxes reach a little beyond their
    /// triangles, by 1e-5 of the mesh's size.
    VEQDynBoxTree(const VEQDynMesh& mesh, std::span<const int> triangles, const VEQTYV3x3Matrix* alignment = nullptr);
    explicit VEQDynBoxTree(std::vector<Triangle> triangles, const VEQTYV3x3Matrix* alignment = nullptr,
                           ModelMemory<Triangle> memory = {});

    bool IsEmpty() const { return nodes_.empty(); }
    const ModelArray<Node>& GetNodes() const { return nodes_; }
    const ModelArray<Triangle>& GetTriangles() const { return triangles_; }
    std::span<const Triangle> GetTriangles(const Node& node) const {
        return std::span(triangles_)
            .subspan(static_cast<std::size_t>(node.firstTriangle), static_cast<std::size_t>(node.nbTriangles));
    }
    /// Number of levels.
    int FindDepth() const;

    /// Calls `visit(triangle)`, which returns the square of the distance within which triangles still matter, for every
    /// triangle that may lie that near to a point. The nearer part of a node comes first.
    template <class Visit>
    void VisitNear(const VEQTYV3Vector& p, Visit visit) const;
    /// The same along a ray with a direction of unit length: `visit` returns the distance up to which triangles still
    /// matter, and triangles within the margin of the ray count, too.
    template <class Visit>
    void VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin, Visit visit) const;

private:
    /// Calls `visit(triangle)`, which returns the reach from then on, for the triangles of every leaf that lies within
    /// the reach. `measure(node)` tells how far a node lies, infinitely far where it never matters.
    template <class Measure, class Visit>
    void VisitWithin(Measure measure, Visit visit) const;

    ModelArray<Node> nodes_;
    ModelArray<Triangle> triangles_;
};

template <class Visit>
void VEQDynBoxTree::VisitNear(const VEQTYV3Vector& p, Visit visit) const {
    const auto measure = [&](const Node& node) {
        const VEQTYV3Vector place = node.placement.GetMatrix().MultTranspose(p - node.placement.GetVector());
        const auto gap = [](double x, double halfExtent) { return std::max(std::abs(x) - halfExtent, 0.0); };
        return VEQTYV3Vector(gap(place.x, node.halfExtents.x), gap(place.y, node.halfExtents.y),
                             gap(place.z, node.halfExtents.z))
            .SquareNorm();
    };
    VisitWithin(measure, visit);
}

template <class Visit>
void VEQDynBoxTree::VisitAlong(const VEQTYV3Vector& origin, const VEQTYV3Vector& direction, double margin,
                               Visit visit) const {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    const auto measure = [&](const Node& node) {
        const VEQTYV3Vector start = node.placement.GetMatrix().MultTranspose(origin - node.placement.GetVector());
        const VEQTYV3Vector along = node.placement.GetMatrix().MultTranspose(direction);
        double first = 0.0, last = infinity;
        for (int axis = 0; axis < 3; ++axis) {
            const double half = node.halfExtents[axis] + margin;
            if (along[axis] == 0.0) {
                if (std::abs(start[axis]) > half) return infinity;
                continue;
            }
            const double inverse = 1.0 / along[axis];
            const double middle = -start[axis] * inverse, reach = half * std::abs(inverse);
            first = std::max(first, middle - reach);
            last = std::min(last, middle + reach);
        }
        return first <= last ? first : infinity;
    };
    VisitWithin(measure, visit);
}

template <class Measure, class Visit>
void VEQDynBoxTree::VisitWithin(Measure measure, Visit visit) const {
    constexpr int nbLevelsAtMost = 256;  // no child has more than 7/8 of the triangles
    struct Waiting {
        std::size_t node;
        double distance;
    };
    Waiting waiting[nbLevelsAtMost];
    int nbWaiting = 0;
    double reach = std::numeric_limits<double>::max();
    if (!nodes_.empty()) waiting[nbWaiting++] = {0, measure(nodes_[0])};
    while (nbWaiting > 0) {
        const auto [i, distance] = waiting[--nbWaiting];
        if (!(distance <= reach)) continue;
        if (nodes_[i].isLeaf) {
            for (const Triangle& triangle : GetTriangles(nodes_[i]))
                reach = std::min(reach, visit(triangle));
            continue;
        }
        const std::size_t first = i + 1, second = static_cast<std::size_t>(nodes_[first].next);
        Waiting near{first, measure(nodes_[first])}, far{second, measure(nodes_[second])};
        if (far.distance < near.distance) std::swap(near, far);
        waiting[nbWaiting++] = far;
        waiting[nbWaiting++] = near;
    }
}
