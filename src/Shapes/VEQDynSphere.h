/*
 * Answers the queries of a shape from a single number, the radius, with the centre fixed at the
 * origin. Support queries have two forms: the surface point along a direction, or the centre as
 * the only feature, with the radius given separately by GetRounding. Nothing derived from the
 * radius is stored here, so the next query already uses a new one.
 */
#pragma once

#include "Shapes/VEQDynShape.h"

/// Ball around the origin of its frame.
class VEQDynSphere final : public VEQDynShape {
public:
    /// A radius that is not positive becomes 1.
    VEQDynSphere(VEQMemAllocator& allocator, double radius)
        : VEQDynShape(allocator, eSphere), radius_(radius > 0.0 ? radius : 1.0) {}

    double GetRadius() const { return radius_; }
    void SetRadius(double radius);

    VEQDynInterval GetExtent(const VEQTYV3Vector&, double) const override { return {-radius_, radius_}; }
    double GetDiameter() const override { return 2.0 * radius_; }
    bool IsPointInside(double x, double y, double z, double tolerance) const override {
        // Comparing squares saves the root. Radius 2 with tolerance 0.5 accepts square distances
        // up to 6.25, the limit included.
        return (radius_ + tolerance) * (radius_ + tolerance) >= x * x + y * y + z * z;
    }
    VEQTYV3Vector GetAnyPoint() const override { return {radius_, 0, 0}; }

    bool IsConvex() const override { return true; }
    double GetRounding() const override { return radius_; }
    std::optional<double> GetWidestRadius() const override { return radius_; }
    /// Leaves the record's feature as it is.
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        // The point lies on the surface only if the direction has unit length.
        record.point = direction * radius_;
        return TYVDynSuccess;
    }
    /// The centre.
    TYVDynHRESULT GetFeaturePoint(VEQDynSupportMappingData& record) const override {
        record.point = {};
        return TYVDynSuccess;
    }
    int GetNbFeatures() const override { return 1; }

    int GetNbRestingContacts() const override { return 1; }
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    double GetContainerRadius() const override { return radius_; }

private:
    double radius_;
};
