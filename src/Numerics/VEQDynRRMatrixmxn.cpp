/*
 * Does the arithmetic of small matrices in their fixed inline storage. Matrix products start from
 * a zeroed result and let AddProduct accumulate into it, reading the left operand through a Factor
 * so that plain and transposed operands share one loop. The spatial transform mark selects a
 * shorter product. Sums and scaling drop the mark by writing through the non-const GetBuffer,
 * while code that writes entries_ directly has to look after it itself.
 */
#include "Numerics/VEQDynRRMatrixmxn.h"

#include <limits>

#include "Support/VEQTYVStream.h"

namespace {

/// The left factor of a product: entry (i, k) at entries[i * rowStep + k * columnStep], so that a transpose costs
/// nothing.
struct Factor {
    const double* entries;
    int rowStep;
    int columnStep;
};

/// c += a·b for m x k and k x n matrices. Always inlined: with constant sizes it unrolls.
[[gnu::always_inline]] inline void AddProduct(Factor a, const double* __restrict b, double* __restrict c, int m, int k,
                                              int n) {
    // c must not overlap b and must start out as zeros. With j innermost, b and c are walked along
    // their rows.
    for (int i = 0; i < m; ++i) {
        for (int l = 0; l < k; ++l) {
            const double factor = a.entries[i * a.rowStep + l * a.columnStep];
            for (int j = 0; j < n; ++j)
                c[i * n + j] += factor * b[l * n + j];
        }
    }
}

void MultiplySixBySix(Factor a, const double* b, double* c, int n) {
    // The cases differ in speed only: each hands a constant n to the inlined loops, and other
    // widths take the default.
    switch (n) {
        case 1:
            return AddProduct(a, b, c, 6, 6, 1);
        case 2:
            return AddProduct(a, b, c, 6, 6, 2);
        case 3:
            return AddProduct(a, b, c, 6, 6, 3);
        case 6:
            return AddProduct(a, b, c, 6, 6, 6);
        default:
            return AddProduct(a, b, c, 6, 6, n);
    }
}

}  // namespace

VEQDynRRMatrixmxn& VEQDynRRMatrixmxn::operator+=(const VEQDynRRMatrixmxn& b) {
    // Taking the buffer removes the mark. A sum can fill the zero block of a transform, and a
    // marked product would then skip those entries.
    double* entries = GetBuffer();
    for (int i = 0; i < m_ * n_; ++i)
        entries[i] += b.entries_[i];
    return *this;
}

VEQDynRRMatrixmxn& VEQDynRRMatrixmxn::operator-=(const VEQDynRRMatrixmxn& b) {
    double* entries = GetBuffer();
    for (int i = 0; i < m_ * n_; ++i)
        entries[i] -= b.entries_[i];
    return *this;
}

VEQDynRRMatrixmxn& VEQDynRRMatrixmxn::operator*=(double s) {
    double* entries = GetBuffer();
    for (int i = 0; i < m_ * n_; ++i)
        entries[i] *= s;
    return *this;
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::operator*(const VEQDynRRMatrixmxn& b) const {
    VEQDynRRMatrixmxn c(m_, b.n_);
    const Factor a{entries_, n_, 1};
    if (isSpatialTransform_ && b.isSpatialTransform_) {
        // [[A1, 0], [B1, A1]] [[A2, 0], [B2, A2]] = [[A1 A2, 0], [B1 A2 + A1 B2, A1 A2]]
        AddProduct(a, b.entries_, c.entries_, 3, 3, 6);
        // The lower rows start at entry 3 · 6 = 18 and need all six columns of the left factor,
        // the upper ones only three: 54 + 108 = 162 multiplications instead of 216.
        AddProduct({entries_ + 18, 6, 1}, b.entries_, c.entries_ + 18, 3, 6, 6);
        c.isSpatialTransform_ = true;
    } else if (m_ == 6 && n_ == 6) {
        MultiplySixBySix(a, b.entries_, c.entries_, c.n_);
    } else {
        // A result of more than 36 entries leaves c as 0 x 0; c.n_ is then 0 and the loops write
        // nothing.
        AddProduct(a, b.entries_, c.entries_, m_, n_, c.n_);
    }
    return c;
}

VEQDynRRVectorn VEQDynRRMatrixmxn::operator*(const VEQDynRRVectorn& x) const {
    VEQDynRRVectorn y(m_, nullptr);
    for (int i = 0; i < y.GetN(); ++i) {
        for (int j = 0; j < n_; ++j)
            y[i] += entries_[i * n_ + j] * x[j];
    }
    return y;
}

VEQDynRRMatrixmxn& VEQDynRRMatrixmxn::MultLeftBy(const VEQDynRRMatrixmxn& m, bool transposed) {
    if (!transposed) return *this = m * *this;
    VEQDynRRMatrixmxn c(m.n_, n_);
    // The exchanged steps read Mᵀ: its entry (i, k) is m.entries_[i + k * m.n_]. The result needs
    // its own storage, as the old entries are read until the end.
    const Factor a{m.entries_, 1, m.n_};
    if (m.m_ == 6 && m.n_ == 6)
        MultiplySixBySix(a, entries_, c.entries_, c.n_);
    else
        AddProduct(a, entries_, c.entries_, c.m_, m.m_, c.n_);
    return *this = c;
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::GetTranspose() const {
    return VEQDynRRMatrixmxn(n_, m_, false, entries_);
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::GetSpatialTranspose() const {
    VEQDynRRMatrixmxn result(n_, 6);
    for (int i = 0; i < n_; ++i) {
        // Column j comes from row (j + 3) mod 6, so columns 0 to 2 hold the linear rows 3 to 5.
        for (int j = 0; j < 6; ++j)
            result.entries_[i * 6 + j] = entries_[(j + 3) % 6 * n_ + i];
    }
    return result;
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::GetInverse() const {
    VEQDynRRMatrixmxn a = *this;
    VEQDynRRMatrixmxn inverse(n_, m_);
    bool singular = m_ != n_;
    for (int i = 0; !singular && i < n_; ++i)
        inverse.entries_[i * n_ + i] = 1.0;

    // Gauss-Jordan elimination: the steps that turn a into the identity turn the identity into the
    // inverse. For [[0, 2], [1, 0]] the rows are swapped first, then row 1 is halved, which gives
    // [[0, 1], [0.5, 0]].
    for (int k = 0; !singular && k < n_; ++k) {
        int pivot = k;
        for (int i = k + 1; i < n_; ++i) {
            if (std::abs(a.entries_[i * n_ + k]) > std::abs(a.entries_[pivot * n_ + k])) pivot = i;
        }
        if (pivot != k) {
            std::swap_ranges(a.entries_ + k * n_, a.entries_ + (k + 1) * n_, a.entries_ + pivot * n_);
            std::swap_ranges(inverse.entries_ + k * n_, inverse.entries_ + (k + 1) * n_, inverse.entries_ + pivot * n_);
        }
        // Copied, because the loop below turns the pivot itself into 1 while later columns still
        // need the old value.
        const double divisor = a.entries_[k * n_ + k];
        singular = divisor == 0.0;
        for (int j = 0; j < n_; ++j) {
            a.entries_[k * n_ + j] /= divisor;
            inverse.entries_[k * n_ + j] /= divisor;
        }
        for (int i = 0; i < n_; ++i) {
            const double factor = i == k ? 0.0 : a.entries_[i * n_ + k];
            if (factor == 0.0) continue;
            for (int j = 0; j < n_; ++j) {
                a.entries_[i * n_ + j] -= factor * a.entries_[k * n_ + j];
                inverse.entries_[i * n_ + j] -= factor * inverse.entries_[k * n_ + j];
            }
        }
    }
    // Reached for a matrix that is not square or a pivot of exactly 0; a merely tiny pivot passes
    // and gives large entries.
    if (singular) std::fill_n(inverse.entries_, m_ * n_, std::numeric_limits<double>::quiet_NaN());
    return inverse;
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::GetInverseSpatial() const {
    VEQDynRRMatrixmxn inverse(6, 6);
    const VEQTYV3x3Matrix a = GetBlock(0, 0).Transpose();
    inverse.SetUpperLeftMatrix(a);
    inverse.SetBottomRightMatrix(a);
    // With A a rotation and B = t~ A, the block −Aᵀ B Aᵀ reduces to −Aᵀ t~, which is Bᵀ because t~
    // is skew.
    inverse.SetBottomLeftMatrix(GetBlock(3, 0).Transpose());
    // Has to follow the block setters, which take the mark off.
    inverse.isSpatialTransform_ = true;
    return inverse;
}

double VEQDynRRMatrixmxn::GetNorm() const {
    double sum = 0.0;
    for (int i = 0; i < m_ * n_; ++i)
        sum += entries_[i] * entries_[i];
    return std::sqrt(sum);
}

double VEQDynRRMatrixmxn::GetNormInf() const {
    double largest = 0.0;
    for (int i = 0; i < m_ * n_; ++i)
        largest = std::max(largest, std::abs(entries_[i]));
    return largest;
}

VEQTYV3x3Matrix VEQDynRRMatrixmxn::GetBlock(int row, int column) const {
    VEQTYV3x3Matrix block;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j)
            block(i, j) = (*this)(row + i, column + j);
    }
    return block;
}

VEQDynRRSpatialVector VEQDynRRMatrixmxn::GetColumnAs(VEQDynRRSpatialVector::Type type) const {
    VEQDynRRSpatialVector x(type);
    for (int i = 0; i < 6; ++i)
        x(i) = (*this)(i, 0);
    return x;
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::Cross_MotionXMotion(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& b) {
    constexpr auto motion = VEQDynRRSpatialVector::eMotion;
    // The type given to the second column selects the rule in Cross; the matrices themselves carry
    // no type.
    return VEQDynRRMatrixmxn(a.GetColumnAs(motion).Cross(b.GetColumnAs(motion)));
}

VEQDynRRMatrixmxn VEQDynRRMatrixmxn::Cross_MotionXForce(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& f) {
    return VEQDynRRMatrixmxn(
        a.GetColumnAs(VEQDynRRSpatialVector::eMotion).Cross(f.GetColumnAs(VEQDynRRSpatialVector::eForce)));
}

void VEQDynRRMatrixmxn::ToTransformation(const VEQDynRRMatrixmxn& x, VEQTYV3Vector& r, VEQTYVQuaternion& q) {
    const VEQTYV3x3Matrix a = x.GetBlock(0, 0);
    const VEQTYV3x3Matrix t = x.GetBlock(3, 0) * a.Transpose();
    // t is skew, and these three entries are its vector −E r, which −Eᵀ turns back into r. For
    // X(T) with R = 1 and t = (1, 2, 3) the result is (−1, −2, −3).
    r = -a.MultTranspose({t(2, 1), t(0, 2), t(1, 0)});
    q.ImportMatrix(a);
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRMatrixmxn& m) {
    stream << '[';
    for (int i = 0; i < m.GetM(); ++i) {
        stream << (i ? ", [" : "[");
        for (int j = 0; j < m.GetN(); ++j)
            stream << (j ? ", " : "") << m(i, j);
        stream << ']';
    }
    return stream << ']';
}
