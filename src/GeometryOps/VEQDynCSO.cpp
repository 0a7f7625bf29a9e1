/*
 * Finds vertices of the difference A − B by asking each shape for a support point and bringing
 * both into the frame of A. Set comes first: it keeps pointers to the shapes, which must outlive
 * the queries, and stores the margins that both queries take off. GetSupport starts from a
 * direction alone, while Follow moves a vertex already found.
 */
#include "GeometryOps/VEQDynCSO.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynShape.h"

namespace {

/// Meshes may have lost their vertices since they were measured.
bool HasSupportPoints(const VEQDynShape& shape, double diameter) {
    const bool mayBeEmpty = shape.GetKind() == eMesh || shape.GetKind() == eVirtualShape;
    if (!mayBeEmpty && diameter > 0.0 && shape.IsConvex()) return true;
    VEQDynSupportMappingData record;
    return shape.GetSupportPoint({1, 0, 0}, record) == TYVDynSuccess && std::isfinite(record.point.SquareNorm());
}

}  // namespace

bool VEQDynCSO::Set(const VEQDynShape& a, const VEQDynShape& b, const VEQTYVTransformation& placementOfB) {
    a_ = &a;
    b_ = &b;
    placementOfB_ = placementOfB;
    marginA_ = a.GetRounding();
    marginB_ = b.GetRounding();
    hasRimsA_ = a.HasRims();
    hasRimsB_ = b.HasRims();
    const double sizeOfA = a.GetDiameter(), sizeOfB = b.GetDiameter();
    const auto [smaller, larger] = std::minmax({sizeOfA, sizeOfB});
    size_ = smaller + larger + placementOfB.GetVector().Norm();
    // A shape of no extent does not count: diameters 0 and 2 give 2, and only two zeros give 0.
    smallerSize_ = smaller > 0.0 ? smaller : larger;
    // Turning (1, 1, 1) sums each row of the matrix, so a single entry that is not finite spoils
    // the check below.
    const VEQTYV3Vector turned = placementOfB.GetMatrix() * VEQTYV3Vector(1, 1, 1);
    return std::isfinite(size_ + turned.SquareNorm()) && HasSupportPoints(a, sizeOfA) && HasSupportPoints(b, sizeOfB);
}

VEQDynCSOVertex VEQDynCSO::GetSupport(const VEQTYV3Vector& direction) const {
    VEQDynSupportMappingData record;
    a_->GetSupportPoint(direction, record);
    // Back from the surface to the core, which needs a unit direction: a ball of radius 2 around
    // the origin gives (2, 0, 0) − 2 · (1, 0, 0), its centre.
    const VEQTYV3Vector pointA = record.point - marginA_ * direction;
    // A − B reaches farthest where B reaches farthest the opposite way.
    const VEQTYV3Vector directionInB = -placementOfB_.GetMatrix().MultTranspose(direction);
    b_->GetSupportPoint(directionInB, record);
    const VEQTYV3Vector pointB = placementOfB_ * VEQTYV3Point(record.point - marginB_ * directionInB);
    return {pointA - pointB, pointA, pointB, direction};
}

VEQDynCSOVertex VEQDynCSO::Follow(const VEQDynCSOVertex& vertex, const VEQTYV3Vector& direction) const {
    const auto follow = [](const VEQDynShape& shape, double margin, const VEQTYV3Vector& core,
                           const VEQTYV3Vector& from, const VEQTYV3Vector& to) {
        // The margin goes back on along the old direction and comes off along the new one, so a
        // core point goes in and comes out.
        return shape.FollowSupportPoint(core + margin * from, from, to) - margin * to;
    };
    VEQDynCSOVertex followed = vertex;
    followed.direction = direction;
    if (hasRimsA_) followed.pointA = follow(*a_, marginA_, vertex.pointA, vertex.direction, direction);
    if (hasRimsB_) {
        const VEQTYV3x3Matrix& axes = placementOfB_.GetMatrix();
        const VEQTYV3Vector core = axes.MultTranspose(vertex.pointB - placementOfB_.GetVector());
        const VEQTYV3Vector from = -axes.MultTranspose(vertex.direction), to = -axes.MultTranspose(direction);
        followed.pointB = placementOfB_ * VEQTYV3Point(follow(*b_, marginB_, core, from, to));
    }
    followed.w = followed.pointA - followed.pointB;
    return followed;
}
