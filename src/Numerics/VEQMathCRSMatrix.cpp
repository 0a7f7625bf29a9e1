/*
 * Sparse square matrices, split into a diagonal and row stores for the entries beside it. Resize
 * comes first, AddValue then fills the matrix, and the products read the stores row by row. The
 * general matrix keeps both triangles, while the symmetric one stores the lower triangle and reads
 * it transposed for the upper.
 */
#include <TYVDynamics/VEQMathCRSMatrix.h>

#include <algorithm>

void VEQMathGeneralSparseMatrix::Store::Resize(int n, int capacity) {
    values_.clear();
    columns_.clear();
    values_.reserve(std::max(capacity, 0));
    columns_.reserve(std::max(capacity, 0));
    rowEnd_.assign(n, 0);
    lastRow_ = 0;
}

// Rows may come in any order, but an entry for an earlier row shifts those behind it. With one
// entry each in rows 0 and 2, an entry for row 1 goes in at position 1, and the end of row 1 moves
// from 1 to 2. Repeated positions are kept side by side and add up in products.
void VEQMathGeneralSparseMatrix::Store::Add(int i, int j, double value) {
    for (; lastRow_ < i; ++lastRow_)
        rowEnd_[lastRow_] = GetNbEntries();
    const int end = GetRowEnd(i);
    values_.insert(values_.begin() + end, value);
    columns_.insert(columns_.begin() + end, j);
    for (int row = i; row < lastRow_; ++row)
        ++rowEnd_[row];
}

double VEQMathGeneralSparseMatrix::Store::MultiplyRow(int i, const double* x) const {
    double sum = 0.0;
    for (int k = i == 0 ? 0 : GetRowEnd(i - 1); k < GetRowEnd(i); ++k)
        sum += values_[k] * x[columns_[k]];
    return sum;
}

void VEQMathGeneralSparseMatrix::Store::AddTransposedRow(int i, double factor, double* y) const {
    for (int k = i == 0 ? 0 : GetRowEnd(i - 1); k < GetRowEnd(i); ++k)
        y[columns_[k]] += factor * values_[k];
}

void VEQMathGeneralSparseMatrix::Resize(int n, int capacity) {
    n_ = std::max(n, 0);
    diagonal_.assign(n_, 0.0);
    lower_.Resize(n_, capacity);
    factor_ = 0.0;
    cursor_ = 0;
}

const double* VEQMathGeneralSparseMatrix::GetScaledDiagonal(double f, int* status) {
    // The stored diagonal already carries 1 + factor_, so just the ratio is applied: going from 0
    // to 0.5 multiplies by 1.5, and going back divides by 1.5.
    const double change = (1.0 + f) / (1.0 + factor_);
    factor_ = f;
    inverseDiagonal_.resize(n_);
    bool isInvertible = true;
    for (int i = 0; i < n_; ++i) {
        diagonal_[i] *= change;
        // No early exit: the inverses are filled in for the rows after a failing one too.
        isInvertible &= Invert(diagonal_[i], inverseDiagonal_[i]);
    }
    *status = isInvertible ? 0 : 1;
    return diagonal_.data();
}

const double* VEQMathGeneralSparseMatrix::GetInverseDiagonal(double f, int* status) {
    GetScaledDiagonal(f, status);
    return inverseDiagonal_.data();
}

void VEQMathCRSMatrix::Resize(int n, int capacity) {
    VEQMathGeneralSparseMatrix::Resize(n, capacity);
    upper_.Resize(n_, capacity);
}

void VEQMathCRSMatrix::AddValue(int i, int j, double value) {
    // Zeros are dropped, so a zero does not reset a diagonal entry set before.
    if (value == 0.0 || i < 0 || j < 0 || i >= n_ || j >= n_) return;
    if (i == j)
        diagonal_[i] = value;
    else
        (j < i ? lower_ : upper_).Add(i, j, value);
}

void VEQMathCRSMatrix::Multiply(const double* x, double* y) const {
    for (int i = 0; i < n_; ++i)
        y[i] = lower_.MultiplyRow(i, x) + diagonal_[i] * x[i] + upper_.MultiplyRow(i, x);
}

void VEQMathCRSMatrix::MultiplyUpper(const double* x, double* y) const {
    for (int i = 0; i < n_; ++i)
        y[i] = upper_.MultiplyRow(i, x);
}

bool VEQMathCRSMatrix::Invert(double d, double& inverse) const {
    inverse = 1.0 / d;
    return d >= 1e-5;
}

void VEQMathSymmetricCRSMatrix::AddValue(int i, int j, double value) {
    // Entries above the diagonal are dropped. No test for a negative i is needed, because 0 <= j
    // <= i holds after this line.
    if (value == 0.0 || j < 0 || i >= n_ || j > i) return;
    if (i == j)
        diagonal_[i] = value;
    else
        lower_.Add(i, j, value);
}

void VEQMathSymmetricCRSMatrix::Multiply(const double* x, double* y) const {
    // This clears y first, so it must run before the lower part is added, and y must not be x.
    MultiplyUpper(x, y);
    for (int i = 0; i < n_; ++i)
        y[i] += lower_.MultiplyRow(i, x) + diagonal_[i] * x[i];
}

void VEQMathSymmetricCRSMatrix::MultiplyUpper(const double* x, double* y) const {
    std::fill_n(y, n_, 0.0);
    for (int i = 0; i < n_; ++i) {
        if (x[i] != 0.0) lower_.AddTransposedRow(i, x[i], y);
    }
}

bool VEQMathSymmetricCRSMatrix::Invert(double d, double& inverse) const {
    // With an inverse of 0 instead of infinity, a row without a diagonal still passes the
    // finiteness test of SolveIterative.
    inverse = d == 0.0 ? 0.0 : 1.0 / d;
    return d != 0.0;
}
