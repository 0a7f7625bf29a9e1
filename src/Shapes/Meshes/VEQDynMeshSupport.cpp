/*
 * Finds the vertex of a mesh that lies farthest along a direction and widens it to the triangle,
 * face or feature around it. A search goes through the cube map once there is one and otherwise
 * compares all vertices. Results carry feature ids, which number the vertices from 1 and the
 * triangles after all vertices and edges; the methods that take an id count back by the same
 * scheme. The map, the places, the crests, the wheel and the faces are made on demand inside const
 * methods.
 */
#include "Shapes/Meshes/VEQDynMesh.h"

#include <algorithm>
#include <limits>

#include "Shapes/Meshes/MeshCrests.h"
#include "Shapes/Meshes/MeshFaces.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/MeshSupportFeature.h"
#include "Shapes/Meshes/MeshWheel.h"
#include "Shapes/Meshes/VEQDynSupportCubeMap.h"

namespace {

/// Comparing all vertices is as fast as anything else up to here.
constexpr int nbVerticesToCompare = 45;
/// A support map pays after about so many searches through all vertices.
constexpr int nbSearchesBeforeMap = 256;

}  // namespace

/// The map, once it is prepared or enough searches went without it; null otherwise.
const VEQDynSupportCubeMap* VEQDynMesh::GetSupportMap() const {
    // An existing map comes first, whatever the size: a mesh of 20 vertices uses one that was
    // prepared for it, though it would get none by searching often.
    if (const VEQDynSupportCubeMap* map = supportMap_.Find()) return map;
    if (isDeforming_ || GetNbVertices() <= nbVerticesToCompare) return nullptr;
    // The first 256 searches that get here return null and the 257th builds the map. From then on
    // the line above answers and the count stands still.
    return ++nbSupportSearches_ > nbSearchesBeforeMap ? &PrepareSupportMap() : nullptr;
}

const VEQDynSupportCubeMap& VEQDynMesh::PrepareSupportMap() const {
    return supportMap_.Get([&] {
        std::vector<int> vertices;
        vertices.reserve(GetNbVertices());
        // The map gets the vertex numbers of the poly mesh itself, so what it finds can go
        // straight to GetPosition.
        ForEachVertex([&](int i, const VEQTYV3Vector&) { vertices.push_back(i); });
        return std::make_unique<const VEQDynSupportCubeMap>(*polyMesh_, vertices);
    });
}

TYVDynHRESULT VEQDynMesh::OptimizeSupportMapping() const {
    constexpr int fewestVertices = 8;
    if (!isConvex_) return TYVDynFailure;
    // A convex mesh that is deforming or has fewer than eight vertices gets no map, yet the call
    // succeeds: searches then compare all vertices.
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
    // The map also gives −1 for a zero direction. The loop then takes the first vertex, since a
    // reach of 0 beats minus infinity and later equal ones do not. With a NaN in the direction no
    // comparison holds, and the search fails with the record untouched.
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
    record.featureId = best - firstVertex_ + 1;
    record.point = polyMesh_->GetPosition(best);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetFeaturePoint(VEQDynSupportMappingData& record) const {
    int v[3];
    const int nbVertices = GetVerticesById(record.featureId, v);
    // An edge or a triangle has no single point. An id that yields no vertex falls back to the
    // first vertex of the mesh.
    if (nbVertices > 1) return TYVDynFailure;
    return GetVertexPosition(nbVertices == 1 ? v[0] : firstVertex_, record.point);
}

TYVDynHRESULT VEQDynMesh::GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const {
    int v[3];
    // The number of vertices behind an id tells its kind: one for a vertex, two for an edge, three
    // for a triangle.
    switch (GetVerticesById(record.featureId, v)) {
        case 1:
            return GetInternalVertexNormal(v[0], normal);
        case 2:
            return GetEdgeNormal(v[0], v[1], normal);
        case 3:
            // With 8 vertex ids and 18 edges, id 27 is the first triangle: 27 − 1 − 8 − 18 = 0.
            return GetTriangleNormal(firstTriangle_ + record.featureId - 1 - GetNbVertexIds() - GetNbEdges(), normal);
        default:
            return TYVDynFailure;
    }
}

const MeshPlaces& VEQDynMesh::GetPlaces() const {
    return places_.Get([&] { return std::make_unique<const MeshPlaces>(*this); });
}

const MeshCrests& VEQDynMesh::GetCrests() const {
    return crests_.Get([&] { return std::make_unique<const MeshCrests>(*this); });
}

const MeshWheel& VEQDynMesh::GetWheel() const {
    return wheel_.Get([&] { return std::make_unique<const MeshWheel>(*this); });
}

/// Of the triangles around a vertex the one that looks most along a direction: nothing lies on all of an open surface,
/// and to put its faces together takes long where it is large. Leaves `face` alone when there is none.
static void FindTriangleAround(const VEQDynMesh& mesh, int vertex, const VEQTYV3Vector& direction,
                               VEQDynSupportFace& face) {
    int best = -1;
    VEQTYV3Vector outward;
    for (const int triangle : mesh.GetPlaces().GetTriangles(mesh.GetPlaces().GetPlace(vertex))) {
        VEQTYV3Vector normal;
        // A triangle without area has no direction to compare; the negated test drops a NaN as
        // well.
        if (mesh.GetTriangleNormal(triangle, normal) != TYVDynSuccess || !(normal.SquareNorm() > 0.0)) continue;
        // The first usable triangle is taken uncompared, because `outward` holds nothing before
        // it.
        if (best >= 0 && !(Dot(normal, direction) > Dot(outward, direction))) continue;
        best = triangle;
        outward = normal;
    }
    int v[3];
    if (best < 0 || mesh.GetOrientedTriangle(best, v) != TYVDynSuccess) return;
    face.normal = outward;
    face.id = mesh.GetTriangleFeatureId(best);
    face.corners.clear();
    for (int k = 0; k < 3; ++k) {
        face.corners.push_back({mesh.GetPolyMesh().GetPosition(v[k]), v[k], mesh.GetVertexFeatureId(v[k]),
                                mesh.GetEdgeFeatureId(v[k], v[(k + 1) % 3])});
    }
}

void VEQDynMesh::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    VEQDynShape::GetSupportFace(direction, face);
    if (face.corners.empty() || isDeforming_) return;
    // Undoes the numbering of GetSupportPoint: id 1 is `firstVertex_`. The vertex is passed by
    // value, so it survives when the call overwrites `face.id`.
    if (!isConvex_) return FindTriangleAround(*this, face.id + firstVertex_ - 1, direction, face);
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
        // Records may share a vertex, which then counts once: vertices 5, 5 and 9 are handed on as
        // 5 and 9.
        if (std::find(vertices.begin(), vertices.end(), v[0]) == vertices.end()) vertices.push_back(v[0]);
    }
    return FindMeshSupportFeature(*this, point, vertices, tolerance);
}
