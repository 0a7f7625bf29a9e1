#pragma once

#include "Shapes/VEQDynShape.h"

/// Point of the difference A − B of two shapes, with the points of A and B that make it; all in the frame of A.
struct VEQDynCSOVertex {
    VEQTYV3Vector w;  // pointA − pointB
    VEQTYV3Vector pointA;
    VEQTYV3Vector pointB;
    VEQTYV3Vector direction;  // along which it is the farthest
};

/// Configuration-space obstacle: the set of all differences between a point of A and a point of B, in the frame of A.
/// The shapes overlap when it holds the origin, and their distance is its distance from the origin.
///
/// Round shapes lie around a core: a ball around its centre, a capsule around its axis. The difference is that of the
/// cores, and the margins, by which the shapes reach further, are added to the result. So round shapes are as exact as
/// flat ones.
class VEQDynCSO {
public:
    VEQDynCSO() = default;
    /// False when one of the shapes has no support points or the placement is not finite.
    bool Set(const VEQDynShape& a, const VEQDynShape& b, const VEQTYVTransformation& placementOfB);

    /// Farthest vertex along a unit direction.
    VEQDynCSOVertex GetSupport(const VEQTYV3Vector& direction) const;
    /// The vertex between the same features of both shapes for another direction nearby. It is the farthest one of
    /// these features, not always of all.
    VEQDynCSOVertex Follow(const VEQDynCSOVertex& vertex, const VEQTYV3Vector& direction) const;
    /// Else vertices stay where they are as long as they are the farthest.
    bool HasRims() const { return hasRimsA_ || hasRimsB_; }
    /// As a capsule with ends of two radii: where a vertex is depends on the direction that it has been found along.
    bool HasRoundRims() const { return (hasRimsA_ && marginA_ > 0.0) || (hasRimsB_ && marginB_ > 0.0); }

    void MoveB(const VEQTYV3Vector& way) { placementOfB_.SetVector(placementOfB_.GetVector() + way); }

    const VEQTYVTransformation& GetPlacementOfB() const { return placementOfB_; }
    double GetMarginA() const { return marginA_; }
    double GetMarginB() const { return marginB_; }
    /// Length that rounding errors are in proportion to.
    double GetSize() const { return size_; }
    /// Size of the smaller shape: no overlap is much deeper.
    double GetSmallerSize() const { return smallerSize_; }

private:
    const VEQDynShape* a_ = nullptr;
    const VEQDynShape* b_ = nullptr;
    VEQTYVTransformation placementOfB_;
    double marginA_ = 0.0;
    double marginB_ = 0.0;
    bool hasRimsA_ = false;
    bool hasRimsB_ = false;
    double size_ = 0.0;
    double smallerSize_ = 0.0;
};
