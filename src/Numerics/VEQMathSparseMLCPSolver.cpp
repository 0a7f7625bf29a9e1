/*
 * Solves the same kind of problem for a sparse matrix, by projected Gauss-Seidel only. The base
 * class runs the sweeps, and the methods here pass its requests on to the matrix.
 */
#include <TYVDynamics/VEQMathSparseMLCPSolver.h>

#include <algorithm>
#include <utility>

VEQMathSparseMLCPSolver::VEQMathSparseMLCPSolver(VEQMemAllocator& allocator, int n, VEQMathGeneralSparseMatrix* matrix,
                                                 const double* lo, const double* hi, const int* frictionIndex)
    : VEQMathMLCPSolver(allocator, n, lo, hi, frictionIndex), matrix_(matrix) {}

void VEQMathSparseMLCPSolver::ReleaseMatrix() {
    // The matrix must have been created with this allocator, as it is destroyed through it.
    VEQMemAllocator::DeleteObject(allocator_, std::exchange(matrix_, nullptr));
}

int VEQMathSparseMLCPSolver::DoSolve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest,
                                     const double* q, double* x) {
    return method == MLCPSolverInfo::eProjectedGaussSeidel ? SolveIterative(stopTest, q, x)
                                                           : MLCPSolverInfo::eUnknownMethod;
}

void VEQMathSparseMLCPSolver::GetDiagonal(double* diagonal, double* inverse) const {
    int status;
    // The factor 0 takes back a scaling left by an earlier call. The status is not used, since
    // SolveIterative tests the inverses itself.
    std::copy_n(matrix_->GetInverseDiagonal(0.0, &status), n_, inverse);
    std::copy_n(matrix_->GetScaledDiagonal(0.0, &status), n_, diagonal);
}

double VEQMathSparseMLCPSolver::MultiplyLowerRow(int i, const double* x) {
    // MultiplyNextRow is given no row number, so rows must be asked for in order from 0, as Sweep
    // does.
    if (i == 0) matrix_->ResetRowCursor();
    return matrix_->MultiplyNextRow(x);
}
