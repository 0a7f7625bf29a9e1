/*
 * Bounds the work that steps cost for two stiff mechanisms, a taut bridge of planks and a heavy
 * load on a light chain. Each test builds its scene, simulates step by step, and asks the tree's
 * integrator after a step into how many parts it was cut. The bridge multiplies this by the number
 * of functions and bounds the worst step, while the chain bounds the sum over the later half of
 * its run. Both also check positions, so low cost alone does not pass.
 */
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
        // The one bank stands at both ends of this list, with the planks at 1 to nbPlanks between,
        // which closes the bridge to a loop through the fixed body.
        std::vector<TYVDynRigidBody*> bodies{bank};
        for (int i = 0; i < nbPlanks; ++i)
            bodies.push_back(scene.Box({half, width, 0.02}, 5.0, {(2 * i + 1) * half, 0, 0}));
        bodies.push_back(bank);
        // Neighbours touch at their seam: the first plank ends at x = 0.3, where the second
        // begins. The rule keeps contacts there from adding to the joints.
        for (int i = 1; i < nbPlanks; ++i)
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, bodies[i], bodies[i + 1]));
        for (int i = 0; i <= nbPlanks; ++i) {
            for (const double side : {-width, width}) {
                TYVDynPointToPointJoint* joint =
                    scene.Keep(scene.Factory()->CreatePointToPointJoint(bodies[i], bodies[i + 1]));
                // Seam i lies at x = 0.3 i, so 5 planks have six seams from 0 to 1.5 and twelve
                // joints.
                joint->SetAnchorPoint(2 * i * half, side, 0);
                scene.solver->AddJoint(joint);
            }
        }
        double most = 0.0;
        for (int i = 0; i < 60; ++i) {
            scene.solver->Simulate();
            // Fetched anew after each step, so nothing here relies on a tree that lives on from
            // one step to the next.
            VEQDynRRTree& tree = *scene.solver->GetTYVDynSolverImpl().GetMotionSolver().GetPhysicals()[1]->tree;
            const double nbParts = tree.GetIntegrator().GetNbParts();
            most = std::max(most, nbParts * tree.GetDynamics().GetNbFunctions());
        }
        // A step may use its share of a second's work, 4e7 / 60 or about 667000 functions, however
        // many planks there are.
        EXPECT_LT(most, step * workOfASecond) << nbPlanks;
        // A plank near the middle, bodies[2] of 5, may leave the level of the joints by 0.015.
        EXPECT_NEAR(scene.Position(bodies[nbPlanks / 2]).z, 0.0, 0.1 * half);
    }
}

/// A motor draws a trolley along, from which half a tonne hangs on links of 50 g: these quiver a few hundred times a
/// second, which equations would follow in hundreds of parts of each step.
TEST(StepChoice, ATautChainKeepsNobodyWaiting) {
    constexpr int nbLinks = 30, nbSteps = 50;
    // The 30 links of 2/30 m reach down 2 m, and the centre of the load lies 0.1 m below the last
    // of them.
    constexpr double half = 1.0 / nbLinks, length = 2.1;
    Scene scene({.step = 0.02});
    scene.solver->EnableRRMode();
    TYVDynRigidBody *rail = scene.Rod(1.0, {0, 0, 1}), *trolley = scene.Rod(50.0, {});
    rail->SetFixed(true);
    scene.Join(scene.Factory()->CreateSliderJoint(rail, trolley), {}, {1, 0, 0});
    TYVDynPhysicalMotorController* motor = scene.Keep(scene.Factory()->CreatePhysicalMotorController());
    const double point[] = {0, 0, 0}, direction[] = {1, 0, 0};
    motor->SetControlledPhysical(trolley, eDofType_Tx, point, direction, rail);
    motor->SetTargetAndMaxForce(0.2, 1e5);
    scene.solver->AddPhysicalController(motor);
    TYVDynRigidBody* last = trolley;
    const auto hang = [&](TYVDynRigidBody* next, double z) {
        TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
        joint->SetAnchorPoint(0, 0, z);
        scene.solver->AddJoint(joint);
        // The body just hung carries the next one, so the calls must go from the top down.
        last = next;
    };
    for (int i = 0; i < nbLinks; ++i)
        hang(scene.Body(nullptr, 0.05, {2e-5, 2e-5, 1e-5}, {0, 0, -(2 * i + 1) * half}), -2 * i * half);
    TYVDynRigidBody* load = scene.Body(nullptr, 500.0, {2, 2, 2}, {0, 0, -length});
    hang(load, -2.0);
    int nbParts = 0;
    for (int i = 0; i < nbSteps; ++i) {
        scene.solver->Simulate();
        VEQDynRRTree& tree = *scene.solver->GetTYVDynSolverImpl().GetMotionSolver().GetPhysicals()[1]->tree;
        if (i >= nbSteps / 2) nbParts += tree.GetIntegrator().GetNbParts();
        // Holds only while the chain is straight, since a bend would bring the load nearer to the
        // trolley; swinging as a whole changes nothing.
        ASSERT_NEAR((scene.Position(load) - scene.Position(trolley)).Norm(), length, 1e-3);
    }
    // The first 25 steps are not counted. The limit is 40 * 50 / 2 = 1000 parts for the other 25,
    // or 40 a step on average.
    EXPECT_LT(nbParts, 40 * nbSteps / 2);
}

}  // namespace
