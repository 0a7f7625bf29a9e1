#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/Scene.h"

namespace {

/// Joins a ground that does not move with a bob, in either order.
TYVDynHingeJoint* HangOnHinge(Scene& scene, TYVDynRigidBody* ground, TYVDynRigidBody* bob, bool groundFirst) {
    TYVDynHingeJoint* hinge = scene.Keep(groundFirst ? scene.Factory()->CreateHingeJoint(ground, bob)
                                                     : scene.Factory()->CreateHingeJoint(bob, ground));
    hinge->SetAnchorPoint(0, 0, 0);
    hinge->SetAxis(0, 1, 0);
    scene.solver->AddJoint(hinge);
    return hinge;
}

TEST(Hinge, SwingsWithThePeriodOfAPhysicalPendulum) {
    for (const bool groundFirst : {true, false}) {
        Scene scene({.step = 1e-3});
        TYVDynRigidBody* ground = scene.Box({0.05, 0.05, 0.05}, 1.0, {0, 0, 2});
        ground->SetFixed(true);
        const double angle = Degrees(2);
        TYVDynRigidBody* bob = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, -1});
        HangOnHinge(scene, ground, bob, groundFirst);
        bob->RotateAroundAxis(0, 0, 0, angle, 0, 1, 0);

        // From one crossing of the lowest point to the next but one.
        const auto x = [&] { return scene.Position(bob).x; };
        double crossings[3], before = x();
        for (int i = 0, n = 0; i < 3 && n < 10000; ++n) {
            scene.solver->Simulate();
            const double now = x();
            if (before * now <= 0.0) crossings[i++] = 1e-3 * (n + before / (before - now));
            before = now;
        }
        const double inertia = 1.0 + 2.0 / 3.0 * 0.01;
        EXPECT_NEAR(crossings[2] - crossings[0], 2 * std::numbers::pi * std::sqrt(inertia / 9.81), 2e-3);
    }
}

}  // namespace
