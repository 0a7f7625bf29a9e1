/*
 * Checks mechanisms that are solved as trees in joint coordinates. One test closes a loop through
 * a joint that leaves all motions free, so a double pendulum has to swing as it does without it.
 * The other builds a tree directly from bodies, joints and a gear relation, and compares one step
 * with a spin worked out by hand. Both let EquationsCheck look at the tree at the end.
 */
#include "Solvers/JointCoordinates/IslandTreeBuilder.h"

#include <gtest/gtest.h>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynHingeJoint.h"
#include "Joint/VEQDynPointToPointJoint.h"
#include "Joint/VEQDynSliderJoint.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "tests/Host/Scene.h"
#include "tests/Support/CheckEquations.h"

namespace {

/// Three slides and a ball joint one after the other, with massless bodies between them: it holds nothing.
class LooseJoint final : public VEQDynJoint {
public:
    LooseJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, ePointPointDistance) {
        const VEQTYV3Point at = b.GetState().comPosition;
        // The chain goes from a over three made bodies to b. Three slides and the three turns of
        // the ball make six free motions, as many as b has without the joint.
        VEQDynPhysical* last = &a;
        for (const VEQTYV3Vector& axis : {VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0), VEQTYV3Vector(0, 0, 1)}) {
            VEQDynPhysical* next = AddFakeBody(at);
            auto* slide = AddElementaryJoint(new (allocator) VEQDynSliderJoint(allocator, *last, *next));
            slide->SetAxis(axis);
            slide->SetAnchorPoint(at);
            last = next;
        }
        AddElementaryJoint(new (allocator) VEQDynPointToPointJoint(allocator, *last, b))->SetAnchorPoint(at);
    }
    const char* GetClassName() const override { return "LooseJoint"; }
};

struct Pendulum : Scene {
    Pendulum() : Scene({.step = 1e-3}) {
        solver->EnableRRMode();
        solver->SetIntegratorType(TYVDyn_RK4);
        ground = Rod(1.0, {-0.5, 0, 0});
        ground->SetFixed(true);
        upper = Rod(1.0, {0.5, 0, 0});
        lower = Rod(1.0, {1.5, 0, 0});
        Hinge(ground, upper, {0, 0, 0}, {0, 1, 0});
        // The second axis is oblique to the first, so the lower arm leaves the plane in which the
        // upper one swings.
        Hinge(upper, lower, {1, 0, 0}, {1, 1, 0});
        Run(1e-3);  // the library has chosen its units
    }
    VEQDynRRTree& GetTree() {
        // The cast holds only because the constructor has chosen joint coordinates, and front()
        // needs the tree that its first step has made.
        auto& motion = static_cast<VEQDynMotionSolverImpSC&>(solver->GetTYVDynSolverImpl().GetMotionSolver());
        return *motion.GetTrees().front();
    }

    TYVDynRigidBody *ground, *upper, *lower;
};

/// A joint that is made of others closes a loop, from the ground as from a body that moves.
TEST(IslandTree, AJointThatHoldsNothingChangesNothing) {
    Pendulum plain;
    // The reference for all four cases below.
    plain.Run(1.0);
    for (const int partner : {0, 1}) {
        for (const bool reversed : {false, true}) {
            Pendulum pendulum;
            VEQDynPhysical& lower = pendulum.lower->GetTYVDynPhysicalImpl();
            VEQDynPhysical& other = (partner ? pendulum.upper : pendulum.ground)->GetTYVDynPhysicalImpl();
            VEQMemAllocator& allocator = lower.GetMemAllocator();
            // Reversed, the chain starts at the lower arm and its anchors lie at the centre of the
            // other body.
            const auto joint =
                VEQDynPublicRef<VEQDynJoint>::Adopt(reversed ? new (allocator) LooseJoint(allocator, lower, other)
                                                             : new (allocator) LooseJoint(allocator, other, lower));
            auto& motion = pendulum.solver->GetTYVDynSolverImpl().GetMotionSolver();
            motion.AddJoint(*joint);
            pendulum.Run(1.0);
            // Two for the hinges, six for the loose joint.
            EXPECT_EQ(pendulum.GetTree().GetEquations().GetNbVelocities(), 2 + 6);
            EXPECT_LT((pendulum.Position(pendulum.lower) - plain.Position(plain.lower)).Norm(), 1e-6);
            EquationsCheck(pendulum.GetTree()).Run();
            // The joint goes at the end of this round, before the pendulum does, so the solver has
            // to let go of it first.
            motion.RemoveJoint(*joint);
        }
    }
}

/// Two wheels whose hinges are geared: the second one turns half as fast, backwards.
TEST(IslandTree, ARelationTiesDegreesOfFreedom) {
    Scene scene({.gravity = {0, 0, 0}});
    TYVDynRigidBody* ground = scene.Ball(0.1, 1.0, {0, 0, 1});
    ground->SetFixed(true);
    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> joints;
    for (const double x : {0.0, 1.0}) {
        TYVDynRigidBody* wheel = scene.Body(nullptr, 1.0, {1, 1, 2}, {x, 0, 0});
        joints.push_back(&scene.Hinge(ground, wheel, {x, 0, 0}, {0, 0, 1})->GetTYVDynJointImpl());
        bodies.push_back(&wheel->GetTYVDynPhysicalImpl());
    }
    // The scene never steps here. It only supplies bodies and joints for a tree that is built and
    // moved by hand.
    TreeParts parts = BuildIslandTree(bodies, joints);
    // The second hinge turns by -0.5 times the angle of the first.
    parts.relations.push_back({{joints[0], joints[1]}, {0, 0}, -0.5, 0.0, joints[0]});
    VEQMemAllocator& allocator = bodies[0]->GetMemAllocator();
    const auto functions = VEQDynRef<VEQDynFunctionFactory>::Adopt(new (allocator) VEQDynFunctionFactory(allocator));
    {
        // The tree lives in a block of its own, so that it is gone before the cache of its
        // functions is cleared.
        const auto tree = std::make_unique<VEQDynRRTree>(functions, parts);
        bodies[0]->AddTorque({0, 0, 3.0});
        EXPECT_TRUE(tree->GetStep().Begin(TYVDyn_RK4, 0.1).Advance());
        // Both wheels have an inertia of 2 about z. The geared one counts with the square of its
        // ratio, so the torque of 3 moves 2 + 0.25 * 2 = 2.5, which gives 1.2 * 0.1 = 0.12 for the
        // first wheel and -0.06 for the second.
        const double spin = 3.0 / (2.0 + 0.25 * 2.0) * 0.1;
        EXPECT_NEAR(bodies[0]->GetState().angularVelocity.z, spin, 1e-12);
        EXPECT_NEAR(bodies[1]->GetState().angularVelocity.z, -0.5 * spin, 1e-12);
        EquationsCheck(*tree).Run();
    }
    functions->ClearCache();
}

}  // namespace
