#pragma once

#include <optional>

#include "Shapes/VEQDynShape.h"

/// Questions to shapes of any kind, also compounds, in their own frame.

/// Whether a shape comes so near to a point.
bool IsNear(const VEQDynShape& shape, const VEQTYV3Vector& point, double reach);

/// Farthest point along a unit direction; nothing for unbounded shapes and others without such points.
std::optional<VEQTYV3Vector> FindFarthestPoint(const VEQDynShape& shape, const VEQTYV3Vector& direction);
