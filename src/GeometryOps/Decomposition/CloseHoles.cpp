#include <algorithm>

#include "GeometryOps/Decomposition/FillContours.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"

namespace {

using Triangle = SurfacePiece::Triangle;

/// Open border, in the direction of the triangles that would close it.
struct Hole {
    std::vector<int> loop;
    VEQTYV3Vector areaVector;  // looks outward where the hole is closed
    int component = -1;        // of the surface
    bool isSmooth = false;     // some triangle beside it goes on into the hole

    Hole(std::vector<int> vertices, const std::vector<VEQTYV3Vector>& positions) : loop(std::move(vertices)) {
        for (std::size_t i = 2; i < loop.size(); ++i) {
            const VEQTYV3Vector& from = positions[loop[0]];
            areaVector += 0.5 * Cross(positions[loop[i - 1]] - from, positions[loop[i]] - from);
        }
    }

    std::vector<Triangle> Fill(const std::vector<VEQTYV3Vector>& positions) const {
        VEQTYV3Vector normal = areaVector;
        normal.Normalize();
        const VEQTYV3Vector u = AnyPerpendicular(normal), v = Cross(normal, u);
        std::vector<ContourPoint> points;
        std::vector<std::pair<int, int>> edges;
        for (int i = 0; i < std::ssize(loop); ++i) {
            const VEQTYV3Vector& p = positions[loop[i]];
            points.push_back({Dot(u, p), Dot(v, p)});
            edges.push_back({i, (i + 1) % static_cast<int>(loop.size())});
        }
        std::vector<Triangle> triangles = FillContours(points, edges);
        for (Triangle& triangle : triangles) {
            for (int& corner : triangle)
                corner = loop[corner];
        }
        return triangles;
    }
};

}  // namespace

void SurfacePiece::CloseHoles() {
    // Of a solid that lacks some triangles; the rim of a sheet spans more, and that of a pipe turns off at once.
    constexpr double mostOfArea = 0.3, smooth = 0.7;  // the latter a cosine
    if (IsClosed()) return;
    std::vector<int> components(triangles_.size());
    std::vector<double> areas;
    VisitComponents(neighbours_, [&](const std::vector<int>& component) {
        double area = 0.0;
        for (const int t : component) {
            components[t] = areas.size();
            area += 0.5 * GetAreaVector(t).Norm();
        }
        areas.push_back(area);
    });
    std::vector<std::pair<int, int>> edges;
    std::vector<int> owners(vertices_.size(), -1);  // triangles at the border, by the vertex where their edge ends
    for (int t = 0; t < std::ssize(triangles_); ++t) {
        for (int k = 0; k < 3; ++k) {
            if (neighbours_[t][k] >= 0) continue;
            const int from = triangles_[t][k], to = triangles_[t][(k + 1) % 3];
            edges.push_back({to, from});
            owners[to] = t;
        }
    }

    std::vector<Hole> holes;
    std::vector<bool> isMendable(areas.size(), true);
    for (std::vector<int>& loop : TraceLoops(edges)) {
        Hole hole(std::move(loop), vertices_);
        for (const int v : hole.loop) {
            const VEQTYV3Vector beside = GetAreaVector(owners[v]);
            hole.component = components[owners[v]];
            hole.isSmooth |= Dot(beside, hole.areaVector) > smooth * beside.Norm() * hole.areaVector.Norm();
        }
        const std::size_t component = hole.component;
        if (!hole.isSmooth || hole.areaVector.Norm() > mostOfArea * areas[component]) isMendable[component] = false;
        holes.push_back(std::move(hole));
    }
    for (const Hole& hole : holes) {
        if (!isMendable[hole.component]) continue;
        const std::vector<Triangle> lid = hole.Fill(vertices_);
        triangles_.insert(triangles_.end(), lid.begin(), lid.end());
    }
    neighbours_ = FindNeighbours(vertices_, triangles_);
}
