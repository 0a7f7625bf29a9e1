/*
 * Drives whole scenes through the solver after EnableRRMode and checks how far its clock moves,
 * which messages come out and where the bodies end up. A test builds a scene, enables the mode,
 * sets steps or integrator, then advances with Simulate, one host call at a time, or with Run over
 * a span of time. Clock checks compare GetTime with the step or sampling time asked for. Message
 * checks count a log that grows through the whole test, so expected counts are totals. Expected
 * motions come from closed formulas of masses, lever arms and gravity.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "tests/Host/Scene.h"

// Steps in joint coordinates that choose their own length, and what the host hears of them.

namespace {

// Counts over the whole log of the scene and not since the last call, so a test that asks what
// later steps added has to compare two counts.
int CountMessages(const Scene& scene, TYVDynMessageID id) {
    return static_cast<int>(
        std::ranges::count_if(scene.messages.entries, [&](const auto& entry) { return entry.id == id; }));
}

/// A loose ball hits the end of a rod on a hinge and stays with it: the moment of momentum about the hinge holds.
TEST(MixedModel, ALooseBallTurnsAHingedRod) {
    for (const double metre : {1.0, 1000.0}) {
        Scene scene({.gravity = {}, .friction = 0.0, .step = 1e-3, .metre = metre});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* post = scene.Rod(1.0, {0, 0, 0});
        post->SetFixed(true);
        TYVDynRigidBody* door = scene.Box({0.5, 0.05, 0.5}, 3.0, {0.5, 0, 0});
        door->SetAngularDamping(0.0);
        scene.Hinge(post, door, {0, 0, 0}, {0, 0, 1});
        // The ball's edge starts 0.1 short of the door's face (-0.2 + 0.05 against -0.05). At 2
        // m/s it arrives after 0.05 s, and the remaining 0.15 s are spent in contact.
        TYVDynRigidBody* ball = scene.Ball(0.05, 1.0, {0.9, -0.2, 0});
        scene.SetVelocity(ball, {0, 2, 0});
        scene.Run(0.2);
        // 1.8 is the ball's moment before the hit: 1 kg times 2 m/s times a lever arm of 0.9 m.
        // The hinge passes no moment about its own axis, so door and ball together must keep it.
        EXPECT_NEAR(scene.AngularMomentum(door).z + scene.AngularMomentum(ball).z, 1.8, 1e-3);
        const Vector p = scene.Position(ball), v = scene.Velocity(ball);
        // The ball's angular velocity about the hinge. Only if the ball stays with the door does
        // the door turn at this rate too.
        const double rate = (p.x * v.y - p.y * v.x) / (p.x * p.x + p.y * p.y);
        // The door's moment of inertia about the hinge: 0.25 for a centre 0.5 m out, plus a third
        // of the squared half sides 0.5 and 0.05, times 3 kg, which makes 1.0025.
        EXPECT_NEAR(scene.AngularMomentum(door).z, (0.25 + (0.25 + 0.0025) / 3.0) * 3.0 * rate, 0.05);
    }
}

/// Without a sampling step a call takes one step, however short; with one it goes on to the end of it.
TEST(StepLoop, ShortensStepsThatEndTooDeepAndKeepsTheSamplingTime) {
    for (const bool isSampled : {false, true}) {
        Scene scene({.step = 0.02});
        scene.solver->EnableRRMode();
        scene.solver->SetMinVariableTimeStep(1e-4);
        if (isSampled) scene.solver->GetConfiguration()->SetDurationAndSampling(10.0, 0.02);
        scene.Floor();
        TYVDynRigidBody* ball = scene.Ball(0.5, 1.0, {0, 0, 0.8});
        // A whole step covers about 0.2 m and the gap to the floor is 0.3 m, so a second whole
        // step would end about 0.1 m deep. That is what calls for shorter steps.
        scene.SetVelocity(ball, {0, 0, -10});
        double lowest = 1.0;
        for (int i = 0; i < 10; ++i) {
            const double start = scene.solver->GetTime();
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            EXPECT_LT(scene.solver->GetTime() - start, 0.02 + 1e-9);
            // Without sampling only the upper bound counts, as a shortened step ends the call
            // early. With sampling both bounds apply and pin the call to 0.02, however many short
            // steps it took.
            EXPECT_TRUE(!isSampled || scene.solver->GetTime() - start > 0.02 - 1e-9);
            lowest = std::min(lowest, scene.Position(ball).z);
        }
        // At 0.5, its radius, the ball just touches the floor, and it may sink 0.01 below that.
        // The check after this one makes sure that it got there at all; otherwise this one would
        // prove nothing.
        EXPECT_GT(lowest, 0.5 - 0.01 - 1e-9);
        EXPECT_LT(lowest, 0.5);
    }
}

/// However the step has been set, and whether it may vary.
TEST(StepLoop, AdvancesByWhatTheHostAsksFor) {
    for (const bool isVariable : {true, false}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->EnableVariableTimeStep(isVariable);
        scene.Hinge(scene.Rod(1.0, {-0.5, 0, 0}), scene.Rod(1.0, {0.5, 0, 0}), {0, 0, 0}, {0, 1, 0});
        double time = 0.0;
        // Long and tiny steps take turns, so a length left over from the call before would show in
        // the clock.
        for (const double step : {0.01, 0.05, 1e-8, 0.02}) {
            scene.solver->SetTimeStep(step);
            EXPECT_EQ(scene.solver->GetMaxTimeStep(), step);
            EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // The sum is updated inside the check. The macro evaluates its argument once, so time
            // grows by one step a round and ends at 0.08000001.
            EXPECT_NEAR(scene.solver->GetTime(), time += step, 1e-15);
        }
        scene.solver->SetOutputTimeStep(0.1);  // longer than the longest
        EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        EXPECT_NEAR(scene.solver->GetTime(), time += 0.1, 1e-15);
        scene.solver->SetTimeStep(0.01);
        // The argument is a span and not a point in time: the clock already stands at 0.18000001
        // and is expected 0.03 further on.
        scene.solver->SimulateToInitialConditions(0.03);
        EXPECT_NEAR(scene.solver->GetTime(), time + 0.03, 1e-15);
    }
}

/// Whether steps vary or not, and whether they fit into it or not.
TEST(StepLoop, MeetsTheSamplingStepExactly) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        for (const bool isVariable : {true, false}) {
            // Against a step of 0.01 these are ten whole steps, two and a half, one with a sliver
            // of 0.0001 left over, and less than half a step.
            for (const double sampling : {0.1, 0.025, 0.0101, 0.004}) {
                Scene scene({.step = 0.01});
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(integrator);
                scene.solver->EnableVariableTimeStep(isVariable);
                scene.solver->GetConfiguration()->SetDurationAndSampling(10.0, sampling);
                TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 0});
                for (const int i : {1, 2, 3}) {
                    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                    // Measured from the start and not from the previous call, so that small misses
                    // add up and show.
                    EXPECT_NEAR(scene.solver->GetTime(), i * sampling, 1e-15);
                }
                // Under constant gravity the speed depends on the time passed and not on how it
                // was cut into steps: three samples of 0.1 give -2.943 m/s. A span integrated
                // twice or left out would show here even if the clock were right.
                EXPECT_NEAR(scene.Velocity(ball).z, -9.81 * 3 * sampling, 1e-9);
            }
        }
    }
}

/// They would turn the time back, or keep the host waiting for ever.
TEST(StepLoop, RefusesBoundsOfTheVariableStepThatAreNone) {
    Scene scene({.step = 0.01});
    scene.solver->EnableRRMode();
    // Both bounds get values of their own first, so that a refused call can be told from one that
    // falls back to the longest step of 0.01.
    scene.solver->SetMinVariableTimeStep(0.001);
    scene.solver->SetMaxVariableTimeStep(0.005);
    const double infinite = std::numeric_limits<double>::infinity();
    // NaN compares false with every number, so a check for values of zero or less would not catch
    // it.
    for (const double none : {0.0, -1.0, -infinite, std::nan("")}) {
        scene.solver->SetMinVariableTimeStep(none);
        scene.solver->SetMaxVariableTimeStep(none);
        EXPECT_EQ(scene.solver->GetMinVariableTimeStep(), 0.001);
        EXPECT_EQ(scene.solver->GetMaxVariableTimeStep(), 0.005);
    }
    scene.solver->SetMinVariableTimeStep(infinite);
    EXPECT_EQ(scene.solver->GetMinVariableTimeStep(), 0.001);
    // Infinity is refused as the least step, but as the longest variable step it is taken as no
    // separate bound, and the getter then gives the solver's longest step.
    scene.solver->SetMaxVariableTimeStep(infinite);
    EXPECT_EQ(scene.solver->GetMaxVariableTimeStep(), scene.solver->GetMaxTimeStep());
}

/// Only motions that are followed know of the end of a run.
TEST(StepLoop, EndsWithTheRunThatIsConfigured) {
    for (const auto integrator : {TYVDyn_DASSL, TYVDyn_RK4}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(integrator);
        // The run is no whole number of samples: calls end at 0.05 and 0.1, and a full third one
        // would end at 0.15. With DASSL it is cut at 0.125; with RK4 it is not.
        scene.solver->GetConfiguration()->SetDurationAndSampling(0.125, 0.05);
        scene.Hinge(scene.Rod(1.0, {-0.5, 0, 0}), scene.Rod(1.0, {0.5, 0, 0}), {0, 0, 0}, {0, 1, 0});
        scene.Run(0.125);
        const bool ends = integrator == TYVDyn_DASSL;
        EXPECT_NEAR(scene.solver->GetTime(), ends ? 0.125 : 0.15, 1e-15);
        // One call beyond the end. With DASSL no time is left, so the call fails and one message
        // says so; with RK4 it simply goes on.
        EXPECT_EQ(scene.solver->Simulate(), ends ? TYVDynSolver::motionFailed : TYVDynSolver::done);
        EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_FAILED), ends ? 1 : 0);
    }
}

/// Each step begins at rest, and so does the first one after the mode.
TEST(StepLoop, TakesTheVelocitiesAwayInTheSpecialMode) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(integrator);
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
        scene.solver->SetSpecialMode(true);
        // Per kilogram, gravity turns the rod with 0.5 * 9.81 against 0.25 + 1.01 / 12, the second
        // part being that of a rod 1 long and 0.1 thick about its centre. Times the arm of 0.5
        // this gives about 7.34 m/s².
        const double acceleration = 0.25 * 9.81 / (0.25 + 1.01 / 12.0);  // of its centre, which was level
        for (int i = 1; i <= 10; ++i) {
            scene.Run(0.01);
            EXPECT_EQ(scene.Velocity(rod).Norm(), 0.0);
            // From rest, a step of 0.01 lowers the centre by about 0.37 mm, so the fall grows with
            // i. If speed were carried over, it would grow with the square of i.
            EXPECT_NEAR(scene.Position(rod).z, -0.5 * acceleration * 1e-4 * i, 1e-7);
        }
        scene.solver->SetSpecialMode(false);
        scene.Run(0.01);
        // One step from rest gives about 0.073 m/s. Any velocity stored up during the mode would
        // come on top of that.
        EXPECT_NEAR(scene.Velocity(rod).Norm(), 0.01 * acceleration, 1e-5);
    }
}

/// Two level rods: each hinge turns by its own torque alone, as if the moment of what hangs on it were one.
TEST(IgnoredInertia, LetsEachJointAnswerAlone) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
        // The turns expected below contain the mass, but neither the units nor the distance scale,
        // so these two must cancel out.
        for (const auto& [mass, metre, scale] : {std::array{1.0, 1.0, 0.0}, {30.0, 1.0, 10.0}, {30.0, 1000.0, 0.0}}) {
            SCOPED_TRACE(testing::Message() << integrator << ", " << mass << ", " << metre);
            Scene scene({.step = 1e-3, .metre = metre, .scaleDistance = scale});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *upper = scene.Rod(mass, {0.5, 0, 0}),
                            *lower = scene.Rod(mass, {1.5, 0, 0});
            ground->SetFixed(true);
            scene.Hinge(ground, upper, {0, 0, 0}, {0, 1, 0});
            scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
            // An ordinary step first, so that the rods are moving when the inertia is switched
            // off. The next step must not carry that motion on.
            scene.Run(1e-3);
            const double upperBefore = scene.Position(upper).z, lowerBefore = scene.Position(lower).z;
            scene.solver->SetInertiaIgnored(true);
            scene.Run(1e-3);
            // Half the squared step times the torque, over a moment of one. The upper hinge bears
            // both rods, at arms of 0.5 and 1.5, together 2.0; the lower one bears its own rod at
            // 0.5. For 1 kg that makes 9.81e-6 and 2.45e-6 rad.
            const double turn = 0.5e-6 * 9.81 * 2.0 * mass, ofLower = 0.5e-6 * 9.81 * 0.5 * mass;
            EXPECT_NEAR((scene.Position(upper).z - upperBefore) / (-0.5 * turn), 1.0, 1e-3);
            // The lower centre is 1.5 from the first hinge and 0.5 from the second, so both turns
            // add to its drop. Ratios are compared because the drops are tiny, about 1.6e-5 m for
            // 1 kg.
            EXPECT_NEAR((scene.Position(lower).z - lowerBefore) / (-1.5 * turn - 0.5 * ofLower), 1.0, 1e-3);
            EXPECT_EQ(scene.Velocity(lower).Norm(), 0.0);
        }
    }
}

/// Weights and springs are what they are.
TEST(IgnoredInertia, LetsMechanismsSettleWhereTheirForcesBalance) {
    for (const double mass : {0.1, 4.0}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->SetInertiaIgnored(true);
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *carriage = scene.Rod(mass, {0, 0, 0});
        ground->SetFixed(true);
        TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(ground, carriage), {0, 0, 0}, {0, 0, 1});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
        spring->SetStiffness(500.0);
        scene.solver->AddSpring(spring);
        // No damping is set here: the carriage comes to rest because no velocity is carried from
        // step to step. At balance the spring bears the weight, so 4 kg hang 0.078 m down and 0.1
        // kg hang 0.002 m down.
        scene.Run(5.0);
        EXPECT_NEAR(scene.Position(carriage).z, -mass * 9.81 / 500.0, 1e-5);
    }
}

/// Heavy pendulums neither whirl about nor swing for ever.
TEST(IgnoredInertia, LetsHeavyPendulumsComeToHangInLongSteps) {
    for (const double step : {0.02, 0.1}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        scene.solver->SetInertiaIgnored(true);
        // Held level, 5000 kg pull with 24525 N m. Over a moment of one, a plain explicit step of
        // 0.02 would turn the rod by 4.9 rad and one of 0.1 by 123 rad, so the torque has to be
        // followed as it changes within the step.
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(5000.0, {0.5, 0, 0});
        ground->SetFixed(true);
        scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
        scene.Run(100 * step);
        EXPECT_LT((scene.Position(rod) - Vector{0, 0, -0.5}).Norm(), 1e-4) << step;
    }
}

TEST(StepLoop, KeepsWhatTheHostHasSet) {
    for (const bool isSet : {false, true}) {
        Scene scene({.step = 0.003});
        // These calls come before EnableRRMode because enabling brings defaults of its own, seen
        // in the round without them: 250 iterations, a tolerance of 1e-3 and symplectic Euler.
        // They must not overwrite the host's values.
        if (isSet) {
            scene.solver->SetMaxIterations(40);
            scene.solver->SetTolerance(1e-5);
            scene.solver->SetIntegratorType(TYVDyn_RK4);
            scene.solver->SetSpecialMode(true);
        }
        scene.solver->EnableRRMode();
        EXPECT_EQ(scene.solver->GetMaxIterations(), isSet ? 40 : 250);
        EXPECT_EQ(scene.solver->GetTolerance(), isSet ? 1e-5 : 1e-3);
        EXPECT_EQ(scene.solver->GetIntegratorType(), isSet ? TYVDyn_RK4 : TYVDyn_Symplectic_Euler);
        EXPECT_EQ(scene.solver->IsSpecialModeActive(), isSet);
        EXPECT_EQ(scene.solver->GetMaxTimeStep(), 0.003);
    }
}

TEST(StepLoop, SaysWhereBodiesClash) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.Floor();
    // With a radius of 0.1 the ball starts 0.03 deep in the floor.
    scene.Ball(0.1, 1.0, {0, 0, 0.07})->SetUniqueStringId("marble");
    scene.solver->Simulate();
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT), 1);
    // The clash at the start is not told again, but by now the depth that remains is reported
    // under another id.
    scene.solver->Simulate();
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT), 1);
    EXPECT_GT(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), 0);
    for (const auto& entry : scene.messages.entries)
        EXPECT_TRUE(entry.text.ends_with("(marble)")) << entry.text;
    scene.Run(1.0);
    // After a second the ball has come out of the floor. Resting there for another second must add
    // no report.
    const int nbDeep = CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX);
    scene.Run(1.0);
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), nbDeep);
}

/// In each step its depth has other digits.
TEST(StepLoop, SaysOnceThatABodyIsWedged) {
    Scene scene;
    scene.solver->EnableRRMode();
    for (const double x : {-0.9, 0.9})
        scene.Box({0.5, 0.5, 0.5}, 1.0, {x, 0, 0})->SetFixed(true);
    // The inner faces of the jaws are at -0.4 and 0.4 and this box reaches from -0.5 to 0.5, so it
    // is 0.1 deep in both and has no way out along x.
    TYVDynRigidBody* wedged = scene.Box({0.5, 0.3, 0.3}, 1.0, {0, 0, 0});
    // Kept awake so that step after step finds the overlap again and has the chance to repeat the
    // message.
    wedged->SetAutoSleep(false);
    scene.Run(1.0);
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), 2);  // once for either jaw
    // Far from the jaws the contacts end. Once put back, the box counts as wedged anew, which
    // gives two more reports.
    wedged->SetPosition(0, 0, 10);
    scene.Run(0.1);
    wedged->SetPosition(0, 0, 0);
    scene.Run(1.0);
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), 4);
}

/// The next one may be made in the place of a body that has gone, while the model changes from step to step.
TEST(StepLoop, SaysOfEachBodyThatItIsWedged) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.Box({0.5, 0.5, 0.5}, 1.0, {0, 0, 0})->SetFixed(true);
    TYVDynRigidBody* other = scene.Ball(0.1, 1.0, {5, 0, 0});
    TYVDynShape* ball = scene.Keep(scene.Factory()->CreateSphere(0.3));
    for (int i = 1; i <= 3; ++i) {
        // Not handed to Keep, since the test itself releases the body in each round. The shape is
        // kept and serves all three bodies.
        TYVDynRigidBody* wedged = scene.Factory()->CreateRigidBody(ball, scene.material, nullptr);
        // The centre lies on the top face of the box, so the ball is 0.3 deep.
        wedged->SetPosition(0.0, 0.0, 0.5);
        scene.solver->AddPhysical(wedged);
        scene.Run(0.05);
        EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), i);
        // The body leaves the solver before it is released, so that the solver is not left with a
        // body that is gone.
        scene.solver->RemovePhysical(wedged);
        scene.Factory()->Release(wedged);
        // The other ball lies far off at x = 5. Taking it out and putting it back changes the
        // model before each step, while no wedged body is there.
        for (int step = 0; step < 3; ++step) {
            scene.solver->RemovePhysical(other);
            scene.solver->AddPhysical(other);
            scene.solver->Simulate();
        }
    }
}

/// Shorter steps would not part them any sooner.
TEST(StepLoop, TakesNoShorterStepsForBodiesThatClashAtTheStart) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.solver->SetMinVariableTimeStep(1e-4);
    scene.Floor();
    scene.Ball(0.1, 1.0, {0, 0, 0.05});
    scene.solver->Simulate();
    // The ball is 0.05 deep and steps down to 1e-4 are allowed, so depth alone would be a reason
    // to shorten. Still the one call has to take the whole step of 0.01.
    EXPECT_EQ(scene.solver->GetTime(), 0.01);
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT), 1);
    EXPECT_EQ(CountMessages(scene, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX), 0);
}

}  // namespace
