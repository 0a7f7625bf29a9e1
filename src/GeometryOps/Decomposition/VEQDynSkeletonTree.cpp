/*
 * Keeps a skeleton as a list of nodes that name their parents, where edge i runs from node i to
 * its parent and node 0 has no edge. Writers ignore unknown nodes but do not check parents;
 * `GetNode` and `GetEdge` do so when they read. Symmetric edges form groups that share one number.
 */
#include "GeometryOps/Decomposition/VEQDynSkeletonTree.h"

#include <algorithm>

#include "GeometryOps/VEQDynOperatorRecorder.h"

void VEQDynSkeletonTree::AddEdge(const VEQTYV3Vector& position, int parent) {
    // A new node is its own symmetry group, numbered by the index it is about to get.
    nodes_.push_back({position, parent, GetNbNodes()});
}

void VEQDynSkeletonTree::ReplaceEdge(int i, const VEQTYV3Vector& position, int parent) {
    if (!HasNode(i)) return;
    Get(i).position = position;
    Get(i).parent = parent;
}

void VEQDynSkeletonTree::ReplaceNode(int i, const VEQTYV3Vector& position) {
    if (HasNode(i)) Get(i).position = position;
}

TYVDynHRESULT VEQDynSkeletonTree::GetNodeVertex(int i, VEQTYV3Vector& position) const {
    if (!HasNode(i)) return TYVDynFailure;
    position = Get(i).position;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynSkeletonTree::GetNode(int i, VEQTYV3Vector& position, int& parent) const {
    // A parent of −1 is valid here, but not in `GetEdge`. On failure the arguments stay unchanged.
    if (!HasNode(i) || (Get(i).parent != -1 && !HasNode(Get(i).parent))) return TYVDynFailure;
    position = Get(i).position;
    parent = Get(i).parent;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynSkeletonTree::GetEdge(int i, VEQTYV3Vector& child, VEQTYV3Vector& parent) const {
    if (i < 1 || !HasNode(i) || !HasNode(Get(i).parent)) return TYVDynFailure;
    child = Get(i).position;
    parent = Get(Get(i).parent).position;
    return TYVDynSuccess;
}

std::vector<int> VEQDynSkeletonTree::GetNeighbors(int i) const {
    std::vector<int> neighbours;
    if (!HasNode(i)) return neighbours;
    if (Get(i).parent >= 0) neighbours.push_back(Get(i).parent);
    for (int child = 1; child < GetNbNodes(); ++child) {
        if (Get(child).parent == i) neighbours.push_back(child);
    }
    return neighbours;
}

void VEQDynSkeletonTree::AddSymmetry(int a, int b) {
    if (!HasNode(a) || !HasNode(b)) return;
    // Groups are merged under the lower number: after 1 with 2 and 3 with 4, joining 2 and 4 puts
    // all four under 1. The pair holds copies, as the loop overwrites the members they come from.
    const auto [kept, merged] = std::minmax({Get(a).mainSymmetric, Get(b).mainSymmetric});
    for (Node& node : nodes_) {
        if (node.mainSymmetric == merged) node.mainSymmetric = kept;
    }
}

bool VEQDynSkeletonTree::IsSymmetric(int a, int b) const {
    return HasNode(a) && HasNode(b) && Get(a).mainSymmetric == Get(b).mainSymmetric;
}

int VEQDynSkeletonTree::GetNbSymmetricEdges(int i) const {
    // The edge itself counts, so one without symmetries gives 1.
    return static_cast<int>(std::ranges::count(nodes_, GetMainSymmetricEdge(i), &Node::mainSymmetric));
}

void VEQDynSkeletonTree::SetTag(int i, VEQDynSkeletonTag tag) {
    // Tags add up; earlier ones are not cleared.
    if (HasNode(i)) Get(i).tag = static_cast<VEQDynSkeletonTag>(Get(i).tag | tag);
}

bool VEQDynSkeletonTree::HasTags() const {
    return std::ranges::any_of(nodes_, [](const Node& node) { return node.tag != 0; });
}

void VEQDynSkeletonTree::Record(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(GetNbNodes());
    for (const Node& node : nodes_) {
        // Relies on the three coordinates lying next to each other in memory.
        writer.Write(std::span<const double>(&node.position.x, 3));
        writer.Write(node.parent);
        writer.Write(node.mainSymmetric);
        writer.Write(static_cast<int>(node.tag));
    }
}
