#pragma once

#include "Numerics/VEQDynRRArticulatedInertia.h"

/// Mass properties of one rigid body in its frame, with the spatial matrix that follows from them kept ready.
class VEQDynRRInertia {
public:
    /// All zero.
    VEQDynRRInertia() : VEQDynRRInertia(0.0, VEQTYV3Vector(), VEQTYV3x3Matrix(0.0)) {}
    /// Mass, centre of gravity and rotational inertia about the centre of gravity.
    VEQDynRRInertia(double mass, const VEQTYV3Vector& cog, const VEQTYV3x3Matrix& inertia)
        : i_(inertia), cog_(cog), mass_(mass) {
        UpdateAsMatrix();
    }

    const VEQTYV3x3Matrix& GetI() const { return i_; }
    const VEQTYV3Vector& GetCoG() const { return cog_; }
    const double& GetM() const { return mass_; }
    /// [[I − m c~ c~, m c~], [−m c~, m 1]]: maps a motion to a force, both at the frame's origin.
    const VEQDynRRMatrixmxn& AsMatrix() const { return spatialMatrix_; }
    VEQDynRRArticulatedInertia GetAsArticulatedInertia() const {
        return {VEQTYV3x3Matrix::CrossProduct(firstMoment_), originInertia_,
                VEQTYV3x3Matrix::Diagonal(mass_, mass_, mass_)};
    }
    void GetAsArticulatedInertia(VEQDynRRArticulatedInertia& out) const { out = GetAsArticulatedInertia(); }

    /// Force that belongs to a motion; the type of the argument is not looked at.
    VEQDynRRSpatialVector operator*(const VEQDynRRSpatialVector& x) const {
        return {originInertia_ * x.GetW() + Cross(firstMoment_, x.GetV()),
                x.GetV() * mass_ - Cross(firstMoment_, x.GetW()), VEQDynRRSpatialVector::eForce};
    }

    // Sums of the three defining quantities, as the derivatives of inertia expressions need them. They are NOT the
    // inertia of two bodies put together; articulated inertias add up like that.
    VEQDynRRInertia& operator+=(const VEQDynRRInertia& b) {
        return *this = {mass_ + b.mass_, cog_ + b.cog_, i_ + b.i_};
    }
    VEQDynRRInertia& operator-=(const VEQDynRRInertia& b) {
        return *this = {mass_ - b.mass_, cog_ - b.cog_, i_ - b.i_};
    }

    friend bool operator==(const VEQDynRRInertia& a, const VEQDynRRInertia& b) {
        return a.i_ == b.i_ && a.cog_ == b.cog_ && a.mass_ == b.mass_;
    }

private:
    void UpdateAsMatrix();

    VEQTYV3x3Matrix i_;
    VEQTYV3Vector cog_;
    double mass_;
    // Derived from the three above.
    VEQTYV3Vector firstMoment_;      // m c
    VEQTYV3x3Matrix originInertia_;  // about the frame's origin
    VEQDynRRMatrixmxn spatialMatrix_;
};

inline VEQDynRRInertia operator+(VEQDynRRInertia a, const VEQDynRRInertia& b) {
    return a += b;
}
inline VEQDynRRInertia operator-(VEQDynRRInertia a, const VEQDynRRInertia& b) {
    return a -= b;
}

/// Total order: rotational inertia, centre of gravity, mass.
inline int Compare(const VEQDynRRInertia& a, const VEQDynRRInertia& b) {
    if (const int order = Compare(a.GetI(), b.GetI())) return order;
    if (const int order = Compare(a.GetCoG(), b.GetCoG())) return order;
    return CompareNumbers(a.GetM(), b.GetM());
}
inline bool operator<(const VEQDynRRInertia& a, const VEQDynRRInertia& b) {
    return Compare(a, b) < 0;
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRInertia& inertia);
