#pragma once

#include <optional>

#include "Support/VEQTYV3Vector.h"

class VEQDynCollidable;

/// How a body rolls from corner to corner on what a normal points at, as wheels and balls do that are meshes.
struct RollingOnCorners {
    VEQTYV3Vector forward;  // unit; where the next corners are
    double reach;           // of the lowest corner below the body's centre
    double place;           // of those that carry it in the step, in the mean: so far before its centre
};

/// Nothing unless corners take turns in each step, or sides are so fine that they stand for a curve: seen from the
/// ground, the body is as round then as a polygon that goes on by a side. One that comes to lie on a face goes up and
/// down much farther, and one that turns about a corner sinks by `single` beside the height of a round one.
std::optional<RollingOnCorners> FindRollingOnCorners(const VEQDynCollidable& collidable, const VEQTYV3Vector& down,
                                                     const VEQTYV3Vector& touched);
