#include <gtest/gtest.h>

#include "tests/CountingNew.h"
#include "tests/Host/Scene.h"

TEST(SteadyStep, TakesNothingFromTheHeap) {
    Scene scene;
    scene.Floor();
    for (int i = 0; i < 27; ++i) {
        TYVDynRigidBody* box = scene.Box({0.5, 0.5, 0.5}, 1.0, {1.0 * (i % 3), 1.2 * (i / 9), 0.5 + i / 3 % 3});
        box->SetAutoSleep(false);
    }
    scene.Run(2.0);
    const int nbBlocks = scene.Factory().allocator.GetNbAllocations();
    const int nbNewsBefore = nbNews;
    scene.Run(1.0);
    EXPECT_EQ(scene.Factory().allocator.GetNbAllocations(), nbBlocks);
    EXPECT_EQ(nbNews, nbNewsBefore);
}

/// Cranks on the ground with a coupler between them, driven by a motor, and a box on the floor.
TEST(SteadyStep, TakesNothingFromTheHeapInJointCoordinates) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.Floor();
    scene.Box({0.5, 0.5, 0.5}, 1.0, {5, 5, 0.5});
    TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 0});
    ground->SetFixed(true);
    TYVDynRigidBody *cranks[2], *coupler = scene.Rod(1.0, {0.5, 0, 3});
    for (int i = 0; i < 2; ++i) {
        cranks[i] = scene.Rod(1.0, {1.0 * i, 0, 2.5});
        TYVDynHingeJoint* hinge = scene.Hinge(ground, cranks[i], {1.0 * i, 0, 2}, {0, 1, 0});
        if (i == 0) hinge->SetMotor(1.0, 100.0);
        scene.Hinge(cranks[i], coupler, {1.0 * i, 0, 3}, {0, 1, 0})->SetReactionForceComputed(true);
    }
    constexpr double wholeTurn = 6.3;  // with both dead centres
    scene.Run(wholeTurn);
    const int nbBlocks = scene.Factory().allocator.GetNbAllocations();
    const int nbNewsBefore = nbNews;
    scene.Run(wholeTurn);
    EXPECT_EQ(scene.Factory().allocator.GetNbAllocations(), nbBlocks);
    EXPECT_EQ(nbNews, nbNewsBefore);
}
