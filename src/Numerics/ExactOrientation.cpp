#include "Numerics/ExactOrientation.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>

// Shewchuk, "Adaptive precision floating-point arithmetic and fast robust geometric predicates", 1997. Every operation
// must round as written: no fused multiply-add, no reordering.

namespace {

/// Exact sum of doubles that do not overlap, the smallest first and none of them zero.
template <int Capacity>
struct Expansion {
    double terms[Capacity];
    int size = 0;

    void Append(double term) {
        if (term != 0.0) terms[size++] = term;
    }
    int Sign() const { return size == 0 ? 0 : terms[size - 1] > 0.0 ? 1 : -1; }
};

/// Rounded sum and what the rounding lost.
void TwoSum(double a, double b, double& sum, double& lost) {
    sum = a + b;
    const double virtualB = sum - a;
    lost = (a - (sum - virtualB)) + (b - virtualB);
}

/// Upper half of the digits of a number (Veltkamp).
double UpperHalf(double a) {
    const double shifted = 134217729.0 * a;  // 2^27 + 1
    return shifted - (shifted - a);
}

/// Rounded product and what the rounding lost (Dekker).
void TwoProduct(double a, double b, double& product, double& lost) {
    product = a * b;
    const double aUpper = UpperHalf(a), aLower = a - aUpper;
    const double bUpper = UpperHalf(b), bLower = b - bUpper;
    lost = aLower * bLower - (((product - aUpper * bUpper) - aLower * bUpper) - aUpper * bLower);
}

Expansion<2> Difference(double a, double b) {
    double sum, lost;
    TwoSum(a, -b, sum, lost);
    Expansion<2> result;
    result.Append(lost);
    result.Append(sum);
    return result;
}

template <int A, int B>
Expansion<A + B> Sum(const Expansion<A>& a, const Expansion<B>& b, double signOfB = 1.0) {
    Expansion<A + B> result;
    if (b.size == 0) {
        std::copy_n(a.terms, a.size, result.terms);
        result.size = a.size;
        return result;
    }
    int i = 0, j = 0;
    const auto next = [&] {
        if (j == b.size || (i < a.size && std::abs(a.terms[i]) < std::abs(b.terms[j]))) return a.terms[i++];
        return signOfB * b.terms[j++];
    };
    double sum = 0.0, lost;
    while (i < a.size || j < b.size) {
        TwoSum(sum, next(), sum, lost);
        result.Append(lost);
    }
    result.Append(sum);
    return result;
}

template <int A>
Expansion<2 * A> Scale(const Expansion<A>& a, double factor) {
    Expansion<2 * A> result;
    if (factor == 0.0) return result;
    double sum = 0.0, lost;
    for (int i = 0; i < a.size; ++i) {
        double product, productLost;
        TwoProduct(a.terms[i], factor, product, productLost);
        TwoSum(sum, productLost, sum, lost);
        result.Append(lost);
        TwoSum(sum, product, sum, lost);
        result.Append(lost);
    }
    result.Append(sum);
    return result;
}

template <int A>
Expansion<4 * A> Product(const Expansion<A>& a, const Expansion<2>& b) {
    return Sum(Scale(a, b.size > 0 ? b.terms[0] : 0.0), Scale(a, b.size > 1 ? b.terms[1] : 0.0));
}

struct ExactVector {
    Expansion<2> x, y, z;
};

ExactVector Difference(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return {Difference(a.x, b.x), Difference(a.y, b.y), Difference(a.z, b.z)};
}

int SignOfDeterminant(const ExactVector& u, const ExactVector& v, const ExactVector& w) {
    const auto minor = [](const Expansion<2>& a, const Expansion<2>& b, const Expansion<2>& c, const Expansion<2>& d) {
        return Sum(Product(a, d), Product(b, c), -1.0);  // a d − b c
    };
    return Sum(Sum(Product(minor(u.y, u.z, v.y, v.z), w.x), Product(minor(u.z, u.x, v.z, v.x), w.y)),
               Product(minor(u.x, u.y, v.x, v.y), w.z))
        .Sign();
}

/// The same for points on a common grid of 2⁻⁶⁰ times their largest coordinate, by integers. That is nearly every
/// point, and many times as fast. Nothing when a point lies between the grid.
std::optional<int> FindOrientationOnGrid(const VEQTYV3Vector (&points)[4]) {
    using Wide = __int128;
    double largest = 0.0;
    for (const VEQTYV3Vector& p : points)
        largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
    const double scale = std::ldexp(1.0, 59 - std::ilogb(largest));
    std::int64_t grid[4][3];
    for (int i = 0; i < 4; ++i) {
        for (int k = 0; k < 3; ++k) {
            const double scaled = points[i][k] * scale;
            grid[i][k] = static_cast<std::int64_t>(scaled);
            if (static_cast<double>(grid[i][k]) != scaled) return std::nullopt;
        }
    }
    Wide u[3], v[3];
    for (int k = 0; k < 3; ++k) {
        u[k] = grid[1][k] - grid[0][k];
        v[k] = grid[2][k] - grid[0][k];
    }
    // The determinant needs 190 bits: upper·2⁶⁴ + lower.
    Wide upper = 0, lower = 0;
    for (int k = 0; k < 3; ++k) {
        const int i = (k + 1) % 3, j = (k + 2) % 3;
        const Wide minor = u[i] * v[j] - u[j] * v[i];
        const Wide w = grid[3][k] - grid[0][k];
        upper += (minor >> 64) * w;
        lower += static_cast<Wide>(static_cast<std::uint64_t>(minor)) * w;
    }
    upper += lower >> 64;
    if (upper != 0) return upper > 0 ? 1 : -1;
    return static_cast<std::uint64_t>(lower) != 0 ? 1 : 0;
}

}  // namespace

int ExactOrientation(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c, const VEQTYV3Vector& p) {
    const VEQTYV3Vector u = b - a, v = c - a, w = p - a;
    const double yz = u.y * v.z, zy = u.z * v.y, zx = u.z * v.x, xz = u.x * v.z, xy = u.x * v.y, yx = u.y * v.x;
    const double determinant = w.x * (yz - zy) + w.y * (zx - xz) + w.z * (xy - yx);
    const double permanent = std::abs(w.x) * (std::abs(yz) + std::abs(zy)) +
                             std::abs(w.y) * (std::abs(zx) + std::abs(xz)) +
                             std::abs(w.z) * (std::abs(xy) + std::abs(yx));
    constexpr double epsilon = std::numeric_limits<double>::epsilon() / 2;
    constexpr double errorFactor = (7.0 + 56.0 * epsilon) * epsilon;
    if (determinant > errorFactor * permanent) return 1;
    if (-determinant > errorFactor * permanent) return -1;
    if (permanent == 0.0) return 0;  // no product underflows, so the three vectors really lie in one plane
    if (const std::optional<int> orientation = FindOrientationOnGrid({a, b, c, p})) return *orientation;
    return SignOfDeterminant(Difference(b, a), Difference(c, a), Difference(p, a));
}
