#pragma once

/// Four numbers that the processor handles together.
using Four = double __attribute__((vector_size(4 * sizeof(double))));

/// What an impulse of one along each of up to three rows changes of four coordinates of a mechanism. The coordinates are
/// chosen such that the same numbers also tell how fast the row moves: its speed is their product with the changes.
struct ImpulseBlock {
    int place = 0;  // of the four coordinates among those of the island
    Four rows[3] = {};
};
