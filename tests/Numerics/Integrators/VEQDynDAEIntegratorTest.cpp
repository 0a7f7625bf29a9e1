/*
 * Drives a variable-step integrator for implicit equations r(t, y, y') = 0 through small problems
 * whose solutions are known. A Problem wraps lambdas as the residual, the root functions and the
 * outcome of an evaluation. An Integration binds one Problem to the integrator, calls Init at time
 * 0 and holds the time and state that GoTo advances. The tests cover accuracy, stops at roots and
 * stop times, failure flags and bounds on variables.
 */
#include "Numerics/Integrators/VEQDynDAEIntegrator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

namespace {

using Values = std::vector<double>;

/// Equations written as functions.
struct Problem : VEQDynDAEFunctionInterface, VEQDynDAERootFunctionInterface {
    using Residual = std::function<void(double t, const Values& y, const Values& yp, Values& r)>;
    using Roots = std::function<Values(double t, const Values& y)>;

    Problem(Residual f, Values y, Values yp) : residual(std::move(f)), start{std::move(y), std::move(yp)} {}

    // The length of the initial y fixes the number of equations, so start has to be complete
    // before an Integration is made.
    int GetSize() const override { return static_cast<int>(start.y.size()); }
    // The outcome is asked after the residual is filled in, so a test can record the time or
    // report a failure without touching the equations.
    DAEOutcome ComputeResidual(double t, const State& state, Values& r) override {
        residual(t, state.y, state.yp, r);
        return outcome(t);
    }
    // The count comes from a trial call with the initial values, so roots must return equally many
    // values at all times. An empty roots means 0 and is not called, since an empty std::function
    // would throw.
    int GetNbRootFunctions() const override { return roots ? static_cast<int>(roots(0.0, start.y).size()) : 0; }
    bool EvaluateRootFunctions(double t, const State& state, Values& values) override {
        values = roots(t, state.y);
        return true;
    }

    Residual residual;
    State start;
    Roots roots;
    std::function<DAEOutcome(double t)> outcome = [](double) { return DAEOutcome::eDone; };
};

struct Integration : VEQDynDAEIntegrator {
    // The problem and its tolerances, one per variable, are set before Init. Roots have to be in
    // the Problem by now: functions assigned later would not be registered.
    Integration(Problem& problem, double relative, double absolute) {
        SetProblem(problem);
        const auto n = static_cast<std::size_t>(problem.GetSize());
        SetTolerances(Values(n, relative), Values(n, absolute));
        if (problem.roots) SetRootFunctions(&problem);
        maxNbSteps = 100000;
        EXPECT_EQ(Init(0.0, problem.start), TYVDynDAEFlagSUCCESS);
    }
    // Solve writes the time and solution it reached into the members. Calling again with the same
    // target goes on from the last stop.
    Flag GoTo(double target) { return Solve(target, time, state); }

    double time = 0.0;
    State state;
};

// The solution is y = (cos t, −sin t). The initial slopes (0, −1) make the residual vanish at time
// 0, as a consistent start needs.
Problem MakeOscillator() {
    return {[](double, const Values& y, const Values& yp, Values& r) {
                r = {yp[0] - y[1], yp[1] + y[0]};
            },
            {1.0, 0.0},
            {0.0, -1.0}};
}

Problem MakeBlowUp() {
    return {[](double, const Values& y, const Values& yp, Values& r) { r = {yp[0] - y[0] * y[0]}; }, {1.0}, {1.0}};
}

TEST(DAEIntegrator, FollowsSolutionsAsCloselyAsAsked) {
    struct Case {
        const char* name;
        Problem problem;
        double end;
        Values exact;
        double allowed;  // in units of the tolerance
    };
    std::vector<Case> cases;
    cases.push_back({"oscillator", MakeOscillator(), 20.0, {std::cos(20.0), -std::sin(20.0)}, 100.0});
    // The fast part dies at once; a method for problems that are not stiff would need 10⁵ steps for the rest.
    cases.push_back({"stiff",
                     {[](double t, const Values& y, const Values& yp, Values& r) {
                          // The solution is cos t + exp(−10⁴ t). At time 0 this gives 1 + 1 = 2
                          // with slope −10⁴, which are the initial values below.
                          r = {yp[0] + 1e4 * (y[0] - std::cos(t)) + std::sin(t)};
                      },
                      {2.0},
                      {-1e4}},
                     10.0,
                     {std::cos(10.0)},
                     1.0});
    // Robertson's kinetics, with the balance of masses in the place of the third equation.
    cases.push_back({"kinetics",
                     {[](double, const Values& y, const Values& yp, Values& r) {
                          const double rate = -0.04 * y[0] + 1e4 * y[1] * y[2];
                          // The third equation contains no derivative, so this is a true mixed
                          // system. The start fulfils it: 1 + 0 + 0 − 1 = 0.
                          r = {yp[0] - rate, yp[1] + rate + 3e7 * y[1] * y[1], y[0] + y[1] + y[2] - 1.0};
                      },
                      {1.0, 0.0, 0.0},
                      {-0.04, 0.04, 0.0}},
                     40.0,
                     {0.7158270687, 9.185534765e-6, 0.2841637457},
                     5.0});
    for (Case& c : cases) {
        for (const double tolerance : {1e-3, 1e-4, 1e-5, 1e-6, 1e-7, 1e-8, 1e-9, 1e-10}) {
            // The absolute tolerance is a hundredth of the relative one, because the second
            // variable of the kinetics is only about 10⁻⁵ in size.
            Integration run(c.problem, tolerance, 1e-2 * tolerance);
            ASSERT_EQ(run.GoTo(c.end), TYVDynDAEFlagSUCCESS) << c.name << ", " << tolerance;
            // A fifth order gives thousands of steps for the closest tolerance, and their errors add up.
            const double allowed = (tolerance < 1e-9 ? 3.0 : 1.0) * c.allowed * tolerance;
            for (std::size_t i = 0; i < c.exact.size(); ++i)
                EXPECT_NEAR(run.state.y[i], c.exact[i], allowed) << c.name << ", " << tolerance;
            EXPECT_LT(run.GetData().nbSteps, 1500) << c.name << ", " << tolerance;
        }
    }
}

TEST(DAEIntegrator, StopsAtRootsInTheirOrder) {
    Problem oscillator = MakeOscillator();
    // The first two lie within one step, and the last one never passes 0.
    oscillator.roots = [](double t, const Values& y) { return Values{t - 1.002, y[0] - std::cos(1.0), y[1], t + 1.0}; };
    Integration run(oscillator, 1e-8, 1e-8);
    struct Event {
        double time;
        std::vector<int> roots;
    };
    constexpr double pi = 3.14159265358979;
    // The sign tells the direction of the crossing. y[0] falls through cos 1 at 1, which gives −1,
    // and rises through it at 2π − 1, which gives 1. y[1] = −sin t is 0 at the start as well, but
    // no event is expected there.
    for (const Event& event : {Event{1.0, {0, -1, 0, 0}},
                               {1.002, {1, 0, 0, 0}},
                               {pi, {0, 0, 1, 0}},
                               {2.0 * pi - 1.0, {0, 1, 0, 0}},
                               {2.0 * pi, {0, 0, -1, 0}}}) {
        ASSERT_EQ(run.GoTo(7.0), TYVDynDAEFlagRootFound);
        EXPECT_NEAR(run.time, event.time, 1e-6);
        EXPECT_EQ(run.GetRoots(), event.roots);
        EXPECT_NEAR(run.state.y[0], std::cos(event.time), 1e-6);
    }
    // The next crossing would be at 2π + 1 ≈ 7.28, so this call reaches its target.
    EXPECT_EQ(run.GoTo(7.0), TYVDynDAEFlagSUCCESS);
    EXPECT_EQ(run.time, 7.0);
}

TEST(DAEIntegrator, NeverLooksBeyondAStopTime) {
    Problem oscillator = MakeOscillator();
    double latest = 0.0;
    // Records the latest time at which the integrator evaluated the residual.
    oscillator.outcome = [&](double t) {
        latest = std::max(latest, t);
        return DAEOutcome::eDone;
    };
    Integration run(oscillator, 1e-6, 1e-6);
    // The second stop lies only 10⁻⁴ after the first, so the next step has to be cut far below its
    // usual length.
    for (const double stop : {0.5, 0.5001, 3.0}) {
        run.hasStopTime = true;
        run.stopTime = stop;
        EXPECT_EQ(run.GoTo(10.0), VEQDynDAEIntegrator::stopTimeReached);
        EXPECT_EQ(run.time, stop);
        // Equality means that the residual was evaluated at the stop itself and at no later time.
        EXPECT_EQ(latest, stop);
        EXPECT_NEAR(run.state.y[0], std::cos(stop), 1e-4);
    }
    // The stop time is still 3.0, where the solution already stands; once reached, it must not
    // hold up the run.
    EXPECT_EQ(run.GoTo(10.0), TYVDynDAEFlagSUCCESS);
    EXPECT_NEAR(run.state.y[0], std::cos(10.0), 1e-4);
}

TEST(DAEIntegrator, TellsWhyItFailsAndKeepsTheSolutionUpToThere) {
    const auto failAfter = [](DAEOutcome outcome) {
        return [outcome](double t) { return t > 1.0 ? outcome : DAEOutcome::eDone; };
    };
    struct Case {
        std::function<DAEOutcome(double t)> outcome;
        double minStep;
        int maxNbSteps;
        TYVDynDAEFlagEnum flag;
    };
    // The first two fail on evaluation after time 1, the third needs more than 50 steps, and the
    // last cannot meet its tolerance with steps of 0.1 or more. A limit of 0 must not stop a run,
    // or the first two would return another flag.
    for (const Case& c : {Case{failAfter(DAEOutcome::eFatal), 0.0, 0, TYVDynDAEFlagRES_FAIL},
                          {failAfter(DAEOutcome::eRecoverable), 0.0, 0, TYVDynDAEFlagREP_RES_ERR},
                          {failAfter(DAEOutcome::eDone), 0.0, 50, TYVDynDAEFlagTOO_MUCH_WORK},
                          {failAfter(DAEOutcome::eDone), 0.1, 0, TYVDynDAEFlagERR_FAIL}}) {
        Problem oscillator = MakeOscillator();
        oscillator.outcome = c.outcome;
        Integration run(oscillator, 1e-7, 1e-7);
        run.minStep = c.minStep;
        run.maxNbSteps = c.maxNbSteps;
        EXPECT_EQ(run.GoTo(10.0), c.flag);
        EXPECT_LE(run.time, 10.0);
        // The state has to belong to the time reported with it, even after a failure.
        EXPECT_NEAR(run.state.y[0], std::cos(run.time), 1e-5) << c.flag;
    }
    // The solution 1 / (1 − t) ends at 1.
    Problem blowUp = MakeBlowUp();
    Integration run(blowUp, 1e-6, 1e-6);
    // Only the sign is checked, as the kind of failure near the pole is left open.
    EXPECT_LT(run.GoTo(2.0), 0);
    EXPECT_NEAR(run.time, 1.0, 1e-3);
    // Nothing is as exact as that.
    Problem oscillator = MakeOscillator();
    // A relative tolerance of 10⁻¹⁷ is below the spacing of doubles, about 2·10⁻¹⁶.
    Integration exact(oscillator, 1e-17, 1e-17);
    EXPECT_EQ(exact.GoTo(1.0), TYVDynDAEFlagTOO_MUCH_ACC);
    EXPECT_EQ(exact.GoTo(-1.0), TYVDynDAEFlagILL_INPUT);
}

TEST(DAEIntegrator, KeepsVariablesWithinTheirBounds) {
    // Without a bound, rounding and error would carry the rest of a decay below 0, where it grows.
    Problem decay = {[](double, const Values& y, const Values& yp, Values& r) {
                         // Below 0 the equation becomes y' = 10⁵ y, so the slightest negative
                         // value would run away.
                         r = {yp[0] + 100.0 * (y[0] > 0.0 ? y[0] : -1e3 * y[0])};
                     },
                     {1.0},
                     {-100.0}};
    Integration run(decay, 1e-4, 1e-6);
    run.SetConstraints({0.0}, {0.0}, {TYVDyn_MinConstraint});
    ASSERT_EQ(run.GoTo(10.0), TYVDynDAEFlagSUCCESS);
    // The exact value, exp(−1000), is too small for a double, so 0 serves as the reference.
    EXPECT_NEAR(run.state.y[0], 0.0, 1e-5);
    EXPECT_GE(run.state.y[0], 0.0);
}

}  // namespace
