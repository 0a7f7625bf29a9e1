#pragma once

#include <cmath>

#include "Numerics/VEQDynRRSpatialVector.h"

/// Short vector of up to seven entries: joint values, or a spatial vector flattened to six numbers.
class VEQDynRRVectorn {
public:
    static constexpr int Capacity = 7;

    constexpr VEQDynRRVectorn() = default;
    /// Copies n values, or takes n zeros when there are none. A count that does not fit gives the empty vector.
    constexpr VEQDynRRVectorn(int n, const double* values) : n_(n >= 0 && n <= Capacity ? n : 0) {
        for (int i = 0; values && i < n_; ++i)
            entries_[i] = values[i];
    }
    /// Six entries: the LINEAR part first for a force, the angular part first for everything else.
    explicit constexpr VEQDynRRVectorn(const VEQDynRRSpatialVector& x) : n_(6) {
        const int first = x.GetType() == VEQDynRRSpatialVector::eForce ? 3 : 0;
        for (int i = 0; i < 3; ++i) {
            entries_[i] = x(first + i);
            entries_[3 + i] = x(3 - first + i);
        }
    }

    constexpr int GetN() const { return n_; }
    constexpr const double* GetVector() const { return entries_; }
    constexpr double& operator[](int i) { return entries_[i]; }
    constexpr double operator[](int i) const { return entries_[i]; }
    constexpr double& operator()(int i) { return entries_[i]; }
    constexpr double operator()(int i) const { return entries_[i]; }

    // A result has the count of the left operand; entries that the right one lacks count as zero.
    constexpr VEQDynRRVectorn& operator+=(const VEQDynRRVectorn& b) {
        for (int i = 0; i < n_; ++i)
            entries_[i] += b.entries_[i];
        return *this;
    }
    constexpr VEQDynRRVectorn& operator-=(const VEQDynRRVectorn& b) {
        for (int i = 0; i < n_; ++i)
            entries_[i] -= b.entries_[i];
        return *this;
    }
    constexpr VEQDynRRVectorn& operator*=(double s) {
        for (int i = 0; i < n_; ++i)
            entries_[i] *= s;
        return *this;
    }
    constexpr VEQDynRRVectorn operator-() const {
        VEQDynRRVectorn result = *this;
        for (int i = 0; i < n_; ++i)
            result.entries_[i] = -entries_[i];
        return result;
    }
    /// Dot product.
    constexpr double operator*(const VEQDynRRVectorn& b) const {
        double sum = 0.0;
        for (int i = 0; i < n_; ++i)
            sum += entries_[i] * b.entries_[i];
        return sum;
    }

    double GetNorm() const { return std::sqrt(*this * *this); }

    friend constexpr bool operator==(const VEQDynRRVectorn& a, const VEQDynRRVectorn& b) {
        return a.n_ == b.n_ && std::equal(a.entries_, a.entries_ + a.n_, b.entries_);
    }

private:
    int n_ = 0;
    double entries_[Capacity] = {};  // those from n on stay zero
};

constexpr VEQDynRRVectorn operator+(VEQDynRRVectorn a, const VEQDynRRVectorn& b) {
    return a += b;
}
constexpr VEQDynRRVectorn operator-(VEQDynRRVectorn a, const VEQDynRRVectorn& b) {
    return a -= b;
}
constexpr VEQDynRRVectorn operator*(VEQDynRRVectorn a, double s) {
    return a *= s;
}

/// Total order: the count, then the entries.
inline int Compare(const VEQDynRRVectorn& a, const VEQDynRRVectorn& b) {
    if (a.GetN() != b.GetN()) return a.GetN() < b.GetN() ? -1 : 1;
    return CompareNumbers(a.GetVector(), b.GetVector(), a.GetN());
}
inline bool operator<(const VEQDynRRVectorn& a, const VEQDynRRVectorn& b) {
    return Compare(a, b) < 0;
}

/// Writes [a, b, c].
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRVectorn& x);
