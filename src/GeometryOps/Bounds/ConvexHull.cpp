#include "GeometryOps/Bounds/ConvexHull.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "Numerics/ExactOrientation.h"

// Quickhull (Barber, Dobkin and Huhdanpaa, 1996) with exact side-of-plane tests. Only faces that a new point lies
// strictly above give way to it, so coplanar triangles stay valid and no triangle without area can arise. At the end
// they are joined to facets, which shows the vertices that are not extreme, and cut into triangles again.

namespace {

/// Cuts off every second corner, round after round, so that there is no fan of slivers.
void CutIntoTriangles(std::vector<int>& polygon, std::vector<std::array<int, 3>>& triangles) {
    while (polygon.size() > 3) {
        std::size_t nbKept = 0;
        for (std::size_t i = 0; i < polygon.size(); i += 2) {
            if (i + 1 < polygon.size())
                triangles.push_back({polygon[i], polygon[i + 1], polygon[(i + 2) % polygon.size()]});
            polygon[nbKept++] = polygon[i];
        }
        polygon.resize(nbKept);
    }
    if (polygon.size() == 3) triangles.push_back({polygon[0], polygon[1], polygon[2]});
}

class QuickHull {
public:
    explicit QuickHull(std::span<const VEQTYV3Vector> points)
        : order_(SortAlongCurve(points)), next_(points.size()), coneFace_(points.size()) {
        Normalize(points);
    }

    std::vector<std::array<int, 3>> Run() {
        // Room for as many faces as there can be; it takes no memory until they are made.
        faces_.reserve(std::min<std::size_t>(2 * points_.size(), 1 << 22));
        if (!BuildSimplex()) return {};
        // Round by round at first, so that the hull grows evenly and no vertex gets too many faces; then region by
        // region, which stays in the cache.
        std::vector<int> round;
        while (!pending_.empty() && pending_.size() < 16384) {
            round.clear();
            round.swap(pending_);
            for (const int face : round)
                AddPointAbove(face);
        }
        while (!pending_.empty()) {
            const int face = pending_.back();
            pending_.pop_back();
            AddPointAbove(face);
        }
        return BuildFacets();
    }

private:
    /// Edge i runs from vertex i to vertex i + 1. Edges are numbered 3·face + i.
    struct Face {
        int vertex[3];
        int twin[3];           // the same edge in the neighbouring face
        VEQTYV3Vector corner;  // vertex 0
        VEQTYV3Vector normal;  // outward, twice the area long, rounded
        double uncertainty;    // heights above this have the right sign
        double largestHeight;
        int firstOutside;  // chain of the points that wait above this face, the highest one first; −1: none
        int visit;         // number of the last point that was compared with the face, doubled, plus 1 when it saw it
    };

    static std::vector<int> SortAlongCurve(std::span<const VEQTYV3Vector> points);
    void Normalize(std::span<const VEQTYV3Vector> points);
    bool BuildSimplex();
    void AddPointAbove(int start);
    void FindVisibleRegion(int start, const VEQTYV3Vector& eye);
    int AddFace(int a, int b, int c);
    bool AddToOutside(int face, int point);
    std::vector<std::array<int, 3>> BuildFacets();

    static double GetHeight(const Face& face, const VEQTYV3Vector& p) { return Dot(p - face.corner, face.normal); }
    int GetSide(const Face& face, double height, const VEQTYV3Vector& p) const {
        if (height > face.uncertainty) return 1;
        if (height < -face.uncertainty) return -1;
        return ExactOrientation(face.corner, points_[face.vertex[1]], points_[face.vertex[2]], p);
    }
    bool IsVisible(const Face& face, const VEQTYV3Vector& eye) const {
        return GetSide(face, GetHeight(face, eye), eye) > 0;
    }
    void Link(int edge, int twin) {
        faces_[edge / 3].twin[edge % 3] = twin;
        faces_[twin / 3].twin[twin % 3] = edge;
    }
    int GetStart(int edge) const { return faces_[edge / 3].vertex[edge % 3]; }

    std::vector<int> order_;             // of the points, as the caller numbers them
    std::vector<VEQTYV3Vector> points_;  // in this order, scaled into [−1, 1]
    std::vector<Face> faces_;
    std::vector<int> freeFaces_;
    std::vector<int> pending_;   // faces with points above them, and former ones
    std::vector<int> next_;      // in the chain of outside points
    std::vector<int> coneFace_;  // new face on the horizon edge that starts at a vertex
    std::vector<int> visible_, horizon_, newFaces_;
    int visit_ = 0;
};

/// Order in which neighbours in space lie near each other in memory (Morton).
std::vector<int> QuickHull::SortAlongCurve(std::span<const VEQTYV3Vector> points) {
    VEQTYV3Vector lower, upper;
    if (!points.empty()) lower = upper = points[0];
    for (const VEQTYV3Vector& p : points) {
        lower = {std::min(lower.x, p.x), std::min(lower.y, p.y), std::min(lower.z, p.z)};
        upper = {std::max(upper.x, p.x), std::max(upper.y, p.y), std::max(upper.z, p.z)};
    }
    const VEQTYV3Vector extent = upper - lower;
    const double size = std::max({extent.x, extent.y, extent.z});
    // Every third bit of the upper half of a key belongs to one axis; the lower half is the index.
    const auto spread = [size](double x) {
        auto bits = static_cast<std::uint64_t>(size > 0.0 ? 1023.0 * (x / size) : 0.0);
        bits = (bits | bits << 16) & 0x030000FF;
        bits = (bits | bits << 8) & 0x0300F00F;
        bits = (bits | bits << 4) & 0x030C30C3;
        return (bits | bits << 2) & 0x09249249;
    };
    std::vector<std::uint64_t> keys(points.size());
    for (std::size_t i = 0; i < points.size(); ++i) {
        const VEQTYV3Vector p = points[i] - lower;
        keys[i] = (spread(p.x) | spread(p.y) << 1 | spread(p.z) << 2) << 32 | i;
    }
    std::sort(keys.begin(), keys.end());
    std::vector<int> order(points.size());
    std::transform(keys.begin(), keys.end(), order.begin(), [](std::uint64_t key) { return static_cast<int>(key); });
    return order;
}

/// Scales by a power of two, which rounds nothing, so that the exact tests neither overflow nor underflow.
void QuickHull::Normalize(std::span<const VEQTYV3Vector> points) {
    double largest = 0.0;
    for (const VEQTYV3Vector& p : points)
        largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
    const double factor = largest > 0.0 ? std::ldexp(1.0, std::min(-std::ilogb(largest) - 1, 1000)) : 1.0;
    const auto scale = [factor](double x) {
        const double scaled = x * factor;
        return std::abs(scaled) < 1e-90 ? 0.0 : scaled;
    };
    points_.reserve(points.size());
    for (const int i : order_)
        points_.push_back({scale(points[i].x), scale(points[i].y), scale(points[i].z)});
}

/// Tetrahedron of points far apart, with all others above the faces that they see. False when all lie in a plane.
bool QuickHull::BuildSimplex() {
    const int n = points_.size();
    if (n < 4) return false;
    const auto farthest = [&](auto measure) {
        int best = 0;
        double largest = -1.0;
        for (int i = 0; i < n; ++i) {
            if (const double value = measure(points_[i]); value > largest) largest = value, best = i;
        }
        return best;
    };
    const int a = farthest([&](const VEQTYV3Vector& p) { return (p - points_[0]).SquareNorm(); });
    const VEQTYV3Vector& origin = points_[a];
    int b = farthest([&](const VEQTYV3Vector& p) { return (p - origin).SquareNorm(); });
    const VEQTYV3Vector ab = points_[b] - origin;
    int c = farthest([&](const VEQTYV3Vector& p) { return Cross(ab, p - origin).SquareNorm(); });
    const VEQTYV3Vector normal = Cross(ab, points_[c] - origin);
    const int d = farthest([&](const VEQTYV3Vector& p) { return std::abs(Dot(normal, p - origin)); });
    const int side = ExactOrientation(origin, points_[b], points_[c], points_[d]);
    if (side == 0) return false;
    if (side > 0) std::swap(b, c);

    const int corners[4][3] = {{a, b, c}, {a, d, b}, {b, d, c}, {c, d, a}};
    for (const auto& [i, j, k] : corners)
        AddFace(i, j, k);
    Link(0, 5), Link(1, 8), Link(2, 11), Link(4, 6), Link(7, 9), Link(10, 3);
    for (int i = 0; i < n; ++i) {
        for (int face = 0; face < 4 && !AddToOutside(face, i); ++face) {
        }
    }
    return true;
}

int QuickHull::AddFace(int a, int b, int c) {
    int index = faces_.size();
    if (freeFaces_.empty()) {
        faces_.emplace_back();
    } else {
        index = freeFaces_.back();
        freeFaces_.pop_back();
    }
    Face& face = faces_[index];
    face.vertex[0] = a, face.vertex[1] = b, face.vertex[2] = c;
    face.corner = points_[a];
    const VEQTYV3Vector u = points_[b] - face.corner, v = points_[c] - face.corner;
    face.normal = Cross(u, v);
    // Shewchuk's bound for the determinant, with differences of coordinates up to 2.
    constexpr double epsilon = std::numeric_limits<double>::epsilon() / 2;
    const double products = std::abs(u.y * v.z) + std::abs(u.z * v.y) + std::abs(u.z * v.x) + std::abs(u.x * v.z) +
                            std::abs(u.x * v.y) + std::abs(u.y * v.x);
    face.uncertainty = (7.0 + 56.0 * epsilon) * epsilon * 2.0 * products;
    face.largestHeight = 0.0;
    face.firstOutside = -1;
    face.visit = 0;
    return index;
}

/// False when the point does not lie above the face.
bool QuickHull::AddToOutside(int index, int point) {
    Face& face = faces_[index];
    const double height = GetHeight(face, points_[point]);
    if (GetSide(face, height, points_[point]) <= 0) return false;
    if (face.firstOutside < 0) {
        next_[point] = -1;
        face.firstOutside = point;
        face.largestHeight = height;
        pending_.push_back(index);
    } else if (height > face.largestHeight) {
        next_[point] = face.firstOutside;
        face.firstOutside = point;
        face.largestHeight = height;
    } else {
        next_[point] = next_[face.firstOutside];
        next_[face.firstOutside] = point;
    }
    return true;
}

/// Replaces the faces that the highest point above a face sees by a cone from their border to the point.
void QuickHull::AddPointAbove(int start) {
    const int eye = faces_[start].firstOutside;
    if (eye < 0) return;
    FindVisibleRegion(start, points_[eye]);

    newFaces_.clear();
    for (const int edge : horizon_) {
        const int outer = faces_[edge / 3].twin[edge % 3];
        const int from = GetStart(edge), to = GetStart(outer);
        const int face = AddFace(from, to, eye);
        Link(3 * face, outer);
        coneFace_[from] = face;
        newFaces_.push_back(face);
    }
    for (const int face : newFaces_)
        Link(3 * face + 1, 3 * coneFace_[faces_[face].vertex[1]] + 2);

    for (const int old : visible_) {
        for (int point = faces_[old].firstOutside; point >= 0;) {
            const int following = next_[point];
            if (point != eye) {
                for (const int face : newFaces_) {
                    if (AddToOutside(face, point)) break;
                }
            }
            point = following;
        }
        faces_[old].firstOutside = -1;
    }
    freeFaces_.insert(freeFaces_.end(), visible_.begin(), visible_.end());
}

/// Fills the list of faces that the eye sees and that of their edges on the horizon.
void QuickHull::FindVisibleRegion(int start, const VEQTYV3Vector& eye) {
    visit_ += 2;
    faces_[start].visit = visit_ + 1;
    visible_.assign(1, start);
    horizon_.clear();
    for (std::size_t i = 0; i < visible_.size(); ++i) {
        const int face = visible_[i];
        for (int k = 0; k < 3; ++k) {
            const int neighbour = faces_[face].twin[k] / 3;
            Face& other = faces_[neighbour];
            if (other.visit < visit_) {
                const bool isVisible = IsVisible(other, eye);
                other.visit = visit_ + isVisible;
                if (isVisible) visible_.push_back(neighbour);
            }
            if (other.visit == visit_) horizon_.push_back(3 * face + k);
        }
    }
}

/// Joins coplanar faces, drops the vertices that lie inside a facet or an edge, and cuts the facets into triangles.
std::vector<std::array<int, 3>> QuickHull::BuildFacets() {
    const int nbEdges = 3 * static_cast<int>(faces_.size());
    std::vector<bool> isRidge(nbEdges);
    std::vector<int>& nbRidges = next_;  // that meet at a vertex; three or more make it a corner
    std::fill(nbRidges.begin(), nbRidges.end(), 0);
    std::vector<bool> isDone(faces_.size());
    for (const int face : freeFaces_)
        isDone[face] = true;
    for (int edge = 0; edge < nbEdges; ++edge) {
        if (isDone[edge / 3]) continue;
        const int twin = faces_[edge / 3].twin[edge % 3];
        if (edge > twin) continue;
        const VEQTYV3Vector& opposite = points_[faces_[twin / 3].vertex[(twin + 2) % 3]];
        const Face& face = faces_[edge / 3];
        if (GetSide(face, GetHeight(face, opposite), opposite) == 0) continue;
        isRidge[edge] = isRidge[twin] = true;
        ++nbRidges[GetStart(edge)];
        ++nbRidges[GetStart(twin)];
    }

    std::vector<std::array<int, 3>> triangles;
    triangles.reserve(faces_.size() - freeFaces_.size());
    std::vector<int>& facet = visible_;
    std::vector<int>& following = coneFace_;  // next vertex on the border of the facet
    std::vector<int> polygon;
    for (int first = 0; first < std::ssize(faces_); ++first) {
        if (isDone[first]) continue;
        isDone[first] = true;
        if (isRidge[3 * first] && isRidge[3 * first + 1] && isRidge[3 * first + 2]) {  // a facet of its own
            const int(&v)[3] = faces_[first].vertex;
            triangles.push_back({order_[v[0]], order_[v[1]], order_[v[2]]});
            continue;
        }
        facet.assign(1, first);
        int start = -1;
        for (std::size_t i = 0; i < facet.size(); ++i) {
            for (int edge = 3 * facet[i]; edge < 3 * facet[i] + 3; ++edge) {
                const int twin = faces_[facet[i]].twin[edge % 3];
                if (isRidge[edge]) {
                    start = GetStart(edge);
                    following[start] = GetStart(twin);
                } else if (!isDone[twin / 3]) {
                    isDone[twin / 3] = true;
                    facet.push_back(twin / 3);
                }
            }
        }
        polygon.clear();
        int vertex = start;
        do {
            if (nbRidges[vertex] >= 3) polygon.push_back(order_[vertex]);
            vertex = following[vertex];
        } while (vertex != start);
        CutIntoTriangles(polygon, triangles);
    }
    return triangles;
}

}  // namespace

std::vector<std::array<int, 3>> ComputeConvexHull(std::span<const VEQTYV3Vector> points) {
    return QuickHull(points).Run();
}
