#include <algorithm>

#include "GeometryOps/Decomposition/Fold.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"

namespace {

using Triangle = SurfacePiece::Triangle;

/// Sine of the angle between planes that are the same but for rounding.
constexpr double samePlane = 1e-7;

/// Collapses edges that end in a vertex with nothing but flat surface, or one straight edge, around it.
class FlatVertices {
public:
    FlatVertices(const std::vector<VEQTYV3Vector>& vertices, std::vector<Triangle>& triangles)
        : vertices_(vertices), triangles_(triangles), fans_(vertices.size()) {
        for (int t = 0; t < std::ssize(triangles); ++t) {
            normals_.push_back(GetNormal(triangles[t]));
            for (const int v : triangles[t])
                fans_[v].push_back(t);
        }
    }

    void Drop() {
        constexpr int mostRounds = 3;  // what stands in the way may be gone in the next one
        bool hasDropped = true;
        for (int round = 0; round < mostRounds && hasDropped; ++round) {
            hasDropped = false;
            for (int v = 0; v < std::ssize(vertices_); ++v)
                hasDropped |= TryDrop(v);
        }
        std::erase_if(triangles_, IsGone);
    }

private:
    static bool IsGone(const Triangle& triangle) { return triangle[0] < 0; }
    VEQTYV3Vector GetNormal(const Triangle& t) const {
        return TriangleShape(vertices_[t[0]], vertices_[t[1]], vertices_[t[2]]).normal;
    }

    /// Triangle around a vertex, with the corners that follow it.
    struct Sector {
        int triangle, from, to;
    };
    bool GoAround(int v);
    bool FindTargets(int v);
    bool IsFreeToMove(int v, int target) const;
    void Move(int v, int target);
    bool TryDrop(int v) {
        if (!GoAround(v) || !FindTargets(v)) return false;
        const auto target = std::find_if(targets_.begin(), targets_.end(), [&](int u) { return IsFreeToMove(v, u); });
        if (target == targets_.end()) return false;
        Move(v, *target);
        return true;
    }

    const std::vector<VEQTYV3Vector>& vertices_;
    std::vector<Triangle>& triangles_;
    std::vector<VEQTYV3Vector> normals_;
    std::vector<std::vector<int>> fans_;  // triangles by vertex
    std::vector<Sector> sectors_;         // around the vertex in hand, in their order
    std::vector<int> targets_;            // where it may go
};

/// False at a border and where surfaces touch.
bool FlatVertices::GoAround(int v) {
    std::erase_if(fans_[v], [&](int t) { return IsGone(triangles_[t]); });
    const std::vector<int>& fan = fans_[v];
    sectors_.clear();
    for (const int t : fan) {
        const Triangle& triangle = triangles_[t];
        const int k = triangle[0] == v ? 0 : triangle[1] == v ? 1 : 2;
        sectors_.push_back({t, triangle[(k + 1) % 3], triangle[(k + 2) % 3]});
    }
    for (std::size_t i = 0; i + 1 < sectors_.size(); ++i) {
        const auto next = std::find_if(sectors_.begin() + static_cast<std::ptrdiff_t>(i) + 1, sectors_.end(),
                                       [&](const Sector& sector) { return sector.from == sectors_[i].to; });
        if (next == sectors_.end()) return false;
        std::swap(sectors_[i + 1], *next);
        if (sectors_[i].to == sectors_[0].from) return false;
    }
    return sectors_.size() >= 3 && sectors_.back().to == sectors_[0].from;
}

/// Within a plane it may go anywhere, on a straight edge only along that.
bool FlatVertices::FindTargets(int v) {
    targets_.clear();
    for (std::size_t i = 0; i < sectors_.size(); ++i) {
        const VEQTYV3Vector& normal = normals_[sectors_[i].triangle];
        const VEQTYV3Vector& next = normals_[sectors_[i + 1 < sectors_.size() ? i + 1 : 0].triangle];
        if (normal == VEQTYV3Vector()) return false;
        if (Dot(normal, next) <= 0.0 || Cross(normal, next).Norm() > samePlane) targets_.push_back(sectors_[i].to);
    }
    if (targets_.empty()) {
        for (const Sector& sector : sectors_)
            targets_.push_back(sector.to);
        return true;
    }
    if (targets_.size() != 2) return false;
    VEQTYV3Vector a = vertices_[targets_[0]] - vertices_[v], b = vertices_[targets_[1]] - vertices_[v];
    a.Normalize();
    b.Normalize();
    return Dot(a, b) < 0.0 && Cross(a, b).Norm() <= samePlane;
}

/// Whether the triangles around it stay as they look, and the surface stays one.
bool FlatVertices::IsFreeToMove(int v, int target) const {
    int nbShared = 0;  // neighbours of both
    for (const Sector& sector : sectors_) {
        nbShared += std::ranges::any_of(fans_[target], [&](int t) {
            const Triangle& triangle = triangles_[t];
            return !IsGone(triangle) && std::ranges::find(triangle, sector.to) != triangle.end();
        });
        if (sector.from == target || sector.to == target) continue;
        const VEQTYV3Vector normal = GetNormal({target, sector.from, sector.to});
        if (!(Dot(normal, normals_[sector.triangle]) > 0.5)) return false;
    }
    return nbShared == 3 && v != target;  // the target is one of them
}

void FlatVertices::Move(int v, int target) {
    for (const Sector& sector : sectors_) {
        Triangle& triangle = triangles_[sector.triangle];
        if (sector.from == target || sector.to == target) {
            triangle = {-1, -1, -1};
            continue;
        }
        std::ranges::replace(triangle, v, target);
        fans_[target].push_back(sector.triangle);
    }
    fans_[v].clear();
}

}  // namespace

void SurfacePiece::DropFlatVertices() {
    FlatVertices(vertices_, triangles_).Drop();
    std::vector<int> newIndices;
    *this = SurfacePiece(vertices_, origins_, std::move(triangles_), newIndices);
}
