#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <array>
#include <cmath>
#include <functional>

#include "Numerics/Integrators/VEQDynRRDataForIntegrator.h"

/// Advances a state by one step. Its work space lives on from step to step.
class VEQDynTimeIntegrator {
public:
    using State = VEQDynRRDataForIntegrator;
    using Values = std::vector<double>;
    using Accelerations = std::function<void(const State& state, Values& accelerations)>;

    /// A step of all bodies begins, with looks ahead and parts of its own. Together they may take only so much work
    /// that the host does not wait for long, however many functions tell the accelerations. It is another one of the
    /// host's, or else a part of that, or a new trial.
    void BeginStep(int nbFunctions, bool isAnother);
    /// Whether the parts that a fast link or a blow takes are already too much work with so many functions.
    static constexpr bool MayTakeLong(int nbFunctions) { return nbFunctions > mostWork / fewestParts; }
    /// Gives this step up where it takes many times as long as another way to go.
    void GiveUpEarly() { mostParts_ = costlyParts; }
    /// Whether several steps of the host running have taken so many. A rope that snaps taut does so once.
    bool KeepsTakingLong() const { return memory_.nbLongSteps >= 5; }
    /// Whether the step has taken so much, with all its trials and parts, that it should not be tried again for the
    /// sake of this mechanism.
    bool IsExhausted() const { return nbPartsBefore_ + nbParts_ > fewestParts; }
    /// Nor for the sake of others.
    bool HasNothingLeft() const { return nbPartsBefore_ + nbParts_ >= mostPartsOfStep_; }
    /// That this trial has taken, with its looks ahead.
    int GetNbParts() const { return nbParts_; }
    /// Another trial of a step begins, or a part of it.
    void BeginTrial();
    /// Whether the mechanism vibrates too fast for a method, so that one should take its place that divides the step by
    /// itself.
    bool IsTooFastFor(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, const State& state);
    /// A method that does not settle, or in whose step the mechanism turns too far, gives way to one that divides it.
    /// False: the step would take far too many parts, and the state is still the one at its beginning.
    bool Integrate(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state);
    /// The same for a look ahead, which leaves no trace but that a step without an end is not tried again.
    bool Predict(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state) {
        return Step(type, h, accelerationsOf, state, true);
    }
    /// Something else acts now: a step that has been given up may succeed.
    void TryAgain() { isStuck_ = false; }
    /// The state has been changed from outside: methods with a memory begin anew.
    void ForgetHistory() { memory_.hasFormer = false; }
    /// Somebody else has taken the step.
    void Skip() { memory_.nbLongSteps = 0; }
    /// The state has been moved without gaining speed, as if it had always been there.
    void Displace(double factor, const Values& way) {
        if (memory_.hasFormer) memory_.former.Move(factor, way);
    }
    /// Whether the way of a step is that of the speed at its end, instead of their mean.
    static bool UsesEndSpeed(TYVDynIntegratorType type) {
        return type == TYVDyn_ImplicitEuler || type == TYVDyn_BDF2Gear;
    }

    /// What a step leaves for the next one.
    struct Memory {
        State former;  // one step back
        bool hasFormer = false;
        std::array<Values, 2> probes;  // directions of the fastest answers to displacements and to changes of velocity
        int nbChoices = 0;             // of a method
        bool isTooFast = false;        // for the one that is wanted
        int nbFailures = 0;            // steps of the host running that have not arrived
        int nbLongSteps = 0;           // likewise, that have taken many parts
    };
    const Memory& GetMemory() const { return memory_; }
    void SetMemory(const Memory& memory) { memory_ = memory; }

    double newmarkBeta = 0.25;
    double newmarkGamma = 0.5;
    double tolerance = 1e-7;  // of a position in its unit in a step, for the method that divides the step by itself
    /// Whether one of lower order may take its place where that keeps to the tolerance, too: forces that are the same
    /// throughout the step are no more exact.
    bool mayBeSimple = false;
    /// Takes away what errors loops have gathered, between the parts of a step; null: there are no loops.
    std::function<void(State& state)> closeLoops;
    /// For how long they may go on from there without that; null likewise.
    std::function<double()> getLongestPart;

private:
    const Values& Subtract(const Values& to, const Values& from);
    double MeasureRoughness();
    double MeasureStiffness(int kind, const Accelerations& accelerationsOf, const State& state);

    /// Explicit Runge-Kutta method.
    struct Tableau {
        static constexpr int maxStages = 7;
        int nbStages;
        double stages[maxStages][maxStages];
        double weights[maxStages];
        double errors[maxStages];  // weights less those of the method that it is compared with
    };
    static const Tableau midpoint, kutta3, rungeKutta4, dormandPrince;

    /// Moves on from a state by a mean of the stages' rates.
    void Combine(const State& from, double h, const double* weights, int nbStages, State& to);
    void RunStages(const Tableau& method, double h, const Accelerations& accelerationsOf, State& state,
                   int nbKnownStages = 0);
    /// Of a part of the step.
    double MeasureError(const Tableau& method, double part, double h) const;
    bool Step(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state, bool isAhead);
    bool StepAtOnce(double h, const Accelerations& accelerationsOf, State& state, bool isAhead);
    bool IsToldByMiddle(double h);
    double MeasureErrorOfSpeeds(const Tableau& method);
    bool StepWithErrorControl(double h, const Accelerations& accelerationsOf, State& state, bool hasFirstStage = false);

    void StepVerlet(double h, const Accelerations& accelerationsOf, State& state);
    /// Solves v = base v + c a(x, v), x = base x moved by d v + e a, by iteration.
    bool Settle(double c, double d, double e, const Accelerations& accelerationsOf, const State& base, State& state);
    bool StepNewmark(double h, const Accelerations& accelerationsOf, State& state);
    /// Whether the step before this one was as long.
    bool HasHistory(double h, const State& state) const {
        return memory_.hasFormer && std::abs(state.time - h - memory_.former.time) < 0.5 * h;
    }
    bool StepBackwardDifferences(double h, const Accelerations& accelerationsOf, State& state);

    Memory memory_;

    // Work space
    std::array<Values, Tableau::maxStages> stageAccelerations_, stageRates_;
    State initial_, start_, stage_;
    Values a_, rates_;  // means, or those found last
    Values formerA_, difference_;

    // How much a step may take
    bool isStuck_ = false;  // it has been given up, and is not tried again
    struct {
        double h = 0.0;
        int mostParts = 0;
        State from;
    } deadEnd_;                    // the last step that was
    double firstPart_ = HUGE_VAL;  // of the step, that was fine enough when somebody last looked ahead
    int nbFormerFailures_ = 0, nbFormerLongSteps_ = 0;                             // before this step of the host
    static constexpr int usualParts = 10000, fewestParts = 300, costlyParts = 40;  // of one look
    static constexpr int nbLooks = 3;                                              // that may take as many in a step
    static constexpr int mostWork = 4000000 / nbLooks;  // functions of all parts: a tenth of a second
    int mostParts_ = usualParts, mostPartsOfStep_ = nbLooks * usualParts, nbPartsLeft_ = mostPartsOfStep_;
    int nbParts_ = 0, nbPartsBefore_ = 0;  // in this trial, and in those before it of the host's step
};
