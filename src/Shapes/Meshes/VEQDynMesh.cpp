#include "Shapes/Meshes/VEQDynMesh.h"

#include <algorithm>

#include "Shapes/Meshes/MeshCrests.h"
#include "Shapes/Meshes/MeshFaces.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/MeshShells.h"
#include "Shapes/Meshes/MeshWheel.h"
#include "Shapes/Meshes/VEQDynDistanceField.h"
#include "Shapes/Meshes/VEQDynSupportCubeMap.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

VEQDynMesh::VEQDynMesh(VEQMemAllocator& allocator, VEQDynIPolyMesh& polyMesh, bool buildAdjacency)
    : VEQDynShape(allocator, eMesh),
      polyMesh_(&polyMesh),
      isOnSurface_(allocator),
      reversed_(allocator),
      borderLabels_(allocator),
      textureCoordinates_(allocator) {
    if (buildAdjacency && BuildAdjacencyMaps() == TYVDynSuccess) return;
    UpdateIndexRange();
    ComputeDiameter(true);
}

VEQDynMesh::~VEQDynMesh() = default;

void VEQDynMesh::SetLinkedObjects(VEQDynImplClass* first, VEQDynImplClass* second) {
    firstLinkedObject_ = VEQDynPublicRef<VEQDynImplClass>(first);
    secondLinkedObject_ = VEQDynPublicRef<VEQDynImplClass>(second);
}

void VEQDynMesh::SetDeforming(bool isDeforming) {
    isDeforming_ = isDeforming;
    ForgetGeometry();
}

void VEQDynMesh::ForgetGeometry() {
    supportMap_.Reset();
    nbSupportSearches_ = 0;
    boxTree_.Reset();
    nbSearchesOfForm_ = 0;
    faces_.Reset();
    places_.Reset();
    shells_.Reset();
    wheel_.Reset();
    crests_.Reset();
    averageEdgeLength_ = -1.0;
}
// Topology

TYVDynHRESULT VEQDynMesh::BuildAdjacencyMaps() {
    ForgetGeometry();
    if (spatialHashContent_ == SpatialHashContent::Features) spatialHashContent_ = SpatialHashContent::Nothing;
    UpdateIndexRange();
    OrientTriangles();
    topology_.Reset();
    nbEdges_.Reset();
    hasAdjacency_ = FindSurface();
    ComputeDiameter(true);
    if (!borderLabels_.empty()) {
        borderLabels_.clear();
        ComputeBorderLoops();
    }
    return hasAdjacency_ ? TYVDynSuccess : TYVDynFailure;
}

std::unique_ptr<const VEQDynMeshTopology> VEQDynMesh::MakeTopology() const {
    auto topology = std::make_unique<VEQDynMeshTopology>(GetMemAllocator());
    if (hasAdjacency_) topology->Build(*polyMesh_, reversed_);
    return topology;
}

/// Whoever only wants the number, as rays do for the ids of triangles, leaves no topology behind.
int VEQDynMesh::GetNbEdges() const {
    return nbEdges_.Get([&] {
        const VEQDynMeshTopology* known = topology_.Find();
        const auto counted = known ? nullptr : MakeTopology();
        return std::make_unique<const int>((known ? known : counted.get())->GetEdges().size());
    });
}

/// Marks the vertices that triangles use; false when one of them is not there.
bool VEQDynMesh::FindSurface() {
    isOnSurface_.assign(polyMesh_->GetNbVertexSlots(), false);
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next()) {
        for (int k = 0; k < 3; ++k) {
            const int i = polyMesh_->GetTriangles()[3 * static_cast<std::ptrdiff_t>(t.index) + k];
            if (!polyMesh_->IsUsedVertex(i)) return false;
            isOnSurface_[i] = true;
        }
    }
    return true;
}

void VEQDynMesh::UpdateIndexRange() {
    const VEQDynIPolyMesh& mesh = *polyMesh_;
    const VEQDynPolySurfaceVertexCursor firstVertex(mesh);
    const VEQDynPolyMeshTriangleCursor firstTriangle(mesh);
    firstVertex_ = firstVertex.IsEnd() ? 0 : firstVertex.index;
    firstTriangle_ = firstTriangle.IsEnd() ? 0 : firstTriangle.index;
    lastVertex_ = mesh.GetNbVertexSlots() - 1;
    while (lastVertex_ >= 0 && !mesh.IsUsedVertex(lastVertex_))
        --lastVertex_;
    lastTriangle_ = mesh.GetNbTriangleSlots() - 1;
    while (lastTriangle_ >= 0 && !mesh.IsLiveTriangle(lastTriangle_))
        --lastTriangle_;
}

/// Turns the triangles that the vertex normals of the poly mesh call reversed. When a single normal is missing, all
/// triangles stay as they are stored.
void VEQDynMesh::OrientTriangles() {
    reversed_.clear();
    const auto& vertexNormals = polyMesh_->GetNormals();
    if (vertexNormals.IsEmpty()) return;

    ModelArray<bool> reversed(lastTriangle_ + 1, GetMemAllocator());
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next()) {
        VEQTYV3Vector sum, normal;
        for (int k = 0; k < 3; ++k) {
            const int i = polyMesh_->GetTriangles()[3 * static_cast<std::ptrdiff_t>(t.index) + k];
            if (i < 0 || i >= vertexNormals.Size() / 3) return;
            const double* n = vertexNormals.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(i);
            const VEQTYV3Vector vertexNormal(n[0], n[1], n[2]);
            if (!(vertexNormal.SquareNorm() > 0.0)) return;
            sum += vertexNormal;
        }
        GetTriangleNormal(t.index, normal);
        reversed[t.index] = !(Dot(normal, sum) > 0.0);
    }
    reversed_ = std::move(reversed);
}

bool VEQDynMesh::IsReversed(int t) const {
    return t >= 0 && t < std::ssize(reversed_) && reversed_[t];
}

TYVDynHRESULT VEQDynMesh::GetOrientedTriangle(int t, int v[3]) const {
    if (polyMesh_->GetTriangle(t, v) != TYVDynSuccess) return TYVDynFailure;
    if (IsReversed(t)) std::swap(v[1], v[2]);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetTriangleCorners(int t, VEQTYV3Vector (&p)[3]) const {
    int v[3];
    if (GetOrientedTriangle(t, v) != TYVDynSuccess) return TYVDynFailure;
    for (int k = 0; k < 3; ++k) {
        if (v[k] < 0 || v[k] >= polyMesh_->GetNbVertexSlots()) return TYVDynFailure;
        p[k] = polyMesh_->GetPosition(v[k]);
    }
    return TYVDynSuccess;
}

std::vector<int> VEQDynMesh::GetVertexNeighborsOfVertex(int i) const {
    std::vector<int> neighbours;
    for (const int t : GetTriangleNeighborsOfVertex(i)) {
        int v[3];
        if (GetOrientedTriangle(t, v) != TYVDynSuccess) continue;
        for (int k = 0; k < 3; ++k) {
            for (const int j : {v[(k + 1) % 3], v[(k + 2) % 3]}) {
                if (v[k] == i && j != i && std::ranges::find(neighbours, j) == neighbours.end())
                    neighbours.push_back(j);
            }
        }
    }
    return neighbours;
}

void VEQDynMesh::GetEdgeVertices(int e, int pair[2]) const {
    const VEQDynMeshTopology::Edge& edge = GetTopology().GetEdges()[e];
    pair[0] = edge.a;
    pair[1] = edge.b;
}

TYVDynHRESULT VEQDynMesh::GetTriangleNeighborsOfBar(int a, int b, int& t1, int& t2) const {
    t1 = t2 = -1;
    const int e = GetTopology().FindEdge(a, b);
    if (e < 0) return TYVDynFailure;
    const VEQDynMeshTopology::Edge& edge = GetTopology().GetEdges()[e];
    t1 = edge.t1;
    t2 = edge.t2;
    return TYVDynSuccess;
}

// Features

int VEQDynMesh::GetNbFeatures() const {
    return GetNbVertexIds() + GetNbEdges() + lastTriangle_ - firstTriangle_ + 1;
}

int VEQDynMesh::GetVertexFeatureId(int i) const {
    return polyMesh_->IsUsedVertex(i) ? i - firstVertex_ + 1 : 0;
}

int VEQDynMesh::GetEdgeFeatureId(int a, int b) const {
    const int e = GetTopology().FindEdge(a, b);
    return e >= 0 ? GetNbVertexIds() + e + 1 : 0;
}

int VEQDynMesh::GetTriangleFeatureId(int t) const {
    return polyMesh_->IsLiveTriangle(t) ? GetFirstTriangleFeatureId() + t - firstTriangle_ : 0;
}

int VEQDynMesh::GetVerticesById(int id, int v[3]) const {
    v[0] = v[1] = v[2] = -1;
    if (id < 1) return 0;
    int number = id - 1;
    if (number < GetNbVertexIds()) {
        if (!polyMesh_->IsUsedVertex(firstVertex_ + number)) return 0;
        v[0] = firstVertex_ + number;
        return 1;
    }
    number -= GetNbVertexIds();
    if (number < GetNbEdges()) {
        GetEdgeVertices(number, v);
        return 2;
    }
    number -= GetNbEdges();
    if (number > lastTriangle_ - firstTriangle_) return 0;
    return GetOrientedTriangle(firstTriangle_ + number, v) == TYVDynSuccess ? 3 : 0;
}
