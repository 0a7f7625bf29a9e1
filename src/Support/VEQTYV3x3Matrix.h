#pragma once

#include <utility>

#include "Support/VEQTYV3Vector.h"

/// 3x3 matrix, nine contiguous doubles row by row; the identity by default. The columns of a rotation are the
/// turned axes.
class VEQTYV3x3Matrix {
public:
    constexpr VEQTYV3x3Matrix() : m_{1, 0, 0, 0, 1, 0, 0, 0, 1} {}
    /// Every entry the same; 0.0 gives the zero matrix.
    explicit constexpr VEQTYV3x3Matrix(double entry)
        : m_{entry, entry, entry, entry, entry, entry, entry, entry, entry} {}
    constexpr VEQTYV3x3Matrix(double m00, double m01, double m02, double m10, double m11, double m12, double m20,
                              double m21, double m22)
        : m_{m00, m01, m02, m10, m11, m12, m20, m21, m22} {}
    explicit constexpr VEQTYV3x3Matrix(const double (&m)[3][3])
        : VEQTYV3x3Matrix(m[0][0], m[0][1], m[0][2], m[1][0], m[1][1], m[1][2], m[2][0], m[2][1], m[2][2]) {}

    static constexpr VEQTYV3x3Matrix FromColumns(const VEQTYV3Vector& a, const VEQTYV3Vector& b,
                                                 const VEQTYV3Vector& c) {
        return {a.x, b.x, c.x, a.y, b.y, c.y, a.z, b.z, c.z};
    }
    static constexpr VEQTYV3x3Matrix Diagonal(double a, double b, double c) { return {a, 0, 0, 0, b, 0, 0, 0, c}; }
    /// The matrix c~ with c~ v = c × v.
    static constexpr VEQTYV3x3Matrix CrossProduct(const VEQTYV3Vector& c) {
        return {0, -c.z, c.y, c.z, 0, -c.x, -c.y, c.x, 0};
    }
    /// a bᵀ
    static constexpr VEQTYV3x3Matrix OuterProduct(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
        return FromColumns(a * b.x, a * b.y, a * b.z);
    }

    constexpr double& operator()(int row, int column) { return m_[3 * row + column]; }
    constexpr double operator()(int row, int column) const { return m_[3 * row + column]; }
    constexpr const double* GetBuffer() const { return m_; }
    constexpr double* GetBuffer() { return m_; }
    constexpr VEQTYV3Vector GetRow(int i) const { return {m_[3 * i], m_[3 * i + 1], m_[3 * i + 2]}; }
    constexpr VEQTYV3Vector GetColumn(int j) const { return {m_[j], m_[3 + j], m_[6 + j]}; }
    constexpr void GetCoef(double (&row0)[9]) const { std::copy(m_, m_ + 9, row0); }
    constexpr void SetCoef(const double (&row0)[9]) { std::copy(row0, row0 + 9, m_); }

    constexpr VEQTYV3x3Matrix& operator+=(const VEQTYV3x3Matrix& b) {
        for (int i = 0; i < 9; ++i)
            m_[i] += b.m_[i];
        return *this;
    }
    constexpr VEQTYV3x3Matrix& operator-=(const VEQTYV3x3Matrix& b) {
        for (int i = 0; i < 9; ++i)
            m_[i] -= b.m_[i];
        return *this;
    }
    constexpr VEQTYV3x3Matrix& operator*=(double s) {
        for (double& entry : m_)
            entry *= s;
        return *this;
    }

    constexpr VEQTYV3x3Matrix Transpose() const {
        return {m_[0], m_[3], m_[6], m_[1], m_[4], m_[7], m_[2], m_[5], m_[8]};
    }
    /// Mᵀ v
    constexpr VEQTYV3Vector MultTranspose(const VEQTYV3Vector& v) const {
        return {m_[0] * v.x + m_[3] * v.y + m_[6] * v.z, m_[1] * v.x + m_[4] * v.y + m_[7] * v.z,
                m_[2] * v.x + m_[5] * v.y + m_[8] * v.z};
    }
    /// Mᵀ N
    constexpr VEQTYV3x3Matrix MultTranspose(const VEQTYV3x3Matrix& n) const;
    /// M := N M
    constexpr void MultFromLeftBy(const VEQTYV3x3Matrix& n);
    /// |M| v, with the magnitudes of the entries: half extents of a turned box from those of the box.
    VEQTYV3Vector AbsMult(const VEQTYV3Vector& v) const {
        const auto row = [&](int i) {
            return std::abs(m_[i]) * v.x + std::abs(m_[i + 1]) * v.y + std::abs(m_[i + 2]) * v.z;
        };
        return {row(0), row(3), row(6)};
    }

    constexpr double Determinant() const { return Dot(GetRow(0), Cross(GetRow(1), GetRow(2))); }
    /// Inverse by cofactors; infinite or NaN entries for a singular matrix.
    constexpr VEQTYV3x3Matrix Inverse() const {
        const VEQTYV3Vector a = Cross(GetRow(1), GetRow(2)), b = Cross(GetRow(2), GetRow(0)),
                            c = Cross(GetRow(0), GetRow(1));
        const double determinant = Dot(GetRow(0), a);
        return FromColumns(a / determinant, b / determinant, c / determinant);
    }

    /// Rotation by an angle in radians about an axis of any length; the identity for a zero axis.
    void SetRotation(VEQTYV3Vector axis, double angle);
    /// Rotation Rz(c) Ry(b) Rx(a): about the fixed axes x, then y, then z, in radians.
    void SetRotation(double a, double b, double c);
    /// Shortest rotation that turns one direction into another.
    void SetRotation(VEQTYV3Vector from, VEQTYV3Vector to);
    /// The three angles of `SetRotation(a, b, c)`, b in [−π/2, π/2].
    void GetEulerAngles(double& a, double& b, double& c) const;

    friend constexpr bool operator==(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
        return std::equal(a.m_, a.m_ + 9, b.m_);
    }

private:
    double m_[9];
};

constexpr VEQTYV3x3Matrix operator+(VEQTYV3x3Matrix a, const VEQTYV3x3Matrix& b) {
    return a += b;
}
constexpr VEQTYV3x3Matrix operator-(VEQTYV3x3Matrix a, const VEQTYV3x3Matrix& b) {
    return a -= b;
}
constexpr VEQTYV3x3Matrix operator-(VEQTYV3x3Matrix a) {
    return a *= -1.0;
}
constexpr VEQTYV3x3Matrix operator*(VEQTYV3x3Matrix a, double s) {
    return a *= s;
}
constexpr VEQTYV3x3Matrix operator*(double s, VEQTYV3x3Matrix a) {
    return a *= s;
}
constexpr VEQTYV3Vector operator*(const VEQTYV3x3Matrix& m, const VEQTYV3Vector& v) {
    return {m(0, 0) * v.x + m(0, 1) * v.y + m(0, 2) * v.z, m(1, 0) * v.x + m(1, 1) * v.y + m(1, 2) * v.z,
            m(2, 0) * v.x + m(2, 1) * v.y + m(2, 2) * v.z};
}
constexpr VEQTYV3x3Matrix operator*(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
    return VEQTYV3x3Matrix::FromColumns(a * b.GetColumn(0), a * b.GetColumn(1), a * b.GetColumn(2));
}

/// Total order of the entries, row by row.
inline int Compare(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
    return CompareNumbers(a.GetBuffer(), b.GetBuffer(), 9);
}
inline bool operator<(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
    return Compare(a, b) < 0;
}

constexpr VEQTYV3x3Matrix VEQTYV3x3Matrix::MultTranspose(const VEQTYV3x3Matrix& n) const {
    return FromColumns(MultTranspose(n.GetColumn(0)), MultTranspose(n.GetColumn(1)), MultTranspose(n.GetColumn(2)));
}

constexpr void VEQTYV3x3Matrix::MultFromLeftBy(const VEQTYV3x3Matrix& n) {
    *this = n * *this;
}
