#include <TYVDynamics/TYVDynMesh.h>

#include <TYVDynamics/TYVDynRealMatrix.h>

#include <algorithm>
#include <limits>

#include "Facades/HostValues.h"
#include "Facades/MemoryGuard.h"
#include "Facades/Shapes/CopyShape.h"
#include "Frame/PublishObject.h"
#include "GeometryOps/VEQDynTriangulationOp.h"
#include "Numerics/VEQDynRealMatrix.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

TYVDynHRESULT CodeOf(TYVDynHRESULT result) {
    return result == TYVDynSuccess ? TYVDynSuccess : TYVDynShape::outOfRange;
}

/// Null when there is no memory.
VEQDynRef<VEQDynIPolyMesh> MakePolyMesh(VEQMemAllocator& allocator, int nbVertices, int nbTriangles,
                                        const double* vertices, const int* triangles) {
    const VEQIPolyMeshCreator creator{&allocator};
    auto mesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(creator.CreatePolyMesh(nbVertices, nbTriangles));
    if (!mesh) return {};
    for (int i = 0; i < nbVertices; ++i, vertices += 3)
        mesh->AddVertex({vertices[0], vertices[1], vertices[2]});
    for (int t = 0; t < nbTriangles; ++t, triangles += 3)
        mesh->AddTriangle(triangles[0], triangles[1], triangles[2]);
    return mesh;
}

}  // namespace

TYVDynMesh* TYVDynFactory::CreateMesh(int nbVertices, int nbTriangles, const double* vertices, const int* triangles,
                                      int* error) {
    constexpr int most = std::numeric_limits<int>::max() / 3;  // coordinates and corners are counted, too
    const auto isVertex = [&](int i) { return i >= 0 && i < nbVertices; };
    TYVDynCreateError reason = TYVDynCreateError_None;
    if (nbVertices <= 0 || nbTriangles < 0 || nbVertices > most || nbTriangles > most) {
        reason = TYVDynCreateError_BadCount;
    } else if (!vertices || (!triangles && nbTriangles > 0)) {
        reason = TYVDynCreateError_Missing;
    } else if (!std::all_of(triangles, triangles + 3 * nbTriangles, isVertex) ||
               !AreSound(HostArray{vertices, 3 * nbVertices})) {
        reason = TYVDynCreateError_NotBuilt;
    }
    if (Refuse(error, reason)) return nullptr;
    const auto polyMesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(NullWithoutMemory(
        [&] { return MakePolyMesh(allocator_, nbVertices, nbTriangles, vertices, triangles).Detach(); }));
    if (polyMesh) return Create<TYVDynMesh>(allocator_, *polyMesh, /*buildAdjacency*/ true);
    Refuse(error, TYVDynCreateError_Missing);
    return nullptr;
}

TYVDynMesh* CreateTYVDynMeshFromTYVDynShape(TYVDynFactory& factory, TYVDynShape& shape, double tolerance,
                                            double maxEdgeLength) {
    return NullWithoutMemory([&] {
        VEQMemAllocator& allocator = *factory.GetMemAllocator();
        VEQDynTriangulationOp triangulation(allocator, {&allocator}, *shape.GetTYVDynShapeImpl());
        triangulation.SetTolerance(tolerance);
        triangulation.SetMaxEdgeLength(maxEdgeLength);
        triangulation.SetStrict(true);
        return triangulation.Run() == TYVDynSuccess ? CopyMesh(factory, *triangulation.GetResultMesh()) : nullptr;
    });
}

TYVDynMesh::TYVDynMesh(VEQDynMesh& implementation, TYVDynFactory& factory) : TYVDynShape(implementation, factory) {
    if (!implementation.HasAdjacency() && implementation.GetNbVertices() > 0) implementation.BuildAdjacencyMaps();
    implementation.SetConvex(true);
}

int TYVDynMesh::GetNbVertices() const {
    return GetTYVDynMeshImpl().GetNbVertices();
}

int TYVDynMesh::GetNbTriangles() const {
    return GetTYVDynMeshImpl().GetNbTriangles();
}

TYVDynHRESULT TYVDynMesh::GetVertex(int i, double position[3]) const {
    VEQTYV3Vector p;
    const TYVDynHRESULT result = GetTYVDynMeshImpl().GetVertexPosition(i, p);
    if (result == TYVDynSuccess) WriteVector(p, position);
    return CodeOf(result);
}

TYVDynHRESULT TYVDynMesh::GetTriangle(int i, int vertices[3]) const {
    return CodeOf(GetTYVDynMeshImpl().GetOrientedTriangle(i, vertices));
}

TYVDynHRESULT TYVDynMesh::GetVertices(double* positions) const {
    if (!positions) return outOfRange;
    GetTYVDynMeshImpl().GetVertexArray(positions);
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynMesh::GetTriangles(int* triangles) const {
    if (!triangles) return outOfRange;
    GetTYVDynMeshImpl().GetOrientedTriangles(triangles);
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynMesh::GetTriangleNormal(const int vertices[3], double normal[3]) const {
    return GetTriangleNormalByIndex(GetTYVDynMeshImpl().GetTriangleIndex(vertices), normal);
}

TYVDynHRESULT TYVDynMesh::GetTriangleNormalByIndex(int i, double normal[3]) const {
    VEQTYV3Vector n;
    const TYVDynHRESULT result = GetTYVDynMeshImpl().GetTriangleNormal(i, n);
    WriteVector(n, normal);
    return CodeOf(result);
}

TYVDynHRESULT TYVDynMesh::GetEdgeNormal(int a, int b, double normal[3]) const {
    VEQTYV3Vector n;
    const TYVDynHRESULT result = GetTYVDynMeshImpl().GetEdgeNormal(a, b, n);
    WriteVector(n, normal);
    return CodeOf(result);
}

TYVDynHRESULT TYVDynMesh::GetVertexNormal(int i, double normal[3]) const {
    VEQTYV3Vector n;
    const TYVDynHRESULT result = GetTYVDynMeshImpl().GetVertexNormal(i, n);
    WriteVector(n, normal);
    return CodeOf(result);
}

TYVDynHRESULT TYVDynMesh::GetVertexNormals(double* normals) const {
    for (int i = 0; i < GetNbVertices(); ++i, normals += 3)
        GetVertexNormal(i, normals);
    return TYVDynSuccess;
}

VEQDynMesh& TYVDynMesh::GetTYVDynMeshImpl() const {
    return *static_cast<VEQDynMesh*>(GetImplementation());
}

void TYVDynMesh::SetConvex(bool isConvex) {
    GetTYVDynMeshImpl().SetConvex(isConvex);
}

bool TYVDynMesh::IsConvex() const {
    return GetTYVDynMeshImpl().IsConvex();
}

TYVDynHRESULT TYVDynMesh::ComputeDistanceField(double cellSize) {
    return CodeOf(GetTYVDynMeshImpl().ComputeDistanceField(cellSize));
}

TYVDynHRESULT TYVDynMesh::SaveDistanceField(const char* path) const {
    return path ? CodeOf(GetTYVDynMeshImpl().SaveDistanceField(path)) : outOfRange;
}

TYVDynHRESULT TYVDynMesh::LoadDistanceField(const char* path) {
    return path ? CodeOf(GetTYVDynMeshImpl().LoadDistanceField(path)) : outOfRange;
}

void TYVDynMesh::BuildTriangleSpatialHash(double margin, int count, const int* triangles) {
    if (RefuseBadNumbers(*this, margin)) return;
    WithinMemory(*this, [&] { GetTYVDynMeshImpl().BuildTriangleSpatialHash(margin, count, triangles); });
}

void TYVDynMesh::BuildVertexSpatialHash(double margin, int stamp, int count, const int* vertices) {
    if (RefuseBadNumbers(*this, margin)) return;
    WithinMemory(*this, [&] { GetTYVDynMeshImpl().BuildVertexSpatialHash(margin, stamp, count, vertices); });
}

TYVDynHRESULT TYVDynMesh::SetVertexPosition(int i, const double position[3]) {
    VEQDynMesh& mesh = GetTYVDynMeshImpl();
    const VEQTYV3Vector place = ReadVector(position);
    if (RefuseBadNumbers(*this, place)) return TYVDynBadValue;
    VEQTYV3Vector former;
    if (mesh.GetVertexPosition(i, former) == TYVDynSuccess && former == place) return TYVDynSuccess;
    const TYVDynHRESULT result = mesh.SetVertexPosition(i, place);
    if (result == TYVDynSuccess) mesh.NotifyChange();
    return CodeOf(result);
}

void TYVDynMesh::ComputeTextureCoordinates(bool swap, bool flipV) {
    WithinMemory(*this, [&] { GetTYVDynMeshImpl().ComputeTextureCoordinates(swap, flipV); });
}

TYVDynHRESULT TYVDynMesh::GetTextureCoordinates(double* coordinates) const {
    GetTYVDynMeshImpl().GetTextureCoordinates(coordinates);
    return TYVDynSuccess;
}

double TYVDynMesh::ComputeArea() const {
    return GetTYVDynMeshImpl().ComputeArea();
}

double TYVDynMesh::ComputeBorderLength() const {
    return GetTYVDynMeshImpl().ComputeBorderLength();
}

bool TYVDynMesh::IsBorderVertex(int i) const {
    return GetTYVDynMeshImpl().IsBorderVertex(i);
}

bool TYVDynMesh::IsOnFirstBorderLoop(int i) const {
    return GetTYVDynMeshImpl().IsOnFirstBorderLoop(i);
}

bool TYVDynMesh::CheckFlatness(double tolerance) const {
    return GetTYVDynMeshImpl().CheckFlatness(tolerance);
}

void TYVDynMesh::ComputeBorderLoops() {
    WithinMemory(*this, [&] { GetTYVDynMeshImpl().ComputeBorderLoops(); });
}

int TYVDynMesh::GetBorderLoopOfVertex(int i) const {
    return GetTYVDynMeshImpl().GetBorderLoopOfVertex(i);
}

int TYVDynMesh::GetNbBorderLoops() const {
    return GetTYVDynMeshImpl().GetNbBorderLoops();
}

TYVDynRealMatrix* TYVDynMesh::GetFirstLinkedObject() const {
    const VEQDynImplClass* linked = GetTYVDynMeshImpl().GetFirstLinkedObject();
    return linked ? static_cast<TYVDynRealMatrix*>(linked->GetPublicObject()) : nullptr;
}

TYVDynRealMatrix* TYVDynMesh::GetSecondLinkedObject() const {
    const VEQDynImplClass* linked = GetTYVDynMeshImpl().GetSecondLinkedObject();
    return linked ? static_cast<TYVDynRealMatrix*>(linked->GetPublicObject()) : nullptr;
}

void TYVDynMesh::SetLinkedObjects(TYVDynRealMatrix* first, TYVDynRealMatrix* second) {
    GetTYVDynMeshImpl().SetLinkedObjects(first ? first->GetTYVDynRealMatrixImpl() : nullptr,
                                         second ? second->GetTYVDynRealMatrixImpl() : nullptr);
}

void TYVDynMesh::GetAABB(double min[3], double max[3]) const {
    VEQDynAABB box;
    GetTYVDynMeshImpl().ComputeAABB(box, /*force*/ false);
    WriteVector(box.IsEmpty() ? VEQTYV3Vector(1, 1, 1) : box.min, min);
    WriteVector(box.IsEmpty() ? VEQTYV3Vector(-1, -1, -1) : box.max, max);
}
