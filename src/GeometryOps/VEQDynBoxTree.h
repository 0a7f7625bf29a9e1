#pragma once

#include <span>
#include <vector>

#include "Support/VEQTYVTransformation.h"

/// Boxes around the triangles of a mesh, one inside the other: what rays, collisions and searches near a point walk.
///
/// The nodes stand in depth-first order, so a walk needs no stack:
/// `for (std::size_t i = 0; i < nodes.size(); i = IsHit(nodes[i]) ? i + 1 : nodes[i].next)`.
class VEQDynBoxTree {
public:
    /// The first child of an inner node is the node after it, the second is that one's `next`.
    struct Node {
        VEQTYVTransformation placement;  // of the box, centred on its origin, in the mesh frame
        VEQTYV3Vector halfExtents;
        int firstTriangle = 0, nbTriangles = 0;  // places in the tree's list of triangles, of the whole subtree
        int next = 0;                            // node after the subtree
        bool isLeaf = true;
    };
    /// Triangle in the place that the tree gives it: near those that lie near it.
    struct Triangle {
        VEQTYV3Vector corners[3];  // mesh frame, in the oriented order
        int index = -1;            // in the mesh
    };

    const std::vector<Node>& GetNodes() const { return nodes_; }
    const std::vector<Triangle>& GetTriangles() const { return triangles_; }
    std::span<const Triangle> GetTriangles(const Node& node) const {
        return std::span(triangles_)
            .subspan(static_cast<std::size_t>(node.firstTriangle), static_cast<std::size_t>(node.nbTriangles));
    }

private:
    friend class VEQDynBoundingTreeOp;

    std::vector<Node> nodes_;
    std::vector<Triangle> triangles_;
};
