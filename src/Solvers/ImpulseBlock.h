#pragma once

#include "Numerics/Four.h"

/// What an impulse of one along each of up to three rows changes of four coordinates of a mechanism. The coordinates
/// are chosen such that the same numbers also tell how fast the row moves: its speed is their product with the changes.
struct ImpulseBlock {
    int place = 0;  // of the four coordinates among those of the island
    alignas(32) Four rows[3] = {};
};
