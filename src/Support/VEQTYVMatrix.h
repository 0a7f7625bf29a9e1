#pragma once

#include <vector>

#include "Support/VEQTYV3x3Matrix.h"

/// Dense matrix of any size, row by row; for set-up work, not for inner loops. Sizes that do not fit are reported on
/// standard output and change nothing.
class VEQTYVMatrix {
public:
    VEQTYVMatrix() = default;
    /// Filled with zeros.
    VEQTYVMatrix(int rows, int columns);
    /// Filled from values given row by row.
    VEQTYVMatrix(int rows, int columns, const double* values);
    explicit VEQTYVMatrix(const VEQTYV3x3Matrix& m) : VEQTYVMatrix(3, 3, m.GetBuffer()) {}

    int GetNbRows() const { return rows_; }
    int GetNbColumns() const { return columns_; }
    double& operator()(int row, int column) { return values_[Index(row, column)]; }
    const double& operator()(int row, int column) const { return values_[Index(row, column)]; }
    double* GetBuffer() { return values_.data(); }
    const double* GetBuffer() const { return values_.data(); }

    VEQTYVMatrix& operator+=(const VEQTYVMatrix& b);
    VEQTYVMatrix& operator-=(const VEQTYVMatrix& b);
    VEQTYVMatrix& operator*=(double s);

    VEQTYVMatrix Transpose() const;
    VEQTYVMatrix GetSubMatrix(int row, int column, int rows, int columns) const;
    void SetSubMatrix(int row, int column, const VEQTYVMatrix& part);
    /// The rows whose numbers are given, in that order.
    VEQTYVMatrix GetRows(const std::vector<int>& rows) const;
    /// This matrix with the other one to its right.
    VEQTYVMatrix MergeMatrix(const VEQTYVMatrix& right) const;

    /// A = U diag(s) Vᵀ with s descending; U has the shape of A, V is square of A's column count, s as long as A is
    /// wide (zeros at its end when A has fewer rows than columns).
    bool FactorisationSVD(VEQTYVMatrix& u, std::vector<double>& s, VEQTYVMatrix& v) const;
    /// Orthonormal columns that span the null space, with singular values up to tolerance times the largest.
    VEQTYVMatrix KernelSVD(double tolerance = 1e-10) const;
    /// Solves A x = b for one or more right-hand sides, also where A is not square or lacks rank: the unknowns that
    /// stay free are 0. Pivots up to the tolerance count as 0, with all rows and columns scaled to largest entries near
    /// 1. False when the system contradicts itself by more than the tolerance times its largest right-hand side; x is
    /// then the solution of the rows that agree.
    bool SolveGaussJordan(const VEQTYVMatrix& b, VEQTYVMatrix& x, double tolerance = 1e-12) const;
    /// False, with `out` untouched, for a matrix that is singular to rounding or not square.
    bool InverseQR(VEQTYVMatrix& out) const;

    friend bool operator==(const VEQTYVMatrix&, const VEQTYVMatrix&) = default;

private:
    std::size_t Index(int row, int column) const { return static_cast<std::size_t>(row) * columns_ + column; }

    int rows_ = 0;
    int columns_ = 0;
    std::vector<double> values_;
};

VEQTYVMatrix operator+(VEQTYVMatrix a, const VEQTYVMatrix& b);
VEQTYVMatrix operator-(VEQTYVMatrix a, const VEQTYVMatrix& b);
VEQTYVMatrix operator*(VEQTYVMatrix a, double s);
VEQTYVMatrix operator*(double s, VEQTYVMatrix a);
VEQTYVMatrix operator*(const VEQTYVMatrix& a, const VEQTYVMatrix& b);
