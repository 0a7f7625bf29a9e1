#pragma once

#include <memory>

/// Square sparse matrix in compressed rows: the entries of row i have the numbers from rowStarts[i] to
/// rowStarts[i + 1] − 1, with increasing columns. Of a symmetric matrix these are the entries with row ≤ column.
/// A view: the arrays stay the caller's.
struct SparseMatrixView {
    int size = 0;
    const int* rowStarts = nullptr;
    const int* columns = nullptr;
    const double* values = nullptr;
};

/// Factorises a sparse matrix and solves with it for any number of right-hand sides. A matrix with the pattern of the
/// one before it skips the analysis. Solvers are independent of each other and may run on different threads.
class SparseDirectSolver {
public:
    enum class Kind {
        General,           ///< L U with pivoting
        Symmetric,         ///< the same; for indefinite matrices, zeros on the diagonal included
        PositiveDefinite,  ///< L Lᵀ
    };

    SparseDirectSolver();
    ~SparseDirectSolver();
    SparseDirectSolver(SparseDirectSolver&&) noexcept;
    SparseDirectSolver& operator=(SparseDirectSolver&&) noexcept;

    /// Order of elimination that keeps the factors of a symmetric matrix sparse: permutation[k] is the row that goes
    /// k-th.
    static void FindOrder(const SparseMatrixView& matrix, int* permutation);

    /// Without a permutation it finds a good one. False when the matrix is singular (or not positive definite) or the
    /// permutation is none; nothing is factorised then.
    bool Factorize(Kind kind, const SparseMatrixView& matrix, const int* permutation = nullptr);
    /// Gives the factors' memory back.
    void Release();
    int GetNbFactorEntries() const;

    enum class Result {
        Solved,
        NotRefined,  ///< all steps were done and the residual is still above rounding error
        Failed,      ///< the solution is not finite; x is unchanged
    };
    /// Solves with the factorised matrix, given once more for up to `steps` steps of iterative refinement; sets the
    /// number of steps done. b and x may be one array.
    Result Solve(const SparseMatrixView& matrix, const double* b, double* x, int& steps);

    /// Solves for three right-hand sides in one pass, x, y and z of each row side by side, with a positive definite
    /// matrix that has been factorised. b and x may be one array. Rough solutions take half the time and have half the
    /// digits. A fourth right-hand side may come in an array of its own, which the solution overwrites.
    void SolveVectors(const double* b, double* x, bool isRough = false, double* fourth = nullptr);
    /// Seconds of the process in `SolveVectors`, for those who have asked to measure them.
    struct Times {
        double permutation = 0.0, substitution = 0.0;
    };
    void Measure(Times& times) { times_ = &times; }
    /// Smallest pivot of the last symmetric matrix that was not positive definite.
    double FindSmallestPivot() const;
    /// Adds to an entry on the diagonal of a positive definite matrix that has been factorised, in far less time than a
    /// new factorisation takes. The matrix has to stay positive definite.
    void ChangeDiagonal(int row, double change);
    /// Of a positive definite matrix: how many entries the factor has in the column of each row. Without a factor the
    /// counts stay as they are.
    void CountFactorEntries(int* counts) const;

private:
    struct Factors;
    std::unique_ptr<Factors> factors_;
    Times* times_ = nullptr;
};
