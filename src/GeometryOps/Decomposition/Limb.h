#pragma once

#include <array>
#include <span>
#include <vector>

#include "GeometryOps/Bounds/BoundingBall.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynMesh;

/// Part of a mesh around one edge of a skeleton, to which simple shapes are fitted. Balls are given in the mesh frame;
/// the hull of two balls is a capsule.
class Limb {
public:
    /// Measures the limb along the given axes, else along its own principal ones.
    Limb(const VEQDynMesh& mesh, std::span<const int> triangles, const VEQTYV3x3Matrix* axes = nullptr);

    bool IsEmpty() const { return triangles_.empty(); }
    /// Box around the limb, centred on the origin of the placement, the longest side along z and the shortest along x.
    const VEQTYVTransformation& GetPlacement() const { return placement_; }
    const VEQTYV3Vector& GetHalfExtents() const { return halfExtents_; }
    double GetLength() const { return 2.0 * halfExtents_.z; }
    /// Half the diagonal of the box's cross-section.
    double GetRadius() const { return std::hypot(halfExtents_.x, halfExtents_.y); }

    // Shapes around the surface

    /// A row of balls, one around each slice of equal width.
    std::vector<BoundingBall> FindBallsAround(int count) const;
    /// The smallest capsule along the axis of the box.
    std::array<BoundingBall, 2> FindCapsuleAround() const;

    // Shapes inside the mesh; none where the mesh does not enclose the limb

    /// Balls along the limb, one after another in the longest gap that is left.
    std::vector<BoundingBall> FindBallsInside(int mostBalls) const;
    /// Around a part of the axis from a to b, such as an edge of the skeleton. Without radius when there is none.
    std::array<BoundingBall, 2> FindCapsuleInside(const VEQTYV3Point& a, const VEQTYV3Point& b) const;

    /// Largest ball around a point that does not reach through the surface of the mesh, −1 for a point outside.
    static double CalcSphereRadius(const VEQDynMesh& mesh, const VEQTYV3Point& centre, VEQTYV3Vector& nearest);
    /// Moves the centre away from the surface as long as the ball grows and stays inside the ball that the radius
    /// bounds. The result has radius −1 when it begins outside the mesh.
    static BoundingBall InflateSphere(const VEQDynMesh& mesh, const BoundingBall& bound);

    /// Frame in which limbs that look alike do so, up to a reflection at its xy plane: x from a to b, y towards the
    /// given direction or, where that tells nothing, to where the limb bulges.
    VEQTYVTransformation FindOwnFrame(const VEQTYV3Point& a, const VEQTYV3Point& b, const VEQTYV3Vector& side) const;

private:
    std::vector<VEQTYV3Point> CutSlice(double from, double to) const;

    const VEQDynMesh& mesh_;
    VEQTYVTransformation placement_;
    VEQTYV3Vector halfExtents_;
    std::vector<std::array<VEQTYV3Point, 3>> triangles_;  // in the frame of the box
};
