/*
 * Checks systems of equations made from function graphs, on the moment balance of a rod on a
 * spring. One test builds a system with a rewriter that freezes one variable, solves it and
 * compares the result with the balance. The other gives an equation its derivatives by hand and
 * compares values and gradient with the formulas.
 */
#include "Equations/VEQDynFunctionEquation.h"

#include <gtest/gtest.h>

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"
#include "Support/VEQTYVEquationSolver.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

/// Puts a constant in a variable's place.
class Freeze final : public VEQDynFunctionRewriter {
public:
    explicit Freeze(RealVariable variable) : variable_(std::move(variable)) {}
    Ptr<VEQDynFunction> Do(Ptr<VEQDynFunction> function) override {
        // A match ends the descent with a constant; other nodes rewrite themselves with this same
        // object, which carries the search down to their operands.
        return function.Is(variable_) ? function->CreateConstant() : function->Rewrite(*this);
    }

private:
    RealVariable variable_;
};

class FunctionEquations : public FunctionGraph {
protected:
    // A rod on a spring: the moments of its weight and of the spring about the hinge.
    const RealVariable angle = Variable(0.0), stiffness = Variable(3.0), idle = Variable(0.0);
    const Real moment = 2.0 * cos(angle) - stiffness * angle;
};

TEST_F(FunctionEquations, AreSolvedForTheUnknownsThatAreNotHeld) {
    Freeze hold(stiffness);
    // One equation stands against three unknowns: stiffness is frozen and idle does not occur in
    // it, so only angle can move and the other two must keep their initial values.
    const auto system = BuildSystemOfEquations({moment}, {angle, stiffness, idle}, hold);
    VEQTYVEquationSolver solver;
    solver.SetSystem(system.get());
    solver.SetInitialValues({0.1, 3.0, 7.0});
    EXPECT_EQ(solver.Run(), 0);
    const VEQTYVParams& solution = solver.GetParams();
    EXPECT_NEAR(2.0 * std::cos(solution[0]), 3.0 * solution[0], 1e-9);
    EXPECT_EQ(solution[1], 3.0);
    EXPECT_EQ(solution[2], 7.0);
}

TEST_F(FunctionEquations, HaveTheDerivativesOfTheirFunctions) {
    VEQDynFunctionEquation equation(moment, {moment->Differentiate(angle), moment->Differentiate(stiffness)},
                                    {angle, stiffness});
    const double values[] = {0.4, 5.0};
    double gradient[2];
    // Evaluating a clone shows that the copy carries the derivatives with it.
    equation.Clone()->EvalGradient(values, gradient);
    EXPECT_DOUBLE_EQ(gradient[0], -2.0 * std::sin(0.4) - 5.0);
    EXPECT_DOUBLE_EQ(gradient[1], -0.4);
    EXPECT_EQ(equation.EvalFirstDeriv(1, values), gradient[1]);
    // The spring's part is 5.0 * 0.4 = 2.0.
    EXPECT_DOUBLE_EQ(equation.Eval(values), 2.0 * std::cos(0.4) - 2.0);
}

}  // namespace
