/*
 * Runs the equation solver on small systems whose answers are known. Each formula is an expression
 * tree over the shared variables x and y, wrapped so that the solver can ask for its value and
 * derivatives. The fixture builds the system, runs the solver from the given start values and
 * hands back its return code with the values reached. The tests expect 0 for a solution, 1 for
 * none and 2 for start values that do not fit.
 */
#include "Support/VEQTYVEquationSolver.h"

#include <TYVDynamics/VEQKJFactory.h>
#include <gtest/gtest.h>

#include <cmath>

namespace {

/// A formula as an equation; the unknowns are the variables given.
class FormulaEquation final : public VEQTYVEquation {
public:
    FormulaEquation(VEQKJExpression* formula, std::vector<VEQKJVariable*> unknowns)
        : formula_(formula), unknowns_(std::move(unknowns)) {}

    double Eval(const double* values) override { return EvalAt(formula_, values); }
    double EvalFirstDeriv(int i, const double* values) override {
        return EvalAt(formula_->Differentiate(unknowns_[static_cast<std::size_t>(i)]), values);
    }
    void EvalGradient(const double* values, double* gradient) override {
        for (int i = 0; i < static_cast<int>(unknowns_.size()); ++i)
            gradient[i] = EvalFirstDeriv(i, values);
    }
    std::unique_ptr<VEQTYVEquation> Clone() const override { return std::make_unique<FormulaEquation>(*this); }

private:
    // The formula reads its unknowns from the variables, so they must be set first. Clones share
    // these variables; setting them on every call keeps one equation's point from leaking into
    // another.
    double EvalAt(const VEQKJExpression* formula, const double* values) const {
        for (std::size_t i = 0; i < unknowns_.size(); ++i)
            unknowns_[i]->SetValue(values[i]);
        return formula->Eval();
    }

    VEQKJExpression* formula_;
    std::vector<VEQKJVariable*> unknowns_;
};

struct EquationSolver : testing::Test {
    // Must stay ahead of x and y, whose initialisers use it.
    VEQKJFactory f;
    VEQKJVariable* x = f.CreateVariable();
    VEQKJVariable* y = f.CreateVariable();

    VEQKJExpression* C(double value) { return f.CreateRealConstant(value); }
    VEQKJExpression* Square(VEQKJExpression* a) { return f.CreateProduct(a, a); }

    int Solve(const std::vector<VEQKJExpression*>& formulas, VEQTYVParams& values) {
        // There are two unknowns even when only one formula is given, which lets a test leave one
        // free.
        VEQTYVSystemOfEquations system(2, static_cast<int>(formulas.size()));
        for (int i = 0; i < system.GetNbOfEquations(); ++i) {
            auto equation = std::make_unique<FormulaEquation>(formulas[static_cast<std::size_t>(i)], std::vector{x, y});
            system.ReplaceOneEquation(std::move(equation), i);
        }
        VEQTYVEquationSolver* solver = VEQCreateTYVEquationSolver();
        solver->SetSystem(&system);
        solver->SetInitialValues(values);
        const int result = solver->Run();
        // Fetched before the solver is removed, and whatever the result, so a failed run
        // overwrites the start values too.
        values = solver->GetParams();
        VEQRemove(solver);
        return result;
    }
};

TEST_F(EquationSolver, FindsWhereCurvesMeet) {
    // A circle and a line, the line in tiny units.
    VEQTYVParams values = {1.0, 0.2};
    // They meet at (3, 4) and (-3, -4). At the start the line's value is only 1e-9 * (4 - 0.6) =
    // 3.4e-9, so a coarse absolute tolerance would accept it unsolved.
    const auto circle = f.CreateDifference(f.CreateSum(Square(x), Square(y)), C(25));
    const auto line = f.CreateProduct(C(1e-9), f.CreateDifference(f.CreateProduct(C(4), x), f.CreateProduct(C(3), y)));
    EXPECT_EQ(Solve({circle, line}, values), 0);
    EXPECT_NEAR(values[0], 3.0, 1e-12);
    EXPECT_NEAR(values[1], 4.0, 1e-12);
}

TEST_F(EquationSolver, DampsStepsThatWouldRunAway) {
    // Newton's plain method diverges on atan(x) = 0 from |x| > 1.39.
    VEQTYVParams values = {20.0, -300.0};
    EXPECT_EQ(Solve({f.CreateAtan2(x, C(1)), f.CreateAtan2(f.CreateSum(y, x), C(1))}, values), 0);
    EXPECT_NEAR(values[0], 0.0, 1e-10);
    EXPECT_NEAR(values[1], 0.0, 1e-10);
}

TEST_F(EquationSolver, LeavesFreeUnknownsWhereTheyAre) {
    const auto lineThroughOrigin = f.CreateSum(x, y);
    VEQTYVParams values = {3.0, 1.0};
    // The same thing said twice.
    EXPECT_EQ(Solve({lineThroughOrigin, f.CreateProduct(C(2), lineThroughOrigin)}, values), 0);
    // The point of x + y = 0 nearest to the start: both unknowns drop by 2.
    EXPECT_NEAR(values[0], 1.0, 1e-12);
    EXPECT_NEAR(values[1], -1.0, 1e-12);

    values = {3.0, 7.0};
    EXPECT_EQ(Solve({f.CreateDifference(Square(x), C(2))}, values), 0);
    EXPECT_NEAR(values[0], std::sqrt(2.0), 1e-12);
    EXPECT_EQ(values[1], 7.0);
}

TEST_F(EquationSolver, ToleratesDerivativesThatVanishAtTheSolution) {
    VEQTYVParams values = {1.0, 1.0};
    // The square's slope is 0 at its root, where plain Newton steps only halve the error, hence
    // the wider tolerance below.
    EXPECT_EQ(Solve({Square(f.CreateDifference(x, C(0.5))), f.CreateDifference(y, x)}, values), 0);
    EXPECT_NEAR(values[0], 0.5, 1e-9);
    EXPECT_NEAR(values[1], 0.5, 1e-9);
}

TEST_F(EquationSolver, ReportsWhatHasNoSolution) {
    VEQTYVParams values = {1.0, 1.0};
    EXPECT_EQ(Solve({f.CreateSum(x, y), f.CreateSum(f.CreateSum(x, y), C(1))}, values), 1);  // parallel lines
    EXPECT_EQ(Solve({f.CreateSum(Square(x), C(1)), y}, values), 1);
    values = {1.0, 1.0};
    EXPECT_EQ(Solve({f.CreateLn(f.CreateSum(f.CreateDifference(x, x), C(-1))), y}, values), 1);  // not a number
    values = {1.0};
    // One start value for two unknowns.
    EXPECT_EQ(Solve({x}, values), 2);
}

}  // namespace
