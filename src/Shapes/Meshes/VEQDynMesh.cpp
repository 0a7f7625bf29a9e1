#include "Shapes/Meshes/VEQDynMesh.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>

#include "Frame/LoadTimeSwitches.h"
#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/MeshFaces.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/MeshSupportFeature.h"
#include "Shapes/Meshes/VEQDynDistanceField.h"
#include "Shapes/Meshes/VEQDynSupportCubeMap.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

namespace {

/// Comparing all vertices is as fast as anything else up to here.
constexpr int nbVerticesToCompare = 45;
/// A support map pays after about so many searches through all vertices.
constexpr int nbSearchesBeforeMap = 256;

/// Keeps a single broken triangle out of a sum.
double OrZero(double x) {
    return std::isfinite(x) ? x : 0.0;
}

bool TracesSpatialHash() {
    static const bool traces = std::getenv("VEQDynDebugSpatialHT") != nullptr;
    return traces;
}

}  // namespace

VEQDynMesh::VEQDynMesh(VEQMemAllocator& allocator, VEQDynIPolyMesh& polyMesh, bool buildAdjacency)
    : VEQDynShape(allocator, eMesh),
      polyMesh_(&polyMesh),
      topology_(allocator),
      reversed_(allocator),
      normals_(allocator),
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
    normals_.clear();
    supportMap_.Reset();
    nbSupportSearches_ = 0;
    boxTree_.Reset();
    faces_.Reset();
    places_.Reset();
    averageEdgeLength_ = -1.0;
}

// Topology

TYVDynHRESULT VEQDynMesh::BuildAdjacencyMaps() {
    ForgetGeometry();
    if (spatialHashContent_ == SpatialHashContent::Features) spatialHashContent_ = SpatialHashContent::Nothing;
    UpdateIndexRange();
    OrientTriangles();
    const bool isBuilt = topology_.Build(*polyMesh_, reversed_);
    if (!isDeforming_) {
        ModelArray<VEQTYV3Vector> normals(static_cast<std::size_t>(lastTriangle_ + 1), GetMemAllocator());
        for (int t = firstTriangle_; t <= lastTriangle_; ++t)
            GetTriangleNormal(t, normals[static_cast<std::size_t>(t)]);
        normals_ = std::move(normals);
    }
    ComputeDiameter(true);
    if (!borderLabels_.empty()) {
        borderLabels_.clear();
        ComputeBorderLoops();
    }
    return isBuilt ? TYVDynSuccess : TYVDynFailure;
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

    ModelArray<bool> reversed(static_cast<std::size_t>(lastTriangle_ + 1), GetMemAllocator());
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
        reversed[static_cast<std::size_t>(t.index)] = !(Dot(normal, sum) > 0.0);
    }
    reversed_ = std::move(reversed);
}

bool VEQDynMesh::IsReversed(int t) const {
    return t >= 0 && static_cast<std::size_t>(t) < reversed_.size() && reversed_[static_cast<std::size_t>(t)];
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

void VEQDynMesh::GetEdgeVertices(int e, int pair[2]) const {
    const VEQDynMeshTopology::Edge& edge = topology_.GetEdges()[static_cast<std::size_t>(e)];
    pair[0] = edge.a;
    pair[1] = edge.b;
}

TYVDynHRESULT VEQDynMesh::GetTriangleNeighborsOfBar(int a, int b, int& t1, int& t2) const {
    t1 = t2 = -1;
    const int e = topology_.FindEdge(a, b);
    if (e < 0) return TYVDynFailure;
    const VEQDynMeshTopology::Edge& edge = topology_.GetEdges()[static_cast<std::size_t>(e)];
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
    const int e = topology_.FindEdge(a, b);
    return e >= 0 ? GetNbVertexIds() + e + 1 : 0;
}

int VEQDynMesh::GetTriangleFeatureId(int t) const {
    return polyMesh_->IsLiveTriangle(t) ? GetNbVertexIds() + GetNbEdges() + t - firstTriangle_ + 1 : 0;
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

// Positions and sizes

/// Calls the function with each vertex of the surface and its position; leaves out those that are not finite.
template <class Function>
void VEQDynMesh::ForEachVertex(Function function) const {
    const bool hasSurface = HasAdjacency() && lastTriangle_ >= 0;
    for (int i = firstVertex_; i <= lastVertex_; ++i) {
        if (!polyMesh_->IsUsedVertex(i) || (hasSurface && topology_.GetTriangles(i).empty())) continue;
        const VEQTYV3Vector p = polyMesh_->GetPosition(i);
        if (std::isfinite(p.SquareNorm())) function(i, p);
    }
}

TYVDynHRESULT VEQDynMesh::GetVertexPosition(int i, VEQTYV3Vector& p) const {
    if (!polyMesh_->IsUsedVertex(i)) return TYVDynFailure;
    p = polyMesh_->GetPosition(i);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::SetVertexPosition(int i, const VEQTYV3Vector& p) {
    if (!polyMesh_->IsUsedVertex(i)) return TYVDynFailure;
    polyMesh_->SetPosition(i, p);
    ForgetGeometry();
    box_ = VEQDynAABB();
    diameter_ = std::max(diameter_, 2.0 * (p - boxCentre_).Norm());
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetTriangleCentroid(int t, VEQTYV3Vector& centroid) const {
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return TYVDynFailure;
    centroid = (p[0] + p[1] + p[2]) / 3.0;
    return TYVDynSuccess;
}

VEQTYV3Vector VEQDynMesh::GetAnyPoint() const {
    return lastVertex_ >= 0 ? polyMesh_->GetPosition(firstVertex_) : VEQTYV3Vector();
}

void VEQDynMesh::ComputeAABB(VEQDynAABB& box, bool force) {
    if (force || isDeforming_ || box_.IsEmpty()) {
        box_ = VEQDynAABB();
        ForEachVertex([&](int, const VEQTYV3Vector& p) { box_.Add(p); });
    }
    box = box_;
}

void VEQDynMesh::ComputeDiameter(bool force) {
    VEQDynAABB box;
    ComputeAABB(box, force);
    if (box.IsEmpty()) return;
    diameter_ = (box.max - box.min).Norm();
    boxCentre_ = (box.min + box.max) * 0.5;
}

VEQDynInterval VEQDynMesh::GetExtent(const VEQTYV3Vector& axis, double) const {
    VEQDynInterval extent;
    if (const VEQDynSupportCubeMap* map = GetSupportMap()) {
        for (const VEQTYV3Vector& direction : {axis, -axis}) {
            const int i = map->FindSupport(direction);
            if (i < 0) return {};
            const double reach = Dot(polyMesh_->GetPosition(i), axis);
            extent.Add({reach, reach});
        }
    } else {
        ForEachVertex([&](int, const VEQTYV3Vector& p) {
            const double reach = Dot(p, axis);
            if (reach < extent.lower) extent.lower = reach;
            if (reach > extent.upper) extent.upper = reach;
        });
    }
    return extent;
}

double VEQDynMesh::CalcVolume() const {
    const VEQTYV3Vector& centre = boxCentre_;  // close to the surface, so that the terms don't cancel
    double volume = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector p[3];
        if (GetTriangleCorners(t, p) != TYVDynSuccess) continue;
        const double signedVolume = OrZero(Dot(Cross(p[0] - centre, p[1] - centre), p[2] - centre) / 6.0);
        volume += IsReversed(t) ? -signedVolume : signedVolume;
    }
    return volume;
}

double VEQDynMesh::ComputeArea() const {
    double area = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector normal;
        if (GetTriangleNormal(t, normal, false) == TYVDynSuccess) area += OrZero(0.5 * normal.Norm());
    }
    return area;
}

double VEQDynMesh::ComputeBorderLength() const {
    double length = 0.0;
    for (const VEQDynMeshTopology::Edge& edge : topology_.GetEdges()) {
        if (edge.t2 < 0) length += (polyMesh_->GetPosition(edge.a) - polyMesh_->GetPosition(edge.b)).Norm();
    }
    return length;
}

/// 0 for a triangle that is not there or not finite.
double VEQDynMesh::GetPerimeter(int t) const {
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return 0.0;
    return OrZero((p[1] - p[0]).Norm() + (p[2] - p[1]).Norm() + (p[0] - p[2]).Norm());
}

double VEQDynMesh::ComputeAverageEdgeLength() {
    if (!(averageEdgeLength_ <= 0.0)) return averageEdgeLength_;
    double sum = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t)
        sum += GetPerimeter(t);
    averageEdgeLength_ = sum / (3.0 * GetNbTriangles());
    if (TracesSpatialHash()) std::printf("Edge average = %f.\n", averageEdgeLength_);
    return averageEdgeLength_;
}

bool VEQDynMesh::CheckFlatness(double tolerance) const {
    constexpr double rounding = 1e-12;
    tolerance = std::max(tolerance, 0.0);
    VEQTYV3Vector reference;
    int nbReversed = 0, nbBent = 0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector normal;
        if (GetTriangleNormal(t, normal) != TYVDynSuccess || !(normal.SquareNorm() > 0.5)) continue;  // degenerate
        if (reference.SquareNorm() == 0.0) reference = normal;
        const double cosine = Dot(reference, normal);
        if (cosine < 0.0) ++nbReversed;
        if (cosine < 1.0 - tolerance - rounding) ++nbBent;
    }
    const bool isFlat = nbReversed + nbBent == 0;
    if (!isFlat && Switches.debug) {
        std::printf("TYVDynMesh Flatness test failed : %d reversed, %d not flat (with tolerance %f).\n", nbReversed,
                    nbBent, tolerance);
    }
    return isFlat;
}

// Normals

TYVDynHRESULT VEQDynMesh::GetTriangleNormal(int t, VEQTYV3Vector& normal, bool normalized) const {
    if (normalized && t >= 0 && static_cast<std::size_t>(t) < normals_.size() && polyMesh_->IsLiveTriangle(t)) {
        normal = normals_[static_cast<std::size_t>(t)];
        return TYVDynSuccess;
    }
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return TYVDynFailure;
    normal = Cross(p[1] - p[0], p[2] - p[0]);
    if (normalized && !std::isfinite(normal.Normalize())) normal = {};
    return TYVDynSuccess;
}

/// Sum of weight(triangle) · unit normal over the triangles of a vertex, made a unit vector.
template <class Weight>
TYVDynHRESULT VEQDynMesh::SumNormals(int i, Weight weight, VEQTYV3Vector& normal) const {
    const std::span<const int> triangles = topology_.GetTriangles(i);
    if (triangles.empty()) return TYVDynFailure;
    VEQTYV3Vector sum;
    for (const int t : triangles) {
        VEQTYV3Vector unit;
        if (GetTriangleNormal(t, unit) != TYVDynSuccess) return TYVDynFailure;
        if (unit.SquareNorm() > 0.5) sum += weight(t) * unit;  // skips degenerate triangles
    }
    sum.Normalize();
    normal = sum;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetInternalVertexNormal(int i, VEQTYV3Vector& normal) const {
    return SumNormals(
        i, [](int) { return 1.0; }, normal);
}

TYVDynHRESULT VEQDynMesh::GetVertexNormal(int i, VEQTYV3Vector& normal) const {
    const auto angleAtVertex = [&](int t) {
        int v[3];
        VEQTYV3Vector p[3];
        GetOrientedTriangle(t, v);
        GetTriangleCorners(t, p);
        const int k = v[0] == i ? 0 : v[1] == i ? 1 : 2;
        return (p[(k + 1) % 3] - p[k]).AngleTo(p[(k + 2) % 3] - p[k]);
    };
    return SumNormals(i, angleAtVertex, normal);
}

TYVDynHRESULT VEQDynMesh::GetEdgeNormal(int a, int b, VEQTYV3Vector& normal) const {
    int triangles[2];
    if (GetTriangleNeighborsOfBar(a, b, triangles[0], triangles[1]) != TYVDynSuccess) return TYVDynFailure;
    normal = VEQTYV3Vector();
    for (const int t : triangles) {
        VEQTYV3Vector unit;
        if (t < 0) continue;
        if (GetTriangleNormal(t, unit) != TYVDynSuccess) return TYVDynFailure;
        normal += unit;
    }
    normal.Normalize();
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetEdgeCosine(int a, int b, double& cosine) const {
    cosine = 0.0;
    int t1, t2;
    VEQTYV3Vector n1, n2;
    if (GetTriangleNeighborsOfBar(a, b, t1, t2) != TYVDynSuccess || t2 < 0 ||
        GetTriangleNormal(t1, n1) != TYVDynSuccess || GetTriangleNormal(t2, n2) != TYVDynSuccess)
        return TYVDynFailure;
    cosine = Dot(n1, n2);
    return TYVDynSuccess;
}

// Support mapping

/// The map, once it is prepared or enough searches went without it; null otherwise.
const VEQDynSupportCubeMap* VEQDynMesh::GetSupportMap() const {
    if (const VEQDynSupportCubeMap* map = supportMap_.Find()) return map;
    if (isDeforming_ || GetNbVertices() <= nbVerticesToCompare) return nullptr;
    return ++nbSupportSearches_ > nbSearchesBeforeMap ? &PrepareSupportMap() : nullptr;
}

const VEQDynSupportCubeMap& VEQDynMesh::PrepareSupportMap() const {
    return supportMap_.Get([&] {
        std::vector<int> vertices;
        vertices.reserve(static_cast<std::size_t>(GetNbVertices()));
        ForEachVertex([&](int i, const VEQTYV3Vector&) { vertices.push_back(i); });
        return std::make_unique<const VEQDynSupportCubeMap>(*polyMesh_, vertices);
    });
}

TYVDynHRESULT VEQDynMesh::OptimizeSupportMapping() const {
    constexpr int fewestVertices = 8;
    if (!isConvex_) return TYVDynFailure;
    if (!isDeforming_ && GetNbVertices() >= fewestVertices) PrepareSupportMap();
    return TYVDynSuccess;
}

double VEQDynMesh::GetAverageEfficiency() const {
    const VEQDynSupportCubeMap* map = supportMap_.Find();
    return map ? map->GetAverageEfficiency() : 0.0;
}

TYVDynHRESULT VEQDynMesh::GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const {
    int best = -1;
    if (const VEQDynSupportCubeMap* map = GetSupportMap()) best = map->FindSupport(direction);
    if (best < 0) {
        double farthest = -std::numeric_limits<double>::infinity();
        ForEachVertex([&](int i, const VEQTYV3Vector& p) {
            const double reach = Dot(p, direction);
            if (reach > farthest) {
                farthest = reach;
                best = i;
            }
        });
    }
    if (best < 0) return TYVDynFailure;
    record.featureId = GetVertexFeatureId(best);
    record.point = polyMesh_->GetPosition(best);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetFeaturePoint(VEQDynSupportMappingData& record) const {
    int v[3];
    const int nbVertices = GetVerticesById(record.featureId, v);
    if (nbVertices > 1) return TYVDynFailure;
    return GetVertexPosition(nbVertices == 1 ? v[0] : firstVertex_, record.point);
}

TYVDynHRESULT VEQDynMesh::GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const {
    int v[3];
    switch (GetVerticesById(record.featureId, v)) {
        case 1:
            return GetInternalVertexNormal(v[0], normal);
        case 2:
            return GetEdgeNormal(v[0], v[1], normal);
        case 3:
            return GetTriangleNormal(firstTriangle_ + record.featureId - 1 - GetNbVertexIds() - GetNbEdges(), normal);
        default:
            return TYVDynFailure;
    }
}

const MeshPlaces& VEQDynMesh::GetPlaces() const {
    return places_.Get([&] { return std::make_unique<const MeshPlaces>(*this); });
}

void VEQDynMesh::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    VEQDynShape::GetSupportFace(direction, face);
    if (face.corners.empty() || isDeforming_) return;
    const MeshFaces& faces = faces_.Get([&] { return std::make_unique<const MeshFaces>(*this); });
    faces.FindFace(face.id + firstVertex_ - 1, direction, face);
}

VEQDynSupportFeature VEQDynMesh::FindSupportFeature(const VEQTYV3Vector& point,
                                                    const VEQDynSupportMappingData* const (&records)[3],
                                                    double tolerance) const {
    std::vector<int> vertices;
    for (const VEQDynSupportMappingData* record : records) {
        int v[3];
        if (!record) continue;
        if (GetVerticesById(record->featureId, v) != 1) return {};
        if (std::find(vertices.begin(), vertices.end(), v[0]) == vertices.end()) vertices.push_back(v[0]);
    }
    return FindMeshSupportFeature(*this, point, vertices, tolerance);
}

// Distances

/// Distance within which faces meet although they have vertices of their own.
double VEQDynMesh::GetWeldTolerance() const {
    return 1e-9 * diameter_ + 1e-14 * boxCentre_.Norm();
}

template <class Visit>
void VEQDynMesh::VisitCorners(int first, int last, Visit visit) const {
    for (int t = first; t <= last; ++t) {
        VEQTYV3Vector corners[3];
        if (GetTriangleCorners(t, corners) == TYVDynSuccess) visit(corners);
    }
}

const VEQDynBoxTree* VEQDynMesh::GetBoxTree() const {
    if (isDeforming_) return nullptr;
    return &boxTree_.Get([&] {
        std::vector<int> triangles;
        triangles.reserve(static_cast<std::size_t>(GetNbTriangles()));
        for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next())
            triangles.push_back(t.index);
        return std::make_unique<const VEQDynBoxTree>(*this, triangles);
    });
}

void VEQDynMesh::SetBoxTree(VEQDynBoxTree tree) {
    boxTree_.Reset(std::make_unique<const VEQDynBoxTree>(std::move(tree)));
}

double VEQDynMesh::ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest) const {
    const VEQDynBoxTree* tree = GetBoxTree();
    return ComputeSignedDistance(p, GetWeldTolerance(), closest, [&](const VEQTYV3Vector& place, auto visit) {
        if (tree)
            tree->VisitNear(place, [&](const VEQDynBoxTree::Triangle& triangle) { return visit(triangle.corners); });
        else
            VisitCorners(firstTriangle_, lastTriangle_, visit);
    });
}

double VEQDynMesh::ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest,
                                       std::span<const int> triangles) const {
    return ComputeSignedDistance(p, GetWeldTolerance(), closest, [&](const VEQTYV3Vector&, auto visit) {
        for (const int t : triangles)
            VisitCorners(t, t, visit);
    });
}

std::optional<VEQDynClearance> VEQDynMesh::GetClearance(const VEQTYV3Vector& point, bool) const {
    if (!distanceField_) return std::nullopt;
    return VEQDynClearance{distanceField_->GetDistance(point), distanceField_->GetGradient(point)};
}

TYVDynHRESULT VEQDynMesh::ComputeDistanceField(double cellSize) {
    auto field = std::make_unique<VEQDynDistanceField>(GetMemAllocator());
    if (field->Compute(*this, cellSize) != TYVDynSuccess) return TYVDynFailure;
    distanceField_ = std::move(field);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::LoadDistanceField(const char* path) {
    auto field = std::make_unique<VEQDynDistanceField>(GetMemAllocator());
    if (field->Load(path) != TYVDynSuccess) return TYVDynFailure;
    distanceField_ = std::move(field);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::SaveDistanceField(const char* path) const {
    return distanceField_ ? distanceField_->Save(path) : TYVDynFailure;
}

// Spatial hash

VEQDynSpatialHashTable& VEQDynMesh::PrepareSpatialHash(SpatialHashContent content, int nbBuckets, double cellSize) {
    if (content != spatialHashContent_) {
        spatialHash_.emplace(nbBuckets, GetMemAllocator());
        spatialHashContent_ = content;
        hashedFeatures_ = {};
        if (cellSize > 0.0) spatialHash_->SetInverseCellSize(1.0 / cellSize);
    }
    return *spatialHash_;
}

void VEQDynMesh::BuildTriangleSpatialHash(double margin, int count, const int* triangles) {
    std::vector<int> taken(triangles, triangles + (triangles ? std::max(count, 0) : 0));
    if (!triangles) {
        for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next())
            taken.push_back(t.index);
    }
    double sum = 0.0;
    for (const int t : taken)
        sum += GetPerimeter(t);
    const double averageEdgeLength = sum / (3.0 * static_cast<double>(taken.size()));

    spatialHashContent_ = SpatialHashContent::Nothing;
    VEQDynSpatialHashTable& hash =
        PrepareSpatialHash(SpatialHashContent::Triangles, GetNbVertices(), 2.0 * averageEdgeLength);
    for (const int t : taken) {
        VEQTYV3Vector p[3];
        if (GetTriangleCorners(t, p) == TYVDynSuccess) hash.Insert(t, p, margin, 0);
    }
    if (TracesSpatialHash()) {
        std::printf("Edge average = %f.\n", averageEdgeLength);
        std::printf("%d HashTable collisions\n", hash.GetMaxCellCount());
    }
}

void VEQDynMesh::BuildVertexSpatialHash(double margin, int stamp, int count, const int* vertices) {
    const int nbTaken = vertices ? count : GetNbVertices();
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
    if (TracesSpatialHash()) std::printf("%d HashTable collisions\n", hash.GetMaxCellCount());
}

void VEQDynMesh::UpdateSpatialHash(bool vertices, bool triangles, bool edges, double margin, int nbBuckets, int stamp) {
    VEQDynSpatialHashTable& hash =
        PrepareSpatialHash(SpatialHashContent::Features, nbBuckets, ComputeAverageEdgeLength());
    const std::array<bool, 3> choice{vertices, triangles, edges};
    if (choice != hashedFeatures_) {
        hash.RemoveAll();
        hashedFeatures_ = choice;
        std::printf("Size : %d\n",
                    (vertices ? GetNbVertices() : 0) + (triangles ? GetNbTriangles() : 0) + (edges ? GetNbEdges() : 0));
    }
    const auto insert = [&](int firstId, int end) {
        for (int id = firstId; id < end; ++id) {
            int v[3];
            VEQTYV3Vector p[3];
            const int n = GetVerticesById(id, v);
            if (std::all_of(v, v + n, [&](int i) { return polyMesh_->IsUsedVertex(i); })) {
                std::transform(v, v + n, p, [&](int i) { return polyMesh_->GetPosition(i); });
                hash.Insert(id, std::span(p, static_cast<std::size_t>(n)), margin, stamp);
            }
        }
    };
    const int firstEdge = GetNbVertexIds() + 1, firstTriangle = firstEdge + GetNbEdges();
    if (vertices) insert(1, firstEdge);
    if (triangles) insert(firstTriangle, GetNbFeatures() + 1);
    if (edges) insert(firstEdge, firstTriangle);
    if (TracesSpatialHash()) std::printf("%d HashTable collisions\n", hash.GetMaxCellCount());
}

void VEQDynMesh::GetSpatialHashNeighbors(const VEQTYV3Vector& p, VEQTYVArray<int>& items) const {
    if (spatialHash_) spatialHash_->Query(p, items);
}

// Arrays for the host

void VEQDynMesh::GetVertexArray(double* out) const {
    std::copy_n(polyMesh_->GetPositions(), 3 * static_cast<std::ptrdiff_t>(GetNbVertices()), out);
}

void VEQDynMesh::GetUsedVertexPositions(double* out) const {
    for (VEQDynPolySurfaceVertexCursor v(*polyMesh_); !v.IsEnd(); v.Next())
        out = std::copy_n(polyMesh_->GetPositions() + 3 * static_cast<std::ptrdiff_t>(v.index), 3, out);
}

bool VEQDynMesh::GetVertexNormals(double* out) const {
    const auto& normals = polyMesh_->GetNormals();
    for (VEQDynPolySurfaceVertexCursor v(*polyMesh_); !v.IsEnd(); v.Next()) {
        if (v.index >= normals.Size() / 3) return false;
        out = std::copy_n(normals.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(v.index), 3, out);
    }
    return true;
}

void VEQDynMesh::GetOrientedTriangles(int* out) const {
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next(), out += 3)
        GetOrientedTriangle(t.index, out);
}

void VEQDynMesh::GetCompactTriangles(int* out) const {
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next()) {
        for (int k = 0; k < 3; ++k)
            *out++ = GetVertexFeatureId(polyMesh_->GetTriangles()[3 * static_cast<std::ptrdiff_t>(t.index) + k]);
    }
}

// Border

void VEQDynMesh::ComputeBorderLoops() {
    if (!borderLabels_.empty()) return;
    enum : int { Inside = 0, Waiting = -1 };
    ModelArray<int> labels(static_cast<std::size_t>(polyMesh_->GetNbVertexSlots()), Inside, GetMemAllocator());
    std::vector<int> border;  // in the order in which the edges name the vertices
    for (const VEQDynMeshTopology::Edge& edge : topology_.GetEdges()) {
        for (const int i : {edge.a, edge.b}) {
            if (edge.t2 >= 0 || labels[static_cast<std::size_t>(i)] == Waiting) continue;
            labels[static_cast<std::size_t>(i)] = Waiting;
            border.push_back(i);
        }
    }

    const auto isBorderEdge = [&](int a, int b) {
        return topology_.GetEdges()[static_cast<std::size_t>(topology_.FindEdge(a, b))].t2 < 0;
    };
    int longest = 0;
    double greatestLength = -1.0;
    nbBorderLoops_ = 0;
    for (const int start : border) {
        if (labels[static_cast<std::size_t>(start)] != Waiting) continue;
        const int loop = ++nbBorderLoops_;
        labels[static_cast<std::size_t>(start)] = loop;
        double length = 0.0;
        int nbSteps = 1;
        for (int current = start, next = -1; next != start; current = next) {
            next = start;  // where the loop is closed, or left open when no vertex follows
            for (const int i : topology_.GetNeighbours(current)) {
                const bool closes = i == start && nbSteps > 2;
                if ((closes || labels[static_cast<std::size_t>(i)] == Waiting) && isBorderEdge(current, i)) {
                    next = i;
                    length += (polyMesh_->GetPosition(current) - polyMesh_->GetPosition(i)).Norm();
                    break;
                }
            }
            labels[static_cast<std::size_t>(next)] = loop;
            ++nbSteps;
        }
        if (length > greatestLength) {
            greatestLength = length;
            longest = loop;
        }
    }

    for (int& label : labels) {
        if (label > 0 && label <= longest) label = label == longest ? 1 : label + 1;
    }
    borderLabels_ = std::move(labels);
}

int VEQDynMesh::GetBorderLoopOfVertex(int i) const {
    return i >= 0 && static_cast<std::size_t>(i) < borderLabels_.size() ? borderLabels_[static_cast<std::size_t>(i)]
                                                                        : -1;
}

void VEQDynMesh::ComputeTextureCoordinates(bool swap, bool flipV) {
    const int nbVertices = GetNbVertices();
    if (nbVertices < 3) return;
    std::vector<double> positions(3 * static_cast<std::size_t>(nbVertices));
    GetUsedVertexPositions(positions.data());
    const auto getPosition = [&](int i) {
        const double* p = positions.data() + 3 * static_cast<std::ptrdiff_t>(i);
        return VEQTYV3Vector(p[0], p[1], p[2]);
    };

    VEQTYV3x3Matrix toPlane;
    VEQTYV3Vector normal = Cross(getPosition(1) - getPosition(0), getPosition(2) - getPosition(0));
    constexpr double nearlyUpright = 0.999;
    if (normal.Normalize() > 0.0 && std::abs(normal.z) < nearlyUpright) toPlane.SetRotation(normal, {0, 0, 1});

    VEQDynAABB box;
    textureCoordinates_.resize(2 * static_cast<std::size_t>(nbVertices));
    for (int i = 0; i < nbVertices; ++i) {
        const VEQTYV3Vector p = toPlane * getPosition(i);
        box.Add({p.x, p.y, 0.0});
        textureCoordinates_[2 * static_cast<std::size_t>(i)] = p.x;
        textureCoordinates_[2 * static_cast<std::size_t>(i) + 1] = p.y;
    }
    const VEQTYV3Vector centre = (box.min + box.max) * 0.5;
    const double size = std::max(box.max.x - box.min.x, box.max.y - box.min.y);
    const double scale = size > 0.0 ? 1.0 / size : 0.0;
    for (std::size_t i = 0; i < textureCoordinates_.size(); i += 2) {
        double& u = textureCoordinates_[i];
        double& v = textureCoordinates_[i + 1];
        u = (u - centre.x) * scale + 0.5;
        v = (v - centre.y) * scale + 0.5;
        if (swap) std::swap(u, v);
        if (flipV) v = 1.0 - v;
    }
}

void VEQDynMesh::GetTextureCoordinates(double* out) const {
    const std::size_t size = 2 * static_cast<std::size_t>(GetNbVertices());
    const std::size_t nbComputed = std::min(size, textureCoordinates_.size());
    std::fill_n(std::copy_n(textureCoordinates_.begin(), nbComputed, out), size - nbComputed, 0.0);
}
