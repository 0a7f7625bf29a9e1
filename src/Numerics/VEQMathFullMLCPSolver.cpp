/*
 * Solves a bounded linear complementarity problem whose matrix is dense and stored row by row.
 * DoSolve picks projected Gauss-Seidel, Lemke pivoting, or the first with the second as fallback.
 * The sweeps run in the base class and reach the matrix through GetDiagonal, MultiplyUpper and
 * MultiplyLowerRow, which split it into its diagonal, upper and lower parts.
 */
#include <TYVDynamics/VEQMathFullMLCPSolver.h>

#include <algorithm>
#include <utility>

#include "Numerics/LemkePivoting.h"
#include "Support/DenseAlgebra.h"

VEQMathFullMLCPSolver::VEQMathFullMLCPSolver(VEQMemAllocator& allocator, int n, double* matrix, const double* lo,
                                             const double* hi, const int* frictionIndex)
    : VEQMathMLCPSolver(allocator, n, lo, hi, frictionIndex),
      matrix_(matrix),
      lemke_(std::make_unique<LemkePivoting>()) {}

VEQMathFullMLCPSolver::~VEQMathFullMLCPSolver() = default;

// The former matrix is not freed. The bounds stay as they are, so they must cover n rows as well.
void VEQMathFullMLCPSolver::SetMatrix(int n, double* matrix) {
    n_ = n;
    matrix_ = matrix;
}

void VEQMathFullMLCPSolver::ReleaseMatrix() {
    allocator_.FreeMemory(std::exchange(matrix_, nullptr));
}

int VEQMathFullMLCPSolver::DoSolve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest,
                                   const double* q, double* x) {
    switch (method) {
        case MLCPSolverInfo::eProjectedGaussSeidel:
            return SolveIterative(stopTest, q, x);
        case MLCPSolverInfo::eLemke:
            return SolveLemke(q, x);
        case MLCPSolverInfo::eProjectedGaussSeidelThenLemke:
            return SolveIterativeThenLemke(stopTest, q, x);
    }
    return MLCPSolverInfo::eUnknownMethod;
}

int VEQMathFullMLCPSolver::SolveLemke(const double* q, double* x) {
    // For x = 0 the product Mx + q is q itself, so a q with no entry below -tolerance_ is solved
    // without a pivot.
    if (std::all_of(q, q + n_, [&](double component) { return component >= -tolerance_; })) {
        std::fill_n(x, n_, 0.0);
        iterationCount_ = 0;
        return MLCPSolverInfo::eSolved;
    }
    const int status = lemke_->Solve({n_, matrix_, q, nullptr, nullptr}, maxIterations_, x);
    iterationCount_ = lemke_->GetNbPivots();
    return status;
}

int VEQMathFullMLCPSolver::SolveIterativeThenLemke(MLCPSolverInfo::StopTest stopTest, const double* q, double* x) {
    int status = SolveIterative(stopTest, q, x);
    if (status == MLCPSolverInfo::eSolved || frictionIndex_) return status;  // pivoting knows no coupled bounds
    // Reached after an iteration limit as well as after a zero diagonal; the pivot count then
    // replaces the count of sweeps.
    status = lemke_->Solve({n_, matrix_, q, lo_, hi_}, maxIterations_, x);
    iterationCount_ = lemke_->GetNbPivots();
    return status;
}

void VEQMathFullMLCPSolver::GetDiagonal(double* diagonal, double* inverse) const {
    for (int i = 0; i < n_; ++i) {
        // With n = 4, row 2 has its diagonal at 2 * 4 + 2 = 10. A zero there gives an infinite
        // inverse, which SolveIterative answers with eZeroDiagonal.
        diagonal[i] = matrix_[static_cast<std::size_t>(i) * n_ + i];
        inverse[i] = 1.0 / diagonal[i];
    }
}

void VEQMathFullMLCPSolver::MultiplyUpper(const double* x, double* y) const {
    for (int i = 0; i < n_; ++i)
        y[i] = Dense::Dot(n_ - i - 1, matrix_ + static_cast<std::size_t>(i) * n_ + i + 1, x + i + 1);
}

double VEQMathFullMLCPSolver::MultiplyLowerRow(int i, const double* x) {
    // Stops before entry i, since during a sweep x holds new values only up to there.
    return Dense::Dot(i, matrix_ + static_cast<std::size_t>(i) * n_, x);
}
