#pragma once

#include <TYVDynamics/TYVDynDAEFlagEnum.h>
#include <TYVDynamics/TYVDynEnumerations.h>

#include <array>

#include "Numerics/Integrators/VEQDynDAEFunctionInterface.h"

/// All that the integrator knows of a solution between two steps: a plain value. Its formulas are those of Brenan,
/// Campbell and Petzold, Numerical Solution of Initial-Value Problems in Differential-Algebraic Equations, 1989, and so
/// are the names.
struct VEQDynDAEIntegratorData {
    static constexpr int maxOrder = 5;

    double t = 0.0;
    double h = 0.0;      // next step
    double hUsed = 0.0;  // last step
    int nbSteps = 0;
    int order = 1;  // of the next step
    int orderUsed = 0;
    int nbEqualSteps = 0;     // of the same length and order
    bool isStarting = true;   // order and step still grow with every step
    bool wantsMatrix = true;  // made anew for the next step

    /// The past: ψ tells how long before t the solution was at each of its last points, φ are the divided differences
    /// of these points, each multiplied by the ψ before it. The first difference is y itself.
    std::array<double, maxOrder + 1> psi{};
    std::array<std::vector<double>, maxOrder + 1> phi;

    double c = 0.0;            // y' changes by c times the change of y
    double factorizedC = 0.0;  // for which the matrix was made
    double rateFactor = 0.0;   // ρ / (1 − ρ) for the corrector's rate of convergence ρ

    // Event functions, where they were looked at last; only their signs count
    double rootTime = 0.0;
    std::vector<double> rootValues;  // 0: the event has just been
};

/// Follows a solution of differential-algebraic equations to a tolerance: backward differentiation formulas of order 1
/// to 5 with fixed leading coefficients, whose order and step change with the solution (see `VEQDynDAEIntegratorData`).
///
/// It goes forward in time only.
class VEQDynDAEIntegrator {
public:
    using State = VEQDynDAEStateVectors;
    using Values = std::vector<double>;
    using Flag = TYVDynDAEFlagEnum;
    /// Besides the named flags `Solve` gives this one: the stop time has been reached.
    static constexpr Flag stopTimeReached = static_cast<Flag>(1);

    // The problem. What is passed by reference has to outlive the integration.

    void SetProblem(VEQDynDAEFunctionInterface& problem) { problem_ = &problem; }
    /// Error that each variable may gain in a step: a share of its value and an absolute one.
    void SetTolerances(const Values& relative, const Values& absolute);
    /// Null: none.
    void SetRootFunctions(VEQDynDAERootFunctionInterface* functions) { rootFunctions_ = functions; }
    /// Variables that may not leave a range; empty lists: none.
    void SetConstraints(const Values& lower, const Values& upper, const std::vector<TYVDynDAEConstraintType>& types);

    // Settings

    double minStep = 0.0;       // shorter ones are taken only to reach a stop time
    double maxStep = 0.0;       // 0: none
    double initialStep = 0.0;   // 0: chosen by the integrator
    int maxOrder = 5;           // up to 5
    int maxNbSteps = 10000;     // of one call; 0: no limit
    bool returnsSteps = false;  // `Solve` comes back after each step
    bool hasStopTime = false;   // the equations may not be evaluated beyond it; off again when it is reached
    double stopTime = 0.0;
    std::vector<int> rootDirections;  // wanted of each event function: 1 upwards, −1 downwards, 0 both; empty: both

    /// Starts anew from a state that satisfies the equations.
    Flag Init(double t, const State& state);
    /// Goes on until the given time, a root or the stop time. On failure the solution stands as far as it got.
    Flag Solve(double target, double& reached, State& solution);
    /// The solution within the last step.
    Flag GetSolution(double t, State& solution) const;
    /// What a failure means, for the host.
    static const char* GetText(Flag flag);

    /// Which event functions have passed 0 where `Solve` stopped: 1 upwards, −1 downwards, 0 not at all.
    const std::vector<int>& GetRoots() const { return roots_; }
    const VEQDynDAEIntegratorData& GetData() const { return data_; }
    /// Goes on from where another integration of the same problem stands. `hasMatrix`: the problem has the matrix that
    /// this one used.
    void SetData(const VEQDynDAEIntegratorData& data, bool hasMatrix = false);

private:
    bool FindAllowedErrors();
    double Norm(const Values& x) const;
    void Evaluate(double t, int order, State& state) const;
    void Interpolate(double t, State& state) const;
    double GetSmallestStep() const;
    Flag Start(double target);
    void FitStepToStopTime();

    // A step (DAEStep.cpp)
    Flag Step();
    Flag Try();
    Flag Correct();
    Flag ComputeResidual();
    Flag Iterate();
    void ContinueDifferences();
    double GetError(int order) const;
    int ChooseOrder(bool mayRise);
    double GetGrowth() const;
    void Accept();

    // Events (DAERoots.cpp)
    bool EvaluateRoots(double t, Values& values);
    bool StartRoots();
    Flag FindRoot(double end);
    bool IsCrossing(std::size_t i, double left, double right) const;
    int FindCrossing(const Values& left, const Values& right) const;

    VEQDynDAEFunctionInterface* problem_ = nullptr;
    VEQDynDAERootFunctionInterface* rootFunctions_ = nullptr;
    Values relative_, absolute_;
    Values lower_, upper_;  // ±∞ where there is none
    VEQDynDAEIntegratorData data_;
    bool isReady_ = false;

    // Of the step under way
    double end_ = 0.0;
    Values errors_;  // that it may make
    State current_;
    Values residual_;
    std::array<double, VEQDynDAEIntegratorData::maxOrder + 1> nextPsi_{};
    std::array<Values, VEQDynDAEIntegratorData::maxOrder + 2> nextPhi_;  // the last one in use is y less its prediction

    std::vector<int> roots_;
    Values rightValues_, middleValues_;
    State rootState_;
};
