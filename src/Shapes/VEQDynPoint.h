#pragma once

#include "Shapes/VEQDynShape.h"

/// The origin of its frame.
class VEQDynPoint final : public VEQDynShape {
public:
    explicit VEQDynPoint(VEQMemAllocator& allocator) : VEQDynShape(allocator, ePoint) {}

    VEQDynInterval GetExtent(const VEQTYV3Vector&, double) const override { return {0.0, 0.0}; }
    /// Compares the tolerance with the square of the distance.
    bool IsPointInside(double x, double y, double z, double tolerance) const override {
        return tolerance >= x * x + y * y + z * z;
    }

    double GetDiameter() const override { return 0.0; }
    bool IsConvex() const override { return true; }
    /// Leaves the record's feature as it is.
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector&, VEQDynSupportMappingData& record) const override {
        record.point = {};
        return TYVDynSuccess;
    }
    TYVDynHRESULT GetFeaturePoint(VEQDynSupportMappingData& record) const override {
        record.point = {};
        return TYVDynSuccess;
    }
    int GetNbFeatures() const override { return 1; }
};
