/*
 * Runs three kinds of optimizer on small mechanisms and checks that the solver moves the bodies as
 * it does without them. The builders fill a Scene with bodies and joints, and a table says how
 * many degrees of freedom each model has and how many joints each optimizer takes away. GetJoints
 * records the joints before Run, and after ApplyResult the solver has to hold the same ones again.
 * Further tests cut off memory during Run, or offer it joints that look superfluous at the start
 * but carry a stop or let go later.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "tests/Host/Scene.h"

// Optimizers exchange joints and leave the motion alone.

namespace {

constexpr Vector across = {0, 1, 0};

/// Two hinges with different axes, which together lock two bodies.
void Lock(Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& at) {
    // Each hinge takes 5 freedoms, so the pair takes 10 where two bodies have only 6 between them.
    // At least 4 constraints are therefore redundant.
    scene.Hinge(a, b, at, across);
    scene.Hinge(a, b, at, {1, 0, 0});
}

TYVDynRigidBody* Ground(Scene& scene) {
    TYVDynRigidBody* ground = scene.Rod(1.0, {0.5, 0, 0});
    ground->SetFixed(true);
    return ground;
}

/// One pendulum of three rods, which hangs down by an angle.
void BuildLockedChain(Scene& scene, double angle) {
    // This is the x axis turned about +y, so a positive angle points down: 0.6 gives about (0.83,
    // 0, -0.56).
    const Vector along = {std::cos(angle), 0, -std::sin(angle)};
    TYVDynRigidBody* rods[3];
    for (int i = 0; i < 3; ++i) {
        // The rods are laid level with centres at 0.5, 1.5 and 2.5, then turned about the origin
        // rather than their own centres. So they stay in one line, and their ends meet at 1 and 2
        // times along.
        rods[i] = scene.Rod(1.0, {i + 0.5, 0, 0});
        rods[i]->RotateAroundAxis(0, 0, 0, angle, 0, 1, 0);
    }
    scene.Hinge(Ground(scene), rods[0], {0, 0, 0}, across);
    for (int i = 0; i < 2; ++i) {
        scene.Hinge(rods[i], rods[i + 1], (i + 1) * along, across);
        // The second hinge forbids the bend that the first allows, so the rods move as one and
        // only the swing at the origin is left. With the hinge on the ground the chain has 5
        // joints.
        scene.Hinge(rods[i], rods[i + 1], (i + 1) * along, along);
    }
}

/// A rigid joint that needs no help.
void BuildWeldedPendulum(Scene& scene) {
    TYVDynRigidBody *first = scene.Rod(1.0, {0.5, 0, 0}), *second = scene.Rod(1.0, {1.5, 0, 0});
    scene.Hinge(Ground(scene), first, {0, 0, 0}, across);
    Lock(scene, first, second, {1, 0, 0});
    // The weld alone holds the rods together, so the hinges from Lock add nothing. Of 4 joints,
    // the one on the ground and one link are enough, hence the 2 saved in the table.
    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(first, second)));
}

/// The slider stands still for a moment, but only for a moment.
void BuildCrankSliderAtDeadCentre(Scene& scene) {
    TYVDynRigidBody *ground = Ground(scene), *crank = scene.Rod(1.0, {0.5, 0, 0}), *rod = scene.Rod(1.0, {1.5, 0, 0}),
                    *slider = scene.Rod(1.0, {2.5, 0, 0});
    // Crank and rod lie in line with the slide, so the crank's tip moves along z and the slider
    // has no speed however fast the crank turns. Judged by speeds at this instant, the slider
    // would pass for fixed. In the plane, three moving bodies have 9 freedoms and four joints take
    // 2 each, which leaves 1.
    scene.Hinge(ground, crank, {0, 0, 0}, across);
    scene.Hinge(crank, rod, {1, 0, 0}, across);
    scene.Hinge(rod, slider, {2, 0, 0}, across);
    scene.Join(scene.Factory()->CreateSliderJoint(ground, slider), {2, 0, 0}, {1, 0, 0});
}

/// Two couplers on the same cranks: each slides on the other for a moment, on a circle.
void BuildParallelograms(Scene& scene) {
    TYVDynRigidBody *ground = Ground(scene), *left = scene.Rod(1.0, {0, 0, 1}), *right = scene.Rod(1.0, {1, 0, 1}),
                    *low = scene.Rod(1.0, {0.5, 0, 1}), *high = scene.Rod(1.0, {0.5, 0, 2});
    // Counted in the plane, 4 moving bodies have 12 freedoms and 6 hinges take 2 each, which would
    // leave 0. Since the cranks are parallel and equal, one constraint repeats the others and 1
    // freedom remains.
    for (TYVDynRigidBody* crank : {left, right}) {
        const double x = crank == left ? 0.0 : 1.0;
        scene.Hinge(ground, crank, {x, 0, 0}, across);
        scene.Hinge(crank, low, {x, 0, 1}, across);
        scene.Hinge(crank, high, {x, 0, 2}, across);
    }
    // The cranks stand upright, where weight alone does not turn them. The push starts the motion
    // that the test compares.
    scene.SetVelocity(low, {0.5, 0, 0});
}

struct Model {
    const char* name;
    void (*build)(Scene& scene);
    int nbDofs;
    // Indexed by the kind given to MakeOptimizer. {0, 2, 1} for a chain of 5 joints means that 5,
    // 3 and 4 of them are left.
    int nbJointsSaved[3];  // by each optimizer
};
constexpr Model models[] = {
    {"locked chain", [](Scene& scene) { BuildLockedChain(scene, 0.0); }, 1, {0, 2, 1}},
    {"leaning locked chain", [](Scene& scene) { BuildLockedChain(scene, 0.6); }, 1, {0, 2, 1}},
    {"welded pendulum", BuildWeldedPendulum, 1, {2, 2, 2}},
    {"crank and slider", BuildCrankSliderAtDeadCentre, 1, {0, 0, 0}},
    {"parallelograms", BuildParallelograms, 1, {0, 0, 0}},
};

TYVDynOptimizer* MakeOptimizer(Scene& scene, int kind) {
    TestFactory& factory = scene.Factory();
    if (kind == 0) return scene.Keep(factory->CreateOptimizerRedundantConstraints());
    if (kind == 1) return scene.Keep(factory->CreateOptimizerRigidification());
    return scene.Keep(factory->CreateOptimizerRemodeling());
}

// Sorted by address, so two lists are equal when they hold the same joint objects, whatever order
// the solver keeps them in.
std::vector<TYVDynJoint*> GetJoints(const TYVDynSolver& solver) {
    std::vector<TYVDynJoint*> joints;
    for (int i = 0; i < solver.GetNbJoints(); ++i)
        joints.push_back(solver.GetJoint(i));
    std::ranges::sort(joints);
    return joints;
}

TEST(Optimizers, KeepTheMotionAndLeadBack) {
    // The last one turns numbers that are round otherwise into such as have rounding errors.
    for (const Scene::Setup& setup : {Scene::Setup(), {.metre = 1000.0}, {.scaleDistance = 0.3}}) {
        for (const Model& model : models) {
            for (int kind = 0; kind < 3; ++kind) {
                SCOPED_TRACE(testing::Message() << model.name << ", optimizer " << kind << ", metre " << setup.metre
                                                << ", scale " << setup.scaleDistance);
                // Both scenes are built by the same calls, so body i of one solver matches body i
                // of the other. Only scene is optimized.
                Scene reference(setup), scene(setup);
                for (Scene* s : {&reference, &scene}) {
                    s->solver->EnableRRMode();
                    s->solver->SetIntegratorType(TYVDyn_RK4);
                    model.build(*s);
                }
                TYVDynOptimizer* optimizer = MakeOptimizer(scene, kind);
                const auto joints = GetJoints(*scene.solver);
                optimizer->Run(scene.solver);
                EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, model.nbDofs);
                EXPECT_EQ(static_cast<int>(joints.size()) - scene.solver->GetNbJoints(), model.nbJointsSaved[kind]);
                // The first pass runs with the optimizer's joints, the second with those that
                // ApplyResult has put back. The second ApplyResult then has to leave the original
                // joints as they are.
                for (const bool isOptimized : {true, false}) {
                    scene.Run(0.3);
                    reference.Run(0.3);
                    for (int i = 0; i < scene.solver->GetNbPhysicals(); ++i) {
                        EXPECT_LT((scene.Position(scene.solver->GetPhysical(i)) -
                                   reference.Position(reference.solver->GetPhysical(i)))
                                      .Norm(),
                                  1e-6)
                            << isOptimized;
                    }
                    optimizer->ApplyResult(scene.solver);
                    EXPECT_EQ(GetJoints(*scene.solver), joints);
                }
            }
        }
    }
}

TEST(Optimizers, LeaveAWholeModelWhereMemoryIsUsedUp) {
    for (int kind = 0; kind < 3; ++kind) {
        // The limits are 0, 1, 3, 7 and so on up to 1023, so that Run is cut off at quite
        // different depths.
        for (int available = 0; available < 2000; available += 1 + available) {
            Scene scene;
            scene.solver->EnableRRMode();
            BuildLockedChain(scene, 0.0);
            TYVDynOptimizer* optimizer = MakeOptimizer(scene, kind);
            const auto joints = GetJoints(*scene.solver);
            // The limit is set once the model stands and lifted right after Run, so that building
            // and checking do not meet it. How many joints were saved is not checked here, since
            // that may depend on where Run was cut off.
            scene.Factory().allocator.FailAfter(available);
            optimizer->Run(scene.solver);
            scene.Factory().allocator.FailAfter(-1);
            EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, 1);
            optimizer->ApplyResult(scene.solver);
            EXPECT_EQ(GetJoints(*scene.solver), joints);
        }
    }
}

TEST(Optimizers, SpareWhatActsAlongAJointAndWhatMayLetGo) {
    constexpr double stop = 0.5;
    const auto weld = [](Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b, double strength) {
        TYVDynRigidJoint* joint = scene.Keep(scene.Factory()->CreateRigidJoint(a, b));
        if (strength > 0.0) joint->SetBreakingForceAndTorque(strength, strength);
        scene.solver->AddJoint(joint);
        return joint;
    };
    // Declared outside the loops, so it outlives the scenes whose controllers use its formulas.
    VEQKJFactory formulas;
    const auto switchOff = [&formulas](Scene& scene, TYVDynJoint* joint, double when) {
        // The solver's time goes into this variable, and the controller sets P_Enabled to time <
        // when. With 0.1 the joint holds for a tenth of a second and is off from then on.
        VEQKJVariable* time = formulas.CreateVariable();
        scene.solver->MapOuputParamValue(O_Time, time);
        joint->MapOuputParamValue(P_Enabled, nullptr);
        TYVDynParamController* controller = scene.Keep(scene.Factory()->CreateParamController());
        controller->SetParameter(joint->GetParamVarForExpression(P_Enabled));
        controller->SetExpression(scene.Keep(
            scene.Factory()->CreateExpression(formulas.CreateLess(time, formulas.CreateRealConstant(when)))));
        scene.solver->AddParamController(controller);
    };
    for (int kind = 0; kind < 3; ++kind) {
        for (const char* what : {"door with a stop", "flap whose latch breaks", "hatch whose latch is switched off",
                                 "load whose second weld breaks"}) {
            SCOPED_TRACE(testing::Message() << what << ", optimizer " << kind);
            Scene scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = Ground(scene), *rod = scene.Rod(1.0, {0.5, 0, 0});
            double angle = 0.0;  // from the level, in the end
            // The first letter picks the case, so a new case needs a letter of its own; anything
            // but d, f and h becomes the load.
            if (*what == 'd') {
                scene.Hinge(ground, rod, {0, -1, 0}, across);
                // Both hinges share one axis, so the second looks redundant, but it alone carries
                // the stop at 0.5 rad.
                scene.Hinge(ground, rod, {0, 1, 0}, across)->SetUpperLimit(stop, 0.0);
                angle = stop;
            } else if (*what == 'f' || *what == 'h') {
                TYVDynRigidBody* handle = scene.Rod(1.0, {1.5, 0, 0});
                scene.Hinge(ground, rod, {0, 0, 0}, across)->SetUpperLimit(stop, 0.0);
                weld(scene, rod, handle, 0.0);
                // While the latch holds, rod, handle and ground are one rigid piece and the hinge
                // seems to do nothing. Once it lets go, the hinge and its stop are what guide the
                // fall.
                TYVDynJoint* latch = weld(scene, ground, handle, *what == 'f' ? 0.1 : 0.0);
                if (*what == 'h') switchOff(scene, latch, 0.1);
                angle = stop;
            } else {
                weld(scene, ground, rod, 0.0);
                // The weak weld gives way under the load, so the first one must not have been
                // dropped as its duplicate.
                weld(scene, ground, rod, 0.1);
            }
            TYVDynOptimizer* optimizer = MakeOptimizer(scene, kind);
            optimizer->AddIndex(eHinge);
            const auto joints = GetJoints(*scene.solver);
            optimizer->Run(scene.solver);
            EXPECT_EQ(GetJoints(*scene.solver), joints) << "in their order";
            scene.Run(2.0);
            // The rod's centre is 0.5 from the axis. At the stop of 0.5 rad it rests near (0.439,
            // 0, -0.240), and the load stays at (0.5, 0, 0).
            const Vector at = scene.Position(rod), expected = 0.5 * Vector{std::cos(angle), 0, -std::sin(angle)};
            EXPECT_LT((at - expected).Norm(), 1e-3);
        }
    }
}

}  // namespace
