#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

constexpr double half = 0.05, height = 0.5;  // of the box, and of the wrist above it

/// A hand on a lift takes a box from the floor between two fingers, which motors or forces press with so many times its
/// weight; it can swing about the direction in which they close.
struct Gripper {
    Gripper(double step, double mass, double nbWeights, bool byMotors) : scene({.step = step}) {
        TYVDynRigidBody* floor = scene.Floor();
        box = scene.Box({half, half, half}, mass, {0, 0, half});
        TYVDynRigidBody* carriage = scene.Body(nullptr, 10.0, {1, 1, 1}, {0, 0, 1});
        hand = scene.Body(nullptr, 5.0, {0.1, 0.1, 0.1}, {0, 0, half + height - 0.1});
        lift = scene.Join(scene.Factory()->CreateSliderJoint(floor, carriage), {0, 0, 1}, {0, 0, 1});
        lift->SetMotor(0.0, strong);
        wrist = scene.Hinge(carriage, hand, {0, 0, half + height}, {1, 0, 0});
        wrist->SetMotor(0.0, strong);
        for (const double side : {-1.0, 1.0}) {
            TYVDynRigidBody* finger = scene.Box({0.01, 0.03, 0.04}, 0.3, {side * (half + 0.01), 0, 0.06});
            TYVDynSliderJoint* slide =
                scene.Join(scene.Factory()->CreateSliderJoint(hand, finger), {0, 0, 0.06}, {-side, 0, 0});
            const double force = nbWeights * mass * 9.81;
            if (byMotors) {
                slide->SetMotor(0.05, force);
            } else {
                TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(finger));
                push->SetForce(-side * force, 0, 0);
                scene.solver->AddForce(push);
            }
        }
    }
    /// Of the box, as the hand sees it.
    Vector GetPlace() const {
        const Vector way = scene.Position(box) - scene.Position(hand);
        double axes[3][3];
        hand->GetRotationMatrix(axes);
        const auto along = [&](int i) { return axes[0][i] * way.x + axes[1][i] * way.y + axes[2][i] * way.z; };
        return {along(0), along(1), along(2)};
    }

    static constexpr double strong = 1e5;
    Scene scene;
    TYVDynRigidBody *box, *hand;
    TYVDynSliderJoint* lift;
    TYVDynHingeJoint* wrist;
};

}  // namespace

/// A box that went straight on in each step while the hand swings would creep out of it: by 1 cm in a few seconds.
TEST(Gripper, KeepsWhatItHoldsInPlaceWhileItSwings) {
    for (const double step : {0.005, 0.01}) {
        for (const double mass : {0.01, 0.1, 1.0}) {
            for (const bool byMotors : {true, false}) {
                SCOPED_TRACE(testing::Message() << "step " << step << ", mass " << mass << ", motors " << byMotors);
                Gripper gripper(step, mass, /*nbWeights*/ 10.0, byMotors);
                gripper.scene.Run(0.2);
                gripper.lift->SetMotor(0.5, Gripper::strong);
                gripper.scene.Run(1.0);
                gripper.lift->SetMotor(0.0, Gripper::strong);
                gripper.scene.Run(0.1);
                const Vector place = gripper.GetPlace();
                double farthest = 0.0;
                for (double time = 0.0; time < 3.0; time += step) {
                    gripper.wrist->SetMotor(1.5 * std::sin(std::numbers::pi * time), Gripper::strong);
                    gripper.scene.Run(step);
                    farthest = std::max(farthest, (gripper.GetPlace() - place).Norm());
                }
                EXPECT_LT(farthest, 5e-4);
                EXPECT_GT(gripper.scene.Position(gripper.box).z, 0.4);
            }
        }
    }
}

/// The jaws push up to ten thousand times as hard as the box is heavy. A small share of what that would do to it in a
/// step throws it out, and jaws that begin beside it would be through it in their first one.
TEST(Vice, HoldsLightBoxesHoweverHardItPresses) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double mass : {0.01, 0.1, 1.0}) {
            for (const auto& [force, gap] :
                 {std::pair(1e4 * mass, 0.0), std::pair(1e5 * mass, 0.0), std::pair(1e5 * mass, 0.002)}) {
                SCOPED_TRACE(testing::Message()
                             << "step " << step << ", mass " << mass << ", force " << force << ", gap " << gap);
                Scene scene({.step = step});
                TYVDynRigidBody* floor = scene.Floor();
                TYVDynRigidBody* box = scene.Box({half, half, half}, mass, {0, 0, 1});
                for (const double side : {-1.0, 1.0}) {
                    TYVDynRigidBody* jaw =
                        scene.Box({half, 2.0 * half, 2.0 * half}, 5.0, {side * (2.0 * half + gap), 0, 1});
                    scene.Join(scene.Factory()->CreateSliderJoint(floor, jaw), {0, 0, 1}, {1, 0, 0});
                    TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(jaw));
                    push->SetForce(-side * force, 0, 0);
                    scene.solver->AddForce(push);
                }
                scene.Run(2.0);
                const Vector place = scene.Position(box);
                EXPECT_LT(std::hypot(place.y, place.z - 1.0), 0.1 * half);
            }
        }
    }
}

/// Hinged jaws that are pushed at different heights lean the box against them by its edges. If only these touched, the
/// jaws would turn about them through the box within a step, and throw it out: by 100 m in a second.
TEST(Vice, HoldsWhatLeansBetweenHingedJaws) {
    constexpr double gap = 0.003, thickness = 0.02, size = 0.1;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            for (const auto& [force, lower] :
                 {std::pair(1e4, 0.03), std::pair(1e4, 0.06), std::pair(5e4, 0.03), std::pair(5e4, 0.06)}) {
                SCOPED_TRACE(testing::Message() << "joint coordinates " << inJointCoordinates << ", step " << step
                                                << ", force " << force << ", lower by " << lower);
                Scene scene({.gravity = {}, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody* post = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
                post->SetFixed(true);
                TYVDynRigidBody* box = scene.Box({size, size, size}, 1.0, {});
                for (const double side : {-1.0, 1.0}) {
                    const double x = side * (size + thickness + gap);
                    TYVDynRigidBody* jaw = scene.Box({thickness, 0.05, 0.2}, 0.3, {x, 0, 0});
                    scene.Hinge(post, jaw, {x, 0, 0.3}, {0, 1, 0});
                    TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(jaw));
                    push->SetApplicationPoint(x, 0, side < 0.0 ? -lower : 0.0);
                    push->SetForce(-side * force, 0, 0);
                    scene.solver->AddForce(push);
                }
                scene.Run(1.0);
                EXPECT_LT(scene.Position(box).Norm(), 0.1 * size);
            }
        }
    }
}

/// Two plates that swing side by side press a cube between them, which slides up and down there. Friction allows more
/// than one motion: where all the load is on one corner a side, the cube spins out.
TEST(Gripper, KeepsACubeBetweenSwingingPlates) {
    constexpr double size = 0.025, thickness = 0.008, length = 0.1, x = size + thickness;
    const auto findDepth = [](double step) {
        Scene scene({.friction = 0.5, .step = step});
        TYVDynRigidBody* palm = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        palm->SetFixed(true);
        TYVDynRigidBody* cube = scene.Box({size, size, size}, 0.1, {0, 0, -0.075});
        TYVDynRigidBody* plates[2];
        TYVDynHingeJoint* hinges[2];
        for (const int i : {0, 1}) {
            const double side = i == 0 ? -1.0 : 1.0;
            plates[i] = scene.Box({thickness, 0.02, 0.5 * length}, 0.15, {side * x, 0, -0.5 * length});
            hinges[i] = scene.Hinge(palm, plates[i], {side * x, 0, 0}, {0, 1, 0});
        }
        TYVDynForce* press = scene.Keep(scene.Factory()->CreateForce(plates[1]));
        press->SetTorque(0, 1.5, 0);
        scene.solver->AddForce(press);
        constexpr double start = 0.3, pace = 8.0, swing = 0.25, strength = 50.0;
        while (scene.solver->GetTime() < 3.0) {
            const double time = std::max(scene.solver->GetTime() + 0.5 * step - start, 0.0);
            hinges[0]->SetMotor(swing * pace * std::sin(pace * time), strength);
            scene.Run(step);
        }
        const Vector way = scene.Position(cube) - Vector{-x, 0, 0};
        double axes[3][3];
        plates[0]->GetRotationMatrix(axes);
        return -(axes[0][2] * way.x + axes[1][2] * way.y + axes[2][2] * way.z);
    };
    const double depth = findDepth(0.002);
    EXPECT_LT(depth, length + size);
    for (const double step : {0.01, 1.0 / 60.0, 0.02}) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        EXPECT_NEAR(findDepth(step), depth, 0.005);
    }
}

/// A parallelogram leads the hand round without turning it. The box hangs between two finger tips and swings.
TEST(Gripper, HoldsWhatSwingsWhileTheHandGoesRound) {
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene({.step = 0.01});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        constexpr double grip = 0.02;  // above the middle of the box
        TYVDynRigidBody *floor = scene.Floor(), *hand = scene.Body(nullptr, 3.0, {0.05, 0.05, 0.05}, {0.5, 0, 2});
        TYVDynHingeJoint* drive = nullptr;
        for (const double z : {1.9, 2.1}) {
            TYVDynRigidBody* arm = scene.Body(nullptr, 1.0, {0.02, 0.02, 0.02}, {0.25, 0, z});
            drive = scene.Hinge(floor, arm, {0, 0, z}, {0, 1, 0});
            scene.Hinge(arm, hand, {0.5, 0, z}, {0, 1, 0});
        }
        TYVDynRigidBody* box = scene.Box({half, half, half}, 0.5, {0.5, 0, 1.8});
        for (const double side : {-1.0, 1.0}) {
            TYVDynRigidBody* tip = scene.Ball(0.01, 0.2, {0.5, side * (half + 0.01), 1.8 + grip});
            auto* slider =
                scene.Join(scene.Factory()->CreateSliderJoint(hand, tip), {0.5, 0, 1.8 + grip}, {0, -side, 0});
            slider->SetMotor(0.05, 50.0);
        }
        const auto getPlace = [&] {
            double axes[3][3];
            box->GetRotationMatrix(axes);
            return scene.Position(box) + grip * Vector{axes[0][2], axes[1][2], axes[2][2]} - scene.Position(hand);
        };
        drive->SetMotor(0.0, 1e5);
        scene.Run(0.3);
        const Vector place = getPlace();
        for (double time = 0.0; time < 5.0; time += 0.01) {
            drive->SetMotor(std::sin(2.0 * time), 1e5);
            scene.Run(0.01);
        }
        EXPECT_LT((getPlace() - place).Norm(), 2e-3) << inJointCoordinates;
    }
}

/// Each plate only hangs on its neighbours, so that what presses one end and what holds all has to reach right through.
TEST(Gripper, HoldsARowOfPlatesThatAreOnlyPressedTogether) {
    constexpr int nbPlates = 20;
    constexpr double thickness = 0.1, mass = 0.1;
    Scene scene({.friction = 0.6, .step = 0.02});
    TYVDynRigidBody* wall = scene.Box({0.05, 0.2, 0.2}, 5.0, {-0.05, 0, 0});
    wall->SetFixed(true);
    const double end = nbPlates * thickness;
    TYVDynRigidBody* jaw = scene.Box({0.05, 0.2, 0.2}, 5.0, {end + 0.05, 0, 0});
    scene.Join(scene.Factory()->CreateSliderJoint(wall, jaw), {end, 0, 0}, {1, 0, 0});
    TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(jaw));
    push->SetForce(-20.0 * nbPlates * mass * 9.81, 0, 0);
    scene.solver->AddForce(push);
    std::vector<TYVDynRigidBody*> plates;
    for (int i = 0; i < nbPlates; ++i)
        plates.push_back(scene.Box({thickness / 2, 0.1, 0.1}, mass, {thickness * (i + 0.5), 0, 0}));
    scene.Run(1.0);
    for (const TYVDynRigidBody* plate : plates)
        EXPECT_GT(scene.Position(plate).z, -thickness);  // some slip at first, until the load has reached through
}

/// A motor presses a block between two jaws, which it leaves sliding. All corners carry the same, so their friction
/// does not turn it.
TEST(Gripper, LetsWhatSlipsOutFallStraight) {
    for (const double step : {0.001, 0.005, 0.01, 0.02}) {
        for (const double press : {20.0, 60.0}) {
            for (const double friction : {0.05, 0.1}) {
                SCOPED_TRACE(testing::Message() << "step " << step << ", " << press << " N, friction " << friction);
                Scene scene({.friction = friction, .step = step});
                TYVDynRigidBody *fixed = scene.Box({0.02, 0.06, 0.06}, 1.0, {-0.07, 0, 1}),
                                *jaw = scene.Box({0.02, 0.06, 0.06}, 0.5, {0.07, 0, 1}),
                                *block = scene.Box({0.05, 0.04, 0.04}, 0.5, {0, 0, 1});
                fixed->SetFixed(true);
                scene.Join(scene.Factory()->CreateSliderJoint(fixed, jaw), {0.07, 0, 1}, {1, 0, 0})
                    ->SetMotor(-0.5, press);
                TYVDynForce* pull = scene.Keep(scene.Factory()->CreateForce(block));
                pull->SetForce(0, 0, -4.0 * friction * press);
                scene.solver->AddForce(pull);
                while (scene.Position(block).z > 0.85) {
                    scene.Run(step);
                    Vector spin;
                    block->GetAngularVelocity(spin.x, spin.y, spin.z);
                    ASSERT_LT(spin.Norm(), 0.1);
                    ASSERT_LT(scene.solver->GetTime(), 1.0);
                }
            }
        }
    }
}

/// Its weight presses two bent arms to a log, which hang crosswise on a winch. Where that stops dead, all fly on, and
/// the log falls back into the jaws: both have to take it, though one is there a hair before the other.
TEST(Gripper, LogTongsHoldWhenTheWinchStops) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double speed : {0.2, 0.3, 0.4, 0.5}) {
            for (double radius = 0.1; radius < 0.205; radius += 0.02) {
                SCOPED_TRACE(testing::Message() << step << " s, " << speed << " m/s, radius " << radius);
                Scene scene({.friction = 0.9, .step = step});
                const double pivot = 4.0 * radius, reach = 2.0 * radius, top = pivot + 2.2 * reach, inertia = 0.2;
                TYVDynRigidBody *post = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *log = scene.Box({radius, 0.8, radius}, 100.0, {0, 0, radius}),
                                *hook = scene.Body(nullptr, 20.0, {1, 1, 1}, {0, 0, top});
                post->SetFixed(true);
                TYVDynSliderJoint* winch =
                    scene.Join(scene.Factory()->CreateSliderJoint(post, hook), {0, 0, top}, {0, 0, 1});
                std::vector<TYVDynRigidBody*> arms;
                for (const double side : {-1.0, 1.0}) {
                    TYVDynCompound* jaw = scene.Factory()->CreateCompound(1);
                    const double place[] = {side * (radius + 0.022), 0, radius - pivot}, turn[] = {0, 0, 0, 1};
                    jaw->AddPart(scene.Keep(scene.Factory()->CreateBox(0.02, 0.04, 0.03)), place, turn, nullptr);
                    arms.push_back(scene.Body(jaw, 8.0, {inertia, inertia, inertia}, {0, 0, pivot}));
                    const Vector end{-side * reach, 0, pivot + 0.6 * reach};
                    TYVDynRigidBody* link = scene.Body(nullptr, 2.0, {0.1, 0.1, 0.1}, 0.5 * (end + Vector{0, 0, top}));
                    scene.Hinge(arms.back(), link, end, {0, 1, 0});
                    scene.Hinge(hook, link, {0, 0, top}, {0, 1, 0});
                }
                scene.Hinge(arms[0], arms[1], {0, 0, pivot}, {0, 1, 0});
                for (const double share : {0.2, 0.4, 0.6, 0.8, 1.0}) {
                    winch->SetMotor(share * speed, 1e5);
                    scene.Run(0.1);
                }
                scene.Run(0.5);
                winch->SetMotor(0.0, 1e5);
                const double height = scene.Position(log).z;
                scene.Run(1.0);
                // What flies loose comes down half a step sooner or later than what joints hold.
                EXPECT_NEAR(scene.Position(log).z, height, 0.002 + 0.5 * step * speed);
                EXPECT_LT(scene.Velocity(log).Norm(), 0.01);  // all of it may swing a little
            }
        }
    }
}
