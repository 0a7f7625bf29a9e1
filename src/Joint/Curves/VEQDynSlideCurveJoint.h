#pragma once

#include "Joint/Curves/VEQDynCurveJoint.h"

/// A point of body A slides along a curve that body B carries, and A turns with the curve's tangent, like a car on a
/// roller coaster. It works in joint coordinates alone.
class VEQDynSlideJoint : public VEQDynCurveJoint {
public:
    void SetCurve(VEQDynCurve* curve) override;
    /// The side of the curve, in the world, to which A keeps turning the same side: for a plane curve that is where the
    /// plane looks. Where it has no length across the curve, the curve's own bend says it.
    void SetCurveDirection(const VEQTYV3Vector& direction);
    const VEQTYV3Vector& GetCurveDirection() const { return direction_; }

    void SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) override;
    std::optional<JointKind> Describe() const override;
    void HoldAnew() override;

protected:
    VEQDynSlideJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type)
        : VEQDynCurveJoint(allocator, a, b, type, {JointStep::eOffCurve}) {}

private:
    /// A follows the curve as it stands now.
    void TakeHold();

    VEQTYV3Vector direction_;
};

class VEQDynSlideCurveJoint final : public VEQDynSlideJoint {
public:
    VEQDynSlideCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSlideJoint(allocator, a, b, eSlideCurve) {}
    const char* GetClassName() const override { return "VEQDynSlideCurveJoint"; }

private:
    ~VEQDynSlideCurveJoint() override = default;
};

class VEQDynSlideCurveJoint2D final : public VEQDynSlideJoint {
public:
    VEQDynSlideCurveJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSlideJoint(allocator, a, b, eSlideCurve2D) {}
    const char* GetClassName() const override { return "VEQDynSlideCurveJoint2D"; }

private:
    ~VEQDynSlideCurveJoint2D() override = default;
};
