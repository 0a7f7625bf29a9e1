#pragma once

#include "Collision/VEQDynCDContact.h"
#include "Shapes/VEQDynShape.h"

/// How the surface of a convex shape has moved a little from one placement to another. One that is round about its axis
/// looks the same however it has turned about that.
class SurfaceWay {
public:
    /// Not of all round shapes.
    static bool Knows(const VEQDynShape& shape);
    SurfaceWay(const VEQDynShape& shape, const VEQTYVTransformation& from, const VEQTYVTransformation& to);

    /// Of the surface at a point, where it looks outward so. That of a ball goes with its centre.
    VEQTYV3Vector Get(const VEQTYV3Vector& point, const VEQTYV3Vector& outward) const {
        return way_ + Cross(turn_, point - radius_ * outward - from_);
    }
    /// Whether it bends there, from 0 to 1.
    double MeasureRoundness(const VEQTYV3Vector& outward) const {
        return radius_ > 0.0 ? 1.0 : Cross(axis_, outward).SquareNorm();
    }

private:
    VEQTYV3Vector from_, way_, turn_;
    VEQTYV3Vector axis_;   // 0: none
    double radius_ = 0.0;  // of a capsule
};

/// Lets a contact go on with two surfaces that may roll on each other. It stays below the middle of a round one: left
/// behind, it would push that on.
void RollOn(const SurfaceWay& wayOfA, const SurfaceWay& wayOfB, VEQDynCDContact& contact);
