#pragma once

#include <algorithm>
#include <cmath>

#include "Support/Numbers.h"

/// Direction or displacement. The three doubles are contiguous: `&v.x` serves as `double[3]`.
struct VEQTYV3Vector {
    double x = 0.0;
    double y = 0.0;
    double z = 0.0;

    constexpr VEQTYV3Vector() = default;
    constexpr VEQTYV3Vector(double x, double y, double z) : x(x), y(y), z(z) {}
    explicit constexpr VEQTYV3Vector(const double (&c)[3]) : x(c[0]), y(c[1]), z(c[2]) {}

    constexpr double& operator[](int i) { return i == 0 ? x : (i == 1 ? y : z); }
    constexpr double operator[](int i) const { return i == 0 ? x : (i == 1 ? y : z); }

    constexpr VEQTYV3Vector& operator+=(const VEQTYV3Vector& b) { return *this = {x + b.x, y + b.y, z + b.z}; }
    constexpr VEQTYV3Vector& operator-=(const VEQTYV3Vector& b) { return *this = {x - b.x, y - b.y, z - b.z}; }
    constexpr VEQTYV3Vector& operator*=(double s) { return *this = {x * s, y * s, z * s}; }
    constexpr VEQTYV3Vector& operator/=(double s) { return *this = {x / s, y / s, z / s}; }

    constexpr double SquareNorm() const { return x * x + y * y + z * z; }
    double Norm() const { return std::sqrt(SquareNorm()); }

    /// Scales to unit length and returns the former length. A vector not longer than the tolerance stays as it is,
    /// so the zero vector stays zero.
    double Normalize(double tolerance = 0.0);

    /// The same for components so small or so large that their squares leave the range of a double.
    double NormalizeRobustly();

    /// Angle between two directions in [0, π]; accurate also for nearly parallel ones.
    double AngleTo(const VEQTYV3Vector& other) const;

    /// Distance of this position from a line; the direction needs no unit length.
    double DistanceToLine(const VEQTYV3Vector& point, const VEQTYV3Vector& direction) const;

    /// Foot of the perpendicular from this position on a plane; the normal needs no unit length.
    VEQTYV3Vector ProjectOnPlane(const VEQTYV3Vector& planePoint, const VEQTYV3Vector& normal) const;
};

constexpr VEQTYV3Vector operator+(VEQTYV3Vector a, const VEQTYV3Vector& b) {
    return a += b;
}
constexpr VEQTYV3Vector operator-(VEQTYV3Vector a, const VEQTYV3Vector& b) {
    return a -= b;
}
constexpr VEQTYV3Vector operator-(const VEQTYV3Vector& a) {
    return {-a.x, -a.y, -a.z};
}
constexpr VEQTYV3Vector operator*(VEQTYV3Vector a, double s) {
    return a *= s;
}
constexpr VEQTYV3Vector operator*(double s, VEQTYV3Vector a) {
    return a *= s;
}
constexpr VEQTYV3Vector operator/(VEQTYV3Vector a, double s) {
    return a /= s;
}
constexpr bool operator==(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return a.x == b.x && a.y == b.y && a.z == b.z;
}

constexpr double Dot(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr VEQTYV3Vector Cross(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

/// Total order of the components, x first.
inline int Compare(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    return CompareNumbers(&a.x, &b.x, 3);
}

/// Some unit vector at right angles to a non-zero direction; always the same one for the same direction.
inline VEQTYV3Vector AnyPerpendicular(const VEQTYV3Vector& direction) {
    const double ax = std::abs(direction.x), ay = std::abs(direction.y), az = std::abs(direction.z);
    const VEQTYV3Vector axis = ax <= ay && ax <= az ? VEQTYV3Vector(1, 0, 0)
                               : ay <= az           ? VEQTYV3Vector(0, 1, 0)
                                                    : VEQTYV3Vector(0, 0, 1);
    VEQTYV3Vector perpendicular = Cross(direction, axis);
    perpendicular.NormalizeRobustly();
    return perpendicular;
}

/// Position. Differs from a vector only in that a transformation also shifts it.
struct VEQTYV3Point : VEQTYV3Vector {
    using VEQTYV3Vector::VEQTYV3Vector;
    constexpr VEQTYV3Point() = default;
    constexpr VEQTYV3Point(const VEQTYV3Vector& v) : VEQTYV3Vector(v) {}
};

// A point moved by a vector stays a point, and so does a mean of points; only the difference of two is a vector.
constexpr VEQTYV3Point operator+(const VEQTYV3Point& a, const VEQTYV3Vector& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr VEQTYV3Point operator-(const VEQTYV3Point& a, const VEQTYV3Vector& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr VEQTYV3Vector operator-(const VEQTYV3Point& a, const VEQTYV3Point& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr VEQTYV3Point operator-(const VEQTYV3Point& a) {
    return {-a.x, -a.y, -a.z};
}
constexpr VEQTYV3Point operator*(const VEQTYV3Point& a, double s) {
    return {a.x * s, a.y * s, a.z * s};
}
constexpr VEQTYV3Point operator*(double s, const VEQTYV3Point& a) {
    return a * s;
}
constexpr VEQTYV3Point operator/(const VEQTYV3Point& a, double s) {
    return {a.x / s, a.y / s, a.z / s};
}

inline double VEQTYV3Vector::Normalize(double tolerance) {
    const double norm = Norm();
    if (norm > tolerance) *this /= norm;
    return norm;
}

inline double VEQTYV3Vector::NormalizeRobustly() {
    const double largest = std::max({std::abs(x), std::abs(y), std::abs(z)});
    if (!(largest > 0.0) || !std::isfinite(largest)) return largest;
    *this /= largest;
    return largest * Normalize();
}

inline double VEQTYV3Vector::AngleTo(const VEQTYV3Vector& other) const {
    return std::atan2(Cross(*this, other).Norm(), Dot(*this, other));
}

inline double VEQTYV3Vector::DistanceToLine(const VEQTYV3Vector& point, const VEQTYV3Vector& direction) const {
    const VEQTYV3Vector arm = *this - point;
    const double length = direction.Norm();
    return length > 0.0 ? Cross(arm, direction).Norm() / length : arm.Norm();
}

inline VEQTYV3Vector VEQTYV3Vector::ProjectOnPlane(const VEQTYV3Vector& planePoint, const VEQTYV3Vector& normal) const {
    const double square = normal.SquareNorm();
    return square > 0.0 ? *this - normal * (Dot(*this - planePoint, normal) / square) : *this;
}
