#pragma once

#include <vector>

#include "Shapes/VEQDynShape.h"

/// Convex solid of revolution around the z axis of its frame, such as a wheel with chamfered or rounded rims: the hull
/// of some rings.
class RoundSolid final : public VEQDynShape {
public:
    struct Ring {
        double height, radius;
    };
    /// From bottom to top, at least two; all of them are edges of the hull.
    RoundSolid(VEQMemAllocator& allocator, std::vector<Ring> rings)
        : VEQDynShape(allocator, eShape), rings_(std::move(rings)) {}

    const std::vector<Ring>& GetRings() const { return rings_; }

    bool IsConvex() const override { return true; }
    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    VEQTYV3Vector GetAnyPoint() const override { return {rings_[0].radius, 0, rings_[0].height}; }
    /// The features are the rings. A direction along the axis gives the point on the y axis.
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override;
    bool HasRims() const override { return true; }
    /// On the same ring.
    VEQTYV3Vector FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector& direction,
                                     const VEQTYV3Vector& newDirection) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    int GetNbFeatures() const override { return 2 * static_cast<int>(rings_.size()) + 1; }
    int GetNbRestingContacts() const override { return 2; }
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;

private:
    int GetNbRings() const { return static_cast<int>(rings_.size()); }
    VEQTYV3Vector GetPoint(int ring, const VEQTYV3Vector& direction) const;

    std::vector<Ring> rings_;
};

/// Whether a shape rolls on a side that is round about the z axis of its frame.
inline bool IsRoller(const VEQDynShape& shape) {
    return shape.GetKind() == eCylinder || (shape.GetKind() == eShape && dynamic_cast<const RoundSolid*>(&shape));
}
