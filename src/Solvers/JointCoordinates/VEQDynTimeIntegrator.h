#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <array>
#include <cmath>
#include <functional>

#include "Solvers/JointCoordinates/VEQDynRRDataForIntegrator.h"

/// Advances a state by one step. Its work space lives on from step to step.
class VEQDynTimeIntegrator {
public:
    using State = VEQDynRRDataForIntegrator;
    using Values = std::vector<double>;
    using Accelerations = std::function<void(const State& state, Values& accelerations)>;

    /// A step of all bodies begins, with looks ahead and parts of its own. Together they may take only so much work
    /// that the host does not wait for long, however many functions tell the accelerations.
    void BeginStep(int nbFunctions);
    /// The method to use for a step: the one that is wanted or, where the mechanism vibrates too fast for it, one that
    /// divides the step by itself. Euler's methods, of which the symplectic one is the default for everything that
    /// moves, would feed energy to mechanisms: Runge-Kutta methods take their places.
    TYVDynIntegratorType ChooseMethod(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf,
                                      const State& state);
    /// A method that does not settle, or in whose step the mechanism turns too far, gives way to one that divides it.
    /// False: the step would take far too many parts, and the state is still the one at its beginning.
    bool Integrate(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state);
    /// The same for a look ahead, which leaves no trace but that a step without an end is not tried again.
    bool Predict(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state);
    /// Something else acts now: a step that has been given up may succeed.
    void TryAgain() { isStuck_ = false; }
    /// The state has been changed from outside: methods with a memory begin anew.
    void ForgetHistory() { hasFormer_ = false; }
    /// The state has been moved without gaining speed, as if it had always been there.
    void Displace(double factor, const Values& way) {
        if (hasFormer_) former_.Move(factor, way);
    }
    /// How much of an acceleration that is added for a step shows in the speed at its end. A method with a memory takes
    /// the rest into the steps after it.
    double GetShareInStep(TYVDynIntegratorType type, double h, const State& state) const {
        return type == TYVDyn_BDF2Gear && HasHistory(h, state) ? 2.0 / 3.0 : 1.0;
    }

    /// What a step leaves for the next one.
    struct Memory {
        State former;
        bool hasFormer = false;
        std::array<Values, 2> probes;
        int nbChoices = 0;
        bool isTooFast = false;
        int nbFailures = 0;
    };
    Memory GetMemory() const { return {former_, hasFormer_, probes_, nbChoices_, isTooFast_, nbFailures_}; }
    void SetMemory(const Memory& memory) {
        former_ = memory.former;
        hasFormer_ = memory.hasFormer;
        probes_ = memory.probes;
        nbChoices_ = memory.nbChoices;
        isTooFast_ = memory.isTooFast;
        nbFailures_ = memory.nbFailures;
    }

    /// Whether the way of a step is that of the speed at its end, instead of their mean.
    static bool UsesEndSpeed(TYVDynIntegratorType type) {
        return type == TYVDyn_ImplicitEuler || type == TYVDyn_BDF2Gear;
    }

    double newmarkBeta = 0.25;
    double newmarkGamma = 0.5;
    double tolerance = 1e-7;  // of a position in its unit in a step, for the method that divides the step by itself
    /// Takes away what errors loops have gathered, between the parts of a step; null: there are no loops.
    std::function<void(State& state)> closeLoops;

private:
    /// How fast accelerations answer a displacement (0) or a change of velocity (1): the largest eigenvalue, by one
    /// more round of the power method.
    double MeasureStiffness(int kind, const Accelerations& accelerationsOf, const State& state);

    /// Explicit Runge-Kutta method.
    struct Tableau {
        static constexpr int maxStages = 7;
        int nbStages;
        double stages[maxStages][maxStages];
        double weights[maxStages];
        double errors[maxStages];  // weights less those of the method that it is compared with
    };
    static const Tableau midpoint, rungeKutta4, dormandPrince;

    /// Moves on from a state by a mean of the stages' rates.
    void Combine(const State& from, double h, const double* weights, int nbStages, State& to);
    void RunStages(const Tableau& method, double h, const Accelerations& accelerationsOf, State& state,
                   bool hasFirstStage = false);
    /// Of a part of the step.
    double MeasureError(const Tableau& method, double part, double h) const;
    bool StepWithErrorControl(double h, const Accelerations& accelerationsOf, State& state);

    /// What decides how a step goes.
    struct Attempt {
        double h = 0.0;
        Values positions, velocities, accelerations;
        int mostParts = 0;

        /// Whether it gets no further than one that has failed.
        bool RepeatsInVain(const Attempt& former) const {
            return h == former.h && mostParts <= former.mostParts && positions == former.positions &&
                   velocities == former.velocities && accelerations == former.accelerations;
        }
    };

    /// Solves v = base v + c a(x, v), x = base x moved by d v + e a, by iteration.
    bool Settle(double c, double d, double e, const Accelerations& accelerationsOf, const State& base, State& state);
    double MeasureRoughness() const;
    bool StepNewmark(double h, const Accelerations& accelerationsOf, State& state);
    /// Whether the step before this one was as long.
    bool HasHistory(double h, const State& state) const {
        return hasFormer_ && std::abs(state.time - h - former_.time) < 0.5 * h;
    }
    bool StepBackwardDifferences(double h, const Accelerations& accelerationsOf, State& state);

    std::array<Values, Tableau::maxStages> stageAccelerations_, stageRates_;
    State initial_, start_, stage_;
    Values a_, formerA_, rates_;
    State former_;  // one step back
    bool hasFormer_ = false;
    std::array<Values, 2> probes_;  // directions of the fastest answers
    int nbChoices_ = 0;
    bool isTooFast_ = false;
    bool isStuck_ = false;  // the step has been given up: it is not tried again
    Attempt attempt_, deadEnd_;
    double firstPart_ = HUGE_VAL;                // of the step, that was fine enough when somebody last looked ahead
    int nbFailures_ = 0, nbFormerFailures_ = 0;  // steps running that have not arrived, with this one and before it
    static constexpr int usualParts = 10000;     // of one look
    static constexpr int nbLooks = 3;            // that may take as many in a step
    int mostParts_ = usualParts, nbPartsLeft_ = nbLooks * usualParts;
};
