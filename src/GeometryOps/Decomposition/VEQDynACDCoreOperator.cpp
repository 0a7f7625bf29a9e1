#include "GeometryOps/Decomposition/VEQDynACDCoreOperator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "Shapes/Queries/VEQDynBoxTree.h"

namespace {

VEQDynBoxTree MakeBoxTree(const SolidHull& hull) {
    std::vector<VEQDynBoxTree::Triangle> triangles;
    for (const auto& [a, b, c] : hull.triangles)
        triangles.push_back(
            {{hull.vertices[a], hull.vertices[b], hull.vertices[c]}, static_cast<int>(triangles.size())});
    return VEQDynBoxTree(std::move(triangles));
}

/// Tells how far it is from points in a convex solid to its surface.
class HullReach {
public:
    explicit HullReach(const SolidHull& hull) {
        constexpr std::size_t worthATree = 64;  // faces
        if (hull.triangles.size() > worthATree) tree_.emplace(MakeBoxTree(hull));
        faces_.reserve(hull.triangles.size());
        for (const auto& [a, b, c] : hull.triangles) {
            const VEQTYV3Vector& corner = hull.vertices[a];
            faces_.push_back({corner, TriangleShape(corner, hull.vertices[b], hull.vertices[c]).normal});
        }
    }

    /// Along a unit direction. A face stops the ray with its whole plane, so that none slips out between two faces.
    double Measure(const VEQTYV3Vector& p, const VEQTYV3Vector& direction) const {
        constexpr double edgeOn = 1e-9;
        double reach = std::numeric_limits<double>::infinity();
        const auto stopAt = [&](const Face& face) {
            const double cosine = Dot(face.normal, direction);
            if (cosine > edgeOn) reach = std::min(reach, std::max(0.0, Dot(face.normal, face.corner - p) / cosine));
            return reach;
        };
        if (tree_) {
            tree_->VisitAlong(p, direction, 0.0,
                              [&](const VEQDynBoxTree::Triangle& face) { return stopAt(faces_[face.index]); });
        } else {
            std::for_each(faces_.begin(), faces_.end(), stopAt);
        }
        return std::isfinite(reach) ? reach : 0.0;
    }

private:
    struct Face {
        VEQTYV3Vector corner, normal;
    };
    std::vector<Face> faces_;
    std::optional<VEQDynBoxTree> tree_;
};

}  // namespace

Fold VEQDynACDPiece::GetFold(int t, int k) const {
    const auto& triangle = surface.GetTriangles()[t];
    const int neighbour = surface.GetNeighbour(t, k);
    const VEQTYV3Vector &a = surface.GetVertices()[triangle[k]], &b = surface.GetVertices()[triangle[(k + 1) % 3]];
    return neighbour < 0 ? Fold(a, b, normals[t]) : Fold(a, b, normals[t], normals[neighbour]);
}

double VEQDynACDPiece::GetConcavity() const {
    double concavity = 0.0;
    for (const VEQDynACDCandidate& edge : candidates)
        concavity = std::max(concavity, edge.concavity);
    return concavity;
}

std::size_t VEQDynACDPiece::CountClearCandidates() const {
    return std::count_if(candidates.begin(), candidates.end(),
                         [](const VEQDynACDCandidate& edge) { return edge.isClear; });
}

void VEQDynACDPiece::PruneCandidates(double concavityThreshold) {
    std::erase_if(candidates, [&](const VEQDynACDCandidate& edge) { return edge.concavity <= concavityThreshold; });
}

VEQDynACDPiece VEQDynACDCoreOperator::Measure(SurfacePiece surface) const {
    VEQDynACDPiece piece{std::move(surface), {}, {}, {}};
    piece.hull = SolidHull::Around(piece.surface.GetVertices());
    std::optional<HullReach> reach;  // convex pieces need none
    piece.normals = GetFaceNormals(piece.surface, distanceTolerance_);
    for (int t = 0; t < static_cast<int>(piece.surface.GetTriangles().size()); ++t) {
        for (int k = 0; k < 3; ++k) {
            const int neighbour = piece.surface.GetNeighbour(t, k);
            if (neighbour >= 0 && neighbour < t) continue;
            const Fold fold = piece.GetFold(t, k);
            if (!fold.IsInward()) continue;
            const VEQTYV3Vector outward = fold.GetOutward();
            if (outward == VEQTYV3Vector()) continue;
            if (!reach) reach.emplace(piece.hull);
            const double middle = reach->Measure(fold.GetMiddle(), outward);
            // Along the edge the reach is a concave function: nowhere more than twice as large as in the middle.
            if (2.0 * middle < concavityThreshold_) continue;
            const double concavity =
                std::max({middle, reach->Measure(fold.GetA(), outward), reach->Measure(fold.GetB(), outward)});
            if (concavity > concavityThreshold_)
                piece.candidates.push_back({t, k, concavity, middle, fold.IsClearlyInward()});
        }
    }
    const auto comesFirst = [](const VEQDynACDCandidate& a, const VEQDynACDCandidate& b) {
        if (a.isClear != b.isClear) return a.isClear;
        return a.middleConcavity > b.middleConcavity;
    };
    std::stable_sort(piece.candidates.begin(), piece.candidates.end(), comesFirst);
    if (piece.candidates.empty()) piece.normals = std::vector<FaceNormal>();  // nobody will ask for them
    return piece;
}

std::vector<VEQDynACDPiece> VEQDynACDCoreOperator::Split(const VEQDynACDPiece& piece) const {
    for (const VEQDynACDCandidate& candidate : piece.candidates) {
        std::vector<VEQDynACDPiece> best;
        using Counts = std::array<std::size_t, 3>;
        Counts fewest{};  // clearly concave edges, concave edges, pieces
        for (const CuttingPlane& plane : FindPlanes(piece, candidate)) {
            std::vector<VEQDynACDPiece> pieces = TryCut(piece, plane);
            if (pieces.empty()) continue;
            Counts counts{0, 0, pieces.size()};
            for (const VEQDynACDPiece& part : pieces) {
                counts[0] += part.CountClearCandidates();
                counts[1] += part.candidates.size();
            }
            if (!best.empty() && counts >= fewest) continue;
            fewest = counts;
            best = std::move(pieces);
        }
        if (!best.empty()) return best;
    }
    return {};
}

std::vector<VEQDynACDPiece> VEQDynACDCoreOperator::TryCut(const VEQDynACDPiece& piece,
                                                          const CuttingPlane& plane) const {
    constexpr double sameVolume = 1e-3;
    // A cut adds no inward folds, so each piece has fewer of them. Where rounding makes new ones, it would go on and
    // on.
    const auto isProgress = [&](const std::vector<VEQDynACDPiece>& pieces) {
        return std::all_of(pieces.begin(), pieces.end(), [&](const VEQDynACDPiece& part) {
            return part.candidates.size() < piece.candidates.size();
        });
    };
    if (minimumSize_ > distanceTolerance_) {
        std::vector<VEQDynACDPiece> pieces = Cut(piece.surface, plane, minimumSize_, true);
        const double volume = piece.surface.GetVolume();
        double kept = 0.0;
        for (const VEQDynACDPiece& part : pieces)
            kept += part.surface.GetVolume();
        if (!pieces.empty() && std::abs(kept - volume) <= sameVolume * volume && isProgress(pieces)) return pieces;
    }
    std::vector<VEQDynACDPiece> pieces = Cut(piece.surface, plane, distanceTolerance_, true);
    if (!isProgress(pieces)) return {};
    return pieces;
}

std::vector<VEQDynACDPiece> VEQDynACDCoreOperator::Cut(const SurfacePiece& surface, const CuttingPlane& plane,
                                                       double tolerance, bool keepFront) const {
    const auto sides = surface.CutBy(plane, tolerance);
    if (sides[0].IsEmpty() || sides[1].IsEmpty()) return {};
    std::vector<VEQDynACDPiece> pieces;
    for (int side = 0; side < (keepFront ? 2 : 1); ++side) {
        for (SurfacePiece& solid : sides[side].SeparateComponents()) {
            solid.DropFlatVertices();
            pieces.push_back(Measure(std::move(solid)));
        }
    }
    return pieces;
}

std::vector<CuttingPlane> VEQDynACDCoreOperator::FindPlanes(const VEQDynACDPiece& piece,
                                                            const VEQDynACDCandidate& candidate) const {
    constexpr std::size_t mostJoining = 3;
    constexpr double flatness = 1e-6;  // angle within which directions lie in one plane

    const Fold fold = piece.GetFold(candidate.triangle, candidate.corner);
    const VEQTYV3Vector middle = fold.GetMiddle();
    std::vector<CuttingPlane> planes;
    const auto add = [&](VEQTYV3Vector normal) {
        if (!(normal.Normalize() > 1e-3) || !fold.IsResolvedBy(normal)) return;
        const auto isSame = [&](const CuttingPlane& plane) { return Cross(plane.normal, normal).Norm() < flatness; };
        if (std::none_of(planes.begin(), planes.end(), isSame)) planes.push_back(CuttingPlane::Through(middle, normal));
    };
    add(fold.GetBisector());
    if (fold.IsBorder()) return planes;
    if (mode_ >= JoinEdges) {
        std::vector<std::pair<double, VEQTYV3Vector>> joining;  // by distance, the normals of planes with another edge
        for (const VEQDynACDCandidate& edge : piece.candidates) {
            const Fold other = piece.GetFold(edge.triangle, edge.corner);
            VEQTYV3Vector arm = other.GetMiddle() - middle;
            const double distance = arm.Normalize();
            VEQTYV3Vector normal = Cross(fold.GetDirection(), arm);
            if (!(normal.Normalize() > 1e-3)) continue;  // on the same line
            const double gap = std::max(flatness * distance, distanceTolerance_);
            const bool holdsOther = std::abs(Dot(normal, other.GetA() - middle)) <= gap &&
                                    std::abs(Dot(normal, other.GetB() - middle)) <= gap;
            if (holdsOther && other.IsResolvedBy(normal)) joining.push_back({distance, normal});
        }
        const auto isNearer = [](const auto& a, const auto& b) { return a.first < b.first; };
        std::stable_sort(joining.begin(), joining.end(), isNearer);
        for (std::size_t i = 0; i < joining.size() && planes.size() <= mostJoining; ++i)
            add(joining[i].second);
    }
    if (mode_ >= PrincipalDirections) {
        const VEQTYV3x3Matrix axes = MakeBoxTree(piece.hull).GetAxes();
        for (int i = 0; i < 3; ++i)
            add(Cross(axes.GetColumn(i), fold.GetDirection()));
    }
    return planes;
}
