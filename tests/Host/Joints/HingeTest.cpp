/*
 * Builds small scenes around a fixed body, lets the solver run and compares the outcome with
 * values worked out by hand: the angle a motor covers, the period of a pendulum, and the forces
 * and torques that hold a load. Where reactions are read, they are switched on first and the
 * solver runs before GetReactionForces is called. That call fills six numbers for each body, of
 * which the tests read 0 and 2 as force along x and z, and 4 as torque about y.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/Scene.h"

namespace {

/// Joins a ground that does not move with a bob, in either order.
TYVDynHingeJoint* HangOnHinge(Scene& scene, TYVDynRigidBody* ground, TYVDynRigidBody* bob, bool groundFirst) {
    // The motion has to come out the same whichever body is named first, so the caller chooses the
    // order.
    TYVDynHingeJoint* hinge = scene.Keep(groundFirst ? scene.Factory()->CreateHingeJoint(ground, bob)
                                                     : scene.Factory()->CreateHingeJoint(bob, ground));
    hinge->SetAnchorPoint(0, 0, 0);
    hinge->SetAxis(0, 1, 0);
    scene.solver->AddJoint(hinge);
    return hinge;
}

/// A heavy part is welded to the shaft beside its axis. What lies loosely on the shaft changes nothing.
TEST(Hinge, TurnsALumpAsFastAsItsMotor) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const auto& [speed, isLoaded] :
             {std::pair(6.0, false), {12.0, false}, {30.0, false}, {12.0, true}, {30.0, true}}) {
            // Gravity runs along the hinge axis, so even the lump's weight has no torque about it.
            Scene scene({.gravity = {0, 0, isLoaded ? -9.81 : 0.0}, .friction = 0.5, .step = step});
            TYVDynShape* disc = isLoaded ? scene.Keep(scene.Factory()->CreateCylinder(0.02, 0.05)) : nullptr;
            if (isLoaded) scene.Cylinder(0.02, 0.01, 0.01, {0, 0, 0.025});
            TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, -1}),
                            *shaft = scene.Body(disc, 1.0, {0.01, 0.01, 0.01}, {}),
                            *lump = scene.Body(nullptr, 1.0, {1e-3, 1e-3, 1e-3}, {0.2, 0, 0});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, shaft, {}, {0, 0, 1});
            hinge->SetMotor(speed, 1000.0);
            scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(shaft, lump)));
            double from, to;
            // The first half second, for getting up to speed, is not measured. Over the next
            // second the angle in radians equals the speed: 12 rad/s has to give 12 rad, give or
            // take 0.012. As that is more than one turn, the check needs an angle that does not
            // wrap.
            scene.Run(0.5);
            hinge->ComputeAngle(from);
            scene.Run(1.0);
            hinge->ComputeAngle(to);
            EXPECT_NEAR(to - from, speed, 0.001 * speed) << step << ", " << isLoaded;
        }
    }
}

TEST(Hinge, SwingsWithThePeriodOfAPhysicalPendulum) {
    for (const bool groundFirst : {true, false}) {
        Scene scene({.step = 1e-3});
        TYVDynRigidBody* ground = scene.Box({0.05, 0.05, 0.05}, 1.0, {0, 0, 2});
        ground->SetFixed(true);
        // Small enough for the formula below, which ignores amplitude: at 2 degrees the true
        // period is only about 0.15 ms longer, well within the 2 ms allowed.
        const double angle = Degrees(2);
        TYVDynRigidBody* bob = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, -1});
        HangOnHinge(scene, ground, bob, groundFirst);
        bob->RotateAroundAxis(0, 0, 0, angle, 0, 1, 0);

        // From one crossing of the lowest point to the next but one.
        const auto x = [&] { return scene.Position(bob).x; };
        double crossings[3], before = x();
        // The limit on n ends the loop after 10 s of simulated time if the bob does not cross
        // three times.
        for (int i = 0, n = 0; i < 3 && n < 10000; ++n) {
            scene.solver->Simulate();
            const double now = x();
            // Step n leads from n to n + 1 ms, and a straight line between both places gives the
            // moment of crossing. From 0.002 to -0.001 it lies two thirds into the step.
            if (before * now <= 0.0) crossings[i++] = 1e-3 * (n + before / (before - now));
            before = now;
        }
        // About the hinge, for 1 kg: 1 for the distance of 1 m, and the cube's own 2/3 of its half
        // edge squared. The period is then about 2.013 s.
        const double inertia = 1.0 + 2.0 / 3.0 * 0.01;
        EXPECT_NEAR(crossings[2] - crossings[0], 2 * std::numbers::pi * std::sqrt(inertia / 9.81), 2e-3);
    }
}

/// Each of them could carry it alone. Together they hold a door whose weight hangs out to one side by a couple as well.
TEST(Hinge, SharesADoorWithTheOneBelow) {
    constexpr double mass = 40.0, weight = 9.81 * mass, apart = 1.6;
    for (const bool inJointCoordinates : {false, true}) {
        // Two hinges on one line hold more than they need to, so statics alone does not settle how
        // they share the weight. The misfit sets the lower axis 0.1 mm aside, which must not upset
        // the even split.
        for (const double misfit : {0.0, 1e-4}) {
            Scene scene({.step = 0.01});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody* post = scene.Box({0.05, 0.05, 1}, 1.0, {-0.1, 0, 0});
            post->SetFixed(true);
            TYVDynRigidBody* door = scene.Box({0.5, 0.02, 1}, mass, {0.5, 0, 0});
            TYVDynHingeJoint* hinges[] = {scene.Hinge(post, door, {0, 0, 0.5 * apart}, {0, 0, 1}),
                                          scene.Hinge(post, door, {misfit, 0, -0.5 * apart}, {0, 0, 1})};
            for (TYVDynHingeJoint* hinge : hinges) {
                // The door's centre is 0.5 m out and the hinges are 1.6 m apart, so each bears 0.5
                // / 1.6 = 0.31 of the weight sideways besides half of it upwards. Together that is
                // 0.59, just below the limit of 0.6.
                hinge->SetReactionForceComputed(true);
                hinge->SetBreakingForceAndTorque(0.6 * weight, weight);
            }
            for (int i = 0; i < 5; ++i)
                scene.solver->Simulate();
            double onPost[6], upper[6], lower[6];
            hinges[0]->GetReactionForces(onPost, upper);
            hinges[1]->GetReactionForces(onPost, lower);
            EXPECT_FALSE(hinges[0]->IsBroken() || hinges[1]->IsBroken());
            EXPECT_NEAR(upper[2], 0.5 * weight, 1e-3 * weight) << inJointCoordinates << ", " << misfit;
            EXPECT_NEAR(lower[2], 0.5 * weight, 1e-3 * weight) << inJointCoordinates << ", " << misfit;
            EXPECT_LT(upper[0], -0.1 * weight) << inJointCoordinates << ", " << misfit;  // pulls the door to the post
            EXPECT_NEAR(upper[0] + lower[0], 0.0, 1e-3 * weight) << inJointCoordinates << ", " << misfit;
        }
    }
}

// Reactions are switched on only once the bob sleeps, and reading them must not wake it.
TEST(Hinge, TellsWhatItHasCarriedSinceItsBodiesSleep) {
    Scene scene;
    TYVDynRigidBody *ground = scene.Box({0.05, 0.05, 0.05}, 1.0, {0, 0, 2}), *bob = scene.Ball(0.1, 2.0, {0, 0, -1});
    ground->SetFixed(true);
    TYVDynHingeJoint* hinge = scene.Hinge(ground, bob, {}, {0, 1, 0});
    scene.Run(1.0);
    ASSERT_FALSE(bob->IsAwakeDynamic());
    hinge->SetReactionForceComputed(true);
    for (const double seconds : {0.01, 1.0}) {
        scene.Run(seconds);
        double onGround[6], onBob[6];
        hinge->GetReactionForces(onGround, onBob);
        EXPECT_NEAR(onBob[2], 2.0 * 9.81, 1e-6);
    }
    EXPECT_FALSE(bob->IsAwakeDynamic());
}

/// What is set down on an arm trembles for a while, too little to keep it awake.
TEST(Hinge, TellsWhatHoldsThoseWhoSleep) {
    for (const double load : {2.0, 20.0, 100.0}) {
        for (const double length : {0.3, 1.0}) {
            Scene scene({.step = 0.001});
            TYVDynRigidBody *ground = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, -2}),
                            *arm = scene.Box({length / 2, 0.2, 0.02}, 10.0, {length / 2, 0, 0}),
                            *box = scene.Box({0.1, 0.1, 0.1}, load, {0.8 * length, 0, 0.12});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, arm, {}, {0, 1, 0});
            // Holds the arm level like a brake; the largest moment here, about 834 Nm, is far
            // below its limit.
            hinge->SetMotor(0.0, 1e6);
            hinge->SetReactionForceComputed(true);
            scene.Run(1.0);
            double onGround[6], onArm[6];
            hinge->GetReactionForces(onGround, onArm);
            // Load at 0.8 of the length, the arm's own 10 kg at half: 20 kg on 1 m give -9.81 *
            // (16 + 5) = -206 Nm. It is negative because it counters the weight, which turns the
            // arm the positive way about y.
            const double moment = -9.81 * length * (0.8 * load + 0.5 * 10.0);
            EXPECT_NEAR(onArm[4], moment, 0.005 * std::abs(moment)) << load << ' ' << length;
            EXPECT_FALSE(box->IsAwakeDynamic()) << load << ' ' << length;
        }
    }
}

}  // namespace
