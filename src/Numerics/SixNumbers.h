#pragma once

// Values of a body's velocity, or of a load on it, in plain arrays: three linear ones, then three angular ones.

/// Two numbers that the processor handles together, wherever they stand.
using Two = double __attribute__((vector_size(2 * sizeof(double)), aligned(alignof(double)), may_alias));

inline double Dot6(const double* a, const double* b) {
    const auto *x = reinterpret_cast<const Two*>(a), *y = reinterpret_cast<const Two*>(b);
    const auto sum = x[0] * y[0] + x[1] * y[1] + x[2] * y[2];
    return sum[0] + sum[1];
}

inline void Copy6(const double* from, double* to) {
    for (int k = 0; k < 3; ++k)
        reinterpret_cast<Two*>(to)[k] = reinterpret_cast<const Two*>(from)[k];
}

inline void Add6(double factor, const double* a, double* to) {
    const auto* x = reinterpret_cast<const Two*>(a);
    auto* sum = reinterpret_cast<Two*>(to);
    for (int k = 0; k < 3; ++k)
        sum[k] += factor * x[k];
}
