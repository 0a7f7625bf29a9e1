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
