/*
 * Answers geometric queries on a cylinder. Point queries reduce a point to its distance from the
 * axis and its height and compare these with radius and half-height. Support records name rims
 * only, so FindSupportFeature works out disk or side from the rims that meet. The setters release
 * the mesh and report a change only when the value differs.
 */
#include "Shapes/VEQDynCylinder.h"

#include <algorithm>

#include "Shapes/FlatRim.h"

namespace {

double DistanceFromAxis(const VEQTYV3Vector& point) {
    return std::hypot(point.x, point.y);
}

}  // namespace

void VEQDynCylinder::SetHalfHeight(double halfHeight) {
    if (std::exchange(halfHeight_, halfHeight) == halfHeight) return;
    GetMetaData().ReleaseMesh();
    NotifyChange();
}

void VEQDynCylinder::SetRadius(double radius) {
    if (std::exchange(radius_, radius) == radius) return;
    GetMetaData().ReleaseMesh();
    NotifyChange();
}

bool VEQDynCylinder::IsPointInCylinder(const VEQTYV3Vector& point, double tolerance) const {
    return halfHeight_ + tolerance > std::abs(point.z) && radius_ + tolerance > DistanceFromAxis(point);
}

int VEQDynCylinder::IsPointOnCircle(const VEQTYV3Vector& point, double tolerance) const {
    const bool isOn = tolerance > std::abs(std::abs(point.z) - halfHeight_) &&
                      tolerance > std::abs(DistanceFromAxis(point) - radius_);
    // Height 0 passes the test above only if the half-height is below the tolerance; then neither
    // rim can be told from the other.
    return !isOn ? 0 : point.z > 0.0 ? topRim : point.z < 0.0 ? bottomRim : 0;
}

int VEQDynCylinder::IsPointOnDisk(const VEQTYV3Vector& point, double tolerance) const {
    const bool isOn =
        tolerance > std::abs(std::abs(point.z) - halfHeight_) && radius_ + tolerance > DistanceFromAxis(point);
    return !isOn ? 0 : point.z > 0.0 ? topDisk : point.z < 0.0 ? bottomDisk : 0;
}

int VEQDynCylinder::IsPointOnSide(const VEQTYV3Vector& point, double tolerance) const {
    const bool isOn =
        halfHeight_ + tolerance > std::abs(point.z) && tolerance > std::abs(DistanceFromAxis(point) - radius_);
    return isOn ? side : 0;
}

TYVDynHRESULT VEQDynCylinder::GetNormal(const VEQTYV3Vector& point, int featureId, double tolerance,
                                        VEQTYV3Vector& normal) const {
    const double rho = DistanceFromAxis(point);
    const bool hasRadial = rho > tolerance, hasAxial = std::abs(point.z) > tolerance;
    const VEQTYV3Vector radial = hasRadial ? VEQTYV3Vector(point.x / rho, point.y / rho, 0) : VEQTYV3Vector(0, 0, 1);
    const VEQTYV3Vector axial(0, 0, point.z < -tolerance ? -1 : 1);

    const bool isOnDiskPlane = std::abs(std::abs(point.z) - halfHeight_) <= tolerance;
    const bool isOnRim = isOnDiskPlane && std::abs(rho - radius_) <= tolerance;
    // On a rim the id decides: ids under 7 get the mean, a disk id the axial and the side id the
    // radial direction. The mean is no unit vector: (1, 0, 0) and (0, 0, 1) give (0.5, 0, 0.5), of
    // length 0.71.
    if (isOnRim && featureId < bottomDisk) {
        normal = !hasAxial ? radial : !hasRadial ? axial : (radial + axial) / 2.0;
        return TYVDynSuccess;
    }
    const bool isDisk = isOnDiskPlane && !(isOnRim && featureId == side);
    normal = isDisk ? axial : radial;
    // Near the axis the side, and near height 0 a disk, has no clear direction: the call fails,
    // though normal has been written.
    return (isDisk ? hasAxial : hasRadial) ? TYVDynSuccess : TYVDynFailure;
}

TYVDynHRESULT VEQDynCylinder::GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const {
    return GetNormal(record.point, record.featureId, std::numeric_limits<float>::epsilon(), normal);
}

VEQDynSupportFeature VEQDynCylinder::FindSupportFeature(const VEQTYV3Vector& point,
                                                        const VEQDynSupportMappingData* const (&records)[3],
                                                        double tolerance) const {
    const VEQDynSupportMappingData* distinct[3];
    const int n = GetDistinctRecords(records, tolerance, distinct);
    if (n == 0) return {};
    VEQDynSupportFeature feature;
    for (int i = 0; i < n; ++i)
        feature.vertices[i] = distinct[i]->featureId;
    // With several records any rim id would do, as GetNormal takes top or bottom from the point.
    // On failure the vertices are set but the id is not.
    if (GetNormal(point, n == 1 ? feature.vertices[0] : bottomRim, tolerance, feature.normal) != TYVDynSuccess)
        return feature;

    const auto nbOnBottom = std::count(feature.vertices, feature.vertices + n, bottomRim);
    // Rims 1, 1, 4 mean the side, 1, 1 the bottom disk and 4, 4 the top disk.
    feature.id = n == 1 ? feature.vertices[0] : nbOnBottom == n ? bottomDisk : nbOnBottom == 0 ? topDisk : side;
    return feature;
}

void VEQDynCylinder::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const double radial = std::hypot(direction.x, direction.y);
    face.corners.clear();
    // More than 45° from the axis the side is the face, otherwise a disk. The test also keeps
    // radial above 0 for the division.
    if (radial > std::abs(direction.z)) {
        const VEQTYV3Vector farthest = VEQTYV3Vector(direction.x, direction.y, 0) * (radius_ / radial),
                            end(0, 0, halfHeight_);
        face.corners.push_back({farthest - end, -1, bottomRim, side});
        face.corners.push_back({farthest + end, -1, topRim, side});
        face.id = side;
        return;
    }
    const bool isBottom = direction.z < 0.0;
    FlatRim{radius_, isBottom ? -halfHeight_ : halfHeight_, isBottom ? bottomRim : topRim}.AddTo(face, direction);
    face.id = isBottom ? bottomDisk : topDisk;
}

std::optional<VEQDynClearance> VEQDynCylinder::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    const double rho = DistanceFromAxis(point);
    const VEQTYV3Vector radial = rho > 0.0 ? VEQTYV3Vector(point.x / rho, point.y / rho, 0) : VEQTYV3Vector(1, 0, 0);
    const VEQTYV3Vector axial(0, 0, point.z > 0.0 ? 1 : -1);
    const double beyondSide = rho - radius_, beyondDisk = std::abs(point.z) - halfHeight_;
    // With radius 1 and half-height 2 the point (4, 0, 6) is 3 past the side and 4 past the disk:
    // distance 5, normal (0.6, 0, 0.8).
    if (outside && beyondSide > 0.0 && beyondDisk > 0.0) {  // past a rim
        const double distance = std::hypot(beyondSide, beyondDisk);
        return VEQDynClearance{distance, (radial * beyondSide + axial * beyondDisk) / distance};
    }
    // The larger value belongs to the nearer face: with radius 1 and half-height 2 the point (0.5,
    // 0, 0) gives −0.5 for the side and −2 for the disk, so the side counts.
    const VEQDynClearance clearance =
        beyondDisk >= beyondSide ? VEQDynClearance{beyondDisk, axial} : VEQDynClearance{beyondSide, radial};
    return outside ? clearance : -clearance;
}
