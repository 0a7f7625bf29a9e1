#include "Shapes/MeshClosestPoint.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "Shapes/VEQDynMesh.h"

namespace {

constexpr double tieMargin = 2e-6;  // of the square of the distance

/// Place of a triangle that is nearest to a point: on the edge between two corners, at a corner (given twice), or
/// inside the triangle (−1).
struct LocalPlace {
    int a = -1, b = -1;
    VEQTYV3Vector point;
};

LocalPlace FindPlace(const VEQTYV3Vector& p, const VEQTYV3Vector (&corners)[3]) {
    const VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
    const double square = normal.SquareNorm();
    const auto isInside = [&](int k) {
        return Dot(Cross(corners[(k + 1) % 3] - corners[k], p - corners[k]), normal) >= 0.0;
    };
    if (square > 0.0 && isInside(0) && isInside(1) && isInside(2))
        return {-1, -1, p - normal * (Dot(p - corners[0], normal) / square)};

    LocalPlace nearest;
    double smallest = std::numeric_limits<double>::infinity();
    for (int k = 0; k < 3; ++k) {
        const int next = (k + 1) % 3;
        const VEQTYV3Vector along = corners[next] - corners[k];
        const double s = Dot(p - corners[k], along) / along.SquareNorm();
        LocalPlace place{k, next, corners[k] + s * along};
        if (!(s > 0.0)) place = {k, k, corners[k]};  // also where the edge has no length
        if (s >= 1.0) place = {next, next, corners[next]};
        if (const double squareDistance = (p - place.point).SquareNorm(); squareDistance < smallest) {
            smallest = squareDistance;
            nearest = place;
        }
    }
    return nearest;
}

}  // namespace

double MeshClosestPoint::Try(int t) {
    VEQTYV3Vector corners[3];
    if (mesh_.GetTriangleCorners(t, corners) != TYVDynSuccess) return squareDistance_ * (1.0 + tieMargin);
    return Try(t, corners);
}

double MeshClosestPoint::Try(int t, const VEQTYV3Vector (&corners)[3]) {
    const double squareReach = squareDistance_ * (1.0 + tieMargin);
    const LocalPlace local = FindPlace(p_, corners);
    const double squareDistance = (p_ - local.point).SquareNorm();
    int v[3];
    if (!(squareDistance <= squareReach) || mesh_.GetOrientedTriangle(t, v) != TYVDynSuccess) return squareReach;
    Place place{t, -1, -1, local.point};
    if (local.a >= 0) std::tie(place.a, place.b) = std::minmax(v[local.a], v[local.b]);

    // Where faces meet in vertices of their own, each knows the normal of its side only. The face that looks at the
    // point most directly tells the right sign.
    const bool isTie = squareDistance >= squareDistance_ * (1.0 - tieMargin);
    const bool isSamePlace = place.a >= 0 && place.a == place_.a && place.b == place_.b;
    if (isTie && (isSamePlace || std::abs(GetHeight(place)) <= std::abs(GetHeight(place_)) * (1.0 + tieMargin)))
        return squareReach;
    place_ = place;
    squareDistance_ = squareDistance;
    return squareDistance_ * (1.0 + tieMargin);
}

double MeshClosestPoint::GetHeight(const Place& place) const {
    VEQTYV3Vector normal;
    const TYVDynHRESULT status = place.a < 0          ? TYVDynFailure
                                 : place.a == place.b ? mesh_.GetVertexNormal(place.a, normal)
                                                      : mesh_.GetEdgeNormal(place.a, place.b, normal);
    if (status != TYVDynSuccess) mesh_.GetTriangleNormal(place.triangle, normal);
    return Dot(p_ - place.point, normal);
}

double MeshClosestPoint::GetSignedDistance() const {
    const double distance = std::sqrt(squareDistance_);
    return GetHeight(place_) < 0.0 ? -distance : distance;
}
