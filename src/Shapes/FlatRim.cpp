#include "Shapes/FlatRim.h"

#include <cmath>
#include <numbers>

void FlatRim::AddTo(VEQDynSupportFace& face, const VEQTYV3Vector& direction) const {
    constexpr int nbCorners = 16;
    constexpr double step = 2.0 * std::numbers::pi / nbCorners;
    constexpr double slight = 0.01;  // sine
    static const VEQTYV3x3Matrix turn(std::cos(step), -std::sin(step), 0, std::sin(step), std::cos(step), 0, 0, 0, 1);
    const double across = std::hypot(direction.x, direction.y);
    VEQTYV3Vector corner(radius, 0, 0);
    if (across > slight * std::abs(direction.z))
        corner = VEQTYV3Vector(direction.x, direction.y, 0) * (radius / across);
    const bool looksUp = !(direction.z < 0.0);
    for (int i = 0; i < nbCorners; ++i) {
        face.corners.push_back({{corner.x, corner.y, height}, -1, id, id});
        corner = looksUp ? turn * corner : turn.MultTranspose(corner);
    }
    face.normal = {0, 0, looksUp ? 1.0 : -1.0};
}
