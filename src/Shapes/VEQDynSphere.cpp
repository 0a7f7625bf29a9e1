/*
 * Changes the radius of a ball and measures how far a point lies from its surface.
 */
#include "Shapes/VEQDynSphere.h"

void VEQDynSphere::SetRadius(double radius) {
    if (std::exchange(radius_, radius) == radius) return;
    // The mesh was made for the old radius, so it goes before the change is announced.
    GetMetaData().ReleaseMesh();
    NotifyChange();
}

std::optional<VEQDynClearance> VEQDynSphere::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    const double distance = point.Norm();
    // With radius 2, the point (3, 0, 0) gives distance 1 along x; the centre gives -2 and, having
    // no direction of its own, z.
    const VEQDynClearance clearance{distance - radius_, distance > 0.0 ? point / distance : VEQTYV3Vector(0, 0, 1)};
    return outside ? clearance : -clearance;
}
