#include "Collision/VEQDynContinuousCollisionDetectionOp.h"

#include <algorithm>
#include <cmath>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCDOpShapeMesh.h"

VEQDynContinuousCollisionDetectionOp::VEQDynContinuousCollisionDetectionOp(VEQMemAllocator& allocator,
                                                                           const VEQDynSphere& a, const VEQDynShape& b)
    : VEQDynCollisionDetectionOp(allocator, a, b),
      narrowPhase_(allocator),
      capsule_(VEQDynRef<VEQDynCapsule>::Adopt(new (allocator) VEQDynCapsule(allocator, 1.0, 1.0, 1.0))) {}

TYVDynHRESULT VEQDynContinuousCollisionDetectionOp::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    return a.GetKind() == eSphere ? VEQDynCollisionDetectionOp::Reset(a, b) : TYVDynFailure;
}

VEQTYVTransformation VEQDynContinuousCollisionDetectionOp::PlaceCapsule(double way) {
    capsule_->SetDimensions(0.5 * way, GetRadius(), GetRadius());
    const VEQTYV3Vector across = AnyPerpendicular(direction_);
    return {placementA_.GetVector() + 0.5 * way * direction_,
            VEQTYV3x3Matrix::FromColumns(across, Cross(direction_, across), direction_)};
}

bool VEQDynContinuousCollisionDetectionOp::TouchesWithin(double way) {
    const VEQDynNarrowPhase::Operand other{b_, placementB_};
    if (!(way > GetTolerance())) return narrowPhase_.ComputePair({a_, placementA_}, other, nullptr);
    return narrowPhase_.ComputePair({capsule_.Get(), PlaceCapsule(way)}, other, nullptr);
}

/// The longer the way, the more the ball sweeps over; halving it finds where it begins to touch.
void VEQDynContinuousCollisionDetectionOp::ComputeProximity() {
    direction_ = displacement;
    double touching = direction_.Normalize();
    if (!std::isfinite(touching)) return;
    if (!TouchesWithin(touching)) {
        if (proximityMode != eTouchOnly) MeasureDistance();
        return;
    }
    intersecting_ = inProximity_ = true;
    distance_ = 0.0;
    if (collisionMode == eFlagsOnly) return;

    double free = 0.0;
    if (TouchesWithin(0.0)) touching = 0.0;
    while (touching - free > 0.1 * GetTolerance()) {
        const double middle = 0.5 * (free + touching);
        if (middle <= free || middle >= touching) break;  // no number between them
        (TouchesWithin(middle) ? touching : free) = middle;
    }

    // The capsule may feel the other shape a little earlier than the ball.
    touches_.clear();
    VEQTYV3Point centre = placementA_.GetVector() + touching * direction_;
    for (double step = GetTolerance(); touches_.empty() && step < GetRadius(); step *= 2.0) {
        narrowPhase_.ComputePair({a_, {centre, placementA_.GetMatrix()}}, {b_, placementB_}, &touches_);
        centre = centre + step * direction_;
    }
    if (touches_.empty()) {  // it only grazes
        AddContact(centre + GetRadius() * direction_, -direction_, touching, 0, 0);
        return;
    }
    const VEQDynCDContact& first =
        *std::max_element(touches_.begin(), touches_.end(),
                          [](const auto& touch, const auto& other) { return touch.depth < other.depth; });
    AddContact(first.point, first.normal, touching, static_cast<int>(first.elementA), static_cast<int>(first.elementB));
}

/// Of the whole way from the other shape, if that has a distance.
void VEQDynContinuousCollisionDetectionOp::MeasureDistance() {
    const auto run = [&](VEQDynCollisionDetectionOp&& op, const VEQTYVTransformation& placement) {
        op.proximityMode = proximityMode;
        op.proximityTolerance = proximityTolerance;
        op.SetPlacements(placement, placementB_);
        op.Run();
        distance_ = op.GetDistance();
        inProximity_ = op.IsInProximity();
        separationNormal_ = op.GetSeparationNormal();
    };
    const bool isMoving = displacement.Norm() > GetTolerance();
    const VEQTYVTransformation placement = isMoving ? PlaceCapsule(displacement.Norm()) : placementA_;
    const VEQDynShape& swept = isMoving ? static_cast<const VEQDynShape&>(*capsule_) : *a_;
    if (VEQDynCDOpGJK::IsConvex(*b_)) run(VEQDynCDOpGJK(allocator_, swept, *b_), placement);
    if (VEQDynCDOpShapeMesh::CanTest(swept, *b_)) run(VEQDynCDOpShapeMesh(allocator_, swept, *b_), placement);
}
