/*
 * Keeps the dimensions of a capsule with two radii and answers geometric queries on it.
 * SetDimensions derives the sine and cosine of the side's slope; the queries build on these, so
 * all five numbers must change together. A query first decides whether a point belongs to the side
 * or to one of the balls, then works with the side's slope or with the distance from that ball's
 * centre.
 */
#include "Shapes/VEQDynCapsule.h"

#include <algorithm>

VEQDynCapsule::VEQDynCapsule(VEQMemAllocator& allocator, double halfLength, double radius1, double radius2)
    : VEQDynShape(allocator, eCapsule) {
    SetDimensions(halfLength, radius1, radius2);
}

void VEQDynCapsule::SetDimensions(double halfLength, double radius1, double radius2) {
    const std::array former{halfLength_, radius1_, radius2_};
    radius1_ = std::abs(radius1);
    radius2_ = std::abs(radius2);
    const double difference = radius1_ - radius2_;
    // Radii 3 and 1 with half-length 0.5 differ by 2, at least twice 0.5, so the half-length
    // becomes 2 and the sine 2 / 4 = 0.5. Unless both radii are 0, the sine then stays between −1
    // and 1, as the root below needs.
    halfLength_ = std::abs(difference) >= 2.0 * halfLength ? (radius1_ + radius2_) / 2.0 : halfLength;
    sine_ = difference / (2.0 * halfLength_);
    cosine_ = std::sqrt(1.0 - sine_ * sine_);
    // Compared only after sine and cosine are set, since the constructor comes through here before
    // they have a value.
    if (std::array{halfLength_, radius1_, radius2_} == former) return;
    GetMetaData().ReleaseMesh();
    NotifyChange();
}

VEQTYV3Vector VEQDynCapsule::GetSideNormal(const VEQTYV3Vector& point) const {
    const double rho = std::sqrt(point.x * point.x + point.y * point.y);
    return rho > 0.0 ? VEQTYV3Vector(cosine_ * point.x / rho, cosine_ * point.y / rho, sine_) : VEQTYV3Vector(1, 0, 0);
}

VEQTYV3Vector VEQDynCapsule::GetEndNormal(const VEQTYV3Vector& point) const {
    // Points of either end lie beyond their own seam, so the upper seam alone tells the ends
    // apart. The epsilon keeps a top point that rounding puts just under the seam with the top
    // ball.
    const bool isBottom = point.z - GetUpperSeam() <= -std::numeric_limits<float>::epsilon();
    VEQTYV3Vector normal = point - VEQTYV3Vector(0, 0, isBottom ? -halfLength_ : halfLength_);
    normal.Normalize();
    return normal;
}

VEQTYV3Vector VEQDynCapsule::GetNormal(const VEQTYV3Vector& point) const {
    return point.z >= GetLowerSeam() && point.z <= GetUpperSeam() ? GetSideNormal(point) : GetEndNormal(point);
}

bool VEQDynCapsule::IsPointInside(double x, double y, double z, double tolerance) const {
    const double rhoSquare = x * x + y * y;
    const double r1 = radius1_ + tolerance, r2 = radius2_ + tolerance;
    if (r1 * r1 >= (z + halfLength_) * (z + halfLength_) + rhoSquare) return true;
    if (r2 * r2 >= (z - halfLength_) * (z - halfLength_) + rhoSquare) return true;

    const double lower = sine_ * r1 - halfLength_, upper = sine_ * r2 + halfLength_;
    if (z < lower || z > upper) return false;
    // For radii 3 and 1 and half-length 2 the seams lie at −0.5 and 2.5 without tolerance; at
    // height 1 the radius is 0.866 · (3 − 2 · 1.5 / 3) = 1.73.
    const double sideRadius = cosine_ * (radius1_ - (radius1_ - radius2_) * (z - lower) / (upper - lower));
    return sideRadius * sideRadius >= rhoSquare;
}

int VEQDynCapsule::ClassifyPoint(const VEQTYV3Vector& point, double tolerance) const {
    const auto isOnEnd = [&](double height, double radius) {
        return tolerance > std::abs(radius - (point - VEQTYV3Vector(0, 0, height)).Norm());
    };
    const double lower = GetLowerSeam(), upper = GetUpperSeam();
    // The side is tried first, so a point on a seam counts as side, not as end.
    if (point.z >= lower - tolerance && point.z <= upper + tolerance &&
        tolerance > std::abs(GetDistanceFromSide(std::hypot(point.x, point.y), point.z)))
        return side;
    if (point.z >= upper - tolerance && isOnEnd(halfLength_, radius2_)) return topEnd;
    if (point.z <= lower + tolerance && isOnEnd(-halfLength_, radius1_)) return bottomEnd;
    return 0;
}

VEQDynSupportFeature VEQDynCapsule::FindSupportFeature(const VEQTYV3Vector& point,
                                                       const VEQDynSupportMappingData* const (&records)[3],
                                                       double tolerance) const {
    const VEQDynSupportMappingData* distinct[3];
    const int n = GetDistinctRecords(records, tolerance, distinct);
    if (n == 0) return {};
    VEQDynSupportFeature feature;
    for (int i = 0; i < n; ++i)
        feature.vertices[i] = distinct[i]->featureId;
    feature.normal = GetNormal(point);
    const bool isOneEnd =
        std::all_of(feature.vertices, feature.vertices + n, [&](int id) { return id == feature.vertices[0]; });
    feature.id = isOneEnd ? feature.vertices[0] : ClassifyPoint(point, tolerance);
    return feature;
}

/// A capsule that leans by more than a quarter of a degree touches with its end only.
void VEQDynCapsule::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    constexpr double leaning = 0.99999;
    const VEQTYV3Vector normal = GetSideNormal(direction), end(0, 0, halfLength_);
    if (Dot(normal, direction) < leaning) return VEQDynShape::GetSupportFace(direction, face);
    face.corners.clear();
    face.corners.push_back({radius1_ * normal - end, -1, bottomEnd, side});
    face.corners.push_back({radius2_ * normal + end, -1, topEnd, side});
    face.id = side;
}

std::optional<VEQDynClearance> VEQDynCapsule::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    const double rho = std::sqrt(point.x * point.x + point.y * point.y);
    // Height where the normal of the side through the point meets the axis, times the cosine.
    const double foot = cosine_ * point.z - sine_ * rho;
    VEQDynClearance clearance;
    // The foot decides, not the height. With radii 3 and 1 and half-length 2 the point (4, 0, 0)
    // lies between the seams, yet its foot is −2, beyond −1.73, so the bottom ball is nearest, at
    // √20 − 3 = 1.47.
    if (std::abs(foot) <= cosine_ * halfLength_) {
        clearance = {GetDistanceFromSide(rho, point.z), GetSideNormal(point)};
    } else {
        const VEQTYV3Vector arm = point - VEQTYV3Vector(0, 0, std::copysign(halfLength_, foot));
        const double distance = arm.Norm();
        clearance = {distance - (foot > 0.0 ? radius2_ : radius1_),
                     distance > 0.0 ? arm / distance : VEQTYV3Vector(1, 0, 0)};
    }
    return outside ? clearance : -clearance;
}
