#pragma once

#include <vector>

#include "Support/DenseAlgebra.h"

/// Where a system of equations stands: its variables and their derivatives by time.
struct VEQDynDAEStateVectors {
    std::vector<double> y;
    std::vector<double> yp;
};

/// What became of an evaluation. A step that meets a recoverable failure is tried again, shorter.
enum class DAEOutcome { eDone, eRecoverable, eFatal };

/// A system of differential-algebraic equations F(t, y, y') = 0 that the integrator follows.
class VEQDynDAEFunctionInterface {
public:
    using State = VEQDynDAEStateVectors;

    virtual ~VEQDynDAEFunctionInterface() = default;

    /// Number of equations, and of variables.
    virtual int GetSize() const = 0;
    virtual DAEOutcome ComputeResidual(double t, const State& state, std::vector<double>& residual) = 0;
    /// ∂F/∂y + c ∂F/∂y', column by column; found by differences when a system does not say better. `errors` tells for
    /// each variable how much is negligible.
    virtual DAEOutcome ComputeJacobian(double t, const State& state, double c, const std::vector<double>& errors,
                                       std::vector<double>& jacobian);

    // How the corrector solves its linear equations. A system that knows a faster way than a dense matrix takes it
    // here.

    /// Prepares `Solve` at this state. `hasFailed`: the corrector did not settle with what it had.
    virtual DAEOutcome Factorize(double t, const State& state, double c, const std::vector<double>& errors,
                                 bool hasFailed);
    /// Whether the last `Factorize` did all that it could, so that only a shorter step helps.
    virtual bool IsBestFactorization() const { return true; }
    /// Turns a residual into the correction of y (to be taken off), in place. `c` may have changed a little since the
    /// matrix was made.
    virtual void Solve(double c, std::vector<double>& residual);

private:
    Dense::Factorisation factors_;
    double factorizedC_ = 0.0;
    std::vector<double> jacobian_, residual_, moved_;
    State probe_;
};

/// Functions of time and state that the integrator watches: it stops where one of them passes 0.
class VEQDynDAERootFunctionInterface {
public:
    virtual ~VEQDynDAERootFunctionInterface() = default;
    virtual int GetNbRootFunctions() const = 0;
    /// False: cannot be evaluated.
    virtual bool EvaluateRootFunctions(double t, const VEQDynDAEStateVectors& state, std::vector<double>& values) = 0;
};
