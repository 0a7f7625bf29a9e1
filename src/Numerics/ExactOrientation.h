#pragma once

#include "Support/VEQTYV3Vector.h"

/// Sign of ((b − a) × (c − a)) · (p − a), free of rounding: 1 when p lies on the side to which the triangle turns its
/// normal, −1 on the other side, 0 exactly in the plane or when a, b and c lie on one line.
/// Every coordinate must be zero or have a magnitude between 1e-90 and 1e90.
int ExactOrientation(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c, const VEQTYV3Vector& p);
