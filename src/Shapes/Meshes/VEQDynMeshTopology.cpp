/*
 * Builds the lists of triangles around each vertex and of edges under their lower vertex, and
 * answers lookups from them. The steps depend on their order: edges are gathered by walking the
 * finished triangle lists, and large groups of edges are indexed once all edges have their
 * numbers. Lookups of triangles read the corners from the mesh again, so they need the mesh that
 * the lists were built from.
 */
#include "Shapes/Meshes/VEQDynMeshTopology.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "Shapes/Meshes/VEQDynIPolyMesh.h"

namespace {

constexpr int nbHubEdges = 32;  // from here on a binary search beats a walk through the group

std::array<int, 3> Sorted(const int v[3]) {
    std::array<int, 3> sorted{v[0], v[1], v[2]};
    std::sort(sorted.begin(), sorted.end());
    return sorted;
}

/// Calls the function with the distinct vertices of a triangle.
template <class Function>
void ForEachVertex(const int* v, Function function) {
    // A triangle 4, 4, 7 counts once for vertex 4; otherwise its list would hold the triangle
    // twice.
    function(v[0]);
    if (v[1] != v[0]) function(v[1]);
    if (v[2] != v[0] && v[2] != v[1]) function(v[2]);
}

}  // namespace

bool VEQDynMeshTopology::Build(const VEQDynIPolyMesh& mesh, const ModelArray<bool>& reversed) {
    Clear();
    // All triangles are checked before anything is collected, because the later steps use vertex
    // numbers as indices without a test.
    for (VEQDynPolyMeshTriangleCursor t(mesh); !t.IsEnd(); t.Next()) {
        const int* v = mesh.GetTriangles() + 3 * static_cast<std::ptrdiff_t>(t.index);
        if (!mesh.IsUsedVertex(v[0]) || !mesh.IsUsedVertex(v[1]) || !mesh.IsUsedVertex(v[2])) return false;
    }
    CollectTriangles(mesh);
    CollectEdges(mesh, reversed);
    SortHubs();
    return true;
}

void VEQDynMeshTopology::CollectTriangles(const VEQDynIPolyMesh& mesh) {
    const int* corners = mesh.GetTriangles();
    const int nbTriangles = mesh.GetNbTriangleSlots();
    const auto forEachUse = [&](auto function) {
        for (int t = 0; t < nbTriangles; ++t) {
            const int* v = corners + 3 * static_cast<std::ptrdiff_t>(t);
            if (v[0] >= 0) ForEachVertex(v, [&](int i) { function(i, t); });
        }
    };

    // Counting sort. Entry i + 1 first holds where the list of vertex i begins and has moved to its end afterwards.
    triangleOffsets_.assign(mesh.GetNbVertexSlots() + 2, 0);
    forEachUse([&](std::size_t i, int) { ++triangleOffsets_[i + 2]; });
    // For triangles (0, 1, 2) and (1, 2, 3) the counts 0, 0, 1, 2, 2, 1 add up to 0, 0, 1, 3, 5,
    // 6. Filling moves them to 0, 1, 3, 5, 6, 6, and without the last entry list i runs from entry
    // i to entry i + 1.
    std::partial_sum(triangleOffsets_.begin(), triangleOffsets_.end(), triangleOffsets_.begin());
    triangles_.resize(triangleOffsets_.back());
    forEachUse([&](std::size_t i, int t) { triangles_[triangleOffsets_[i + 1]++] = t; });
    triangleOffsets_.pop_back();
}

void VEQDynMeshTopology::CollectEdges(const VEQDynIPolyMesh& mesh, const ModelArray<bool>& reversed) {
    const int nbVertices = mesh.GetNbVertexSlots();
    const auto nbCorners = triangles_.size();
    edgeOffsets_.reserve(nbVertices + 1);
    edges_.reserve(nbCorners / 2 + nbCorners / 64 + 64);  // a closed mesh has three edges for each pair of triangles

    // Last vertex whose list took a vertex, and the number of the edge between the two.
    struct Seen {
        int by = -1;
        int edge = -1;
    };
    // Marking an entry with the vertex at work makes older marks stale by themselves, so nothing
    // has to be cleared between vertices.
    std::vector<Seen> seen(nbVertices);
    for (int i = 0; i < nbVertices; ++i) {
        edgeOffsets_.push_back(edges_.size());
        const auto join = [&](int j, int t) {
            if (j == i) return;
            Seen& s = seen[j];
            if (s.by != i) {
                s = {i, static_cast<int>(edges_.size())};
                // Both ends of an edge come by here, but only the lower one creates it, so each
                // pair gets one number.
                if (i < j) edges_.push_back({i, j, t, -1});
            } else if (i < j) {
                Edge& edge = edges_[s.edge];
                // The lists are in increasing order, hence t1 < t2. A third triangle is not
                // recorded, and one that names a vertex twice does not become its own neighbour.
                if (edge.t2 < 0 && edge.t1 != t) edge.t2 = t;
            }
        };
        for (const int t : GetTriangles(i)) {
            const int* v = mesh.GetTriangles() + 3 * static_cast<std::ptrdiff_t>(t);
            const bool isReversed = !reversed.empty() && reversed[t];
            // The flag changes the order in which edges are numbered, not which ones there are: at
            // vertex 0 of (0, 1, 2) edge 0–1 comes first, reversed 0–2.
            const int corner[3] = {v[0], v[isReversed ? 2 : 1], v[isReversed ? 1 : 2]};
            for (int k = 0; k < 3; ++k) {
                if (corner[k] != i) continue;
                join(corner[(k + 1) % 3], t);
                join(corner[(k + 2) % 3], t);
            }
        }
    }
    edgeOffsets_.push_back(edges_.size());
    isClosed_ = !edges_.empty() && std::all_of(edges_.begin(), edges_.end(), [](const Edge& e) { return e.t2 >= 0; });
}

void VEQDynMeshTopology::SortHubs() {
    for (std::size_t i = 0; i + 1 < edgeOffsets_.size(); ++i) {
        const int first = edgeOffsets_[i], end = edgeOffsets_[i + 1];
        if (end - first < nbHubEdges) continue;
        const auto begin = static_cast<std::ptrdiff_t>(hubEdges_.size());
        // Vertices come in increasing order, so `hubs_` is sorted as FindEdge needs it.
        hubs_.emplace_back(i, begin);
        for (int e = first; e < end; ++e)
            hubEdges_.push_back(e);
        // Sorts numbers and leaves the edges in place, since an edge is known by its position.
        std::sort(hubEdges_.begin() + begin, hubEdges_.end(), [&](int e, int f) { return edges_[e].b < edges_[f].b; });
    }
}

int VEQDynMeshTopology::FindEdge(int a, int b) const {
    const int low = std::min(a, b), high = std::max(a, b);
    // Also catches empty offsets, where the bound is −1. The higher vertex needs no test: no edge
    // matches one that does not exist.
    if (low < 0 || low >= std::ssize(edgeOffsets_) - 1) return -1;
    const int first = edgeOffsets_[low], end = edgeOffsets_[low + 1];
    const auto higher = [&](int e) { return edges_[e].b; };
    if (end - first < nbHubEdges) {
        for (int e = first; e < end; ++e) {
            if (higher(e) == high) return e;
        }
        return -1;
    }
    // SortHubs uses the same limit, so this vertex surely has an entry. No group begins below 0,
    // so the pair with 0 lands right on it.
    const auto hub = std::lower_bound(hubs_.begin(), hubs_.end(), std::pair(low, 0));
    const auto group = hubEdges_.begin() + hub->second;
    const auto found =
        std::lower_bound(group, group + (end - first), high, [&](int e, int v) { return higher(e) < v; });
    return found != group + (end - first) && higher(*found) == high ? *found : -1;
}

int VEQDynMeshTopology::FindTriangle(const VEQDynIPolyMesh& mesh, const int v[3]) const {
    std::span<const int> shortest = GetTriangles(v[0]);
    for (int k = 1; k < 3; ++k) {
        // Any of the three lists would hold the triangle; the shortest costs least. A vertex out
        // of range has an empty list, which leads to −1.
        if (const auto list = GetTriangles(v[k]); list.size() < shortest.size()) shortest = list;
    }
    const auto wanted = Sorted(v);
    for (const int t : shortest) {
        int corners[3];
        if (mesh.GetTriangle(t, corners) == TYVDynSuccess && Sorted(corners) == wanted) return t;
    }
    return -1;
}
