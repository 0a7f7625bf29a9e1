#pragma once

#include <span>
#include <utility>

#include "Frame/Memory/ModelArray.h"

class VEQDynIPolyMesh;

/// Which vertices, edges and triangles of a mesh touch each other, in offset-and-list arrays built in one go.
/// Takes whatever a CAD system exports: open borders, edges with any number of triangles, triangles that name a vertex
/// twice, vertices without triangles.
class VEQDynMeshTopology {
public:
    struct Edge {
        int a, b;    // vertices, a < b
        int t1, t2;  // the first two triangles on it, t1 < t2; −1 where there is none
    };

    VEQDynMeshTopology() = default;
    explicit VEQDynMeshTopology(VEQMemAllocator& allocator)
        : triangleOffsets_(allocator),
          triangles_(allocator),
          edgeOffsets_(allocator),
          edges_(allocator),
          hubEdges_(allocator),
          hubs_(allocator) {}

    /// Triangle t is read with its second and third vertices exchanged where `reversed[t]` is set; an empty list
    /// reverses none. Gives false and nothing but empty answers when a triangle names a vertex that is not there.
    bool Build(const VEQDynIPolyMesh& mesh, const ModelArray<bool>& reversed);
    void Clear() { *this = VEQDynMeshTopology(); }

    /// Triangles that use a vertex, in increasing order.
    std::span<const int> GetTriangles(int vertex) const { return GetList(triangles_, triangleOffsets_, vertex); }

    /// Sorted by the lower vertex, and under it in the order in which its triangles name the other one.
    const ModelArray<Edge>& GetEdges() const { return edges_; }
    /// Number of the edge between two vertices in either order, −1 when there is none.
    int FindEdge(int a, int b) const;
    /// Triangle with these three vertices in any order, −1 when there is none.
    int FindTriangle(const VEQDynIPolyMesh& mesh, const int v[3]) const;

    /// Every edge has two triangles, and there is one.
    bool IsClosed() const { return isClosed_; }

private:
    static std::span<const int> GetList(const ModelArray<int>& lists, const ModelArray<int>& offsets, int vertex) {
        if (vertex < 0 || vertex >= std::ssize(offsets) - 1) return {};
        const std::size_t i = vertex;
        return {lists.data() + offsets[i], lists.data() + offsets[i + 1]};
    }
    void CollectTriangles(const VEQDynIPolyMesh& mesh);
    void CollectEdges(const VEQDynIPolyMesh& mesh, const ModelArray<bool>& reversed);
    void SortHubs();

    ModelArray<int> triangleOffsets_, triangles_;
    ModelArray<int> edgeOffsets_;  // first edge of each lower vertex
    ModelArray<Edge> edges_;
    ModelArray<int> hubEdges_;  // edges of lower vertices with many of them, each group sorted by the higher vertex
    ModelArray<std::pair<int, int>> hubs_;  // such a vertex and where its group begins in `hubEdges_`
    bool isClosed_ = false;
};
