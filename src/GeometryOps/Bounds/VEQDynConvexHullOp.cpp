#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>

#include "GeometryOps/Bounds/ConvexHull.h"
#include "GeometryOps/MakeTriangleMesh.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Support/PrintOut.h"

namespace {

using Points = std::vector<VEQTYV3Vector>;

struct Extent {
    VEQTYV3Vector centre;
    VEQTYV3Vector half;
    double diagonal;
};

Extent GetExtent(const Points& points) {
    VEQTYV3Vector lower = points[0], upper = points[0];
    for (const VEQTYV3Vector& p : points) {
        lower = {std::min(lower.x, p.x), std::min(lower.y, p.y), std::min(lower.z, p.z)};
        upper = {std::max(upper.x, p.x), std::max(upper.y, p.y), std::max(upper.z, p.z)};
    }
    return {lower + (upper - lower) / 2, (upper - lower) / 2, (upper - lower).Norm()};
}

/// 3 for a solid, 2 for points in a plane, 1 on a line and 0 in one place, all within the tolerance.
int GetDimension(const Points& points, double tolerance, VEQTYV3Vector& normal) {
    const auto farthest = [&](auto getDistance) {
        const VEQTYV3Vector* best = nullptr;
        double largest = tolerance;
        for (const VEQTYV3Vector& p : points) {
            if (const double distance = getDistance(p - points[0]); distance > largest) largest = distance, best = &p;
        }
        return best;
    };
    const VEQTYV3Vector* end = farthest([](const VEQTYV3Vector& arm) { return arm.Norm(); });
    if (!end) return 0;
    VEQTYV3Vector direction = *end - points[0];
    direction.NormalizeRobustly();
    const VEQTYV3Vector* side = farthest([&](const VEQTYV3Vector& arm) { return Cross(direction, arm).Norm(); });
    if (!side) return 1;
    normal = Cross(direction, *side - points[0]);
    normal.NormalizeRobustly();
    return farthest([&](const VEQTYV3Vector& arm) { return std::abs(Dot(normal, arm)); }) ? 3 : 2;
}

/// Thickness for a solid in place of flat points. Far from the origin it must still show in the coordinates.
double ChooseThickness(const Extent& extent, double fraction) {
    const VEQTYV3Vector& c = extent.centre;
    const double farOff = std::max({std::abs(c.x), std::abs(c.y), std::abs(c.z)});
    return std::max({fraction * extent.diagonal, 1e-10 * farOff, std::numeric_limits<double>::epsilon()});
}

/// Directions all around, one of each opposite pair: the axes, then a spiral over the half ball.
Points SampleDirections(int nbBesideAxes) {
    Points directions = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (int i = 0; i < nbBesideAxes; ++i) {
        const double z = (i + 0.5) / nbBesideAxes, r = std::sqrt(1.0 - z * z);
        const double angle = i * std::numbers::pi * (3.0 - std::sqrt(5.0));
        directions.push_back({r * std::cos(angle), r * std::sin(angle), z});
    }
    return directions;
}

/// normal · x ≤ offset
struct HalfSpace {
    VEQTYV3Vector normal;
    double offset;
};

/// Leaves the six planes of the box and of the others those that cut most off its corners: at most `maxPlanes`, and
/// none that cuts less than the given fraction of what the best one does.
void KeepBest(std::vector<HalfSpace>& halfSpaces, int maxPlanes, double fraction) {
    const auto getCut = [&](const HalfSpace& h) {
        double cut = 0.0;
        for (int corner = 0; corner < 8; ++corner) {
            double height = -h.offset;
            for (int axis = 0; axis < 3; ++axis) {
                const HalfSpace& side = halfSpaces[2 * axis + (corner >> axis & 1)];
                height += h.normal[axis] * side.normal[axis] * side.offset;
            }
            cut += std::max(height, 0.0);
        }
        return cut;
    };
    std::vector<std::pair<double, int>> ranking;
    for (int i = 6; i < std::ssize(halfSpaces); ++i)
        ranking.push_back({getCut(halfSpaces[i]), i});
    std::sort(ranking.begin(), ranking.end(), std::greater());

    std::vector<HalfSpace> kept(halfSpaces.begin(), halfSpaces.begin() + 6);
    for (const auto& [cut, i] : ranking) {
        const bool isWorthwhile = cut > 1e-4 && cut >= fraction * ranking[0].first;
        if (!isWorthwhile || std::ssize(kept) >= 6 + maxPlanes) break;
        kept.push_back(halfSpaces[i]);
    }
    halfSpaces = std::move(kept);
}

/// Corners of the solid inside all half-spaces, of which `inside` is an inner point. A plane n · x = d around it stands
/// for the point n / d; the corners are then the planes of these points' hull.
Points IntersectHalfSpaces(const std::vector<HalfSpace>& halfSpaces, const VEQTYV3Vector& inside) {
    Points dual;
    for (const HalfSpace& h : halfSpaces)
        dual.push_back(h.normal / (h.offset - Dot(h.normal, inside)));
    Points corners;
    for (const auto& [i, j, k] : ComputeConvexHull(dual)) {
        const VEQTYV3Vector normal = Cross(dual[j] - dual[i], dual[k] - dual[i]);
        const VEQTYV3Vector corner = inside + normal / Dot(normal, dual[i]);
        const auto isSame = [&](const VEQTYV3Vector& other) { return (corner - other).Norm() < 1e-4; };
        if (std::none_of(corners.begin(), corners.end(), isSame)) corners.push_back(corner);
    }
    return corners;
}

}  // namespace

SolidHull SolidHull::AroundSolid(const Points& points, double accuracy) {
    SolidHull hull{{}, ComputeConvexHull(points), accuracy};
    std::vector<int> vertices(points.size(), -1);
    for (const auto& triangle : hull.triangles) {
        for (const int corner : triangle)
            vertices[corner] = 0;
    }
    for (std::size_t i = 0; i < points.size(); ++i) {
        if (vertices[i] < 0) continue;
        vertices[i] = hull.vertices.size();
        hull.vertices.push_back(points[i]);
    }
    for (auto& triangle : hull.triangles) {
        for (int& corner : triangle)
            corner = vertices[corner];
    }
    return hull;
}

SolidHull SolidHull::Around(Points points) {
    if (points.empty()) return {};
    const Extent extent = GetExtent(points);
    double accuracy = 1e-5 * extent.diagonal;
    VEQTYV3Vector normal;
    const int dimension = GetDimension(points, accuracy, normal);
    if (dimension < 3) {
        accuracy = 1.1 * ChooseThickness(extent, 1e-5);
        if (dimension == 2) {
            VEQTYV3Vector centroid;
            for (const VEQTYV3Vector& p : points)
                centroid += (p - extent.centre) / static_cast<double>(points.size());
            points.push_back(extent.centre + centroid - normal * accuracy);
        } else {
            const VEQTYV3Vector first = points[0];
            for (const VEQTYV3Vector& axis : {VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0), VEQTYV3Vector(0, 0, 1)})
                points.push_back(first + axis * accuracy);
        }
    }
    return AroundSolid(points, accuracy);
}

SolidHull SolidHull::Within(const VEQDynShape& convex, double tolerance) {
    // Each of the directions, evenly spread over a sphere, stands for an area of 4 π / n, across which the surface of a
    // ball with radius r bends by about 2 r / n.
    constexpr double fewest = 100.0, most = 10000.0;
    const double n = std::clamp(std::floor(convex.GetDiameter() / tolerance), fewest, most);
    Points points;
    const auto add = [&](const VEQTYV3Vector& direction) {
        VEQDynSupportMappingData record;
        if (convex.GetSupportPoint(direction, record) == TYVDynSuccess) points.push_back(record.point);
    };
    for (int axis = 0; axis < 3; ++axis) {  // its width along the axes is exact
        add(VEQTYV3x3Matrix().GetColumn(axis));
        add(-VEQTYV3x3Matrix().GetColumn(axis));
    }
    for (double i = 0.5; i < n; ++i) {
        const double z = 1.0 - 2.0 * i / n, r = std::sqrt(1.0 - z * z);
        const double turn = 2.0 * std::numbers::pi * i / std::numbers::phi;
        add({r * std::cos(turn), r * std::sin(turn), z});
    }
    return Around(std::move(points));
}

SolidHull SolidHull::Simplify(double tolerance) const {
    constexpr double slenderness = 1e-6, sameDirection = 1e-6;
    // A corner has faces in three directions. Those of slivers say nothing.
    std::vector<Points> normals(vertices.size());
    bool hasSlivers = false;
    for (const auto& triangle : triangles) {
        const VEQTYV3Vector &a = vertices[triangle[0]], &b = vertices[triangle[1]], &c = vertices[triangle[2]];
        VEQTYV3Vector normal = Cross(b - a, c - a);
        const double longest = std::max({(b - a).SquareNorm(), (c - b).SquareNorm(), (a - c).SquareNorm()});
        if (!(normal.Normalize() > slenderness * longest)) {
            hasSlivers = true;
            continue;
        }
        for (const int v : triangle) {
            const auto isSame = [&](const VEQTYV3Vector& n) { return (n - normal).Norm() < sameDirection; };
            if (std::none_of(normals[v].begin(), normals[v].end(), isSame)) normals[v].push_back(normal);
        }
    }
    if (!hasSlivers) return *this;

    Points kept, dropped;
    for (std::size_t v = 0; v < vertices.size(); ++v)
        (normals[v].size() >= 3 ? kept : dropped).push_back(vertices[v]);
    const SolidHull simple = AroundSolid(kept, accuracy);
    if (simple.triangles.empty()) return *this;
    for (const VEQTYV3Vector& p : dropped) {
        const bool isNear = std::all_of(simple.triangles.begin(), simple.triangles.end(), [&](const auto& triangle) {
            const VEQTYV3Vector &a = simple.vertices[triangle[0]], &b = simple.vertices[triangle[1]],
                                &c = simple.vertices[triangle[2]];
            const VEQTYV3Vector normal = Cross(b - a, c - a);
            return Dot(normal, p - a) <= tolerance * normal.Norm();
        });
        if (!isNear) kept.push_back(p);
    }
    return kept.size() == simple.vertices.size() ? simple : AroundSolid(kept, accuracy);
}

VEQDynRef<VEQDynMesh> SolidHull::MakeMesh(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator) const {
    auto mesh = MakeTriangleMesh(allocator, creator, vertices, triangles);
    if (mesh) mesh->SetConvex(true);
    return mesh;
}

void VEQDynConvexHullOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(static_cast<int>(IsExact()));
    writer.Write(&mesh_);
}

void VEQDynConvexHullOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    if (resultMesh_) writer.Write(resultMesh_.Get());
}

void VEQDynConvexHullOp::PrintInfo() const {
    PrintOut("Info:\tNbInputPoints\t%d\tNbOutputPoints\t%d\n", mesh_.GetNbVertices(),
             resultMesh_ ? resultMesh_->GetNbVertices() : 0);
}

TYVDynHRESULT VEQDynConvexHullOp::Compute() {
    resultMesh_.Reset();
    Points points;
    points.reserve(mesh_.GetNbVertices());
    for (VEQDynPolySurfaceVertexCursor v(mesh_.GetPolyMesh()); !v.IsEnd(); v.Next()) {
        const VEQTYV3Vector p = mesh_.GetPolyMesh().GetPosition(v.index);
        if (IsUsablePosition(p)) points.push_back(p);
    }
    if (points.empty()) return TYVDynFailure;
    const SolidHull hull = ComputeHull(std::move(points));
    accuracy_ = hull.accuracy;
    resultMesh_ = VEQDynPublicRef<VEQDynMesh>(hull.MakeMesh(allocator_, creator_).Get());
    return resultMesh_ ? TYVDynSuccess : TYVDynFailure;
}

void VEQDynCHOpApproximated::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    VEQDynConvexHullOp::RecordInputs(writer);
    writer.Write(nbDirections_);
    writer.Write(maxPlanes_);
    writer.Write(rankRatio_);
}

SolidHull VEQDynCHOpApproximated::ComputeHull(Points points) const {
    const Extent extent = GetExtent(points);
    VEQTYV3Vector normal;
    const bool isFlat = GetDimension(points, 5e-4 * extent.diagonal, normal) < 3;
    const double thickness = isFlat ? ChooseThickness(extent, 1e-3) : 0.0;
    const double accuracy = std::max(1e-4 * extent.diagonal, thickness);

    // Work in the box stretched to a cube of half extent 1, so that slender meshes are seen from all sides, too.
    const double widest = std::max({extent.half.x, extent.half.y, extent.half.z, thickness});
    VEQTYV3Vector scale;
    for (int axis = 0; axis < 3; ++axis)
        scale[axis] = std::max(extent.half[axis], 1e-3 * widest);
    for (VEQTYV3Vector& p : points) {
        p -= extent.centre;
        p = {p.x / scale.x, p.y / scale.y, p.z / scale.z};
    }

    std::vector<HalfSpace> halfSpaces;
    VEQTYV3Vector inside;
    const Points directions = SampleDirections(std::max(nbDirections_ / 2, 0));
    for (const VEQTYV3Vector& u : directions) {
        const auto isLower = [&](const VEQTYV3Vector& a, const VEQTYV3Vector& b) { return Dot(u, a) < Dot(u, b); };
        const auto [lowest, highest] = std::minmax_element(points.begin(), points.end(), isLower);
        const double margin = thickness * VEQTYV3Vector(u.x / scale.x, u.y / scale.y, u.z / scale.z).Norm();
        halfSpaces.push_back({-u, margin - Dot(u, *lowest)});
        halfSpaces.push_back({u, margin + Dot(u, *highest)});
        inside += (*lowest + *highest) / (2.0 * static_cast<double>(directions.size()));
    }
    KeepBest(halfSpaces, maxPlanes_, rankRatio_);

    Points corners = IntersectHalfSpaces(halfSpaces, inside);
    for (VEQTYV3Vector& p : corners)
        p = extent.centre + VEQTYV3Vector(p.x * scale.x, p.y * scale.y, p.z * scale.z);
    return SolidHull::AroundSolid(corners, accuracy);
}
