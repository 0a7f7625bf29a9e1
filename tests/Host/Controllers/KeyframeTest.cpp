/*
 * Drives simulated rigid bodies with a keyframed controller and measures, as Google Test cases,
 * how well they follow. Nearly all tests build a Scene, add bodies and joints, wrap the solver's
 * controller in Keyframes, then give a target and let the scene run, mostly again and again in a
 * loop. Positions, speeds, gaps or overlaps are read back after a run, and the worst value is held
 * against a bound. Where a body hangs by a point, the point read back after one run is the grip
 * for the next move. Lengths are metres; Keyframes converts them to the units of the scene and
 * back.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>
#include <vector>

#include "tests/Host/Overlap.h"
#include "tests/Host/Scene.h"

// Bodies that the host takes to places. `Scene` checks at its end that all memory has come back.

namespace {

// The tests pass this where the strength of a move shall have no limit; the direct calls further
// down write it out as -1. On a move that already has a limit it does not lift that, which
// KeepsItsStrengthUntilAnotherKindOfMoveBegins checks.
constexpr double whateverItTakes = -1.0;

/// Moves by metres, in a scene of any units.
struct Keyframes {
    // The scene is kept by reference, so it has to outlive this object. Declaring the Scene first
    // in a test sees to that, as locals are destroyed in reverse order. The controller passes
    // through scene.Keep, and nothing in this struct releases it.
    explicit Keyframes(Scene& scene) : scene(scene), controller(scene.Keep(scene.solver->GetKeyframedController())) {}

    // Scales the target by the metre but not maxForce, so a caller in a scene of other units has
    // to convert the force, as IsAsStrongAsTheHostSays does with force * metre. The returned
    // number is the controller's own: 0 for a move that is taken and 10 for one that is refused,
    // as RefusesWhatItCannotDo checks.
    int MoveCenter(TYVDynRigidBody* body, const Vector& to, double maxForce = whateverItTakes) {
        const Vector p = scene.GetMetre() * to;
        const double target[] = {p.x, p.y, p.z};
        return controller->AddCoGToPointMove(body, target, true, maxForce, whateverItTakes);
    }
    // The first point is where the gripped spot of the body is now, not where it was at the
    // beginning. A loop has to find it anew before each call, by GetPoint, from the body's
    // position or from its angle. An old value would name another spot of a body that has moved in
    // the meantime.
    int MovePoint(TYVDynRigidBody* body, const Vector& from, const Vector& to, double maxForce = whateverItTakes) {
        const Vector p = scene.GetMetre() * from, q = scene.GetMetre() * to;
        const double point[] = {p.x, p.y, p.z}, target[] = {q.x, q.y, q.z};
        return controller->AddPointToPointMove(body, point, target, true, maxForce, whateverItTakes);
    }
    /// Turned by an angle about z.
    int Place(TYVDynRigidBody* body, const Vector& at, double angle) {
        const Vector p = scene.GetMetre() * at;
        // The quaternion is in the order x, y, z, w and holds half the angle. For 2.5 rad about z
        // this gives sin 1.25 = 0.949 in the third place and cos 1.25 = 0.315 in the fourth. Their
        // squares add up to 1, as a rotation needs.
        const double target[] = {p.x, p.y, p.z}, q[] = {0.0, 0.0, std::sin(angle / 2), std::cos(angle / 2)};
        return controller->AddPositionAndOrientationMove(body, target, q, true, whateverItTakes, whateverItTakes);
    }

    /// Where the point is now that a move takes along.
    Vector GetPoint(int move) {
        // The index counts the actions of the controller. HoldsStillWhatSwingsAboutItsPoint moves
        // two bodies and reads them back as 0 and 1, in the order in which they got their first
        // moves. The arrays are not set beforehand, so the index has to be that of a present
        // action. Target and quaternion are fetched as well and dropped. In a scene of 1000 units
        // a metre, a coordinate of 500 comes back as 0.5.
        double point[3], quaternion[4], target[3];
        TYVDynPhysical* body = nullptr;
        controller->GetAction(move, &body, target, quaternion, point);
        return 1.0 / scene.GetMetre() * Vector{point[0], point[1], point[2]};
    }

    Scene& scene;
    TYVDynKeyframedController* controller;
};

// Takes the body's x axis, which is the first column of the matrix, and measures its direction in
// the plane of x and y. That is the whole turn for a body that turns about z alone. The result
// lies between -180 and 180 degrees, so a body at 200 degrees reads as -160. Tests that may pass
// half a turn therefore compare by std::remainder with 360 degrees.
double GetAngleAboutZ(const TYVDynRigidBody* body) {
    double r[3][3];
    body->GetRotationMatrix(r);
    return std::atan2(r[1][0], r[0][0]);
}

// Gives one move to each of two bodies and never repeats it. The first step has to bring them
// there, the second has to hold them, and after that the moves are gone by themselves. It runs in
// metres and in millimetres, and with an output step equal to the scene's own or five times as
// long.
TEST(KeyframeAtOnce, TakesBodiesToTheirPlaceInOneStepAndLetsThemGo) {
    for (const double metre : {1.0, 1000.0}) {
        for (const double step : {0.01, 0.05}) {
            Scene scene({.step = 0.01, .metre = metre});
            scene.solver->SetOutputTimeStep(step);
            auto* box = scene.Box({0.1, 0.2, 0.3}, 2.0, {0, 0, 5});
            auto* other = scene.Box({0.1, 0.2, 0.3}, 2.0, {2, 0, 5});
            Keyframes keyframes(scene);
            // The way is (0.1, 0.2, 0.1), so 0.245 m in a single step, which without the limits of
            // strength is no obstacle. The other body goes 0.1 m and turns by 2.5 rad in the same
            // step, so the controller has two actions at once.
            EXPECT_EQ(keyframes.MoveCenter(box, {0.1, 0.2, 5.1}), 0);
            EXPECT_EQ(keyframes.Place(other, {2.1, 0.0, 5.0}, 2.5), 0);
            for (int i = 0; i < 2; ++i) {  // there, and held against its weight for another step
                scene.Run(step);
                EXPECT_NEAR((scene.Position(box) - Vector{0.1, 0.2, 5.1}).Norm(), 0.0, 1e-6);
                EXPECT_NEAR((scene.Position(other) - Vector{2.1, 0.0, 5.0}).Norm(), 0.0, 1e-6);
                EXPECT_NEAR(GetAngleAboutZ(other), 2.5, 1e-6);
            }
            // Counted after two steps without a new target. Were the action still there, the box
            // would hang in the air below instead of falling.
            EXPECT_EQ(keyframes.controller->GetNbActions(), 0);
            EXPECT_NEAR(scene.Velocity(box).Norm(), 0.0, 1e-6);
            // Free fall from rest for 0.5 s takes the box down by 0.5 * 9.81 * 0.25 = 1.226 m,
            // from 5.1 to 3.874. This only comes out if the move leaves no speed behind, hence the
            // check of the velocity before it.
            scene.Run(0.5);
            EXPECT_NEAR(scene.Position(box).z, 5.1 - 0.5 * 9.81 * 0.25, 0.05);
        }
    }
}

/// By the velocity that the host gives it before or once it is at its last place; it does not wait there then.
TEST(KeyframeAtOnce, ThrowsWhatItHasCarried) {
    for (const bool isAtOnce : {true, false}) {
        Scene scene;
        auto* box = scene.Box({0.1, 0.2, 0.3}, 2.0, {0, 0, 5});
        Keyframes keyframes(scene);
        // The run stands before the next target, and is left out the first time. So after the loop
        // 19 steps are done and the twentieth target, at x = 0.8, has been given but not yet
        // reached. Until then the box goes 0.04 m in each 0.01 s, which is 4 m/s.
        for (int i = 1; i <= 20; ++i) {
            if (i > 1) scene.Run(0.01);
            keyframes.MoveCenter(box, {0.04 * i, 0, 5});
        }
        // The host's velocity comes either before the step that reaches the last target or after
        // it. Both orders have to give the same flight: the step in between still ends at x = 0.8,
        // although in the first case the velocity has been set already.
        if (isAtOnce) scene.SetVelocity(box, {4, 0, 2});
        scene.Run(0.01);
        if (!isAtOnce) scene.SetVelocity(box, {4, 0, 2});
        EXPECT_NEAR((scene.Position(box) - Vector{0.8, 0, 5}).Norm(), 0.0, 1e-6);
        scene.Run(0.01);
        // One step of flight at (4, 0, 2) adds 0.04 m in x and 0.02 m in z. Gravity takes away
        // about 0.0005 m in that time, which the tolerance covers. A box that waited a step at its
        // last place would be 0.045 m off.
        EXPECT_NEAR((scene.Position(box) - Vector{0.84, 0, 5.02}).Norm(), 0.0, 2e-3);
        scene.Run(0.49);
        // After 0.5 s of flight in all: x = 0.8 + 4 * 0.5 = 2.8, and z = 5 + 2 * 0.5 - 1.226 =
        // 4.774.
        EXPECT_NEAR((scene.Position(box) - Vector{2.8, 0, 6 - 0.5 * 9.81 * 0.25}).Norm(), 0.0, 0.05);
    }
}

/// A host drags a corner, a centre and a turning body along a circle, with a new target in every step.
TEST(KeyframeAtOnce, FollowsAPath) {
    for (const bool usesConstraint : {true, false}) {
        Scene scene({.gravity = {}});
        // The box reaches 0.1 m from its centre in x, so the point at (1, 0, 0), by which it is
        // dragged, lies on its side and on the unit circle. It is off the centre, so the box is
        // free to turn about it while the other body has its orientation given.
        auto* dragged = scene.Box({0.1, 0.2, 0.3}, 2.0, {0.9, 0, 0});
        auto* turning = scene.Box({0.1, 0.2, 0.3}, 2.0, {1, 0, 2});
        for (auto* body : {dragged, turning})
            body->SetAngularDamping(0.0);
        Keyframes keyframes(scene);
        keyframes.controller->SetUseConstraint(usesConstraint);
        Vector corner = {1, 0, 0};
        for (int i = 1; i <= 300; ++i) {
            // Changes the way in which the controller works in the middle of the path, with both
            // moves active. The checks after each step then show that neither body leaps at the
            // change, whichever way came first.
            if (i == 200) keyframes.controller->SetUseConstraint(!usesConstraint);
            const double angle = 0.01 * i;
            const Vector place = {std::cos(angle), std::sin(angle), 0};
            ASSERT_EQ(keyframes.MovePoint(dragged, corner, place), 0);
            ASSERT_EQ(keyframes.Place(turning, place + Vector{0, 0, 2}, angle), 0);
            scene.Run(0.01);
            // The dragged body got its move first and so is action 0. Its point is read back and
            // not taken to be the target, since the two may differ by up to 0.2 mm and the next
            // move needs the true grip. The angle ends at 3 rad, short of half a turn, so it can
            // be compared directly.
            corner = keyframes.GetPoint(0);
            ASSERT_NEAR((corner - place).Norm(), 0.0, 2e-4);
            ASSERT_NEAR((scene.Position(turning) - place - Vector{0, 0, 2}).Norm(), 0.0, 1e-6);
            ASSERT_NEAR(GetAngleAboutZ(turning), angle, 1e-4);
        }
    }
}

/// The joint holds, whatever the host wants, and feels no force from what it forbids.
TEST(Keyframe, GoesAsFarAsJointsLetIt) {
    // The hinge is built with its two bodies in either order, as the controller must not depend on
    // which of them is the one that moves.
    for (const bool isReversed : {false, true}) {
        Scene scene;
        auto* ground = scene.Floor();
        auto* door = scene.Rod(1.0, {0.5, 0, 3});
        auto* hinge = isReversed ? scene.Hinge(door, ground, {0, 0, 3}, {0, 0, 1})
                                 : scene.Hinge(ground, door, {0, 0, 3}, {0, 0, 1});
        hinge->SetReactionForceComputed(true);
        Keyframes keyframes(scene);
        for (int i = 0; i < 600; ++i) {
            keyframes.MoveCenter(door, {3, 3, 5});
            scene.Run(0.01);
            // The centre of the door can only go round a circle of radius 0.5 at height 3, so its
            // distance from the origin stays at hypot(0.5, 3) = 3.041. It is checked in each step,
            // so that a joint which opens for a moment does not go unseen.
            ASSERT_NEAR(scene.Position(door).Norm(), std::hypot(0.5, 3.0), 1e-5);
        }
        // The target (3, 3, 5) is 2 m above the circle and far outside it. The nearest point of
        // the circle is in the same direction seen from the axis, and atan2(3, 3) is 45 degrees.
        EXPECT_NEAR(GetAngleAboutZ(door), Degrees(45), 1e-3);
        double onA[6], onB[6];
        hinge->GetReactionForces(onA, onB);
        // What remains is the weight of 1 kg, 9.81 N. The pull upwards and outwards, which the
        // hinge does not allow, must not show up in it. The size is the same whichever body is the
        // second one, as action equals reaction.
        EXPECT_NEAR(std::hypot(onB[0], onB[1], onB[2]), 9.81, 0.1);
    }
}

TEST(Keyframe, IsReachedOnceNoJointForbidsIt) {
    Scene scene({.gravity = {}});
    auto* door = scene.Rod(1.0, {0.5, 0, 3});
    auto* hinge = scene.Hinge(scene.Floor(), door, {0, 0, 3}, {0, 0, 1});
    Keyframes keyframes(scene);
    for (int i = 0; i < 600; ++i) {
        // For 100 steps the hinge keeps the door on its circle, then it is gone and 5 s remain for
        // the way. The controller must not go on treating the directions that the hinge had
        // forbidden as closed.
        if (i == 100) scene.solver->RemoveJoint(hinge);
        keyframes.MoveCenter(door, {3, 3, 5});
        scene.Run(0.01);
    }
    EXPECT_LT((scene.Position(door) - Vector{3, 3, 5}).Norm(), 1e-3);
}

/// 1 kg is lifted with 15 N, less its weight, and not with 5 N.
TEST(Keyframe, IsAsStrongAsTheHostSays) {
    for (const double metre : {1.0, 1000.0}) {
        for (const double force : {5.0, 15.0}) {
            // The same physics in metres and in millimetres. A force in newtons contains one
            // metre, so 15 N becomes 15000 in the second scene, which is why the force below is
            // multiplied by the metre and the mass is not.
            Scene scene({.metre = metre, .scaleDistance = 10.0 / metre});
            scene.Floor();
            auto* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
            Keyframes keyframes(scene);
            for (int i = 0; i < 20; ++i) {
                keyframes.MoveCenter(box, {0, 0, 2}, force * metre);
                scene.Run(0.01);
            }
            if (std::getenv("IN_JOINT_COORDINATES") && force > 10.0) {
                // In joint coordinates a body is led with 1 m/s² when the force suffices for that,
                // so it has 0.2 m/s after 0.2 s, and not the 1.04 m/s that 15 N could give it.
                EXPECT_NEAR(scene.Velocity(box).z, 1.0 * 0.2, 0.01);  // gently
            } else {
                // After 20 steps, which are 0.2 s, 15 N less the weight of 9.81 N give 1 kg a
                // speed of 5.19 * 0.2 = 1.04 m/s. With 5 N the difference is negative; the floor
                // bears the box and the speed is 0, hence the maximum.
                EXPECT_NEAR(scene.Velocity(box).z, std::max(force - 9.81, 0.0) * 0.2, 0.05);
            }
        }
    }
}

/// It is as fast as the hand once the force has had the time for it, and never farther behind than on the way there.
TEST(Keyframe, KeepsUpWithAHandThatSetsOutInStepsOfAnyLength) {
    // The box weighs 1 kg, so force and acceleration are the same number. Friction on the floor
    // takes 0.3 * 9.81 = 2.94 N away, and 97.06 remain to gain speed with.
    constexpr double speed = 0.5, force = 100.0, friction = 0.3, strongest = force - friction * 9.81;
    for (const double step : {0.0005, 0.001, 0.002, 0.005}) {
        Scene scene({.friction = friction, .step = step});
        scene.Floor();
        TYVDynRigidBody* box = scene.Box({0.05, 0.05, 0.05}, 1.0, {0, 0, 0.05});
        Keyframes keyframes(scene);
        double farthest = 0.0;
        for (double time = step; time < 0.2; time += step) {
            const Vector now = scene.Position(box);
            // The target has the height at which the box is now, so that the hand pulls along the
            // floor alone. A fixed height would press on the floor or lift the box, and so change
            // the friction that the bound counts on.
            keyframes.MovePoint(box, now, {speed * time, 0, now.z}, force);
            scene.Run(step);
            farthest = std::max(farthest, speed * time - scene.Position(box).x);
        }
        // A body that starts from rest behind a hand of speed v falls back by v² / (2a) until it
        // is as fast as the hand. Here that is 0.5 * 0.25 / 97.06 = 0.0013 m; with the 3 mm
        // allowed on top the limit is 0.0043 m for all four steps.
        EXPECT_LT(farthest, 0.5 * speed * speed / strongest + 0.003) << step;
    }
}

/// A limited force brakes in time, too.
TEST(Keyframe, ComesToRestAtItsPlaceByALimitedForce) {
    Scene scene({.gravity = {}});
    auto* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
    Keyframes keyframes(scene);
    double farthest = 0.0;
    for (int i = 0; i < 400; ++i) {
        // With 5 N on 1 kg the quickest way over 1 m is to speed up for half of it, to about 2.24
        // m/s, and to brake for the other half, 0.89 s in all. Pushing any longer would take the
        // box past the target, which the largest x shows. The loop lasts 4 s, so the rest of the
        // time it has to stay there.
        keyframes.MoveCenter(box, {1, 0, 0}, 5.0);
        scene.Run(0.01);
        farthest = std::max(farthest, scene.Position(box).x);
    }
    EXPECT_LT(farthest, 1.01);
    EXPECT_NEAR(scene.Position(box).x, 1.0, 1e-3);
}

TEST(Keyframe, LeavesADirectionFree) {
    Scene scene;
    auto* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
    Keyframes keyframes(scene);
    // The vector has length 2, so a free direction need not be a unit vector. The box then falls
    // as if nothing held it, by 1.226 m in 0.5 s, while the same move still keeps it in its place
    // sideways to within 1e-9 m.
    const double down[] = {0, 0, -2};
    keyframes.controller->SetFreeDirection(down);
    for (int i = 0; i < 50; ++i) {
        keyframes.MoveCenter(box, {0, 0, 0});
        scene.Run(0.01);
    }
    EXPECT_NEAR(scene.Position(box).z, -0.5 * 9.81 * 0.25, 0.05);
    EXPECT_NEAR(std::hypot(scene.Position(box).x, scene.Position(box).y), 0.0, 1e-9);
}

/// A new target without limits leaves those of the move alone; a move of another kind begins with its own.
TEST(KeyframeAtOnce, KeepsItsStrengthUntilAnotherKindOfMoveBegins) {
    Scene scene;
    scene.Floor();
    auto* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    Keyframes keyframes(scene);
    // The order matters. The move begins with 5 N, too little for a weight of 9.81 N, and the
    // second target comes without a limit. The box must still lie on the floor after that. The
    // other way round, the first move would lift it at once.
    for (const double force : {5.0, whateverItTakes}) {
        keyframes.MoveCenter(box, {0, 0, 0.5}, force);
        scene.Run(0.01);
        EXPECT_NEAR(scene.Position(box).z, 0.1, 1e-3);
    }
    // The same target for the body, but now with an orientation, which makes it another kind of
    // move. That starts without a limit, and the box is at 0.5 after a single step.
    keyframes.Place(box, {0, 0, 0.5}, 0.0);
    scene.Run(0.01);
    EXPECT_NEAR(scene.Position(box).z, 0.5, 1e-6);
}

TEST(KeyframeAtOnce, PushesWhatStandsInItsWay) {
    Scene scene;
    scene.Floor();
    auto* pusher = scene.Box({0.1, 0.1, 0.1}, 0.1, {0, 0, 0.1});
    // The load is a hundred times as heavy as the pusher and touches it from the beginning: the
    // centres are 0.2 m apart, and each box reaches 0.1 m. So the pusher has to pass on a force
    // that has nothing to do with its own mass.
    auto* load = scene.Box({0.1, 0.1, 0.1}, 10.0, {0.2, 0, 0.1});
    Keyframes keyframes(scene);
    for (int i = 1; i <= 100; ++i) {
        keyframes.MoveCenter(pusher, {0.005 * i, 0, 0.1});
        scene.Run(0.01);
    }
    // The pusher goes 100 * 0.005 = 0.5 m and keeps the load 0.2 m ahead, which puts that at 0.7.
    // 5 mm in each 0.01 s are the 0.5 m/s that the load must have, without having been thrown
    // ahead.
    EXPECT_NEAR(scene.Position(load).x, 0.7, 0.01);
    EXPECT_NEAR(scene.Velocity(load).x, 0.5, 0.05);
}

/// In joint coordinates bodies follow without a jerk, and come to rest at their place.
TEST(Keyframe, FollowsGentlyInJointCoordinates) {
    for (const double metre : {1.0, 1000.0}) {
        Scene scene({.metre = metre});
        // The mode may be on already when the scene is built, and is therefore asked for before it
        // is switched on.
        if (!scene.solver->IsRRModeEnabled()) scene.solver->EnableRRMode();
        auto* cube = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
        Keyframes keyframes(scene);
        double fastest = 0.0;
        for (int i = 0; i < 400; ++i) {
            keyframes.Place(cube, {1, 0, 0}, 2.5);
            scene.Run(0.01);
            fastest = std::max(fastest, scene.Velocity(cube).Norm());
        }
        // Speeding up at 1 m/s² over half of the way gives sqrt(2 * 1 * 0.5) = 1 m/s, and braking
        // takes the other half. That makes 2 s for 1 m, so half of the 4 s is left to come to rest
        // in.
        EXPECT_NEAR(fastest, 1.0, 0.1);  // halfway, with 1 m/s²
        EXPECT_NEAR((scene.Position(cube) - Vector{1, 0, 0}).Norm(), 0.0, 1e-6);
        EXPECT_NEAR(GetAngleAboutZ(cube), 2.5, 1e-6);
    }
}

/// Hands are not steady, and begin and stop at once. A call may take several steps.
TEST(Keyframe, StaysUnderTheMouseInJointCoordinates) {
    for (const double metre : {1.0, 1000.0}) {
        // The second number is the scene's own step as a part of the time between two targets.
        // With 0.12, a call of 0.0167 s has to be made up of steps of about 0.002 s; the sampling
        // of the solver is set to the longer time in that case.
        for (const auto& [step, part] : {std::pair(0.001, 1.0), {0.01, 1.0}, {0.0167, 1.0}, {0.0167, 0.12}}) {
            Scene scene({.step = part * step, .metre = metre});
            if (!scene.solver->IsRRModeEnabled()) scene.solver->EnableRRMode();
            if (part < 1.0) scene.solver->GetConfiguration()->SetDurationAndSampling(10.0, step);
            auto* cube = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
            Keyframes keyframes(scene);
            const double speed = 1.0;
            double mouse = 0.0, farthest = 0.0;
            for (int i = 1; i * step < 1.5; ++i) {
                // The hand is unsteady by up to 30 percent in its speed, stops dead after 1 s, and
                // the loop goes on for another 0.5 s. The sine is of the step number, so the
                // tremble changes from one step to the next, however short they are.
                if (i * step < 1.0) mouse += speed * step * (1.0 + 0.3 * std::sin(5.0 * i));
                keyframes.Place(cube, {mouse, 0, 0}, 2.0 * mouse);
                scene.Run(step);
                farthest = std::max(farthest, std::abs(scene.Position(cube).x - mouse));
            }
            // The hand goes at most 1.3 * speed * step in one step, so the bound of 1.5 allows the
            // cube to lag by hardly more than a single step, 15 mm at steps of 0.01 s.
            EXPECT_LT(farthest, 1.5 * speed * step);
            EXPECT_NEAR(scene.Position(cube).x, mouse, 1e-4);
            EXPECT_NEAR(std::remainder(GetAngleAboutZ(cube) - 2.0 * mouse, Degrees(360)), 0.0, 1e-4);
        }
    }
}

/// It hangs on the hand by its top, and still swings when that goes on again.
TEST(Keyframe, KeepsASwingingBoxUnderTheMouse) {
    Scene scene({.step = 1.0 / 60});
    TYVDynRigidBody* box = scene.Box({0.05, 0.05, 0.05}, 1.0, {0, 0, -0.05});
    Keyframes keyframes(scene);
    Vector held = {0, 0, 0};
    double farthest = 0.0;
    for (int i = 0; i < 300; ++i) {
        // In each second the hand goes for 36 steps and rests for 24. The polynomial runs from 0
        // to 1 and has no slope at its ends, so the hand sets out and stops smoothly. At i = 18, u
        // is 0.5 and the mouse is at 0.2. In odd seconds the same way is run backwards: at i = 78
        // it is at 0.2 again, on its way to 0.
        const double u = std::min(i % 60 / 36.0, 1.0), gone = u * u * (3.0 - 2.0 * u);
        const Vector mouse = {0.4 * (i / 60 % 2 == 0 ? gone : 1.0 - gone), 0, 0};
        keyframes.MovePoint(box, held, mouse);
        scene.Run(1.0 / 60);
        held = keyframes.GetPoint(0);
        farthest = std::max(farthest, (held - mouse).Norm());
    }
    // In the middle of its way the hand is at its fastest, 1.5 * 0.4 / 0.6 = 1 m/s, or 17 mm a
    // step. So the held point may be less than two steps behind, no matter how the box swings
    // below it.
    EXPECT_LT(farthest, 0.03);
}

/// Three links on hinges, whose end rests in the hand, and a box that hangs on its corner. They swing under their
/// weight, and their bodies turn fast about the points that the hand holds.
TEST(Keyframe, HoldsStillWhatSwingsAboutItsPoint) {
    for (const double step : {0.002, 0.01, 1.0 / 60}) {
        Scene scene({.step = step});
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynRigidBody *post = scene.Floor(), *first = scene.Box({0.15, 0.02, 0.02}, 1.0, {0.15, 0, 0}),
                        *second = scene.Box({0.02, 0.02, 0.15}, 1.0, {0.3, 0, 0.15}),
                        *third = scene.Box({0.15, 0.02, 0.02}, 1.0, {0.45, 0, 0.3}),
                        *box = scene.Box({0.1, 0.08, 0.06}, 2.0, {2, 0, 0});
        scene.Hinge(post, first, {0, 0, 0}, {0, 1, 0});
        scene.Hinge(first, second, {0.3, 0, 0}, {0, 1, 0});
        scene.Hinge(second, third, {0.3, 0, 0.3}, {0, 1, 0});
        Keyframes keyframes(scene);
        // The first point is the far end of the third link, 0.45 + 0.15 = 0.6, and the second one
        // a corner of the box, its centre plus its half sides. Neither hand moves, so any way of
        // the points is an error of the controller.
        const Vector hands[] = {{0.6, 0, 0.3}, {2.1, 0.08, 0.06}};
        Vector held[] = {hands[0], hands[1]};
        double farthest = 0.0, fastest = 0.0;
        while (scene.solver->GetTime() < 2.0) {
            keyframes.MovePoint(third, held[0], hands[0]);
            keyframes.MovePoint(box, held[1], hands[1]);
            scene.Run(step);
            // The indices rely on the order of the two moves above: the third link is action 0 and
            // the box is action 1. Swapping those calls in the first round would mix up the grips.
            for (const int i : {0, 1}) {
                held[i] = keyframes.GetPoint(i);
                farthest = std::max(farthest, (held[i] - hands[i]).Norm());
            }
            Vector spin;
            third->GetAngularVelocity(spin.x, spin.y, spin.z);
            fastest = std::max(fastest, spin.Norm());
        }
        EXPECT_LT(farthest, 1e-3) << step;
        // Makes sure that the test tests something. If the link hardly turned, its point would be
        // easy to hold, and the bound of 1 mm above would say nothing.
        EXPECT_GT(fastest, 5.0) << step;
    }
}

/// The box gets caught beside the knob, while the hand goes on through the closed door and comes back.
TEST(Keyframe, FlingsNoDoorThatABoxIsDraggedInto) {
    for (const double speed : {3.0, 10.0}) {
        for (const double step : {0.001, 0.01, 1.0 / 60.0}) {
            Scene scene({.step = step});
            if (!scene.solver->IsRRModeEnabled()) scene.solver->EnableRRMode();
            auto* cabinet = scene.Box({0.3, 0.2, 0.5}, 1.0, {1.6, 0, 0.5});
            cabinet->SetFixed(true);
            auto* door = scene.Box({0.145, 0.01, 0.24}, 5.0, {1.45, -0.215, 0.75});
            auto* hinge = scene.Hinge(cabinet, door, {1.305, -0.215, 0.75}, {0, 0, -1});
            hinge->SetLowerLimit(0.0, 0.0);
            // The door may open by 1.8 rad about the downward axis and not at all the other way,
            // so the box that is pressed against it from outside finds it shut.
            hinge->SetUpperLimit(1.8, 0.0);
            auto* knob = scene.Box({0.01, 0.02, 0.01}, 0.1, {1.57, -0.245, 0.75});
            scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(door, knob)));
            // The door has only 5 mm of air to the cabinet and the knob touches the front of the
            // door. Without these two rules such pairs would push each other apart, and move the
            // door before the box reaches it.
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, cabinet, door));
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, door, knob));
            auto* box = scene.Box({0.05, 0.05, 0.05}, 0.5, {1.6, -1, 0.75});
            Keyframes keyframes(scene);
            double hand = -1.0, fastest = 0.0;
            for (const double end : {0.3, -1.0}) {
                // The time of rest grows only once the hand is at the end of its way, so the loop
                // first takes as many steps as the way needs and then 0.3 s more. At 3 m/s and
                // steps of 0.01 s the first way of 1.3 m takes 44 steps of at most 0.03 m.
                for (double rest = 0.0; rest < 0.3; rest += hand == end ? step : 0.0) {
                    hand += std::clamp(end - hand, -speed * step, speed * step);
                    // Rounding could leave the hand a tiny bit beside the end. The comparison
                    // above asks for equality, so the last remainder is removed here.
                    if (std::abs(end - hand) < 1e-9) hand = end;
                    keyframes.MovePoint(box, scene.Position(box), {1.6, hand, 0.75});
                    scene.Run(step);
                    for (auto* body : {door, knob, box})
                        fastest = std::max(fastest, scene.Velocity(body).Norm());
                }
            }
            // The box is caught between hand, door and knob, and force builds up there. When it
            // comes free, nothing may go more than half as fast again as the hand: 4.5 m/s for a
            // hand of 3 m/s.
            EXPECT_LT(fastest, 1.5 * speed) << "in steps of " << step;
        }
    }
}

/// From the position in which its end cannot come nearer at first.
TEST(Keyframe, BendsAnOutstretchedArmCalmly) {
    // Goes through the integrators by number, so it needs the enumerators from the first to the
    // last name to follow each other without gaps. The trace names the number, as a failure would
    // otherwise not tell which of them it was.
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        for (const double metre : {1.0, 1000.0}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", " << metre << " units a metre");
            Scene scene({.metre = metre});
            if (!scene.solver->IsRRModeEnabled()) scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
            TYVDynRigidBody *ground = scene.Floor(), *upper = scene.Rod(2.0, {0.5, 0, 5}),
                            *lower = scene.Rod(1.0, {1.5, 0, 5});
            scene.Hinge(ground, upper, {0, 0, 5}, {0, 1, 0});
            scene.Hinge(lower, upper, {1, 0, 5}, {0, 1, 0});
            Keyframes keyframes(scene);
            double fastest = 0.0;
            for (int i = 0; i < 300; ++i) {
                // The arm lies straight along x from its pin at (0, 0, 5), with the knee at x = 1
                // and the centre of the lower rod half a metre beyond. The target is half a metre
                // straight above that knee, so it is within reach, for example with the lower rod
                // at a right angle to the upper one.
                keyframes.MoveCenter(lower, {1, 0, 5.5});
                scene.Run(0.01);
                fastest = std::max(fastest, scene.Velocity(lower).Norm());
            }
            EXPECT_LT(fastest, 1.5);
            EXPECT_NEAR((scene.Position(lower) - Vector{1, 0, 5.5}).Norm(), 0.0, 1e-4);
        }
    }
}

/// A hand that drags the end of two rods on pins, in the plane of x and z. It comes from where the arm is bent, and
/// stays out of reach.
TEST(Keyframe, LetsAnArmPointAtAHandBeyondItsReach) {
    for (const double step : {0.001, 1.0 / 60}) {
        for (const double force : {whateverItTakes, 200.0}) {
            SCOPED_TRACE(testing::Message() << "steps of " << step << " s, " << force << " N");
            Scene scene({.gravity = {}, .step = step});
            TYVDynRigidBody *upper = scene.Rod(1.0, {0.5, 0, 0}), *lower = scene.Rod(1.0, {1.5, 0, 0});
            scene.Hinge(scene.Floor(), upper, {0, 0, 0}, {0, 1, 0});
            scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
            Keyframes keyframes(scene);
            // The centre of the lower rod gets no farther than 1 + 0.5 = 1.5 m from the pin. The
            // first place is at 0.94 m, so the arm has to bend for it; the last one is at 1.70 m
            // and cannot be reached.
            const Vector first = {0.8, 0, 0.5}, last = {1.2, 0, -1.2};
            double fastest = 0.0;
            for (double time = 0.0; time < 6.0; time += step) {
                // The hand waits at the first place for 1 s, goes to the last one within 2 s and
                // stays there for 3 s, in which the arm has to come to rest.
                const double share = std::clamp((time - 1.0) / 2.0, 0.0, 1.0);
                keyframes.MoveCenter(lower, first + share * (last - first), force);
                scene.Run(step);
                // The arm begins straight and the hand is already at the first place, so it is
                // pulled there with a jerk. That is over by 1.5 s and not what is tested, so the
                // speed is watched from then on.
                if (time > 1.5) fastest = std::max(fastest, scene.Velocity(lower).Norm());
            }
            EXPECT_LT(fastest, 10.0);
            EXPECT_LT(scene.Velocity(lower).Norm(), 1e-3);
            // The nearest that the arm gets is stretched out in the direction of the hand: 1.5 /
            // 1.697 of the last place, which is (1.061, 0, -1.061).
            EXPECT_NEAR((scene.Position(lower) - 1.5 / last.Norm() * last).Norm(), 0.0, 1e-3);
        }
    }
}

/// Nothing but the hand bends it, however straight it is, and it does so without a leap.
TEST(Keyframe, BendsAStraightArmThatIsPushedBack) {
    // With an angle of 0 the hand pushes exactly along the arm, and no part of the way says to
    // which side the knee shall go. 0.001 is nearly the same, and 0.5 leaves no doubt.
    for (const double angle : {0.0, 0.001, 0.5}) {
        Scene scene({.gravity = {}});
        TYVDynRigidBody *upper = scene.Rod(1.0, {0.5, 0, 0}), *lower = scene.Rod(1.0, {1.5, 0, 0});
        scene.Hinge(scene.Floor(), upper, {0, 0, 0}, {0, 1, 0});
        scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
        Keyframes keyframes(scene);
        Vector hand;
        for (int i = 0; i < 400; ++i) {
            const Vector former = scene.Position(lower);
            // The hand goes back by 2 mm a step, 0.4 m in 2 s, and then waits for another 2 s. For
            // the angle 0 it ends at (1.1, 0, 0), where the arm cannot be without a bend.
            hand = Vector{1.5, 0, 0} - 0.002 * std::min(i, 200) * Vector{std::cos(angle), 0, std::sin(angle)};
            keyframes.MoveCenter(lower, hand);
            scene.Run(0.01);
            // Ten times the way of the hand in a step. Near the straight position a small way
            // towards the pin needs a large turn, so the rod may go faster than the hand, but must
            // not jump to its bent position at once.
            ASSERT_LT((scene.Position(lower) - former).Norm(), 0.02);
        }
        EXPECT_NEAR((scene.Position(lower) - hand).Norm(), 0.0, 1e-3);
    }
}

/// The top of two crossed pairs of arms, drawn up farther than the roller at their foot lets them rise. Their pins hold
/// all the same.
TEST(KeyframeAtOnce, RaisesAScissorLiftNoHigherThanItsEndStop) {
    for (const double step : {0.01, 0.02}) {
        Scene scene({.step = step});
        // The arms are 1 m long and lean at 0.5 rad, so each pair spans x = 0.878 m and is z =
        // 0.479 m high. All places below are multiples of these two, which is what makes the pins
        // meet in the beginning.
        const double angle = 0.5, x = std::cos(angle), z = std::sin(angle);
        TYVDynRigidBody *ground = scene.Floor(), *roller = scene.Box({0.03, 0.03, 0.03}, 1.0, {x, 0, 0.2});
        // Bodies that share a pin overlap around it, as their boxes reach beyond the pin. They
        // therefore get a rule against collisions together with their hinge.
        const auto hinge = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& at) {
            scene.Hinge(a, b, at, {0, 1, 0});
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, a, b));
        };
        const auto addArm = [&](double y, double height, double slope) {
            TYVDynRigidBody* arm = scene.Box({0.5, 0.02, 0.02}, 3.0, {x / 2, y, height + z / 2});
            // A positive turn about y takes the far end of an arm down. So an arm with -angle
            // rises from x = 0 towards the roller's side, and one with +angle falls towards it.
            // The turn is about the arm's centre, which stays where it was made.
            arm->RotateAroundAxis(x / 2, y, height + z / 2, slope, 0, 1, 0);
            return arm;
        };
        TYVDynCylindricalJoint* rail = scene.Keep(scene.Factory()->CreateCylindricalJoint(ground, roller));
        rail->SetAnchorPoint(x, 0, 0.2);
        rail->SetAxis(1, 0, 0);
        rail->SetLowerLimit(-0.5, 0.0);
        // The roller can come in by 0.5 m. An arm of 1 m then spans 0.378 m and rises by 0.926 m
        // instead of 0.479, so that both pairs together lift the platform by 0.89 m and no
        // farther. Both limits of rotation are 0, which leaves the roller its way along the rail
        // alone.
        rail->SetUpperLimit(0.1, 0.0);
        rail->SetLowerRotationLimit(0.0, 0.0);
        rail->SetUpperRotationLimit(0.0, 0.0);
        scene.solver->AddJoint(rail);
        TYVDynRigidBody *up = addArm(0.05, 0.2, -angle), *down = addArm(-0.05, 0.2, angle),
                        *upperUp = addArm(0.05, 0.2 + z, -angle), *upperDown = addArm(-0.05, 0.2 + z, angle);
        hinge(ground, up, {0, 0, 0.2});
        hinge(roller, down, {x, 0, 0.2});
        hinge(up, down, {x / 2, 0, 0.2 + z / 2});
        hinge(down, upperUp, {0, 0, 0.2 + z});
        hinge(up, upperDown, {x, 0, 0.2 + z});
        hinge(upperUp, upperDown, {x / 2, 0, 0.2 + 1.5 * z});
        TYVDynRigidBody *platform = scene.Box({0.6, 0.3, 0.02}, 5.0, {0.5, 0, 0.25 + 2 * z}),
                        *upperRoller = scene.Box({0.03, 0.03, 0.03}, 1.0, {x, 0, 0.2 + 2 * z});
        hinge(upperDown, platform, {0, 0, 0.2 + 2 * z});
        hinge(upperUp, upperRoller, {x, 0, 0.2 + 2 * z});
        // The upper roller needs its own way below the platform. When the pairs rise, both their
        // feet and their heads draw closer together, so the platform can be pinned at one of its
        // ends only.
        scene.Join(scene.Factory()->CreateSliderJoint(platform, upperRoller), {x, 0, 0.2 + 2 * z}, {1, 0, 0});
        scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, platform, upperRoller));
        Keyframes keyframes(scene);
        const Vector start = scene.Position(platform) + Vector{0, -0.3, 0};
        double widest = 0.0;
        for (double time = step; time < 2.0; time += step) {
            // The hand holds the platform by the middle of one side and goes sideways and up at
            // once. It rises at 2.5 m/s and so leaves the reach of the lift after about 0.36 s;
            // the rest of the 2 s it pulls in vain.
            keyframes.MovePoint(platform, scene.Position(platform) + Vector{0, -0.3, 0},
                                start + time * Vector{0.5, 0, 2.5});
            scene.Run(step);
            // The two upper arms are pinned together at their centres, so these have to agree in x
            // and z. In y they are 0.1 m apart by construction and that is left out. The distance
            // is thus how far the pin has opened, and 0.2 mm are allowed.
            const Vector apart = scene.Position(upperUp) - scene.Position(upperDown);
            widest = std::max(widest, std::hypot(apart.x, apart.z));
        }
        EXPECT_LT(widest, 2e-4) << step;
    }
}

/// The corner of a door, whose circle does not pass through the hand.
TEST(Keyframe, TurnsACrankTowardsTheHand) {
    // The end of the crank goes round a circle of radius 1. One hand is well inside it and one
    // well outside, and in both cases the nearest point of the circle lies in the direction of the
    // hand, so the same angle is expected.
    for (const double distance : {0.3, 3.0}) {
        for (const double angle : {30.0, 75.0, 120.0}) {
            Scene scene({.gravity = {}});
            TYVDynRigidBody* crank = scene.Rod(1.0, {0.5, 0, 0});
            scene.Hinge(scene.Floor(), crank, {0, 0, 0}, {0, 0, 1});
            Keyframes keyframes(scene);
            for (int i = 0; i < 400; ++i) {
                const double now = GetAngleAboutZ(crank);
                // The end of the crank is computed from its present angle, so the grip stays at
                // the same spot of the rod while that turns.
                keyframes.MovePoint(crank, {std::cos(now), std::sin(now), 0},
                                    {distance * std::cos(Degrees(angle)), distance * std::sin(Degrees(angle)), 0});
                scene.Run(0.01);
            }
            EXPECT_NEAR(GetAngleAboutZ(crank), Degrees(angle), 1e-3);
        }
    }
}

/// An upright hinge does not give way to a pull in its plane. Whether that looks as if it did depends on rounding, and
/// so on the mass.
TEST(Keyframe, TurnsADoorTowardsAHandAtTheHeightOfItsCentre) {
    constexpr double step = 0.01, radius = 0.3, speed = 1.0;
    for (const double mass : {1.1, 1.2, 1.5, 1.7}) {
        for (const double degrees : {-75.0, 15.0, 130.0, 230.0}) {
            Scene scene({.step = step});
            const Vector hinge = {0, -radius, 0};
            TYVDynRigidBody *wall = scene.Rod(1.0, hinge), *door = scene.Box({0.05, 0.05, 0.05}, mass, {});
            wall->SetFixed(true);
            scene.Hinge(wall, door, hinge, {0, 0, 1});
            Keyframes keyframes(scene);
            // The centre of the door starts 0.3 m from the hinge, at 90 degrees seen from there.
            // The target is 0.6 m from the hinge in the wanted direction, so the centre can get
            // halfway and should stop exactly between the two.
            const Vector ahead = {radius * std::cos(Degrees(degrees)), radius * std::sin(Degrees(degrees)), 0},
                         target = hinge + 2.0 * ahead;
            for (double way = 0.0; way < 2.0; way += speed * step) {
                // The hand goes straight from the origin to the target at 1 m/s. That is at most
                // 0.9 m, so more than a second is left for the door to settle. The limit grows
                // with the mass and so allows the same 100 m/s² to each of the doors; only
                // rounding can make them differ.
                keyframes.MoveCenter(door, std::min(way / target.Norm(), 1.0) * target, 100.0 * mass);
                scene.Run(step);
            }
            EXPECT_NEAR((scene.Position(door) - hinge - ahead).Norm(), 0.0, 1e-3) << mass << " kg, " << degrees;
            EXPECT_NEAR(scene.Velocity(door).Norm(), 0.0, 1e-3) << mass << " kg, " << degrees;
        }
    }
}

/// It would stand still and then leap if each output step left what the crank lacks to its last part.
TEST(Keyframe, TurnsACrankCalmlyInPartsOfSteps) {
    Scene scene({.gravity = {}});
    // Crank and rocker are 0.2 m long, and the coupler and the ground between their pins 0.5 m, so
    // the four pins form a rectangle. When the crank lies along the coupler all pins are in one
    // line, and the rocker could fold to either side.
    const Vector a = {0, 0, 0}, b = {0, 0.2, 0}, c = {0.5, 0.2, 0}, d = {0.5, 0, 0};
    TYVDynRigidBody *crank = scene.Body(nullptr, 0.5, {2e-3, 2e-3, 2e-3}, 0.5 * (a + b)),
                    *coupler = scene.Body(nullptr, 1.0, {2e-2, 2e-2, 2e-2}, 0.5 * (b + c)),
                    *rocker = scene.Body(nullptr, 0.7, {2e-3, 2e-3, 2e-3}, 0.5 * (c + d));
    scene.Hinge(scene.Floor(), crank, a, {0, 0, 1});
    scene.Hinge(crank, coupler, b, {0, 0, 1});
    scene.Hinge(coupler, rocker, c, {0, 0, 1});
    scene.Hinge(rocker, scene.Floor(), d, {0, 0, 1});
    scene.solver->SetOutputTimeStep(1.0 / 60.0);
    // The solver has to divide each output step of 1/60 s into at least 17 steps of 1 ms or less.
    // The controller gets a single target for all of these parts.
    scene.solver->SetMaxTimeStep(0.001);
    Keyframes keyframes(scene);
    const Vector way[] = {{0, 0.1, 0}, {0.2, -0.1, 0}, {0, -0.3, 0}, {-0.2, -0.1, 0}, {0, 0.1, 0}};
    double fastest = 0.0;
    for (int i = 0; i < 4 * 60; ++i) {
        const double share = std::min(i % 60 / 40.0, 1.0);
        // The centre of the crank goes round a circle of radius 0.1, but three of the places are
        // 0.22 to 0.3 m from the pin. The hand takes 40 steps for each way and rests for 20. The
        // last i is 239, so the index reaches 3 + 1, the fifth and last place.
        keyframes.Place(crank, way[i / 60] + share * (way[i / 60 + 1] - way[i / 60]), 0.0);
        scene.solver->Simulate();
        for (const TYVDynRigidBody* body : {crank, coupler, rocker})
            fastest = std::max(fastest, scene.Velocity(body).Norm());
    }
    EXPECT_LT(fastest, 3.0);
}

/// The hand goes straight across the circle. The piston has to go on with the crank before it comes back.
TEST(Keyframe, TurnsACrankPastWhereItsPistonComesBack) {
    for (const double angle : {120.0, 150.0, -160.0}) {
        Scene scene({.gravity = {}});
        // The rod is 0.5 m long: with the pin at a height of 0.15, the piston has to be at
        // sqrt(0.25 - 0.0225) = 0.477 on the x axis. The crank points up in the beginning, so its
        // pin is at 0.15 * (-sin, cos) of the angle, and the same formula is used for the end and
        // for the grip.
        const Vector pin = {0, 0.15, 0}, joint = {std::sqrt(0.25 - 0.0225), 0, 0};
        TYVDynRigidBody *crank = scene.Body(nullptr, 0.5, {1e-3, 1e-3, 1e-3}, 0.5 * pin),
                        *rod = scene.Body(nullptr, 0.5, {1e-2, 1e-2, 1e-2}, 0.5 * (pin + joint)),
                        *piston = scene.Body(nullptr, 10.0, {1e-2, 1e-2, 1e-2}, joint);
        scene.Hinge(scene.Floor(), crank, {0, 0, 0}, {0, 0, 1});
        scene.Hinge(crank, rod, pin, {0, 0, 1});
        scene.Hinge(rod, piston, joint, {0, 0, 1});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), piston), joint, {1, 0, 0});
        Keyframes keyframes(scene);
        // For 120 and 150 degrees the crank has to pass 90, where the piston is at 0.35 and turns
        // back; for -160 it passes -90, where that happens at 0.65. The piston weighs 10 kg,
        // twenty times the crank, and has to be led through that point and not away from it.
        const Vector end = {-0.15 * std::sin(Degrees(angle)), 0.15 * std::cos(Degrees(angle)), 0};
        for (int i = 1; i <= 300; ++i) {
            const double now = GetAngleAboutZ(crank);
            keyframes.MovePoint(crank, {-0.15 * std::sin(now), 0.15 * std::cos(now), 0},
                                pin + std::min(i / 60.0, 1.0) * (end - pin));
            scene.Run(0.01);
        }
        // The remainder makes -160 and 200 degrees the same place, as the crank may get there
        // either way round as far as the angle tells.
        EXPECT_NEAR(std::remainder(GetAngleAboutZ(crank) - Degrees(angle), Degrees(360)), 0.0, 1e-3) << angle;
    }
}

/// Cranks that carry a rod go through their dead centres while the hand pulls that down beyond their reach.
TEST(Keyframe, LeavesNoJointOpenInDeadCentres) {
    for (const double step : {0.01, 0.0167, 0.02}) {
        for (const double aside : {-0.1, -0.02, 0.01, 0.05}) {
            Scene scene({.step = step});
            TYVDynRigidBody *ground = scene.Floor(), *crank = scene.Body(nullptr, 0.3, {1e-3, 1e-3, 2e-5}, {0, 0, 0.5}),
                            *rod = scene.Body(nullptr, 0.3, {2e-5, 1e-3, 1e-3}, {0.1, 0, 0.5}),
                            *other = scene.Body(nullptr, 0.3, {3e-4, 3e-4, 2e-5}, {0.2, 0, 0.45});
            const Vector y = {0, 1, 0};
            const TYVDynJoint* hinges[] = {
                scene.Hinge(ground, crank, {0, 0, 0.4}, y), scene.Hinge(crank, rod, {0, 0, 0.5}, y),
                scene.Hinge(rod, other, {0.2, 0, 0.5}, y), scene.Hinge(ground, other, {0.2, 0, 0.4}, y)};
            Keyframes keyframes(scene);
            // The cranks are 0.1 m long and their pins on the ground are at a height of 0.4, so
            // the rod gets down from 0.5 to 0.3 at most. The hand asks for 0.3 m within 0.1 s. On
            // the way the cranks lie flat, and all four pins are in one line.
            const Vector start = scene.Position(rod), way = {aside, 0, -0.3};
            double widest = 0.0;
            for (double time = step; time < 0.5; time += step) {
                keyframes.Place(rod, start + std::min(10.0 * time, 1.0) * way, 0.0);
                scene.Run(step);
                for (const TYVDynJoint* hinge : hinges) {
                    double open[6];
                    hinge->GetRelativePosition(open);
                    // The first three numbers are taken as the offset between the two halves of
                    // the joint, and the largest over all hinges and steps is kept. A check at the
                    // end alone would miss a hinge that opens in a dead centre and closes again.
                    widest = std::max(widest, std::hypot(open[0], open[1], open[2]));
                }
            }
            EXPECT_LT(widest, 1e-3) << step << " s, " << aside;
        }
    }
}

/// Its pairs of forearms fold as the hand drags one of them about, and so go through dead centres all the time.
TEST(Keyframe, LeavesNoJointOpenInADeltaRobot) {
    constexpr double step = 0.02, third = 2.0943951023931953;
    for (const Vector& way : {Vector{0.3, 0.2, -0.4}, Vector{-0.4, 0.3, -0.2}, Vector{0.1, -0.4, -0.4}}) {
        Scene scene({.step = step});
        TYVDynRigidBody *ground = scene.Floor(), *plate = scene.Body(nullptr, 4.0, {0.03, 0.03, 0.06}, {0, 0, 0.5}),
                        *dragged = nullptr;
        std::vector<const TYVDynJoint*> joints;
        // Adds a ball joint at a place and remembers it, so that the loop below can measure all
        // joints, the hinges of the arms among them.
        const auto tie = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& at) {
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(a, b));
            joint->SetAnchorPoint(at.x, at.y, at.z);
            scene.solver->AddJoint(joint);
            joints.push_back(joint);
        };
        for (const double angle : {0.0, third, 2.0 * third}) {
            // The three arms stand 120 degrees apart. out points away from the middle and along is
            // level and at right angles to it; it serves as the axis of the shoulder and as the
            // direction in which the two forearms of a pair lie 0.04 m to either side.
            const Vector out = {std::cos(angle), std::sin(angle), 0}, along = Cross({0, 0, 1}, out);
            const Vector shoulder = 0.2 * out, elbow = 0.4 * out + Vector{0, 0, 0.1},
                         hand = 0.08 * out + Vector{0, 0, 0.5};
            auto* arm = scene.Body(nullptr, 0.5, {2e-3, 2e-3, 2e-3}, 0.5 * (shoulder + elbow));
            joints.push_back(scene.Hinge(ground, arm, shoulder, along));
            for (const double aside : {-0.04, 0.04}) {
                const Vector beside = aside * along;
                // Overwritten for each forearm, so in the end it is the last one that was made:
                // the one at 240 degrees, on the side of +0.04. The hand then drags this light
                // body of 0.1 kg, and with it the plate of 4 kg.
                dragged = scene.Body(nullptr, 0.1, {2e-3, 2e-3, 2e-3}, 0.5 * (elbow + hand) + beside);
                tie(arm, dragged, elbow + beside);
                tie(dragged, plate, hand + beside);
            }
        }
        Keyframes keyframes(scene);
        const Vector start = scene.Position(dragged);
        double widest = 0.0;
        for (double time = step; time < 2.0; time += step) {
            // The forearm is led by its centre without an orientation. The hand goes more than
            // half a metre in 1 s, then stands for another second while the joints still have to
            // stay closed.
            keyframes.MovePoint(dragged, scene.Position(dragged), start + std::min(time, 1.0) * way);
            scene.Run(step);
            for (const TYVDynJoint* joint : joints) {
                double open[6];
                joint->GetRelativePosition(open);
                widest = std::max(widest, std::hypot(open[0], open[1], open[2]));
            }
        }
        EXPECT_LT(widest, 1e-3) << way.x;
    }
}

/// A boom on a column, on a carriage that runs freely, is dragged beyond its reach while bodies keep no speeds.
TEST(Keyframe, LeadsMachinesInTheSpecialMode) {
    constexpr double step = 0.01;
    Scene scene({.gravity = {}, .step = step});
    scene.solver->SetSpecialMode(true);
    const Vector first = {0.5, 0, 0.9}, way = {2.9, -1.2, 2.6};
    TYVDynRigidBody *carriage = scene.Body(nullptr, 20.0, {7, 7, 7}, {0, 0, 0}),
                    *column = scene.Body(nullptr, 5.0, {0.15, 0.15, 0.15}, {0, 0, 0.3}),
                    *boom = scene.Body(nullptr, 3.0, {0.35, 0.35, 0.35}, first);
    scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), carriage), {0, 0, 0}, {1, 0, 0});
    scene.Hinge(carriage, column, {0, 0, 0}, {0, 0, 1});
    scene.Hinge(column, boom, {0, 0, 0.6}, {0, 1, 0});
    Keyframes keyframes(scene);
    double farthest = 0.0;
    for (int i = 1; i <= 600; ++i) {
        // The hand goes for 2 s and then waits for 4 s. It ends at (3.4, -1.2, 3.5), far above and
        // beside what the boom can get at.
        const Vector hand = first + std::min(i * step / 2.0, 1.0) * way, former = scene.Position(carriage);
        keyframes.MoveCenter(boom, hand);
        scene.Run(step);
        farthest = std::max(farthest, (scene.Position(carriage) - former).Norm());
        // The carriage is free along x, so nothing hinders the boom from following in that
        // direction. A machine that spent its moves on turning the column instead would fall
        // behind.
        ASSERT_LT(std::abs(scene.Position(boom).x - hand.x), 0.4) << i;
    }
    EXPECT_LT(farthest, 0.2);
    const Vector aside = {0, way.y, way.z + 0.3};
    // The carriage can bring the pin of the boom to x = 3.4, which leaves (0, -1.2, 2.9) from
    // there to the hand; the 0.3 is the height of the boom's centre above its pin. The centre is
    // hypot(0.5, 0.3) = 0.583 m from the pin, so the nearest place is that far along this
    // direction, at about (3.4, -0.22, 1.14).
    const Vector nearest = Vector{3.4, 0, 0.6} + std::hypot(0.5, 0.3) / aside.Norm() * aside;
    EXPECT_NEAR((scene.Position(boom) - nearest).Norm(), 0.0, 0.01);
}

/// Two wheels on hinges, tied by a gear: the first one, about z through the origin, turns the other one.
TYVDynRigidBody* AddGear(Scene& scene, double ratio) {
    TYVDynRigidBody *ground = scene.Floor(), *first = scene.Rod(1.0, {0, 0, 0}), *second = scene.Rod(4.0, {3, 0, 0});
    TYVDynHingeJoint *firstHinge = scene.Hinge(ground, first, {0, 0, 0}, {0, 0, 1}),
                     *secondHinge = scene.Hinge(ground, second, {3, 0, 0}, {0, 0, 1});
    TYVDynGearJoint* gear = scene.Keep(scene.Factory()->CreateGearJoint(first, second));
    gear->SetFirstAxisDirection(0, 0, 1);
    gear->SetSecondAxisPoint(3, 0, 0);
    gear->SetSecondAxisDirection(0, 0, 1);
    gear->SetRatio(ratio);
    // The gear is told about both hinges, so these have to be made before it. It is added to the
    // solver last, when axes, ratio and hinges are all set.
    gear->SetCoupledJoints(firstHinge, secondHinge);
    scene.solver->AddJoint(gear);
    return first;
}

/// Wheels on hinges that a gear ties together turn as readily as one alone, although no step finds them moving.
TEST(Keyframe, LeadsGearsInTheSpecialMode) {
    for (const double step : {0.001, 0.01}) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->SetSpecialMode(true);
        TYVDynRigidBody* wheel = AddGear(scene, -0.5);
        Keyframes keyframes(scene);
        // The number of steps is fixed, not the time, so the short steps have a tenth of the time
        // of the long ones. As no speed is kept from one step to the next in this mode, a hundred
        // steps have to do in both cases.
        for (int i = 1; i <= 100; ++i) {
            const double now = GetAngleAboutZ(wheel), hand = 0.5;
            keyframes.MovePoint(wheel, {0.07 * std::cos(now), 0.07 * std::sin(now), 0},
                                {0.07 * std::cos(hand), 0.07 * std::sin(hand), 0});
            scene.Run(step);
        }
        EXPECT_NEAR(GetAngleAboutZ(wheel), 0.5, 0.01) << step;
    }
}

/// The hand turns a wheel that drives a far faster one, and soon has it under the mouse.
TEST(Keyframe, KeepsAWheelThatDrivesFasterOnesUnderTheMouse) {
    constexpr double arm = 0.4, speed = 1.0;
    for (const double step : {0.001, 0.01, 1.0 / 60.0}) {
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody* wheel = AddGear(scene, -8.0);
        Keyframes keyframes(scene);
        double farthest = 0.0;
        // The mouse is an angle here, which grows by 1 rad/s up to 2 rad. Its first radian is left
        // for the wheel to catch up, as it sets out from rest with the other wheel geared to it.
        for (double mouse = speed * step; mouse < 2.0; mouse += speed * step) {
            const double now = GetAngleAboutZ(wheel);
            keyframes.MovePoint(wheel, {arm * std::cos(now), arm * std::sin(now), 0},
                                {arm * std::cos(mouse), arm * std::sin(mouse), 0});
            scene.Run(step);
            if (mouse > 1.0) farthest = std::max(farthest, std::abs(mouse - GetAngleAboutZ(wheel)));
        }
        // In radians. At the arm of 0.4 m this is 0.4 mm between the mouse and the held point.
        EXPECT_LT(farthest, 1e-3) << step;
    }
}

/// The jaw of a vise turns a spindle whose ends go much faster, and the foot of a lamp swings its head round.
TEST(Keyframe, KeepsAJawAndALampUnderTheMouse) {
    constexpr double speed = 0.1, way = 0.05, pitch = 0.02, force = 200.0, arm = 0.03;
    for (const double step : {0.001, 0.01, 1.0 / 60}) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynRigidBody *ground = scene.Floor(), *jaw = scene.Box({0.015, 0.045, 0.035}, 1.5, {0, 0, 0}),
                        *spindle = scene.Box({0.08, 0.01, 0.01}, 0.5, {0.1, 0, 0}),
                        *foot = scene.Box({0.04, 0.04, 0.01}, 0.3, {0, 1, 0}),
                        *head = scene.Box({0.15, 0.01, 0.01}, 0.3, {0.15, 1, 0.3});
        scene.Join(scene.Factory()->CreateSliderJoint(ground, jaw), {0, 0, 0}, {1, 0, 0});
        scene.Hinge(jaw, spindle, {0.02, 0, 0}, {1, 0, 0});
        TYVDynScrewJoint* thread = scene.Keep(scene.Factory()->CreateScrewJoint(ground, spindle));
        thread->SetAxisPoint(0.1, 0, 0);
        thread->SetAxisDirection(1, 0, 0);
        thread->SetPitch(pitch);
        scene.solver->AddJoint(thread);
        scene.Hinge(ground, foot, {0, 1, 0}, {0, 0, 1});
        scene.Hinge(foot, head, {0, 1, 0.3}, {0, 1, 0});
        Keyframes keyframes(scene);
        double farthest = 0.0;
        for (double time = step; time < 1.0; time += step) {
            // The jaw is drawn to -0.05 m within 0.5 s and then rests. The foot is turned at speed
            // / arm = 3.33 rad/s, so that its held point, 0.03 m from the axis, goes at the same
            // 0.1 m/s. The two belong to separate mechanisms, and the controller leads both in the
            // same steps.
            const double mouse = -std::min(speed * time, way), now = GetAngleAboutZ(foot), hand = speed / arm * time;
            keyframes.MoveCenter(jaw, {mouse, 0, 0}, force);
            keyframes.MovePoint(foot, {arm * std::cos(now), 1 + arm * std::sin(now), 0},
                                {arm * std::cos(hand), 1 + arm * std::sin(hand), 0}, force);
            scene.Run(step);
            // The error of the angle is multiplied by the arm, so that both errors are lengths and
            // share one bound. The hand turns by more than half a turn within the second, hence
            // the remainder.
            farthest = std::max({farthest, std::abs(scene.Position(jaw).x - mouse),
                                 arm * std::abs(std::remainder(GetAngleAboutZ(foot) - hand, Degrees(360)))});
        }
        EXPECT_LT(farthest, speed * step + 1e-3) << step;  // it may set out a step late
        EXPECT_NEAR(scene.Position(jaw).x, -way, 1e-5) << step;
    }
}

/// The middle of a steering gear's tie rod is dragged beyond its reach. It could turn about its own axis, to no avail.
TEST(Keyframe, SpinsNoRodToNoAvail) {
    for (const double step : {0.001, 0.01, 0.02}) {
        Scene scene({.step = step});
        const Vector inner = {0.3, 0, 0}, outer = {0.58, 0, 0}, pin = {0.6, 0.12, 0};
        // The rod has ball joints at both ends, so nothing stops it from turning about its own
        // axis. Its moment there is 1.3e-5, some 130 times less than across, and so the least
        // effort is enough to make it spin.
        TYVDynRigidBody *ground = scene.Floor(), *rack = scene.Body(nullptr, 2.0, {3e-4, 0.056, 0.056}, {0, 0, 0}),
                        *rod = scene.Body(nullptr, 0.3, {1.3e-5, 1.7e-3, 1.7e-3}, 0.5 * (inner + outer)),
                        *wheel = scene.Body(nullptr, 4.0, {0.06, 0.03, 0.03}, {0.66, 0.12, 0});
        TYVDynCylindricalJoint* rail = scene.Keep(scene.Factory()->CreateCylindricalJoint(ground, rack));
        rail->SetLowerLimit(-0.08, 0.0);
        rail->SetUpperLimit(0.08, 0.0);
        rail->SetLowerRotationLimit(0.0, 0.0);
        rail->SetUpperRotationLimit(0.0, 0.0);
        rail->SetAxis(1, 0, 0);
        scene.solver->AddJoint(rail);
        for (const auto& [a, b, at] : {std::tuple(rack, rod, inner), std::tuple(rod, wheel, outer)}) {
            TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(a, b));
            ball->SetAnchorPoint(at.x, at.y, at.z);
            scene.solver->AddJoint(ball);
        }
        scene.Hinge(ground, wheel, pin, {0, 0, 1});
        Keyframes keyframes(scene);
        const Vector start = scene.Position(rod);
        double fastest = 0.0, former = 0.0;
        for (double time = step; time < 4.0; time += step) {
            const double share = std::clamp(time - 0.5, 0.0, 1.0);
            // In the first half second the hand goes 0.05 m along x, which the rack can follow
            // within its 0.08 m. Then it goes 1 m to the side within a second, far more than the
            // wheel can turn the rod's end, and stays there.
            keyframes.MovePoint(
                rod, scene.Position(rod),
                start + Vector{0.05 * std::min(2.0 * time, 1.0), 0, 0} + share * Vector{-0.19, -1.0, 0});
            scene.Run(step);
            double r[3][3];
            rod->GetRotationMatrix(r);
            // The turn about x, which is along the rod in the beginning. The remainder below keeps
            // a passage from 180 to -180 degrees from looking like a whole turn in one step.
            const double now = std::atan2(r[2][1], r[2][2]);
            fastest = std::max(fastest, std::abs(std::remainder(now - former, Degrees(360))) / step);
            former = now;
        }
        EXPECT_LT(fastest, 0.1) << step;
    }
}

/// The head of a desk lamp, drawn to and fro within its reach by leaps of the hand.
TEST(KeyframeAtOnce, IsFollowedByALampWithSlenderArms) {
    Scene scene({.step = 0.001});
    TYVDynRigidBody *foot = scene.Box({0.06, 0.06, 0.02}, 2.0, {0, 0, 0.02}),
                    *lower = scene.Box({0.01, 0.01, 0.14}, 0.5, {0, 0, 0.2}),
                    *upper = scene.Box({0.14, 0.01, 0.01}, 0.4, {0.15, 0, 0.35}),
                    *head = scene.Box({0.04, 0.04, 0.03}, 0.4, {0.33, 0, 0.31});
    scene.solver->SetCollisionDetectionEnabled(false);
    scene.Hinge(scene.Floor(), foot, {0, 0, 0}, {0, 0, 1});
    scene.Hinge(foot, lower, {0, 0, 0.05}, {0, 1, 0});
    scene.Hinge(lower, upper, {0, 0, 0.35}, {0, 1, 0});
    TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(upper, head));
    ball->SetAnchorPoint(0.3, 0, 0.35);
    scene.solver->AddJoint(ball);
    Keyframes keyframes(scene);
    const Vector start = scene.Position(head);
    for (int i = 0; i < 1000; ++i) {
        // The integer division makes stairs: the share stays the same for 50 steps and then
        // changes by 0.1. It rises to 1 at i = 500 and falls again to 0.1. Each leap of the hand
        // is a tenth of 0.229 m, so 23 mm at once.
        const double share = 1.0 - std::abs(1.0 - 0.1 * (i / 50));
        const Vector hand = start + share * Vector{-0.05, -0.2, -0.1};
        keyframes.MoveCenter(head, hand);
        scene.Run(0.001);
        // The last step before the next leap. So the lamp has 50 ms to cover the 23 mm and to be
        // within 10 mm of the hand; how it gets there is not judged.
        if (i % 50 == 49) {
            EXPECT_NEAR((scene.Position(head) - hand).Norm(), 0.0, 0.01) << i;
        }
    }
}

/// Links on ball joints, which have been dragged out of reach and back. Nothing turns them about their own axes.
TEST(Keyframe, LetsATautChainSwingBack) {
    Scene scene;
    std::vector<TYVDynRigidBody*> links{scene.Floor()};
    scene.solver->SetCollisionDetectionEnabled(false);
    for (int i = 0; i < 4; ++i) {
        links.push_back(scene.Box({0.01, 0.01, 0.07}, 0.3, {0, 0, -0.15 * i - 0.075}));
        TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(links[i], links[i + 1]));
        ball->SetAnchorPoint(0, 0, -0.15 * i);
        scene.solver->AddJoint(ball);
    }
    Keyframes keyframes(scene);
    // The chain is 4 * 0.15 = 0.6 m long. The place aside is 0.50 m from its upper end, so it
    // hangs slack there, and the far one at 1 m draws it taut.
    const Vector end = {0, 0, -0.6}, aside = {0.2, 0.1, -0.45}, far = {1, 0, 0};
    Vector held = end;
    double fastestSpin = 0.0;
    for (int i = 0; i < 900; ++i) {
        const double time = 0.01 * i, first = std::min(time, 1.0), out = std::clamp(time - 1.0, 0.0, 1.0),
                     back = std::clamp(time - 3.5, 0.0, 1.0);
        // The three ways follow each other: aside in the first second, out of reach in the next,
        // and back between 3.5 and 4.5 s. When all shares are 1 the terms cancel and leave the end
        // where it all began. The loop runs for 9 s, so the chain has 4.5 s to calm down.
        const Vector hand = end + first * (aside - end) + out * (far - aside) + back * (end - far);
        keyframes.MovePoint(links.back(), held, hand);
        scene.Run(0.01);
        held = keyframes.GetPoint(0);
        for (std::size_t k = 1; k < links.size(); ++k) {
            Vector spin;
            double r[3][3];
            links[k]->GetAngularVelocity(spin.x, spin.y, spin.z);
            links[k]->GetRotationMatrix(r);
            // The third column of the matrix is the link's own z axis, along which it is long. The
            // product with the angular velocity is the spin about that axis alone; swinging does
            // not count. The floor is entry 0 of the list and is left out.
            fastestSpin = std::max(fastestSpin, std::abs(spin.x * r[0][2] + spin.y * r[1][2] + spin.z * r[2][2]));
        }
    }
    EXPECT_NEAR((held - end).Norm(), 0.0, 0.01);
    EXPECT_LT(fastestSpin, 3.0);
}

/// Near the top, which the hand draws up past its first link: that has to turn far, but the point goes along evenly.
TEST(Keyframe, DrawsAHangingChainUpEvenly) {
    constexpr double half = 0.035, length = 0.08, speed = 0.15;
    for (const double step : {0.01, 1.0 / 60}) {
        Scene scene({.step = step});
        scene.solver->SetCollisionDetectionEnabled(false);
        std::vector<TYVDynRigidBody*> links{scene.Floor()};
        for (int i = 0; i < 6; ++i) {
            links.push_back(scene.Box({0.008, 0.008, half}, 0.07, {0, 0, -length * (i + 0.5)}));
            TYVDynPointToPointJoint* ball =
                scene.Keep(scene.Factory()->CreatePointToPointJoint(links[i], links[i + 1]));
            ball->SetAnchorPoint(0, 0, -length * i);
            scene.solver->AddJoint(ball);
        }
        Keyframes keyframes(scene);
        // The hand holds the second link by its top, a little off its axis, right below the joint
        // with the first. The way is close to a unit vector, so the speed is 0.15 m/s and the
        // point rises by nearly 5 cm in half a second. The first link, 8 cm long, has to swing
        // aside for that.
        const Vector start = {-0.002, 0.001, half - 1.5 * length}, way = {0.47, -0.6, 0.65};
        Vector held = start, gone;
        double longestDetour = 0.0;
        for (double time = step; time < 0.5; time += step) {
            keyframes.MovePoint(links[2], held, start + speed * time * way);
            scene.Run(step);
            // The order counts: first the new point replaces the old one, which is kept in before,
            // then the way between them replaces that of the last step, which is kept in former.
            const Vector before = std::exchange(held, keyframes.GetPoint(0)),
                         former = std::exchange(gone, held - before);
            // Two ways in the same direction add up to their sum and give 0. A point that goes 2
            // mm forth and 2 mm back gives 4 mm. So the value measures jerks and bends in the path
            // without regard to how far the hand is away.
            longestDetour = std::max(longestDetour, gone.Norm() + former.Norm() - (gone + former).Norm());
        }
        EXPECT_LT(longestDetour, 0.001) << step;
    }
}

/// A box on a string of light rods, below a hand that goes down faster than things fall: the string folds.
TEST(Keyframe, IsHeldBackByNothingThatHangsOnIt) {
    constexpr double length = 0.11, way = 0.37;
    for (const double step : {0.005, 0.01, 1.0 / 60}) {
        Scene scene({.step = step});
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynRigidBody *led = scene.Box({0.1, 0.1, 0.01}, 0.2, {}), *last = led;
        // Four rods of 4 g each and then, in the fifth round, the box of 0.2 kg below them. A
        // joint sits at the top of each, so the box hangs by its upper side.
        for (int i = 0; i <= 4; ++i) {
            TYVDynRigidBody* next = i == 4
                                        ? scene.Box({0.02, 0.05, 0.02}, 0.2, {0, 0, -4 * length - 0.02})
                                        : scene.Body(nullptr, 0.004, {4e-6, 4e-6, 4e-8}, {0, 0, -length * (i + 0.5)});
            TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            ball->SetAnchorPoint(0, 0, -length * i);
            scene.solver->AddJoint(ball);
            last = next;
        }
        Keyframes keyframes(scene);
        double farthestOff = 0.0;
        for (double time = step; time < 4.0; time += step) {
            // The hand swings between 0 and -0.37 m. At the top it sets out downwards with 0.5 *
            // 0.37 * 7.7² = 11 m/s², which is more than the 9.81 of a free fall. So the string
            // cannot stay taut, and it must not hold the led box up either.
            const Vector hand = {0.02 * std::sin(3.0 * time), 0, -0.5 * way * (1.0 - std::cos(7.7 * time))};
            keyframes.Place(led, hand, 0.0);
            scene.Run(step);
            farthestOff = std::max(farthestOff, (scene.Position(led) - hand).Norm());
        }
        EXPECT_LT(farthestOff, 0.005) << step;
    }
}

/// A box on four strings of light rods is set down, and the hand goes on: none of the strings folds alone.
TEST(Keyframe, FoldsTheStringsOfALoadThatStands) {
    constexpr double length = 0.1, way = 0.15, half = 0.04;
    constexpr int nbRods = 3;
    for (const double step : {0.005, 0.01, 1.0 / 60, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        // The load stands on the floor, its upper side at 0.08 m, and three rods of 0.1 m make the
        // strings just straight below the led plate at 0.38 m.
        const double top = 2.0 * half + nbRods * length;
        TYVDynRigidBody *led = scene.Box({0.1, 0.1, 0.01}, 0.2, {0, 0, top}),
                        *load = scene.Box({half, half, half}, 0.5, {0, 0, half});
        for (int corner = 0; corner < 4; ++corner) {
            // The two lowest bits of the number choose the corner: 0 is at (-0.04, -0.04), 1 at
            // (0.04, -0.04), 2 at (-0.04, 0.04) and 3 at (0.04, 0.04). The fourth round of the
            // inner loop makes no rod but ties the string to the common load.
            const double x = corner & 1 ? half : -half, y = corner & 2 ? half : -half;
            TYVDynRigidBody* last = led;
            for (int i = 0; i <= nbRods; ++i) {
                TYVDynRigidBody* next =
                    i == nbRods ? load
                                : scene.Body(nullptr, 0.004, {4e-6, 4e-6, 4e-8}, {x, y, top - length * (i + 0.5)});
                TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                ball->SetAnchorPoint(x, y, top - length * i);
                scene.solver->AddJoint(ball);
                last = next;
            }
        }
        Keyframes keyframes(scene);
        double farthestOff = 0.0;
        for (double time = step; time < 4.0; time += step) {
            // The hand goes down by 0.15 m and up again. As the load already stands, each
            // centimetre of it has to go into folding all four strings at once, from a position in
            // which they are straight.
            const Vector hand = {0, 0, top - 0.5 * way * (1.0 - std::cos(3.0 * time))};
            keyframes.Place(led, hand, 0.0);
            scene.Run(step);
            farthestOff = std::max(farthestOff, (scene.Position(led) - hand).Norm());
        }
        EXPECT_LT(farthestOff, 0.015) << step;
    }
}

/// A hand goes down to a load on the floor and up again: in one run in a hundred it stayed where the rope got taut.
TEST(Keyframe, LiftsALoadByARopeThatHasBeenSlack) {
    constexpr double length = 0.1, half = 0.1, step = 0.02, rate = 2.0;
    for (const int nbRods : {5, 6, 7, 8}) {
        for (const double way : {0.12, 0.2, 0.3}) {
            Scene scene({.step = step});
            scene.Floor();
            const double top = 2.0 * half + nbRods * length;
            TYVDynRigidBody *led = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {0, 0, top}),
                            *load = scene.Box({half, half, half}, 5.0, {0, 0, half}), *last = led;
            for (int i = 0; i <= nbRods; ++i) {
                TYVDynRigidBody* next =
                    i == nbRods ? load
                                : scene.Body(nullptr, 0.05, {4e-5, 4e-5, 1e-6}, {0, 0, top - length * (i + 0.5)});
                TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                ball->SetAnchorPoint(0, 0, top - length * i);
                scene.solver->AddJoint(ball);
                last = next;
            }
            Keyframes keyframes(scene);
            // The time ends at three quarters of a period. The hand goes down by the whole way, is
            // back at its first height after half a period, when the rope gets taut, and ends the
            // same way above it.
            for (double time = step; time < 1.5 * std::numbers::pi / rate; time += step) {
                keyframes.Place(led, {0, 0, top - way * std::sin(rate * time)}, 0.0);
                scene.Run(step);
            }
            // The load has to be off the floor by nearly as much as the hand has risen: more than
            // 0.18 m for a way of 0.2 m.
            EXPECT_GT(scene.Position(load).z - half, 0.9 * way) << nbRods << " rods, " << way << " m";
        }
    }
}

/// Six axes without motors, whose hand is led by its pose and carries all that hangs on it.
TEST(KeyframeAtOnce, LeadsAnArmByTheHandExactly) {
    for (const double step : {0.01, 0.02}) {
        Scene scene({.step = step});
        const Vector pins[] = {{0, 0, 0.3},    {0, 0, 0.5},    {0.3, 0, 0.95},
                               {0.5, 0, 0.95}, {0.8, 0, 0.95}, {0.8, 0, 0.85}},
                     x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1}, axes[] = {z, y, y, x, y, z};
        const double masses[] = {8, 6, 4, 2, 1, 0.5};
        TYVDynRigidBody* link = scene.Floor();
        scene.solver->SetCollisionDetectionEnabled(false);
        for (int i = 0; i < 6; ++i) {
            const Vector end = i < 5 ? pins[i + 1] : Vector{0.8, 0, 0.7}, way = end - pins[i];
            // A link is as long as the way between its pins. Where that has no part in x or z, the
            // half side would be 0, so it is at least 0.03. The last link points down, hence the
            // absolute value of z; in x no pin lies behind the one before it.
            TYVDynRigidBody* next = scene.Box({std::max(0.03, way.x / 2), 0.03, std::max(0.03, std::abs(way.z) / 2)},
                                              masses[i], 0.5 * (pins[i] + end));
            scene.Hinge(link, next, pins[i], axes[i]);
            link = next;
        }
        Keyframes keyframes(scene);
        const Vector start = scene.Position(link);
        double farthest = 0.0;
        for (double time = step; time < 7.0; time += step) {
            // The hand goes for 4 s along a curve that starts at the present place, as all three
            // terms are 0 at s = 0. Then it stands for 3 s. The turn about z goes along with it,
            // so all six freedoms of the arm are prescribed at once.
            const double s = std::min(time, 4.0);
            const Vector hand = start + Vector{0.15 * (std::cos(s) - 1), 0.25 * std::sin(s), 0.15 * std::sin(2 * s)};
            keyframes.Place(link, hand, 0.5 * std::sin(s));
            scene.Run(step);
            farthest = std::max(farthest, (scene.Position(link) - hand).Norm());
        }
        double r[3][3];
        link->GetRotationMatrix(r);
        EXPECT_LT(farthest, 0.005) << step;
        // These are the level parts of the hand's own z axis. They are 0 when it points straight
        // up, whatever its turn about z.
        EXPECT_LT(std::hypot(r[0][2], r[1][2]), 1e-3) << step;  // it ends upright
    }
}

/// The wrist is light, and the arm behind it heavy. The hand neither tilts on the way, which takes a tenth of a second,
/// nor swings out when it is there.
TEST(Keyframe, KeepsTheHandOfAnArmLevelOnAQuickWay) {
    for (const double step : {0.001, 0.01, 1.0 / 60.0}) {
        Scene scene({.step = step});
        scene.solver->SetCollisionDetectionEnabled(false);
        const Vector x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1};
        const struct {
            Vector half;
            double mass;
            Vector at, pin, axis;
        } links[] = {{{0.06, 0.06, 0.05}, 4.0, {0, 0, 0.35}, {0, 0, 0.3}, z},
                     {{0.04, 0.04, 0.2}, 4.0, {0, 0, 0.6}, {0, 0, 0.4}, y},
                     {{0.1, 0.03, 0.03}, 2.0, {0.1, 0, 0.8}, {0, 0, 0.8}, y},
                     {{0.1, 0.03, 0.03}, 1.5, {0.3, 0, 0.8}, {0.2, 0, 0.8}, x},
                     {{0.02, 0.02, 0.05}, 0.7, {0.4, 0, 0.75}, {0.4, 0, 0.8}, y},
                     {{0.02, 0.02, 0.025}, 0.5, {0.4, 0, 0.675}, {0.4, 0, 0.7}, z}};
        TYVDynRigidBody* hand = scene.Floor();
        for (const auto& link : links) {
            TYVDynRigidBody* next = scene.Box(link.half, link.mass, link.at);
            scene.Hinge(hand, next, link.pin, link.axis);
            hand = next;
        }
        Keyframes keyframes(scene);
        const Vector start = scene.Position(hand), way = {0.1, 0.2, -0.15};
        double leastCosine = 1.0;
        for (double time = step; time < 1.0; time += step) {
            // The way is 0.269 m long and is gone at 3 m/s, so in 0.09 s. At steps of 1/60 s that
            // is hardly six targets. For the rest of the second the hand stands.
            keyframes.Place(hand, start + std::min(3.0 * time / way.Norm(), 1.0) * way, 0.0);
            scene.Run(step);
            double r[3][3];
            hand->GetRotationMatrix(r);
            // The three diagonal entries are the cosines of the angles between the body's axes and
            // those of the world. The least of all steps is kept, so none of the axes may have
            // been more than 3 degrees off at the end of a step, which means above 0.9986.
            leastCosine = std::min({leastCosine, r[0][0], r[1][1], r[2][2]});
        }
        EXPECT_GT(leastCosine, std::cos(Degrees(3))) << step;
    }
}

/// Links of a chain between end stops that hold them away from the hand: it whips round nothing.
TEST(Keyframe, LeadsChainsCalmlyToWhereTheyCannotGo) {
    struct Hand {
        int link;
        Vector way, sway;
    };
    for (const Hand& hand : {Hand{1, {0.8, -0.16, 1.15}, {-0.25, -0.06, -0.09}},
                             {2, {-0.01, -0.07, 0.8}, {0.05, -0.28, 0.13}},
                             {1, {0.4, -0.37, 1.02}, {-0.24, -0.16, 0.24}}}) {
        for (const double step : {0.005, 1.0 / 60}) {
            // The moment of a box of 0.3 kg that is 0.2 m long and 0.05 m wide, by m (a² + b²) /
            // 12: 0.0025 is 0.05². The same value is used for all three axes.
            constexpr double length = 0.2, moment = 0.3 * (length * length + 0.0025) / 12.0;
            Scene scene({.step = step});
            std::vector<TYVDynRigidBody*> links{scene.Floor()};
            for (int i = 0; i < 8; ++i) {
                links.push_back(scene.Body(nullptr, 0.3, {moment, moment, moment}, {0, 0, -length * (i + 0.5)}));
                // The axes alternate between x and y, and each hinge may turn by 1.2 rad to either
                // side. So a link can turn freely in no direction, and many of the stops come into
                // play when the hand goes up beyond the pin.
                TYVDynHingeJoint* hinge = scene.Hinge(links[i], links[i + 1], {0, 0, -length * i},
                                                      i % 2 == 0 ? Vector{1, 0, 0} : Vector{0, 1, 0});
                hinge->SetLowerLimit(-1.2, 0.0);
                hinge->SetUpperLimit(1.2, 0.0);
            }
            Keyframes keyframes(scene);
            TYVDynRigidBody* led = links[hand.link + 1];
            const Vector start = scene.Position(led);
            double fastest = 0.0;
            for (double time = step; time < 4.0; time += step) {
                const double u = std::min(time / 2.0, 1.0);
                // The entry 0 is the floor, so a link number of 1 means the second link. The way
                // is run smoothly within 2 s. The sway is 0 at the beginning by its sine and 0 at
                // the end by the factor 1 - u, so the path starts and ends where the way says.
                keyframes.MoveCenter(
                    led, start + u * u * (3.0 - 2.0 * u) * hand.way + (1.0 - u) * std::sin(4.0 * u) * hand.sway);
                scene.Run(step);
                for (const TYVDynRigidBody* link : links)
                    fastest = std::max(fastest, scene.Velocity(link).Norm());
            }
            EXPECT_LT(fastest, 15.0) << hand.link << ", step " << step;
        }
    }
}

TEST(Keyframe, TakesADrawerAlongByItsLightHandle) {
    Scene scene;
    TYVDynRigidBody *drawer = scene.Box({0.2, 0.2, 0.1}, 20.0, {}), *handle = scene.Box({0.01, 0.05, 0.01}, 0.02, {});
    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(drawer, handle)));
    TYVDynSliderJoint* slider = scene.Keep(scene.Factory()->CreateSliderJoint(scene.Floor(), drawer));
    slider->SetAxis(1, 0, 0);
    scene.solver->AddJoint(slider);
    Keyframes keyframes(scene);
    for (int i = 1; i <= 200; ++i) {
        // The handle weighs a thousandth of the drawer. The hand goes 0.4 m in 1 s and then waits
        // for another second. The drawer has to be as far as the hand in the end, so the pull must
        // be measured by what hangs on the handle and not by its own 20 g.
        keyframes.MovePoint(handle, scene.Position(handle), {0.004 * std::min(i, 100), 0, 0});
        scene.Run(0.01);
    }
    EXPECT_NEAR(scene.Position(drawer).x, 0.4, 1e-3);
}

/// It takes 29 N at most, also where each target has to do for several steps. What the hand would have of a drawer that
/// leaves its guide does not count.
TEST(Keyframe, KeepsADrawerUnderTheMouseWithAllTheForceThatItTakes) {
    struct Case {
        double force, beside, longestStep = 0.01;
    };
    for (const auto& [force, beside, longestStep] :
         {Case{32.0, 0.0}, Case{32.0, 0.0, 0.005}, Case{32.0, 0.0, 0.001}, Case{100.0, 0.0}, Case{whateverItTakes, 0.0},
          Case{40.0, 0.1}, Case{whateverItTakes, 0.1}}) {
        Scene scene({.gravity = {}, .step = 0.01});
        scene.solver->SetMaxTimeStep(longestStep);
        TYVDynRigidBody* drawer = scene.Box({0.1, 0.1, 0.05}, 10.0, {});
        TYVDynSliderJoint* slider = scene.Keep(scene.Factory()->CreateSliderJoint(scene.Floor(), drawer));
        slider->SetAxis(1, 0, 0);
        scene.solver->AddJoint(slider);
        Keyframes keyframes(scene);
        double farthest = 0.0;
        for (int i = 1; i <= 200; ++i) {
            // The polynomial starts and ends without speed and without acceleration. Its greatest
            // acceleration is 5.77, times the 0.5 m this is 2.89 m/s², and 10 kg need 28.9 N for
            // that. So 32 N leave about 3 N to spare, and a hand that wasted part of its force
            // would fall behind.
            const double t = std::min(0.01 * i, 1.0), x = 0.5 * t * t * t * (10.0 - 15.0 * t + 6.0 * t * t);
            // In two of the cases the target lies 0.1 m beside the guide. The error is measured
            // along x alone, so that share of the pull, which the guide swallows, must not be
            // taken from the force along it.
            keyframes.MovePoint(drawer, scene.Position(drawer), {x, beside, 0}, force);
            scene.Run(0.01);
            farthest = std::max(farthest, std::abs(scene.Position(drawer).x - x));
        }
        EXPECT_LT(farthest, 1e-3) << force << " N, " << beside << ", " << longestStep << " s";
    }
}

/// Whatever it is held by, while the hand goes on behind the wall.
TEST(Keyframe, RestsAtAWall) {
    for (const Vector& grip : {Vector{0, 0, 0}, Vector{0.1, 0.1, 0.1}}) {
        for (const double step : {0.002, 0.01}) {
            Scene scene({.step = step});
            scene.Floor();
            scene.Box({0.5, 1, 1}, 1.0, {1.1, 0, 1})->SetFixed(true);
            TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 2.0, {0, 0, 0.1});
            Keyframes keyframes(scene);
            // The grip is the centre or a corner of the box. By the corner the pull acts off the
            // centre and would turn the box against floor and wall, which must not make it fast
            // either.
            const Vector start = Vector{0, 0, 0.1} + grip;
            Vector held = start;
            double fastest = 0.0, farthest = 0.0;
            for (double time = step; time < 4.0; time += step) {
                keyframes.MovePoint(box, held, start + Vector{std::min(time, 1.2), 0, 0});
                scene.Run(step);
                held = keyframes.GetPoint(0);
                fastest = std::max(fastest, scene.Velocity(box).Norm());
                farthest = std::max(farthest, scene.Position(box).x);
            }
            // The wall begins at 1.1 - 0.5 = 0.6, and the box reaches 0.1 m, so its centre stops
            // at 0.5. The hand goes on to 1.2, 0.7 m farther, and 2.8 s remain for the box to come
            // to rest.
            EXPECT_LT(farthest, 0.52);
            EXPECT_LT(fastest, 5.0);
            EXPECT_LT(scene.Velocity(box).Norm(), 0.01);
        }
    }
}

/// A slender box that rebounds from a wall not much thicker than itself comes back to lie on it, with all its corners.
TEST(KeyframeAtOnce, PressesASlenderBoxOntoAWall) {
    for (const double restitution : {0.2, 0.5}) {
        Scene scene({.step = 0.01});
        TYVDynMaterial* material = scene.Keep(scene.Factory()->CreateMaterial(restitution, 0.5));
        TYVDynRigidBody *wall = scene.Box({0.03, 0.3, 0.4}, 1.0, {0.33, 0, 0.4}),
                        *box = scene.Box({0.01, 0.01, 0.045}, 0.1, {0, 0, 0.6});
        wall->SetFixed(true);
        wall->SetMaterial(material);
        box->SetMaterial(material);
        Keyframes keyframes(scene);
        double farthest = 0.0;
        for (double share = 0.0; share < 1.0; share += 0.037) {
            // The hand goes about 15 mm in x with each step and ends at 0.41, which is behind the
            // far side of the wall at 0.36. So a box that followed it blindly would come through.
            keyframes.Place(box, Vector{0, 0, 0.6} + share * Vector{0.41, 0, -0.35}, 0.0);
            scene.Run(0.01);
            farthest = std::max(farthest, scene.Position(box).x);
        }
        // The near side of the wall is at 0.30, and the box is 0.01 m from its centre to its side.
        // Lying flat it is at 0.29, and 2 mm of depth are allowed.
        EXPECT_LT(farthest, 0.292) << restitution;
    }
}

/// A tray of three boards, which may be one body: while the box glides over the floor, it meets both walls.
TEST(KeyframeAtOnce, RestsInTheCornerOfATray) {
    const std::pair<Vector, Vector> boards[] = {
        {{0.3, 0.3, 0.01}, {0, 0, -0.01}}, {{0.01, 0.3, 0.1}, {0.31, 0, 0.08}}, {{0.32, 0.01, 0.1}, {0, 0.31, 0.08}}};
    constexpr double slant = 0.002;  // of the hand, in radians
    // Where the centre of the box is when it touches all three boards: the walls begin at 0.3 and
    // the floor is at 0, so that is (0.26, 0.284, 0.0164).
    const Vector half = {0.04, 0.016, 0.0164}, corner = {0.3 - half.x, 0.3 - half.y, half.z};
    for (const bool isMesh : {false, true}) {
        for (const double speed : {0.1, 0.3, 1.0}) {
            for (const double step : {0.01, 1.0 / 60}) {
                Scene scene({.step = step});
                std::vector<double> vertices;
                std::vector<int> triangles;
                TYVDynCompound* tray = scene.Factory()->CreateCompound(3);
                for (const auto& [size, at] : boards) {
                    const double place[] = {at.x, at.y, at.z}, upright[] = {0, 0, 0, 1};
                    tray->AddPart(scene.Keep(scene.Factory()->CreateBox(size.x, size.y, size.z)), place, upright,
                                  nullptr);
                    Scene::AddBlock(at - size, at + size, vertices, triangles);
                }
                // As a mesh the tray is built from the same boards by their two opposite corners,
                // and the compound is put 1 m lower, where it is in nobody's way.
                scene.Body(tray, 1.0, {1.0, 1.0, 1.0}, {0, 0, isMesh ? -1.0 : 0.0})->SetFixed(true);
                if (isMesh) scene.Surface(vertices, triangles);
                // The hand aims 3 cm and 6 cm beyond the two walls and 4 cm below the floor. So
                // the box meets the floor at once, and the walls one after the other as it goes
                // on.
                const Vector start = {0.07, 0, half.z}, way = corner + Vector{0.03, 0.06, -0.04} - start;
                TYVDynRigidBody* box = scene.Box(half, 0.1, start);
                Keyframes keyframes(scene);
                double deepest = 0.0;
                for (double gone = 0.0; gone < way.Norm(); gone += speed * step) {
                    keyframes.Place(box, start + gone / way.Norm() * way, slant);
                    scene.Run(step);
                    const Vector beyond = scene.Position(box) - corner;
                    // Beyond the corner is too far in x and y, but too low in z, hence the sign.
                    // The slant of 0.002 rad widens the box by less than 0.1 mm, so it fits within
                    // the 1 mm.
                    deepest = std::max({deepest, beyond.x, beyond.y, -beyond.z});
                }
                EXPECT_LT(deepest, 0.001) << isMesh << ", " << speed << " m/s, steps of " << step << " s";
                EXPECT_LT((scene.Position(box) - corner).Norm(), 0.001);
            }
        }
    }
}

/// If the hand pressed on, what is light would shoot out, and the body leap after it.
TEST(Keyframe, RestsAtLooseThingsBeforeAWall) {
    for (const double mass : {0.01, 1.0}) {
        for (const double step : {0.001, 0.01}) {
            Scene scene({.step = step});
            scene.Floor();
            scene.Box({0.5, 1, 1}, 1.0, {1.5, 0, 1})->SetFixed(true);
            TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
            TYVDynRigidBody* const loose[] = {scene.Box({0.1, 0.1, 0.1}, mass, {0.4, 0, 0.1}),
                                              scene.Box({0.1, 0.1, 0.1}, mass, {0.7, 0, 0.1})};
            Keyframes keyframes(scene);
            double fastest = 0.0;
            for (double time = step; time < 2.0; time += step) {
                keyframes.MoveCenter(box, {std::min(time, 1.0), 0, 0.1});
                scene.Run(step);
                for (const TYVDynRigidBody* one : {box, loose[0], loose[1]})
                    fastest = std::max(fastest, scene.Velocity(one).Norm());
            }
            EXPECT_LT(fastest, 3.0);
            // The wall begins at x = 1. Packed against it, the loose boxes have their centres at
            // 0.9 and 0.7 and the led one at 0.5. The hand is at 1.0 by then, half a metre
            // farther, and must neither press the light ones out nor draw the box on.
            EXPECT_NEAR(scene.Position(box).x, 0.5, 0.02);
        }
    }
}

/// One that is held over the edge of a table, by a mouse that is a little lower than it can go, and one that is drawn
/// down by its side.
TEST(Keyframe, TipsBlocksOverTowardsTheMouseAndHoldsThemStill) {
    constexpr double speed = 0.5;
    struct Case {
        Vector half, start, grip, mouse;
        // How far the held point stays from the mouse at best. In the first case the mouse is 3.1
        // mm lower than the point can go.
        double beyond;  // its reach
    };
    for (const auto& [half, start, grip, mouse, beyond] :
         {Case{{0.025, 0.068, 0.045}, {-0.107, 0, 0.045}, {-0.008, 0.055, -0.007}, {0.014, -0.044, 0.032}, 0.0031},
          Case{{0.04, 0.027, 0.079}, {-0.5, 0, 0.079}, {-0.019, -0.027, 0.023}, {-0.485, 0.025, 0.063}, 0.0}}) {
        for (const bool inJointCoordinates : {false, true}) {
            for (const double step : {0.01, 1.0 / 60}) {
                Scene scene({.step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                scene.Box({0.5, 0.5, 0.02}, 1.0, {-0.5, 0, -0.02})->SetFixed(true);
                // The volume is eight times the product of the half sides, so 4800 means 600 kg
                // for a cubic metre; the first block has 0.37 kg.
                TYVDynRigidBody* block = scene.Box(half, 4800.0 * half.x * half.y * half.z, start);
                Keyframes keyframes(scene);
                const Vector from = start + grip, way = mouse - from;
                Vector held = from;
                double farthest = 0.0;
                for (double time = step; time < 2.5; time += step) {
                    keyframes.MovePoint(block, held, from + std::min(speed * time / way.Norm(), 1.0) * way, 40.0);
                    scene.Run(step);
                    const Vector before = std::exchange(held, keyframes.GetPoint(0));
                    // By 1.5 s the hand has long arrived. From then on the way of the held point
                    // in a step counts, and less than 0.1 mm is allowed, so a block that rocks
                    // about an edge of the table is found even if it is near the mouse.
                    if (time > 1.5) farthest = std::max(farthest, (held - before).Norm());
                }
                EXPECT_LT((held - mouse).Norm(), beyond + 5e-4)
                    << start.x << ", " << inJointCoordinates << ", " << step;
                EXPECT_LT(farthest, 1e-4) << start.x << ", " << inJointCoordinates << ", " << step;
            }
        }
    }
}

/// The mouse has drawn it down onto that first, and so has tilted it.
TEST(Keyframe, LeadsABoxAwayFromALooseOneOnWhichItLies) {
    constexpr double step = 0.01, speed = 0.5;
    struct Case {
        Vector grip, down, away;
    };
    for (const auto& [grip, down, away] : {Case{{-0.01, 0, 0.04}, {0.12, 0.07, -0.03}, {0.37, -0.12, 0.04}},
                                           Case{{-0.03, -0.02, 0.04}, {0.03, -0.04, -0.04}, {0.29, 0.36, 0.06}},
                                           Case{{0.01, -0.06, 0.06}, {-0.02, -0.13, -0.02}, {-0.12, 0.39, 0.1}},
                                           Case{{-0.01, 0.03, 0.04}, {0.06, 0.13, -0.03}, {-0.09, 0.2, 0.03}}}) {
        Scene scene({.step = step});
        scene.Floor();
        scene.Box({0.1, 0.1, 0.1}, 4.0, {0, 0, 0.1});
        // The lower box is 0.2 m high and the upper one reaches 0.06 m down, so at 0.26 it lies
        // right on the other. Both ways of a case are counted from this place and not from each
        // other.
        const Vector start = Vector{0, 0, 0.26} + grip;
        TYVDynRigidBody* box = scene.Box({0.08, 0.08, 0.06}, 1.5, {0, 0, 0.26});
        Keyframes keyframes(scene);
        Vector held = start, mouse = start;
        for (const Vector& to : {start + down, start + away}) {
            const Vector from = mouse, way = to - from;
            // The 0.25 m on top are no way: the share stays at 1 and the mouse waits for 0.25 /
            // 0.5 = 0.5 s at each of the two places. In the first of these pauses the box lies
            // pressed onto the other, in the second it has to come to the mouse.
            for (double gone = 0.0; gone < way.Norm() + 0.25; gone += speed * step) {
                mouse = from + std::min(gone / way.Norm(), 1.0) * way;
                keyframes.MovePoint(box, held, mouse);
                scene.Run(step);
                held = keyframes.GetPoint(0);
            }
        }
        EXPECT_LT((held - mouse).Norm(), 0.01) << grip.x;
    }
}

/// By its lid, over the edge of a table and down beside that.
TEST(Keyframe, HangsNoChestUpOnTheEdgeOfATable) {
    constexpr double thick = 0.004, speed = 0.64;
    const Vector half = {0.14, 0.075, 0.078}, start = {-0.233, 0, half.z}, lid = {0.142, 0.079, thick};
    const std::pair<Vector, Vector> boards[] = {{{half.x, half.y, thick}, {0, 0, thick - half.z}},
                                                {{thick, half.y, half.z}, {half.x - thick, 0, 0}},
                                                {{thick, half.y, half.z}, {thick - half.x, 0, 0}},
                                                {{half.x, thick, half.z}, {0, half.y - thick, 0}},
                                                {{half.x, thick, half.z}, {0, thick - half.y, 0}}};
    for (const double step : {0.01, 1.0 / 60}) {
        Scene scene({.step = step});
        scene.Box({0.5, 0.5, 0.02}, 1.0, {-0.5, 0, -0.02})->SetFixed(true);
        TYVDynCompound* open = scene.Factory()->CreateCompound(5);
        for (const auto& [size, at] : boards) {
            const double place[] = {at.x, at.y, at.z}, upright[] = {0, 0, 0, 1};
            open->AddPart(scene.Keep(scene.Factory()->CreateBox(size.x, size.y, size.z)), place, upright, nullptr);
        }
        // The lid lies 0.2 mm above the rim, so that it does not touch in the beginning. It is 2
        // mm longer than the chest to one side, and this shift puts its rear edge exactly above
        // that of the chest, where the hinge is. The grip is on its long side, near the front.
        const Vector above = start + Vector{lid.x - half.x, 0, half.z + thick + 2e-4}, grip = {0.11, lid.y, 0};
        TYVDynRigidBody *chest = scene.Body(open, 1.2, {0.006, 0.012, 0.012}, start),
                        *cover = scene.Box(lid, 0.2, above);
        scene.Hinge(chest, cover, start + Vector{-half.x, 0, half.z}, {0, 1, 0});
        Keyframes keyframes(scene);
        // The table ends at x = 0 and its top is at z = 0. The mouse ends beyond that edge and
        // 0.13 m below the top, so the chest that hangs on the lid has to be drawn over the edge
        // and must not stay there.
        const Vector mouse = {0.1035, -0.0057, -0.1294}, from = above + grip, way = mouse - from;
        Vector held = from;
        for (double time = step; time < 3.0; time += step) {
            keyframes.MovePoint(cover, held, from + std::min(speed * time / way.Norm(), 1.0) * way);
            scene.Run(step);
            held = keyframes.GetPoint(0);
        }
        EXPECT_LT((held - mouse).Norm(), 0.002) << step;
    }
}

/// By whichever point the hand presses it down, it tips over at most once, as fast as the hand, and does not sink in.
TEST(KeyframeAtOnce, PressesABoxOntoATableCalmly) {
    const Vector half = {0.04, 0.03, 0.04}, start = {0, 0, 0.04};
    for (const double step : {0.001, 0.01}) {
        for (const Vector& grip : {Vector{0, 0, 0}, {0, 0, 0.04}, {0.04, 0, 0}, {0.04, 0, 0.04}, {0.04, 0.03, 0.04}}) {
            for (const Vector& way : {Vector{0, 0, -1}, {-0.53, 0, -0.85}, {0.82, 0.41, -0.41}}) {
                Scene scene({.step = step});
                scene.Box({2, 2, 0.02}, 1.0, {0, 0, -0.02})->SetFixed(true);
                TYVDynRigidBody* box = scene.Box(half, 0.9, start);
                Keyframes keyframes(scene);
                Vector held = start + grip;
                double fastest = 0.0, lowest = 0.0;
                for (double time = step; time < 1.5; time += step) {
                    // The ways are about unit vectors, so the hand goes at 1 m/s for 0.6 s and
                    // ends far inside the table or beyond it. For the remaining 0.9 s it stays
                    // there, and the box has to come to rest under its pull.
                    keyframes.MovePoint(box, held, start + grip + std::min(time, 0.6) * way);
                    scene.Run(step);
                    held = keyframes.GetPoint(0);
                    Vector spin;
                    box->GetAngularVelocity(spin.x, spin.y, spin.z);
                    fastest = std::max(fastest, spin.Norm());
                    double r[3][3];
                    box->GetRotationMatrix(r);
                    // Height of the lowest corner. The third row of the matrix holds how much each
                    // of the body's axes points up or down, and the absolute values choose the
                    // corner that is lowest. Upright that is 0.04 below the centre; tilted by 45
                    // degrees about y it is 0.707 * 0.08 = 0.057.
                    lowest = std::min(lowest, scene.Position(box).z - std::abs(r[2][0]) * half.x -
                                                  std::abs(r[2][1]) * half.y - std::abs(r[2][2]) * half.z);
                }
                EXPECT_LT(fastest, 45.0);
                EXPECT_GT(lowest, -0.005);
                EXPECT_LT(scene.Velocity(box).Norm(), 0.01);
            }
        }
    }
}

/// Near one of its corners, which the mouse draws below the table: on that, it would come nearer by tipping over to
/// either side, as far as those corners tell that lie on it already. It does not go to and fro, either, while the mouse
/// goes on.
TEST(KeyframeAtOnce, HoldsABoxStillThatIsPressedOntoATable) {
    const Vector half = {0.06, 0.048, 0.036};
    struct Case {
        Vector grip, way;
        double step;
    };
    for (const auto& [grip, way, step] : {Case{{0.0359, -0.048, -0.0334}, {-0.16, -0.47, -0.87}, 0.01},
                                          Case{{-0.06, 0.0332, -0.0336}, {-0.08, -0.49, -0.87}, 1.0 / 60},
                                          Case{{0.06, 0.046, -0.0181}, {-0.08, -0.49, -0.87}, 0.01},
                                          Case{{0.06, 0.0307, -0.0326}, {-0.50, -0.05, -0.87}, 0.01}}) {
        Scene scene({.step = step});
        scene.Box({1, 1, 0.025}, 1.0, {0, 0, -0.025})->SetFixed(true);
        TYVDynRigidBody* box = scene.Box(half, 0.5, {0, 0, half.z});
        // The box first lies alone for 20 steps, so that its contacts with the table exist before
        // the hand begins to draw.
        scene.Run(20 * step);
        Keyframes keyframes(scene);
        const Vector start = Vector{0, 0, half.z} + grip;
        Vector held = start, gone;
        double farthest = 0.0, longestDetour = 0.0;
        for (double time = step; time < 2.5; time += step) {
            keyframes.MovePoint(box, held, start + std::min(0.2 * time, 0.1) * way);
            scene.Run(step);
            const Vector before = std::exchange(held, keyframes.GetPoint(0)),
                         former = std::exchange(gone, held - before);
            // The hand goes at 0.2 m/s for half a second and then stands 0.1 m farther on. What
            // still moves after 1.5 s does so by itself. The detour is watched from the beginning,
            // as the box must not go to and fro on the way either.
            if (time > 1.5) farthest = std::max(farthest, gone.Norm());
            longestDetour = std::max(longestDetour, gone.Norm() + former.Norm() - (gone + former).Norm());
        }
        EXPECT_LT(farthest, 5e-4) << step;
        EXPECT_LT(longestDetour, 0.002) << step;
    }
}

/// By a point above its middle, which comes to rest below that. Rolling takes no round side into the table.
TEST(Keyframe, HoldsRoundThingsStillOnATable) {
    for (const bool isBall : {true, false}) {
        for (const double force : {50.0, whateverItTakes}) {
            Scene scene({.step = 1.0 / 60});
            scene.Floor();
            TYVDynRigidBody* body =
                isBall ? scene.Ball(0.04, 0.7, {0, 0, 0.04}) : scene.Capsule(0.05, 0.04, 0.7, {0, 0, 0.04});
            // A quarter turn about x, since sin 45° = cos 45° = sqrt(0.5). For the ball it changes
            // nothing that can be seen; the capsule is laid down by it.
            const double lying[] = {std::sqrt(0.5), 0.0, 0.0, std::sqrt(0.5)};
            body->SetOrientation(lying);
            Keyframes keyframes(scene);
            Vector held = {0, 0, 0.06};
            for (int i = 1; i <= 120; ++i) {
                const double share = std::min(i / 30.0, 1.0);
                keyframes.MovePoint(body, held, {0.2 * share, 0, 0.06 - 0.11 * share}, force);
                scene.Run(1.0 / 60);
                held = keyframes.GetPoint(0);
            }
            // The point is 0.02 m from the middle, which stays at a height of 0.04. The mouse ends
            // at 0.06 - 0.11 = -0.05, below the table, so the best that rolling can do is to bring
            // the point right below the middle, to 0.02.
            EXPECT_LT((held - Vector{0.2, 0, 0.02}).Norm(), 1e-3) << isBall << ", " << force << " N";
            EXPECT_LT(scene.Velocity(body).Norm(), 0.01) << isBall << ", " << force << " N";
        }
    }
}

/// By its top, which the hand draws below the table: it would come nearer by tipping over, but slides on first.
TEST(KeyframeAtOnce, DragsABoxOverATableWithoutLeaps) {
    for (const double end : {0.05, 0.15, 0.4}) {
        Scene scene({.step = 0.01});
        scene.Box({1.5, 1.5, 0.05}, 1.0, {0, 0, -0.05})->SetFixed(true);
        TYVDynRigidBody* box = scene.Box({0.02, 0.02, 0.03}, 0.1, {0, 0, 0.03});
        Keyframes keyframes(scene);
        const Vector top = {0, 0, 0.06}, way = Vector{end, 0, -0.05} - top;
        Vector held = top, former = scene.Position(box);
        double farthest = 0.0;
        for (double gone = 0.003; gone < way.Norm(); gone += 0.003) {
            keyframes.MovePoint(box, held, top + gone / way.Norm() * way);
            scene.Run(0.01);
            held = keyframes.GetPoint(0);
            // The hand goes 3 mm a step. The centre of the box may go up to 10 mm, as it falls
            // over at some time, but a box that was set on its side within one step would go
            // farther.
            farthest = std::max(farthest, (scene.Position(box) - former).Norm());
            former = scene.Position(box);
        }
        EXPECT_LT(farthest, 0.01) << end;
    }
}

/// By an edge of one, below the table: they would come nearer by standing up on another edge. However far they go for
/// that, none goes farther than in the step before by more than the hand does in one.
TEST(Keyframe, DragsHingedPlatesOverATableWithoutLeaps) {
    constexpr double step = 1.0 / 60, speed = 1.0, high = 0.005;
    for (int direction = 0; direction < 12; ++direction) {
        Scene scene({.step = step});
        scene.Box({1.0, 1.0, 0.05}, 1.0, {0, 0, -0.05})->SetFixed(true);
        TYVDynRigidBody *one = scene.Box({0.063, 0.108, high}, 0.4, {-0.065, 0, high}),
                        *other = scene.Box({0.09, 0.108, high}, 0.5, {0.092, 0, high});
        scene.Hinge(one, other, {0, 0, high}, {0, 1, 0});
        Keyframes keyframes(scene);
        const double angle = Degrees(30.0 * direction);
        // The hand holds the middle of one long side and goes in one of twelve directions around
        // the circle, at the same time down into the table by 0.3 of that. So for some directions
        // the plates are pushed over their held edge, and for others drawn behind it.
        const Vector edge = {-0.065, -0.108, high}, way = {std::cos(angle), std::sin(angle), -0.3};
        Vector held = edge;
        struct {
            TYVDynRigidBody* body;
            Vector place;
            double way = 0.0;
        } plates[] = {{one, scene.Position(one)}, {other, scene.Position(other)}};
        double leap = 0.0;
        for (double gone = speed * step; gone < 0.2; gone += speed * step) {
            keyframes.MovePoint(one, held, edge + gone * way);
            scene.Run(step);
            held = keyframes.GetPoint(0);
            for (auto& plate : plates) {
                const Vector former = std::exchange(plate.place, scene.Position(plate.body));
                // The way of this step replaces that of the last one, and only the growth counts.
                // A plate may go fast for a while if it has got there gradually; one that stood
                // and then goes 17 mm or more in a step has leapt.
                const double formerWay = std::exchange(plate.way, (plate.place - former).Norm());
                leap = std::max(leap, plate.way - formerWay);
            }
        }
        EXPECT_LT(leap, speed * step) << 30 * direction << " degrees";
    }
}

/// It goes on after the blow that throws the second one at the next: they meet within the step.
TEST(KeyframeAtOnce, PushesARowOfLooseBoxesOverATable) {
    for (const auto& [step, speed] : {std::pair(0.01, 3.0), {0.02, 3.0}, {0.02, 1.0}, {0.0167, 1.0}}) {
        Scene scene({.restitution = 0.5, .step = step});
        scene.Floor();
        std::vector<TYVDynRigidBody*> row;
        for (int i = 0; i < 4; ++i)
            row.push_back(scene.Box({0.02, 0.02, 0.03}, 0.1, {0.07 * i, 0, 0.03}));
        Keyframes keyframes(scene);
        double nearest = HUGE_VAL;
        for (double way = speed * step; way < 0.4; way += speed * step) {
            keyframes.Place(row[0], {way, 0, 0.03}, 0.0);
            scene.Run(step);
            for (std::size_t i = 1; i < row.size(); ++i)
                nearest = std::min(nearest, scene.Position(row[i]).x - scene.Position(row[i - 1]).x);
        }
        // Centres are 0.04 m apart when two boxes touch, so less than 3 mm of overlap is allowed.
        // Only neighbours are compared, as boxes in a row cannot pass each other without that
        // being seen there first.
        EXPECT_GT(nearest, 0.037) << step << " s, " << speed << " m/s";
    }
}

/// v' = V + e (V + v), wherever within the step and on the racket they meet.
TEST(Keyframe, ReturnsBallsAsARacketThatGoesOn) {
    constexpr double speed = 2.3, speedOfBall = 8.8, restitution = 0.3;
    for (const double step : {0.001, 0.01}) {
        for (const double aside : {0.0, 0.05}) {
            for (const double early : {0.0, 0.3, 0.6, 0.9}) {
                Scene scene({.gravity = {0, 0, 0}, .friction = 0.0, .restitution = restitution, .step = step});
                TYVDynRigidBody *racket = scene.Box({0.01, 0.13, 0.13}, 0.3, {}),
                                *ball = scene.Ball(0.03, 0.06, {2.0 - early * step * speedOfBall, aside, 0});
                scene.SetVelocity(ball, {-speedOfBall, 0, 0});
                Keyframes keyframes(scene);
                double farthest = 0.0;
                for (int i = 1; i * step < 0.3; ++i) {
                    keyframes.Place(racket, {speed * i * step, 0, 0}, 0.0);
                    scene.Run(step);
                    const double missed = std::abs(scene.Position(racket).x - speed * i * step);
                    if (i * step > 0.15) farthest = std::max(farthest, missed);  // once it is on its way
                }
                // The hand keeps the racket's speed whatever hits it, so it acts as a body of
                // endless mass: 2.3 + 0.3 * (2.3 + 8.8) = 5.63 m/s. Its own 0.3 kg must not enter,
                // or the ball would come back slower.
                const double wanted = speed + restitution * (speed + speedOfBall);
                EXPECT_NEAR(scene.Velocity(ball).x, wanted, 0.01 * wanted) << step << " s, " << aside << " m aside";
                EXPECT_LT(farthest, 0.02 * speed * step) << step << " s";
            }
        }
    }
}

/// However fast the hand goes: what has struck the wall is still on its way back, and tilted, when the next one comes.
TEST(Keyframe, PushesARowOfLooseBoxesAgainstAWall) {
    struct Case {
        double speed, half = 0.05, wall = 0.6, gap = 0.02;
    };
    for (const auto& [speed, half, wall, gap] : {Case{2.5}, Case{5.0}, Case{10.0}, Case{4.99, 0.053, 0.573, 0.016},
                                                 Case{7.05, 0.046, 0.602, 0.023}, Case{8.66, 0.048, 0.613, 0.015}}) {
        constexpr double step = 0.01;
        Scene scene({.restitution = 0.5, .step = step});
        scene.Floor();
        TYVDynRigidBody* end = scene.Box({0.05, 0.5, 0.3}, 1.0, {wall + 0.05, 0, 0.3});
        end->SetFixed(true);
        std::vector<Block> row;
        for (int i = 0; i < 4; ++i)
            row.push_back({scene.Box({half, half, half}, 1.0, {(2.0 * half + gap) * i, 0, half}), {half, half, half}});
        // The wall joins the row as its last member, so the loop over neighbours also measures how
        // deep the last box is in the wall.
        row.push_back({end, {0.05, 0.5, 0.3}});
        Keyframes keyframes(scene);
        double deepest = 0.0;
        for (double time = step; time < 0.5 + wall / speed; time += step) {
            // The hand takes the first box as far as the face of the wall, where there is no room
            // for it: with the usual sizes the packed row stops it at 0.6 - 0.05 - 0.3 = 0.25.
            // From there on all four are squeezed for as long as the loop lasts.
            keyframes.Place(row[0].body, {std::min(speed * time, wall), 0, half}, 0.0);
            scene.Run(step);
            for (std::size_t i = 1; i < row.size(); ++i)
                deepest = std::max(deepest, MeasureOverlap(scene, row[i - 1], row[i]));
        }
        EXPECT_LT(deepest, 0.005) << speed;
    }
}

/// The first one throws the second one ahead, and meets it again when it comes back from the wall.
TEST(Keyframe, PushesACarriageAgainstAWall) {
    for (const double speed : {0.5, 1.0, 2.0, 3.0}) {
        constexpr double step = 0.01, half = 0.05, wall = 0.8;
        Scene scene({.restitution = 0.5, .step = step});
        scene.Box({0.05, 0.5, 0.3}, 1.0, {wall + 0.05, 0, 1})->SetFixed(true);
        TYVDynRigidBody* carriages[2];
        for (const int i : {0, 1}) {
            const Vector place = {0.45 * i, 0, 1};
            carriages[i] = scene.Box({half, half, half}, 1.0, place);
            scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), carriages[i]), place, {1, 0, 0});
        }
        Keyframes keyframes(scene);
        double deepest = 0.0;
        for (double time = step; time < 0.5 + wall / speed; time += step) {
            keyframes.MoveCenter(carriages[0], {std::min(speed * time, wall), 0, 1});
            scene.Run(step);
            const double first = scene.Position(carriages[0]).x, second = scene.Position(carriages[1]).x;
            // Two depths, each positive when bodies overlap: the first carriage in the second one,
            // whose centres have to be 0.1 m apart, and the second one in the wall. Both run on
            // slides along x, so the overlap is a matter of one coordinate. With both packed, the
            // first stops at 0.65 while the hand goes on to 0.8.
            deepest = std::max({deepest, first + 2.0 * half - second, second + half - wall});
        }
        EXPECT_LT(deepest, 0.005) << speed;
    }
}

/// From so many glasses on it lagged behind by 18 mm: what it had missed when they came down on it, it made up for more
/// slowly than it missed more.
TEST(Keyframe, TakesATrayAlongWithAllThatStandsOnIt) {
    constexpr double acceleration = 2.0;
    for (const double step : {0.00025, 0.0005, 0.01}) {
        Scene scene({.friction = 0.3, .step = step});
        auto* tray = scene.Box({0.8, 0.5, 0.01}, 1.0, {0, 0, 1});
        for (int i = 0; i < 16; ++i)
            scene.Cylinder(0.035, 0.05, 0.3, {0.1 * (i / 4) - 0.6, 0.2 * (i % 4) - 0.3, 1.0601});
        Keyframes keyframes(scene);
        for (int i = 1; i * step < 0.2; ++i) {
            // The acceleration of 2 m/s² is less than the 0.3 * 9.81 = 2.94 that friction can pass
            // on, so the glasses can go along without sliding and the tray has to take all of them
            // with it.
            const double x = 0.5 * acceleration * i * step * i * step;
            keyframes.Place(tray, {x, 0, 1}, 0.0);
            scene.Run(step);
            ASSERT_NEAR(scene.Position(tray).x, x, 2e-4) << step << ", after " << i * step << " s";
        }
    }
}

/// However light it is: the hand gave way to the crate's friction as if it had to push that body alone.
TEST(Keyframe, PushesACrateByALightBody) {
    for (const double step : {0.004, 1.0 / 60.0}) {
        for (const double mass : {0.0125, 12.5}) {
            constexpr double speed = 0.2;
            Scene scene({.step = step});
            scene.Floor();
            TYVDynRigidBody *crate = scene.Box({0.25, 0.25, 0.25}, 125.0, {0, 0, 0.25}),
                            *pusher = scene.Box({0.05, 0.05, 0.05}, mass, {-0.3, 0, 0.25});
            Keyframes keyframes(scene);
            for (int i = 1; i * step < 1.0; ++i) {
                keyframes.Place(pusher, {speed * i * step - 0.3, 0, 0.25}, 0.0);
                scene.Run(step);
            }
            // Both touch from the beginning: -0.3 + 0.05 = -0.25 is the side of the crate. The
            // pusher goes for 1 s, so the crate has to be as many metres on as the speed says,
            // 0.2. In one case the pusher has a ten-thousandth of the crate's mass.
            EXPECT_NEAR(scene.Position(crate).x, speed, 0.01) << mass << " kg, " << step << " s";
        }
    }
}

/// It goes between the legs, with air all around it.
TEST(Keyframe, LeadsAProngUnderATableThatStaysWhereItIs) {
    constexpr double step = 1.0 / 30.0, speed = 2.0, upright[] = {0, 0, 0, 1};
    for (const double restitution : {0.0, 0.1}) {
        for (const double gap : {0.005, 0.025}) {
            Scene scene({.restitution = restitution, .step = step});
            scene.Floor();
            TYVDynCompound* shape = scene.Factory()->CreateCompound(7);
            const auto add = [&](const Vector& half, const Vector& at) {
                const double place[] = {at.x, at.y, at.z};
                shape->AddPart(scene.Keep(scene.Factory()->CreateBox(half.x, half.y, half.z)), place, upright, nullptr);
            };
            add({0.6, 0.4, 0.01}, {0, 0, 0.11});
            for (const double x : {-0.55, 0.55}) {
                for (const double y : {-0.35, 0.0, 0.35})
                    add({0.05, 0.05, 0.05}, {x, y, 0.05});
            }
            // The underside of the table top is at 0.10 and the prong's upper side is the gap
            // below that. Sideways the prong takes up 0.11 to 0.21 in y, between legs that end at
            // 0.05 and begin at 0.30. So it touches nothing, although it goes 67 mm in a step, far
            // more than the air above it.
            TYVDynRigidBody *table = scene.Body(shape, 25.0, {1.6, 3.4, 4.8}, {}),
                            *prong = scene.Box({0.6, 0.05, 0.02}, 40.0, {-1.4, 0.16, 0.08 - gap});
            Keyframes keyframes(scene);
            for (double x = -1.4 + speed * step; x < 0.0; x += speed * step) {
                keyframes.Place(prong, {x, 0.16, 0.08 - gap}, 0.0);
                scene.Run(step);
            }
            EXPECT_LT(scene.Position(table).Norm(), 0.001)
                << "restitution " << restitution << ", " << gap << " m of air";
        }
    }
}

/// Only its orientation is given, so no way of the target says how much a turn counts. It may be one that leans, which
/// the hinge does not allow.
TEST(Keyframe, OpensADoorByItsOrientationInAnyUnits) {
    for (const auto& [metre, lean] : {std::pair{1.0, 0.0}, {1000.0, 0.0}, {1.0, 0.1}}) {
        Scene scene({.step = 0.01, .metre = metre, .scaleDistance = 1.0});
        TYVDynRigidBody *wall = scene.Rod(1.0, {-0.5, 0, 1}), *door = scene.Box({0.4, 0.02, 1.0}, 20.0, {0.4, 0, 1});
        wall->SetFixed(true);
        scene.Hinge(wall, door, {0, 0, 1}, {0, 0, 1});
        Keyframes keyframes(scene);
        for (int i = 1; i <= 100; ++i) {
            // The turn about z follows after the lean about x, and the four numbers are the
            // product of both quaternions. Without a lean the first two are 0 and only s and c
            // remain. The wanted angle is twice half, so it grows by 0.01 rad a step up to 0.5.
            const double half = 0.005 * std::min(i, 50), s = std::sin(half), c = std::cos(half),
                         turned[] = {c * std::sin(lean / 2), s * std::sin(lean / 2), s * std::cos(lean / 2),
                                     c * std::cos(lean / 2)};
            keyframes.controller->AddOrientationMove(door, turned, true, whateverItTakes, whateverItTakes);
            scene.Run(0.01);
            if (i < 10) continue;  // it gets used to what it cannot do
            ASSERT_NEAR(GetAngleAboutZ(door), 2.0 * half, 0.01) << metre << ", leans by " << lean << ", step " << i;
        }
    }
}

/// However weak the hand is: it lost its hold twice in each turn, where it pulled at the hinge instead.
TEST(Keyframe, TurnsACrankEvenlyByItsKnob) {
    // Five times the force that overcomes the friction at this radius: 1.5 / 0.1 = 15 N would just
    // do, and 75 N are given. A hand that spent much of this on pulling along the crank, where the
    // hinge holds, would have too little left to turn it.
    constexpr double radius = 0.1, friction = 1.5, speed = 10.0, force = 5.0 * friction / radius;
    for (const double step : {0.005, 0.02}) {
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *frame = scene.Rod(1.0, {}), *crank = scene.Rod(0.5, {0.5 * radius, 0, 0}),
                        *knob = scene.Rod(0.05, {radius, 0, 0});
        frame->SetFixed(true);
        // A motor that wants a speed of 0 with a limited torque brakes the crank like dry
        // friction.
        scene.Hinge(frame, crank, {}, {0, 0, 1})->SetMotor(0.0, friction);
        scene.Hinge(crank, knob, {radius, 0, 0}, {0, 0, 1});
        Keyframes keyframes(scene);
        double slowest = speed, fastest = speed;
        for (double time = step; time < 2.0; time += step) {
            // Speeds up evenly for 1 s and goes on at 10 rad/s. Both formulas give 5 rad and the
            // same speed at 1 s, so the hand makes no jump there. The spin is judged from 1.2 s
            // on, over more than a whole turn.
            const double angle = time < 1.0 ? 0.5 * speed * time * time : speed * (time - 0.5);
            keyframes.MovePoint(knob, scene.Position(knob), {radius * std::cos(angle), radius * std::sin(angle), 0},
                                force);
            scene.Run(step);
            if (time < 1.2) continue;
            Vector spin;
            crank->GetAngularVelocity(spin.x, spin.y, spin.z);
            slowest = std::min(slowest, spin.z);
            fastest = std::max(fastest, spin.z);
        }
        EXPECT_GT(slowest, 0.98 * speed) << step;
        EXPECT_LT(fastest, 1.02 * speed) << step;
    }
}

/// What can only point at it does not follow it to and fro.
TEST(Keyframe, HoldsADoorStillUnderAHandThatTrembles) {
    constexpr double step = 0.001;
    Scene scene({.step = step});
    TYVDynRigidBody* door = scene.Box({0.4, 0.01, 0.5}, 10.0, {0.4, 0, 0.5});
    scene.Hinge(scene.Floor(), door, {0, 0, 0.5}, {0, 0, 1});
    Keyframes keyframes(scene);
    Vector held = {0.8, 0, 0.5};
    double fastest = 0.0;
    for (int i = 0; i < 500; ++i) {
        // The hand is 0.2 m beyond the end of the door and trembles by 1 mm to either side with
        // each step. A door that pointed exactly at it each time would have its end go 1.6 mm in 1
        // ms, which is 1.6 m/s.
        keyframes.MovePoint(door, held, {1.0, i % 2 == 0 ? 0.001 : -0.001, 0.5});
        scene.Run(step);
        held = keyframes.GetPoint(0);
        fastest = std::max(fastest, scene.Velocity(door).Norm());
    }
    EXPECT_LT(fastest, 0.1);
}

/// Wherever in a step it meets the bat that the hand swings at it, and also where it lies still.
TEST(Keyframe, HitsABallAsFastAsABat) {
    constexpr double speedOfBat = 3.0;
    for (const double step : {0.02, 0.01, 1.0 / 240.0}) {
        for (const double speed : {0.0, 4.0}) {
            for (const double part : {0.1, 0.4, 0.7, 0.95}) {
                Scene scene({.gravity = {}, .restitution = 1.0, .step = step});
                TYVDynRigidBody* bat = scene.Box({0.5, 1, 1}, 10.0, {-1.5, 0, 0});
                // The bat's front is at -1 and the ball reaches 0.2 m, so 0.8 m and a bit lie
                // between them. They close that at the sum of both speeds, and the bit is a part
                // of what they do in one step, so it delays the blow by that part of a step.
                TYVDynRigidBody* ball = scene.Ball(0.2, 1.0, {part * (speedOfBat + speed) * step, 0, 0});
                ball->SetLinearVelocity(-speed, 0, 0);
                Keyframes keyframes(scene);
                for (double time = step; time < 0.4; time += step) {
                    keyframes.Place(bat, {-1.5 + speedOfBat * time, 0, 0}, 0.0);
                    scene.Run(step);
                }
                // Without loss, a ball leaves a bat that does not give way as fast relative to it
                // as it came. It comes at 3 + 4 = 7 m/s, so it leaves at 3 + 7 = 10.
                const double thrown = 2.0 * speedOfBat + speed,
                             precision = scene.solver->IsRRModeEnabled() ? 0.1 : 0.005;  // there the hand lags behind
                EXPECT_NEAR(scene.Velocity(ball).x, thrown, precision * thrown)
                    << step << " s, " << speed << ", " << part;
            }
        }
    }
}

/// And wherever in a step they meet: a puck that has fallen asleep rebounds like any other.
TEST(Keyframe, HitsAPuckAtRestAsFastAsAMallet) {
    constexpr double speed = 2.0, restitution = 0.8;
    for (const double step : {0.02, 0.01, 0.008, 0.005, 0.003, 0.001}) {
        for (const double part : {0.1, 0.4, 0.7, 0.95}) {
            Scene scene({.friction = 0.0, .restitution = restitution, .step = step});
            scene.Floor();
            // The two radii make 0.09, so there are 0.3 m of air and a part of a step's way. At 2
            // m/s the blow comes after 0.15 s and that part of a step. The mallet hovers 1 mm
            // above the floor, so no friction or contact there takes a share in it.
            TYVDynRigidBody* puck = scene.Cylinder(0.04, 0.01, 0.05, {0.39 + part * speed * step, 0, 0.01});
            TYVDynRigidBody* mallet = scene.Cylinder(0.05, 0.02, 0.3, {0, 0, 0.021});
            scene.Run(0.2);
            // The case needs a puck that sleeps. Without this, a change in when bodies fall asleep
            // could turn it unnoticed into the ordinary blow at a body that is awake.
            ASSERT_FALSE(puck->IsAwakeDynamic());
            Keyframes keyframes(scene);
            for (double time = step; time < 0.2; time += step) {
                keyframes.Place(mallet, {speed * time, 0, 0.021}, 0.0);
                scene.Run(step);
            }
            // The puck rests, so the mallet's speed comes back with 0.8 of it on top: 1.8 * 2 =
            // 3.6 m/s.
            const double hit = (1.0 + restitution) * speed,
                         precision = scene.solver->IsRRModeEnabled() ? 0.1 : 0.02;  // there the hand lags behind
            EXPECT_NEAR(scene.Velocity(puck).x, hit, precision * hit) << step << " s, " << part;
        }
    }
}

/// From its side, the top of the sill is nearer to the box than its other side: all corners there have to hold it. It
/// may tip over to the place beyond, where the hand is, but does not get through.
TEST(KeyframeAtOnce, PressesABoxOntoALowSill) {
    constexpr double step = 0.01;
    const Vector half = {0.016, 0.044, 0.034}, halfOfSill = {0.02, 0.6, 0.01};
    for (const double speed : {0.8, 1.0, 1.8, 2.0}) {
        for (const double sideways : {0.1, 0.14, 0.2, 0.4}) {
            Scene scene({.restitution = 0.5, .step = step});
            scene.Box({0.6, 0.6, 0.05}, 1.0, {0, 0, -0.05})->SetFixed(true);
            TYVDynRigidBody* sill = scene.Box(halfOfSill, 1.0, {0.1, 0, halfOfSill.z});
            sill->SetFixed(true);
            TYVDynRigidBody* box = scene.Box(half, 0.15, {0, 0.2, half.z});
            Keyframes keyframes(scene);
            double deepest = 0.0;
            for (double way = speed * step; way < 0.5; way += speed * step) {
                // The target is 1 cm inside the table, so the box is pressed down while it goes
                // on. The sill is only 2 cm high and its side begins at x = 0.08; the hand passes
                // through it and goes on, a little to the side as well.
                keyframes.Place(box, Vector{0, 0.2, half.z - 0.01} + way * Vector{0.9, -sideways, 0}, 0.0);
                scene.Run(step);
                deepest = std::max(deepest, MeasureOverlap(scene, {box, half}, {sill, halfOfSill}));
            }
            EXPECT_LT(deepest, 0.005) << speed << " m/s, " << sideways;
        }
    }
}

/// Held by one end, a bar is set down askew and lies down. It stays on the table where its end is drawn aside fast,
/// too.
TEST(Keyframe, LaysABarDownOnATable) {
    constexpr double half = 0.3, width = 0.02, height = 0.62;
    struct Case {
        double lean, speedAside;
    };
    for (const auto& [lean, speedAside] : {Case{0.05, 0.0}, Case{0.05, 0.3}, Case{0.01, 1.0}}) {
        for (const double step : {0.001, 0.01, 1.0 / 60.0}) {
            Scene scene({.step = step});
            scene.Box({2, 1, 0.05}, 1.0, {0, 0, -0.05})->SetFixed(true);
            // The bar stands upright with 2 cm of air below it and is then turned about its upper
            // end, where the hand holds it. A lean of 0.05 puts the foot 3 cm beside the held end.
            TYVDynRigidBody* bar = scene.Box({width, width, half}, 4.0, {0, 0, height - half});
            bar->RotateAroundAxis(0, 0, height, lean, 0, 1, 0);
            Keyframes keyframes(scene);
            Vector end = {0, 0, height}, mouse = end;
            double lowest = 0.0;
            while (scene.solver->GetTime() < 5.0) {
                // The end is lowered at 0.4 m/s until it is as high as a lying bar's middle, which
                // takes 1.5 s. Only then does it go aside, and std::max gives exactly width, so
                // the comparison in the next line holds.
                mouse.z = std::max(mouse.z - 0.4 * step, width);
                if (mouse.z == width) mouse.x = std::min(mouse.x + speedAside * step, 0.5);
                keyframes.MovePoint(bar, end, mouse);
                scene.Run(step);
                end = keyframes.GetPoint(0);
                double r[3][3];
                bar->GetRotationMatrix(r);
                const double reach = (std::abs(r[2][0]) + std::abs(r[2][1])) * width + std::abs(r[2][2]) * half;
                lowest = std::min(lowest, scene.Position(bar).z - reach);
            }
            EXPECT_GT(lowest, -0.005) << lean << ", " << speedAside << " m/s, " << step;
            // For a lean of 0.01 the end is 0.6 * 0.01 = 6 mm beside the foot, less than half the
            // bar's width of 4 cm, so it is pushed onto a foot that can carry it. For 0.05 it is
            // 30 mm, beyond the edge of the foot, and the bar has to lie down.
            if (2.0 * half * std::tan(lean) < width) continue;  // its end is above its foot, so it may stand
            EXPECT_LT((end - mouse).Norm(), 1e-3) << lean << ", " << speedAside << " m/s, " << step;
            EXPECT_NEAR(scene.Position(bar).z, width, 1e-3) << lean << ", " << speedAside << " m/s, " << step;
        }
    }
}

/// A pendulum hangs from a carriage and meets a post right below its hinge, where a small way of the carriage takes its
/// end far round. The hand waits for that: nobody goes much faster than it but by falling.
TEST(Keyframe, ThrowsNoPendulumRoundAPostBelowItsHinge) {
    constexpr double step = 1.0 / 60, speed = 0.1, height = 0.31;
    const Vector rod = {0.008, 0.008, 0.12}, post = {0.01, 0.05, 0.152};
    for (const double x : {0.1, 0.11, 0.12, 0.13}) {
        Scene scene({.step = step});
        // The post ends at 0.304 and the pin of the pendulum passes 6 mm above it. The pendulum
        // hangs down to 0.07, so it lies against the post from the side and has to swing up as the
        // carriage goes on. The closer the pin is, the farther a millimetre of way turns it.
        scene.Box(post, 1.0, {x, 0, post.z})->SetFixed(true);
        const Vector pin = {0, 0, height}, center = {0, 0, height + 0.022};
        TYVDynRigidBody *carriage = scene.Box({0.04, 0.04, 0.02}, 0.25, center),
                        *pendulum = scene.Box(rod, 0.06, pin - Vector{0, 0, rod.z + 0.002});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), carriage), pin, {1, 0, 0});
        scene.Hinge(carriage, pendulum, pin, {0, 1, 0});
        Keyframes keyframes(scene);
        double farthest = 0.0;
        for (double way = speed * step; way < 0.2; way += speed * step) {
            const Vector former = scene.Position(pendulum);
            keyframes.MoveCenter(carriage, center + Vector{way, 0, 0});
            scene.Run(step);
            farthest = std::max(farthest, (scene.Position(pendulum) - former).Norm());
        }
        // Three times the hand's speed of 0.1 m/s and what a fall adds in one step, 0.16 m/s, make
        // a limit of 0.46 m/s.
        EXPECT_LT(farthest / step, 3.0 * speed + 9.81 * step) << "post at " << x;
    }
}

/// A lever below a carriage meets a post, and its upper end the carriage, right beside its hinge. So it cannot give
/// way, and the hand stays behind the mouse.
TEST(Keyframe, DragsNoWedgedLeverOverAPost) {
    constexpr double step = 1.0 / 60;
    const Vector post = {0.01, 0.05, 0.1};
    struct Case {
        double speed, height, length, width, gap, x;  // half of what lever and carriage measure; place of the post
    };
    for (const auto& [speed, height, length, width, gap, x] :
         {Case{2.17, 0.281, 0.103, 0.043, 0.00115, 0.219}, Case{2.37, 0.238, 0.07, 0.046, 0.00166, 0.283},
          Case{2.95, 0.247, 0.104, 0.035, 0.00173, 0.254}, Case{2.28, 0.341, 0.107, 0.036, 0.00171, 0.274}}) {
        Scene scene({.friction = 0.2, .step = step});
        const Vector lever = {0.008, 0.008, length}, half = {width, 0.027, 0.02}, pin = {0, 0, height},
                     center = pin + Vector{0, 0, gap + half.z};
        TYVDynRigidBody *fixed = scene.Box(post, 1.0, {x, 0, post.z}), *carriage = scene.Box(half, 0.12, center),
                        *hanging = scene.Box(lever, 0.045, pin - Vector{0, 0, gap + lever.z});
        fixed->SetFixed(true);
        scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), carriage), pin, {1, 0, 0});
        scene.Hinge(carriage, hanging, pin, {0, 1, 0});
        Keyframes keyframes(scene);
        double deepest = 0.0;
        for (double way = speed * step; way < 0.6; way += speed * step) {
            keyframes.MoveCenter(carriage, center + Vector{std::min(way, 0.5), 0, 0});
            scene.Run(step);
            // Watches both places where the lever is caught, at the post and under the carriage.
            // If the hand had its way, one of them would have to give; in the first case it goes
            // 36 mm with each step.
            deepest = std::max({deepest, MeasureOverlap(scene, {hanging, lever}, {fixed, post}),
                                MeasureOverlap(scene, {hanging, lever}, {carriage, half})});
        }
        EXPECT_LT(deepest, 0.003) << height << " m high, post at " << x;
    }
}

/// A lever and a paddle hang from a carriage, which the hand drags to and fro over a post.
TEST(Keyframe, SwingsNothingThatHangsOnACarriageIntoAPost) {
    constexpr double step = 0.0167, speed = 1.0, height = 0.31;
    const Vector lever = {0.008, 0.008, 0.092}, paddle = {0.008, 0.024, 0.023}, post = {0.01, 0.05, 0.1};
    for (const double x : {0.16, 0.2, 0.24, 0.28, 0.32}) {
        Scene scene({.step = step});
        const Vector pin = {0, 0, height}, knee = pin - Vector{0, 0, 2.0 * lever.z + 0.004};
        TYVDynRigidBody *fixed = scene.Box(post, 1.0, {x, 0, post.z}),
                        *carriage = scene.Box({0.04, 0.04, 0.02}, 0.25, {0, 0, height + 0.022}),
                        *upper = scene.Box(lever, 0.05, pin - Vector{0, 0, lever.z + 0.002}),
                        *lower = scene.Box(paddle, 0.035, knee - Vector{0, 0, paddle.z + 0.002});
        fixed->SetFixed(true);
        scene.Join(scene.Factory()->CreateSliderJoint(scene.Floor(), carriage), pin, {1, 0, 0});
        scene.Hinge(carriage, upper, pin, {0, 1, 0});
        scene.Hinge(upper, lower, knee, {0, 1, 0});
        Keyframes keyframes(scene);
        double deepest = 0.0;
        for (double way = 0.0; way < 4.0; way += speed * step) {
            // A zigzag between -0.3 and 0.3. It begins at 0, as |0.3 - 0.6| - 0.3 = 0, goes down
            // to -0.3 after 0.3 m, up to 0.3 after 0.9 m and is back at 0 after 1.2 m. All posts
            // stand at the turning point or before it, so the hand passes or meets them from both
            // sides.
            keyframes.MoveCenter(carriage, {std::abs(std::fmod(way + 0.3, 1.2) - 0.6) - 0.3, 0, height + 0.022});
            scene.Run(step);
            deepest = std::max({deepest, MeasureOverlap(scene, {upper, lever}, {fixed, post}),
                                MeasureOverlap(scene, {lower, paddle}, {fixed, post})});
        }
        EXPECT_LT(deepest, 0.003) << "post at " << x;
    }
}

TEST(Keyframe, DoesNotTakeBodiesThroughAThinWall) {
    Scene scene;
    scene.Floor();
    scene.Box({0.01, 1, 1}, 1.0, {0.5, 0, 1})->SetFixed(true);
    TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 2.0, {0, 0, 0.1});
    Keyframes keyframes(scene);
    for (int i = 0; i < 200; ++i) {
        // The hand is at 1.5 from the first step on, a metre behind a wall of 2 cm, and without a
        // limit to its strength. The near side of the wall is at 0.49, so the box has to stop with
        // its centre at 0.39.
        keyframes.MoveCenter(box, {1.5, 0, 0.1});
        scene.Run(0.01);
    }
    EXPECT_NEAR(scene.Position(box).x, 0.39, 0.01);
}

/// A door that is dragged against its end stop rests there.
TEST(Keyframe, KeepsWithinEndStops) {
    Scene scene;
    TYVDynRigidBody* door = scene.Rod(1.0, {0.5, 0, 0});
    TYVDynHingeJoint* hinge = scene.Hinge(scene.Floor(), door, {0, 0, 0}, {0, 0, 1});
    hinge->SetUpperLimit(Degrees(60), 0.0);
    Keyframes keyframes(scene);
    for (int i = 0; i < 400; ++i) {
        // Seen from the hinge the hand is at about 112 degrees, and the stop is at 60. The door
        // has to lie against it without trembling or giving way, although the pull goes on for 4
        // s.
        keyframes.MoveCenter(door, {-0.2, 0.5, 0});
        scene.Run(0.01);
    }
    EXPECT_NEAR(GetAngleAboutZ(door), Degrees(60), 1e-3);
    EXPECT_LT(scene.Velocity(door).Norm(), 1e-3);
}

TEST(Keyframe, RefusesWhatItCannotDo) {
    Scene scene;
    auto* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
    Keyframes keyframes(scene);
    // The last one has no length and so is no rotation. The other one is a half turn about z.
    const double target[] = {0, 0, 1}, turn[] = {0, 0, 1, 0}, nothing[] = {0, 0, 0, 0};
    EXPECT_EQ(keyframes.controller->AddCoGToPointMove(box, target, false, -1, -1), 10);
    EXPECT_EQ(keyframes.controller->AddCoGToPointMove(nullptr, target, true, -1, -1), 10);
    EXPECT_EQ(keyframes.controller->AddOrientationMove(box, nothing, true, -1, -1), 10);
    // None of the refused calls may leave an action behind, as the controller would carry that out
    // in the next step.
    EXPECT_EQ(keyframes.controller->GetNbActions(), 0);
    EXPECT_EQ(keyframes.controller->AddCoGToPointMove(box, target, true, -1, -1), 0);
    // A body that already has a move may get an orientation with false in the place where a first
    // move is refused with it. Both then form one action, which the next line counts.
    EXPECT_EQ(keyframes.controller->AddOrientationMove(box, turn, false, -1, -1), 0);
    EXPECT_EQ(keyframes.controller->GetNbActions(), 1);
    TYVDynPhysical* body = box;
    // There is one action, so index 1 is past the end. The pointer is set to the box beforehand to
    // show that the call itself clears it. It also takes null for the outputs that are not wanted.
    keyframes.controller->GetAction(1, &body, nullptr, nullptr, nullptr);
    EXPECT_EQ(body, nullptr);
}

TEST(Keyframe, MayLoseItsBodyAtAnyTime) {
    Scene scene;
    TYVDynFactory& factory = scene.Factory();
    Keyframes keyframes(scene);
    // The bits of i choose what happens to the body, and the first eight rounds go through all
    // combinations: bit 0 runs a step with the move, bit 1 takes the body out of the solver and
    // moves it again, and bit 2 releases it before the next step and not after it. The last run of
    // 0, 1 or 2 steps lets the controller go on without the body.
    for (int i = 0; i < 12; ++i) {
        TYVDynRigidBody* body = factory.CreateRigidBody(nullptr);
        scene.solver->AddPhysical(body);
        keyframes.MoveCenter(body, {0, 0, 1});
        if (i & 1) scene.Run(0.01);
        if (i & 2) {
            scene.solver->RemovePhysical(body);
            keyframes.MoveCenter(body, {0, 0, 2});
        }
        // The test releases the body itself, once in each round: here or two lines below. It is
        // therefore not given to scene.Keep.
        if (i & 4) factory.Release(body);
        scene.Run(0.01);
        if (!(i & 4)) factory.Release(body);
        scene.Run(0.01 * (i % 3));
    }
}

/// A slider and two hinges between two posts leave it no way.
TEST(Keyframe, DrawsInVainAtWhatJointsHold) {
    Scene scene;
    std::vector<TYVDynRigidBody*> row;
    for (int i = 0; i < 4; ++i)
        row.push_back(scene.Body(nullptr, 1.0, {0.002, 0.002, 0.002}, {0.1 * i, 0, 0.5}));
    row.front()->SetFixed(true);
    row.back()->SetFixed(true);
    auto* slider = scene.Keep(scene.Factory()->CreateSliderJoint(row[0], row[1]));
    slider->SetAxis(1, 0, 0);
    scene.solver->AddJoint(slider);
    scene.Hinge(row[1], row[2], {0.15, 0, 0.5}, {0, 1, 0});
    // The middle body could turn about the pin at 0.25, but this would take the pin at 0.15
    // straight up at first, and the slider lets that go along x only. So no motion is left, though
    // the joints seem to offer three.
    scene.Hinge(row[2], row[3], {0.25, 0, 0.5}, {0, 1, 0});
    Keyframes keyframes(scene);
    for (int i = 0; i < 4; ++i) {
        keyframes.MoveCenter(row[2], {0.1, 0.1, 0.6}, 300.0);
        scene.Run(0.01);
    }
    EXPECT_LT((scene.Position(row[2]) - Vector{0.2, 0, 0.5}).Norm(), 0.001);
}

/// The controller outlives its solver without use.
TEST(Keyframe, MayOutliveItsSolver) {
    // Works without a Scene, as the order of release is what is tested: solver, world and
    // configuration go first, while the test still holds the controller and the body.
    TestFactory factory;
    TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(configuration);
    TYVDynWorld* world = factory->CreateWorld();
    TYVDynRigidBody* body = factory->CreateRigidBody(nullptr);
    solver->SetWorld(world);
    solver->AddPhysical(body);
    TYVDynKeyframedController* controller = solver->GetKeyframedController();
    const double target[] = {0, 0, 1};
    EXPECT_EQ(controller->AddCoGToPointMove(body, target, true, -1, -1), 0);
    EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
    for (TYVDynObject* object : {static_cast<TYVDynObject*>(solver), static_cast<TYVDynObject*>(world),
                                 static_cast<TYVDynObject*>(configuration)})
        factory->Release(object);
    // The same call that was taken before is refused now. The controller has to know that its
    // solver is gone, and must not reach for it.
    EXPECT_EQ(controller->AddCoGToPointMove(body, target, true, -1, -1), 10);
    // The test got the controller from the solver and releases it on its own, after the solver.
    // This must work without the solver being there.
    factory->Release(controller);
    factory->Release(body);
}

}  // namespace
