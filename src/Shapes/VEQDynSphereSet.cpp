/*
 * Stores a list of balls and answers each query by running over all of them. Extent, clearance and
 * support point combine a value of each centre with the radius of its ball. Edits go through the
 * index check where they take an index, and announce a change once the list is up to date. Indices
 * are not lasting names, because removal reorders the list.
 */
#include "Shapes/VEQDynSphereSet.h"

#include <algorithm>
#include <utility>

VEQDynSphereSet::VEQDynSphereSet(VEQMemAllocator& allocator, int count, const double* x, const double* y,
                                 const double* z, const double* radius)
    : VEQDynSphereSet(allocator) {
    // A negative count reserves nothing and the loop below does not run, which leaves an empty
    // set.
    spheres_.reserve(std::max(count, 0));
    for (int i = 0; i < count; ++i)
        spheres_.push_back({{x[i], y[i], z[i]}, radius[i] > 0.0 ? radius[i] : 1.0});
}

void VEQDynSphereSet::AddSphere(const VEQTYV3Vector& centre, double radius) {
    spheres_.push_back({centre, radius});
    NotifyChange();
}

bool VEQDynSphereSet::RemoveSphere(int i) {
    if (!HasSphere(i)) return false;
    // Filling the gap with the last sphere avoids shifting the others, but changes the index of
    // that sphere. If i is the last one, it is copied onto itself and then dropped.
    spheres_[i] = spheres_.back();
    spheres_.pop_back();
    NotifyChange();
    return true;
}

bool VEQDynSphereSet::SetSphere(int i, const VEQTYV3Vector& centre, double radius) {
    if (!HasSphere(i)) return false;
    const Sphere sphere{centre, radius};
    // Storing equal values again announces nothing, yet still counts as success.
    if (std::exchange(spheres_[i], sphere) != sphere) NotifyChange();
    return true;
}

VEQDynInterval VEQDynSphereSet::GetExtent(const VEQTYV3Vector& axis, double) const {
    if (spheres_.empty()) return {0.0, 0.0};
    VEQDynInterval extent;
    for (const Sphere& sphere : spheres_) {
        const double centre = Dot(axis, sphere.centre);
        // The radius is not scaled by the axis, so the axis must have unit length. A centre at 5
        // with radius 2 adds [3, 7].
        extent.Add({centre - sphere.radius, centre + sphere.radius});
    }
    return extent;
}

double VEQDynSphereSet::GetDiameter() const {
    VEQTYV3Vector min, max;
    GetLocalAABB(min, max);
    const VEQTYV3Vector sides = max - min;
    return std::max({sides.x, sides.y, sides.z});
}

bool VEQDynSphereSet::IsPointInside(double x, double y, double z, double tolerance) const {
    return std::any_of(spheres_.begin(), spheres_.end(), [&](const Sphere& sphere) {
        const double radius = sphere.radius + tolerance;
        return radius * radius >= (VEQTYV3Point(x, y, z) - sphere.centre).SquareNorm();
    });
}

std::optional<VEQDynClearance> VEQDynSphereSet::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    std::optional<VEQDynClearance> nearest;
    for (const Sphere& sphere : spheres_) {
        VEQTYV3Vector way = VEQTYV3Point(point) - sphere.centre;
        const double distance = way.Norm() - sphere.radius;
        // Distances are compared as seen from outside, negative within a ball, so the deepest ball
        // wins; the sign is turned only at the end. Of equal distances the first stays.
        if (nearest && distance >= nearest->distance) continue;
        // At the centre of a ball no direction is defined, so z stands in.
        if (!(way.Normalize() > 0.0)) way = {0, 0, 1};
        nearest = VEQDynClearance{distance, way};
    }
    return nearest && !outside ? -*nearest : nearest;
}

VEQTYV3Point VEQDynSphereSet::SupportMapping(const VEQTYVTransformation& placement,
                                             const VEQTYV3Vector& direction) const {
    if (spheres_.empty()) return placement.GetVector();
    // The transposed rotation brings the direction into the set's frame, which saves placing every
    // centre.
    const VEQTYV3Vector local = placement.GetMatrix().MultTranspose(direction);
    const auto farthest = std::max_element(spheres_.begin(), spheres_.end(), [&](const Sphere& a, const Sphere& b) {
        // The radius counts as well as the centre: along x, a ball at 0 with radius 3 reaches 3
        // and beats one at 2 with radius 0.5, which reaches 2.5.
        return Dot(local, a.centre) + a.radius < Dot(local, b.centre) + b.radius;
    });
    return placement * VEQTYV3Point(farthest->centre + local * farthest->radius);
}
