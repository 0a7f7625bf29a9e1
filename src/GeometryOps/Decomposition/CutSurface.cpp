#include <algorithm>
#include <unordered_map>

#include "GeometryOps/Decomposition/FillContours.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"

namespace {

using Triangle = SurfacePiece::Triangle;

/// Triangles that close what lies behind the plane where it was cut.
std::vector<Triangle> FillCut(const CuttingPlane& plane, const std::vector<VEQTYV3Vector>& vertices,
                              const std::vector<bool>& isInPlane, const std::vector<Triangle>& behind) {
    struct Side {
        int a, b, direction;
        auto GetEdge() const { return std::pair(a, b); }
    };
    std::vector<Side> sides;
    for (const Triangle& triangle : behind) {
        for (int k = 0; k < 3; ++k) {
            const int a = triangle[k], b = triangle[(k + 1) % 3];
            if (isInPlane[a] && isInPlane[b]) sides.push_back({std::min(a, b), std::max(a, b), a < b ? 1 : -1});
        }
    }
    std::sort(sides.begin(), sides.end(), [](const Side& a, const Side& b) { return a.GetEdge() < b.GetEdge(); });

    std::vector<std::pair<int, int>> contour;  // against the triangles that it belongs to
    for (auto side = sides.begin(); side != sides.end();) {
        const auto edge = side->GetEdge();
        int excess = 0;
        for (; side != sides.end() && side->GetEdge() == edge; ++side)
            excess += side->direction;
        for (; excess > 0; --excess)
            contour.push_back({edge.second, edge.first});
        for (; excess < 0; ++excess)
            contour.push_back(edge);
    }

    const VEQTYV3Vector u = AnyPerpendicular(plane.normal), v = Cross(plane.normal, u);
    std::vector<ContourPoint> points(vertices.size());
    for (const auto& [a, b] : contour)
        points[a] = {Dot(u, vertices[a]), Dot(v, vertices[a])};
    return FillContours(points, contour);
}

}  // namespace

std::array<SurfacePiece, 2> SurfacePiece::CutBy(const CuttingPlane& plane, double tolerance,
                                                const OpenCut* open) const {
    std::vector<VEQTYV3Vector> vertices = vertices_;
    std::vector<std::uint64_t> origins = origins_;
    std::vector<bool> isInPlane;
    std::vector<double> heights;
    std::vector<int> sides;
    for (std::size_t v = 0; v < vertices_.size(); ++v) {
        heights.push_back(plane.GetHeight(vertices_[v]));
        sides.push_back(heights[v] > tolerance ? 1 : heights[v] < -tolerance ? -1 : 0);
        isInPlane.push_back(sides[v] == 0);
    }
    if (!open && std::find(sides.begin(), sides.end(), 1) == sides.end()) return {*this, SurfacePiece()};
    if (!open && std::find(sides.begin(), sides.end(), -1) == sides.end()) return {SurfacePiece(), *this};

    std::unordered_map<std::uint64_t, int> crossings;
    const auto cross = [&](int a, int b) {
        const auto [entry, isNew] = crossings.try_emplace(GetEdgeKey(a, b), static_cast<int>(vertices.size()));
        if (isNew) {
            if (a > b) std::swap(a, b);
            vertices.push_back(vertices_[a] + (vertices_[b] - vertices_[a]) * (heights[a] / (heights[a] - heights[b])));
            isInPlane.push_back(true);
            if (!origins.empty())
                origins.push_back(GetEdgeKey(static_cast<int>(origins[a]), static_cast<int>(origins[b])));
        }
        return entry->second;
    };
    const bool isClosed = !open && IsClosed();
    bool hasFacesInPlane = false;
    std::vector<Triangle> parts[2];
    std::vector<int> polygons[2];
    for (const Triangle& triangle : triangles_) {
        const auto [lowest, highest] = std::minmax({sides[triangle[0]], sides[triangle[1]], sides[triangle[2]]});
        if (open && !open->cutsTriangles && lowest < 0 && highest > 0) continue;
        polygons[0].clear();
        polygons[1].clear();
        for (int k = 0; k < 3; ++k) {
            const int a = triangle[k], b = triangle[(k + 1) % 3];
            if (sides[a] <= 0) polygons[0].push_back(a);
            if (sides[a] >= 0) polygons[1].push_back(a);
            if (sides[a] * sides[b] >= 0) continue;
            const int crossing = cross(a, b);
            polygons[0].push_back(crossing);
            polygons[1].push_back(crossing);
        }
        if (lowest == 0 && highest == 0) {
            hasFacesInPlane = true;
            if (isClosed) continue;  // the solids on both sides get new faces there
            const VEQTYV3Vector& p = vertices_[triangle[0]];
            const VEQTYV3Vector normal = Cross(vertices_[triangle[1]] - p, vertices_[triangle[2]] - p);
            OpenCut::InPlane place = open ? open->inPlane : OpenCut::ByNormal;
            if (place == OpenCut::ByNormal)
                place = Dot(normal, plane.normal) >= 0.0 ? OpenCut::Behind : OpenCut::InFront;
            if (place == OpenCut::InFront || place == OpenCut::Nowhere) polygons[0].clear();
            if (place == OpenCut::Behind || place == OpenCut::Nowhere) polygons[1].clear();
        }
        for (int side = 0; side < 2; ++side) {
            for (std::size_t k = 2; k < polygons[side].size(); ++k)
                parts[side].push_back({polygons[side][0], polygons[side][k - 1], polygons[side][k]});
        }
    }
    const std::vector<Triangle> lid = open ? std::vector<Triangle>() : FillCut(plane, vertices, isInPlane, parts[0]);
    if (isClosed && hasFacesInPlane) {
        const std::vector<Triangle> base = FillCut({-plane.normal, -plane.offset}, vertices, isInPlane, parts[1]);
        parts[1].insert(parts[1].end(), base.begin(), base.end());
    } else {
        for (const auto& [a, b, c] : lid)
            parts[1].push_back({a, c, b});
    }
    parts[0].insert(parts[0].end(), lid.begin(), lid.end());
    std::vector<int> newIndices;
    return {SurfacePiece(vertices, origins, std::move(parts[0]), newIndices),
            SurfacePiece(vertices, origins, std::move(parts[1]), newIndices)};
}
