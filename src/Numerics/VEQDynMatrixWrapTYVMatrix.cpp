/*
 * Solves linear systems by multiplying right-hand sides with an inverse that is computed once and
 * then kept. The matrix solve feeds its columns one by one to the vector solve, which calls
 * Factorize first; that returns at once while the kept inverse counts as current.
 */
#include "Numerics/VEQDynMatrixWrapTYVMatrix.h"

#include "Numerics/VEQDynMathDenseMatrix.h"
#include "Numerics/VEQDynMathDenseVector.h"
#include "Numerics/VEQDynMathMatrixHelper.h"
#include "Support/PrintOut.h"

bool VEQDynMatrixWrapTYVMatrix::Factorize() {
    if (factorized_) return true;
    int rank = GetNbRows();
    // The rank starts out full, so success of InverseQR counts as factorised. The pseudo-inverse
    // is accepted only if the rank still equals the number of rows.
    if (!matrix_.InverseQR(inverse_)) inverse_ = VEQDynMathMatrixHelper::ComputePseudoInverse(matrix_, 1e-10, rank);
    factorized_ = rank == GetNbRows();
    return factorized_;
}

bool VEQDynMatrixWrapTYVMatrix::DirectSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, int) {
    if (!Factorize()) return false;
    if (b.GetSize() != inverse_.GetNbColumns()) {
        PrintOut("Problem with size : Matrix A %dx%d, Vector b %d.\n", GetNbRows(), GetNbColumns(), b.GetSize());
        return false;
    }
    // The product is complete before x is touched, so b and x may be the same vector.
    const VEQTYVMatrix solution = inverse_ * VEQTYVMatrix(b.GetSize(), 1, b.GetBuffer());
    if (x.GetSize() != solution.GetNbRows()) x.Init(solution.GetNbRows());
    std::copy_n(solution.GetBuffer(), x.GetSize(), x.GetBuffer());
    return true;
}

bool VEQDynMatrixWrapTYVMatrix::DirectSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, int) {
    VEQDynMathDenseMatrix solution(GetNbColumns(), b.GetNbColumns());
    VEQDynMathDenseVector column(b.GetNbRows()), result(GetNbColumns());
    bool isSolved = true;
    for (int j = 0; j < b.GetNbColumns() && isSolved; ++j) {
        b.CopyColumn(j, column);
        isSolved = DirectSolve(column, result);
        if (isSolved) solution.SetColumn(j, result);
    }
    x = std::move(solution);
    return isSolved;
}
