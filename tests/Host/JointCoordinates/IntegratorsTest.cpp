#include <gtest/gtest.h>

#include <cmath>

#include "tests/Host/Scene.h"

namespace {

/// Where a top on a ball joint, which a spring pulls, has its end after a while.
Vector SwingTop(TYVDynIntegratorType type, double step) {
    Scene scene({.step = step});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(type);
    TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 2});
    ground->SetFixed(true);
    TYVDynRigidBody* top = scene.Body(nullptr, 1.0, {0.3, 0.2, 0.1}, {0.3, 0, 0.4});
    scene.SetVelocity(top, Cross(Vector{0, 0, 6}, Vector{0.3, 0, 0.4}), {0, 0, 6});
    auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, top));
    joint->SetAnchorPoint(0, 0, 0);
    scene.solver->AddJoint(joint);
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(ground, top));
    spring->SetStiffness(30.0);
    spring->SetRestLength(1.0);
    scene.solver->AddSpring(spring);
    scene.Run(0.4);
    double r[3][3];
    top->GetRotationMatrix(r);
    return scene.Position(top) + Vector{r[0][1], r[1][1], r[2][1]};
}

TEST(JointCoordinates, EveryIntegratorConvergesWithItsOrder) {
    const Vector exact = SwingTop(TYVDyn_RK4, 1e-4);
    struct Case {
        TYVDynIntegratorType type;
        int order;
    };
    for (const Case& c : {Case{TYVDyn_Euler, 1},
                          {TYVDyn_Symplectic_Euler, 1},
                          {TYVDyn_MidPoint, 2},
                          {TYVDyn_RK4, 4},
                          {TYVDyn_Verlet, 1},
                          {TYVDyn_Newmark, 2},
                          {TYVDyn_ImplicitEuler, 1},
                          {TYVDyn_BDF2Gear, 2}}) {
        const double coarse = (SwingTop(c.type, 4e-3) - exact).Norm(), fine = (SwingTop(c.type, 2e-3) - exact).Norm();
        EXPECT_GT(coarse / fine, 0.85 * std::pow(2.0, c.order)) << "integrator " << c.type;
        EXPECT_LT(fine, 0.1) << "integrator " << c.type;
    }
    // These choose their own steps, the second one by the tolerances of the solver's configuration.
    EXPECT_LT((SwingTop(TYVDyn_DOPRI45, 0.1) - exact).Norm(), 1e-5);
    EXPECT_LT((SwingTop(TYVDyn_DASSL, 0.1) - exact).Norm(), 1e-4);
}

}  // namespace
