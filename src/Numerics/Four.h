#pragma once

#include <cmath>

/// Four numbers that the processor handles together.
using Four = double __attribute__((vector_size(4 * sizeof(double))));
/// The same with seven digits, in half the memory.
using FourFloats = float __attribute__((vector_size(4 * sizeof(float))));

[[gnu::always_inline]] inline void Convert(const FourFloats& from, Four& to) {
    to = Four{from[0], from[1], from[2], from[3]};
}
[[gnu::always_inline]] inline void Convert(const Four& from, FourFloats& to) {
    to = __builtin_convertvector(from, FourFloats);
}
/// Adds a product.
[[gnu::always_inline]] inline void Add(const FourFloats& a, const Four& b, Four& sum) {
    sum += Four{a[0], a[1], a[2], a[3]} * b;
}

[[gnu::always_inline]] inline double Sum(const Four& v) {
    return (v[0] + v[1]) + (v[2] + v[3]);
}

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
inline bool HoldsForAny(const decltype(Four{} > Four{}) & comparisons) {
    return ((comparisons[0] | comparisons[1]) | (comparisons[2] | comparisons[3])) != 0;
}
