/*
 * Dense matrices of run-time size, stored row by row, with arithmetic, block copies, singular
 * values, kernels, linear systems and inverses. The heavy numerical work goes to the Dense
 * routines, which read the same buffers column by column and so see each matrix transposed; the
 * calls swap sizes and factors to allow for that. SolveGaussJordan is worked out here instead, on
 * a scaled copy of the matrix joined to its right-hand sides. KernelSVD builds on FactorisationSVD
 * and cuts its result out with GetSubMatrix. Operands whose sizes do not fit the arithmetic are
 * reported through PrintOut rather than by an exception.
 */
#include "Support/VEQTYVMatrix.h"

#include <limits>
#include <numeric>

#include "Support/DenseAlgebra.h"
#include "Support/PrintOut.h"

namespace {

bool IsValidSize(int rows, int columns) {
    // Dividing the limit keeps the test itself from overflowing, and zero columns are let through
    // before the division. 50000x50000 is refused, since 2147483647 / 50000 = 42949 is less than
    // 50000.
    if (rows >= 0 && columns >= 0 && (columns == 0 || rows <= std::numeric_limits<int>::max() / columns)) return true;
    PrintOut("Invalid matrix size %dx%d.\n", rows, columns);
    return false;
}

bool HaveSameSize(const VEQTYVMatrix& a, const VEQTYVMatrix& b) {
    if (a.GetNbRows() == b.GetNbRows() && a.GetNbColumns() == b.GetNbColumns()) return true;
    PrintOut("Matrices have different size : %dx%d and %dx%d.\n", a.GetNbRows(), a.GetNbColumns(), b.GetNbRows(),
             b.GetNbColumns());
    return false;
}

/// Power of two that brings the largest magnitude of some entries near 1, so that scaling by it is exact.
double ScaleOf(const double* entries, int count, int step) {
    double largest = 0;
    for (int i = 0; i < count; ++i)
        largest = std::max(largest, std::abs(entries[static_cast<std::ptrdiff_t>(i) * step]));
    // Zero, subnormal and infinite maxima give the factor 1. Otherwise the largest entry lands in
    // [1, 2): for 12 the exponent is 3, the factor 1/8 and the scaled entry 1.5.
    return std::isnormal(largest) ? std::exp2(-std::ilogb(largest)) : 1.0;
}

}  // namespace

VEQTYVMatrix::VEQTYVMatrix(int rows, int columns) {
    // A refused size leaves the matrix without entries, so the constructor that copies values then
    // copies nothing.
    if (!IsValidSize(rows, columns)) return;
    rows_ = rows;
    columns_ = columns;
    values_.resize(Index(rows, 0));
}

// The values are read row by row and must number rows times columns; a null pointer leaves the
// entries as the other constructor set them.
VEQTYVMatrix::VEQTYVMatrix(int rows, int columns, const double* values) : VEQTYVMatrix(rows, columns) {
    if (values) std::copy(values, values + values_.size(), values_.begin());
}

VEQTYVMatrix& VEQTYVMatrix::operator+=(const VEQTYVMatrix& b) {
    // After a mismatch this matrix keeps its old values, and the caller learns of it only from the
    // printed message.
    if (HaveSameSize(*this, b)) {
        for (std::size_t i = 0; i < values_.size(); ++i)
            values_[i] += b.values_[i];
    }
    return *this;
}

VEQTYVMatrix& VEQTYVMatrix::operator-=(const VEQTYVMatrix& b) {
    if (HaveSameSize(*this, b)) {
        for (std::size_t i = 0; i < values_.size(); ++i)
            values_[i] -= b.values_[i];
    }
    return *this;
}

VEQTYVMatrix& VEQTYVMatrix::operator*=(double s) {
    for (double& value : values_)
        value *= s;
    return *this;
}

VEQTYVMatrix VEQTYVMatrix::Transpose() const {
    VEQTYVMatrix result(columns_, rows_);
    for (int i = 0; i < rows_; ++i) {
        for (int j = 0; j < columns_; ++j)
            result(j, i) = (*this)(i, j);
    }
    return result;
}

VEQTYVMatrix VEQTYVMatrix::GetSubMatrix(int row, int column, int rows, int columns) const {
    // Subtracting on the right avoids an overflow of row + rows. Two rows from row 3 of a matrix
    // with four are refused, as 2 > 4 - 3.
    if (row < 0 || column < 0 || rows < 0 || columns < 0 || rows > rows_ - row || columns > columns_ - column) {
        PrintOut("No %dx%d matrix at (%d,%d) in a matrix %dx%d.\n", rows, columns, row, column, rows_, columns_);
        return {};
    }
    VEQTYVMatrix result(rows, columns);
    for (int i = 0; i < rows; ++i)
        std::copy_n(values_.begin() + static_cast<std::ptrdiff_t>(Index(row + i, column)), columns,
                    result.values_.begin() + static_cast<std::ptrdiff_t>(result.Index(i, 0)));
    return result;
}

void VEQTYVMatrix::SetSubMatrix(int row, int column, const VEQTYVMatrix& part) {
    if (row < 0 || column < 0 || part.rows_ > rows_ - row || part.columns_ > columns_ - column) {
        PrintOut("No room for a matrix %dx%d at (%d,%d) in a matrix %dx%d.\n", part.rows_, part.columns_, row, column,
                 rows_, columns_);
        return;
    }
    for (int i = 0; i < part.rows_; ++i) {
        for (int j = 0; j < part.columns_; ++j)
            (*this)(row + i, column + j) = part(i, j);
    }
}

// Rows may repeat and come in any order; the indices are not checked here and must lie within this
// matrix.
VEQTYVMatrix VEQTYVMatrix::GetRows(const std::vector<int>& rows) const {
    VEQTYVMatrix result(rows.size(), columns_);
    for (int i = 0; i < result.rows_; ++i) {
        for (int j = 0; j < columns_; ++j)
            result(i, j) = (*this)(rows[i], j);
    }
    return result;
}

VEQTYVMatrix VEQTYVMatrix::MergeMatrix(const VEQTYVMatrix& right) const {
    // A matrix without rows and columns is neutral here, so a wide matrix can be built up from an
    // empty one.
    if (rows_ == 0 && columns_ == 0) return right;
    if (right.rows_ != rows_) {
        PrintOut("Matrices side by side need as many rows : %d and %d.\n", rows_, right.rows_);
        return *this;
    }
    VEQTYVMatrix result(rows_, columns_ + right.columns_);
    result.SetSubMatrix(0, 0, *this);
    result.SetSubMatrix(0, columns_, right);
    return result;
}

bool VEQTYVMatrix::FactorisationSVD(VEQTYVMatrix& u, std::vector<double>& s, VEQTYVMatrix& v) const {
    // Row by row, this matrix is Aᵀ column by column, and Aᵀ = V diag(s) Uᵀ.
    const bool isWide = rows_ < columns_;
    // The shared dimension of the thin factors is the smaller of rows and columns.
    VEQTYVMatrix transposedV(columns_, columns_), left(rows_, isWide ? rows_ : columns_);
    std::vector<double> values(columns_);
    if (!Dense::DecomposeSingularValues(columns_, rows_, values_.data(), !isWide, transposedV.GetBuffer(),
                                        values.data(), left.GetBuffer())) {
        return false;
    }
    // Without rows there is nothing to decompose, so the identity serves as an orthonormal basis
    // of the unknowns.
    if (rows_ == 0) {
        for (int i = 0; i < columns_; ++i)
            transposedV(i, i) = 1.0;
    }
    // u gets as many columns as s has values; for a wide matrix the columns beyond the number of
    // rows stay zero.
    VEQTYVMatrix padded(rows_, columns_);
    padded.SetSubMatrix(0, 0, left);
    u = std::move(padded);
    s = std::move(values);
    v = transposedV.Transpose();
    return true;
}

// The columns of the result span the vectors that this matrix takes to zero; a failed
// decomposition gives no columns.
VEQTYVMatrix VEQTYVMatrix::KernelSVD(double tolerance) const {
    VEQTYVMatrix u, v;
    std::vector<double> s;
    if (columns_ == 0 || !FactorisationSVD(u, s, v)) return VEQTYVMatrix(columns_, 0);
    int rank = 0;
    // Relies on singular values in falling order. With 5, 2 and 1e-14 and a tolerance of 1e-10 the
    // limit is 5e-10, the rank 2, and the last column of v is the kernel. A zero matrix has rank 0
    // and keeps all of v.
    while (rank < columns_ && s[rank] > tolerance * s[0])
        ++rank;
    return v.GetSubMatrix(0, rank, columns_, columns_ - rank);
}

bool VEQTYVMatrix::SolveGaussJordan(const VEQTYVMatrix& b, VEQTYVMatrix& x, double tolerance) const {
    if (b.rows_ != rows_) {
        PrintOut("Problem with size : Matrix A %dx%d, Matrix B %dx%d.\n", rows_, columns_, b.rows_, b.columns_);
        return false;
    }
    // Rows and columns are brought to one scale first, so that one tolerance fits equations in all units.
    VEQTYVMatrix system = MergeMatrix(b);
    const int width = columns_ + b.columns_;
    for (int i = 0; i < rows_; ++i) {
        // The factor comes from the left side alone but multiplies the right side too, which
        // leaves the solution unchanged.
        const double scale = ScaleOf(&values_[Index(i, 0)], columns_, 1);
        for (int j = 0; j < width; ++j)
            system(i, j) *= scale;
    }
    std::vector<double> columnScales(columns_, 1.0);
    for (int j = 0; j < columns_ && rows_ > 0; ++j) {
        // Scaling a column changes the unknown, so the factor is kept to convert the result back.
        // If the largest entry is 1000, the factor is 1/512 and the value solved for is 512 times
        // the real one.
        const double scale = columnScales[j] = ScaleOf(&system(0, j), rows_, width);
        for (int i = 0; i < rows_; ++i)
            system(i, j) *= scale;
    }
    // Taken before the elimination, these set the measure for what counts as zero on the right
    // side afterwards.
    std::vector<double> largestRightHandSides(b.columns_);
    for (int i = 0; i < rows_; ++i) {
        for (int j = 0; j < b.columns_; ++j) {
            double& largest = largestRightHandSides[j];
            largest = std::max(largest, std::abs(system(i, columns_ + j)));
        }
    }

    // Complete pivoting: rows move, columns keep their place and only lose their turn.
    std::vector<int> unknownOfRow;
    std::vector<int> openColumns(columns_);
    std::iota(openColumns.begin(), openColumns.end(), 0);
    for (int rank = 0; rank < std::min(rows_, columns_); ++rank) {
        // Starting at the tolerance means that no smaller entry can become a pivot; when none
        // exceeds it, the remaining rows count as dependent.
        double largest = tolerance;
        int pivotRow = -1;
        std::size_t pivot = 0;
        for (int i = rank; i < rows_; ++i) {
            for (std::size_t c = 0; c < openColumns.size(); ++c) {
                const double magnitude = std::abs(system(i, openColumns[c]));
                if (magnitude > largest) {
                    largest = magnitude;
                    pivotRow = i;
                    pivot = c;
                }
            }
        }
        if (pivotRow < 0) break;
        const int column = openColumns[pivot];
        openColumns.erase(openColumns.begin() + static_cast<std::ptrdiff_t>(pivot));
        // Since columns are not swapped, this list is what links each pivot row to its unknown.
        unknownOfRow.push_back(column);
        double* const row = &system(rank, 0);
        if (pivotRow != rank) std::swap_ranges(row, row + width, &system(pivotRow, 0));
        const double inverse = 1.0 / row[column];
        // Rows above the pivot are cleared as well as those below, so no back substitution is
        // needed.
        for (int i = 0; i < rows_; ++i) {
            if (i == rank) continue;
            double* const other = &system(i, 0);
            const double factor = other[column] * inverse;
            if (factor == 0) continue;
            for (int j = 0; j < width; ++j)
                other[j] -= factor * row[j];
            // Set outright, because the subtraction may leave a rounding remainder.
            other[column] = 0.0;
        }
    }

    const int rank = unknownOfRow.size();
    // Unknowns that got no pivot stay 0, which is why their entries in the pivot rows can be
    // ignored below.
    VEQTYVMatrix solution(columns_, b.columns_);
    bool agrees = true;
    for (int j = 0; j < b.columns_; ++j) {
        for (int i = 0; i < rank; ++i) {
            const int unknown = unknownOfRow[i];
            solution(unknown, j) = system(i, columns_ + j) / system(i, unknown) * columnScales[unknown];
        }
        for (int i = rank; i < rows_; ++i) {
            // A row without pivot reads 0 = right side. For x + y = 2 and x + y = 3 the second row
            // becomes 0 = 1, so the result is false, yet x still receives the solution (2, 0) of
            // the pivot row.
            agrees = agrees && std::abs(system(i, columns_ + j)) <= tolerance * largestRightHandSides[j];
        }
    }
    // Written only after the last use of b, so x and b may be the same matrix.
    x = std::move(solution);
    return agrees;
}

bool VEQTYVMatrix::InverseQR(VEQTYVMatrix& out) const {
    if (rows_ != columns_) return false;
    Dense::Factorisation factorisation;
    // Anything short of full rank counts as not invertible, and out then keeps its old content.
    if (factorisation.Factorize(Dense::Factorisation::Kind::General, rows_, columns_, values_.data()) != rows_) {
        return false;
    }
    VEQTYVMatrix inverse(rows_, columns_);
    for (int i = 0; i < rows_; ++i)
        inverse(i, i) = 1.0;
    // Factorised was the transposed matrix, and so the inverse comes out transposed too, which is row by row.
    factorisation.Solve(columns_, inverse.GetBuffer(), rows_);
    out = std::move(inverse);
    return true;
}

VEQTYVMatrix operator+(VEQTYVMatrix a, const VEQTYVMatrix& b) {
    return a += b;
}

VEQTYVMatrix operator-(VEQTYVMatrix a, const VEQTYVMatrix& b) {
    return a -= b;
}

VEQTYVMatrix operator*(VEQTYVMatrix a, double s) {
    return a *= s;
}

VEQTYVMatrix operator*(double s, VEQTYVMatrix a) {
    return a *= s;
}

VEQTYVMatrix operator*(const VEQTYVMatrix& a, const VEQTYVMatrix& b) {
    // Unlike sums, which return the left operand after a mismatch, a product that does not fit
    // returns an empty matrix.
    if (a.GetNbColumns() != b.GetNbRows()) {
        PrintOut("Problem with size : Matrix A %dx%d, Matrix B %dx%d.\n", a.GetNbRows(), a.GetNbColumns(),
                 b.GetNbRows(), b.GetNbColumns());
        return {};
    }
    VEQTYVMatrix result(a.GetNbRows(), b.GetNbColumns());
    // Row by row, these are transposed matrices column by column: (A B)ᵀ = Bᵀ Aᵀ.
    Dense::Multiply(b.GetNbColumns(), a.GetNbRows(), a.GetNbColumns(), b.GetBuffer(), false, a.GetBuffer(),
                    result.GetBuffer());
    return result;
}
