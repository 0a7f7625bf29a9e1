#pragma once

#include "Frame/Memory/ModelArray.h"
#include "Shapes/VEQDynShape.h"

/// Union of balls.
class VEQDynSphereSet final : public VEQDynShape {
public:
    struct Sphere {
        VEQTYV3Point centre;
        double radius = 1.0;
        bool operator==(const Sphere&) const = default;
    };

    explicit VEQDynSphereSet(VEQMemAllocator& allocator) : VEQDynShape(allocator, eSphereSet), spheres_(allocator) {}
    /// A radius that is not positive becomes 1.
    VEQDynSphereSet(VEQMemAllocator& allocator, int count, const double* x, const double* y, const double* z,
                    const double* radius);

    const ModelArray<Sphere>& GetSpheres() const { return spheres_; }
    int GetNbSpheres() const { return spheres_.size(); }
    void AddSphere(const VEQTYV3Vector& centre, double radius);
    /// These two fail for a sphere that does not exist. The last sphere takes the place of a removed one.
    bool RemoveSphere(int i);
    bool SetSphere(int i, const VEQTYV3Vector& centre, double radius);

    /// An empty set counts as the origin of its frame.
    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    /// Longest side of the box in the set's own frame.
    double GetDiameter() const override;
    bool IsPointInside(double x, double y, double z, double tolerance) const override;
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    int GetNbFeatures() const override { return GetNbSpheres(); }

    using VEQDynShape::SupportMapping;
    /// Farthest point of the placed set along a unit direction, both in the frame of the placement. (The set is not
    /// convex, so it does not answer as a shape.) The placement's origin for an empty set.
    VEQTYV3Point SupportMapping(const VEQTYVTransformation& placement, const VEQTYV3Vector& direction) const;

private:
    bool HasSphere(int i) const { return i >= 0 && i < GetNbSpheres(); }

    ModelArray<Sphere> spheres_;
};
