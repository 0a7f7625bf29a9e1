#pragma once

#include <vector>

#include <TYVDynamics/TYVDynHRESULT.h>

#include "Support/VEQTYV3Vector.h"

class VEQDynOperatorRecordWriter;

/// Marks that a host gives to the nodes of a skeleton; the library only keeps them. Values combine bitwise.
enum VEQDynSkeletonTag : unsigned {};

/// Skeleton inside a mesh, made by the host: a tree of nodes in the mesh frame, each joined to its parent by an edge.
///
/// A node and the edge to its parent share their number. Node 0 is the root and has no edge, so the edges are 1 to
/// n − 1. Operations ignore nodes that do not exist.
class VEQDynSkeletonTree {
public:
    /// Appends a node and its edge. The first one is the root, with parent −1.
    void AddEdge(const VEQTYV3Vector& position, int parent);
    void ReplaceEdge(int i, const VEQTYV3Vector& position, int parent);
    void ReplaceNode(int i, const VEQTYV3Vector& position);
    void RemoveAll() { nodes_.clear(); }
    void CopyTo(VEQDynSkeletonTree& target) const { target.nodes_ = nodes_; }

    int GetNbNodes() const { return nodes_.size(); }
    TYVDynHRESULT GetNodeVertex(int i, VEQTYV3Vector& position) const;
    /// Fails for a node whose parent does not exist, too; that of the root is −1.
    TYVDynHRESULT GetNode(int i, VEQTYV3Vector& position, int& parent) const;
    /// Positions of the two ends.
    TYVDynHRESULT GetEdge(int i, VEQTYV3Vector& child, VEQTYV3Vector& parent) const;
    /// The parent, then the children.
    std::vector<int> GetNeighbors(int i) const;

    /// Declares that two edges look alike, like the arms of a robot, and with them all that look like either.
    void AddSymmetry(int a, int b);
    bool IsSymmetric(int a, int b) const;
    /// The lowest of the edges that look like this one.
    int GetMainSymmetricEdge(int i) const { return HasNode(i) ? Get(i).mainSymmetric : -1; }
    /// Number of edges that look alike, this one included.
    int GetNbSymmetricEdges(int i) const;

    /// Adds marks to those that the node has.
    void SetTag(int i, VEQDynSkeletonTag tag);
    VEQDynSkeletonTag GetTag(int i) const { return HasNode(i) ? Get(i).tag : VEQDynSkeletonTag{}; }
    bool HasTags() const;

    /// For the debug plug-in: number of nodes, then place, parent, main symmetric edge and marks of each.
    void Record(VEQDynOperatorRecordWriter& writer) const;

private:
    struct Node {
        VEQTYV3Vector position;
        int parent;
        int mainSymmetric;
        VEQDynSkeletonTag tag{};
    };
    bool HasNode(int i) const { return i >= 0 && i < GetNbNodes(); }
    Node& Get(int i) { return nodes_[i]; }
    const Node& Get(int i) const { return nodes_[i]; }

    std::vector<Node> nodes_;
};
