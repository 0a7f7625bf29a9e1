/*
 * Expands an articulated inertia to a full 6x6 matrix, rewrites it in another frame and prints it.
 */
#include "Numerics/VEQDynRRArticulatedInertia.h"

#include "Support/VEQTYVStream.h"

void VEQDynRRArticulatedInertia::AsMatrix(VEQDynRRMatrixmxn& out) const {
    out = VEQDynRRMatrixmxn(6, 6);
    out.SetUpperLeftMatrix(i_);
    out.SetUpperRightMatrix(h_);
    out.SetBottomLeftMatrix(h_.Transpose());
    out.SetBottomRightMatrix(m_);
}

VEQDynRRArticulatedInertia VEQDynRRArticulatedInertia::ApplyPlacement(const VEQTYVTransformation& t,
                                                                      const VEQDynRRArticulatedInertia& a) {
    const VEQTYV3x3Matrix& r = t.GetMatrix();
    // Cross-product matrix of the parent origin as seen from the local frame.
    const VEQTYV3x3Matrix p = VEQTYV3x3Matrix::CrossProduct(-r.MultTranspose(t.GetVector()));
    const VEQTYV3x3Matrix turnedH = r.MultTranspose(a.h_) * r;
    const VEQTYV3x3Matrix m = r * a.m_ * r.Transpose();
    const VEQTYV3x3Matrix h = turnedH + p * m;
    // Needs the finished h, whose p m part brings in the term −p m p: with R = 1, t = (1, 0, 0)
    // and nothing but a mass of 2, this gives diag(0, 2, 2).
    const VEQTYV3x3Matrix i = r.MultTranspose(a.i_) * r + p * turnedH.Transpose() - h * p;
    return {h, i, m};
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRArticulatedInertia& a) {
    return stream << "{H = " << a.GetH() << ", I = " << a.GetI() << ", M = " << a.GetM() << "}";
}
