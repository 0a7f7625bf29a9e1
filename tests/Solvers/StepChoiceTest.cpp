#include "Solvers/JointCoordinates/StepChoice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "Driver/VEQDynSolver.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "tests/Host/Scene.h"

namespace {

/// Planks between two banks, with two joints to a seam, and just as long as these are apart.
TEST(StepChoice, ATautBridgeKeepsNobodyWaiting) {
    constexpr double half = 0.15, width = 0.5, step = 1.0 / 60.0;
    constexpr double workOfASecond = 4e7;  // functions of all parts of a step
    for (const int nbPlanks : {5, 15, 30}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* bank = scene.Rod(1.0, {0, 0, 1});
        bank->SetFixed(true);
        std::vector<TYVDynRigidBody*> bodies{bank};
        for (int i = 0; i < nbPlanks; ++i)
            bodies.push_back(scene.Box({half, width, 0.02}, 5.0, {(2 * i + 1) * half, 0, 0}));
        bodies.push_back(bank);
        for (int i = 1; i < nbPlanks; ++i)
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, bodies[i], bodies[i + 1]));
        for (int i = 0; i <= nbPlanks; ++i) {
            for (const double side : {-width, width}) {
                TYVDynPointToPointJoint* joint =
                    scene.Keep(scene.Factory()->CreatePointToPointJoint(bodies[i], bodies[i + 1]));
                joint->SetAnchorPoint(2 * i * half, side, 0);
                scene.solver->AddJoint(joint);
            }
        }
        double most = 0.0;
        for (int i = 0; i < 60; ++i) {
            scene.solver->Simulate();
            VEQDynRRTree& tree = *scene.solver->GetTYVDynSolverImpl().GetMotionSolver().GetPhysicals()[1]->tree;
            const double nbParts = tree.GetIntegrator().GetNbParts();
            most = std::max(most, nbParts * tree.GetDynamics().GetNbFunctions());
        }
        EXPECT_LT(most, step * workOfASecond) << nbPlanks;
        EXPECT_NEAR(scene.Position(bodies[nbPlanks / 2]).z, 0.0, 0.1 * half);
    }
}

}  // namespace
