#pragma once

#include "Support/VEQTYVTransformation.h"

class VEQTYVStream;

/// Motion or force in six dimensions, the angular part first: a motion is (ω; v), a force is (moment; force). Both
/// are written at the origin and in the axes of one frame.
class VEQDynRRSpatialVector {
public:
    enum Type { eNoType = 0, eMotion = 1, eForce = 2 };

    constexpr VEQDynRRSpatialVector() = default;
    explicit constexpr VEQDynRRSpatialVector(Type type) : type_(type) {}
    constexpr VEQDynRRSpatialVector(const VEQTYV3Vector& w, const VEQTYV3Vector& v, Type type)
        : w_(w), v_(v), type_(type) {}
    /// Reads three doubles from each pointer; a null pointer gives a zero part.
    constexpr VEQDynRRSpatialVector(const double* w, const double* v, Type type) : type_(type) {
        if (w) w_ = {w[0], w[1], w[2]};
        if (v) v_ = {v[0], v[1], v[2]};
    }

    /// Angular part: angular velocity or moment.
    constexpr const VEQTYV3Vector& GetW() const { return w_; }
    constexpr VEQTYV3Vector& GetW() { return w_; }
    /// Linear part: velocity or force.
    constexpr const VEQTYV3Vector& GetV() const { return v_; }
    constexpr VEQTYV3Vector& GetV() { return v_; }
    constexpr Type GetType() const { return type_; }
    constexpr void SetType(Type type) { type_ = type; }

    /// Component 0 to 2 of the angular part, 3 to 5 of the linear part.
    constexpr double& operator()(int i) { return i < 3 ? w_[i] : v_[i - 3]; }
    constexpr double operator()(int i) const { return i < 3 ? w_[i] : v_[i - 3]; }

    // The type of a result is that of the left operand.
    constexpr VEQDynRRSpatialVector& operator+=(const VEQDynRRSpatialVector& b) {
        w_ += b.w_;
        v_ += b.v_;
        return *this;
    }
    constexpr VEQDynRRSpatialVector& operator-=(const VEQDynRRSpatialVector& b) {
        w_ -= b.w_;
        v_ -= b.v_;
        return *this;
    }
    constexpr VEQDynRRSpatialVector& operator*=(double s) {
        w_ *= s;
        v_ *= s;
        return *this;
    }

    /// Cross product of this, read as a motion, with b: a motion when b is one, else a force (b is read as one).
    constexpr VEQDynRRSpatialVector Cross(const VEQDynRRSpatialVector& b) const {
        if (b.type_ == eMotion) return {::Cross(w_, b.w_), ::Cross(w_, b.v_) + ::Cross(v_, b.w_), eMotion};
        return {::Cross(w_, b.w_) + ::Cross(v_, b.v_), ::Cross(w_, b.v_), eForce};
    }
    /// Sum of the six products; the power when one is a motion and the other a force.
    constexpr double Dot(const VEQDynRRSpatialVector& b) const { return ::Dot(w_, b.w_) + ::Dot(v_, b.v_); }
    /// Length of the angular part plus length of the linear part.
    double GetNorm() const { return w_.Norm() + v_.Norm(); }

    /// The vector in axes that R turns it into. A vector without type gives zero.
    static constexpr VEQDynRRSpatialVector ApplyRotation(const VEQTYV3x3Matrix& r, const VEQDynRRSpatialVector& x) {
        if (x.type_ == eNoType) return {};
        return {r * x.w_, r * x.v_, x.type_};
    }
    /// The vector of the local frame of a placement, written at the origin and in the axes of the parent frame. A
    /// vector without type gives zero.
    static constexpr VEQDynRRSpatialVector ApplyPlacement(const VEQTYVTransformation& t,
                                                          const VEQDynRRSpatialVector& x) {
        VEQDynRRSpatialVector result = ApplyRotation(t.GetMatrix(), x);
        if (x.type_ == eMotion) result.v_ += ::Cross(t.GetVector(), result.w_);
        if (x.type_ == eForce) result.w_ += ::Cross(t.GetVector(), result.v_);
        return result;
    }

    friend constexpr bool operator==(const VEQDynRRSpatialVector&, const VEQDynRRSpatialVector&) = default;

private:
    VEQTYV3Vector w_;
    VEQTYV3Vector v_;
    Type type_ = eNoType;
};

constexpr VEQDynRRSpatialVector operator+(VEQDynRRSpatialVector a, const VEQDynRRSpatialVector& b) {
    return a += b;
}
constexpr VEQDynRRSpatialVector operator-(VEQDynRRSpatialVector a, const VEQDynRRSpatialVector& b) {
    return a -= b;
}
constexpr VEQDynRRSpatialVector operator-(const VEQDynRRSpatialVector& a) {
    return {-a.GetW(), -a.GetV(), a.GetType()};
}
constexpr VEQDynRRSpatialVector operator*(VEQDynRRSpatialVector a, double s) {
    return a *= s;
}

/// Total order: type, then the angular, then the linear part.
inline int Compare(const VEQDynRRSpatialVector& a, const VEQDynRRSpatialVector& b) {
    if (a.GetType() != b.GetType()) return a.GetType() < b.GetType() ? -1 : 1;
    const int order = Compare(a.GetW(), b.GetW());
    return order ? order : Compare(a.GetV(), b.GetV());
}
inline bool operator<(const VEQDynRRSpatialVector& a, const VEQDynRRSpatialVector& b) {
    return Compare(a, b) < 0;
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRSpatialVector& x);
