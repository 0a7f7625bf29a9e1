#pragma once

#include "Collision/VEQDynCollisionDetectionOp.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Shapes/VEQDynCapsule.h"

/// Ball that flies straight on during a step, against a shape that stands still: where does it touch first?
///
/// A is the ball, placed where it starts. There is one contact at most; its depth is how far the ball gets until then.
class VEQDynContinuousCollisionDetectionOp final : public VEQDynCollisionDetectionOp {
public:
    VEQDynContinuousCollisionDetectionOp(VEQMemAllocator& allocator, const VEQDynSphere& a, const VEQDynShape& b);

    /// Fails unless A is a ball.
    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override;

    VEQTYV3Vector displacement;  // of the ball in the step, world

private:
    void ComputeProximity() override;
    bool TouchesWithin(double way);
    void MeasureDistance();
    VEQTYVTransformation PlaceCapsule(double way);

    double GetRadius() const { return static_cast<const VEQDynSphere&>(*a_).GetRadius(); }

    VEQDynNarrowPhase narrowPhase_;
    VEQDynRef<VEQDynCapsule> capsule_;  // what the ball sweeps over
    VEQTYV3Vector direction_;
    std::vector<VEQDynCDContact> touches_;
};
