#pragma once

#include "Collision/ConvexPair.h"
#include "Collision/SupportFaceClipper.h"
#include "Collision/VEQDynCollisionDetectionOp.h"

/// Any two convex shapes: everything that has support points.
///
/// Distances come from the method of Gilbert, Johnson and Keerthi, penetrations from an expanding polytope. Where faces
/// or edges lie against each other their overlap gives the contacts, so that bodies rest on each other.
class VEQDynCDOpGJK final : public VEQDynCollisionDetectionOp {
public:
    VEQDynCDOpGJK(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b)
        : VEQDynCollisionDetectionOp(allocator, a, b) {}

    static bool IsConvex(const VEQDynShape& shape);

    /// Fails for shapes that are not convex.
    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override;
    void PrintInfo() const override;

    /// Normal that the last run ended with, in the frame of A, to begin the next run of the same pair: shapes that have
    /// hardly moved then need one or two steps. Zero for none.
    const VEQTYV3Vector& GetSearchDirection() const { return searchDirection_; }
    void SetSearchDirection(const VEQTYV3Vector& direction) { searchDirection_ = direction; }

private:
    void ComputeProximity() override;
    TYVDynHRESULT ComputeContacts() override;
    /// In the frame of A.
    VEQDynCDContact FindDeepestContact();

    ConvexPair pair_;
    ConvexPair::Gap gap_{};
    SupportFaceClipper clipper_;
    VEQTYV3Vector searchDirection_;
};
