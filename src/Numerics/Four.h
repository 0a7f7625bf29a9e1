#pragma once

#include <cmath>

/// Four numbers that the processor handles together.
using Four = double __attribute__((vector_size(4 * sizeof(double))));

/// The square root of one number or of each of four.
inline void TakeRoot(double& x) {
    x = std::sqrt(x);
}
inline void TakeRoot(Four& x) {
    x = Four{std::sqrt(x[0]), std::sqrt(x[1]), std::sqrt(x[2]), std::sqrt(x[3])};
}

/// Whether a comparison holds, or one of four does.
inline bool HoldsForAny(bool comparison) {
    return comparison;
}
inline bool HoldsForAny(const decltype(Four{} > Four{})& comparisons) {
    return ((comparisons[0] | comparisons[1]) | (comparisons[2] | comparisons[3])) != 0;
}
