#include "Shapes/Meshes/MeshFaces.h"

#include <algorithm>
#include <cmath>

#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Triangles belong to one face while they leave its plane by less than this part of the mesh's size: more than the
/// rounding of coordinates in single precision.
constexpr double flatRatio = 1e-6;
constexpr double flatCosine = 0.999;

struct PlanePoint {
    double x, y;
    int vertex;
};

/// Corners of the convex hull, counter-clockwise (Andrew's monotone chain).
std::vector<int> FindHull(std::vector<PlanePoint> points, double tolerance) {
    std::sort(points.begin(), points.end(),
              [](const PlanePoint& p, const PlanePoint& q) { return p.x != q.x ? p.x < q.x : p.y < q.y; });
    std::vector<PlanePoint> hull;
    const auto walk = [&](auto begin, auto end) {
        const std::size_t first = hull.size();
        for (auto p = begin; p != end; ++p) {
            while (hull.size() >= first + 2) {
                const PlanePoint &a = hull[hull.size() - 2], &b = hull.back();
                const double turn = (b.x - a.x) * (p->y - a.y) - (b.y - a.y) * (p->x - a.x);
                if (turn > tolerance * std::hypot(p->x - a.x, p->y - a.y)) break;
                hull.pop_back();
            }
            hull.push_back(*p);
        }
        hull.pop_back();  // begins the other half
    };
    walk(points.begin(), points.end());
    walk(points.rbegin(), points.rend());
    std::vector<int> corners;
    for (const PlanePoint& p : hull)
        corners.push_back(p.vertex);
    return corners;
}

}  // namespace

MeshFaces::MeshFaces(const VEQDynMesh& mesh)
    : faces_(mesh.GetMemAllocator()),
      corners_(mesh.GetMemAllocator()),
      places_(mesh.GetPlaces()),
      facesOfPlace_(mesh.GetMemAllocator()) {
    const double tolerance = flatRatio * mesh.GetDiameter();
    const std::size_t nbSlots = mesh.GetLastTriangle() + 1;
    facesOfPlace_.resize(mesh.GetLastVertex() + 1, ModelArray<int>(mesh.GetMemAllocator()));

    // Large triangles come first: their planes are the most exact.
    std::vector<double> areas(nbSlots);
    std::vector<int> triangles;
    for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
        VEQTYV3Vector normal;
        if (mesh.GetTriangleNormal(t, normal, false) != TYVDynSuccess || !(normal.SquareNorm() > 0.0)) continue;
        areas[t] = normal.Norm();
        triangles.push_back(t);
    }
    std::stable_sort(triangles.begin(), triangles.end(), [&](int s, int t) { return areas[s] > areas[t]; });

    std::vector<bool> isTaken(nbSlots);
    std::vector<int> region, vertices;
    for (const int seed : triangles) {
        if (isTaken[seed]) continue;
        VEQTYV3Vector seedNormal, seedCorners[3];
        mesh.GetTriangleNormal(seed, seedNormal);
        mesh.GetTriangleCorners(seed, seedCorners);
        const auto isInPlane = [&](int t) {
            VEQTYV3Vector normal, corners[3];
            if (mesh.GetTriangleNormal(t, normal) != TYVDynSuccess) return false;
            if (normal.SquareNorm() > 0.5 && Dot(normal, seedNormal) < flatCosine) return false;
            mesh.GetTriangleCorners(t, corners);
            return std::all_of(corners, corners + 3, [&](const VEQTYV3Vector& p) {
                return std::abs(Dot(p - seedCorners[0], seedNormal)) <= tolerance;
            });
        };
        region.assign(1, seed);
        vertices.clear();
        isTaken[seed] = true;
        for (std::size_t i = 0; i < region.size(); ++i) {
            int v[3];
            mesh.GetOrientedTriangle(region[i], v);
            vertices.insert(vertices.end(), v, v + 3);
            for (int k = 0; k < 3; ++k) {
                places_.VisitTriangles(places_.GetPlace(v[k]), places_.GetPlace(v[(k + 1) % 3]), [&](int t) {
                    if (isTaken[t] || !isInPlane(t)) return;
                    isTaken[t] = true;
                    region.push_back(t);
                });
            }
        }
        AddFace(mesh, seed, seedNormal, vertices);
    }
}

void MeshFaces::AddFace(const VEQDynMesh& mesh, int triangle, const VEQTYV3Vector& normal, std::vector<int>& vertices) {
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    const VEQTYV3Vector ex = AnyPerpendicular(normal), ey = Cross(normal, ex);
    std::vector<PlanePoint> points;
    for (const int v : vertices) {
        const VEQTYV3Vector p = mesh.GetPolyMesh().GetPosition(v);
        points.push_back({Dot(p, ex), Dot(p, ey), v});
    }
    const std::vector<int> hull = FindHull(std::move(points), flatRatio * mesh.GetDiameter());
    if (hull.size() < 3) return;

    for (const int v : vertices) {
        ModelArray<int>& faces = facesOfPlace_[places_.GetPlace(v)];
        const int face = faces_.size();
        if (faces.empty() || faces.back() != face) faces.push_back(face);
    }
    faces_.push_back({normal, mesh.GetTriangleFeatureId(triangle), corners_.size(), hull.size()});
    for (std::size_t i = 0; i < hull.size(); ++i) {
        const int v = hull[i], next = hull[(i + 1) % hull.size()];
        corners_.push_back(
            {mesh.GetPolyMesh().GetPosition(v), v, mesh.GetVertexFeatureId(v), mesh.GetEdgeFeatureId(v, next)});
    }
}

void MeshFaces::FindFace(int vertex, const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const Face* best = nullptr;
    for (const int i : facesOfPlace_[places_.GetPlace(vertex)]) {
        const Face& candidate = faces_[i];
        if (!best || Dot(candidate.normal, direction) > Dot(best->normal, direction)) best = &candidate;
    }
    if (!best) return;
    const auto first = corners_.begin() + static_cast<std::ptrdiff_t>(best->firstCorner);
    face.corners.assign(first, first + static_cast<std::ptrdiff_t>(best->nbCorners));
    face.normal = best->normal;
    face.id = best->id;
}
