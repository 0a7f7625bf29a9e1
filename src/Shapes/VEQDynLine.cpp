#include "Shapes/VEQDynLine.h"

VEQDynInterval VEQDynLine::GetExtent(const VEQTYV3Vector& axis, double reach) const {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    if (!(reach > 0.0)) return {};
    const bool isAlongLine = axis.y * axis.y + axis.z * axis.z < 0.001;
    const double half = isAlongLine ? infinity : reach * std::abs(axis.x);
    return {-half, half};
}
