/*
 * Runs small mechanisms in joint coordinates under the solver's integrators and compares the
 * outcome with a finer run, a conserved quantity or a value worked out by hand. Each run gets a
 * Scene of its own, so that no state passes from one integrator, step or setup to the next. Within
 * a run, joint coordinates are switched on and the integrator is chosen before bodies and joints
 * are added; then the scene runs and is measured. Where a test counts through integrators or
 * formulations as integers, it relies on the order of the enumerators.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Where a top on a ball joint, which a spring pulls, has its end after a while.
Vector SwingTop(TYVDynIntegratorType type, double step) {
    Scene scene({.step = step});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(type);
    TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 2});
    ground->SetFixed(true);
    TYVDynRigidBody* top = scene.Body(nullptr, 1.0, {0.3, 0.2, 0.1}, {0.3, 0, 0.4});
    // The centre gets the speed of a turn about the anchor at the origin: (0, 0, 6) crossed with
    // (0.3, 0, 0.4) is (0, 1.8, 0). So the anchored point of the top starts at rest, and the first
    // step has no contradiction between joint and speeds to remove.
    scene.SetVelocity(top, Cross(Vector{0, 0, 6}, Vector{0.3, 0, 0.4}), {0, 0, 6});
    auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, top));
    joint->SetAnchorPoint(0, 0, 0);
    scene.solver->AddJoint(joint);
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(ground, top));
    spring->SetStiffness(30.0);
    spring->SetRestLength(1.0);
    scene.solver->AddSpring(spring);
    scene.Run(0.4);
    double r[3][3];
    top->GetRotationMatrix(r);
    // The second column of the rotation is a unit vector that turns with the top. Added to the
    // centre, it lets one difference of vectors show errors of place and of direction alike: a
    // wrong turn of 0.001 radians across it shifts the result by about 0.001.
    return scene.Position(top) + Vector{r[0][1], r[1][1], r[2][1]};
}

// Compares the errors of two runs that differ only in their step. Halving the step divides the
// error of a method of order p by about 2 to the power p, so the ratio shows the order without
// knowledge of the error's size.
TEST(JointCoordinates, EveryIntegratorConvergesWithItsOrder) {
    // The reference takes 4000 steps for the 0.4 s, against 100 and 200 in the runs that are
    // compared with it. It has to be far more exact than these, or its own error would spoil the
    // ratios.
    const Vector exact = SwingTop(TYVDyn_RK4, 1e-4);
    struct Case {
        TYVDynIntegratorType type;
        int order;
    };
    for (const Case& c : {Case{TYVDyn_Euler, 1},
                          {TYVDyn_Symplectic_Euler, 1},
                          {TYVDyn_MidPoint, 2},
                          {TYVDyn_RK4, 4},
                          {TYVDyn_Verlet, 2},
                          {TYVDyn_Newmark, 2},
                          {TYVDyn_ImplicitEuler, 1},
                          {TYVDyn_BDF2Gear, 2}}) {
        const double coarse = (SwingTop(c.type, 4e-3) - exact).Norm(), fine = (SwingTop(c.type, 2e-3) - exact).Norm();
        // At fourth order the errors can come so near to rounding that their ratio means nothing;
        // this allowance keeps such a case from failing.
        constexpr double rounding = 1e-11;
        // The factor 0.85 leaves room for the higher terms of the error: first order must gain at
        // least 1.7, second order 3.4 and fourth order 13.6.
        EXPECT_LT(fine, coarse / (0.85 * std::pow(2.0, c.order)) + rounding) << "integrator " << c.type;
        // The ratio alone says nothing of size. Errors of 1.0 and 0.5 would pass as first order
        // and still be useless.
        EXPECT_LT(fine, 0.1) << "integrator " << c.type;
    }
    // These choose their own steps, the second one by the tolerances of the solver's configuration.
    EXPECT_LT((SwingTop(TYVDyn_DOPRI45, 0.1) - exact).Norm(), 1e-5);
    // The host's step of 0.1 makes only four calls for the whole swing, so this accuracy has to
    // come from steps within them.
    EXPECT_LT((SwingTop(TYVDyn_DASSL, 0.1) - exact).Norm(), 1e-4);
}

/// A body that spins about no axis of its own keeps its momentum, which tells where it gets: however long the steps.
TEST(JointCoordinates, ALooseBodyIsFollowedToATolerance) {
    // Returns a direction fixed to the body after 2 s, by the first column of its rotation. The
    // centre stays out of it, since only the turning is of interest.
    const auto spin = [](double step) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        TYVDynRigidBody* body = scene.Body(nullptr, 1.0, {0.01, 0.02, 0.03}, {});
        // Damping would take away the momentum on which the motion rests.
        body->SetAngularDamping(0.0);
        // The three moments differ and the spin lies along none of the axes, so the body tumbles.
        // At some 12 radians a second it turns by about 1.2 radians in a step of 0.1, far too much
        // for a single plain step.
        scene.SetVelocity(body, {}, {1, 1, 12});
        scene.Run(2.0);
        double r[3][3];
        body->GetRotationMatrix(r);
        return Vector{r[0][0], r[1][0], r[2][0]};
    };
    // The same integrator gives the reference, so this shows that the result does not depend on
    // the host's step, not that it agrees with another method.
    const Vector exact = spin(1e-4);
    for (const double step : {0.01, 0.1})
        EXPECT_LT((spin(step) - exact).Norm(), 1e-4) << step;
}

/// Rods between two posts whip about once the chain gets taut. Where it would cost too much to follow them, they take
/// ordinary steps.
/// The bars of a ring on ball joints spin about themselves, each otherwise.
TEST(JointCoordinates, ASpinningRingKeepsItsEnergy) {
    for (const int nbBars : {6, 7}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        std::vector<Vector> corners;
        for (int i = 0; i < nbBars; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / nbBars;
            // The heights lift the corners out of a common plane: 0.1 for the first, about -0.099
            // for the second. So the ring is no flat figure with a singular position.
            corners.push_back({std::cos(angle), std::sin(angle), 0.1 * std::cos(3.0 * i)});
        }
        constexpr double moment = 0.05;
        std::vector<TYVDynRigidBody*> bars;
        for (int i = 0; i < nbBars; ++i) {
            // Bar i reaches from corner i to the next one, and the remainder closes the ring: of
            // seven bars the last ends at corner 0.
            const Vector &from = corners[i], &to = corners[(i + 1) % nbBars], middle = 0.5 * (from + to);
            // Equal moments make the inertia the same about every axis, so the energy can be
            // measured below without regard to how a bar is turned.
            bars.push_back(scene.Body(nullptr, 1.0, {moment, moment, moment}, middle));
            const Vector spin{1, 2, 3};
            // The ring turns as a whole by (1, 2, 3), and each centre moves accordingly. The added
            // spin lies along the bar itself and moves neither of its ends, so the joints agree
            // with the speeds from the start. Its factor is 0 for the first bar, about 27 for the
            // second and -23 for the third.
            scene.SetVelocity(bars.back(), Cross(spin, middle), spin + 30.0 * std::sin(2.0 * i) * (to - from));
        }
        // A loop of its own, because the last joint leads back to the first bar and all bars must
        // exist by then.
        for (int i = 0; i < nbBars; ++i) {
            const Vector& at = corners[(i + 1) % nbBars];
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(bars[i], bars[(i + 1) % nbBars]));
            joint->SetAnchorPoint(at.x, at.y, at.z);
            scene.solver->AddJoint(joint);
        }
        const auto measureEnergy = [&] {
            double energy = 0.0;
            for (const TYVDynRigidBody* bar : bars) {
                Vector spin;
                bar->GetAngularVelocity(spin.x, spin.y, spin.z);
                // Each bar has a mass of 1, which is why the square of its speed stands without a
                // factor.
                energy += 0.5 * (std::pow(scene.Velocity(bar).Norm(), 2) + moment * std::pow(spin.Norm(), 2));
            }
            return energy;
        };
        const double energy = measureEnergy();
        scene.Run(1.0);
        EXPECT_NEAR(measureEnergy(), energy, 1e-4 * energy) << nbBars;
    }
}

TEST(JointCoordinates, ASlackChainGoesOnWhereItCannotBeFollowed) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_DASSL);
    constexpr int nbRods = 20;
    // The joints lie on half an ellipse above the line between its ends: (0, 0, 0) for i = 0,
    // (0.4, 0, 0.6) for i = 10 and (0.8, 0, 0) for i = 20. The chain starts high and folds as it
    // falls.
    const auto place = [](int i) {
        const double angle = std::numbers::pi * i / nbRods;
        return Vector{0.4 * (1.0 - std::cos(angle)), 0, 0.6 * std::sin(angle)};
    };
    std::vector<TYVDynRigidBody*> bodies{scene.Rod(1.0, {})};
    bodies[0]->SetFixed(true);
    for (int i = 0; i < nbRods; ++i) {
        const Vector way = place(i + 1) - place(i);
        // The moment of a thin rod about its middle, mass times length squared over 12, with the
        // 0.2 kg given below.
        const double across = 0.2 * way.Norm() * way.Norm() / 12.0;
        bodies.push_back(scene.Body(nullptr, 0.2, {across, across, across}, place(i) + 0.5 * way));
        bodies.back()->SetAngularDamping(0.0);
        // The last body in the list is the new rod, so bodies[i] is the one before it, and for i =
        // 0 the fixed one.
        scene.Hinge(bodies[static_cast<std::size_t>(i)], bodies.back(), place(i), {0, 1, 0});
    }
    // This hinge closes the chain into a loop through the fixed body, which serves as both posts.
    scene.Hinge(bodies.back(), bodies[0], place(nbRods), {0, 1, 0});
    const auto measure = [&] {
        double energy = 0.0;
        // Starts at 1, because body 0 is fixed and takes no part in the exchange of energy.
        for (std::size_t i = 1; i < bodies.size(); ++i)
            energy += scene.Energy(bodies[i]);
        return energy;
    };
    const double energy = measure();
    // An assertion, so that the test ends at the first step that fails. Otherwise a solver whose
    // time stands still would keep this loop going for ever.
    while (scene.solver->GetTime() < 2.0)
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done) << scene.solver->GetTime();
    // The bound is wide, since ordinary steps may lose or gain a little. For the chain's 4 kg, 0.5
    // J is what a fall of about 13 mm yields.
    EXPECT_NEAR(measure(), energy, 0.5);
}

/// Two rods that swing from the horizontal.
struct Swing : Scene {
    Swing(TYVDynIntegratorType type, double tolerance) : Scene({.step = 0.1}) {
        solver->EnableRRMode();
        solver->SetIntegratorType(type);
        solver->GetConfiguration()->SetLinearTolerance(tolerance);
        TYVDynRigidBody *ground = Rod(1.0, {-0.5, 0, 0}), *upper = Rod(1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        end = Rod(1.0, {1.5, 0, 0});
        Hinge(ground, upper, {}, {0, 1, 0});
        Hinge(upper, end, {1, 0, 0}, {0, 1, 0});
    }
    // The second rod. An error of the first hinge adds to its own, so its place is the more
    // telling one.
    TYVDynRigidBody* end;
};

/// The usual one is finer than what joints may gape by, so it only ever gets smaller.
/// Steps of a day suit planets. A pendulum swings too often in them to be followed, and keeps nobody waiting.
TEST(JointCoordinates, NoHostWaitsForAPendulumInStepsOfADay) {
    Scene scene({.step = 86400.0});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_DASSL);
    TYVDynRigidBody *ground = scene.Rod(1.0, {0.5, 0, 0}), *rod = scene.Rod(1.0, {0.5, 0, 0});
    ground->SetFixed(true);
    scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
    for (int day = 0; day < 3; ++day)
        scene.solver->Simulate();
    // Exact equality is right here: 259200 is a whole number that a double holds exactly. The
    // host's time must advance by full steps even where the motion within them is not followed.
    EXPECT_EQ(scene.solver->GetTime(), 3 * 86400.0);
    // What remains to be asked of the rod is that it still hangs on its hinge, half a metre from
    // its centre.
    EXPECT_NEAR(scene.Position(rod).Norm(), 0.5, 1e-6);
}

TEST(JointCoordinates, AHostMayAskForASmallerErrorThanUsual) {
    const auto swing = [](double tolerance) {
        Swing scene(TYVDyn_DOPRI45, tolerance);
        scene.Run(2.0);
        return scene.Position(scene.end);
    };
    const Vector exact = swing(1e-14);
    EXPECT_LT((swing(1e-12) - exact).Norm(), 1e-9);
    const double usual = (swing(1e-3) - exact).Norm();
    // The lower bound proves that the setting counts. If the solver ignored the tolerance, this
    // run would equal the reference and the difference would vanish.
    EXPECT_GT(usual, 1e-9);
    // A tolerance of 1e-3 must not be taken as leave for an error of that size; the result has to
    // be a hundred times better.
    EXPECT_LT(usual, 1e-5);
}

TEST(JointCoordinates, TellsWhenTheSmallestStepIsTooLong) {
    Swing scene(TYVDyn_DASSL, 1e-3);
    // Half the host's step: at most two steps of this length fit into one call, which is too
    // coarse for the tolerance that the solver keeps.
    scene.solver->SetMinVariableTimeStep(0.05);
    scene.Run(0.5);
    EXPECT_TRUE(std::ranges::any_of(scene.messages.entries, [](const auto& message) {
        return message.text.find("MinTSReached") != std::string::npos;
    }));
}

/// Whatever the host wants to be held of a loop on the way of a long step, a linkage falls as it does by short ones.
TEST(JointCoordinates, EveryFormulationOfALoopLeadsTheSameWay) {
    const auto fall = [](TYVDynIntegratorType type, double step, int formulation) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        scene.solver->GetConfiguration()->SetDAEFormulation(static_cast<TYVDynDAEFormulationEnum>(formulation));
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *coupler = scene.Rod(1.2, {0.6, 0, 1});
        ground->SetFixed(true);
        // The first crank stands upright at x = 0. The second leans from x = 0.8 to x = 1.2, so
        // the linkage is out of balance and falls. In the plane three moving rods have nine
        // freedoms, of which four hinges take eight: one way of moving is left.
        for (const auto& [foot, head] : {std::pair(0.0, 0.0), std::pair(0.8, 1.2)}) {
            TYVDynRigidBody* crank = scene.Rod(1.0, {0.5 * (foot + head), 0, 0.5});
            scene.Hinge(ground, crank, {foot, 0, 0}, {0, 1, 0});
            scene.Hinge(crank, coupler, {head, 0, 1}, {0, 1, 0});
        }
        scene.Run(0.5);
        return scene.Position(coupler);
    };
    // The reference takes 500 steps where the runs below take five, and it uses another
    // integrator, so an error common to the runs of DASSL would show.
    const Vector exact = fall(TYVDyn_RK4, 1e-3, TYVDynDAEFormulation_PositionVelocityCst);
    for (int formulation = TYVDynDAEFormulation_AccelerationCst; formulation <= TYVDynDAEFormulationCount;
         ++formulation)
        EXPECT_LT((fall(TYVDyn_DASSL, 0.1, formulation) - exact).Norm(), 1e-4) << formulation;
}

/// A box on an elastic mounting, for 10 s, by somebody who has set no tolerance.
TEST(JointCoordinates, VibrationsKeepTheirSizeWithoutAnySettings) {
    for (const Scene::Setup& setup : {Scene::Setup{.gravity = {}, .step = 0.1},
                                      {.gravity = {}, .step = 0.003},
                                      {.gravity = {}, .metre = 1000.0},
                                      {.gravity = {}, .scaleDistance = 10.0}}) {
        for (const double frequency : {1.0, 30.0, 150.0}) {  // radians a second
            for (const double amplitude : {0.1, 0.001}) {
                Scene scene(setup);
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(TYVDyn_DASSL);
                TYVDynRigidBody *ground = scene.Rod(1.0, {}), *box = scene.Box({0.2, 0.1, 0.1}, 2.0, {});
                ground->SetFixed(true);
                box->SetLinearDamping(0.0);
                TYVDynBushing* mounting = scene.Keep(scene.Factory()->CreateBushing(ground, box));
                mounting->SetFramesPosition(0, 0, 0);
                // Stiffness is mass times frequency squared: for 2 kg and 30 radians a second,
                // 1800. A torque per radian holds length twice, so it grows with the square of the
                // host's units to a metre.
                const double along = 2.0 * frequency * frequency, about = along * setup.metre * setup.metre;
                const double stiffness[] = {along, along, along, about, about, about};
                mounting->SetStiffnessValues(stiffness);
                scene.solver->AddSpring(mounting);
                // (0.6, 0.8) is a unit vector, and the box starts in its middle position. A speed
                // of frequency times amplitude therefore carries it out to the amplitude.
                scene.SetVelocity(box, {0.6 * frequency * amplitude, 0.8 * frequency * amplitude, 0});
                scene.Run(10.0);
                // Place and speed over frequency are the legs of a right triangle whose hypotenuse
                // stays equal to the amplitude, so the moment of the measurement does not matter.
                // At 150 radians a second, 10 s hold about 239 swings; a small loss in each would
                // soon exceed the 3 percent.
                EXPECT_NEAR(std::hypot(scene.Position(box).Norm(), scene.Velocity(box).Norm() / frequency), amplitude,
                            0.03 * amplitude)
                    << "frequency " << frequency << ", metre " << setup.metre << ", step " << setup.step;
            }
        }
    }
}

/// A bead that falls on an end stop, a flap that falls on the floor and a bead that a motor lifts: who remembers former
/// steps must not go on from before a blow, nor count a push twice.
TEST(JointCoordinates, EveryIntegratorStopsAndLifts) {
    for (const TYVDynIntegratorType type : {TYVDyn_Euler, TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4,
                                            TYVDyn_Verlet, TYVDyn_Newmark, TYVDyn_ImplicitEuler, TYVDyn_BDF2Gear}) {
        for (const double step : {0.001, 0.02}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step);
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(type);
            scene.Floor();
            TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 1}), *falling = scene.Rod(1.0, {0, 1, 1}),
                            *lifted = scene.Rod(1.0, {0, 2, 1}),
                            *flap = scene.Box({0.5, 0.1, 0.05}, 1.0, {0.5, 3, 0.3});
            post->SetFixed(true);
            // A flap put to sleep would have no speed, whether or not the solver holds it well.
            flap->SetAutoSleep(false);
            auto* rail = scene.Join(scene.Factory()->CreateSliderJoint(post, falling), {0, 1, 1}, {0, 0, 1});
            TYVDynDofLimitController* limit = scene.Keep(scene.Factory()->CreateDofLimitController());
            limit->SetJoint(rail, 0);
            // The bead starts at z = 1 and may slide down by 0.5, which gives the lowest place of
            // 0.5 expected below.
            limit->SetLimit(-0.5, 0.0, true);
            scene.solver->AddDofController(limit);
            scene.Join(scene.Factory()->CreateSliderJoint(post, lifted), {0, 2, 1}, {0, 0, 1})->SetMotor(0.5, 1e5);
            scene.Hinge(post, flap, {0, 3, 0.3}, {0, 1, 0});
            double rebound = 0.0, lowest = 1.0;
            while (scene.solver->GetTime() < 2.0) {
                // One step at a time, so that a rebound of a single step is seen.
                scene.Run(step);
                rebound = std::max(rebound, scene.Velocity(falling).z);
                lowest = std::min(lowest, scene.Position(falling).z);
                // The motor must have its full speed after the first step already and never
                // overshoot it, as it would if its push were counted twice.
                ASSERT_NEAR(scene.Velocity(lifted).z, 0.5, 1e-6);
            }
            EXPECT_LT(rebound, 1e-6);
            // The bead arrives at about 3.1 m/s and would cover 63 mm in a step of 0.02, so the
            // stop has to act within the step to keep it to a micrometre.
            EXPECT_NEAR(lowest, 0.5, 1e-6);
            EXPECT_LT(scene.Velocity(flap).Norm(), 1e-4);
        }
    }
}

/// 3 N s on 2 kg, in the middle of the run.
TEST(JointCoordinates, EveryIntegratorTakesAnImpulseAtOnce) {
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 0}), *rod = scene.Rod(2.0, {0, 0, 1});
        ground->SetFixed(true);
        rod->SetLinearDamping(0.0);
        scene.Join(scene.Factory()->CreateSliderJoint(rod, ground), {0, 0, 1}, {0, 0, 1});
        scene.Run(0.03);
        const double point[] = {0, 0, 1}, impulse[] = {0, 0, 3};
        scene.solver->AddForceAtPoint(rod, point, impulse, true);
        // The speed is 3 / 2 = 1.5 right after the first step and must stay so: an impulse spread
        // over steps would be short at first, one applied again too large later.
        for (int i = 0; i < 3; ++i) {
            scene.Run(0.01);
            EXPECT_NEAR(scene.Velocity(rod).z, 1.5, 1e-9) << "integrator " << type;
        }
    }
}

/// Whether or not what holds them can be followed exactly.
TEST(JointCoordinates, EveryIntegratorGivesACoupleTheWholeImpulse) {
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
        TYVDynRigidBody *a = scene.Ball(0.05, 1.0, {0, 0, 0}), *b = scene.Ball(0.05, 2.0, {1, 0, 0});
        for (TYVDynRigidBody* ball : {a, b})
            ball->SetLinearDamping(0.0);
        TYVDynConeJoint* joint = scene.Keep(scene.Factory()->CreateConeJoint(a, b));
        joint->SetAnchorPoint(0.5, 0, 0);
        joint->SetConeAxis(1, 0, 0);
        joint->SetConeAngles(0.1, 0.1);
        joint->SetFirstLimit(0.1, 0.0);
        scene.solver->AddJoint(joint);
        scene.Run(0.03);
        const double point[] = {0, 0, 0}, impulse[] = {0, 0, 3};
        scene.solver->AddForceAtPoint(a, point, impulse, true);
        scene.Run(0.03);
        // Nothing outside acts on the pair, so whatever the joint does between them, the momentum
        // stays 3. Were both to move at the same speed, it would be 1 m/s each: 1 + 2 * 1.
        EXPECT_NEAR(scene.Velocity(a).z + 2.0 * scene.Velocity(b).z, 3.0, 0.01) << "integrator " << type;
    }
}

/// It falls a metre, again and again, and never climbs higher than it was let go.
TEST(JointCoordinates, NoIntegratorThrowsAWeightBackFromASpringThatOnlyPushes) {
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        for (const double step : {0.002, 0.02}) {
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *weight = scene.Rod(1.0, {0, 0, 2});
            ground->SetFixed(true);
            weight->SetLinearDamping(0.0);
            scene.Join(scene.Factory()->CreateSliderJoint(ground, weight), {0, 0, 2}, {0, 0, 1});
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(ground, weight));
            spring->SetSpringState(eCompression);
            spring->SetRestLength(1.0);
            spring->SetStiffness(1e5);
            scene.solver->AddSpring(spring);
            // The first fall takes about 0.45 s. By now the weight has met the spring, so the
            // height from which it was let go does not count as the highest.
            scene.Run(0.6);
            double highest = 0.0;
            while (scene.solver->GetTime() < 5.0) {
                scene.Run(step);
                // The push lasts about 0.01 s, half of the longer step: it may begin and end
                // within one. A method that applied its force for the whole step would throw the
                // weight far too high.
                highest = std::max(highest, scene.Position(weight).z);
            }
            EXPECT_LT(highest, 2.01) << "integrator " << type << ", step " << step;
            // Implicit Euler takes energy away by its nature, so only the upper bound holds for
            // it.
            if (type != TYVDyn_ImplicitEuler) {
                EXPECT_GT(highest, 1.9) << "integrator " << type << ", step " << step;
            }
        }
    }
}

/// A weight that a spring pulls against an end stop. The spring answers the stop within each step.
TEST(JointCoordinates, EveryIntegratorRestsOnAStopUnderASpring) {
    for (const TYVDynIntegratorType type : {TYVDyn_Euler, TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4,
                                            TYVDyn_Verlet, TYVDyn_Newmark, TYVDyn_ImplicitEuler, TYVDyn_BDF2Gear}) {
        SCOPED_TRACE(testing::Message() << "integrator " << type);
        Scene scene({.gravity = {}, .step = 0.01});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *weight = scene.Rod(1.0, {});
        post->SetFixed(true);
        auto* rail = scene.Join(scene.Factory()->CreateSliderJoint(post, weight), {}, {1, 0, 0});
        TYVDynDofLimitController* limit = scene.Keep(scene.Factory()->CreateDofLimitController());
        limit->SetJoint(rail, 0);
        limit->SetLimit(0.1, 0.0, false);
        scene.solver->AddDofController(limit);
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, weight));
        // The spring pulls towards x = 2, well beyond the stop at 0.1, so the weight never comes
        // to rest by itself before the stop.
        spring->SetPointA(2, 0, 0);
        spring->SetStiffness(2000.0);
        scene.solver->AddSpring(spring);
        scene.Run(0.5);
        for (int i = 0; i < 20; ++i) {
            scene.Run(0.01);
            ASSERT_NEAR(scene.Position(weight).x, 0.1, 1e-6);
            ASSERT_NEAR(scene.Velocity(weight).x, 0.0, 1e-3);
        }
    }
}

/// A bead on a rail that the host pushes in most steps, otherwise each time: its speed is the sum of the impulses.
TEST(JointCoordinates, EveryIntegratorTakesOverWhatTheHostPushes) {
    for (const TYVDynIntegratorType type :
         {TYVDyn_Euler, TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4, TYVDyn_Verlet, TYVDyn_Newmark,
          TYVDyn_ImplicitEuler, TYVDyn_BDF2Gear, TYVDyn_DASSL}) {
        Scene scene({.gravity = {}, .step = 0.01});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *bead = scene.Rod(1.0, {});
        post->SetFixed(true);
        scene.Join(scene.Factory()->CreateSliderJoint(post, bead), {}, {1, 0, 0});
        double speed = 0.0;
        for (const double change : {0.3, -0.1, 0.2, 0.0, 0.0, 0.1, 0.1, 0.4, 0.0, -0.2, 0.0}) {
            // The push follows the bead and acts at its centre, so it has no lever to press the
            // rail with.
            const Vector p = scene.Position(bead);
            const double point[] = {p.x, p.y, p.z}, impulse[] = {change, 0, 0};
            // A step without a push gets no call at all. This lets a push remembered from former
            // steps show itself: after 0.3, -0.1 and 0.2 the speed must stay 0.4 for two steps.
            if (change != 0.0) scene.solver->AddForceAtPoint(bead, point, impulse, true);
            scene.Run(0.01);
            speed += change;
            EXPECT_NEAR(scene.Velocity(bead).x, speed, 1e-6) << "integrator " << type;
        }
    }
}

/// A method that goes on from former steps sees a push of the floor late. What lies there must not jump on it.
TEST(JointCoordinates, BackwardDifferencesLetHingedBoxesLieStill) {
    Scene scene({.friction = 0.0, .step = 0.02});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_BDF2Gear);
    scene.Floor();
    TYVDynRigidBody *light = scene.Box({0.2, 0.1, 0.1}, 1.0, {0, 0, 0.2}),
                    *heavy = scene.Box({0.2, 0.1, 0.1}, 3.0, {0.5, 0, 0.2});
    scene.Hinge(light, heavy, {0.25, 0, 0.2}, {0, 1, 0});
    for (TYVDynRigidBody* box : {light, heavy})
        scene.SetVelocity(box, {0.5, 0, 0});
    // The boxes drop 0.1 m in about 0.14 s; the rest of this time is for the blow to die away.
    scene.Run(2.0);
    for (int i = 0; i < 50; ++i) {
        scene.Run(0.02);
        ASSERT_NEAR(scene.Velocity(light).z, 0.0, 1e-4) << i;
    }
}

}  // namespace
