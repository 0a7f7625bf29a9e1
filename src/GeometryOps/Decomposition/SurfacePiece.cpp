#include "GeometryOps/Decomposition/SurfacePiece.h"

#include <algorithm>
#include <cstdint>
#include <numbers>
#include <numeric>
#include <unordered_map>

#include "GeometryOps/Bounds/ConvexHull.h"
#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"
#include "GeometryOps/Decomposition/FillContours.h"

namespace {

using Triangle = SurfacePiece::Triangle;

std::uint64_t GetEdgeKey(int a, int b) {
    return static_cast<std::uint64_t>(std::min(a, b)) << 32 | static_cast<std::uint64_t>(std::max(a, b));
}

/// Whether the triangle runs along its edge from a to b, not from b to a.
bool RunsAlong(const Triangle& t, int a, int b) {
    return (t[0] == a && t[1] == b) || (t[1] == a && t[2] == b) || (t[2] == a && t[0] == b);
}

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

SurfacePiece::SurfacePiece(const VEQDynMesh& mesh) {
    const VEQDynIPolyMesh& polyMesh = mesh.GetPolyMesh();
    vertices_.reserve(static_cast<std::size_t>(polyMesh.GetNbVertexSlots()));
    for (int i = 0; i < polyMesh.GetNbVertexSlots(); ++i)
        vertices_.push_back(polyMesh.GetPosition(i));
    for (VEQDynPolyMeshTriangleCursor t(polyMesh); !t.IsEnd(); t.Next()) {
        Triangle v;
        VEQTYV3Vector p[3];
        if (mesh.GetOrientedTriangle(t.index, v.data()) != TYVDynSuccess) continue;
        if (mesh.GetTriangleCorners(t.index, p) != TYVDynSuccess) continue;
        if (!std::all_of(p, p + 3, IsUsablePosition)) continue;
        if (v[0] != v[1] && v[1] != v[2] && v[2] != v[0]) triangles_.push_back(v);
    }
    FindNeighbours();
    JoinBorders();
    RemoveRepeatedTriangles();
    FindNeighbours();
    AlignTriangles();
    std::vector<int> places;
    *this = SurfacePiece(vertices_, triangles_, {}, places);
}

SurfacePiece::SurfacePiece(const std::vector<VEQTYV3Vector>& vertices, std::vector<Triangle> triangles,
                           const std::vector<Cut>& cuts, std::vector<int>& places)
    : triangles_(std::move(triangles)), cuts_(cuts) {
    places.resize(vertices.size(), -1);
    std::vector<int> used;
    for (Triangle& triangle : triangles_) {
        for (int& v : triangle) {
            int& place = places[v];
            if (place < 0) {
                place = static_cast<int>(used.size());
                used.push_back(v);
                vertices_.push_back(vertices[v]);
            }
            v = place;
        }
    }
    for (const int v : used)
        places[v] = -1;
    FindNeighbours();
}

VEQDynAABB SurfacePiece::GetBox() const {
    VEQDynAABB box;
    for (const VEQTYV3Vector& vertex : vertices_)
        box.Add(vertex);
    return box;
}

double SurfacePiece::GetRoundingTolerance() const {
    const VEQDynAABB box = GetBox();
    return 0x1p-22 * std::max(1.0, (box.max - box.min).Norm());
}

void SurfacePiece::FindNeighbours() {
    constexpr int mostAroundEdge = 100;  // more are nothing that makes sense
    std::vector<Side> sides;
    sides.reserve(3 * triangles_.size());
    for (int t = 0; t < static_cast<int>(triangles_.size()); ++t) {
        for (int k = 0; k < 3; ++k) {
            const int a = triangles_[t][k], b = triangles_[t][(k + 1) % 3];
            sides.push_back({GetEdgeKey(a, b), a < b, t, k});
        }
    }
    std::sort(sides.begin(), sides.end(), [](const Side& a, const Side& b) {
        if (a.edge != b.edge) return a.edge < b.edge;
        return a.isForward != b.isForward ? a.isForward : a.triangle < b.triangle;
    });
    neighbours_.assign(triangles_.size(), {-1, -1, -1});
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) { return side.edge != first->edge; });
        if (end - first > 2 && end - first <= mostAroundEdge) OrderAroundEdge({first, end});
        auto backward = std::find_if(first, end, [](const Side& side) { return !side.isForward; });
        const auto endForward = backward;
        const auto join = [&](const Side& a, const Side& b) {
            neighbours_[a.triangle][a.corner] = b.triangle;
            neighbours_[b.triangle][b.corner] = a.triangle;
        };
        while (first != endForward && backward != end)
            join(*first++, *backward++);
        for (auto [left, endLeft] : {std::pair(first, endForward), std::pair(backward, end)}) {
            for (; endLeft - left >= 2; left += 2)
                join(left[0], left[1]);
        }
        first = end;
    }
}

/// Where solids touch along an edge, puts the sides that run backward into the order of the forward ones with which
/// they bound a solid. Seen along the edge, a solid lies clockwise of its forward side, up to the next backward one.
void SurfacePiece::OrderAroundEdge(std::span<Side> sides) const {
    const int a = static_cast<int>(sides[0].edge >> 32), b = static_cast<int>(sides[0].edge & 0xffffffff);
    const VEQTYV3Vector axis = vertices_[b] - vertices_[a];
    if (axis == VEQTYV3Vector()) return;
    const VEQTYV3Vector u = AnyPerpendicular(axis), v = Cross(axis, u) / axis.Norm();
    const auto getAngle = [&](const Side& side) {
        const VEQTYV3Vector arm = vertices_[triangles_[side.triangle][(side.corner + 2) % 3]] - vertices_[a];
        return std::atan2(Dot(arm, v), Dot(arm, u));
    };
    const auto getTurn = [&](const Side& forward, const Side& backward) {
        constexpr double fullTurn = 2.0 * std::numbers::pi, coincident = 1e-9;
        const double turn = getAngle(forward) - getAngle(backward);
        return turn > coincident ? turn : turn + fullTurn;
    };
    auto backward = std::find_if(sides.begin(), sides.end(), [](const Side& side) { return !side.isForward; });
    for (auto forward = sides.begin(); forward->isForward && backward != sides.end(); ++forward, ++backward) {
        std::iter_swap(backward, std::min_element(backward, sides.end(), [&](const Side& x, const Side& y) {
                           return getTurn(*forward, x) < getTurn(*forward, y);
                       }));
    }
}

void SurfacePiece::JoinBorders() {
    std::vector<int> border;
    for (std::size_t t = 0; t < triangles_.size(); ++t) {
        for (int k = 0; k < 3; ++k) {
            if (neighbours_[t][k] < 0) border.insert(border.end(), {triangles_[t][k], triangles_[t][(k + 1) % 3]});
        }
    }
    std::sort(border.begin(), border.end(), [&](int a, int b) {
        const int order = Compare(vertices_[a], vertices_[b]);
        return order != 0 ? order < 0 : a < b;
    });
    std::vector<int> places(vertices_.size());
    std::iota(places.begin(), places.end(), 0);
    for (std::size_t i = 1; i < border.size(); ++i) {
        if (vertices_[border[i]] == vertices_[border[i - 1]]) places[border[i]] = places[border[i - 1]];
    }
    for (Triangle& triangle : triangles_) {
        for (int& v : triangle)
            v = places[v];
    }
    std::erase_if(triangles_, [](const Triangle& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; });
}

void SurfacePiece::RemoveRepeatedTriangles() {
    std::vector<std::pair<Triangle, int>> sorted;
    sorted.reserve(triangles_.size());
    for (Triangle triangle : triangles_) {
        std::sort(triangle.begin(), triangle.end());
        sorted.push_back({triangle, static_cast<int>(sorted.size())});
    }
    std::sort(sorted.begin(), sorted.end());
    for (std::size_t i = 1; i < sorted.size(); ++i) {
        if (sorted[i].first == sorted[i - 1].first) triangles_[sorted[i].second][0] = -1;
    }
    std::erase_if(triangles_, [](const Triangle& triangle) { return triangle[0] < 0; });
}

/// Calls the function with the triangles of each connected component; each but the first has a neighbour before it.
template <class Visit>
void SurfacePiece::VisitComponents(Visit visit) const {
    std::vector<bool> isReached(triangles_.size());
    std::vector<int> component;
    for (int seed = 0; seed < static_cast<int>(triangles_.size()); ++seed) {
        if (isReached[seed]) continue;
        isReached[seed] = true;
        component.assign(1, seed);
        for (std::size_t i = 0; i < component.size(); ++i) {
            for (const int next : neighbours_[component[i]]) {
                if (next < 0 || isReached[next]) continue;
                isReached[next] = true;
                component.push_back(next);
            }
        }
        visit(component);
    }
}

void SurfacePiece::AlignTriangles() {
    std::vector<signed char> turns(triangles_.size());  // 1: stays, −1: is turned
    VisitComponents([&](const std::vector<int>& component) {
        turns[component[0]] = 1;
        int nbTurned = 0;
        for (const int t : component) {
            nbTurned += turns[t] < 0;
            for (int k = 0; k < 3; ++k) {
                const int next = neighbours_[t][k];
                if (next < 0 || turns[next] != 0) continue;
                const bool agrees = !RunsAlong(triangles_[next], triangles_[t][k], triangles_[t][(k + 1) % 3]);
                turns[next] = agrees ? turns[t] : static_cast<signed char>(-turns[t]);
            }
        }
        if (2 * nbTurned <= static_cast<int>(component.size())) return;
        for (const int t : component)
            turns[t] = static_cast<signed char>(-turns[t]);
    });
    for (std::size_t t = 0; t < triangles_.size(); ++t) {
        if (turns[t] < 0) std::swap(triangles_[t][1], triangles_[t][2]);
    }
}

void SurfacePiece::TurnInsideOut() {
    for (std::size_t t = 0; t < triangles_.size(); ++t) {
        std::swap(triangles_[t][1], triangles_[t][2]);
        std::swap(neighbours_[t][0], neighbours_[t][2]);
    }
}

std::array<SurfacePiece, 2> SurfacePiece::CutBy(const CuttingPlane& plane, double tolerance) const {
    std::vector<VEQTYV3Vector> vertices = vertices_;
    std::vector<bool> isInPlane;
    std::vector<double> heights;
    std::vector<int> sides;
    for (std::size_t v = 0; v < vertices_.size(); ++v) {
        heights.push_back(plane.GetHeight(vertices_[v]));
        sides.push_back(heights[v] > tolerance ? 1 : heights[v] < -tolerance ? -1 : 0);
        isInPlane.push_back(sides[v] == 0);
    }
    if (std::find(sides.begin(), sides.end(), 1) == sides.end()) return {*this, SurfacePiece()};
    if (std::find(sides.begin(), sides.end(), -1) == sides.end()) return {SurfacePiece(), *this};

    std::unordered_map<std::uint64_t, int> crossings;
    const auto cross = [&](int a, int b) {
        const auto [place, isNew] = crossings.try_emplace(GetEdgeKey(a, b), static_cast<int>(vertices.size()));
        if (isNew) {
            if (a > b) std::swap(a, b);
            vertices.push_back(vertices_[a] + (vertices_[b] - vertices_[a]) * (heights[a] / (heights[a] - heights[b])));
            isInPlane.push_back(true);
        }
        return place->second;
    };
    std::vector<Triangle> parts[2];
    std::vector<int> polygons[2];
    for (const Triangle& triangle : triangles_) {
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
        if (sides[triangle[0]] == 0 && sides[triangle[1]] == 0 && sides[triangle[2]] == 0) {
            // In the plane: it bounds the solid behind itself.
            const VEQTYV3Vector& p = vertices_[triangle[0]];
            const VEQTYV3Vector normal = Cross(vertices_[triangle[1]] - p, vertices_[triangle[2]] - p);
            polygons[Dot(normal, plane.normal) >= 0.0 ? 1 : 0].clear();
        }
        for (int side = 0; side < 2; ++side) {
            for (std::size_t k = 2; k < polygons[side].size(); ++k)
                parts[side].push_back({polygons[side][0], polygons[side][k - 1], polygons[side][k]});
        }
    }
    for (const auto& [a, b, c] : FillCut(plane, vertices, isInPlane, parts[0])) {
        parts[0].push_back({a, b, c});
        parts[1].push_back({a, c, b});
    }
    std::vector<Cut> cuts = cuts_;
    cuts.push_back({plane, tolerance});
    std::vector<int> places;
    return {SurfacePiece(vertices, std::move(parts[0]), cuts, places),
            SurfacePiece(vertices, std::move(parts[1]), cuts, places)};
}

bool SurfacePiece::IsOnCut(int t, int k) const {
    const VEQTYV3Vector &a = vertices_[triangles_[t][k]], &b = vertices_[triangles_[t][(k + 1) % 3]];
    return std::any_of(cuts_.begin(), cuts_.end(), [&](const Cut& cut) {
        return std::abs(cut.plane.GetHeight(a)) <= 2.0 * cut.tolerance &&
               std::abs(cut.plane.GetHeight(b)) <= 2.0 * cut.tolerance;
    });
}

SurfacePiece SurfacePiece::Select(const std::vector<int>& triangles, std::vector<int>& places) const {
    std::vector<Triangle> selected;
    selected.reserve(triangles.size());
    for (const int t : triangles)
        selected.push_back(triangles_[t]);
    return SurfacePiece(vertices_, std::move(selected), cuts_, places);
}

/// Volume of the solid, six times, whose open borders are closed by triangles towards their common middle. Negative for
/// the walls of cavities.
double SurfacePiece::GetVolume(bool& isClosed) const {
    VEQTYV3Vector middle;
    int nbBorders = 0;
    for (std::size_t t = 0; t < triangles_.size(); ++t) {
        for (int k = 0; k < 3; ++k) {
            if (neighbours_[t][k] >= 0) continue;
            middle += vertices_[triangles_[t][k]];
            ++nbBorders;
        }
    }
    isClosed = nbBorders == 0;
    middle = isClosed ? vertices_[0] : middle / nbBorders;
    double volume = 0.0;
    for (const auto& [a, b, c] : triangles_)
        volume += Dot(vertices_[a] - middle, Cross(vertices_[b] - middle, vertices_[c] - middle));
    return volume;
}

std::vector<SurfacePiece> SurfacePiece::SeparateComponents() const {
    struct Component {
        SurfacePiece piece;
        std::vector<int> triangles;
        bool isClosed = false;
        double volume = 0.0;
        VEQDynAABB box{};
        SolidHull hull{};
        bool hasCavities = false;
    };
    std::vector<Component> components;
    std::vector<std::size_t> cavities;
    std::vector<int> places;
    VisitComponents([&](std::vector<int>& triangles) {
        std::sort(triangles.begin(), triangles.end());
        Component component{Select(triangles, places), triangles};
        component.box = component.piece.GetBox();
        const double size = (component.box.max - component.box.min).Norm();
        component.volume = component.piece.GetVolume(component.isClosed);
        if (component.volume < -1e-9 * size * size * size) cavities.push_back(components.size());
        components.push_back(std::move(component));
    });

    const auto holds = [](Component& component, const VEQTYV3Vector& p) {
        const VEQDynAABB& box = component.box;
        for (int axis = 0; axis < 3; ++axis) {
            if (!(p[axis] > box.min[axis] && p[axis] < box.max[axis])) return false;
        }
        if (component.hull.triangles.empty()) component.hull = SolidHull::Around(component.piece.vertices_);
        const std::vector<VEQTYV3Vector>& v = component.hull.vertices;
        return std::all_of(component.hull.triangles.begin(), component.hull.triangles.end(), [&](const Triangle& t) {
            return Dot(Cross(v[t[1]] - v[t[0]], v[t[2]] - v[t[0]]), p - v[t[0]]) < 0.0;
        });
    };
    for (const std::size_t i : cavities) {
        Component& cavity = components[i];
        VEQTYV3Vector middle;
        for (const VEQTYV3Vector& v : cavity.piece.vertices_)
            middle += v / static_cast<double>(cavity.piece.vertices_.size());
        Component* owner = nullptr;
        for (Component& solid : components) {
            const bool isBetter = solid.volume > -cavity.volume && (!owner || solid.volume < owner->volume);
            if (isBetter && holds(solid, middle)) owner = &solid;
        }
        if (owner) {
            owner->triangles.insert(owner->triangles.end(), cavity.triangles.begin(), cavity.triangles.end());
            owner->hasCavities = true;
            cavity.triangles.clear();
        } else if (cavity.isClosed) {
            cavity.piece.TurnInsideOut();
        }
    }

    std::vector<SurfacePiece> solids;
    for (Component& component : components) {
        if (component.triangles.empty()) continue;
        solids.push_back(component.hasCavities ? Select(component.triangles, places) : std::move(component.piece));
    }
    return solids;
}
