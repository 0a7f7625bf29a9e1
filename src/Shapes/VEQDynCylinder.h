#pragma once

#include "Shapes/VEQDynShape.h"

/// Circular cylinder around the z axis of its frame, −h ≤ z ≤ h.
class VEQDynCylinder final : public VEQDynShape {
public:
    /// Feature ids. Support points lie on the rims.
    enum Feature : int { bottomRim = 1, topRim = 4, bottomDisk = 7, topDisk = 8, side = 9 };

    VEQDynCylinder(VEQMemAllocator& allocator, double halfHeight, double radius)
        : VEQDynShape(allocator, eCylinder), halfHeight_(halfHeight), radius_(radius) {}

    double GetHalfHeight() const { return halfHeight_; }
    double GetRadius() const { return radius_; }
    void SetHalfHeight(double halfHeight);
    void SetRadius(double radius);

    /// Whether the point lies in the cylinder grown by the tolerance.
    bool IsPointInCylinder(const VEQTYV3Vector& point, double tolerance) const;
    /// The rim, disk or side that the point lies on within the tolerance; 0 when it does not.
    int IsPointOnCircle(const VEQTYV3Vector& point, double tolerance) const;
    int IsPointOnDisk(const VEQTYV3Vector& point, double tolerance) const;
    int IsPointOnSide(const VEQTYV3Vector& point, double tolerance) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double) const override {
        const double half = std::abs(axis.z) * halfHeight_ + std::sqrt(axis.x * axis.x + axis.y * axis.y) * radius_;
        return {-half, half};
    }
    double GetDiameter() const override { return 2.0 * std::sqrt(halfHeight_ * halfHeight_ + radius_ * radius_); }
    bool IsPointInside(double x, double y, double z, double tolerance) const override {
        return halfHeight_ + tolerance > std::abs(z) && (radius_ + tolerance) * (radius_ + tolerance) >= x * x + y * y;
    }
    VEQTYV3Vector GetAnyPoint() const override { return {radius_, 0, halfHeight_}; }

    bool IsConvex() const override { return true; }
    std::optional<double> GetWidestRadius() const override { return radius_; }
    /// A rim point; the one on the y axis for a direction along the cylinder.
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const double radial = std::sqrt(direction.x * direction.x + direction.y * direction.y);
        const bool hasRadial = radial > 1e-14;  // else it is rounding
        record.featureId = direction.z < 0.0 ? bottomRim : topRim;
        record.point = {hasRadial ? direction.x / radial * radius_ : 0.0,
                        hasRadial ? direction.y / radial * radius_ : radius_,
                        direction.z < 0.0 ? -halfHeight_ : halfHeight_};
        return TYVDynSuccess;
    }
    bool HasRims() const override { return true; }
    VEQTYV3Vector FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector&,
                                     const VEQTYV3Vector& newDirection) const override {
        VEQDynSupportMappingData record;
        GetSupportPoint(newDirection, record);
        return {record.point.x, record.point.y, point.z};
    }
    /// On a rim half the sum of the normals of disk and side. Fails on the axis, where the side has none.
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const override;
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    int GetNbFeatures() const override { return 12; }

    int GetNbRestingContacts() const override { return 2; }
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    double GetContainerRadius() const override { return std::min(halfHeight_, radius_); }

private:
    TYVDynHRESULT GetNormal(const VEQTYV3Vector& point, int featureId, double tolerance, VEQTYV3Vector& normal) const;

    double halfHeight_;
    double radius_;
};
