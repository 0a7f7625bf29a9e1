#pragma once

#include <vector>

#include "Numerics/VEQDynIMatrix.h"
#include "Support/SparseDirectSolver.h"

/// Sparse matrix. It is filled entry by entry up to a capacity, compressed into rows, factorised and solved; each step
/// does the ones before it where needed. A symmetric matrix keeps the entries of its upper triangle only: (i, j) and
/// (j, i) are one.
///
/// Wrong sizes and failures are reported on standard output and by the result; the outputs then stay as they were.
class VEQDynMathSparseMatrix final : public VEQDynIMatrixSolvable {
public:
    VEQDynMathSparseMatrix() = default;
    VEQDynMathSparseMatrix(int rows, int columns, int capacity, bool symmetric, bool positiveDefinite) {
        Init(rows, columns, capacity, symmetric, positiveDefinite);
    }
    /// Copies are never factorised.
    VEQDynMathSparseMatrix(const VEQDynMathSparseMatrix& m);
    VEQDynMathSparseMatrix& operator=(const VEQDynMathSparseMatrix& m);

    /// An empty matrix with room for `capacity` entries. Negative arguments and a symmetric matrix that is not square
    /// are refused and change nothing.
    bool Init(int rows, int columns, int capacity, bool symmetric, bool positiveDefinite);
    /// Drops all entries; then, for an identity, puts ones on the diagonal as far as the capacity allows.
    void Empty(bool identity);

    int GetNbRows() const override { return rows_; }
    int GetNbColumns() const override { return columns_; }
    int GetCapacity() const { return capacity_; }
    int GetNbEntries() const { return entries_.size(); }
    bool IsSymmetric() const { return symmetric_; }
    bool IsPositiveDefinite() const { return positiveDefinite_; }
    bool IsFactorized() const { return factorized_; }

    double GetValue(int i, int j) const override;
    /// The k-th entry in the order in which they came.
    void GetValue(int k, int& row, int& column, double& value) const;
    /// `Append` is for places that hold no entry yet: it does not look.
    void AddValue(int i, int j, double value, CheckOption option) override;
    /// Zeros in the same places; what was compressed and factorised stays as it is.
    void SetZero() override;
    bool Scale(double s);
    void Transpose();

    /// Builds the compressed rows that products, triangular solves and factorisations work on.
    bool Compress();
    /// Order of elimination that keeps the factors of a symmetric matrix sparse, for `Factorize(permutation)`:
    /// permutation[k] is the row that goes k-th.
    void Reorder(int* permutation);
    /// Number of entries in the factors (1 when they were there already), 0 when the matrix has none, −1 when it is
    /// singular. A null permutation leaves the order to the solver.
    int Factorize(const int* permutation);
    bool Factorize() override;
    bool DirectSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, int steps = 0) override;
    bool DirectSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, int steps = 0) override;

    /// y := A x, or Aᵀ x.
    bool Multiply(const VEQDynMathDenseVector& x, VEQDynMathDenseVector& y, bool transpose) const;
    /// The same on plain arrays of the right sizes, which are two.
    void Multiply(const double* x, double* y, bool transpose) const;
    /// Solves with the lower or upper triangle alone, or with its transpose.
    bool TriangularSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, bool lower, bool transpose);
    bool TriangularSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, bool lower, bool transpose);
    /// Solve with a compressed matrix that is lower (upper) triangular and has its whole diagonal. x and b may be one.
    void ForwardSubstitution(double* x, const double* b) const;
    void BackwardSubstitution(double* x, const double* b) const;

    using VEQDynIMatrix::WriteMatrix;
    /// Format 0: Maple's sparse form, 1: MatrixMarket coordinates. Both count from 1 and hold both triangles.
    void WriteMatrix(const char* name, std::FILE* file, int format) const;
    /// Reads format 0 as a general matrix; entries outside the matrix are skipped. A text that is no matrix, or ends
    /// early, changes nothing.
    bool ReadMatrix(std::FILE* file);

private:
    struct Entry {
        int row, column;
        double value;
    };

    /// Slot of the index that holds the entry (i, j), or the free one where it belongs.
    std::size_t FindSlot(int i, int j) const;
    int FindEntry(int i, int j) const;
    void Append(int i, int j, double value);
    void RebuildIndex(std::size_t nbSlots);
    void FindIndices();
    bool CheckIsSquare() const;
    SparseMatrixView GetView() const;
    bool SolveColumn(const double* b, double* x, int steps);
    bool SolveTriangle(const double* b, double* x, bool lower, bool transpose) const;

    int rows_ = 0;
    int columns_ = 0;
    int capacity_ = 0;
    bool symmetric_ = false;
    bool positiveDefinite_ = false;
    bool compressed_ = false;
    bool factorized_ = false;

    std::vector<Entry> entries_;
    std::vector<int> slots_;  // hash table of entry numbers, −1 where free; a power of two long, at most half full

    std::vector<int> indices_;  // of the entries in the compressed rows, as far as these are up to date
    std::vector<int> rowStarts_;
    std::vector<int> compressedColumns_;
    std::vector<double> compressedValues_;
    SparseDirectSolver solver_;
};
