#pragma once

#include "Support/VEQTYVOperator.h"
#include "Support/VEQTYVSystemOfEquations.h"

/// Solves a system of equations from a guess, by Newton's method with damped steps. The equations may leave unknowns
/// free or say the same thing twice: each step is the shortest one that fits best. An unknown whose derivatives are all
/// 0 keeps its value.
class VEQTYVEquationSolver : public VEQTYVOperator {
public:
    /// The system stays the caller's.
    void SetSystem(const VEQTYVSystemOfEquations* system) { system_ = system; }
    void SetInitialValues(VEQTYVParams values) { params_ = std::move(values); }
    /// Step, compared with the size of the solution or with 1, below which the unknowns count as found.
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }
    void SetMaxIterations(int iterations) { maxIterations_ = iterations; }

    /// 0 when it converged, 1 when it did not (the equations may contradict each other); 2 when there is no system or
    /// the guess has the wrong size.
    int Run() override;

    /// The solution; after a failure, the place where the search ended.
    const VEQTYVParams& GetParams() const { return params_; }

private:
    const VEQTYVSystemOfEquations* system_ = nullptr;
    VEQTYVParams params_;
    double tolerance_ = 1e-10;
    int maxIterations_ = 100;
};

VEQTYVEquationSolver* VEQCreateTYVEquationSolver();
