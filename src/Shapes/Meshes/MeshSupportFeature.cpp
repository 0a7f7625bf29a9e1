#include "Shapes/Meshes/MeshSupportFeature.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

VEQDynSupportFeature MakeVertex(const VEQDynMesh& mesh, int i) {
    VEQDynSupportFeature feature{mesh.GetVertexFeatureId(i), {i, -1, -1}, {}};
    return mesh.GetInternalVertexNormal(i, feature.normal) == TYVDynSuccess ? feature : VEQDynSupportFeature();
}

VEQDynSupportFeature MakeEdge(const VEQDynMesh& mesh, int a, int b) {
    VEQDynSupportFeature feature{mesh.GetEdgeFeatureId(a, b), {a, b, -1}, {}};
    return mesh.GetEdgeNormal(a, b, feature.normal) == TYVDynSuccess ? feature : VEQDynSupportFeature();
}

VEQDynSupportFeature MakeTriangle(const VEQDynMesh& mesh, int t) {
    VEQDynSupportFeature feature;
    if (mesh.GetOrientedTriangle(t, feature.vertices) != TYVDynSuccess) return {};
    feature.id = mesh.GetTriangleFeatureId(t);
    mesh.GetTriangleNormal(t, feature.normal);
    return feature;
}

VEQTYV3Vector GetPosition(const VEQDynMesh& mesh, int i) {
    return mesh.GetPolyMesh().GetPosition(i);
}

/// Triangle at one of the vertices whose plane holds the others best; −1 when it misses one of two by more than the
/// tolerance.
int FindBaseTriangle(const VEQDynMesh& mesh, std::span<const int> vertices, double tolerance) {
    int best = -1;
    double smallestMiss = vertices.size() > 2 ? std::numeric_limits<double>::infinity() : tolerance;
    for (const int a : vertices) {
        for (const int t : mesh.GetTriangleNeighborsOfVertex(a)) {
            VEQTYV3Vector normal;
            if (mesh.GetTriangleNormal(t, normal) != TYVDynSuccess || !(normal.SquareNorm() > 0.5)) continue;
            double miss = 0.0;
            for (const int b : vertices)
                miss = std::max(miss, std::abs(Dot(GetPosition(mesh, a) - GetPosition(mesh, b), normal)));
            if (miss < smallestMiss || (best < 0 && miss == smallestMiss)) {
                best = t;
                smallestMiss = miss;
            }
        }
    }
    return best;
}

/// Walks from a triangle towards the point through the triangles of the same flat face.
VEQDynSupportFeature FindFeatureInFace(const VEQDynMesh& mesh, int t, const VEQTYV3Vector& point, double tolerance) {
    constexpr double flatCosine = 0.999;
    const double edgeTolerance = std::sqrt(0.1) * tolerance;
    VEQTYV3Vector normal;
    mesh.GetTriangleNormal(t, normal);

    std::vector<int> visited;
    while (true) {
        visited.push_back(t);
        int v[3];
        if (mesh.GetOrientedTriangle(t, v) != TYVDynSuccess) return {};

        // How far the point lies inside each edge, seen along the normal of the face.
        struct Side {
            double depth;
            int a, b;
        };
        Side sides[3];
        for (int k = 0; k < 3; ++k) {
            const VEQTYV3Vector start = GetPosition(mesh, v[k]);
            const VEQTYV3Vector arm = point - start;
            if ((arm - Dot(arm, normal) * normal).Norm() < tolerance) return MakeVertex(mesh, v[k]);
            VEQTYV3Vector inward = Cross(normal, GetPosition(mesh, v[(k + 1) % 3]) - start);
            inward.Normalize();
            sides[k] = {Dot(inward, arm), v[k], v[(k + 1) % 3]};
        }
        std::sort(sides, sides + 3, [](const Side& s, const Side& other) { return s.depth < other.depth; });
        if (sides[0].depth >= edgeTolerance) return MakeTriangle(mesh, t);
        if (sides[0].depth > -edgeTolerance) return MakeEdge(mesh, sides[0].a, sides[0].b);

        int next = -1;
        for (const Side& side : sides) {
            int across[2];
            if (next >= 0 || side.depth > -edgeTolerance) break;
            mesh.GetTriangleNeighborsOfBar(side.a, side.b, across[0], across[1]);
            for (const int other : across) {
                VEQTYV3Vector n;
                if (other < 0 || std::find(visited.begin(), visited.end(), other) != visited.end()) continue;
                if (mesh.GetTriangleNormal(other, n) != TYVDynSuccess) continue;
                if (Dot(n, normal) > flatCosine || n.SquareNorm() < 0.5) next = other;  // degenerate ones are no wall
            }
        }
        if (next < 0) return MakeEdge(mesh, sides[0].a, sides[0].b);  // beyond the border of the face
        t = next;
    }
}

}  // namespace

VEQDynSupportFeature FindMeshSupportFeature(const VEQDynMesh& mesh, const VEQTYV3Vector& point,
                                            std::span<const int> vertices, double tolerance) {
    if (vertices.empty()) return {};
    if (vertices.size() == 1) return MakeVertex(mesh, vertices[0]);
    if (vertices.size() == 2 && mesh.GetEdgeIdx(vertices[0], vertices[1]) >= 0)
        return MakeEdge(mesh, vertices[0], vertices[1]);
    if (vertices.size() == 3) {
        if (const int t = mesh.GetTriangleIndex(vertices.data()); t >= 0) return MakeTriangle(mesh, t);
    }
    for (const int i : vertices) {
        if ((point - GetPosition(mesh, i)).Norm() < tolerance) return MakeVertex(mesh, i);
    }
    const int t = FindBaseTriangle(mesh, vertices, tolerance);
    return t >= 0 ? FindFeatureInFace(mesh, t, point, tolerance) : VEQDynSupportFeature();
}
