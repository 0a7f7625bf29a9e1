#include "Shapes/Meshes/MeshClosestPoint.h"

#include <algorithm>
#include <numbers>

namespace {

VEQTYV3Vector FindOnSegment(const VEQTYV3Vector& p, const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    const VEQTYV3Vector along = b - a;
    const double s = Dot(p - a, along) / along.SquareNorm();
    if (!(s > 0.0)) return a;  // also where the segment has no length
    return s < 1.0 ? a + s * along : b;
}

VEQTYV3Vector FindOnTriangle(const VEQTYV3Vector& p, const VEQTYV3Vector (&corners)[3]) {
    const VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
    const double square = normal.SquareNorm();
    const auto isInside = [&](int k) {
        return Dot(Cross(corners[(k + 1) % 3] - corners[k], p - corners[k]), normal) >= 0.0;
    };
    if (square > 0.0 && isInside(0) && isInside(1) && isInside(2))
        return p - normal * (Dot(p - corners[0], normal) / square);

    VEQTYV3Vector nearest = FindOnSegment(p, corners[0], corners[1]);
    for (int k = 1; k < 3; ++k) {
        const VEQTYV3Vector other = FindOnSegment(p, corners[k], corners[(k + 1) % 3]);
        if ((p - other).SquareNorm() < (p - nearest).SquareNorm()) nearest = other;
    }
    return nearest;
}

/// Angle that a triangle takes up around one of its points: all of it inside, half at an edge.
double GetAngleAt(const VEQTYV3Vector& point, const VEQTYV3Vector (&corners)[3], double squareTolerance) {
    for (int k = 0; k < 3; ++k) {
        if ((corners[k] - point).SquareNorm() <= squareTolerance)
            return (corners[(k + 1) % 3] - corners[k]).AngleTo(corners[(k + 2) % 3] - corners[k]);
    }
    for (int k = 0; k < 3; ++k) {
        if ((FindOnSegment(point, corners[k], corners[(k + 1) % 3]) - point).SquareNorm() <= squareTolerance)
            return std::numbers::pi;
    }
    return 2.0 * std::numbers::pi;
}

}  // namespace

double ClosestPlace::Try(const VEQTYV3Vector (&corners)[3]) {
    const VEQTYV3Vector point = FindOnTriangle(p_, corners);
    if (const double squareDistance = (p_ - point).SquareNorm(); squareDistance < squareDistance_) {
        squareDistance_ = squareDistance;
        point_ = point;
        isFound_ = true;
    }
    return squareDistance_;
}

double SurfaceNormal::Add(const VEQTYV3Vector (&corners)[3]) {
    if ((FindOnTriangle(point_, corners) - point_).SquareNorm() <= squareTolerance_) {
        VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
        if (normal.Normalize() > 0.0) sum_ += GetAngleAt(point_, corners, squareTolerance_) * normal;
    }
    return squareTolerance_;
}
