#pragma once

#include "Numerics/VEQDynRRMatrixmxn.h"

/// Inertia of a body together with what hangs on it: the symmetric matrix [[I, H], [Hᵀ, M]] that maps a motion to a
/// force.
class VEQDynRRArticulatedInertia {
public:
    /// All zero.
    constexpr VEQDynRRArticulatedInertia() = default;
    constexpr VEQDynRRArticulatedInertia(const VEQTYV3x3Matrix& h, const VEQTYV3x3Matrix& i, const VEQTYV3x3Matrix& m)
        : h_(h), i_(i), m_(m) {}

    constexpr const VEQTYV3x3Matrix& GetH() const { return h_; }  ///< coupling block
    constexpr const VEQTYV3x3Matrix& GetI() const { return i_; }  ///< angular block
    constexpr const VEQTYV3x3Matrix& GetM() const { return m_; }  ///< linear block
    void AsMatrix(VEQDynRRMatrixmxn& out) const;

    constexpr VEQDynRRArticulatedInertia& operator+=(const VEQDynRRArticulatedInertia& b) {
        h_ += b.h_;
        i_ += b.i_;
        m_ += b.m_;
        return *this;
    }
    constexpr VEQDynRRArticulatedInertia& operator-=(const VEQDynRRArticulatedInertia& b) {
        h_ -= b.h_;
        i_ -= b.i_;
        m_ -= b.m_;
        return *this;
    }
    static constexpr VEQDynRRArticulatedInertia Add(VEQDynRRArticulatedInertia a, const VEQDynRRArticulatedInertia& b) {
        return a += b;
    }

    /// The inertia given in the parent frame of a placement, written in its local frame: X(T)ᵀ A X(T) as long as the
    /// linear block is a multiple of the identity, as it is for rigid bodies and sums of them.
    static VEQDynRRArticulatedInertia ApplyPlacement(const VEQTYVTransformation& t,
                                                     const VEQDynRRArticulatedInertia& a);

    friend constexpr bool operator==(const VEQDynRRArticulatedInertia&, const VEQDynRRArticulatedInertia&) = default;

private:
    VEQTYV3x3Matrix h_{0.0};
    VEQTYV3x3Matrix i_{0.0};
    VEQTYV3x3Matrix m_{0.0};
};

constexpr VEQDynRRArticulatedInertia operator+(VEQDynRRArticulatedInertia a, const VEQDynRRArticulatedInertia& b) {
    return a += b;
}
constexpr VEQDynRRArticulatedInertia operator-(const VEQDynRRArticulatedInertia& a) {
    return {-a.GetH(), -a.GetI(), -a.GetM()};
}

/// Total order: H, I, M.
inline int Compare(const VEQDynRRArticulatedInertia& a, const VEQDynRRArticulatedInertia& b) {
    if (const int order = Compare(a.GetH(), b.GetH())) return order;
    if (const int order = Compare(a.GetI(), b.GetI())) return order;
    return Compare(a.GetM(), b.GetM());
}
inline bool operator<(const VEQDynRRArticulatedInertia& a, const VEQDynRRArticulatedInertia& b) {
    return Compare(a, b) < 0;
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRArticulatedInertia& a);
