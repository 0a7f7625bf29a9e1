#pragma once

#include <TYVDynamics/TYVDynDAEFlagEnum.h>
#include <TYVDynamics/TYVDynEnumerations.h>

#include "Solvers/Dae/VEQDynDAEIntegratorData.h"

/// Follows a solution of differential-algebraic equations to a tolerance: backward differentiation formulas of order 1
/// to 5 with fixed leading coefficients, whose order and step change with the solution (see `VEQDynDAEIntegratorData`).
///
/// It goes forward in time only.
class VEQDynDAEIntegrator {
public:
    using State = VEQDynDAEStateVectors;
    using Flag = TYVDynDAEFlagEnum;
    /// Besides the named flags `Solve` gives this one: the stop time has been reached.
    static constexpr Flag stopTimeReached = static_cast<Flag>(1);

    // The problem. What is passed by reference has to outlive the integration.

    void SetProblem(VEQDynDAEFunctionInterface& problem) { problem_ = &problem; }
    /// Error that each variable may gain in a step: a share of its value and an absolute one.
    void SetTolerances(const std::vector<double>& relative, const std::vector<double>& absolute);
    /// Null: none.
    void SetRootFunctions(VEQDynDAERootFunctionInterface* functions) { rootFunctions_ = functions; }
    void SetSolverInterface(VEQDynDAESolverInterface* follower) { follower_ = follower; }
    /// Variables that may not leave a range; empty lists: none.
    void SetConstraints(const std::vector<double>& lower, const std::vector<double>& upper,
                        const std::vector<TYVDynDAEConstraintType>& types);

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
    const std::vector<double>& GetRelativeTolerances() const { return relative_; }
    const std::vector<double>& GetAbsoluteTolerances() const { return absolute_; }

private:
    enum class Result { eDone, eNotExact, eNotSettled, eResidualFailed, eFatalResidual, eFatalMatrix };

    bool ComputeWeights();
    double Norm(const std::vector<double>& x) const;
    Flag Start(double target);
    double GetSmallestStep() const;
    void FitStepToStopTime();
    void Interpolate(double t, State& state) const;

    // A step (DAEStep.cpp)
    Flag Step();
    void SetCoefficients();
    void Predict();
    Result Correct();
    Result Iterate();
    Result EvaluateResidual();
    bool TestError();
    void TakeBack(double t);
    void SetStep(double h);
    bool ShortenStep(double factor);
    void Complete();
    double ChooseOrder(int formerOrder, int highest);

    // Events (DAERoots.cpp)
    enum class Search { eNone, eFound, eFailed };
    bool EvaluateRoots(double t, std::vector<double>& values);
    bool StartRoots();
    Search FindRoot(double end);
    bool IsCrossing(std::size_t i, double left, double right) const;
    int FindSignChange(const std::vector<double>& left, const std::vector<double>& right) const;

    VEQDynDAEFunctionInterface* problem_ = nullptr;
    VEQDynDAERootFunctionInterface* rootFunctions_ = nullptr;
    VEQDynDAESolverInterface* follower_ = nullptr;
    std::vector<double> relative_, absolute_;
    std::vector<double> lower_, upper_;  // ±∞ where there is none
    VEQDynDAEIntegratorData data_;
    bool isReady_ = false;

    // Of the step under way
    std::vector<double> errors_;  // that a step may make
    State current_;
    std::vector<double> correction_;  // of the prediction
    std::vector<double> delta_, work_;
    double errorFactor_ = 0.0;
    double error_ = 0.0, lowerError_ = 0.0;  // at the present order, and at one less
    int wantedOrder_ = 1;

    std::vector<int> roots_;
    std::vector<double> rightValues_, middleValues_;
    State rootState_;
};
