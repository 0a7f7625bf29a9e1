/*
 * Compares jointed mechanisms, run in the solver's RR mode, with results that can be worked out by
 * hand or with quantities that must be conserved. The tests build a Scene, run it for a given
 * time, and read back positions, joint values or energies. Several repeat the same mechanism with
 * the two bodies of a joint swapped, since the sign of the joint's values depends on which body is
 * A and which is B. Others vary the step or the integrator, so that an error that hides in short
 * steps shows up.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/Host/Scene.h"

namespace {

/// Rods that start level and are hinged to each other about y, each hinge in one of its two orders.
struct DoublePendulum : Scene {
    // Both orders describe the same mechanism, because only A and B of each hinge change places
    // while anchors and axes stay. The energy and the gap must therefore meet the same limits
    // either way.
    explicit DoublePendulum(const Setup& setup, bool outwards = true) : Scene(setup) {
        TYVDynRigidBody* ground = Rod(1.0, {-0.5, 0, 0});
        ground->SetFixed(true);
        upper = Rod(1.0, {0.5, 0, 0});
        lower = Rod(1.0, {1.5, 0, 0});
        hinges[0] = outwards ? Hinge(ground, upper, {0, 0, 0}, {0, 1, 0}) : Hinge(upper, ground, {0, 0, 0}, {0, 1, 0});
        hinges[1] = outwards ? Hinge(upper, lower, {1, 0, 0}, {0, 1, 0}) : Hinge(lower, upper, {1, 0, 0}, {0, 1, 0});
        solver->EnableRRMode();
    }
    double MeasureEnergy() const { return Energy(upper) + Energy(lower); }
    double MeasureGap() const {
        double largest = 0.0;
        for (const TYVDynHingeJoint* hinge : hinges) {
            double relative[6];
            hinge->GetRelativePosition(relative);
            // The first three values are the offset between the two sides of the hinge, which
            // should be zero. The remaining three are left out, as a hinge is free to turn.
            largest = std::max(largest, std::hypot(relative[0], relative[1], relative[2]));
        }
        // The solver measures in its own unit of length, so dividing by its metre makes limits
        // independent of the setup.
        return largest / GetMetre();
    }

    TYVDynRigidBody *upper, *lower;
    TYVDynHingeJoint* hinges[2];
};

TEST(JointCoordinates, ADoublePendulumKeepsItsEnergyAndItsJoints) {
    for (const bool outwards : {true, false}) {
        DoublePendulum pendulum({.step = 1e-3}, outwards);
        pendulum.solver->SetIntegratorType(TYVDyn_RK4);
        const double start = pendulum.MeasureEnergy();
        for (int second = 0; second < 10; ++second) {
            pendulum.Run(1.0);
            EXPECT_NEAR(pendulum.MeasureEnergy(), start, 1e-6);
            // This leaves room for rounding on lengths of about 1 m, but not for a gap that grows
            // over ten seconds.
            EXPECT_LT(pendulum.MeasureGap(), 1e-12);
        }
    }
}

/// A body without inertia that nothing hangs on.
TEST(JointCoordinates, SaysWhatCannotBeSolved) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 0}), *rod = scene.Rod(1.0, {1, 0, 0}),
                    *light = scene.Body(nullptr, 0.0, {0, 0, 0}, {2, 0, 0});
    ground->SetFixed(true);
    light->SetUniqueStringId("tip");
    scene.Hinge(ground, rod, {0.5, 0, 0}, {0, 1, 0});
    scene.Hinge(rod, light, {1.5, 0, 0}, {0, 1, 0});
    scene.Run(0.1);
    // An assertion rather than an expectation, because the lines below index the first two
    // entries. The count also shows that the messages are not repeated over the run.
    ASSERT_EQ(scene.messages.entries.size(), 2u);
    EXPECT_EQ(scene.messages.entries[0].id, TYVDynMessageID_BAD_INPUT_INERTIA);
    EXPECT_EQ(scene.messages.entries[0].text, "Inertia null or less than 0 (tip)");
    EXPECT_EQ(scene.messages.entries[1].text, "Invalid inertia, solve is not safe (tip)");
    // The others move as if it were not there.
    Scene alone;
    // The same two rods without the light tip. It has neither mass nor inertia, so leaving it out
    // must not change the fall of the rod.
    alone.solver->EnableRRMode();
    TYVDynRigidBody *same = alone.Rod(1.0, {0, 0, 0}), *sameRod = alone.Rod(1.0, {1, 0, 0});
    same->SetFixed(true);
    alone.Hinge(same, sameRod, {0.5, 0, 0}, {0, 1, 0});
    alone.Run(0.1);
    EXPECT_LT((scene.Position(rod) - alone.Position(sameRod)).Norm(), 1e-6);
}

TEST(JointCoordinates, ARodFallsFromLevelAsOnPaper) {
    for (const bool outwards : {true, false}) {
        Scene scene({.step = 1e-6});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}),
                        *rod = scene.Body(nullptr, 1.0, {1e-6, 1.0 / 12.0, 1.0 / 12.0}, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(outwards ? ground : rod, outwards ? rod : ground, {0, 0, 0}, {0, 1, 0});
        // Exactly one step, so short that the rod is still level and the value for the level rod
        // applies.
        scene.Run(1e-6);
        double angle, rate, acceleration;
        hinge->GetDofValues(0, angle, rate, acceleration);
        // A turn from x towards -z is positive about +y, so the fall counts as positive while the
        // rod is B. With the rod as A the same fall reads negative.
        EXPECT_NEAR(acceleration, (outwards ? 1.0 : -1.0) * 1.5 * 9.81, 1e-6);
        EXPECT_NEAR(rate, 1e-6 * acceleration, 1e-12);
    }
}

/// A torque of 2 N m about the axis of a hinge, on a rod of 1/12 kg m², however the hinge was made.
TEST(JointCoordinates, AForceAlongAJointPushesBForward) {
    for (const bool outwards : {true, false}) {
        Scene scene({.gravity = {0, 0, 0}, .step = 1e-2});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 1}),
                        *rod = scene.Body(nullptr, 1.0, {1.0, 1.0 / 12.0, 1.0}, {0, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(outwards ? ground : rod, outwards ? rod : ground, {0, 0, 0}, {0, 1, 0});
        // The rod's centre lies on the axis and there is no gravity, so this torque alone turns
        // it: 2 / (1/12) = 24 rad/s², and after 0.5 s 12 rad/s. The sign is the same in both
        // orders, because the torque drives B against A and the values tell the motion of B
        // against A.
        hinge->SetDofActiveForce(0, 2.0);
        scene.Run(0.5);
        double angle, rate, acceleration;
        hinge->GetDofValues(0, angle, rate, acceleration);
        EXPECT_NEAR(acceleration, 24.0, 1e-9);
        EXPECT_NEAR(rate, 12.0, 1e-9);
        // Without the torque the rate has to stay at 12, which shows that the earlier force does
        // not linger.
        hinge->SetDofActiveForce(0, 0.0);
        scene.Run(0.5);
        hinge->GetDofValues(0, angle, rate, acceleration);
        EXPECT_NEAR(rate, 12.0, 1e-9);
    }
}

/// Also a hinge that closes a loop, and a ball joint.
TEST(JointCoordinates, EveryJointTellsItsMotionAfterAStep) {
    // Packs the value, rate and acceleration of one freedom into x, y and z, so that one norm
    // compares all three.
    const auto read = [](const TYVDynJoint& joint, int dof) {
        Vector v;
        joint.GetDofValues(dof, v.x, v.y, v.z);
        return v;
    };
    Scene scene({.step = 1e-3});
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 2}), *lower = scene.Rod(1.0, {0.5, 0, 0}),
                    *upright = scene.Rod(1.0, {1, 0, 0.5}), *upper = scene.Rod(1.0, {0.5, 0, 1});
    ground->SetFixed(true);
    upright->RotateAroundAxis(1, 0, 0.5, Degrees(90), 0, 1, 0);
    // The fourth hinge leads back to the ground and closes the loop.
    const TYVDynJoint* hinges[] = {
        scene.Hinge(ground, lower, {0, 0, 0}, {0, 1, 0}), scene.Hinge(lower, upright, {1, 0, 0}, {0, 1, 0}),
        scene.Hinge(upright, upper, {1, 0, 1}, {0, 1, 0}), scene.Hinge(upper, ground, {0, 0, 1}, {0, 1, 0})};
    scene.Run(0.3);
    const Vector first = read(*hinges[0], 0);
    // Guards the comparison below, which would also hold if nothing had moved.
    EXPECT_GT(first.Norm(), 1.0);
    // The upright keeps its direction while lower and upper turn by the same angle t. From A to B
    // the hinges therefore read t, -t, t and -t, so only hinge 2 shares the sign of the first.
    for (int i = 1; i < 4; ++i)  // a parallelogram
        EXPECT_LT((read(*hinges[i], 0) - (i == 2 ? 1.0 : -1.0) * first).Norm(), 0.02) << "hinge " << i;

    // 2 N m along the third axis of the frames, which points from A to B, on 1 kg m².
    for (const bool isReversed : {false, true}) {
        TYVDynRigidBody* top = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, isReversed ? 5.0 : -5.0});
        top->SetAngularDamping(0.0);
        TYVDynPointToPointJoint* ball =
            scene.Keep(scene.Factory()->CreatePointToPointJoint(isReversed ? top : ground, isReversed ? ground : top));
        // The anchor is the body's own centre, so its weight has no lever and only the torque
        // turns it.
        ball->SetAnchorPoint(0, 0, isReversed ? 5 : -5);
        const double torque[6] = {0, 0, 0, 0, 0, 2.0};
        ball->SetActiveForces(torque);
        scene.solver->AddJoint(ball);
        scene.Run(1.0);
        // From rest at 2 rad/s², one second gives an angle of 0.5 * 2 * 1² = 1, a rate of 2 and an
        // acceleration of 2. A and B change places in the second round, and the signs must not.
        EXPECT_LT((read(*ball, 2) - Vector{1, 2, 2}).Norm(), 1e-6) << isReversed;
    }
}

/// A carriage bounces on a light foot, on one rail or two. Steps in which that touches the floor are taken otherwise,
/// and those in which its wheel is thrown to and fro between stops go in parts.
TEST(JointCoordinates, WhatHasBouncedFallsAsWeightTells) {
    for (const int nbRails : {1, 2}) {
        Scene scene({.restitution = 0.5});
        scene.solver->EnableRRMode();
        scene.Floor();
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *carriage = scene.Rod(10.0, {0, 0, 0.5}),
                        *foot = scene.Ball(0.1, 0.05, {0, 0, 0.3});
        post->SetFixed(true);
        scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(carriage, foot)));
        TYVDynJoint* rail = nullptr;
        // The second rail forbids nothing that the first does not already forbid, so it adds a
        // loop of redundant constraints. The variable keeps the last rail made, which is the one
        // read below.
        for (int i = 0; i < nbRails; ++i)
            rail = scene.Join(scene.Factory()->CreateSliderJoint(post, carriage), {0.5 * i, 0, 0}, {0, 0, 1});
        TYVDynRigidBody* wheel = scene.Rod(5.0, {0, 0, 0.5});
        TYVDynHingeJoint* axle = scene.Hinge(carriage, wheel, {0, 0, 0.5}, {0, 1, 0});
        scene.SetVelocity(wheel, {}, {0, 20, 0});
        // Runs until the foot moves upwards, that is, until it has bounced. The bound on time ends
        // the loop if that does not happen.
        while (scene.Velocity(foot).z <= 0.0 && scene.solver->GetTime() < 1.0)
            scene.Run(0.01);
        for (int i = 0; i < 5; ++i) {
            double ofFoot[6], value, rate, alongRail;
            if (i == 1) {
                axle->GetDofValues(0, value, rate, alongRail);
                // The stops lie 0.1 rad apart, and at about 20 rad/s the wheel crosses that in 5
                // ms. So it strikes more than once within each run of 0.01 s.
                axle->SetLowerLimit(value - 0.05, 1.0);
                axle->SetUpperLimit(value + 0.05, 1.0);
            }
            scene.Run(0.01);
            foot->GetAcceleration(ofFoot);
            rail->GetDofValues(0, value, rate, alongRail);
            // The wheel's centre lies on its axle, so its blows against the stops turn the
            // carriage but do not lift it. In flight foot and rail must therefore both show plain
            // gravity.
            EXPECT_NEAR(ofFoot[2], -9.81, 1e-6) << nbRails << " rails, step " << i;
            EXPECT_NEAR(alongRail, -9.81, 1e-6) << nbRails << " rails, step " << i;
        }
    }
}

/// 10 N along an axis of a body of 1 kg that glides over a plane and turns at 5 rad/s.
TEST(JointCoordinates, AThrusterTurnsWithItsBodyWithinAStep) {
    for (const TYVDynIntegratorType method : {TYVDyn_Symplectic_Euler, TYVDyn_RK4}) {
        for (const double step : {0.02, 0.001}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", step " << step);
            Scene scene({.gravity = {0, 0, 0}, .step = step, .metre = 1000.0});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(method);
            TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, -1}),
                            *disc = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, 0});
            ground->SetFixed(true);
            disc->SetLinearDamping(0.0);
            disc->SetAngularDamping(0.0);
            TYVDynForce* thrust = scene.Keep(scene.Factory()->CreateForce(disc));
            thrust->SetBodyFixed(true);
            // The solver's unit of length is a millimetre here, so 10 N = 10 kg m/s² becomes 1e4.
            thrust->SetForce(1e4, 0.0, 0.0);
            scene.solver->AddForce(thrust);
            // Puts the disc into a joint without holding it back. The rod is free and adds 1 g at
            // the disc's centre, which changes the speed by about 0.1 percent, or 0.004 m/s, well
            // within the limit.
            scene.Hinge(scene.Rod(1e-3, {0, 0, 0}), disc, {0, 0, 0}, {0, 0, 1});
            scene.SetVelocity(disc, {0, 0, 0}, {0, 0, 5});
            scene.Run(2.0);
            // Integrating 10 (cos 5t, sin 5t) over 2 s gives 10 / 5 = 2 times (sin 10, 1 - cos
            // 10), about (-1.09, 3.68). With steps of 0.02 s the disc turns 0.1 rad per step, and
            // a thrust frozen at each step's start would lag by 0.05 rad on average, an error near
            // 0.19 m/s.
            const Vector expected = {2.0 * std::sin(10.0), 2.0 * (1.0 - std::cos(10.0)), 0.0};
            EXPECT_LT((scene.Velocity(disc) - expected).Norm(), 0.01);
        }
    }
}

/// The force of a spring follows the body within a step.
TEST(JointCoordinates, ABodyOnASpringSwingsAsOnPaper) {
    Scene scene({.gravity = {0, 0, 0}, .step = 1e-3});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_RK4);
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *body = scene.Rod(1.0, {1.5, 0, 0});
    post->SetFixed(true);
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, body));
    spring->SetStiffness(400.0);
    spring->SetRestLength(1.0);
    scene.solver->AddSpring(spring);
    scene.Run(1.0);
    // With 400 N/m on 1 kg the body swings at sqrt(400) = 20 rad/s. It starts at rest 0.5 m beyond
    // the rest length of 1 m, so after one second it is at 1 + 0.5 cos 20, about 1.204.
    EXPECT_NEAR(scene.Position(body).x, 1.0 + 0.5 * std::cos(20.0), 1e-7);
    spring->SetStiffness(0.0);
    const double speed = scene.Velocity(body).x;
    scene.Run(0.5);
    // With no stiffness and no gravity nothing acts on the body, so its speed must stay the same
    // to the last bit.
    EXPECT_EQ(scene.Velocity(body).x, speed);
}

/// Ten rods that whip about, with steps in which they turn far.
/// Its arm weighs nothing, and its end gives way to all sides.
TEST(JointCoordinates, AWeightOnALongArmSwingsOnTheSpringsOfItsJoint) {
    constexpr double stiffness = 1000.0;
    for (const double step : {0.005, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 1}),
                        *weight = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {2, 0, 0});
        ground->SetFixed(true);
        weight->SetAngularDamping(0.0);
        // A spin of 0.5 rad/s at 2 m matches 1 m/s, so the points of the body that lie on the z
        // axis start at rest.
        scene.SetVelocity(weight, {0, 1, 0}, {0, 0, 0.5});
        TYVDyn6DoFJoint* joint = scene.Keep(scene.Factory()->Create6DoFJoint(ground, weight));
        scene.solver->AddJoint(joint);
        for (const int slide : {0, 1, 2}) {
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, slide));
            // Sideways, 2 m from the centre, the body gives way like 1 / (1 + 2² / 0.01) = 1/401
            // kg. Against 1000 N/m that swings at about 633 rad/s, a period of 10 ms, which is
            // shorter than the longer of the two steps.
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
        }
        const auto measureEnergy = [&] {
            double energy = scene.Energy(weight);
            for (const int slide : {0, 1, 2}) {
                double value, rate, acceleration;
                joint->GetDofValues(slide, value, rate, acceleration);
                // The springs' share has to be counted: carrying 9.81 N alone stretches one by 9.8
                // mm and stores 0.048 J, far more than the 1e-3 allowed.
                energy += 0.5 * stiffness * value * value;
            }
            return energy;
        };
        const double start = measureEnergy();
        for (int i = 0; i < 5; ++i) {
            scene.Run(1.0);
            EXPECT_NEAR(measureEnergy(), start, 1e-3) << step;
        }
    }
}

/// The spring holds one turn of the joint; the others take the rod past places where that turn may be any, or nearly
/// into them.
TEST(JointCoordinates, ARodTumblesOnASpringAlongOneTurnOfItsJoint) {
    constexpr double stiffness = 10.0;
    for (const bool isBall : {true, false}) {
        for (const int turn : {0, 1, 2}) {
            // Declared before the scene and so destroyed after it, because the solver writes to a
            // variable made here.
            VEQKJFactory formulas;
            Scene scene({.gravity = {}, .step = 0.01});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *rod = scene.Rod(1.0, {});
            ground->SetFixed(true);
            scene.SetVelocity(rod, {}, {1, 2, 0.5});
            TYVDynJoint* joint = nullptr;
            if (isBall)
                joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, rod));
            else
                joint = scene.Keep(scene.Factory()->Create6DoFJoint(ground, rod));
            scene.solver->AddJoint(joint);
            // A ball joint numbers its turns 0 to 2. The six freedoms of the other joint begin
            // with three slides, so its turns are 3 to 5.
            const int dof = isBall ? turn : 3 + turn;
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, dof));
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            VEQKJVariable* stored = formulas.CreateVariable();
            scene.solver->MapOuputParamValue(O_EnergySpring, stored);
            // The spring is still relaxed at this point, so the rod's energy is the whole of it.
            const double start = scene.Energy(rod);
            for (int i = 0; i < 20; ++i) {
                scene.Run(0.1);
                // There is no gravity, so energy only passes between the rod and the spring, and
                // the sum may stray by 2 percent.
                EXPECT_NEAR(scene.Energy(rod) + stored->GetValue(), start, 0.02 * start)
                    << isBall << turn << " after " << scene.solver->GetTime();
            }
        }
    }
}

TEST(JointCoordinates, AWhippingChainGainsNoEnergyInLongSteps) {
    for (const auto integrator :
         {TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4, TYVDyn_Verlet, TYVDyn_Newmark, TYVDyn_BDF2Gear}) {
        for (const double step : {0.1, 0.02, 0.01}) {
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            std::vector<TYVDynRigidBody*> rods = {scene.Rod(1.0, {-0.5, 0, 0})};
            rods[0]->SetFixed(true);
            for (int i = 0; i < 10; ++i) {
                rods.push_back(scene.Rod(1.0, {i + 0.5, 0, 0}));
                // The new rod is already in the list, so the one before it is second from the end.
                // The factor 1.0 makes the coordinate a double, as braces do not accept an int
                // there.
                scene.Hinge(rods[rods.size() - 2], rods.back(), {1.0 * i, 0, 0}, {0, 1, 0});
            }
            for (int second = 0; second < 20; ++second) {
                scene.Run(1.0);
                double energy = 0.0;
                for (std::size_t i = 1; i < rods.size(); ++i)
                    energy += scene.Energy(rods[i]);
                // The chain starts level and at rest with energy 0. Hanging straight down, the ten
                // centres would lie 0.5 + 1.5 + ... + 9.5 = 50 m lower in sum, which at 1 kg each
                // is about 490 J. The limit of 10 J is some 2 percent of that and holds for losses
                // as well as gains.
                ASSERT_NEAR(energy, 0.0, 10.0)
                    << "of some 490 J that it moves, integrator " << integrator << ", step " << step;
            }
        }
    }
}

}  // namespace
