#pragma once

#include "Shapes/VEQDynShape.h"

/// Another shape swept along a way: its support points are those of the convex hull of start and end. All other answers
/// are the other shape's at the start. Made for one query; it does not keep the other shape alive.
class VEQDynVirtualShape final : public VEQDynShape {
public:
    /// The way is given in the frame of the shape.
    VEQDynVirtualShape(VEQMemAllocator& allocator, const VEQDynShape& shape, const VEQTYV3Vector& offset)
        : VEQDynShape(allocator, eVirtualShape), shape_(shape), offset_(offset) {}

    const VEQDynShape* GetShape() const { return &shape_; }
    const VEQTYV3Vector& GetOffset() const { return offset_; }

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override {
        return shape_.GetExtent(axis, reach);
    }
    double GetDiameter() const override { return shape_.GetDiameter(); }
    bool IsPointInside(double x, double y, double z, double tolerance) const override {
        return shape_.IsPointInside(x, y, z, tolerance);
    }
    VEQTYV3Vector GetAnyPoint() const override { return shape_.GetAnyPoint(); }

    bool IsConvex() const override { return shape_.IsConvex(); }
    double GetRounding() const override { return shape_.GetRounding(); }
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const TYVDynHRESULT status = shape_.GetSupportPoint(direction, record);
        if (status == TYVDynSuccess && Dot(offset_, direction) > 0.0) record.point += offset_;
        return status;
    }
    bool HasRims() const override { return shape_.HasRims(); }
    VEQTYV3Vector FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector& direction,
                                     const VEQTYV3Vector& newDirection) const override {
        const VEQTYV3Vector offset = Dot(offset_, direction) > 0.0 ? offset_ : VEQTYV3Vector();
        return shape_.FollowSupportPoint(point - offset, direction, newDirection) + offset;
    }
    TYVDynHRESULT GetFeaturePoint(VEQDynSupportMappingData& record) const override {
        return shape_.GetFeaturePoint(record);
    }
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const override {
        return shape_.GetFeatureNormal(record, normal);
    }
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override {
        return shape_.FindSupportFeature(point, records, tolerance);
    }
    int GetNbFeatures() const override { return shape_.GetNbFeatures(); }
    int GetNbRestingContacts() const override { return shape_.GetNbRestingContacts(); }

private:
    const VEQDynShape& shape_;
    VEQTYV3Vector offset_;
};
