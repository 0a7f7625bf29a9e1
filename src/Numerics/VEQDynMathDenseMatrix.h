#pragma once

#include <utility>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Numerics/VEQDynIMatrix.h"
#include "Numerics/VEQDynMathDenseVector.h"
#include "Support/DenseAlgebra.h"
#include "Support/VEQTYVArray.h"

class VEQDynMathSparseMatrix;
class VEQTYV3x3Matrix;
class VEQTYVStream;

/// Dense matrix, stored column by column.
///
/// A symmetric matrix keeps its upper triangle only: entries (i, j) and (j, i) are one. Its kind decides how it is
/// factorised: LU for a general matrix, L D Lᵀ for a symmetric one, Cholesky for a positive definite one. The factors
/// are kept until a value changes; only `SetZero` keeps them on purpose.
///
/// Wrong sizes and failed factorisations are reported on standard output and by a false result; the outputs then stay
/// as they were.
class VEQDynMathDenseMatrix final : public VEQDynIMatrixSolvable {
public:
    VEQDynMathDenseMatrix() = default;
    explicit VEQDynMathDenseMatrix(ModelMemory<double> memory) : values_(memory) {}
    /// Filled with zeros.
    VEQDynMathDenseMatrix(int rows, int columns, bool symmetric = false, bool positiveDefinite = false);
    VEQDynMathDenseMatrix(const VEQDynMathDenseMatrix& m);
    VEQDynMathDenseMatrix(VEQDynMathDenseMatrix&& m) noexcept;
    explicit VEQDynMathDenseMatrix(const VEQTYV3x3Matrix& m);
    /// General copy of any matrix.
    explicit VEQDynMathDenseMatrix(const VEQDynIMatrix& m);
    /// Copy of the same kind.
    explicit VEQDynMathDenseMatrix(const VEQDynMathSparseMatrix& m);
    VEQDynMathDenseMatrix& operator=(const VEQDynMathDenseMatrix& m);
    VEQDynMathDenseMatrix& operator=(VEQDynMathDenseMatrix&& m) noexcept;
    VEQDynMathDenseMatrix& operator=(const VEQDynIMatrix& m);

    /// Zeros in a new size and kind; the storage is reused where it is large enough. A negative size, a size too large
    /// to count and a symmetric matrix that is not square are refused and change nothing.
    bool Init(int rows, int columns, bool symmetric = false, bool positiveDefinite = false);
    /// Drops the columns from n on; never adds any.
    void SetNbColumns(int n);

    int GetNbRows() const override { return rows_; }
    int GetNbColumns() const override { return columns_; }
    bool IsSymmetric() const { return symmetric_; }
    bool IsPositiveDefinite() const { return positiveDefinite_; }
    bool IsFactorized() const { return factorized_; }

    double GetValue(int i, int j) const override { return values_[Index(i, j)]; }
    void AddValue(int i, int j, double value, CheckOption option) override;
    /// Keeps the factorisation.
    void SetZero() override;
    double& operator()(int i, int j) {
        factorized_ = false;
        return values_[Index(i, j)];
    }
    const double& operator()(int i, int j) const { return values_[Index(i, j)]; }
    /// The values column by column; a symmetric matrix has zeros below its diagonal.
    const double* GetBuffer() const { return values_.data(); }

    /// Copies one column or, for a negative column, all values column by column.
    void SetValues(const double* data, int column);
    void SetColumn(int j, const VEQDynMathDenseVector& v);
    void CopyColumn(int j, VEQDynMathDenseVector& v) const;
    void Scale(double s);
    double GetFrobeniusNormSquare() const;

    /// Sums and differences with a general matrix are general.
    VEQDynMathDenseMatrix& operator+=(const VEQDynMathDenseMatrix& b) { return AddMultiple(1.0, b); }
    VEQDynMathDenseMatrix& operator-=(const VEQDynMathDenseMatrix& b) { return AddMultiple(-1.0, b); }
    VEQDynMathDenseMatrix& operator*=(const VEQDynMathDenseMatrix& b);
    /// out := Aᵀ; out has the transposed size already.
    void Transpose(VEQDynMathDenseMatrix& out) const;
    VEQDynMathDenseMatrix GetTranspose() const;
    /// c := A b, or Aᵀ b; c has the size of the product already.
    bool Multiply(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& c, bool transpose) const;
    bool Multiply(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, bool transpose) const;

    bool Factorize() override;
    /// Without a factorisation (see `Factorize`) this gives the least-squares solution of least norm.
    bool DirectSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, int steps = 0) override;
    /// Factorises first where needed.
    bool DirectSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, int steps = 0) override;
    /// Replaces a factorised matrix by its inverse.
    bool Inverse();
    /// Replaces the right-hand sides b by the solution X of least norm that minimises |A X − b|; for matrices with at
    /// least as many rows as columns.
    bool LeastSquares(VEQDynMathDenseMatrix& b) const;
    /// A = U diag(s) Vt with s descending. U and Vt are square or, with economy, as long as s on their inner side.
    bool SVD(VEQDynMathDenseMatrix& u, VEQDynMathDenseMatrix& vt, VEQDynMathDenseVector& s, bool economy) const;
    /// Row exchanges of the factorisation (entry i: the row that changed places with row i) and the number of leading
    /// rows that could be factorised.
    void GetPermutationFromFactorize(VEQTYVArray<int>& permutation, int& rank);

    /// Reads what `WriteMatrix` wrote, as a general matrix. A damaged or shortened text changes nothing.
    bool ReadMatrix(std::FILE* file);

    /// Same size and exactly equal entries, however they are stored; a NaN equals nothing.
    friend bool operator==(const VEQDynMathDenseMatrix& a, const VEQDynMathDenseMatrix& b);

private:
    std::size_t Index(int i, int j) const {
        if (symmetric_ && i > j) std::swap(i, j);
        return static_cast<std::size_t>(j) * rows_ + i;
    }
    /// All values column by column, below the diagonal too; `expanded` holds those of a symmetric matrix.
    const double* GetFullValues(ModelArray<double>& expanded) const;
    void MakeGeneral();
    VEQDynMathDenseMatrix& AddMultiple(double s, const VEQDynMathDenseMatrix& b);
    bool CheckIsSquare(const char* operation) const;

    int rows_ = 0;
    int columns_ = 0;
    bool symmetric_ = false;
    bool positiveDefinite_ = false;  // counts for symmetric matrices only
    bool factorized_ = false;
    int pivotRank_ = 0;
    ModelArray<double> values_;
    Dense::Factorisation factorisation_;
};

VEQDynMathDenseMatrix operator+(VEQDynMathDenseMatrix a, const VEQDynMathDenseMatrix& b);
VEQDynMathDenseMatrix operator-(VEQDynMathDenseMatrix a, const VEQDynMathDenseMatrix& b);
VEQDynMathDenseMatrix operator-(VEQDynMathDenseMatrix a);
VEQDynMathDenseMatrix operator*(const VEQDynMathDenseMatrix& a, const VEQDynMathDenseMatrix& b);
VEQDynMathDenseMatrix operator*(VEQDynMathDenseMatrix a, double s);
VEQDynMathDenseVector operator*(const VEQDynMathDenseMatrix& a, const VEQDynMathDenseVector& b);

/// Total order: fewer rows first, then fewer columns, then the entries row by row as in `CompareNumbers`.
int Compare(const VEQDynMathDenseMatrix& a, const VEQDynMathDenseMatrix& b);
inline bool operator<(const VEQDynMathDenseMatrix& a, const VEQDynMathDenseMatrix& b) {
    return Compare(a, b) < 0;
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynMathDenseMatrix& m);
