/*
 * Checks a conjugate gradient solver that sees its system only through an interface for the
 * products and the right-hand side. A diagonal system makes the number of iterations and the
 * solution predictable. Solve starts from the values in x, overwrites them and returns a count, or
 * −1 on failure.
 */
#include "Numerics/VEQDynConjugateGradientSolver.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

/// Diagonal system; conjugate gradients need as many iterations as it has different entries.
class DiagonalSystem final : public VEQDynConjGradInterface {
public:
    explicit DiagonalSystem(std::vector<double> diagonal)
        : diagonal_(std::move(diagonal)), rightHandSide_(diagonal_.size(), 1.0) {}
    const double* GetRightHandSide() override { return rightHandSide_.data(); }
    void MultiplyMatrix(const double* x, double* y) override {
        for (std::size_t i = 0; i < diagonal_.size(); ++i)
            y[i] = diagonal_[i] * x[i];
    }
    void Precondition(const double*, double*) override { FAIL() << "the plain method has no preconditioner"; }
    int GetNbRows() override { return static_cast<int>(diagonal_.size()); }
    int GetNbColumns() override { return GetNbRows(); }

private:
    // The order matters: the right-hand side takes its length from diagonal_, which must be
    // initialised first. Its ones make the solution the reciprocals of the diagonal.
    std::vector<double> diagonal_, rightHandSide_;
};

TEST(ConjugateGradientSolver, CountsTheIterationsBeforeTheLastOne) {
    DiagonalSystem system({1, 2, 4, 4, 2, 1});
    for (const auto kind :
         {VEQDynConjugateGradientSolver::Residual::MeanMagnitude, VEQDynConjugateGradientSolver::Residual::NormPerRow,
          VEQDynConjugateGradientSolver::Residual::LargestMagnitude}) {
        VEQDynConjugateGradientSolver solver(&system);
        solver.SetResidual(kind);
        double x[6] = {};
        // Three different entries, 1, 2 and 4, need three iterations, and the last is not counted.
        EXPECT_EQ(solver.Solve(1e-12, x), 2);
        EXPECT_LT(solver.GetLastResidual(), 1e-12);
        const double expected[] = {1, 0.5, 0.25, 0.25, 0.5, 1};
        for (int i = 0; i < 6; ++i)
            EXPECT_NEAR(x[i], expected[i], 1e-14);
        // With a limit of 2 the third iteration is missing, so the same system fails.
        solver.SetMaxIterations(2);
        double y[6] = {};
        EXPECT_EQ(solver.Solve(1e-12, y), -1);
    }
}

TEST(ConjugateGradientSolver, LeavesASolutionAloneAndReportsWhatItCannotSolve) {
    DiagonalSystem solvable({0.5, 0.25}), indefinite({1, -1});
    // x already solves the first system: 0.5 · 2 = 1 and 0.25 · 4 = 1.
    double x[2] = {2, 4}, y[2] = {};
    EXPECT_EQ(VEQDynConjugateGradientSolver(&solvable).Solve(1e-9, x), 0);
    EXPECT_EQ(x[0], 2);
    EXPECT_EQ(x[1], 4);
    // From zero the first direction is (1, 1), and its product with the matrix gives 1 − 1 = 0, by
    // which the step length cannot be divided.
    EXPECT_EQ(VEQDynConjugateGradientSolver(&indefinite).Solve(1e-9, y), -1);
    EXPECT_EQ(VEQDynConjugateGradientSolver(nullptr).Solve(1e-9, y), -1);
}

}  // namespace
