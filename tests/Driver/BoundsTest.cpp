#include <gtest/gtest.h>

#include "Driver/VEQDynSolver.h"
#include "tests/Host/Scene.h"

/// A host that keeps a figure upright by a huge moment of inertia makes the library work on a small scale. There nobody
/// may come near everybody else.
TEST(Bounds, EndJustBeyondEachBodyOnAnyScale) {
    for (const double scale : {0.0, 1e-4, 1.0, 100.0}) {
        Scene scene({.scaleDistance = scale});
        scene.Box({0.5, 0.5, 0.5}, 1.0, {3, 0, 0})->SetFixed(true);
        scene.Body(scene.Factory()->CreateSphere(0.5), 80.0, {1e9, 1e9, 1e9}, {0, 0, 5});
        scene.Run(0.01);
        const double metre = scene.Factory()->GetScaleDistance();
        for (const auto& collidable : scene.solver->GetTYVDynSolverImpl().GetCollidables()) {
            const VEQTYV3Vector size = collidable->GetBounds().max - collidable->GetBounds().min;
            EXPECT_NEAR(size.z / metre, 1.0, 0.05) << "scale " << metre;
        }
    }
}
