#include "Shapes/Meshes/MeshFaces.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Triangles belong to one face while they leave its plane by less than this part of the mesh's size: more than the
/// rounding of coordinates in single precision.
constexpr double flatRatio = 1e-6;
constexpr double flatCosine = 0.999, flatSine = 0.045;

struct PlanePoint {
    double x, y;
    int vertex;
};

/// Corners of the convex hull, counter-clockwise (Andrew's monotone chain). Puts the points in order.
void FindHull(std::vector<PlanePoint>& points, double tolerance, std::vector<PlanePoint>& hull) {
    hull.clear();
    std::sort(points.begin(), points.end(),
              [](const PlanePoint& p, const PlanePoint& q) { return p.x != q.x ? p.x < q.x : p.y < q.y; });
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
}

/// Feature of the edge from a corner to the next one, or of its first piece where vertices stand on it: each edge of a
/// face has a number of its own, by which contacts are known again in the next step.
int FindEdge(const VEQDynMesh& mesh, int corner, int next) {
    if (const int id = mesh.GetEdgeFeatureId(corner, next)) return id;
    const VEQTYV3Vector start = mesh.GetPolyMesh().GetPosition(corner),
                        edge = mesh.GetPolyMesh().GetPosition(next) - start;
    int first = next;
    double most = 0.0;
    for (const int v : mesh.GetVertexNeighborsOfVertex(corner)) {
        const VEQTYV3Vector way = mesh.GetPolyMesh().GetPosition(v) - start;
        const double share = Dot(way, edge) / way.Norm();
        if (share > most) most = share, first = v;
    }
    return mesh.GetEdgeFeatureId(corner, first);
}

}  // namespace

/// Work space: round meshes have a face for each triangle.
struct MeshFaces::Outline {
    std::vector<int> vertices;
    std::vector<PlanePoint> points, hull;
    std::vector<std::pair<int, int>> corners;  // place and face, of all
};

MeshFaces::MeshFaces(const VEQDynMesh& mesh)
    : faces_(mesh.GetMemAllocator()),
      corners_(mesh.GetMemAllocator()),
      places_(mesh.GetPlaces()),
      firstFaces_(mesh.GetMemAllocator()),
      facesOfPlaces_(mesh.GetMemAllocator()) {
    const double tolerance = flatRatio * mesh.GetDiameter();
    const std::size_t nbSlots = mesh.GetLastTriangle() + 1;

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

    // Where corners stand nearly in a row, rounding alone turns the normal. Such a triangle is a part of every face in
    // whose plane it lies, so that each of them knows the vertices on its edges.
    std::vector<bool> isNarrow(nbSlots);
    for (const int t : triangles) {
        VEQTYV3Vector p[3];
        mesh.GetTriangleCorners(t, p);
        const double longest = std::max({(p[1] - p[0]).Norm(), (p[2] - p[1]).Norm(), (p[0] - p[2]).Norm()});
        isNarrow[t] = flatSine * areas[t] <= tolerance * longest;
    }

    // They also look outwards on a mesh that has been made inside out.
    VEQTYV3Vector centre;
    for (const int t : triangles) {
        VEQTYV3Vector p[3];
        mesh.GetTriangleCorners(t, p);
        centre += 1.0 / (3.0 * static_cast<double>(triangles.size())) * (p[0] + p[1] + p[2]);
    }

    faces_.reserve(triangles.size());
    corners_.reserve(3 * triangles.size());
    std::vector<int> lastFace(nbSlots, -1);
    std::vector<int> region;
    Outline outline;
    for (const int seed : triangles) {
        if (lastFace[seed] >= 0) continue;
        VEQTYV3Vector seedNormal, seedCorners[3];
        mesh.GetTriangleNormal(seed, seedNormal);
        mesh.GetTriangleCorners(seed, seedCorners);
        const auto isInPlane = [&](int t) {
            VEQTYV3Vector normal, corners[3];
            if (mesh.GetTriangleNormal(t, normal) != TYVDynSuccess) return false;
            if (!isNarrow[t] && normal.SquareNorm() > 0.5 && Dot(normal, seedNormal) < flatCosine) return false;
            mesh.GetTriangleCorners(t, corners);
            return std::all_of(corners, corners + 3, [&](const VEQTYV3Vector& p) {
                return std::abs(Dot(p - seedCorners[0], seedNormal)) <= tolerance;
            });
        };
        region.assign(1, seed);
        outline.vertices.clear();
        lastFace[seed] = seed;
        for (std::size_t i = 0; i < region.size(); ++i) {
            int v[3];
            mesh.GetOrientedTriangle(region[i], v);
            outline.vertices.insert(outline.vertices.end(), v, v + 3);
            for (int k = 0; k < 3; ++k) {
                places_.VisitTriangles(places_.GetPlace(v[k]), places_.GetPlace(v[(k + 1) % 3]), [&](int t) {
                    const bool isTaken = isNarrow[t] ? lastFace[t] == seed : lastFace[t] >= 0;
                    if (isTaken || !isInPlane(t)) return;
                    lastFace[t] = seed;
                    region.push_back(t);
                });
            }
        }
        const bool isInsideOut = Dot(centre - seedCorners[0], seedNormal) > tolerance;
        AddFace(mesh, seed, isInsideOut ? -seedNormal : seedNormal, outline);
    }
    if (corners_.size() < corners_.capacity() / 2) {
        faces_.shrink_to_fit();
        corners_.shrink_to_fit();
    }
    ListFacesOfPlaces(mesh.GetLastVertex() + 1, outline);
}

/// The corners come face by face.
void MeshFaces::ListFacesOfPlaces(int nbPlaces, const Outline& outline) {
    const auto visit = [&](auto add) {
        std::vector<int> latest(nbPlaces, -1);  // several vertices of a face may be at one place
        for (const auto& [place, face] : outline.corners) {
            if (std::exchange(latest[place], face) != face) add(place, face);
        }
    };
    firstFaces_.assign(nbPlaces + 1, 0);
    visit([&](int place, int) { ++firstFaces_[place + 1]; });
    std::partial_sum(firstFaces_.begin(), firstFaces_.end(), firstFaces_.begin());
    std::vector<int> next(firstFaces_.begin(), firstFaces_.end());
    facesOfPlaces_.resize(firstFaces_.back());
    visit([&](int place, int face) { facesOfPlaces_[next[place]++] = face; });
}

void MeshFaces::AddFace(const VEQDynMesh& mesh, int triangle, const VEQTYV3Vector& normal, Outline& outline) {
    auto& [vertices, points, hull, corners] = outline;
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    const VEQTYV3Vector ex = AnyPerpendicular(normal), ey = Cross(normal, ex);
    points.clear();
    for (const int v : vertices) {
        const VEQTYV3Vector p = mesh.GetPolyMesh().GetPosition(v);
        points.push_back({Dot(p, ex), Dot(p, ey), v});
    }
    FindHull(points, flatRatio * mesh.GetDiameter(), hull);
    if (hull.size() < 3) return;

    for (const int v : vertices)
        corners.emplace_back(places_.GetPlace(v), faces_.size());
    faces_.push_back({normal, mesh.GetTriangleFeatureId(triangle), corners_.size(), hull.size()});
    for (std::size_t i = 0; i < hull.size(); ++i) {
        const int v = hull[i].vertex, next = hull[(i + 1) % hull.size()].vertex;
        corners_.push_back({mesh.GetPolyMesh().GetPosition(v), v, mesh.GetVertexFeatureId(v), FindEdge(mesh, v, next)});
    }
}

void MeshFaces::FindFace(int vertex, const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const Face* best = nullptr;
    const int place = places_.GetPlace(vertex);
    for (int i = firstFaces_[place]; i < firstFaces_[place + 1]; ++i) {
        const Face& candidate = faces_[facesOfPlaces_[i]];
        if (!best || Dot(candidate.normal, direction) > Dot(best->normal, direction)) best = &candidate;
    }
    if (!best) return;
    const auto first = corners_.begin() + static_cast<std::ptrdiff_t>(best->firstCorner);
    face.corners.assign(first, first + static_cast<std::ptrdiff_t>(best->nbCorners));
    face.normal = best->normal;
    face.id = best->id;
}
