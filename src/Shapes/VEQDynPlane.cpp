#include "Shapes/VEQDynPlane.h"

VEQDynInterval VEQDynPlane::GetExtent(const VEQTYV3Vector& axis, double reach) const {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    if (!(reach > 0.0)) return {};
    // Sine of the angle between axis and normal. On an axis near the normal the plane rises with the distance.
    const double tilt = std::hypot(axis.x, axis.y);
    if (tilt * tilt > 0.001) return {-infinity, infinity};
    return axis.z > 0.0 ? VEQDynInterval{-infinity, reach * tilt} : VEQDynInterval{-reach * tilt, infinity};
}
