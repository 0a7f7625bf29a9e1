#include "Solvers/MotionStep.h"

#include <gtest/gtest.h>

#include "Driver/VEQDynSolver.h"
#include "tests/Host/Scene.h"

namespace {

/// Small boxes that rock on their edges: contacts that open for a step have to hold on.
struct Rocking {
    Rocking() : scene({.step = 0.02}) {
        scene.solver->EnableRRMode();
        scene.Floor();
        for (int i = 0; i < 4; ++i) {
            bodies.push_back(scene.Box({0.01, 0.01, 0.01}, 0.01, {0.1 * i, 0.0, 0.013}));
            bodies.back()->RotateAroundAxis(0.1 * i, 0.0, 0.013, 0.1 + 0.1 * i, 0.0, 1.0, 0.0);
        }
        scene.solver->Simulate();
    }

    void Step(bool triesFirst) {
        constexpr double h = 0.02;
        VEQDynSolver& solver = scene.solver->GetTYVDynSolverImpl();
        const auto solve = [&](double step, bool mayGoBack) {
            BegunStep begun(solver.GetMotionSolver(), step, mayGoBack);
            solver.GetCollisionDetection().ComputeCollisions(false);
            solver.GetMotionSolver().AddCollisionResponses(solver.GetCollisionDetection().GetCollisions());
            return std::move(begun).Solve();
        };
        if (triesFirst) solve(1.5 * h, true).TakeBack();
        solve(h, false).Accept();
    }

    Scene scene;
    std::vector<TYVDynRigidBody*> bodies;
};

TEST(MotionStep, LeavesNothingBehindWhenItIsTakenBack) {
    Rocking straight, hesitant;
    for (int step = 0; step < 100; ++step) {
        straight.Step(false);
        hesitant.Step(true);
        for (std::size_t i = 0; i < straight.bodies.size(); ++i) {
            double expected[7], found[7];
            straight.bodies[i]->GetCenterOfMassPlacement(expected);
            hesitant.bodies[i]->GetCenterOfMassPlacement(found);
            for (int k = 0; k < 7; ++k)
                ASSERT_EQ(found[k], expected[k]) << "body " << i << ", step " << step;
        }
    }
}

}  // namespace
