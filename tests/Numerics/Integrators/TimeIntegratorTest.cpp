#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "Numerics/Integrators/VEQDynTimeIntegrator.h"

namespace {

/// A mass on a spring, which begins to pull at some time.
struct Swing {
    explicit Swing(double frequency, double begin = 0.0) : frequency(frequency), begin(begin) {
        state.positions = {1.0};
        state.velocities = {0.0};
        state.layout = &layout;
    }
    bool Advance(VEQDynTimeIntegrator& integrator, double h) {
        return integrator.Integrate(
            TYVDyn_DOPRI45, h,
            [this](const VEQDynRRDataForIntegrator& at, std::vector<double>& accelerations) {
                ++nbCalls;
                accelerations = {at.time < begin ? 0.0 : -frequency * frequency * at.positions[0]};
            },
            state);
    }

    const CoordinateLayout layout = {{0, 0, 1, false, false}};
    VEQDynRRDataForIntegrator state;
    double frequency, begin;
    int nbCalls = 0;
};

/// A mass on a spring is followed over many swings. One that swings far too often, or is pushed by a force that is no
/// number, is given up soon, and stays as it was. Its next steps cost nothing until the spring is exchanged.
TEST(TimeIntegrator, GivesUpStepsWithoutAnEndInSight) {
    constexpr double h = 0.01, none = std::numeric_limits<double>::quiet_NaN();
    for (double frequency : {1e4, 1e8, none}) {
        SCOPED_TRACE(frequency);
        Swing swing(frequency);
        VEQDynTimeIntegrator integrator;
        const bool isFollowed = frequency == 1e4;
        EXPECT_EQ(swing.Advance(integrator, h), isFollowed);
        EXPECT_NEAR(swing.state.positions[0], isFollowed ? std::cos(frequency * h) : 1.0, 1e-3);
        EXPECT_EQ(swing.state.time, isFollowed ? h : 0.0);
        EXPECT_TRUE(isFollowed || swing.nbCalls < 5000) << swing.nbCalls;
        if (isFollowed) continue;

        swing.nbCalls = 0;
        integrator.BeginTrial();
        EXPECT_FALSE(swing.Advance(integrator, h));
        EXPECT_LT(swing.nbCalls, 200);
        frequency = swing.frequency = 100.0;
        integrator.BeginTrial();
        EXPECT_TRUE(swing.Advance(integrator, h));
        EXPECT_NEAR(swing.state.positions[0], std::cos(frequency * h), 1e-3);
    }
}

/// Where forces are the same throughout a step, a slow swing takes three looks at them and keeps its energy for
/// minutes; a fast one is followed as exactly as ever.
TEST(TimeIntegrator, FollowsSlowMotionByFewStages) {
    constexpr double h = 0.001, minutes = 2.0;
    for (const double frequency : {6.0, 100.0}) {
        SCOPED_TRACE(frequency);
        Swing swing(frequency);
        VEQDynTimeIntegrator integrator;
        const int nbSteps = static_cast<int>(60.0 * minutes / h);
        for (int i = 0; i < nbSteps; ++i) {
            integrator.BeginStep(1, true);
            integrator.BeginTrial();
            integrator.mayBeSimple = true;
            ASSERT_TRUE(swing.Advance(integrator, h));
        }
        EXPECT_NEAR(std::hypot(swing.state.positions[0], swing.state.velocities[0] / frequency), 1.0, 1e-4);
        EXPECT_EQ(swing.nbCalls == 3 * nbSteps, frequency < 10.0) << swing.nbCalls;
    }
}

/// What moves freely for half of a step, and gets stuck there, is given up as soon as what is stuck from the start.
TEST(TimeIntegrator, GivesUpWhatGetsStuckWithinAStep) {
    constexpr double h = 0.01, frequency = 1e8;
    Swing swing(frequency, 0.5 * h);
    VEQDynTimeIntegrator integrator;
    EXPECT_FALSE(swing.Advance(integrator, h));
    EXPECT_EQ(swing.state.positions[0], 1.0);
    EXPECT_LT(swing.nbCalls, 10000);
}

/// However often a step looks ahead, the host gets an answer. Who has failed gets less work in the next steps, but not
/// for ever, and all of it once he has moved again.
TEST(TimeIntegrator, TakesAllLooksOfAStepFromOneBudget) {
    const CoordinateLayout layout = {{0, 0, 1, false, false}};
    constexpr double h = 0.01, fast = 2e4;
    constexpr int nbFunctions = 100;
    double frequency = fast;
    int nbCalls = 0;
    const auto accelerate = [&](const VEQDynRRDataForIntegrator& at, std::vector<double>& accelerations) {
        ++nbCalls;
        accelerations = {-frequency * frequency * at.positions[0]};
    };
    VEQDynRRDataForIntegrator state, ahead;
    state.positions = {1.0};
    state.velocities = {0.0};
    state.layout = &layout;
    VEQDynTimeIntegrator integrator;
    const auto look = [&] {
        integrator.BeginTrial();
        ahead = state;
        return integrator.Predict(TYVDyn_DOPRI45, h, accelerate, ahead);
    };
    int nbCallsOfLook = 0, nbFullSteps = 0;
    for (int step = 0; step < 40; ++step) {
        integrator.BeginStep(nbFunctions, true);
        nbCalls = 0;
        const bool hasAll = look();
        nbFullSteps += hasAll;
        if (step == 0) nbCallsOfLook = nbCalls;
        for (int i = 0; i < 100; ++i)
            look();
        EXPECT_FALSE(integrator.Integrate(TYVDyn_DOPRI45, h, accelerate, state));
        EXPECT_LT(nbCalls, (hasAll ? 60 : 1) * nbCallsOfLook) << step;
    }
    EXPECT_GT(nbFullSteps, 1);
    EXPECT_LT(nbFullSteps, 5);
    for (const double next : {1.0, fast}) {
        frequency = next;
        integrator.BeginStep(nbFunctions, true);
        integrator.BeginTrial();
        EXPECT_TRUE(integrator.Integrate(TYVDyn_DOPRI45, h, accelerate, state)) << next;
    }
}

/// The accelerations of a large mechanism take longer to find, so it may ask for them less often. What is sound still
/// gets to the end.
TEST(TimeIntegrator, KeepsTheHostNoLongerForLargerMechanisms) {
    const CoordinateLayout layout = {{0, 0, 1, false, false}};
    constexpr double h = 0.01;
    constexpr int nbStages = 7;
    for (const int nbFunctions : {50, 200, 1200}) {
        SCOPED_TRACE(nbFunctions);
        double frequency = 1e5;
        int nbCalls = 0;
        const auto accelerate = [&](const VEQDynRRDataForIntegrator& at, std::vector<double>& accelerations) {
            ++nbCalls;
            accelerations = {-frequency * frequency * at.positions[0]};
        };
        VEQDynRRDataForIntegrator state;
        state.positions = {1.0};
        state.velocities = {0.0};
        state.layout = &layout;
        VEQDynTimeIntegrator integrator;
        integrator.BeginStep(nbFunctions, true);
        for (int look = 0; look < 100; ++look) {
            VEQDynRRDataForIntegrator ahead = state;
            integrator.BeginTrial();
            integrator.Predict(TYVDyn_DOPRI45, h, accelerate, ahead);
        }
        EXPECT_LT(1.0 * nbCalls * nbFunctions, nbStages * 5e6);
        frequency = 1e3;
        integrator.BeginStep(nbFunctions, true);
        integrator.BeginTrial();
        EXPECT_TRUE(integrator.Integrate(TYVDyn_DOPRI45, h, accelerate, state));
        EXPECT_NEAR(state.positions[0], std::cos(frequency * h), 1e-4);
        EXPECT_FALSE(integrator.IsExhausted());
        for (int trial = 0; trial < 100; ++trial) {
            VEQDynRRDataForIntegrator tried = state;
            integrator.BeginStep(nbFunctions, false);
            integrator.Integrate(TYVDyn_DOPRI45, h, accelerate, tried);
        }
        EXPECT_TRUE(integrator.IsExhausted());
    }
}

}  // namespace
