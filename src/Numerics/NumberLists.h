#pragma once

#include <numeric>
#include <vector>

// Sums and products of plain lists of numbers.

inline double Dot(const std::vector<double>& a, const std::vector<double>& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}
inline double SquareNorm(const std::vector<double>& a) {
    return Dot(a, a);
}
inline void AddMultiple(double factor, const std::vector<double>& values, std::vector<double>& sums) {
    for (std::size_t i = 0; i < values.size(); ++i)
        sums[i] += factor * values[i];
}
