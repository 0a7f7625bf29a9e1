#pragma once

#include <array>
#include <vector>

#include "Solvers/Dae/VEQDynDAEFunctionInterface.h"

/// All that the integrator knows of a solution between two steps: a plain value. Its formulas are those of Brenan,
/// Campbell and Petzold, Numerical Solution of Initial-Value Problems in Differential-Algebraic Equations, 1989, and so
/// are the names.
struct VEQDynDAEIntegratorData {
    static constexpr int maxOrder = 5;
    using Coefficients = std::array<double, maxOrder + 1>;

    double t = 0.0;
    double h = 0.0;      // next step
    double hUsed = 0.0;  // last step
    int order = 1;       // of the next step
    int orderUsed = 0;
    int nbEqualSteps = 0;     // of the same length and order
    bool isStarting = true;   // order and step still grow with every step
    bool wantsMatrix = true;  // made anew for the next step

    /// The past: modified divided differences, the first of which is y itself.
    std::array<std::vector<double>, maxOrder + 1> phi;
    Coefficients psi{}, alpha{}, beta{}, sigma{}, gamma{};
    double c = 0.0;            // y' changes by c times the change of y
    double factorizedC = 0.0;  // for which the matrix was made
    double rateFactor = 0.0;   // ρ / (1 − ρ) for the corrector's rate of convergence ρ

    // Event functions, where they were looked at last
    double rootTime = 0.0;
    std::vector<double> rootValues;  // 0: the event has just been

    int nbSteps = 0;
    int nbResiduals = 0;
    int nbFactorizations = 0;
    int nbCorrectorFailures = 0;
    int nbErrorTestFailures = 0;
    int nbRootEvaluations = 0;
};
