#pragma once

#include "Support/VEQTYVQuaternion.h"

class VEQTYVStream;

/// Rigid placement p ↦ R p + t: a rotation, then a translation in memory; the identity by default.
/// The placement of a body maps points of its own frame into the world.
class VEQTYVTransformation {
public:
    constexpr VEQTYVTransformation() = default;
    constexpr VEQTYVTransformation(const VEQTYV3Vector& translation, const VEQTYV3x3Matrix& rotation)
        : rotation_(rotation), translation_(translation) {}

    constexpr const VEQTYV3x3Matrix& GetMatrix() const { return rotation_; }
    constexpr const VEQTYV3Vector& GetVector() const { return translation_; }
    constexpr void SetMatrix(const VEQTYV3x3Matrix& rotation) { rotation_ = rotation; }
    constexpr void SetVector(const VEQTYV3Vector& translation) { translation_ = translation; }

    /// Rotation of the quaternion (w, x, y, z), normalised first; a zero quaternion changes nothing.
    void SetOrientation(double w, double x, double y, double z);
    /// Turns the placement about the origin of its own frame by a quaternion given in parent axes: R := R(q) R.
    void Rotate(double w, double x, double y, double z);

    constexpr VEQTYVTransformation Inverse() const {
        return {-rotation_.MultTranspose(translation_), rotation_.Transpose()};
    }
    constexpr void Inverse(VEQTYVTransformation& out) const { out = Inverse(); }

    void Write(VEQTYVStream& stream) const;

    friend constexpr bool operator==(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
        return a.rotation_ == b.rotation_ && a.translation_ == b.translation_;
    }

private:
    VEQTYV3x3Matrix rotation_;
    VEQTYV3Vector translation_;
};

/// Turns a direction.
constexpr VEQTYV3Vector operator*(const VEQTYVTransformation& t, const VEQTYV3Vector& v) {
    return t.GetMatrix() * v;
}
/// Turns and shifts a position.
constexpr VEQTYV3Point operator*(const VEQTYVTransformation& t, const VEQTYV3Point& p) {
    return t.GetMatrix() * p + t.GetVector();
}
/// The placement b, then a.
constexpr VEQTYVTransformation operator*(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    return {a.GetMatrix() * b.GetVector() + a.GetVector(), a.GetMatrix() * b.GetMatrix()};
}

/// Total order: rotation first, then translation.
inline int Compare(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    const int order = Compare(a.GetMatrix(), b.GetMatrix());
    return order ? order : Compare(a.GetVector(), b.GetVector());
}
inline bool operator<(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    return Compare(a, b) < 0;
}
