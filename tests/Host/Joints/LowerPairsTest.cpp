/*
 * These tests build small scenes of rigid bodies and joints, run the solver for some simulated
 * time and compare speeds, angles, forces or energies with values worked out by hand. Many of them
 * run over one shared table of host units, steps and body orders, through a fixture that makes one
 * joint between a fixed body and a moving one. The scene takes and returns places, speeds and
 * accelerations in SI, while values handed straight to a joint or read from it are in host units,
 * so the tests convert those themselves. Motions read from a joint are those of B relative to A,
 * and change sign with the order of the bodies. The hinge tests with chains and pendulums build
 * their own scenes, as they watch energy and elastic stops over many steps.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "tests/Host/Scene.h"

// Joints against what paper says, made as (A, B) and as (B, A), for hosts of different units.

namespace {

// What a test varies without changing the physics: results brought back to SI and to the view of
// the body have to agree for each row. The defaults are SI units with the ground as A.
struct Case {
    bool groundFirst = true;
    // How many host units make up one metre and one kilogram. With metre = 1000 the host counts in
    // millimetres; with kilogram = 1e-3 it counts in tonnes. The second stays the unit of time, so
    // angular speeds need no conversion.
    double metre = 1.0, kilogram = 1.0;  // host units
    double scaleDistance = 0.0;
    double step = 0.005;
};

// The first row is the plain one and the others depart from it in one or a few fields. Tolerances
// that grow with the step must allow for the longest one here, 0.02 s.
const std::vector<Case> cases = {{},
                                 {.groundFirst = false},
                                 {.metre = 1000.0},
                                 {.groundFirst = false, .metre = 1000.0, .kilogram = 1e-3},
                                 {.scaleDistance = 10.0},
                                 {.step = 1e-4},
                                 {.groundFirst = false, .step = 0.02}};

/// A body of 2 kg, joined to a fixed one.
struct Fixture {
    // Gravity is given in SI whatever the units of the case, and the tests pass an empty vector
    // when they want none. The joint is left to the test, which has to create it and add it to the
    // solver before the first run.
    explicit Fixture(const Case& c, const Vector& gravity = {0, 0, -9.81})
        : testCase(c),
          scene({.gravity = gravity,
                 .step = c.step,
                 .metre = c.metre,
                 .kilogram = c.kilogram,
                 .scaleDistance = c.scaleDistance}) {
        // The fixed body stands 5 m above the origin, well away from the moving one. The tests
        // place their joints near the origin all the same, so the joint alone connects the two.
        ground = scene.Rod(1.0, {0, 0, 5});
        ground->SetFixed(true);
        body = scene.Rod(2.0, {0.5, 0, 0});
    }
    /// Runs a create operation with the bodies in the order of the case.
    template <class Joint>
    Joint* Create(Joint* (TYVDynFactory::*create)(TYVDynPhysical*, TYVDynPhysical*)) {
        // The factory comes in a wrapper with its own operator->, which the operator ->* does not
        // go through. Calling operator-> by hand gives the plain pointer, and so the object on
        // which the member pointer can be called.
        TYVDynFactory& factory = *scene.Factory().operator->();
        return testCase.groundFirst ? (factory.*create)(ground, body) : (factory.*create)(body, ground);
    }
    /// A motion of the body relative to the ground, as a motion of B relative to A.
    double AsSeenFromA(double motion) const { return testCase.groundFirst ? motion : -motion; }
    // Speed and Spin look along x only, so a test that uses them has to lay the axis of its joint
    // along x.
    double Speed() const { return scene.Velocity(body).x; }
    double Spin() const {
        Vector w;
        body->GetAngularVelocity(w.x, w.y, w.z);
        return w.x;
    }
    // A newton is a kg m/s², so it scales with both units: for metre = 1000 and kilogram = 1e-3, 1
    // N stays 1 host unit. A torque takes one more factor of the metre, which makes 1 N m 1000
    // host units there.
    double ToHostForce(double newton) const { return newton * testCase.kilogram * testCase.metre; }
    double ToHostTorque(double newtonMetre) const { return ToHostForce(newtonMetre) * testCase.metre; }

    // A copy, so that a fixture may be made from a temporary case, as StaysBetweenCloseStops does.
    Case testCase;
    Scene scene;
    TYVDynRigidBody *ground, *body;
};

// The slope is made by tilting gravity instead of the guide, so the axis stays x. At 30° and a
// friction of 0.2 the body gains 9.81 · (0.5 - 0.2 · 0.866) ≈ 3.21 m/s in the one second of the
// run.
TEST(Slider, SlidesDownASlopeAgainstItsFriction) {
    const double slope = Degrees(30), friction = 0.2;
    for (const Case& c : cases) {
        Fixture f(c, {9.81 * std::sin(slope), 0, -9.81 * std::cos(slope)});
        TYVDynSliderJoint* slider = f.scene.Join(f.Create(&TYVDynFactory::CreateSliderJoint), {0.5, 0, 0}, {1, 0, 0});
        // A guide without length: only the force across it rubs.
        EXPECT_TRUE(slider->SetFrictionParameters(friction, 0.0, friction, 1e13));
        const double guide[] = {c.metre, 0, 0};
        slider->SetSpringParameters(guide);
        f.scene.Run(1.0);
        EXPECT_NEAR(f.Speed(), 9.81 * (std::sin(slope) - friction * std::cos(slope)), 1e-3);
        // Under constant acceleration the way after one second is half the final speed. An
        // integrator that moves the body by the speed at the end of each step is ahead by half a
        // step's travel, hence a bound of 0.6 steps: 0.6 · 0.02 · 3.21 ≈ 0.038 m in the coarsest
        // case.
        EXPECT_NEAR(f.AsSeenFromA(slider->ComputeTranslation()) / c.metre, 0.5 * f.Speed(), 0.6 * c.step * f.Speed());
    }
}

// Motor and friction add up against the load: 10 N and 5 N hold 12 N, but of 16 N there remains 1
// N, which brings 2 kg to 0.5 m/s within a second. The rows without a motor show the friction at
// work alone, on both sides of its 5 N.
TEST(Slider, AMotorHoldsWhatFrictionAloneWouldLetGo) {
    struct Row {
        double load, motor, friction;  // N
        bool holds;
    };
    for (const auto& [load, motor, friction, holds] :
         {Row{12, 10, 5, true}, Row{16, 10, 5, false}, Row{4, 0, 5, true}, Row{6, 0, 5, false}}) {
        for (const Case& c : cases) {
            // Gravity acts along the guide and is the load divided by the 2 kg of the body.
            // Nothing presses across the guide, so the friction depends on the preload alone.
            Fixture f(c, {load / 2.0, 0, 0});
            TYVDynSliderJoint* slider =
                f.scene.Join(f.Create(&TYVDynFactory::CreateSliderJoint), {0.5, 0, 0}, {1, 0, 0});
            // A motor with a target speed of zero works as a brake with a limited force. Where the
            // row has none it is not set at all.
            if (motor > 0) slider->SetMotor(0.0, f.ToHostForce(motor));
            const double guide[] = {c.metre, c.metre, f.ToHostForce(friction)};  // all of it from the preload
            // With a coefficient of 1 the preload in newtons is the friction force itself.
            slider->SetFrictionParameters(1.0, 0.0, 1.0, 1e13);
            slider->SetSpringParameters(guide);
            f.scene.Run(1.0);
            EXPECT_NEAR(f.Speed(), holds ? 0.0 : (load - motor - friction) / 2.0, 1e-6) << load << " N";
        }
    }
}

/// A weight that swings on an arm, held at its place along it.
TEST(Slider, WhatHoldsASwingingWeightTakesNoEnergy) {
    enum Hold { eMotor, eBrake, eStop };
    for (const Hold hold : {eMotor, eBrake, eStop}) {
        for (const bool armFirst : {true, false}) {
            Scene scene({.step = 0.01});
            TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 5}), *arm = scene.Rod(0.2, {0, 0, -0.25}),
                            *weight = scene.Rod(5.0, {0, 0, -1});
            post->SetFixed(true);
            scene.Hinge(post, arm, {0, 0, 0}, {0, 1, 0});
            TYVDynRigidBody *a = armFirst ? arm : weight, *b = armFirst ? weight : arm;
            // The axis has to point the way B leaves A when the weight moves outwards. With the
            // arm as A that is down, towards the weight; with the weight as A, the arm is B and
            // moves up relative to it.
            const Vector outwards = {0, 0, armFirst ? -1.0 : 1.0};  // in which B moves against A
            if (hold == eStop) {
                // The upper limit of zero stops outward motion only. That is enough because the
                // weight does not swing up as far as the height of the pivot, so that gravity as
                // well as its own swing pulls it outwards all the time.
                scene.Join(scene.Factory()->CreateCylindricalJoint(a, b), {0, 0, -0.5}, outwards)->SetUpperLimit(0, 0);
            } else {
                TYVDynSliderJoint* slider =
                    scene.Join(scene.Factory()->CreateSliderJoint(a, b), {0, 0, -0.5}, outwards);
                // The pull on the weight is greatest at the lowest place, about 5 · (9.81 + 4²) ≈
                // 129 N. The 1e5 N of motor or brake lie far above it, so neither should give way.
                const double preload[] = {1.0, 1.0, 1e5};
                if (hold == eMotor) slider->SetMotor(0.0, 1e5);
                if (hold == eBrake) slider->SetFrictionParameters(1.0, 0.0, 1.0, 1e13);
                if (hold == eBrake) slider->SetSpringParameters(preload);
            }
            const double turn = 4.0;  // radians a second
            // Both bodies start as one rigid pendulum: at a depth r below the pivot a spin of 4
            // about y means a speed of -4r along x, which is -1 m/s for the arm and -4 m/s for the
            // weight. Other speeds would make the joints take up energy in the first step.
            scene.SetVelocity(arm, {-0.25 * turn, 0, 0}, {0, turn, 0});
            scene.SetVelocity(weight, {-turn, 0, 0}, {0, turn, 0});
            // The added term shifts the zero of the potential energy to the lowest position. The
            // energy at the start is then purely kinetic, and the 3 % refer to the motion and not
            // to an arbitrary height.
            const auto measure = [&] { return scene.Energy(arm) + scene.Energy(weight) + 9.81 * (0.2 * 0.25 + 5.0); };
            const double before = measure();
            scene.Run(10.0);
            EXPECT_NEAR(measure(), before, 0.03 * before) << hold << armFirst;
            EXPECT_NEAR(scene.Position(weight).Norm(), 1.0, 0.01) << hold << armFirst;
        }
    }
}

TEST(Hinge, AMotorSpeedsUpByItsTorqueAndKeepsItsSpeed) {
    // A square bar of 0.1 m turns about its long axis with m · s² / 6 = 2 · 0.01 / 6 ≈ 0.0033 kg
    // m². The torque of 0.05 N m then speeds it up by 15 rad/s².
    const double torque = 0.05, inertia = 2.0 * 0.01 / 6.0;  // about the rod
    for (const Case& c : cases) {
        Fixture f(c, {});
        TYVDynHingeJoint* hinge = f.scene.Join(f.Create(&TYVDynFactory::CreateHingeJoint), {0.5, 0, 0}, {1, 0, 0});
        hinge->SetMotor(f.AsSeenFromA(4.0), f.ToHostTorque(torque));
        f.scene.Run(0.1);
        // After 0.1 s the motor is still at its torque limit and the spin is 1.5 rad/s. It gets to
        // its 4 rad/s after about 0.27 s, so the second run ends at constant speed.
        EXPECT_NEAR(f.Spin(), torque / inertia * 0.1, 1e-6);
        f.scene.Run(0.5);
        EXPECT_NEAR(f.Spin(), 4.0, 1e-9);
        double angle = 0.0;
        hinge->ComputeAngle(angle);
        // About 0.53 rad while speeding up and 1.33 rad after that make 1.87 rad at 0.6 s. The
        // loose bound mainly tells whether the sign of the angle follows the order of the bodies.
        EXPECT_GT(f.AsSeenFromA(angle), 1.5);
    }
}

TEST(Hinge, AStopThrowsBackWithItsRestitution) {
    for (const double restitution : {0.0, 0.5, 1.0}) {
        for (const Case& c : cases) {
            Fixture f(c, {});
            TYVDynHingeJoint* hinge = f.scene.Join(f.Create(&TYVDynFactory::CreateHingeJoint), {0.5, 0, 0}, {1, 0, 0});
            const double stop = f.AsSeenFromA(0.3);
            // With the body as A its turn counts as negative, so the same stop becomes a lower
            // limit at -0.3. Only this one is set, and a body thrown back meets no second stop.
            stop > 0 ? hinge->SetUpperLimit(stop, restitution) : hinge->SetLowerLimit(stop, restitution);
            f.scene.SetVelocity(f.body, {}, {2, 0, 0});
            f.scene.Run(0.5);
            // At 2 rad/s the stop is reached after 0.15 s, well within the run. Without gravity or
            // a motor the spin stays afterwards at what the stop has left of it: -1 rad/s for a
            // restitution of 0.5.
            EXPECT_NEAR(f.Spin(), -2.0 * restitution, 1e-6);
            double angle = 0.0;
            hinge->ComputeAngle(angle);
            EXPECT_LE(f.AsSeenFromA(angle), 0.3 + 1e-6);
        }
    }
}

/// The first link runs into its stops at full speed; the second one goes on, is thrown to its other stop or whips
/// round.
TEST(Hinge, NarrowStopsHoldAnArmThatSwingsFast) {
    struct Row {
        double step, narrow, wide;  // radians to either side; 0: no stops
    };
    for (const auto& [step, narrow, wide] : {Row{0.002, 0.01, 0.02}, Row{0.01, 1e-4, 0.15}, Row{0.01, 0.003, 0.0}}) {
        // At 20 rad/s a step of 0.01 s covers 0.2 rad, more than either range in the second row.
        // Both signs are run so that the lower as well as the upper stops take the first blow.
        for (const double turn : {20.0, -20.0}) {
            Scene scene({.gravity = {}, .step = step});
            TYVDynRigidBody *post = scene.Rod(1.0, {-0.5, 0, 0}),
                            *links[] = {scene.Rod(1.0, {0.5, 0, 0}), scene.Rod(1.0, {1.5, 0, 0})};
            post->SetFixed(true);
            TYVDynHingeJoint* hinges[] = {scene.Hinge(post, links[0], {0, 0, 0}, {0, 1, 0}),
                                          scene.Hinge(links[0], links[1], {1, 0, 0}, {0, 1, 0})};
            const double ranges[] = {narrow, wide};
            for (const int i : {0, 1}) {
                // The two links start as one straight arm turning about the origin, with centres
                // at 0.5 and 1.5 m. The second hinge has no speed of its own until the first one
                // meets its stop.
                scene.SetVelocity(links[i], {0, 0, -turn * (0.5 + i)}, {0, turn, 0});
                if (ranges[i] == 0.0) continue;
                hinges[i]->SetLowerLimit(-ranges[i], 0.5);
                hinges[i]->SetUpperLimit(ranges[i], 0.5);
            }
            // Angles are read after each step and not just at the end, since a link that shoots
            // through its stop could be back within its range by then.
            while (scene.solver->GetTime() < 0.5) {
                scene.Run(step);
                for (const int i : {0, 1}) {
                    if (ranges[i] == 0.0) continue;
                    double angle = 0.0;
                    hinges[i]->ComputeAngle(angle);
                    EXPECT_LT(std::abs(angle), ranges[i] + 0.01) << step;
                }
            }
        }
    }
}

/// A gate at rest is hit so hard that it would turn far beyond its stop within the step.
TEST(Hinge, ABlowTakesAGateNoFartherThanItsStop) {
    for (const double step : {0.001, 0.002, 0.005}) {
        SCOPED_TRACE(step);
        Scene scene({.gravity = {}, .step = step});
        // The ball of 20 kg strikes 0.8 m from the hinge and would take the gate of 1 kg along at
        // some 73 rad/s. The stop lies only as far off as 30 rad/s would lead in one step, so for
        // each step length the blow crosses it within that step.
        constexpr double radius = 0.05, speed = 60.0, halfThickness = 0.3;
        TYVDynRigidBody *post = scene.Rod(1.0, {-0.5, 0, 0}),
                        *gate = scene.Box({0.4, 0.4, halfThickness}, 1.0, {0.45, 0, 0}),
                        *ball = scene.Ball(radius, 20.0, {0.8, 0, halfThickness + radius - 1e-5});  // they touch
        post->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(post, gate, {0, 0, 0}, {0, 1, 0});
        const double stop = 30.0 * step;
        hinge->SetUpperLimit(stop, 0.0);
        // A blow downwards at positive x turns the gate in the positive sense about y, which is
        // why the upper limit is the one that matters.
        scene.SetVelocity(ball, {0, 0, -speed}, {});
        double angle = 0.0, farthest = 0.0;
        for (int i = 0; i < 20; ++i) {
            scene.Run(step);
            hinge->ComputeAngle(angle);
            farthest = std::max(farthest, angle);
        }
        // The bound works both ways: the gate has to get to the stop, which shows that the ball
        // did hit it, and may not pass it by more than 1e-3 rad.
        EXPECT_NEAR(farthest, stop, 1e-3);
    }
}

/// An arm leans on the stops of all its hinges, which throw back what arrives with speed. Nothing does.
TEST(Hinge, LinksRestOnElasticStops) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double drop : {0.0, 0.05}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << ", " << drop);
            Scene scene;
            // The two rounds build the same scene with the bodies solved in different ways, so
            // both have to settle. The mode is chosen before bodies and joints are made.
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody* last = scene.Rod(1.0, {-0.5, 0, 0});
            last->SetFixed(true);
            for (int i = 0; i < 3; ++i) {
                TYVDynRigidBody* link = scene.Rod(1.0, {i + 0.5, 0, 0});
                // The links lie along x, so their weight turns them in the positive sense about y,
                // against the upper limits. With a drop of 0 they lean on the stops from the
                // start; with 0.05 rad they first fall and bounce.
                scene.Hinge(last, link, {1.0 * i, 0, 0}, {0, 1, 0})->SetUpperLimit(drop, 0.5);
                last = link;
            }
            // The bounces need time to die out, so the arm that falls gets 5 s. After that ten
            // readings are taken, because a chain that still trembles may happen to be slow in a
            // single one.
            scene.Run(drop > 0.0 ? 5.0 : 0.1);
            for (int i = 0; i < 10; ++i) {
                scene.Run(0.01);
                EXPECT_LT(scene.Velocity(last).Norm(), 1e-6);
            }
        }
    }
}

/// Links of all masses whip about between elastic stops, which throw several of them back at once.
TEST(Hinge, ElasticStopsOfAWholeChainAddNothingToItsEnergy) {
    for (unsigned seed = 0; seed < 60; ++seed) {
        // Each chain has its own generator, seeded with its number, so a chain that fails can be
        // run alone with the same draws. The order of the calls to draw decides what the chain
        // looks like: a new draw between them changes all that follow.
        std::mt19937 random(seed);
        const auto draw = [&](double from, double to) {
            return std::uniform_real_distribution<double>(from, to)(random);
        };
        Scene scene({.step = 0.002});
        scene.solver->EnableRRMode();
        std::vector<TYVDynRigidBody*> links = {scene.Rod(1.0, {-0.5, 0, 0})};
        links[0]->SetFixed(true);
        double weight = 0.0;
        for (int i = 0; i < 4; ++i) {
            // The exponent is drawn evenly, so masses run from 0.1 to 10 kg with light and heavy
            // ones equally likely. Neighbours may differ by a factor of up to 100.
            links.push_back(scene.Rod(std::pow(10.0, draw(-1, 1)), {0.5 + i, 0, 0}));
            links.back()->SetLinearDamping(0.0);
            weight += 9.81 * scene.Mass(links.back());
            const Vector axis = {draw(-1, 1), draw(-1, 1), draw(-1, 1)};
            TYVDynHingeJoint* hinge = scene.Hinge(links[links.size() - 2], links.back(), {1.0 * i, 0, 0}, axis);
            hinge->SetLowerLimit(-draw(0.1, 1), 1.0);
            hinge->SetUpperLimit(draw(0.1, 1), 1.0);
        }
        for (int i = 0; i < 40; ++i) {
            scene.Run(0.05);
            double energy = 0.0;
            for (std::size_t k = 1; k < links.size(); ++k)
                energy += scene.Energy(links[k]);
            // The chain starts level and at rest with its energy at zero, so a positive value is a
            // gain. The allowance is what it takes to lift the whole chain by 0.15 m. ASSERT ends
            // the test at the first chain that exceeds it.
            ASSERT_LT(energy, 0.15 * weight) << "seed " << seed << " at " << scene.solver->GetTime();
        }
    }
}

/// A heavy link with a light one at its end, to and fro between fully elastic stops.
TEST(Hinge, ElasticStopsThrowNothingBackFasterThanItsEnergyAllows) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double speed : {2.0, 5.0}) {
            Scene scene({.gravity = {}, .step = step});
            TYVDynRigidBody *post = scene.Rod(1.0, {}), *arm = scene.Rod(3.0, {0.5, 0, 0}),
                            *tip = scene.Rod(0.2, {1.5, 0, 0});
            post->SetFixed(true);
            for (TYVDynHingeJoint* hinge :
                 {scene.Hinge(post, arm, {}, {0, 1, 0}), scene.Hinge(arm, tip, {1, 0, 0}, {0, 1, 0})}) {
                hinge->SetLowerLimit(-0.2, 1.0);
                hinge->SetUpperLimit(0.2, 1.0);
            }
            for (TYVDynRigidBody* link : {arm, tip}) {
                link->SetLinearDamping(0.0);
                link->SetAngularDamping(0.0);
                scene.SetVelocity(link, {0, 0, -speed * scene.Position(link).x}, {0, speed, 0});
            }
            const double start = scene.Energy(arm) + scene.Energy(tip);
            double most = 0.0, energy = 0.0;
            // The highest energy is watched over the whole run, as a gain at one stop may be lost
            // again at another. The lower bound applies to the last step only and keeps a solver
            // from passing by damping everything.
            for (double time = 0.0; time < 3.0; time += step) {
                scene.Run(step);
                energy = scene.Energy(arm) + scene.Energy(tip);
                most = std::max(most, energy);
            }
            EXPECT_LT(most, 1.02 * start) << "step " << step << ", speed " << speed;
            EXPECT_GT(energy, 0.4 * start) << "step " << step << ", speed " << speed;
        }
    }
}

/// They turn over again and again, and whip round many times as fast as they swing.
TEST(Hinge, ADoublePendulumNeitherGainsNorLosesEnergyWithinMinutes) {
    const struct {
        double lengths[2], masses[2];
    } pendulums[] = {{{0.37, 0.5}, {0.13, 9.3}}, {{0.5, 0.5}, {1.0, 1.0}}, {{0.8, 0.3}, {5.0, 0.5}}};
    for (const auto& [lengths, masses] : pendulums) {
        for (const double step : {0.005, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << masses[0] << " and " << masses[1] << " kg, step " << step);
            Scene scene({.step = step});
            TYVDynRigidBody* last = scene.Rod(1.0, {});
            last->SetFixed(true);
            std::vector<TYVDynRigidBody*> rods;
            Vector end;
            double scale = 0.0;  // energy
            for (const int i : {0, 1}) {
                // Both rods start at rest in one line, 60° above the horizontal, so there is
                // enough height to make them turn over. The vector is half the unit direction
                // times two: 0.5² + 0.75 = 1, and it thus has the length of the rod.
                const Vector way = lengths[i] * Vector{0.5, 0, std::sqrt(0.75)};
                // The moment of a thin rod about its centre, m · l² / 12, used for all three axes.
                // The hinges let the rods turn about y only, so the other two have no part in the
                // motion.
                const double moment = masses[i] * lengths[i] * lengths[i] / 12.0;
                rods.push_back(scene.Body(nullptr, masses[i], {moment, moment, moment}, end + 0.5 * way));
                rods.back()->SetLinearDamping(0.0);
                rods.back()->SetAngularDamping(0.0);
                scene.Hinge(last, rods.back(), end, {0, 1, 0});
                last = rods.back();
                end = end + way;
                scale += masses[i] * 9.81 * lengths[i];
            }
            const auto measureEnergy = [&] { return scene.Energy(rods[0]) + scene.Energy(rods[1]); };
            const double before = measureEnergy();
            double error = 0.0;  // on average, as speeds and places do not belong to the same moment
            scene.Run(50.0);
            const int nbSteps = 500;
            for (int i = 0; i < nbSteps; ++i) {
                scene.Run(step);
                error += (measureEnergy() - before) / nbSteps;
            }
            // The bound grows with the step as the error of a first-order method does: 7.5 % of
            // the scale at 0.005 s and 30 % at 0.02 s. The scale is the sum of m · g · l, since
            // the energy itself may be close to zero.
            EXPECT_NEAR(error, 0.0, 15.0 * step * scale);
        }
    }
}

/// The cross between two hinges weighs next to nothing.
TEST(Hinge, ElasticStopsThrowBackAHeavyArmOnALightLink) {
    for (const bool inJointCoordinates : {false, true}) {
        constexpr double speed = 2.0;
        Scene scene({.gravity = {}});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *cross = scene.Body(nullptr, 0.01, {1e-6, 1e-6, 1e-6}, {}),
                        *arm = scene.Rod(10.0, {0.5, 0, 0});
        post->SetFixed(true);
        // The stop acts on the cross, which has almost no inertia, while the momentum to be turned
        // back sits in the arm of 10 kg behind the second hinge. A stop that reckoned with the
        // cross alone would hardly slow the arm.
        scene.Hinge(post, cross, {}, {0, 1, 0})->SetUpperLimit(0.1, 1.0);
        scene.Hinge(cross, arm, {}, {0, 0, 1});
        arm->SetLinearDamping(0.0);
        scene.SetVelocity(cross, {}, {0, speed, 0});
        scene.SetVelocity(arm, {0, 0, -0.5 * speed}, {0, speed, 0});
        scene.Run(0.2);
        // The stop at 0.1 rad is met after 0.05 s, and the remaining 0.15 s lead back to -0.2 rad.
        // The arm then rises at about cos(0.2) ≈ 0.98 m/s, close enough to the 1 m/s of a full
        // return.
        EXPECT_NEAR(scene.Velocity(arm).z, 0.5 * speed, 0.05 * speed) << "in joint coordinates: " << inJointCoordinates;
    }
}

/// A step has more parts where it swings fast than where it turns back.
TEST(Hinge, APendulumBetweenElasticStopsOutOfItsReachSwingsForEver) {
    Scene scene({.step = 0.02});
    TYVDynRigidBody *post = scene.Rod(1.0, {}), *bob = scene.Rod(1.0, {0.5, 0, 0});
    post->SetFixed(true);
    bob->SetLinearDamping(0.0);
    TYVDynHingeJoint* hinge = scene.Hinge(post, bob, {}, {0, 1, 0});
    // From level on one side to level on the other is π ≈ 3.14 rad, so stops at 4 rad are never
    // touched. They should have no effect on the swing merely by being there.
    hinge->SetLowerLimit(-4.0, 1.0);
    hinge->SetUpperLimit(4.0, 1.0);
    hinge->SetReactionForceComputed(true);
    scene.Run(40.0);
    double highest = -1.0, most = 0.0;
    // The 200 steps last 4 s, about two full swings, so the sample holds both the highest place
    // and the lowest, where the pull is greatest. The starting value of -1 lies below the lowest
    // place, -0.5.
    for (int i = 0; i < 200; ++i) {
        scene.Run(0.02);
        double onA[6], onB[6];
        hinge->GetReactionForces(onA, onB);
        highest = std::max(highest, scene.Position(bob).z);
        most = std::max(most, std::hypot(onB[0], onB[2]));
    }
    EXPECT_NEAR(highest, 0.0, 0.01);
    // Falling from level, a rod of 1 kg and a moment of about 1/3 kg m² about its end reaches ω² =
    // 3 · 9.81 at the bottom. With its centre at 0.5 m that asks for 1.5 times its weight, and
    // carrying it adds one more: 2.5 in all.
    EXPECT_NEAR(most, 2.5 * 9.81, 0.05 * 9.81);
}

/// Its steps have fewer parts again once it has passed the lowest place, and each change could cost it a little.
TEST(Hinge, APendulumKeepsItsHeightHoweverOftenItsStepsChange) {
    Scene scene({.step = 0.02});
    TYVDynRigidBody *post = scene.Rod(1.0, {}), *bob = scene.Rod(1.0, {0.5, 0, 0});
    post->SetFixed(true);
    bob->SetLinearDamping(0.0);
    scene.Hinge(post, bob, {}, {0, 1, 0});
    scene.Run(300.0);
    double highest = -1.0;
    for (int i = 0; i < 200; ++i) {
        scene.Run(0.02);
        highest = std::max(highest, scene.Position(bob).z);
    }
    // The bob has to come back to the height from which it was let go, within 5 mm after 300 s. A
    // tiny loss per change of the steps would add up over the hundreds of swings in between.
    EXPECT_NEAR(highest, 0.0, 0.005);
}

/// Chains of links as long and as heavy as may be, in free fall between fully elastic stops, which often strike two
/// joints at once.
TEST(Hinge, ElasticStopsGiveBackToAChainWhatTheyHaveTaken) {
    // Hides the Case of the rows above within this test. The allowed share holds for a gain as
    // well as for a loss, since the mean is compared with 1 from both sides.
    struct Case {
        bool inJointCoordinates;
        double step, mostLost;      // share of the energy, as a mean of all chains
        bool hangsOnDrive = false;  // the first link turns on a body that carries a driven wheel and a spring as well
    };
    for (const auto& [inJointCoordinates, step, mostLost, hangsOnDrive] : {Case{false, 0.001, 0.05},
                                                                           {false, 0.005, 0.04},
                                                                           {false, 0.02, 0.05},
                                                                           {false, 0.02, 0.02, true},
                                                                           {true, 0.005, 0.005},
                                                                           {true, 0.02, 0.02}}) {
        SCOPED_TRACE(testing::Message() << "step " << step << ", in joint coordinates: " << inJointCoordinates
                                        << ", on a drive: " << hangsOnDrive);
        double kept = 0.0, past = 0.0;
        constexpr unsigned nbChains = 30;
        for (unsigned seed = 0; seed < nbChains; ++seed) {
            std::mt19937 random(seed);
            const auto draw = [&](double from, double to) {
                return std::uniform_real_distribution<double>(from, to)(random);
            };
            Scene scene({.gravity = {}, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            std::vector<TYVDynRigidBody*> links = {scene.Rod(1.0, {-0.5, 0, 0})};
            if (hangsOnDrive) {
                TYVDynRigidBody *post = scene.Rod(1.0, {-0.5, 0, 0}), *wheel = scene.Rod(1.0, {-0.5, 1, 0});
                // Here the first link is not fixed itself but held by a rigid joint to a fixed
                // post, so the solver has to treat it as a moving body that also carries the wheel
                // and the bushing.
                scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(post, links[0])));
                scene.Hinge(links[0], wheel, {-0.5, 1, 0}, {0, 1, 0})->SetMotor(30.0, 3.0);
                TYVDynBushing* bushing =
                    scene.Keep(scene.Factory()->CreateBushing(links[0], scene.Rod(1.0, {-0.5, 2, 0})));
                const double stiffness[] = {1e5, 1e5, 1e5, 1e3, 1e3, 1e3};
                bushing->SetFramesPosition(-0.5, 2, 0);
                bushing->SetStiffnessValues(stiffness);
                scene.solver->AddSpring(bushing);
                post->SetFixed(true);
            } else {
                links[0]->SetFixed(true);
            }
            struct Range {
                TYVDynHingeJoint* hinge;
                double lower, upper;
            };
            std::vector<Range> ranges;
            const double speed = draw(2, 5);
            for (int i = 0; i < 3; ++i) {
                links.push_back(scene.Rod(std::pow(10.0, draw(-0.5, 0.5)), {0.5 + i, 0, 0}));
                links.back()->SetLinearDamping(0.0);
                // The whole chain starts as one straight arm with a common spin, so each centre
                // moves at the spin times its distance from the origin and no hinge has a relative
                // speed except the first.
                scene.SetVelocity(links.back(), {0, 0, -speed * (0.5 + i)}, {0, speed, 0});
                TYVDynHingeJoint* hinge =
                    scene.Hinge(links[links.size() - 2], links.back(), {1.0 * i, 0, 0}, {0, 1, 0});
                const double lower = -draw(0.1, 1), upper = draw(0.1, 1);
                hinge->SetLowerLimit(lower, 1.0);
                hinge->SetUpperLimit(upper, 1.0);
                ranges.push_back({hinge, lower, upper});
            }
            const auto measure = [&] {
                double energy = 0.0;
                // Counting starts at 1 to leave out the body on which the chain hangs. The wheel
                // is not in the list either, as its motor would otherwise seem to add energy to
                // the chain.
                for (std::size_t k = 1; k < links.size(); ++k)
                    energy += scene.Energy(links[k]);
                return energy;
            };
            const double start = measure();
            for (double time = 0.0; time < 2.0; time += step) {
                scene.Run(step);
                for (const auto& [hinge, lower, upper] : ranges) {
                    double angle = 0.0;
                    hinge->ComputeAngle(angle);
                    // How far any hinge has been beyond a stop, over all chains and steps of the
                    // row. Starting from zero, it stays there as long as the angles lie within
                    // their limits.
                    past = std::max({past, lower - angle, angle - upper});
                }
            }
            kept += measure() / start / nbChains;
        }
        EXPECT_NEAR(kept, 1.0, mostLost);
        EXPECT_LT(past, 0.01);
    }
}

/// The host pushes a door along its way: once, so that it gets to its elastic stop in the same step, or on and on.
TEST(Hinge, AKickComesBackFromAnElasticStopAndAPushRestsThere) {
    // The moment about the hinge: (1 + 0.01) / 12 for a bar of 1 m by 0.1 m about its centre, plus
    // 0.5² for the distance of that centre from the hinge.
    constexpr double restitution = 0.6, spin = 1.5, bySpin = 4.0, inertia = (1.0 + 0.01) / 12.0 + 0.25;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.02}) {
            SCOPED_TRACE(testing::Message() << step << ", in joint coordinates: " << inJointCoordinates);
            Scene scene({.gravity = {}, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {-0.5, 0, 0}), *door = scene.Rod(1.0, {0.5, 0, 0});
            post->SetFixed(true);
            // The stop lies at 0.4 of the way that the door would cover in one step after the
            // kick. It is therefore reached within the first step, and only by the spin that
            // includes the kick.
            scene.Hinge(post, door, {0, 0, 0}, {0, 0, 1})->SetUpperLimit(0.4 * step * (spin + bySpin), restitution);
            scene.SetVelocity(door, {0, 0.5 * spin, 0}, {0, 0, spin});
            const auto push = [&](double change) {
                // The impulse acts at the centre of the door, at right angles to the line from the
                // hinge. Its lever arm and the length of the cross product are both 0.5 m, which
                // gives a factor of 0.25 that the 4 cancels, so the spin changes by exactly the
                // given amount.
                const Vector p = scene.Position(door), impulse = 4.0 * inertia * change * Cross({0, 0, 1}, p);
                const double point[] = {p.x, p.y, p.z}, values[] = {impulse.x, impulse.y, impulse.z};
                scene.solver->AddForceAtPoint(door, point, values, true);
            };
            push(bySpin);
            scene.Run(2.0 * step);
            double w[3];
            door->GetAngularVelocity(w[0], w[1], w[2]);
            EXPECT_NEAR(w[2], -restitution * (spin + bySpin), 1e-3);
            // Pushing by 10 · step in each step amounts to 10 rad/s² for either step length. The
            // door leaves the stop at 3.3 rad/s and is back after 0.66 s; with each bounce 0.6
            // times as long as the last, all of them take about 1.65 s, so it rests well before 3
            // s.
            while (scene.solver->GetTime() < 3.0) {
                push(10.0 * step);
                scene.Run(step);
            }
            EXPECT_LT(scene.Velocity(door).Norm(), 1e-6);
        }
    }
}

TEST(Hinge, ShowsTheWeightThatItCarriesAndBreaksUnderMore) {
    for (const Case& c : cases) {
        Fixture f(c);
        TYVDynHingeJoint* hinge = f.scene.Join(f.Create(&TYVDynFactory::CreateHingeJoint), {0, 0, 0}, {0, 0, 1});
        hinge->SetReactionForceComputed(true);
        f.scene.Run(0.2);
        double onA[6], onB[6];
        hinge->GetReactionForces(onA, onB);
        // Each side reports its own forces, so the order of the bodies decides which array belongs
        // to the moving one. Elements 0 to 2 are the force and 3 to 5 the torque.
        const double* onBody = c.groundFirst ? onB : onA;
        EXPECT_NEAR(onBody[2] / f.ToHostForce(1), 2 * 9.81, 1e-6);
        // The weight of 19.62 N acts 0.5 m out along x and turns the body by +9.81 N m about y.
        // The hinge at the origin has to answer with the opposite torque.
        EXPECT_NEAR(onBody[4] / f.ToHostTorque(1), -9.81, 1e-6);  // half a metre away
        // The limit is 0.1 N above the load and the hinge must hold, then 0.1 N below it and the
        // hinge must break. The torque limit of -1 has to count as none, as 9.81 N m act on the
        // hinge while it is expected to hold.
        hinge->SetBreakingForceAndTorque(f.ToHostForce(2 * 9.81 + 0.1), -1.0);
        f.scene.Run(0.1);
        EXPECT_FALSE(hinge->IsBroken());
        hinge->SetBreakingForceAndTorque(f.ToHostForce(2 * 9.81 - 0.1), -1.0);
        f.scene.Run(0.2);
        EXPECT_TRUE(hinge->IsBroken());
        EXPECT_FALSE(hinge->IsInSolver());
        // A free fall of 0.2 s gives -1.96 m/s. Being faster than 1 m/s shows that the hinge let
        // go in the first half of the run and carries nothing any more.
        EXPECT_LT(f.scene.Velocity(f.body).z, -1.0);
    }
}

TEST(Cylindrical, TurnsAndSlidesWithOneMotorEach) {
    for (const Case& c : cases) {
        Fixture f(c);
        TYVDynCylindricalJoint* joint =
            f.scene.Join(f.Create(&TYVDynFactory::CreateCylindricalJoint), {0.5, 0, 0}, {1, 0, 0});
        // Both motors are strong enough to reach their speeds within the first steps: 100 N bring
        // 2 kg to 0.4 m/s in 0.008 s. What the run checks is that each one drives its own motion
        // and that the guide carries the weight.
        joint->SetTranslationMotor(f.AsSeenFromA(0.4) * c.metre, f.ToHostForce(100));
        joint->SetRotationMotor(f.AsSeenFromA(-3.0), f.ToHostTorque(100));
        f.scene.Run(0.5);
        EXPECT_NEAR(f.Speed(), 0.4, 1e-9);
        EXPECT_NEAR(f.Spin(), -3.0, 1e-9);
        EXPECT_NEAR(f.scene.Velocity(f.body).z, 0.0, 1e-9);
        double value, rate, acceleration;
        // Number 1 is the slide and 0 the turn. The slide is counted from where the joint was
        // made, hence the 0.5 m taken off the position of the body.
        joint->GetDofValues(1, value, rate, acceleration);
        EXPECT_NEAR(f.AsSeenFromA(rate) / c.metre, 0.4, 1e-9);
        EXPECT_NEAR(f.AsSeenFromA(value) / c.metre, f.scene.Position(f.body).x - 0.5, 1e-9);
    }
}

/// Between fully elastic stops, on a spring that a step can hardly follow.
TEST(Cylindrical, ElasticStopsLeaveWhatSwingsOnAStiffSpringItsEnergy) {
    // A bead of 1 kg on 500 N/m swings at 22.4 rad/s, so a period of 0.28 s has just 14 steps.
    // Left alone it would move 3 / 22.4 ≈ 0.134 m to either side.
    constexpr double step = 0.02, stiffness = 500.0, distance = 0.5;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double room : {0.05, 0.07, 0.1}) {
            Scene scene({.gravity = {}, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {}), *bead = scene.Rod(1.0, {distance, 0, 0});
            post->SetFixed(true);
            bead->SetLinearDamping(0.0);
            TYVDynCylindricalJoint* guide =
                scene.Join(scene.Factory()->CreateCylindricalJoint(post, bead), {distance, 0, 0}, {1, 0, 0});
            guide->SetLowerLimit(-room, 1.0);
            // The stops lie unevenly, so that the bead does not meet them in a regular beat. With
            // a room of 0.1 the upper one at 0.15 m is beyond its reach and only the lower one
            // strikes.
            guide->SetUpperLimit(1.5 * room, 1.0);
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, bead));
            spring->SetPointB(distance, 0, 0);
            spring->SetRestLength(distance);
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            scene.SetVelocity(bead, {3, 0, 0});
            const double start = scene.Energy(bead);
            double sum = 0.0;
            constexpr int nbSteps = 500;
            scene.Run(5.0);
            for (int i = 0; i < nbSteps; ++i) {
                scene.Run(step);
                const double stretch = scene.Position(bead).x - distance;
                sum += scene.Energy(bead) + 0.5 * stiffness * stretch * stretch;
            }
            // The energy of a single step wavers at this coarse step, so the mean over 500 steps
            // is taken. At the start the spring is at its rest length, and the 4.5 J of motion are
            // the whole energy.
            EXPECT_NEAR(sum / nbSteps / start, 1.0, 0.2)
                << "room " << room << ", in joint coordinates: " << inJointCoordinates;
        }
    }
}

/// One step leads the body farther than from stop to stop.
TEST(Cylindrical, StaysBetweenCloseStops) {
    for (const double restitution : {0.0, 1.0}) {
        Fixture f({.step = 0.02}, {});
        TYVDynCylindricalJoint* joint =
            f.scene.Join(f.Create(&TYVDynFactory::CreateCylindricalJoint), {0, 0, 0}, {1, 0, 0});
        joint->SetLowerLimit(-0.02, restitution);
        joint->SetUpperLimit(0.02, restitution);
        joint->SetLowerRotationLimit(-0.02, restitution);
        joint->SetUpperRotationLimit(0.02, restitution);
        // In a step of 0.02 s the body would slide 0.06 m and turn 0.1 rad, while the stops leave
        // 0.04 of each. It would pass both stops in one step if the solver looked only at where
        // the step begins.
        f.scene.SetVelocity(f.body, {3, 0, 0}, {5, 0, 0});
        for (int i = 0; i < 10; ++i) {
            f.scene.Run(0.02);
            joint->UpdateDofValues();
            for (const int dof : {0, 1}) {
                double value = 0.0, rate, acceleration;
                joint->GetDofValues(dof, value, rate, acceleration);
                EXPECT_LE(std::abs(value), 0.02 + 1e-9) << "dof " << dof << ", restitution " << restitution;
            }
        }
    }
}

TEST(PointToPoint, SwingsAsAConicalPendulum) {
    // A point-like bob on a light rod of 1 m, 30° from the vertical, goes round with ω² = g / (l cos).
    const double angle = Degrees(30), rate = std::sqrt(9.81 / std::cos(angle));
    for (const Case& c : cases) {
        // A fifth of the step of the case, since the height has to stay within 2 mm over two full
        // turns at 3.37 rad/s, and an error of each step would add to the last.
        Scene scene({.step = c.step / 5.0, .metre = c.metre, .kilogram = c.kilogram, .scaleDistance = c.scaleDistance});
        TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 5});
        ground->SetFixed(true);
        TYVDynRigidBody* bob = scene.Ball(0.001, 1.0, {std::sin(angle), 0, -std::cos(angle)});
        bob->SetAngularDamping(0.0);
        bob->SetAutoSleep(false);
        TYVDynPointToPointJoint* joint = c.groundFirst ? scene.Factory()->CreatePointToPointJoint(ground, bob)
                                                       : scene.Factory()->CreatePointToPointJoint(bob, ground);
        scene.Keep(joint)->SetAnchorPoint(0, 0, 0);
        scene.solver->AddJoint(joint);
        // The bob circles with a radius of sin 30° = 0.5 m and also spins at the same rate about
        // the vertical. The joint fixes a point of the bob 1 m away from its centre, so it must
        // turn with the imagined rod from the start.
        scene.SetVelocity(bob, {0, rate * std::sin(angle), 0}, {0, 0, rate});
        const double half = std::numbers::pi / rate;
        for (int turn = 1; turn < 5; ++turn) {
            scene.Run(half);
            // The height is compared after each half turn. A wrong rate or a drifting joint would
            // make the bob rise or sink instead of staying on its level circle.
            EXPECT_NEAR(scene.Position(bob).z, -std::cos(angle), 2e-3);
        }
    }
}

/// Friction of 1 N m holds a torque of 0.9 N m, whatever its direction, and none of 1.1 N m.
TEST(PointToPoint, RubsAlikeInAllDirections) {
    // Unit vectors along one axis, in a plane and along a diagonal. If each axis had its own limit
    // of 1 N m, the diagonal would hold up to √3 N m, and the load of 1.1 N m would not move the
    // body.
    for (const Vector& direction : {Vector{1, 0, 0}, Vector{0.6, 0, 0.8}, 1.0 / std::sqrt(3.0) * Vector{1, 1, -1}}) {
        for (const Case& c : cases) {
            for (const double load : {0.9, 1.1}) {
                Fixture f(c, {});
                TYVDynPointToPointJoint* ball = f.scene.Keep(f.Create(&TYVDynFactory::CreatePointToPointJoint));
                // The anchor is the centre of the body, so the torque turns it without moving it
                // and no force arises at the joint. Unlike the places given to Join, it is set on
                // the joint itself and has to be in host units.
                const Vector anchor = c.metre * Vector{0.5, 0, 0}, torque = f.ToHostTorque(load) * direction;
                ball->SetAnchorPoint(anchor.x, anchor.y, anchor.z);
                ball->SetFrictionParameters(1.0, 0.0, 1.0, 1e13);
                const double bearing[] = {c.metre, f.ToHostTorque(1.0)};
                ball->SetSpringParameters(bearing);
                f.scene.solver->AddJoint(ball);
                TYVDynForce* twist = f.scene.Keep(f.scene.Factory()->CreateForce(f.body));
                twist->SetTorque(torque.x, torque.y, torque.z);
                f.scene.solver->AddForce(twist);
                f.scene.Run(0.2);
                Vector spin;
                f.body->GetAngularVelocity(spin.x, spin.y, spin.z);
                // Both sides are truth values: the body has to rest under the smaller load and has
                // to turn under the larger one.
                EXPECT_EQ(spin.Norm() < 1e-6, load < 1.0) << direction.x << ' ' << load << ' ' << spin.Norm();
            }
        }
    }
}

TEST(Planar, MovesInItsPlaneAlone) {
    for (const Case& c : cases) {
        // Gravity has a part of 1 m/s² in the plane and its weight along the normal. The first
        // must show up as a speed of 1 m/s after a second, while the joint has to carry the
        // second.
        Fixture f(c, {1.0, -9.81, 0});
        TYVDynPlanarJoint* joint = f.Create(&TYVDynFactory::CreatePlanarJoint);
        f.scene.Keep(joint)->SetAnchorPoint(0.5 * c.metre, 0, 0);
        EXPECT_EQ(joint->SetNormal(0, 1, 0), 0);
        f.scene.solver->AddJoint(joint);
        // A slide along z and a spin about the normal are both free, so the body must get 1 m
        // along z undisturbed by the joint.
        f.scene.SetVelocity(f.body, {0, 0, 1}, {0, 2, 0});
        f.scene.Run(1.0);
        const Vector p = f.scene.Position(f.body), v = f.scene.Velocity(f.body);
        EXPECT_NEAR(p.y, 0.0, 1e-6);
        EXPECT_NEAR(v.x, 1.0, 1e-6);
        EXPECT_NEAR(p.z, 1.0, 1e-6);
    }
}

TEST(SixDof, HoldsWhatIsConstrained) {
    // All but the slide along x, then all but the turn about it, then none.
    struct Row {
        // The number of the one free motion: 0 to 2 are the slides and 3 to 5 the turns. With -1
        // the loop below constrains nothing, as its condition fails at once, and the body falls
        // freely.
        int free;
        Vector velocity, spin;
    };
    for (const auto& [free, velocity, spin] :
         {Row{0, {1, 0, 0}, {}}, Row{3, {}, {2, 0, 0}}, Row{-1, {1, 1, -9.81}, {2, 2, 2}}}) {
        for (const Case& c : cases) {
            Fixture f(c);
            TYVDyn6DoFJoint* joint = f.Create(&TYVDynFactory::Create6DoFJoint);
            f.scene.Keep(joint)->SetAnchorPoint(0.5 * c.metre, 0, 0);
            EXPECT_EQ(joint->SetOrientation(1, 0, 0, 0, 1, 0), 0);
            for (int i = 0; i < 6 && free >= 0; ++i) {
                if (i != free) joint->ConstrainDof(i);
            }
            f.scene.solver->AddJoint(joint);
            // The start has speed in free and held directions alike. What the joint holds must be
            // gone after the run, and what it leaves free must be unchanged.
            f.scene.SetVelocity(f.body, {1, 1, 0}, {2, 0, 0});
            f.scene.Run(1.0);
            const Vector v = f.scene.Velocity(f.body);
            EXPECT_NEAR(v.x, velocity.x, 1e-6);
            EXPECT_NEAR(v.z, velocity.z, 1e-6);
            EXPECT_NEAR(f.Spin(), spin.x, 1e-6);
        }
    }
}

/// However its frames are turned, and it has no degree of freedom to tell of.
TEST(Rigid, HoldsItsBodiesAsTheyStoodWhenItWasMade) {
    for (const bool ofA : {false, true}) {
        Fixture f({}, {});
        TYVDynRigidJoint* joint = f.scene.Keep(f.Create(&TYVDynFactory::CreateRigidJoint));
        const TYVDynPositionableNode* former = ofA ? joint->GetFrameA() : joint->GetFrameB();
        TYVDynPositionableNode* turned = f.scene.Keep(f.scene.Factory()->CreatePositionableNode());
        double x, y, z, orientation[4], before[4];
        former->GetPosition(x, y, z);
        // The new frame keeps the place of the former one and differs only in its direction. A
        // rigid joint that pulled its two frames into line would turn the body by 90°, which the
        // comparison of the orientations would show.
        turned->SetPosition(x, y, z);
        const double quarterTurn[] = {std::sqrt(0.5), 0, 0, std::sqrt(0.5)};
        turned->SetOrientation(quarterTurn);
        ofA ? joint->SetFrameA(turned) : joint->SetFrameB(turned);
        f.scene.solver->AddJoint(joint);
        f.body->GetOrientation(before);
        f.scene.Run(0.1);
        f.body->GetOrientation(orientation);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(orientation[i], before[i], 1e-9) << "frame of A: " << ofA;

        // The host is told what it has set, and that nothing has gone astray.
        double place[3], frameA[4], frameB[4], errors[6];
        joint->GetFrameWorldPlacement(1, place, frameA);
        joint->GetFrameWorldPlacement(2, place, frameB);
        // The product of two unit quaternions is the cosine of half the angle between them, so a
        // quarter turn gives cos 45° ≈ 0.707. The absolute value is needed because a quaternion
        // and its negative stand for the same orientation.
        EXPECT_NEAR(std::abs(std::inner_product(frameA, frameA + 4, frameB, 0.0)), std::cos(Degrees(45)), 1e-9);
        joint->GetRelativePosition(errors);
        for (const double error : errors)
            EXPECT_NEAR(error, 0.0, 1e-9);

        // The ones would show a value that was left untouched. The log is emptied first, so that
        // the single message counted below comes from this call.
        double value = 1, rate = 1, acceleration = 1;
        f.scene.messages.entries.clear();
        joint->GetDofValues(0, value, rate, acceleration);
        EXPECT_EQ(value, 0.0);
        ASSERT_EQ(f.scene.messages.entries.size(), 1u);
        EXPECT_EQ(f.scene.messages.entries[0].id, TYVDynMessageID_DEV_CALL_DEFAULT_METHOD);
    }
}

/// However far the free turns go, the held ones have no error, and nobody complains of an open joint.
TEST(SixDof, TellsErrorsOfHeldTurnsAlone) {
    // A mask with one bit for each turn. For held = 5, binary 101, the turns 3 and 5 are held and
    // 4 is free; 0 leaves a ball joint and 7 holds everything.
    for (int held = 0; held < 8; ++held) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynSolverConfig* configuration = scene.solver->GetConfiguration();
        configuration->SetDAEOptionFlag(true);
        configuration->SetAngularTolerance(1e-6);
        // Three different moments make a free body tumble, so its turns mix and become large. The
        // slides are held in all rounds, as the first half of the condition below covers them.
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *body = scene.Body(nullptr, 1.0, {1, 2, 3}, {});
        ground->SetFixed(true);
        scene.SetVelocity(body, {}, {1, 2, 1.5});
        TYVDyn6DoFJoint* joint = scene.Keep(scene.Factory()->Create6DoFJoint(ground, body));
        for (int i = 0; i < 6; ++i) {
            if (i < 3 || (held >> (i - 3) & 1) != 0) joint->ConstrainDof(i);
        }
        scene.solver->AddJoint(joint);
        for (int i = 0; i < 30; ++i) {
            scene.Run(0.1);
            double errors[6];
            joint->GetRelativePosition(errors);
            for (const double error : errors)
                EXPECT_NEAR(error, 0.0, 1e-6) << "held " << held;
        }
        // Small errors alone do not suffice: the solver must not have reported a broken joint
        // after any of the runs either.
        for (const MessageLog::Entry& message : scene.messages.entries)
            EXPECT_NE(message.id, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN) << message.text;
    }
}

/// The host may ask for an angle after many turns, whatever the kind of the joint, and however often it goes round in a
/// step. In joint coordinates one of them leads the body, and the others close loops.
TEST(LowerPairs, CountTheirTurns) {
    for (const bool isInJointCoordinates : {false, true}) {
        // The slow pair gives 20 rad, a little over three turns. The fast one gives 400 rad, and
        // with a step of 0.02 s the body turns by 20 rad in each, so comparing its orientation
        // before and after a step cannot tell how many turns it made.
        for (const auto& [speed, time] : {std::pair(5.0, 4.0), std::pair(1000.0, 0.4)}) {
            for (const Case& c : cases) {
                Fixture f(c, {});
                if (isInJointCoordinates) f.scene.solver->EnableRRMode();
                f.scene.SetVelocity(f.body, {}, {speed, 0, 0});
                // The joints share one axis and one pair of bodies and must agree on the angle,
                // but each kind numbers its turn differently: 0 for hinge and cylinder, 2 for the
                // plane, 3 for the general joint.
                std::vector<std::pair<TYVDynJoint*, int>> joints;  // with the number of the turn
                // The general joint is given no constraint and merely measures, while the others
                // leave the turn about x free. It is added to the solver before them, an order
                // that can matter in joint coordinates.
                TYVDyn6DoFJoint* general = f.scene.Keep(f.Create(&TYVDynFactory::Create6DoFJoint));
                general->SetAnchorPoint(0, 0, 0);
                f.scene.solver->AddJoint(general);
                joints.emplace_back(f.scene.Join(f.Create(&TYVDynFactory::CreateHingeJoint), {}, {1, 0, 0}), 0);
                joints.emplace_back(f.scene.Join(f.Create(&TYVDynFactory::CreateCylindricalJoint), {}, {1, 0, 0}), 0);
                TYVDynPlanarJoint* plane = f.scene.Keep(f.Create(&TYVDynFactory::CreatePlanarJoint));
                plane->SetAnchorPoint(0, 0, 0);
                plane->SetNormal(1, 0, 0);
                f.scene.solver->AddJoint(plane);
                joints.emplace_back(plane, 2);
                joints.emplace_back(general, 3);
                f.scene.Run(time);
                for (const auto& [joint, dof] : joints) {
                    double angle, rate, acceleration;
                    joint->UpdateDofValues();
                    joint->GetDofValues(dof, angle, rate, acceleration);
                    // The expected value is the whole way, speed times time, and not the angle
                    // within one turn. It takes the sign of B relative to A, so it is negative
                    // where the body comes first.
                    EXPECT_NEAR(angle, f.AsSeenFromA(speed * time), 1e-3) << "kind " << joint->GetJointType();
                }
            }
        }
    }
}

}  // namespace
