#pragma once

#include "Numerics/VEQDynRRVectorn.h"

class VEQTYVQuaternion;

/// Small dense matrix of at most 36 entries: spatial transform, motion subspace, column or value of a matrix
/// expression. Never allocates.
///
/// Spatial rows are ordered angular first, like `VEQDynRRSpatialVector`. A 6x6 matrix known to be a spatial transform,
/// that is of the block form [[A, 0], [B, A]], carries a mark that lets products skip the zero and the repeated block.
/// Every access that could change an entry takes the mark off.
class VEQDynRRMatrixmxn {
public:
    static constexpr int Capacity = 36;

    /// 0 x 0
    constexpr VEQDynRRMatrixmxn() = default;
    /// Zero matrix of m rows and n columns. A size that does not fit gives 0 x 0.
    constexpr VEQDynRRMatrixmxn(int m, int n) : VEQDynRRMatrixmxn(m, n, Uninitialized()) {
        std::fill_n(entries_, m_ * n_, 0.0);
    }
    /// From m·n values given row by row, or column by column.
    constexpr VEQDynRRMatrixmxn(int m, int n, bool rowMajor, const double* values)
        : VEQDynRRMatrixmxn(m, n, Uninitialized()) {
        for (int i = 0; i < m_; ++i) {
            for (int j = 0; j < n_; ++j)
                entries_[i * n_ + j] = values[rowMajor ? i * n_ + j : j * m_ + i];
        }
    }
    /// Spatial transform X(T) = [[R, 0], [t~ R, R]]: takes a motion at the local origin in local axes to the same
    /// motion at the parent origin in parent axes.
    explicit constexpr VEQDynRRMatrixmxn(const VEQTYVTransformation& t) : VEQDynRRMatrixmxn(6, 6) {
        SetUpperLeftMatrix(t.GetMatrix());
        SetBottomRightMatrix(t.GetMatrix());
        SetBottomLeftMatrix(VEQTYV3x3Matrix::CrossProduct(t.GetVector()) * t.GetMatrix());
    }
    /// Column (W; V), whatever the type.
    explicit constexpr VEQDynRRMatrixmxn(const VEQDynRRSpatialVector& x) : VEQDynRRMatrixmxn(6, 1, Uninitialized()) {
        for (int i = 0; i < 6; ++i)
            entries_[i] = x(i);
    }
    /// Column of the vector's entries.
    explicit constexpr VEQDynRRMatrixmxn(const VEQDynRRVectorn& x)
        : VEQDynRRMatrixmxn(x.GetN(), 1, true, x.GetVector()) {}
    constexpr VEQDynRRMatrixmxn(const VEQDynRRMatrixmxn& other) { *this = other; }
    constexpr VEQDynRRMatrixmxn& operator=(const VEQDynRRMatrixmxn& other) {
        isSpatialTransform_ = other.isSpatialTransform_;
        n_ = other.n_;
        m_ = other.m_;
        std::copy_n(other.entries_, m_ * n_, entries_);
        return *this;
    }

    constexpr int GetM() const { return m_; }  ///< rows
    constexpr int GetN() const { return n_; }  ///< columns
    /// The entries row by row.
    constexpr const double* GetBuffer() const { return entries_; }
    constexpr double* GetBuffer() {
        isSpatialTransform_ = false;
        return entries_;
    }
    constexpr double operator()(int i, int j) const { return entries_[i * n_ + j]; }
    constexpr double& operator()(int i, int j) { return GetBuffer()[i * n_ + j]; }
    constexpr bool IsMarkedAsSpatialTransform() const { return isSpatialTransform_; }

    // 3x3 blocks of a 6x6 matrix; no other size has them.
    constexpr void SetUpperLeftMatrix(const VEQTYV3x3Matrix& block) { SetBlock(0, 0, block); }
    constexpr void SetUpperRightMatrix(const VEQTYV3x3Matrix& block) { SetBlock(0, 3, block); }
    constexpr void SetBottomLeftMatrix(const VEQTYV3x3Matrix& block) { SetBlock(3, 0, block); }
    constexpr void SetBottomRightMatrix(const VEQTYV3x3Matrix& block) { SetBlock(3, 3, block); }

    /// Operands of a sum must have the same size, those of a product matching ones.
    VEQDynRRMatrixmxn& operator+=(const VEQDynRRMatrixmxn& b);
    VEQDynRRMatrixmxn& operator-=(const VEQDynRRMatrixmxn& b);
    VEQDynRRMatrixmxn& operator*=(double s);
    VEQDynRRMatrixmxn& operator*=(const VEQDynRRMatrixmxn& b) { return *this = *this * b; }
    VEQDynRRMatrixmxn operator*(const VEQDynRRMatrixmxn& b) const;
    VEQDynRRVectorn operator*(const VEQDynRRVectorn& x) const;
    /// this := M·this, or Mᵀ·this
    VEQDynRRMatrixmxn& MultLeftBy(const VEQDynRRMatrixmxn& m, bool transposed = false);

    VEQDynRRMatrixmxn GetTranspose() const;
    /// Transpose of a matrix of six rows with its two halves exchanged: applied to a force in n-vector order (linear
    /// part first) it gives what the plain transpose gives for a force in spatial order.
    VEQDynRRMatrixmxn GetSpatialTranspose() const;
    /// Inverse by elimination with pivoting. A matrix without inverse gives entries that are infinite or NaN.
    VEQDynRRMatrixmxn GetInverse() const;
    /// Inverse of a spatial transform, from its left blocks alone; marked.
    VEQDynRRMatrixmxn GetInverseSpatial() const;
    void GetInverseSpatial(VEQDynRRMatrixmxn& out) const { out = GetInverseSpatial(); }

    double GetNorm() const;     ///< root of the sum of squares
    double GetNormInf() const;  ///< largest magnitude of an entry

    /// Cross products of columns: motion × motion, and motion × force.
    static VEQDynRRMatrixmxn Cross_MotionXMotion(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& b);
    static VEQDynRRMatrixmxn Cross_MotionXForce(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& f);
    /// Rotation E and position r of a transform written [[E, 0], [−E r~, E]]. For X(T) of a placement T = (R, t) these
    /// are R and −Rᵀ t.
    static void ToTransformation(const VEQDynRRMatrixmxn& x, VEQTYV3Vector& r, VEQTYVQuaternion& q);

    friend constexpr bool operator==(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& b) {
        return a.n_ == b.n_ && a.m_ == b.m_ && std::equal(a.entries_, a.entries_ + a.m_ * a.n_, b.entries_);
    }

private:
    struct Uninitialized {};
    constexpr VEQDynRRMatrixmxn(int m, int n, Uninitialized) : n_(Fits(m, n) ? n : 0), m_(Fits(m, n) ? m : 0) {}
    static constexpr bool Fits(int m, int n) {
        return m >= 0 && n >= 0 && m <= Capacity && n <= Capacity && m * n <= Capacity;
    }
    constexpr void SetBlock(int row, int column, const VEQTYV3x3Matrix& block) {
        if (m_ < 6 || n_ < 6) return;
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j)
                (*this)(row + i, column + j) = block(i, j);
        }
    }
    VEQTYV3x3Matrix GetBlock(int row, int column) const;
    VEQDynRRSpatialVector GetColumnAs(VEQDynRRSpatialVector::Type type) const;

    bool isSpatialTransform_ = false;
    int n_ = 0;
    int m_ = 0;
    double entries_[Capacity];  // row by row
};

inline VEQDynRRMatrixmxn operator+(VEQDynRRMatrixmxn a, const VEQDynRRMatrixmxn& b) {
    return a += b;
}
inline VEQDynRRMatrixmxn operator-(VEQDynRRMatrixmxn a, const VEQDynRRMatrixmxn& b) {
    return a -= b;
}
inline VEQDynRRMatrixmxn operator*(VEQDynRRMatrixmxn a, double s) {
    return a *= s;
}
inline VEQDynRRMatrixmxn operator-(VEQDynRRMatrixmxn a) {
    return a *= -1.0;
}

/// Total order: fewer columns, then fewer rows, then the entries row by row.
inline int Compare(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& b) {
    if (a.GetN() != b.GetN()) return a.GetN() < b.GetN() ? -1 : 1;
    if (a.GetM() != b.GetM()) return a.GetM() < b.GetM() ? -1 : 1;
    return CompareNumbers(a.GetBuffer(), b.GetBuffer(), a.GetM() * a.GetN());
}
inline bool operator<(const VEQDynRRMatrixmxn& a, const VEQDynRRMatrixmxn& b) {
    return Compare(a, b) < 0;
}

/// Writes [[a, b], [c, d]].
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRMatrixmxn& m);
