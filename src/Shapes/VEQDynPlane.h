#pragma once

#include "Shapes/VEQDynShape.h"

/// The plane z = 0 of its frame, solid below.
class VEQDynPlane final : public VEQDynShape {
public:
    explicit VEQDynPlane(VEQMemAllocator& allocator) : VEQDynShape(allocator, ePlane) {}

    /// Includes the solid below.
    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    /// Whether the point lies on the plane; one below is not inside.
    bool IsPointInside(double, double, double z, double tolerance) const override { return tolerance >= std::abs(z); }
    int GetNbFeatures() const override { return 1; }
    /// The free side is above, also for a container.
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool) const override {
        return VEQDynClearance{point.z, {0, 0, 1}};
    }
};
