/*
 * Lends a sparse matrix, held by plain pointer, to the base class's projected Gauss-Seidel
 * iteration, which asks for its products.
 */
#pragma once

#include <TYVDynamics/VEQMathCRSMatrix.h>
#include <TYVDynamics/VEQMathMLCPSolver.h>

/// Solver for a sparse matrix; offers the iteration only.
class VEQMathSparseMLCPSolver final : public VEQMathMLCPSolver {
public:
    VEQMathSparseMLCPSolver(VEQMemAllocator& allocator, int n, VEQMathGeneralSparseMatrix* matrix, const double* lo,
                            const double* hi, const int* frictionIndex);

    const char* GetTypeName() const override { return matrix_ ? matrix_->GetTypeName() : ""; }
    void ReleaseMatrix() override;

protected:
    // A matrix resized to another size than n_ counts as none, since its products would not fit
    // work arrays of n_ entries.
    bool HasMatrix() const override { return matrix_ && matrix_->GetSize() == n_; }
    int DoSolve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest, const double* q,
                double* x) override;
    void GetDiagonal(double* diagonal, double* inverse) const override;
    // Needs a matrix: unlike GetTypeName, it does not test for null.
    void MultiplyUpper(const double* x, double* y) const override { matrix_->MultiplyUpper(x, y); }
    double MultiplyLowerRow(int i, const double* x) override;

private:
    VEQMathGeneralSparseMatrix* matrix_;
};
