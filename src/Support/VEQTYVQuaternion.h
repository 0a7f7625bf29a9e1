#pragma once

#include "Support/VEQTYV3x3Matrix.h"

/// Quaternion w + xi + yj + zk, the scalar part first in memory; the identity rotation by default.
class VEQTYVQuaternion {
public:
    double w = 1.0;
    double x = 0.0;
    double y = 0.0;
    double z = 0.0;

    constexpr VEQTYVQuaternion() = default;
    constexpr VEQTYVQuaternion(double w, double x, double y, double z) : w(w), x(x), y(y), z(z) {}
    /// From four doubles in the order w, x, y, z, or x, y, z, w when `scalarLast`.
    constexpr VEQTYVQuaternion(const double (&c)[4], bool scalarLast)
        : VEQTYVQuaternion(c[scalarLast ? 3 : 0], c[scalarLast ? 0 : 1], c[scalarLast ? 1 : 2], c[scalarLast ? 2 : 3]) {
    }
    constexpr void Get(double (&c)[4], bool scalarLast) const {
        c[scalarLast ? 3 : 0] = w;
        c[scalarLast ? 0 : 1] = x;
        c[scalarLast ? 1 : 2] = y;
        c[scalarLast ? 2 : 3] = z;
    }

    constexpr double& operator[](int i) { return i == 0 ? w : i == 1 ? x : i == 2 ? y : z; }
    constexpr double operator[](int i) const { return i == 0 ? w : i == 1 ? x : i == 2 ? y : z; }

    constexpr VEQTYV3Vector GetVectorPart() const { return {x, y, z}; }
    constexpr VEQTYVQuaternion Conjugate() const { return {w, -x, -y, -z}; }
    double Norm() const { return std::sqrt(w * w + x * x + y * y + z * z); }
    /// Scales to unit length; false, and nothing changes, when the length is not above the tolerance.
    bool Normalize(double tolerance = 0.0);

    /// Quaternion of a rotation matrix, with w ≥ 0 (Shepperd's method: never divides by a small number).
    void ImportMatrix(const VEQTYV3x3Matrix& rotation);
    /// Rotation matrix of a unit quaternion.
    void ExportMatrix(VEQTYV3x3Matrix& rotation) const;
    VEQTYV3x3Matrix GetMatrix() const {
        return {1 - 2 * (y * y + z * z), 2 * (x * y - w * z),     2 * (x * z + w * y),  //
                2 * (x * y + w * z),     1 - 2 * (x * x + z * z), 2 * (y * z - w * x),  //
                2 * (x * z - w * y),     2 * (y * z + w * x),     1 - 2 * (x * x + y * y)};
    }
    /// Angles about x, y and z of the rotation Rz(angles[2]) Ry(angles[1]) Rx(angles[0]).
    void ExportAngles(double (&angles)[3]) const;
    /// Angle in [0, π] and unit axis; angle 0 and axis x when the vector part is not longer than the tolerance.
    void GetAngleAxis(double& angle, VEQTYV3Vector& axis, double tolerance = 1e-6) const;
    /// Shortest rotation that turns one direction into another, about a fixed perpendicular when they are opposite; a
    /// zero vector gives the identity.
    void SetFromVectors(VEQTYV3Vector from, VEQTYV3Vector to);
    /// Rotation at fraction f of the short way from a to b, at constant speed.
    static VEQTYVQuaternion Slerp(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b, double f);

    friend constexpr bool operator==(const VEQTYVQuaternion&, const VEQTYVQuaternion&) = default;
};

constexpr VEQTYVQuaternion operator+(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b) {
    return {a.w + b.w, a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr VEQTYVQuaternion operator-(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b) {
    return {a.w - b.w, a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr VEQTYVQuaternion operator-(const VEQTYVQuaternion& a) {
    return {-a.w, -a.x, -a.y, -a.z};
}
constexpr VEQTYVQuaternion operator*(const VEQTYVQuaternion& a, double s) {
    return {a.w * s, a.x * s, a.y * s, a.z * s};
}
constexpr VEQTYVQuaternion operator*(double s, const VEQTYVQuaternion& a) {
    return a * s;
}
/// Hamilton product: the rotation b, then a.
constexpr VEQTYVQuaternion operator*(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b) {
    return {a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z, a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
            a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x, a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w};
}
constexpr double Dot(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b) {
    return a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z;
}
/// Total order of the components, w first.
inline int Compare(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b) {
    return CompareNumbers(&a.w, &b.w, 4);
}
