#pragma once

#include <cstddef>
#include <vector>

/// Linear algebra on dense arrays stored column by column.
///
/// It runs on kernels of its own. Those of numerical libraries start threads, which pay off from about 500 rows on idle
/// processors only, and take hundreds of times as long where the host keeps the processors busy.
namespace Dense {

double Dot(int n, const double* a, const double* b);

/// c := a b, or aᵀ b; a has m rows and k columns, or k rows and m columns when it is transposed; b has n columns.
void Multiply(int m, int n, int k, const double* a, bool transpose, const double* b, double* c);

/// c := a b for a vector b and a symmetric matrix, given by its upper triangle.
void MultiplySymmetric(int n, const double* a, const double* b, double* c);

/// Copies the upper triangle of an n × n array onto the lower one.
void MirrorUpperTriangle(int n, double* a, std::ptrdiff_t lda);

/// A = U diag(s) Vt with s descending. U and Vt are square or, when `economy` is set, as long as s on their inner side.
/// False when the iteration fails, as it does for entries that are not finite.
bool DecomposeSingularValues(int rows, int columns, const double* a, bool economy, double* u, double* s, double* vt);

/// The matrix that gives the shortest x for which A x is as near as possible to what it is multiplied with. Parts of A
/// up to the tolerance times the largest count as 0.
void ComputePseudoInverse(int rows, int columns, const double* a, double tolerance, double* inverse);

/// Triangular factors of a matrix, for any number of solves.
class Factorisation {
public:
    enum class Kind {
        General,    ///< L U with row exchanges
        Symmetric,  ///< L D Lᵀ with exchanges of rows and columns; only the upper triangle of the matrix is read
        PositiveDefinite,  ///< L Lᵀ; only the upper triangle is read
    };

    /// Gives the number of leading columns whose pivot is more than rounding error. The matrix is factorised when these
    /// are all, otherwise it is singular (or not positive definite). Only a general matrix may have more rows than
    /// columns, or fewer; then min(rows, columns) columns are factorised.
    int Factorize(Kind kind, int rows, int columns, const double* a);
    /// Solves for n right-hand sides in place; their columns lie ldb apart.
    void Solve(int n, double* b, std::ptrdiff_t ldb) const;
    /// Row exchanges in their order, counted from 1: row k changed places with row GetPivots()[k − 1]. None for a
    /// positive definite matrix.
    const std::vector<int>& GetPivots() const { return pivots_; }

private:
    int CountSoundPivots(int count, const double* matrix) const;
    void SolveDiagonal(double* b) const;

    Kind kind_ = Kind::General;
    int size_ = 0;
    int stride_ = 0;
    std::vector<double> factors_;  // padded, see DenseKernels.inl
    std::vector<int> pivots_;
    std::vector<double> offDiagonal_;  // of D, see DenseKernels.inl
    std::vector<double> panel_;
};

}  // namespace Dense
