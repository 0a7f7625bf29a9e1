/*
 * Simulates one small mechanism of beams, a load and a fixed ground twice and hands its tree to
 * EquationsCheck; the second pass exchanges the two sides of the joints. The scene must be
 * complete before Simulate, and the trees are read from the motion solver only after it has
 * succeeded. The anchors run along the beams from x = 0 to x = 2, where the last joint leads back
 * to the ground and closes the loop.
 */
#include <gtest/gtest.h>

#include "Driver/VEQDynSolver.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "tests/Host/FlexibleBeam.h"
#include "tests/Support/CheckEquations.h"

namespace {

/// Two beams and a rigid body, held by all kinds of nodes: fixed ones, free ones and the end of a loop.
TEST(FlexibleBody, HasEquationsThatAgreeWithEachOther) {
    for (const bool isReversed : {false, true}) {
        Scene scene({.step = 1e-3});
        const BeamModel soft{.side = 0.05, .modulus = 2e5, .nbElements = 2};
        FlexibleBeam first(scene, soft, {0, 0, 0}, 4.0), second(scene, soft, {1, 0, 0}, 4.0);
        TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 0});
        ground->SetFixed(true);
        TYVDynRigidBody* load = scene.Rod(2.0, {1.5, 0, 0});
        const auto join = [&](auto create, TYVDynRigidBody* a, TYVDynFlexibleNode* nodeA, TYVDynRigidBody* b,
                              TYVDynFlexibleNode* nodeB, const Vector& at) {
            auto* joint = scene.Keep(isReversed ? create(b, a) : create(a, b));
            // Keeps a node with its own body: in the reversed first joint the ground comes second,
            // so first.nodes[0] moves to side A together with first.body.
            if (isReversed) std::swap(nodeA, nodeB);
            joint->SetAnchorPoint(at.x, at.y, at.z);
            if (nodeA) joint->SetFrameA(nodeA);
            if (nodeB) joint->SetFrameB(nodeB);
            scene.solver->AddJoint(joint);
        };
        const auto hinge = [&](auto* a, auto* b) { return scene.Factory()->CreateHingeJoint(a, b); };
        const auto ball = [&](auto* a, auto* b) { return scene.Factory()->CreatePointToPointJoint(a, b); };
        join(hinge, ground, nullptr, first.body, first.nodes[0], {0, 0, 0});
        join(ball, first.body, first.nodes[2], second.body, second.nodes[0], {1, 0, 0});
        join(hinge, second.body, second.nodes[1], load, nullptr, {1.5, 0, 0});
        join(ball, second.body, second.nodes[2], ground, nullptr, {2, 0, 0});
        scene.solver->EnableRRMode();
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        // The cast is unchecked, so the solver of this scene must really work with a
        // VEQDynMotionSolverImpSC.
        auto& motion = static_cast<VEQDynMotionSolverImpSC&>(scene.solver->GetTYVDynSolverImpl().GetMotionSolver());
        ASSERT_EQ(motion.GetTrees().size(), 1u);
        ASSERT_GT(first.descriptor->GetNbModes(), 2);
        EquationsCheck(*motion.GetTrees()[0]).Run();
    }
}

}  // namespace
