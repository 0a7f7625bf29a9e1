/*
 * Fills a single spatial hash table with triangles, vertices or a choice of features, and looks up
 * what lies near a point. PrepareSpatialHash makes a new table when the kind of content changes
 * and hands back the old one otherwise; each builder names the content again once its filling is
 * complete. GetSpatialHashNeighbors reads whatever was built last, so its items are triangle
 * indices, vertex indices or feature ids accordingly.
 */
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

bool TracesSpatialHash() {
    static const bool traces = std::getenv(Listed("VEQDynDebugSpatialHT")) != nullptr;
    return traces;
}

}  // namespace

double VEQDynMesh::ComputeAverageEdgeLength() {
    // Written so that a value that is not a number also counts as computed: a mesh without
    // triangles gives 0 / 0, and PrepareSpatialHash then sets no cell size.
    if (!(averageEdgeLength_ <= 0.0)) return averageEdgeLength_;
    double sum = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t)
        sum += GetPerimeter(t);
    // Averages over the sides of triangles, so an edge between two triangles counts twice. A
    // single triangle with sides 3, 4 and 5 gives 4.
    averageEdgeLength_ = sum / (3.0 * GetNbTriangles());
    if (TracesSpatialHash()) PrintOut("Edge average = %f.\n", averageEdgeLength_);
    return averageEdgeLength_;
}

/// Without content until it is filled, as memory may run out before.
VEQDynSpatialHashTable& VEQDynMesh::PrepareSpatialHash(SpatialHashContent content, int nbBuckets, double cellSize) {
    // The exchange compares and clears in one step: if filling is interrupted, the content stays
    // Nothing and the next call starts a new table. When the content matches, the old entries
    // stay, and nbBuckets and cellSize have no effect.
    if (content != std::exchange(spatialHashContent_, SpatialHashContent::Nothing)) {
        spatialHash_.emplace(nbBuckets, GetMemAllocator());
        hashedFeatures_ = {};
        if (cellSize > 0.0) spatialHash_->SetInverseCellSize(1.0 / cellSize);
    }
    return *spatialHash_;
}

void VEQDynMesh::BuildTriangleSpatialHash(double margin, int count, const int* triangles) {
    // A null pointer means all triangles, whatever the count; a list with a count of zero or less
    // means none.
    std::vector<int> taken(triangles, triangles + (triangles ? std::max(count, 0) : 0));
    if (!triangles) {
        for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next())
            taken.push_back(t.index);
    }
    double sum = 0.0;
    for (const int t : taken)
        sum += GetPerimeter(t);
    const double averageEdgeLength = sum / (3.0 * static_cast<double>(taken.size()));

    // Forces a new table even after an earlier build with triangles, so no entries of that build
    // remain.
    spatialHashContent_ = SpatialHashContent::Nothing;
    VEQDynSpatialHashTable& hash =
        PrepareSpatialHash(SpatialHashContent::Triangles, GetNbVertices(), 2.0 * averageEdgeLength);
    for (const int t : taken) {
        VEQTYV3Vector p[3];
        if (GetTriangleCorners(t, p) == TYVDynSuccess) hash.Insert(t, p, margin, 0);
    }
    spatialHashContent_ = SpatialHashContent::Triangles;
    if (TracesSpatialHash()) {
        PrintOut("Edge average = %f.\n", averageEdgeLength);
        PrintOut("%d HashTable collisions\n", hash.GetMaxCellCount());
    }
}

void VEQDynMesh::BuildVertexSpatialHash(double margin, int stamp, int count, const int* vertices) {
    const int nbTaken = vertices ? count : GetNbVertices();
    // Multiplied as a double, since ten times 300 million vertices would overflow an int; the cap
    // of 1e9 fits into one.
    const int nbBuckets = static_cast<int>(std::min(10.0 * nbTaken, 1e9));
    VEQDynSpatialHashTable& hash =
        PrepareSpatialHash(SpatialHashContent::Vertices, nbBuckets, ComputeAverageEdgeLength());
    const auto insert = [&](int i) {
        VEQTYV3Vector p;
        if (GetVertexPosition(i, p) == TYVDynSuccess) hash.Insert(i, p, margin, stamp);
    };
    if (vertices) {
        std::for_each(vertices, vertices + std::max(count, 0), insert);
    } else {
        for (VEQDynPolySurfaceVertexCursor v(*polyMesh_); !v.IsEnd(); v.Next())
            insert(v.index);
    }
    spatialHashContent_ = SpatialHashContent::Vertices;
    if (TracesSpatialHash()) PrintOut("%d HashTable collisions\n", hash.GetMaxCellCount());
}

void VEQDynMesh::UpdateSpatialHash(bool vertices, bool triangles, bool edges, double margin, int nbBuckets, int stamp) {
    VEQDynSpatialHashTable& hash =
        PrepareSpatialHash(SpatialHashContent::Features, nbBuckets, ComputeAverageEdgeLength());
    const std::array<bool, 3> choice{vertices, triangles, edges};
    // Another choice of kinds empties the table, as features no longer wanted would otherwise
    // remain. The same choice inserts again into the filled table, with the new stamp.
    if (choice != hashedFeatures_) {
        hash.RemoveAll();
        hashedFeatures_ = choice;
        PrintOut("Size : %d\n",
                 (vertices ? GetNbVertices() : 0) + (triangles ? GetNbTriangles() : 0) + (edges ? GetNbEdges() : 0));
    }
    const auto insert = [&](int firstId, int end) {
        for (int id = firstId; id < end; ++id) {
            int v[3];
            VEQTYV3Vector p[3];
            const int n = GetVerticesById(id, v);
            // A feature with a corner that is no longer used is left out as a whole.
            if (std::all_of(v, v + n, [&](int i) { return polyMesh_->IsUsedVertex(i); })) {
                std::transform(v, v + n, p, [&](int i) { return polyMesh_->GetPosition(i); });
                hash.Insert(id, std::span(p, static_cast<std::size_t>(n)), margin, stamp);
            }
        }
    };
    // Ids count vertices first, then edges, then triangles, starting at 1: with 8 vertex ids, 18
    // edges and 12 triangles, edges begin at 9 and triangles at 27.
    const int firstEdge = GetNbVertexIds() + 1, firstTriangle = firstEdge + GetNbEdges();
    if (vertices) insert(1, firstEdge);
    if (triangles) insert(firstTriangle, GetNbFeatures() + 1);
    if (edges) insert(firstEdge, firstTriangle);
    spatialHashContent_ = SpatialHashContent::Features;
    if (TracesSpatialHash()) PrintOut("%d HashTable collisions\n", hash.GetMaxCellCount());
}

void VEQDynMesh::GetSpatialHashNeighbors(const VEQTYV3Vector& p, VEQTYVArray<int>& items) const {
    // Before the first build there is no table, and items stays as the caller passed it.
    if (spatialHash_) spatialHash_->Query(p, items);
}
