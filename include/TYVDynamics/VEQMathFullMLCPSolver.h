#pragma once

#include <memory>

#include <TYVDynamics/VEQMathMLCPSolver.h>

class LemkePivoting;

/// Solver for a dense matrix, given row by row in one block: entry (i, k) at i·n + k. It can be installed later.
class VEQMathFullMLCPSolver final : public VEQMathMLCPSolver {
public:
    VEQMathFullMLCPSolver(VEQMemAllocator& allocator, int n, double* matrix, const double* lo, const double* hi,
                          const int* frictionIndex);
    ~VEQMathFullMLCPSolver() override;

    void SetMatrix(int n, double* matrix);
    const char* GetTypeName() const override { return "Full"; }
    void ReleaseMatrix() override;

protected:
    bool HasMatrix() const override { return matrix_ != nullptr; }
    int DoSolve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest, const double* q,
                double* x) override;
    void GetDiagonal(double* diagonal, double* inverse) const override;
    void MultiplyUpper(const double* x, double* y) const override;
    double MultiplyLowerRow(int i, const double* x) override;

private:
    int SolveLemke(const double* q, double* x);
    int SolveIterativeThenLemke(MLCPSolverInfo::StopTest stopTest, const double* q, double* x);

    double* matrix_;
    std::unique_ptr<LemkePivoting> lemke_;
};
