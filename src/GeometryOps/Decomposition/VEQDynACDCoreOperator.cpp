#include "GeometryOps/Decomposition/VEQDynACDCoreOperator.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Shapes/Queries/VEQDynBoxTree.h"

namespace {

constexpr double roundingAngle = 0x1p-23;  // faces that differ by less lie in one plane

/// Zero for a triangle so slender that its normal says nothing.
VEQTYV3Vector GetUnitNormal(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c) {
    constexpr double slenderness = 1e-7;
    const VEQTYV3Vector normal = Cross(b - a, c - a);
    const double longest = std::max({(b - a).SquareNorm(), (c - b).SquareNorm(), (a - c).SquareNorm()});
    const double length = normal.Norm();
    return length > slenderness * longest ? normal / length : VEQTYV3Vector();
}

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
    explicit HullReach(const SolidHull& hull) : tree_(MakeBoxTree(hull)) {
        for (const auto& [a, b, c] : hull.triangles)
            normals_.push_back(GetUnitNormal(hull.vertices[a], hull.vertices[b], hull.vertices[c]));
    }

    /// Along a unit direction. A face stops the ray with its whole plane, so that none slips out between two faces.
    double Measure(const VEQTYV3Vector& p, const VEQTYV3Vector& direction) const {
        constexpr double edgeOn = 1e-9;
        double reach = std::numeric_limits<double>::infinity();
        tree_.VisitAlong(p, direction, 0.0, [&](const VEQDynBoxTree::Triangle& face) {
            const VEQTYV3Vector& normal = normals_[face.index];
            const double cosine = Dot(normal, direction);
            if (cosine > edgeOn) reach = std::min(reach, std::max(0.0, Dot(normal, face.corners[0] - p) / cosine));
            return reach;
        });
        return std::isfinite(reach) ? reach : 0.0;
    }

private:
    VEQDynBoxTree tree_;
    std::vector<VEQTYV3Vector> normals_;
};

/// Outward normal. A sliver takes that of the face beyond its longest edge, as if it were a part of it.
VEQTYV3Vector GetFaceNormal(const SurfacePiece& surface, int t) {
    constexpr int mostSlivers = 10;  // in a row
    for (int step = 0; step < mostSlivers && t >= 0; ++step) {
        VEQTYV3Vector p[3];
        for (int k = 0; k < 3; ++k)
            p[k] = surface.GetVertices()[surface.GetTriangles()[t][k]];
        const VEQTYV3Vector normal = GetUnitNormal(p[0], p[1], p[2]);
        if (normal != VEQTYV3Vector()) return normal;
        int longest = 0;
        for (int k = 1; k < 3; ++k) {
            if ((p[(k + 1) % 3] - p[k]).SquareNorm() > (p[(longest + 1) % 3] - p[longest]).SquareNorm()) longest = k;
        }
        t = surface.GetNeighbour(t, longest);
    }
    return {};
}

/// Edge of a surface and the faces that meet there.
struct Fold {
    Fold(const SurfacePiece& surface, int t, int k)
        : a(surface.GetVertices()[surface.GetTriangles()[t][k]]),
          b(surface.GetVertices()[surface.GetTriangles()[t][(k + 1) % 3]]),
          middle((a + b) * 0.5),
          direction(b - a),
          isBorder(surface.GetNeighbour(t, k) < 0),
          normal1(GetFaceNormal(surface, t)) {
        direction.Normalize();
        normal2 = isBorder ? Cross(direction, normal1) : GetFaceNormal(surface, surface.GetNeighbour(t, k));
    }

    /// At the open border of a sheet material may be missing, too.
    bool IsInward() const { return isBorder || Dot(Cross(direction, normal1), normal2) < -roundingAngle; }
    /// Into the room between the faces; along the face at a border. Zero where faces lie on each other.
    VEQTYV3Vector GetOutward() const {
        VEQTYV3Vector outward = isBorder ? normal2 : normal1 + normal2;
        return outward.Normalize() > roundingAngle ? outward : VEQTYV3Vector();
    }
    /// Whether a plane through the edge leaves no inward fold behind: it runs into the material between the planes of
    /// both faces. One that runs too close to a face is of no use either: it shaves off slices.
    bool IsResolvedBy(const VEQTYV3Vector& planeNormal) const {
        constexpr double mostAslant = 0.8;  // sine of the angle from the middle
        const VEQTYV3Vector along = Cross(direction, planeNormal);
        return isBorder || (Dot(normal1, along) * Dot(normal2, along) >= -roundingAngle &&
                            std::abs(Dot(GetOutward(), planeNormal)) <= mostAslant);
    }

    VEQTYV3Vector a, b;  // ends, as the first face runs
    VEQTYV3Vector middle;
    VEQTYV3Vector direction;  // from a to b, unit length
    bool isBorder;
    VEQTYV3Vector normal1, normal2;  // outward; the second one points away from the face at a border
};

}  // namespace

double VEQDynACDPiece::GetConcavity() const {
    double concavity = 0.0;
    for (const VEQDynACDCandidate& edge : candidates)
        concavity = std::max(concavity, edge.concavity);
    return concavity;
}

void VEQDynACDPiece::PruneCandidates(double concavityThreshold) {
    std::erase_if(candidates, [&](const VEQDynACDCandidate& edge) { return edge.concavity <= concavityThreshold; });
}

VEQDynACDPiece VEQDynACDCoreOperator::Measure(SurfacePiece surface) const {
    VEQDynACDPiece piece{std::move(surface), {}, {}};
    piece.hull = SolidHull::Around(piece.surface.GetVertices());
    const HullReach reach(piece.hull);
    for (int t = 0; t < static_cast<int>(piece.surface.GetTriangles().size()); ++t) {
        for (int k = 0; k < 3; ++k) {
            const int neighbour = piece.surface.GetNeighbour(t, k);
            if (neighbour >= 0 && neighbour < t) continue;
            const Fold fold(piece.surface, t, k);
            const VEQTYV3Vector outward = fold.GetOutward();
            if (!fold.IsInward() || outward == VEQTYV3Vector()) continue;
            const double middle = reach.Measure(fold.middle, outward);
            const double concavity = std::max({middle, reach.Measure(fold.a, outward), reach.Measure(fold.b, outward)});
            if (concavity > concavityThreshold_ && !piece.surface.IsOnCut(t, k))
                piece.candidates.push_back({t, k, concavity, middle});
        }
    }
    const auto comesFirst = [](const VEQDynACDCandidate& a, const VEQDynACDCandidate& b) {
        return a.middleConcavity > b.middleConcavity;
    };
    std::stable_sort(piece.candidates.begin(), piece.candidates.end(), comesFirst);
    return piece;
}

std::vector<VEQDynACDPiece> VEQDynACDCoreOperator::Split(const VEQDynACDPiece& piece) const {
    for (const VEQDynACDCandidate& candidate : piece.candidates) {
        std::vector<VEQDynACDPiece> best;
        std::pair<std::size_t, std::size_t> fewest;  // concave edges, then pieces
        for (const CuttingPlane& plane : FindPlanes(piece, candidate)) {
            std::vector<VEQDynACDPiece> pieces = Cut(piece.surface, plane);
            std::pair<std::size_t, std::size_t> counts{0, pieces.size()};
            for (const VEQDynACDPiece& part : pieces)
                counts.first += part.candidates.size();
            if (pieces.empty() || (!best.empty() && counts >= fewest)) continue;
            fewest = counts;
            best = std::move(pieces);
        }
        if (!best.empty()) return best;
    }
    return {};
}

std::vector<VEQDynACDPiece> VEQDynACDCoreOperator::Cut(const SurfacePiece& surface, const CuttingPlane& plane,
                                                       bool keepFront) const {
    const auto sides = surface.CutBy(plane, distanceTolerance_);
    if (sides[0].IsEmpty() || sides[1].IsEmpty()) return {};
    std::vector<VEQDynACDPiece> pieces;
    for (int side = 0; side < (keepFront ? 2 : 1); ++side) {
        for (SurfacePiece& solid : sides[side].SeparateComponents())
            pieces.push_back(Measure(std::move(solid)));
    }
    return pieces;
}

std::vector<CuttingPlane> VEQDynACDCoreOperator::FindPlanes(const VEQDynACDPiece& piece,
                                                            const VEQDynACDCandidate& candidate) const {
    constexpr std::size_t mostJoining = 3;
    constexpr double flatness = 1e-6;  // angle within which directions lie in one plane

    const Fold fold(piece.surface, candidate.triangle, candidate.corner);
    std::vector<CuttingPlane> planes;
    const auto add = [&](VEQTYV3Vector normal) {
        if (!(normal.Normalize() > 1e-3) || !fold.IsResolvedBy(normal)) return;
        const auto isSame = [&](const CuttingPlane& plane) { return Cross(plane.normal, normal).Norm() < flatness; };
        if (std::none_of(planes.begin(), planes.end(), isSame))
            planes.push_back(CuttingPlane::Through(fold.middle, normal));
    };
    if (fold.isBorder) {
        add(fold.normal2);
        return planes;
    }
    add(fold.normal1 - fold.normal2);
    if (mode_ >= JoinEdges) {
        std::vector<std::pair<double, VEQTYV3Vector>> joining;  // by distance, the normals of planes with another edge
        for (const VEQDynACDCandidate& other : piece.candidates) {
            const Fold otherFold(piece.surface, other.triangle, other.corner);
            VEQTYV3Vector arm = otherFold.middle - fold.middle;
            const double distance = arm.Normalize();
            VEQTYV3Vector normal = Cross(fold.direction, arm);
            if (!(normal.Normalize() > 1e-3)) continue;  // on the same line
            const bool holdsOther = std::abs(Dot(normal, otherFold.a - fold.middle)) <= flatness * distance &&
                                    std::abs(Dot(normal, otherFold.b - fold.middle)) <= flatness * distance;
            if (holdsOther && otherFold.IsResolvedBy(normal)) joining.push_back({distance, normal});
        }
        const auto isNearer = [](const auto& a, const auto& b) { return a.first < b.first; };
        std::stable_sort(joining.begin(), joining.end(), isNearer);
        for (std::size_t i = 0; i < joining.size() && planes.size() <= mostJoining; ++i)
            add(joining[i].second);
    }
    if (mode_ >= PrincipalDirections) {
        const VEQTYV3x3Matrix axes = MakeBoxTree(piece.hull).GetNodes()[0].placement.GetMatrix();
        for (int i = 0; i < 3; ++i)
            add(Cross(axes.GetColumn(i), fold.direction));
    }
    return planes;
}
