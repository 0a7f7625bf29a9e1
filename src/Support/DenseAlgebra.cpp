#include "Support/DenseAlgebra.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace Dense {

namespace {

using Stride = std::ptrdiff_t;

constexpr double infinity = std::numeric_limits<double>::infinity();
constexpr double smallestNormal = std::numeric_limits<double>::min();  // smaller ones have no finite inverse

/// Columns that the factorisation of a symmetric matrix takes together.
constexpr int symmetricPanel = 32;

constexpr int Padded(int rows) {
    return (rows + 7) / 8 * 8;
}

/// Exchanges rows k and pivots[k] − 1 of some columns, for k from `first` to `last`.
void ExchangeRows(int first, int last, const int* pivots, int columns, double* a, Stride lda) {
    for (int j = 0; j < columns; ++j, a += lda) {
        for (int k = first; k < last; ++k)
            std::swap(a[k], a[pivots[k] - 1]);
    }
}

namespace AnyProcessor {
constexpr int lanes = 2;
#include "Support/DenseKernels.inl"
}  // namespace AnyProcessor

#pragma GCC push_options
#pragma GCC target("avx2,fma")
namespace Avx2 {
constexpr int lanes = 4;
#include "Support/DenseKernels.inl"
}  // namespace Avx2
#pragma GCC pop_options

struct Kernels {
    decltype(&AnyProcessor::Dot) dot;
    decltype(&AnyProcessor::LargestMagnitude) largestMagnitude;
    decltype(&AnyProcessor::AddProduct) addProduct;
    decltype(&AnyProcessor::FactorizeLU) factorizeLU;
    decltype(&AnyProcessor::FactorizeCholesky) factorizeCholesky;
    decltype(&AnyProcessor::FactorizeSymmetric) factorizeSymmetric;
    decltype(&AnyProcessor::SolveTriangle<true, true>) solveUnitLower;
    decltype(&AnyProcessor::SolveTriangle<false, true>) solveUnitUpper;
    decltype(&AnyProcessor::SolveTriangle<true, false>) solveLower;
    decltype(&AnyProcessor::SolveTriangle<false, false>) solveUpper;
};

const Kernels& GetKernels() {
    static const Kernels kernels = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")
                                       ? Kernels{Avx2::Dot,
                                                 Avx2::LargestMagnitude,
                                                 Avx2::AddProduct,
                                                 Avx2::FactorizeLU,
                                                 Avx2::FactorizeCholesky,
                                                 Avx2::FactorizeSymmetric,
                                                 Avx2::SolveTriangle<true, true>,
                                                 Avx2::SolveTriangle<false, true>,
                                                 Avx2::SolveTriangle<true, false>,
                                                 Avx2::SolveTriangle<false, false>}
                                       : Kernels{AnyProcessor::Dot,
                                                 AnyProcessor::LargestMagnitude,
                                                 AnyProcessor::AddProduct,
                                                 AnyProcessor::FactorizeLU,
                                                 AnyProcessor::FactorizeCholesky,
                                                 AnyProcessor::FactorizeSymmetric,
                                                 AnyProcessor::SolveTriangle<true, true>,
                                                 AnyProcessor::SolveTriangle<false, true>,
                                                 AnyProcessor::SolveTriangle<true, false>,
                                                 AnyProcessor::SolveTriangle<false, false>};
    return kernels;
}

/// Columns whose distance is a power of two would share few lines of the cache: take an odd number of lines.
int PaddedStride(int rows) {
    return (Padded(rows) / 8 | 1) * 8;
}

/// to(j, i) := from(i, j) for i ≤ j.
void TransposeUpperTriangle(int n, const double* from, Stride fromRow, Stride fromColumn, double* to, Stride toRow,
                            Stride toColumn) {
    constexpr int block = 8;  // both sides of a block stay in the cache
    for (int column = 0; column < n; column += block) {
        for (int row = 0; row <= column; row += block) {
            for (int j = column; j < std::min(column + block, n); ++j) {
                for (int i = row; i < std::min(row + block, j + 1); ++i)
                    to[j * toRow + i * toColumn] = from[i * fromRow + j * fromColumn];
            }
        }
    }
}

}  // namespace

double Dot(int n, const double* a, const double* b) {
    return n > 0 ? GetKernels().dot(n, a, b) : 0.0;
}

void Multiply(int m, int n, int k, const double* a, bool transpose, const double* b, double* c) {
    if (m < 1 || n < 1) return;
    const Kernels& kernels = GetKernels();
    if (n == 1 && transpose) {
        for (int i = 0; i < m; ++i)
            c[i] = kernels.dot(k, a + static_cast<Stride>(i) * k, b);
        return;
    }
    std::vector<double> turned;
    if (transpose) {
        turned.resize(static_cast<std::size_t>(m) * k);
        for (int i = 0; i < m; ++i) {
            for (int l = 0; l < k; ++l)
                turned[i + static_cast<Stride>(l) * m] = a[l + static_cast<Stride>(i) * k];
        }
        a = turned.data();
    }
    std::fill(c, c + static_cast<Stride>(m) * n, 0.0);
    kernels.addProduct(1.0, m, n, k, a, m, b, 1, k, c, m);
}

void MultiplySymmetric(int n, const double* a, const double* b, double* c) {
    const Kernels& kernels = GetKernels();
    std::fill(c, c + n, 0.0);
    for (int j = 0; j < n; ++j, a += n) {
        kernels.addProduct(1.0, j, 1, 1, a, n, b + j, 1, 1, c, n);
        c[j] += kernels.dot(j + 1, a, b);
    }
}

void MirrorUpperTriangle(int n, double* a, Stride lda) {
    TransposeUpperTriangle(n, a, 1, lda, a, 1, lda);
}

void ComputePseudoInverse(int rows, int columns, const double* a, double tolerance, double* inverse) {
    Eigen::CompleteOrthogonalDecomposition<Eigen::MatrixXd> factors;
    factors.setThreshold(tolerance);
    factors.compute(Eigen::Map<const Eigen::MatrixXd>(a, rows, columns));
    Eigen::Map<Eigen::MatrixXd>(inverse, columns, rows) = factors.pseudoInverse();
}

int Factorisation::Factorize(Kind kind, int rows, int columns, const double* a) {
    kind_ = kind;
    size_ = rows;
    stride_ = PaddedStride(rows);
    const int count = std::min(rows, columns);
    factors_.resize(static_cast<std::size_t>(stride_) * count);
    double* factors = factors_.data();
    if (kind == Kind::General) {
        for (int j = 0; j < count; ++j)
            std::copy_n(a + static_cast<Stride>(j) * rows, rows, factors + static_cast<Stride>(j) * stride_);
    } else {
        TransposeUpperTriangle(rows, a, 1, rows, factors, 1, stride_);
    }
    for (int j = 0; j < count; ++j)
        std::fill(factors + static_cast<Stride>(j) * stride_ + rows, factors + static_cast<Stride>(j + 1) * stride_,
                  0.0);

    int done = 0;
    pivots_.resize(kind == Kind::PositiveDefinite ? 0 : count);
    std::iota(pivots_.begin(), pivots_.end(), 1);
    switch (kind) {
        case Kind::General:
            done = GetKernels().factorizeLU(rows, 0, count, factors, stride_, pivots_.data());
            break;
        case Kind::Symmetric:
            offDiagonal_.assign(rows, 0.0);
            panel_.resize(static_cast<std::size_t>(stride_) * (symmetricPanel + 1));
            done = GetKernels().factorizeSymmetric(rows, factors, stride_, pivots_.data(), offDiagonal_.data(),
                                                   panel_.data());
            break;
        case Kind::PositiveDefinite:
            done = GetKernels().factorizeCholesky(rows, 0, count, factors, stride_);
            break;
    }
    // Lᵀ goes to the upper triangle, for solves along its columns.
    if (kind != Kind::General) TransposeUpperTriangle(rows, factors, stride_, 1, factors, stride_, 1);
    return CountSoundPivots(done, a);
}

/// A pivot is what is left of an entry of the matrix after all that was taken off it. Where this is no more than the
/// rounding error of what was taken off, the true pivot is as good as 0, whatever the scale of its row and column.
int Factorisation::CountSoundPivots(int count, const double* matrix) const {
    const double tolerance = 32 * std::sqrt(size_) * std::numeric_limits<double>::epsilon();
    const Kernels& kernels = GetKernels();
    for (int k = 0; k < count; ++k) {
        const double* column = factors_.data() + static_cast<Stride>(k) * stride_;
        double pivot = std::abs(column[k]), takenOff = 0;
        if (kind_ == Kind::PositiveDefinite) {
            pivot *= pivot;
            takenOff = matrix[k + static_cast<Stride>(k) * size_];
        } else if (kind_ == Kind::General) {
            // No entry of L exceeds 1, so that the column of U alone clears nearly every pivot.
            if (pivot > tolerance * k * kernels.largestMagnitude(k, column)) continue;
            for (int j = 0; j < k; ++j)
                takenOff += std::abs(factors_[k + static_cast<Stride>(j) * stride_] * column[j]);
        } else {
            const double* offDiagonal = offDiagonal_.data();
            if (k > 0 && offDiagonal[k - 1] != 0) continue;  // judged with the row before it
            const auto sumOfRow = [&](const double* l) {
                double sum = 0;
                for (int j = 0; j < k; ++j) {
                    sum += std::abs(l[j]) * (std::abs(factors_[j * (stride_ + Stride{1})] * l[j]) +
                                             2 * std::abs(offDiagonal[j] * l[j + 1]));
                }
                return sum;
            };
            takenOff = sumOfRow(column);
            if (offDiagonal[k] != 0) {
                pivot = std::abs(offDiagonal[k]);
                takenOff = std::sqrt(takenOff * sumOfRow(column + stride_));
            }
        }
        if (pivot <= tolerance * takenOff) return k;
    }
    return count;
}

void Factorisation::Solve(int n, double* b, Stride ldb) const {
    const Kernels& kernels = GetKernels();
    const double* factors = factors_.data();
    switch (kind_) {
        case Kind::General:
            ExchangeRows(0, size_, pivots_.data(), n, b, ldb);
            kernels.solveUnitLower(size_, n, factors, stride_, b, ldb);
            kernels.solveUpper(size_, n, factors, stride_, b, ldb);
            break;
        case Kind::Symmetric:
            ExchangeRows(0, size_, pivots_.data(), n, b, ldb);
            kernels.solveUnitLower(size_, n, factors, stride_, b, ldb);
            for (int j = 0; j < n; ++j)
                SolveDiagonal(b + j * ldb);
            kernels.solveUnitUpper(size_, n, factors, stride_, b, ldb);
            for (int j = 0; j < n; ++j, b += ldb) {
                for (int k = size_ - 1; k >= 0; --k)
                    std::swap(b[k], b[pivots_[k] - 1]);
            }
            break;
        case Kind::PositiveDefinite:
            kernels.solveLower(size_, n, factors, stride_, b, ldb);
            kernels.solveUpper(size_, n, factors, stride_, b, ldb);
            break;
    }
}

/// Solves with the blocks of one or two rows in the middle of L D Lᵀ.
void Factorisation::SolveDiagonal(double* b) const {
    const double* diagonal = factors_.data();
    const Stride step = stride_ + 1;
    for (int k = 0; k < size_; ++k, diagonal += step) {
        const double e = offDiagonal_[k];
        if (e == 0) {
            b[k] /= *diagonal;
            continue;
        }
        const double d11 = *diagonal / e, d22 = diagonal[step] / e, scale = 1.0 / ((d11 * d22 - 1.0) * e);
        const double first = b[k];
        b[k] = scale * (d22 * first - b[k + 1]);
        b[k + 1] = scale * (d11 * b[k + 1] - first);
        ++k;
        diagonal += step;
    }
}

}  // namespace Dense
