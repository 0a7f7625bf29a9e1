#pragma once

#include "GeometryOps/Decomposition/SurfacePiece.h"

/// Normal of a triangle and the least of its heights. Both are zero for one so slender that its normal says nothing.
struct TriangleShape {
    TriangleShape(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c);

    VEQTYV3Vector normal;  // unit length
    double height;
};

struct FaceNormal {
    VEQTYV3Vector direction;  // outward, unit length; zero for a sliver among slivers
    double doubt = 0.0;       // angle by which rounding may have turned it
};

/// For each triangle of a surface whose vertices may be off by a tolerance.
std::vector<FaceNormal> GetFaceNormals(const SurfacePiece& surface, double tolerance);

/// Edge of a surface and the faces that meet there.
class Fold {
public:
    Fold(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const FaceNormal& face1, const FaceNormal& face2);
    /// At the open border of a sheet; material may be missing there, too.
    Fold(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const FaceNormal& face);

    /// The first face runs from a to b.
    const VEQTYV3Vector& GetA() const { return a_; }
    const VEQTYV3Vector& GetB() const { return b_; }
    VEQTYV3Vector GetMiddle() const { return (a_ + b_) * 0.5; }
    /// From a to b, unit length.
    const VEQTYV3Vector& GetDirection() const { return direction_; }
    bool IsBorder() const { return isBorder_; }

    bool IsInward() const { return isBorder_ || sine_ < -roundingAngle; }
    /// Whether that is no matter of rounding.
    bool IsClearlyInward() const { return isBorder_ || sine_ < -doubt_; }
    /// Into the room between the faces; along the face at a border. Zero where faces lie on each other.
    VEQTYV3Vector GetOutward() const;
    /// Normal of the plane through the edge that halves the angle between the faces; at a border the plane stands
    /// upright on the face. Not of unit length.
    VEQTYV3Vector GetBisector() const { return isBorder_ ? normal2_ : normal1_ - normal2_; }
    /// Whether a plane through the edge leaves no inward fold behind: it runs into the material between the planes of
    /// both faces. One that runs too close to a face is of no use either: it shaves off slices.
    bool IsResolvedBy(const VEQTYV3Vector& planeNormal) const;

private:
    static constexpr double roundingAngle = 0x1p-23;  // faces that differ by less lie in one plane

    VEQTYV3Vector a_, b_;
    VEQTYV3Vector direction_;
    VEQTYV3Vector normal1_, normal2_;  // outward; the second one points away from the face at a border
    double sine_;                      // of the angle from one normal to the other, negative where the edge is a groove
    double doubt_;                     // angle by which rounding may have turned the faces
    bool isBorder_;
};
