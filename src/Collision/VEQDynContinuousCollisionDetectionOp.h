#pragma once

#include "Collision/CollisionOperators.h"
#include "Collision/ConvexPair.h"

/// Tests a sphere that moves straight on during a step: what does it touch first, and after which way? So that a fast
/// ball cannot jump over a thin wall.
///
/// The sphere (A) starts where it is placed; the other shape stands still. The contact's depth is the way that the
/// sphere can go until it touches; 0 for one that touches at the start. Distances are those of the whole way.
class VEQDynContinuousCollisionDetectionOp final : public VEQDynCollisionDetectionOp {
public:
    VEQDynContinuousCollisionDetectionOp(VEQMemAllocator& allocator, const VEQDynShape& sphere,
                                         const VEQDynShape& other)
        : VEQDynCollisionDetectionOp(allocator, sphere, other), operators_(allocator) {}

    VEQTYV3Vector displacement;  // over the step, world

    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    /// First place on the way where the sphere touches.
    struct Touch {
        double travel;
        VEQTYV3Vector normal;
    };

    /// Fails when A is no sphere, or when spheres do not touch shapes like B.
    TYVDynHRESULT Compute() override;
    void ComputeProximity() override;
    /// Contact of the sphere where it is after a part of the way; null when it does not touch there.
    const VEQDynCDContact* FindContactAt(double travel);
    void MeasureDistance();

    // These shorten the way to the touch, if there is one.
    bool FindTouch(Touch& touch);
    bool FindTouchWithPlane(Touch& touch) const;
    bool FindTouchWithMesh(Touch& touch);
    bool FindTouchWithHeightField(Touch& touch);
    bool Advance(const VEQDynShape& obstacle, Touch& touch);

    CollisionOperators operators_;
    ConvexPair pair_;
    VEQTYV3Vector direction_;  // of the way, world
    double length_ = 0.0;
};

/// Stands where a reference implementation could be compared with the operators; there is none, and every run fails.
class VEQDynCollisionDetectionOpReference : public VEQDynCollisionDetectionOp {
public:
    using VEQDynCollisionDetectionOp::VEQDynCollisionDetectionOp;

private:
    TYVDynHRESULT Compute() final { return TYVDynFailure; }
    void ComputeProximity() final {}
};

/// The same with a place for the numbers of iterations.
class VEQDynCollisionDetectionOpReference2 final : public VEQDynCollisionDetectionOpReference {
public:
    using VEQDynCollisionDetectionOpReference::VEQDynCollisionDetectionOpReference;

    void PrintInfo() const override;
};
