#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "tests/Host/Scene.h"
#include "tests/Support/EnvironmentVariable.h"

// What a host sees of the steps within its own.

namespace {

class Watcher final : public TYVDynInternalFrameObserver {
public:
    void BeginInternalFrame(double, TYVDynSolver*) override {}
    void EndInternalFrame(double time, TYVDynSolver* solver) override {
        longest = std::max(longest, time - last);
        last = time;
        EXPECT_EQ(solver->GetTime(), time);
        look();
    }

    std::function<void()> look;
    double last = 0.0, longest = 0.0;
};

/// A pendulum that strikes the floor on its way, and a box that lies there. To watch them changes no more than the
/// tolerance to which the time of the blow is found.
void WatchPendulumAndBox() {
    Vector end[2];
    for (const bool isWatched : {false, true}) {
        Scene scene({.step = 0.02});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.1, 0.1, 0.1}, 2.0, {5, 0, 0.1}),
                        *bob = scene.Ball(0.1, 1.0, {1, 0, 1});
        for (TYVDynRigidBody* body : {box, bob})
            body->SetAutoSleep(false);
        TYVDynHingeJoint* hinge = scene.Hinge(floor, bob, {0, 0, 1}, {0, 1, 0});
        hinge->SetReactionForceComputed(true);
        Watcher watcher;
        double off = 0.0, lowest = 1.0;
        int nbBlows = 0;
        watcher.look = [&] {
            const Vector p = scene.Position(bob) - Vector{0, 0, 1}, v = scene.Velocity(bob);
            lowest = std::min(lowest, p.z);
            EXPECT_NEAR(scene.ContactForce(box).z, 2.0 * 9.81, 0.2);
            if (scene.ContactForce(bob).Norm() > 0.0) return void(++nbBlows);
            double onA[6], onB[6];
            hinge->GetReactionForces(onA, onB);
            const double along = onB[0] * p.x + onB[1] * p.y + onB[2] * p.z;
            off = std::max(off, std::abs(along + v.Norm() * v.Norm() - 9.81 * p.z));
        };
        if (isWatched) scene.solver->SetUserPointer(&watcher);
        scene.Run(0.6);
        end[isWatched] = scene.Position(bob);
        if (!isWatched) continue;
        EXPECT_LE(watcher.longest, 0.02 + 1e-9);
        EXPECT_NEAR(watcher.last, 0.6, 1e-9);
        EXPECT_LT(off, 0.01);
        EXPECT_GT(nbBlows, 0);
        EXPECT_GT(lowest, -0.9001);
    }
    EXPECT_LT((end[1] - end[0]).Norm(), 1e-5);
}

TEST(InnerSteps, AreShownOnceTheyHoldWithAllThatActsThen) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, because the variable is read once
    const EnvironmentVariable wanted("TYVDynTStopInternalFrames", "TRUE");
    EXPECT_EXIT((WatchPendulumAndBox(), std::exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

}  // namespace
