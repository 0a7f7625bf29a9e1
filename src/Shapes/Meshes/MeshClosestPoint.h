#pragma once

#include <cmath>
#include <limits>
#include <optional>

#include "Support/VEQTYV3Vector.h"

/// Finds the place of some triangles that is nearest to a point.
class ClosestPlace {
public:
    /// Only places nearer than the reach count.
    explicit ClosestPlace(const VEQTYV3Vector& p, double reach = std::numeric_limits<double>::infinity())
        : p_(p), squareDistance_(reach * reach) {}

    /// Returns the square of the distance within which a triangle may still change the answer.
    double Try(const VEQTYV3Vector (&corners)[3]);

    bool IsFound() const { return isFound_; }
    const VEQTYV3Vector& GetPoint() const { return point_; }
    double GetSquareDistance() const { return squareDistance_; }

private:
    VEQTYV3Vector p_, point_;
    double squareDistance_;
    bool isFound_ = false;
};

/// Normal of a surface at one of its points, also where faces meet: the mean of their normals weighted with the angles
/// that they take up there. A point lies outside when it looks at its closest place along this normal (Bærentzen and
/// Aanæs, Signed distance computation using the angle weighted pseudonormal, 2005).
class SurfaceNormal {
public:
    /// Corners and edges within the tolerance of the point count as one, so that faces with vertices of their own meet.
    SurfaceNormal(const VEQTYV3Vector& point, double tolerance)
        : point_(point), squareTolerance_(tolerance * tolerance) {}

    /// Takes the triangle into account if it touches the point. Returns the square of the tolerance.
    double Add(const VEQTYV3Vector (&corners)[3]);
    /// Of any length.
    const VEQTYV3Vector& Get() const { return sum_; }

private:
    VEQTYV3Vector point_, sum_;
    double squareTolerance_;
};

/// Place of a surface that is nearest to a point.
struct SurfacePlace {
    double distance;  // negative behind the surface
    VEQTYV3Vector point;
    VEQTYV3Vector normal;  // unit, away from the surface; on it the mean of the faces there
};

/// Nothing where the surface does not come within the reach.
/// `visitNear(place, reach, visit)` calls `visit(corners)`, which returns the square of the distance within which
/// triangles still matter, for all triangles that may lie that near to the place.
template <class VisitNear>
std::optional<SurfacePlace> FindNearestPlace(const VEQTYV3Vector& p, double reach, double tolerance,
                                             VisitNear visitNear) {
    ClosestPlace place(p, reach);
    visitNear(p, reach, [&](const VEQTYV3Vector(&corners)[3]) { return place.Try(corners); });
    if (!place.IsFound()) return {};

    SurfaceNormal normal(place.GetPoint(), tolerance);
    visitNear(place.GetPoint(), tolerance, [&](const VEQTYV3Vector(&corners)[3]) { return normal.Add(corners); });
    const VEQTYV3Vector way = p - place.GetPoint();
    const double side = Dot(way, normal.Get()) < 0.0 ? -1.0 : 1.0, distance = way.Norm();
    VEQTYV3Vector outward = distance > tolerance ? side * way : normal.Get();
    outward.Normalize();
    return SurfacePlace{side * distance, place.GetPoint(), outward};
}
