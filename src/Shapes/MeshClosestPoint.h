#pragma once

#include <limits>

#include "Support/VEQTYV3Vector.h"

class VEQDynMesh;

/// Nearest place of a mesh to a point, found by trying triangles. The sign of the distance follows from the normal of
/// the face, edge or vertex that holds the place (Bærentzen and Aanæs, Signed distance computation using the angle
/// weighted pseudonormal, 2005).
class MeshClosestPoint {
public:
    MeshClosestPoint(const VEQDynMesh& mesh, const VEQTYV3Vector& p) : mesh_(mesh), p_(p) {}

    /// Returns the square of the distance within which a triangle may still change the answer.
    double Try(int t);
    double Try(int t, const VEQTYV3Vector (&corners)[3]);

    bool IsFound() const { return place_.triangle >= 0; }
    const VEQTYV3Vector& GetPoint() const { return place_.point; }
    /// Negative behind the surface.
    double GetSignedDistance() const;

private:
    struct Place {
        int triangle = -1;
        int a = -1, b = -1;  // the edge that holds it, a < b, or twice the vertex; −1 inside the triangle
        VEQTYV3Vector point;
    };
    /// Height of the point over the surface at a place, measured along the normal there.
    double GetHeight(const Place& place) const;

    const VEQDynMesh& mesh_;
    VEQTYV3Vector p_;
    Place place_;
    double squareDistance_ = std::numeric_limits<double>::infinity();
};
