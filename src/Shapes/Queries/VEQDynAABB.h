#pragma once

#include "Support/VEQTYV3Vector.h"

/// Axis-aligned box. Empty, as at first, while its minimum lies above its maximum.
struct VEQDynAABB {
    VEQTYV3Vector min{1, 1, 1};
    VEQTYV3Vector max{-1, -1, -1};

    /// Also true when a corner is not a number.
    constexpr bool IsEmpty() const { return !(min.x <= max.x && min.y <= max.y && min.z <= max.z); }

    /// Grows to hold the point; an empty box becomes the point.
    constexpr void Add(const VEQTYV3Vector& p) {
        if (IsEmpty()) {
            min = max = p;
            return;
        }
        min = {p.x < min.x ? p.x : min.x, p.y < min.y ? p.y : min.y, p.z < min.z ? p.z : min.z};
        max = {p.x > max.x ? p.x : max.x, p.y > max.y ? p.y : max.y, p.z > max.z ? p.z : max.z};
    }
    /// Grows to hold the other box; an empty one adds nothing.
    constexpr void Add(const VEQDynAABB& other) {
        if (other.IsEmpty()) return;
        Add(other.min);
        Add(other.max);
    }
};
