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

    /// Fails for shapes that are not convex.
    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override;
    void PrintInfo() const override;
    bool TellsNearCorners() const override { return true; }

private:
    void ComputeProximity() override;
    void FollowFormerNormal();
    TYVDynHRESULT ComputeContacts() override;
    /// In the frame of A.
    VEQDynCDContact FindDeepestContact();
    VEQDynCDContact FindContactAlong(const VEQTYV3Vector& direction);

    ConvexPair pair_;
    VEQTYVTransformation placementOfB_;  // in the frame of A
    ConvexPair::Gap gap_{};
    std::optional<VEQDynCDContact> deepest_;  // in the frame of A, where the former normal has led to it
    SupportFaceClipper clipper_;
};

// What clients call it for pairs of their own choice.
using VEQDynCDOpConvexConvex = VEQDynCDOpGJK;  // two convex meshes
using VEQDynCDOpPointConvex = VEQDynCDOpGJK;   // a point in a convex mesh
using VEQDynCDOpSphereConvex = VEQDynCDOpGJK;  // a sphere and a convex mesh or another sphere
