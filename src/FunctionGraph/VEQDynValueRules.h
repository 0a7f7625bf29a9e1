#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <tuple>
#include <utility>

#include "Support/VEQTYVTransformation.h"

// What the function graph must know of a value class, as free functions beside it or here:
//
//     V ZeroLike(const V& v);                    // in the shape of v (size of a matrix, kind of a spatial vector)
//     V OneLike(const V& v);                     // only for types that have a one: 1 x = x
//     int Compare(const V& a, const V& b);       // total order like strcmp: NaN last and equal to itself, −0 equal to
//     0 std::uint64_t HashValue(const V& v);       // equal for values that compare equal VEQTYVStream&
//     operator<<(VEQTYVStream&, const V&);
//
// and, where the plain operator does not say it, what the operations between functions compute:
//
//     ProductValue(a, b)   InverseValue(a)   TransposeValue(a)

inline std::uint64_t CombineHashes(std::uint64_t a, std::uint64_t b) {
    a = (a ^ b) * 0x9e3779b97f4a7c15;
    return a ^ (a >> 32);
}
inline std::uint64_t HashValue(double v) {
    if (std::isnan(v)) return 1;
    return CombineHashes(0, std::bit_cast<std::uint64_t>(v + 0.0));  // −0.0 becomes 0.0
}
inline std::uint64_t HashValue(int v) {
    return CombineHashes(0, static_cast<std::uint64_t>(v));
}
inline std::uint64_t HashValue(bool v) {
    return v;
}
inline std::uint64_t HashValue(const void* v) {
    return CombineHashes(0, std::bit_cast<std::uint64_t>(v));
}
inline std::uint64_t HashNumbers(const double* v, int count) {
    std::uint64_t hash = static_cast<std::uint64_t>(count);
    for (int i = 0; i < count; ++i)
        hash = CombineHashes(hash, HashValue(v[i]));
    return hash;
}
inline std::uint64_t HashValue(const VEQTYV3Vector& v) {
    return HashNumbers(&v.x, 3);
}
inline std::uint64_t HashValue(const VEQTYV3x3Matrix& m) {
    return HashNumbers(m.GetBuffer(), 9);
}
inline std::uint64_t HashValue(const VEQTYVQuaternion& q) {
    return HashNumbers(&q.w, 4);
}
inline std::uint64_t HashValue(const VEQTYVTransformation& t) {
    return CombineHashes(HashValue(t.GetMatrix()), HashValue(t.GetVector()));
}

inline int Compare(double a, double b) {
    return CompareNumbers(a, b);
}
inline int Compare(bool a, bool b) {
    return static_cast<int>(a) - static_cast<int>(b);
}
inline int Compare(int a, int b) {
    return a < b ? -1 : a > b;
}
inline int Compare(const void* a, const void* b) {
    return a < b ? -1 : a > b;
}

inline double ZeroLike(double) {
    return 0.0;
}
inline double OneLike(double) {
    return 1.0;
}
inline bool ZeroLike(bool) {
    return false;
}
inline bool OneLike(bool) {
    return true;
}
inline VEQTYV3Vector ZeroLike(const VEQTYV3Vector&) {
    return {};
}
inline VEQTYV3x3Matrix ZeroLike(const VEQTYV3x3Matrix&) {
    return VEQTYV3x3Matrix(0.0);
}
inline VEQTYV3x3Matrix OneLike(const VEQTYV3x3Matrix&) {
    return {};
}
inline VEQTYVQuaternion ZeroLike(const VEQTYVQuaternion&) {
    return {0, 0, 0, 0};
}
inline VEQTYVQuaternion OneLike(const VEQTYVQuaternion&) {
    return {};
}
inline VEQTYVTransformation ZeroLike(const VEQTYVTransformation&) {
    return {VEQTYV3Vector(), VEQTYV3x3Matrix(0.0)};
}
inline VEQTYVTransformation OneLike(const VEQTYVTransformation&) {
    return {};
}

// Several values together.

template <class... V>
std::tuple<V...> ZeroLike(const std::tuple<V...>& t) {
    return std::apply([](const V&... v) { return std::tuple<V...>(ZeroLike(v)...); }, t);
}
template <class... V>
int Compare(const std::tuple<V...>& a, const std::tuple<V...>& b) {
    return [&]<std::size_t... i>(std::index_sequence<i...>) {
        int order = 0;
        ((order = order ? order : Compare(std::get<i>(a), std::get<i>(b))), ...);
        return order;
    }
    (std::index_sequence_for<V...>());
}
template <class... V>
std::uint64_t HashValue(const std::tuple<V...>& t) {
    std::uint64_t hash = 0;
    std::apply([&hash](const V&... v) { ((hash = CombineHashes(hash, HashValue(v))), ...); }, t);
    return hash;
}

/// Exactly zero or one; never for a NaN. A type without a one has no value that is one.
template <class V>
bool IsZero(const V& v) {
    return Compare(v, ZeroLike(v)) == 0;
}
template <class V>
bool IsOne(const V& v) {
    if constexpr (requires { OneLike(v); }) {
        return Compare(v, OneLike(v)) == 0;
    } else {
        return false;
    }
}

template <class A, class B>
auto ProductValue(const A& a, const B& b) {
    return a * b;
}
inline double ProductValue(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return Dot(a, b);
}
/// The transpose: the inverse of a rotation, which is what every 3x3 matrix that equations invert is.
inline VEQTYV3x3Matrix InverseValue(const VEQTYV3x3Matrix& m) {
    return m.Transpose();
}
inline VEQTYVTransformation InverseValue(const VEQTYVTransformation& t) {
    return t.Inverse();
}
inline VEQTYV3x3Matrix TransposeValue(const VEQTYV3x3Matrix& m) {
    return m.Transpose();
}
inline VEQTYVQuaternion TransposeValue(const VEQTYVQuaternion& q) {
    return q.Conjugate();
}
