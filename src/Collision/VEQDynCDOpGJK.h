#pragma once

#include "Collision/SupportFaceClipper.h"
#include "Collision/VEQDynCollisionDetectionOp.h"
#include "Collision/VEQDynExpandingPolytope.h"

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

    /// Where the last search ended, to begin the next one of the same pair: shapes that have hardly moved then need one
    /// or two steps. In the frame of A; zero for none.
    const VEQTYV3Vector& GetSearchDirection() const { return searchDirection_; }
    void SetSearchDirection(const VEQTYV3Vector& direction) { searchDirection_ = direction; }

private:
    void ComputeProximity() override;
    TYVDynHRESULT ComputeContacts() override;

    /// Between the cores.
    struct Gap {
        double distance;       // 0 when they overlap
        VEQTYV3Vector normal;  // from B towards A, frame of A; for cores that are apart
    };
    Gap FindGap(VEQTYV3Vector direction, double enough);
    VEQDynExpandingPolytope::Penetration FindPenetration();
    /// One contact at the deepest point. Frame of A.
    VEQDynCDContact FindDeepestContact();

    VEQDynCSO cso_;
    VEQDynCSOSimplex simplex_;
    VEQDynExpandingPolytope polytope_;
    SupportFaceClipper clipper_;

    VEQTYV3Vector searchDirection_;
    Gap gap_{};
    int nbIterations_ = 0;
};
