#pragma once

#include <optional>
#include <span>

#include "Support/VEQTYV3Vector.h"

struct BoundingBall {
    VEQTYV3Point centre;
    double radius = 0.0;
};

/// Small ball around points, though not the smallest. Nothing without points.
std::optional<BoundingBall> FindBoundingBall(std::span<const VEQTYV3Point> points);
