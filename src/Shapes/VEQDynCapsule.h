#pragma once

#include "Shapes/VEQDynShape.h"

/// Convex hull of two balls on the z axis of its frame: radius r1 around (0, 0, −h), r2 around (0, 0, h). The side
/// between them is the cone that touches both; with s = (r1 − r2)/2h and c = √(1 − s²), its normal is (c, s) in the
/// plane of radius and height.
class VEQDynCapsule final : public VEQDynShape {
public:
    /// Feature ids.
    enum Feature : int { topEnd = 1, side = 2, bottomEnd = 3 };

    VEQDynCapsule(VEQMemAllocator& allocator, double halfLength, double radius1, double radius2);

    double GetHalfLength() const { return halfLength_; }
    double GetRadius1() const { return radius1_; }
    double GetRadius2() const { return radius2_; }
    double GetSine() const { return sine_; }
    double GetCosine() const { return cosine_; }
    /// Takes the magnitudes of the radii. Where one ball would swallow the other the half-length becomes their mean.
    void SetDimensions(double halfLength, double radius1, double radius2);

    /// Outward normal at a surface point.
    VEQTYV3Vector GetNormal(const VEQTYV3Vector& point) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double) const override {
        const double end = axis.z * halfLength_;
        return {std::min(-end - radius1_, end - radius2_), std::max(-end + radius1_, end + radius2_)};
    }
    double GetDiameter() const override { return 2.0 * halfLength_ + radius1_ + radius2_; }
    /// The tolerance grows the ends and the range of heights of the side, not its radius.
    bool IsPointInside(double x, double y, double z, double tolerance) const override;
    VEQTYV3Vector GetAnyPoint() const override { return {0, 0, -halfLength_ - radius1_}; }

    bool IsConvex() const override { return true; }
    double GetRounding() const override { return std::min(radius1_, radius2_); }
    std::optional<double> GetWidestRadius() const override { return std::max(radius1_, radius2_); }
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const bool isBottom = radius1_ - radius2_ > 2.0 * direction.z * halfLength_;
        record.featureId = isBottom ? bottomEnd : topEnd;
        record.point = direction * (isBottom ? radius1_ : radius2_);
        record.point.z += isBottom ? -halfLength_ : halfLength_;
        return TYVDynSuccess;
    }
    /// The larger end is a ball around what the smaller radius leaves of it.
    bool HasRims() const override { return radius1_ != radius2_; }
    VEQTYV3Vector FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector& direction,
                                     const VEQTYV3Vector& newDirection) const override {
        const VEQTYV3Vector bottom(0, 0, -halfLength_), top(0, 0, halfLength_);
        const bool isBottom =
            (point - radius1_ * direction - bottom).SquareNorm() < (point - radius2_ * direction - top).SquareNorm();
        return point + (isBottom ? radius1_ : radius2_) * (newDirection - direction);
    }
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const override {
        normal = GetEndNormal(record.point);
        return TYVDynSuccess;
    }
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    int GetNbFeatures() const override { return 3; }

    int GetNbRestingContacts() const override { return 2; }
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    double GetContainerRadius() const override { return std::min({radius1_, radius2_, halfLength_}); }

private:
    // Heights where the side meets the ends.
    double GetLowerSeam() const { return sine_ * radius1_ - halfLength_; }
    double GetUpperSeam() const { return sine_ * radius2_ + halfLength_; }
    double GetDistanceFromSide(double rho, double z) const {
        return cosine_ * rho + sine_ * (z - halfLength_) - radius2_;
    }
    VEQTYV3Vector GetSideNormal(const VEQTYV3Vector& point) const;
    VEQTYV3Vector GetEndNormal(const VEQTYV3Vector& point) const;
    int ClassifyPoint(const VEQTYV3Vector& point, double tolerance) const;

    double halfLength_ = 0.0;
    double radius1_ = 0.0;
    double radius2_ = 0.0;
    double sine_;
    double cosine_;
};
