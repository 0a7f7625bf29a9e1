#pragma once

#include "Shapes/VEQDynShape.h"

/// The whole x axis of its frame.
class VEQDynLine final : public VEQDynShape {
public:
    explicit VEQDynLine(VEQMemAllocator& allocator) : VEQDynShape(allocator, eLine) {}

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    /// Compares the tolerance with the square of the distance.
    bool IsPointInside(double, double y, double z, double tolerance) const override {
        return tolerance >= y * y + z * z;
    }
    int GetNbFeatures() const override { return 1; }
};
