/*
 * Steps simulations whose host removes, releases, moves or misconfigures objects between steps,
 * runs the allocator dry, or passes in values that are not finite. A test typically builds a
 * `Scene`, disturbs it, goes on with `Simulate()` or `Scene::Run`, and then checks result codes,
 * resting heights or the free fall of a bystander. Two calls end a body's stay: `RemovePhysical`
 * takes it out of the solver, and the factory's `Release` gives up the test's own reference, so
 * the tests vary their order. What passes through `Scene::Keep` is not released by the tests,
 * while what they create straight from the factory is released by hand. Expected numbers rest on a
 * step of 0.01 and a gravity of 9.81 unless a test sets something else.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <random>

#include "tests/Host/FlexibleBeam.h"
#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"
#include "tests/Host/Scene.h"

// Hosts take things away and do things wrong while the simulation runs. `Scene` checks at its end that all memory has
// come back.

namespace {

/// The sanitizers tell whether anybody still asks for the bodies that are gone.
TEST(Lifetime, AMechanismMayGoBesideAFlexibleBody) {
    // The beam stays clamped to the wall throughout, while a second mechanism on the same wall
    // comes and goes. The steps after its departure therefore still have a flexible body and a
    // joint to solve.
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynFactory& factory = scene.Factory();
    TYVDynRigidBody* wall = scene.Rod(1.0, {});
    wall->SetFixed(true);
    const FlexibleBeam beam(scene, BeamModel(), {0, 0, 0}, 200.0);
    TYVDynJoint* clamp = scene.Keep(factory.CreateRigidJoint(wall, beam.body));
    clamp->SetFrameB(beam.nodes[0]);
    scene.solver->AddJoint(clamp);

    // The bob is created without `Keep`, so the test holds the reference and can end it in the
    // middle of the simulation. It shares the wall's inertia instead of creating one.
    TYVDynRigidBody* bob = factory.CreateRigidBody(nullptr, nullptr, wall->GetInertia());
    bob->SetPosition(0, 5, 0);
    TYVDynHingeJoint* hinge = factory.CreateHingeJoint(wall, bob);
    hinge->SetAnchorPoint(1, 5, 0);
    hinge->SetAxis(0, 1, 0);
    scene.solver->AddPhysical(bob);
    scene.solver->AddJoint(hinge);
    EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
    // Only the body is taken out of the solver. The hinge is released without a `RemoveJoint`, so
    // the solver has to cope with a joint whose body has left and which the host no longer holds.
    scene.solver->RemovePhysical(bob);
    factory.Release(hinge);
    factory.Release(bob);
    // Several steps follow, so that anything still kept from the earlier step has a chance to be
    // used after the release.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
}

TEST(Lifetime, WhatLiesOnSomethingMayGoWhileItMoves) {
    Scene scene({.step = 0.01});
    TYVDynFactory& factory = scene.Factory();
    scene.Floor();
    scene.Box({0.5, 0.5, 0.1}, 5.0, {0, 0, 0.1});
    // The shape is kept by the scene, but the body is not, because the test releases it itself.
    // The box below reaches up to 0.1 + 0.1 = 0.2, and the load's centre starts 0.1 above that.
    TYVDynRigidBody* load = factory.CreateRigidBody(scene.Keep(factory.CreateBox(0.1, 0.1, 0.1)), scene.material);
    load->SetPosition(0, 0, 0.3);
    scene.solver->AddPhysical(load);
    // Two steps of 0.01 let the solver meet the pair before the load is taken away. The single
    // step afterwards has to manage with what it remembers of them.
    scene.Run(0.02);
    scene.solver->RemovePhysical(load);
    factory.Release(load);
    EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
}

TEST(Lifetime, AnythingMayGoAtAnyTime) {
    // The seed is the only source of chance in a round, so one seed stands for one sequence of
    // draws.
    for (unsigned seed = 0; seed < 20; ++seed) {
        std::mt19937 random(seed);
        // Draws an index from 0 to n - 1. It needs n > 0, since n - 1 would wrap around for zero;
        // the loop below draws from `bodies` only while there are some.
        const auto pick = [&](std::size_t n) { return std::uniform_int_distribution<std::size_t>(0, n - 1)(random); };
        Scene scene;
        TYVDynFactory& factory = scene.Factory();
        TYVDynRigidBody* floor = scene.Floor();
        std::vector<TYVDynRigidBody*> bodies;  // the test's own references
        std::vector<TYVDynCollisionRule*> rules;
        const auto addBody = [&] {
            TYVDynBox* shape = factory.CreateBox(0.5, 0.5, 0.5);
            TYVDynRigidBody* body = factory.CreateRigidBody(shape, scene.material);
            // The height uses the number of bodies before this one is appended: the first starts
            // at 0.5, the second at 1.5 and the twelfth at 11.5. The random shift of 0 to 0.9 in x
            // makes the stack uneven.
            body->SetPosition(0.3 * static_cast<double>(pick(4)), 0.0, 0.5 + static_cast<double>(bodies.size()));
            scene.solver->AddPhysical(body);
            // The body has to hold the shape on its own from here on, because the test gives up
            // its reference at once.
            factory.Release(shape);
            bodies.push_back(body);
        };
        for (int i = 0; i < 12; ++i)
            addBody();
        // Only cases 0 and 1 shorten the list, which is two draws out of eight. A body thus lasts
        // about four rounds on average, and twelve bodies take about 48, which leaves room for the
        // other changes in between.
        while (!bodies.empty()) {
            TYVDynRigidBody* body = bodies[pick(bodies.size())];
            switch (pick(8)) {
                case 0:  // removed, then given back
                case 1:  // given back, then removed
                {
                    // The body leaves the list before it is released, so no later round can pick a
                    // pointer to something that is gone. `body` is a copy of the pointer and is
                    // not affected by the erasure.
                    std::erase(bodies, body);
                    const bool removedFirst = pick(2) == 0;
                    if (removedFirst) {
                        scene.solver->RemovePhysical(body);
                        factory.Release(body);
                    } else {
                        factory.AddRef(body);
                        factory.Release(body);
                        scene.solver->RemovePhysical(body);
                        factory.Release(body);
                    }
                    break;
                }
                case 2:
                    // The partner is the floor or the first body in the list. The latter may be
                    // the picked body itself, so a rule may also name the same body twice.
                    rules.push_back(scene.solver->CreateCollisionRule(
                        pick(2) ? CollisionReaction : NoCollisionNoReaction, body, pick(2) ? floor : bodies.front()));
                    break;
                case 3:
                    if (rules.empty()) break;
                    // Half of the time the rule is released without being removed from the solver
                    // first, so both ways of letting go of a rule are covered.
                    if (pick(2)) scene.solver->RemoveCollisionRule(rules.back());
                    factory.Release(rules.back());
                    rules.pop_back();
                    break;
                case 4: {
                    TYVDynSphere* sphere = factory.CreateSphere(0.4);
                    // Two times out of three the body gets the sphere, otherwise it loses its
                    // shape altogether. The release below ends the test's reference in both cases.
                    body->SetShape(pick(3) ? sphere : nullptr);
                    factory.Release(sphere);
                    break;
                }
                case 5:
                    body->SetFixed(!body->IsFixed());
                    break;
                case 6:
                    body->SetMaterial(pick(2) ? scene.material : nullptr);
                    break;
                default:
                    body->Translate(0, 0, 0.5);
            }
            // Runs for 0 to 0.09 seconds. A draw of zero lets several changes pile up before the
            // solver sees them.
            scene.Run(0.01 * static_cast<double>(pick(10)));
        }
        // Rules that were not drawn by case 3 outlast the bodies they were made for. They must be
        // released before the scene ends, or its check for returned memory would fail.
        for (TYVDynCollisionRule* rule : rules)
            factory.Release(rule);
    }
}

/// The host has let go of the bodies, and the rules are for nobody any more.
TEST(Lifetime, RulesGoWithTheirBodies) {
    Scene scene;
    TYVDynFactory& factory = scene.Factory();
    // `stays` rests on the floor, with its half height of 0.5 at z = 0.5, and has a rule that
    // switches off its collision with the floor. Its fall shows later that the rule is still in
    // force.
    TYVDynRigidBody *floor = scene.Floor(), *stays = scene.Box({0.5, 0.5, 0.5}, 1.0, {9, 0, 0.5});
    TYVDynCollisionRule* held = nullptr;
    // Released at once, so that only the solver can keep the rule alive. The same is done with the
    // rule between the two spheres of each round.
    factory.Release(scene.solver->CreateCollisionRule(NoCollisionNoReaction, floor, stays));
    for (int i = 0; i < 20; ++i) {
        TYVDynSphere* shape = factory.CreateSphere(0.5);
        TYVDynRigidBody* pair[] = {factory.CreateRigidBody(shape, scene.material),
                                   factory.CreateRigidBody(shape, scene.material)};
        factory.Release(shape);
        for (TYVDynRigidBody* body : pair)
            scene.solver->AddPhysical(body);
        factory.Release(scene.solver->CreateCollisionRule(CollisionReaction, pair[0], pair[1]));
        TYVDynCollisionRule* withFloor = scene.solver->CreateCollisionRule(CollisionReaction, floor, pair[0]);
        // The rule from the previous round is given back only now, when its sphere has already
        // gone. A rule that the host still holds thus outlives one of its bodies in each round.
        if (held) factory.Release(held);
        held = withFloor;
        scene.Run(0.02);
        for (TYVDynRigidBody* body : pair) {
            scene.solver->RemovePhysical(body);
            factory.Release(body);
        }
    }
    scene.Run(0.02);
    // The loop makes 2 * 20 = 40 rules besides the first one. Only a few may be left, or the
    // solver would collect rules for bodies that no longer exist.
    EXPECT_LE(scene.solver->GetNbCollisionRules(), 3);
    // About 0.42 seconds have passed, in which free fall covers 0.5 * 9.81 * 0.42² ≈ 0.87. A box
    // that the floor still carried would have stayed near 0.5.
    EXPECT_LT(scene.Position(stays).z, 0.499) << "its rule goes on";
    // The host's last rule must still answer, although its sphere has been removed and released.
    EXPECT_LE(held->GetNbCollidables(), 2);
    factory.Release(held);
}

/// Joints that hold on to third bodies, to other joints, and to curves and surfaces of the host.
TEST(Lifetime, JointsAndWhatTheyNeedMayGoInAnyOrder) {
    for (unsigned seed = 0; seed < 40; ++seed) {
        // The curve and the sphere are declared before the scene, so they are destroyed after it.
        // The joints are given their plain addresses, and some joints may remain in the solver
        // until the scene ends.
        HostCurve circle;
        circle.cosine = {1, 0, 0};
        circle.sine = {0, 1, 0};
        circle.end = 2.0 * std::numbers::pi;
        circle.closed = true;
        HostSphere sphere(1.0);
        std::mt19937 random(seed);
        const auto pick = [&](std::size_t n) { return std::uniform_int_distribution<std::size_t>(0, n - 1)(random); };
        Scene scene;
        // Even seeds solve in joint coordinates and odd ones do not, so each mode gets 20 of the
        // 40 orders.
        if (seed % 2 == 0) scene.solver->EnableRRMode();
        TYVDynFactory& factory = scene.Factory();
        // Pairs an object with the call that takes it out of the solver. Bodies, joints and motors
        // need different calls, and this lets the loop below draw from all of them alike.
        struct Member {
            TYVDynObject* object;
            std::function<void()> remove;
        };
        std::vector<Member> members;  // with the test's own references
        const auto addBody = [&](const Vector& at) {
            TYVDynInertia* inertia = factory.CreateInertia();
            TYVDynRigidBody* body = factory.CreateRigidBody(nullptr, nullptr, inertia);
            factory.Release(inertia);
            body->SetPosition(at.x, at.y, at.z);
            scene.solver->AddPhysical(body);
            members.push_back({body, [&scene, body] { scene.solver->RemovePhysical(body); }});
            return body;
        };
        // Registers a joint and returns it with its own type, so that it can be set up in the same
        // statement. The joint is in the solver before its anchors, axes and partners are set,
        // which is harmless here because no step runs until all is built.
        const auto add = [&](auto* joint) {
            scene.solver->AddJoint(joint);
            members.push_back({joint, [&scene, joint] { scene.solver->RemoveJoint(joint); }});
            return joint;
        };
        TYVDynRigidBody *ground = addBody({}), *wheels[] = {addBody({0, 0, 0}), addBody({0, 0, 0})};
        ground->SetFixed(true);
        TYVDynHingeJoint* hinges[2];
        for (const int i : {0, 1})
            hinges[i] = add(factory.CreateHingeJoint(ground, wheels[i]));
        // The gear, like the equation joint after it, refers to the two hinges as well as to the
        // wheels. A hinge may therefore be drawn and released while another joint still needs it.
        add(factory.CreateGearJoint(wheels[0], wheels[1]))->SetCoupledJoints(hinges[0], hinges[1]);
        add(factory.CreateEquationParameterJoint(wheels[0], wheels[1]))->SetCoupledDofs(hinges[0], hinges[1], 0, 0);

        auto* points = add(factory.CreatePointPointSymmetryJoint(addBody({1, 0, 0}), addBody({-1, 0, 0})));
        // A third body that the joint depends on besides the two it connects. It is an ordinary
        // member of the list, so it may go before the joint does.
        points->SetReferenceBody(addBody({0, 0, 1}));
        points->SetFirstVector(1, 0, 0);
        auto* lines = add(factory.CreateLineLineSymmetryJoint2D(addBody({1, 0, 0}), addBody({-1, 0, 0})));
        lines->SetReferenceBody(ground);
        lines->SetThirdVector(0, 1, 0);
        auto* shaft = add(factory.CreateCVJoint(addBody({1, 0, 0}), ground));
        shaft->SetFirstAxis(1, 0, 0, 0, 1, 0);
        shaft->SetThirdAxis(1, 0, 0, 0, 0, 1);
        shaft->SetFourthAxis(1, 0, 0, 0, 1, 0);
        shaft->SetSecondAxis(1, 0, 0, 0, 0, 1);
        shaft->SetReferenceBody(addBody({0, 0, 0}));

        // The anchors are chosen to lie on the host's geometry from the start: (1, 0, 0) and (0,
        // 1, 0) on the unit circle, and (0, 0, -1) on the unit sphere for the foot.
        TYVDynPointCurveJoint* bead = add(factory.CreatePointCurveJoint(addBody({1, 0, 0}), ground));
        bead->SetAnchorPoint(1, 0, 0);
        bead->SetCurve(&circle);
        auto* car = add(factory.CreateSlideCurveJoint(addBody({0, 1, 0}), ground));
        car->SetAnchorPoint(0, 1, 0);
        car->SetCurve(&circle);
        auto* foot = add(factory.CreatePointSkinJoint(addBody({0, 0, -1}), ground));
        foot->SetAnchorPoint(0, 0, -1);
        foot->SetSkin(&sphere, nullptr);
        auto* post = add(factory.CreateLineSkinAntitangencyJoint(addBody({0, 0, 1}), ground));
        post->SetFirstPoint(0, 0, 1);
        post->SetFirstDirection(0, 0, 1);
        post->SetSkin(&sphere, nullptr);
        post->SetSkinBody(addBody({0, 0, 2}));
        // The motors drive a joint between bodies and a joint on a host curve, and either joint
        // may go before its motor. The casts give the list one common element type.
        for (TYVDynJoint* joint : {static_cast<TYVDynJoint*>(hinges[0]), static_cast<TYVDynJoint*>(bead)}) {
            TYVDynDofMotorController* motor = factory.CreateDofMotorController();
            motor->SetJoint(joint, 0);
            motor->SetTargetAndMaxForce(1.0, 1.0);
            scene.solver->AddDofController(motor);
            members.push_back({motor, [&scene, motor] { scene.solver->RemoveDofController(motor); }});
        }
        // `ASSERT_NE` returns from this lambda only, not from the test. After a failure the loop
        // therefore goes on and still releases the remaining members, and the seed in the message
        // tells which order failed.
        const auto step = [&] { ASSERT_NE(scene.solver->Simulate(), TYVDynSolver::motionFailed) << "seed " << seed; };
        while (!members.empty()) {
            for (std::size_t n = pick(3); n > 0; --n)
                step();
            const std::size_t i = pick(members.size());
            // Copied before the erasure, which destroys the element in the list; the copy is used
            // up to the release below.
            const Member member = members[i];
            members.erase(members.begin() + static_cast<std::ptrdiff_t>(i));
            // Without the removal, the test merely gives up its reference and the solver may still
            // be using the object. The optional step in between lets the solver run once while an
            // object is removed but not yet released.
            if (pick(2)) member.remove();
            if (pick(2)) step();
            factory.Release(member.object);
        }
        // The test holds no references any more, so this step works with whatever the solver has
        // kept for itself.
        step();
    }
}

TEST(Lifetime, TheSolverMayGoFirst) {
    Scene scene;
    TYVDynFactory& factory = scene.Factory();
    TYVDynSolver* solver = factory.CreateSolver(scene.solver->GetConfiguration());
    solver->SetWorld(scene.world);
    TYVDynSphere* shape = factory.CreateSphere(1.0);
    // Neither body is given a position, so the two spheres start in the same place and overlap.
    // This is what guarantees the collision events below.
    TYVDynRigidBody* a = factory.CreateRigidBody(shape);
    TYVDynRigidBody* b = factory.CreateRigidBody(shape);
    TYVDynCollisionLayer* layer = factory.CreateCollisionLayer();
    a->SetCollisionLayer(layer);
    solver->AddPhysical(a);
    solver->AddPhysical(b);
    solver->AddCollisionLayer(layer);
    TYVDynCollisionRule* rule = solver->CreateCollisionRule(CollisionReaction, a, b);
    TYVDynEventManager* events = solver->GetEventManager();
    EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
    EXPECT_GT(events->GetNbCollisionEvents(), 0);
    // This gives up the only reference the test has to the solver. The bodies, the layer, the rule
    // and the event manager are still held and are used below.
    factory.Release(solver);

    // A rule without a solver is empty but can still be asked.
    EXPECT_EQ(rule->GetNbCollidables(), 0);
    TYVDynCollisionEventData event;
    // The events of the last step stay readable for as long as the host holds the manager, and
    // they still name the right bodies.
    EXPECT_EQ(events->GetCollisionEvent(0, &event), TYVDynSuccess);
    EXPECT_TRUE(event.collidableA == a || event.collidableA == b);
    // Both calls would normally concern the solver. They must work on bodies whose solver has
    // gone.
    a->Translate(1, 0, 0);
    b->SetFixed(true);
    // The event manager is released like the created objects, although it came from a getter. The
    // casts bring the different types to their common base for the list.
    for (TYVDynObject* object : {(TYVDynObject*)shape, (TYVDynObject*)a, (TYVDynObject*)b, (TYVDynObject*)rule,
                                 (TYVDynObject*)layer, (TYVDynObject*)events}) {
        factory.Release(object);
    }
}

TEST(Lifetime, BodiesMoveFromSolverToSolver) {
    Scene scene;
    TYVDynSolver* other = scene.Keep(scene.Factory()->CreateSolver(scene.solver->GetConfiguration()));
    other->SetWorld(scene.world);
    TYVDynRigidBody* bodies[] = {scene.Ball(0.1, 1.0, {0, 0, 0}), scene.Ball(0.1, 1.0, {1, 0, 0})};
    scene.SetVelocity(bodies[1], {2, 0, 0});

    // A body belongs to one solver at a time. The attempt is ignored instead of moving the body,
    // so the second solver stays empty and the velocity is untouched.
    other->AddPhysical(bodies[1]);
    EXPECT_EQ(other->GetNbPhysicals(), 0) << "it belongs to another solver";
    EXPECT_EQ(other->Simulate(), TYVDynSolver::nothingToSimulate);
    EXPECT_EQ(scene.Velocity(bodies[1]).x, 2.0);

    // The collidable calls are used here as the counterparts of `RemovePhysical` and
    // `AddPhysical`; the body must leave and arrive just the same.
    scene.solver->RemoveCollidable(bodies[1]);
    EXPECT_EQ(scene.solver->GetNbPhysicals(), 1);
    other->AddCollidable(bodies[1]);
    EXPECT_EQ(other->GetPhysical(0), bodies[1]);
    EXPECT_EQ(other->Simulate(), TYVDynSolver::done);
    // One step of 0.01 at a speed of 2 leads from 1.0 to 1.02. The velocity has thus survived the
    // change of solver.
    EXPECT_NEAR(scene.Position(bodies[1]).x, 1.02, 1e-12);

    other->RemovePhysical(bodies[1]);
    scene.solver->AddPhysical(bodies[1], true);
    scene.Run(0.01);
    // Another step adds 0.02 after the way back. The step that the first solver takes here also
    // makes the ball that never left fall below zero.
    EXPECT_NEAR(scene.Position(bodies[1]).x, 1.04, 1e-12);
    EXPECT_LT(scene.Position(bodies[0]).z, 0.0);
}

/// A beam stays in the solver when a body at its end has left.
TEST(Lifetime, ABodyMayLeaveItsBeam) {
    Scene scene;
    TYVDynRigidBody *stays = scene.Rod(1.0, {0, 0, 0}), *leaves = scene.Rod(1.0, {1, 0, 0});
    TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(stays, leaves));
    // The rods are one unit apart, which is just the beam's length, so it starts without tension.
    beam->SetLength(1.0);
    const double moments[] = {1e-8, 1e-8, 1e-8};
    beam->SetSectionProperties(1e-4, 1e7, 0.3, moments, 0.1);
    scene.solver->AddSpring(beam);
    scene.Run(0.05);
    scene.solver->RemovePhysical(leaves);
    scene.Run(0.05);
    // Free fall for 0.1 seconds accounts for about 0.05. The wide bound is there to catch a rod
    // that is flung away by a beam whose other end has left.
    EXPECT_LT(scene.Position(stays).Norm(), 1.0);
}

TEST(Lifetime, BodiesThatShareAnInertiaAllSeeItChange) {
    Scene scene;
    TYVDynRigidBody* first = scene.Ball(0.1, 1.0, {0, 0, 0});
    TYVDynRigidBody* second = scene.Keep(scene.Factory()->CreateRigidBody(nullptr, nullptr, first->GetInertia()));
    scene.Run(0.01);
    // The mass is changed through the first body while the second is not yet in the solver. A
    // value cached for either of them would be out of date from here on.
    first->GetInertia()->SetMass(4.0);
    scene.Run(0.01);
    scene.solver->AddPhysical(second);
    const double center[] = {0, 0, 0}, impulse[] = {4, 0, 0};
    scene.solver->AddForceAtPoint(second, center, impulse, true);
    scene.Run(0.01);
    // An impulse of 4 on a mass of 4 gives a speed of 1. With the mass from before the change the
    // result would be different.
    EXPECT_NEAR(scene.Velocity(second).x, 1.0, 1e-12);
}

/// Meshes and the solver take memory when it comes to contacts, for the first time in the first step.
TEST(Lifetime, StepsAreDoneWithWhateverMemoryThereIs) {
    // Four corners and four triangles make a closed tetrahedron.
    const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
    const int triangles[] = {0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2};
    // The gaps grow with the count: 0, 1, 2, 3, 4, 6, 8, 11 and so on up to 59. Early failures are
    // tried one by one and later ones more coarsely, which keeps the number of runs small.
    for (int available = 0; available < 60; available += 1 + available / 4) {
        TestFactory factory;
        TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
        TYVDynSolver* solver = factory->CreateSolver(configuration);
        TYVDynWorld* world = factory->CreateWorld();
        TYVDynShape* shapes[] = {factory->CreateBox(1, 1, 1), factory->CreateMesh(4, 4, corners, triangles)};
        solver->SetWorld(world);
        for (TYVDynShape* shape : shapes) {
            TYVDynRigidBody* body = factory->CreateRigidBody(shape);
            solver->AddPhysical(body);
            factory->Release(body);
        }
        // The limit is set only after everything has been built, so that it strikes the step and
        // not the creation of the objects. A value of -1 lifts it again.
        factory.allocator.FailAfter(available);
        EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
        factory.allocator.FailAfter(-1);
        // A second step with enough memory shows that the poor one left nothing behind that would
        // stop the solver.
        EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
        for (TYVDynObject* object : {(TYVDynObject*)solver, (TYVDynObject*)world, (TYVDynObject*)configuration,
                                     (TYVDynObject*)shapes[0], (TYVDynObject*)shapes[1]})
            factory->Release(object);
    }
}

/// Contacts that the host has no memory for hold all the same.
TEST(Lifetime, NobodySinksInWhereMemoryIsUsedUp) {
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene;
        if (inJointCoordinates) scene.solver->EnableRRMode();
        scene.Floor();
        std::vector<TYVDynRigidBody*> boxes;
        for (int i = 0; i < 5; ++i)
            boxes.push_back(scene.Box({0.1, 0.1, 0.1}, 1.0, {0.3 * i, 0, 0.12}));
        // In these two steps the boxes fall by only a few thousandths. They are still in the air
        // when the memory runs out, so their contacts with the floor must form without any.
        scene.Run(0.02);
        scene.Factory().allocator.FailAfter(0);
        scene.Run(0.5);
        scene.Factory().allocator.FailAfter(-1);
        for (TYVDynRigidBody* box : boxes)
            EXPECT_NEAR(scene.Position(box).z, 0.1, 1e-3);
    }
}

/// What needs little memory is done as if there were enough.
TEST(Lifetime, ChangesAreNeverHalfDone) {
    // One place for the run with enough memory and one for the poor run, with `isPoor` as the
    // index.
    Vector places[2];
    for (const bool isPoor : {false, true}) {
        Scene scene;
        TYVDynFactory& factory = scene.Factory();
        TYVDynRigidBody* post = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 2});
        post->SetFixed(true);
        TYVDynRigidBody* arm = scene.Keep(factory.CreateRigidBody(scene.Keep(factory.CreateBox(0.5, 0.1, 0.1))));
        arm->SetPosition(0.5, 0, 2);
        TYVDynHingeJoint* hinge = scene.Keep(factory.CreateHingeJoint(post, arm));
        hinge->SetAnchorPoint(0, 0, 2);
        hinge->SetAxis(0, 1, 0);
        TYVDynSpring* spring = scene.Keep(factory.CreateSpring(post, arm));
        spring->SetStiffness(3.0);
        // Everything has been created by now. Only the calls up to the next `FailAfter` run short:
        // adding the three objects, naming the arm and setting its velocity.
        scene.Factory().allocator.FailAfter(isPoor ? 0 : -1);
        scene.solver->AddPhysical(arm);
        scene.solver->AddJoint(hinge);
        scene.solver->AddSpring(spring);
        arm->SetUniqueStringId("a name that is too long to fit into the string itself");
        arm->SetAngularVelocity(0, 1, 0);
        scene.Factory().allocator.FailAfter(-1);
        scene.Run(0.5);
        places[isPoor] = scene.Position(arm);
    }
    // The comparison is exact on purpose: both runs must do the same arithmetic, so even the
    // smallest difference means that a change was lost or only partly made.
    EXPECT_EQ(places[0].x, places[1].x);
    EXPECT_EQ(places[0].z, places[1].z);
    // Equal places would prove little if the arm had stayed at its height of 2 in both runs.
    EXPECT_LT(places[0].z, 1.9) << "it swings";
}

/// The host hears of it, and goes on as soon as there is memory again.
TEST(Lifetime, OperationsBearAShortageOfMemory) {
    // The lambdas capture nothing, so they convert to plain function pointers, and each operation
    // can be run on a fresh scene for each amount of memory.
    void (*const operations[])(Scene&) = {
        [](Scene& s) { s.solver->EnableRRMode(); },
        [](Scene& s) { s.solver->GetModelDofInfo(); },
        [](Scene& s) { s.solver->PreSolve(false, true); },
        [](Scene& s) { s.solver->BuildGraphDataModel(true); },
        [](Scene& s) { s.solver->Simulate(); },
    };
    for (const auto operation : operations) {
        for (int available = 0; available < 200; available += 1 + available / 4) {
            Scene scene;
            scene.Floor();
            TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 5}), *b = scene.Rod(1.0, {1, 0, 5});
            TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {5, 0, 0.1});
            // The solver steps once without the hinge and gets it only afterwards. The operation
            // thus finds a changed mechanism that it has to work through while memory is short.
            scene.Run(0.02);
            scene.Hinge(a, b, {0.5, 0, 5}, {0, 1, 0});
            scene.Factory().allocator.FailAfter(available);
            EXPECT_NO_THROW(operation(scene));
            scene.Factory().allocator.FailAfter(-1);
            // Taking a body out and stepping again changes the solver's lists once more, which
            // would trip over anything that the interrupted operation left half finished.
            scene.solver->RemovePhysical(ball);
            scene.Run(0.02);
        }
    }
}

TEST(Lifetime, BodyThatSleepsOnAJointMayBeAddedAgain) {
    Scene scene;
    scene.Floor();
    TYVDynRigidBody *post = scene.Box({0.1, 0.1, 0.1}, 1.0, {1, 0, 0.1}),
                    *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    post->SetFixed(true);
    scene.Hinge(post, box, {0.5, 0, 0.1}, {0, 0, 1});
    scene.Run(3.0);
    EXPECT_FALSE(box->IsAwakeDynamic());
    // The box is already in the solver and asleep. Adding it again must neither duplicate it nor
    // keep it from coming to rest once more.
    scene.solver->AddPhysical(box);
    scene.Run(3.0);
    EXPECT_FALSE(box->IsAwakeDynamic());
    EXPECT_NEAR(scene.Position(box).z, 0.1, 1e-3);
}

TEST(World, HoldsAgainWhatItsBoxComesToInclude) {
    Scene scene;
    scene.world->SetBoxSize(2, 2, 2);
    // The platform's top is at -9.5 + 0.5 = -9.0, far outside the small box of the world, which
    // reaches only from -1 to 1.
    scene.Box({5, 5, 0.5}, 1.0, {0, 0, -9.5})->SetFixed(true);
    TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 0});
    scene.Run(1.0);
    EXPECT_TRUE(ball->IsSleeping());
    // The ball of radius 0.1 is put to sleep where it leaves the box, at about -1 - 0.1.
    EXPECT_NEAR(scene.Position(ball).z, -1.1, 0.1);
    scene.world->SetBoxSize(100, 100, 100);
    scene.Run(3.0);
    // With the larger box the ball must wake by itself, fall on and rest one radius above the
    // platform, at -9.0 + 0.1. The remaining 7.8 take about 1.3 of the 3 seconds.
    EXPECT_NEAR(scene.Position(ball).z, -8.9, 1e-3);
}

/// Bodies that are woken outside the box must not be missed when something touches them inside.
TEST(World, TakesInBodiesThatWereWokenOutside) {
    for (const bool isMovedFirst : {false, true}) {
        Scene scene;
        scene.world->SetBoxSize(4, 4, 4);
        scene.Floor();
        // The world's box reaches to x = 2, so the ball lies outside and falls asleep although it
        // touches the floor.
        TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {5, 0, 0.1});
        scene.Run(0.1);
        EXPECT_TRUE(ball->IsSleeping());
        // Around the new centre the box spans x from 3 to 7 and takes in the ball. The two rounds
        // differ only in whether this happens before or after the ball is given its velocity.
        if (isMovedFirst) scene.world->SetBoxCenter(5, 0, 0);
        scene.SetVelocity(ball, {0, 1, 0});
        // Inside the box the velocity wakes the ball at once. Outside it, the ball goes on
        // sleeping and must start to move only when the box reaches it.
        EXPECT_NE(ball->IsSleeping(), isMovedFirst);
        if (!isMovedFirst) scene.world->SetBoxCenter(5, 0, 0);
        // Its underside is at 0.3 - 0.1 = 0.2, level with the top of the ball, so the two meet
        // from the start.
        scene.Box({0.1, 0.1, 0.1}, 1.0, {5, 0, 0.3});
        scene.Run(0.5);
        EXPECT_GT(scene.Position(ball).y, 0.1);
    }
}

/// Joints whose errors are never small enough have steps taken back. What is outside has no part in them.
TEST(World, TakesInMechanismsThatWereJoinedOutside) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.solver->EnableVariableTimeStep(true);
    scene.solver->SetMinVariableTimeStep(1e-3);
    scene.solver->GetConfiguration()->SetDAEOptionFlag(true);
    // No error can be below a negative tolerance, so the hinge at the origin keeps failing the
    // check and has its steps repeated.
    scene.solver->GetConfiguration()->SetLinearTolerance(-1.0);
    TYVDynRigidBody* post = scene.Rod(1.0, {0, 0, 0});
    post->SetFixed(true);
    scene.Hinge(post, scene.Rod(1.0, {1, 0, 0}), {0.5, 0, 0}, {0, 1, 0});
    TYVDynRigidBody *upper = scene.Rod(1.0, {5, 0, 300}), *lower = scene.Rod(1.0, {6, 0, 300});
    scene.Hinge(upper, lower, {5.5, 0, 300}, {0, 1, 0});
    scene.Run(0.02);
    // Both rods are shifted by the same amount, so the hinge between them still fits when they
    // enter the box.
    upper->SetPosition(5, 0, 2);
    lower->SetPosition(6, 0, 2);
    scene.Run(0.1);
    EXPECT_NEAR(scene.Position(lower).x - scene.Position(upper).x, 1.0, 1e-9);
    // The upper rod has fallen for exactly 0.1 seconds, to about 1.951. Steps that were taken back
    // for the other mechanism must not count for this one.
    EXPECT_NEAR(scene.Position(upper).z, 2 - 0.5 * 9.81 * 0.1 * 0.1, 1e-3);
}

TEST(Misuse, KeepsToTheBodyThatIsNowhere) {
    Scene scene;
    scene.Floor();
    // The body is in the solver at a place where its distances can no longer be squared without
    // overflowing. The box beside it has to land as usual.
    TYVDynRigidBody* lost = scene.Box({0.2, 0.2, 0.2}, 1.0, {1e300, 0, 0});
    TYVDynRigidBody* box = scene.Box({0.2, 0.2, 0.2}, 1.0, {0, 0, 0.5});
    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(box).z, 0.2, 1e-3);
    lost->SetPosition(1.0, 0.0, 0.5);
    // The velocity is cleared as well, so that the returned body falls from rest and lands like
    // any other.
    lost->SetLinearVelocity(0.0, 0.0, 0.0);
    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(lost).z, 0.2, 1e-3);
}

TEST(Misuse, LoadsThatAddUpToInfinityLetTheOthersGoOn) {
    Scene scene;
    TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 0}), *b = scene.Rod(1.0, {1, 0, 0}), *ball = scene.Rod(1.0, {0, 5, 0});
    scene.Hinge(a, b, {0.5, 0, 0}, {0, 1, 0});
    const double point[] = {0, 0, 0}, force[] = {1e308, 0, 0};
    // Each body is loaded twice. One force of 1e308 still fits into a double, but the sum of 2e308
    // is beyond its largest value of about 1.8e308 and becomes infinite.
    for (TYVDynRigidBody* body : {a, a, b, b})
        scene.solver->AddForceAtPoint(body, point, force, true);
    for (int i = 0; i < 10; ++i)
        scene.solver->Simulate();
    // Ten steps of 0.01 give 9.81 * 0.1 = 0.981. The ball has no tie to the loaded pair and must
    // fall as if the pair were not there.
    EXPECT_NEAR(scene.Velocity(ball).z, -0.981, 1e-9);
}

/// What carries a crate has been pressed as hard, and forgets that with the step.
TEST(Misuse, ALoadBeyondAllNumbersEndsNoLaterStep) {
    Scene scene;
    scene.Floor();
    TYVDynRigidBody* crate = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    scene.Run(0.1);
    const double point[] = {0, 0, 0}, force[] = {1e308, 0, 0};
    for (int i = 0; i < 2; ++i)
        scene.solver->AddForceAtPoint(crate, point, force, true);
    // The step has to report the trouble. The load applies to this step alone, so the run after it
    // must find the crate at rest on the floor again.
    EXPECT_NE(scene.solver->Simulate(), TYVDynSolver::done);
    scene.Run(0.1);
    EXPECT_NEAR(scene.Position(crate).z, 0.1, 1e-3);
}

TEST(Misuse, ShapesThatReachToInfinityEndNoStep) {
    for (const double far : {double(INFINITY), 1e300, std::nan("")}) {
        Scene scene;
        // The bad value is the middle sample of the 3 by 3 height field and the middle sphere of
        // the set. The neighbouring samples and spheres are ordinary, so the shapes are only
        // partly unusable.
        const double heights[] = {0, 0, 0, 0, far, 0, 0, 0, 0}, x[] = {0, far, 0.5}, y[] = {0, 0, 0},
                     radii[] = {1, 1, 1};
        for (const double z : {0.0, 1.5})
            scene.Body(scene.Factory()->CreateSphereSet(3, x, y, y, radii), 1.0, {1, 1, 1}, {0, 0, z});
        scene.Body(scene.Factory()->CreateHeightField(3, 3, 2, 2, heights), 1.0, {1, 1, 1}, {})->SetFixed(true);
        scene.Box({0.5, 0.5, 0.5}, 1.0, {0, 0, 0.4});
        TYVDynRigidBody* healthy = scene.Ball(0.1, 1.0, {50, 0, 0});
        scene.Run(0.5);
        // The ball is 50 away from the damaged shapes and only falls, so 0.5 seconds must give it
        // exactly the speed of free fall.
        EXPECT_NEAR(scene.Velocity(healthy).z, -9.81 * 0.5, 1e-9);
    }
}

/// Places, directions and end stops that are no numbers, or beyond all of them, leave a pendulum as it is.
TEST(Misuse, JointsBearWhatIsNowhere) {
    for (const bool inJointCoordinates : {false, true}) {
        Vector expected;
        // Zero comes first and stands for the undisturbed pendulum. Its result is stored in
        // `expected`, and the later values are compared with it, so the order of this list
        // matters.
        for (const double value : {0.0, std::nan(""), double(INFINITY), -double(INFINITY)}) {
            Scene scene;
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynFactory& factory = scene.Factory();
            TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 0}), *rod = scene.Rod(1.0, {0.5, 0, 0}),
                            *end = scene.Rod(1.0, {1.5, 0, 0});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
            auto* cross = scene.Keep(factory.CreateUniversalJoint(rod, end));
            cross->SetAnchorPoint(1, 0, 0);
            cross->SetFirstAxis(0, 1, 0);
            cross->SetSecondAxis(0, 0, 1);
            scene.solver->AddJoint(cross);
            // The joints already have valid anchors and axes. The bad values come on top of them
            // and must be refused without damaging what was set before.
            if (value != 0.0) {
                hinge->SetAnchorPoint(value, 0, 0);
                hinge->SetAxis(0, value, 0);
                hinge->SetUpperLimit(value, 0.5);
                hinge->SetLowerLimit(value, 0.5);
                cross->SetAnchorPoint(1, value, 0);
            }
            scene.Run(0.5);
            if (value == 0.0) expected = scene.Position(end);
            EXPECT_LT((scene.Position(end) - expected).Norm(), 1e-9) << value;
        }
    }
}

/// Bodies that the world's box has lost, that take no part or that are fixed anew are nothing that a mechanism or a
/// snapshot stumbles over.
TEST(Misuse, TiesBearBodiesThatAreNotThere) {
    const struct {
        const char* name;
        void (*act)(Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b);
    } cases[] = {
        {"added again outside the world's box, which then grows",
         [](Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b) {
             // Each body is carried far outside, left there for two steps so that the world loses
             // it, and then added again although it never left the solver. Growing the box brings
             // both back at the same spot.
             for (TYVDynRigidBody* body : {a, b}) {
                 body->SetPosition(0, 0, 300);
                 scene.Run(0.02);
                 scene.solver->AddPhysical(body);
             }
             scene.world->SetBoxSize(1000, 1000, 1000);
         }},
        {"joined outside the world's box, one of them fixed",
         [](Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b) {
             a->SetPosition(0, 0, 300);
             b->SetPosition(1, 0, 300);
             scene.Hinge(a, b, {0.5, 0, 300}, {0, 1, 0});
             scene.Run(0.02);
             scene.solver->EnableRRMode();
             scene.Run(0.02);
             a->SetFixed(true);
         }},
        {"on a spring to a body that has left",
         [](Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b) {
             scene.solver->RemovePhysical(a);
             scene.solver->AddSpring(scene.Keep(scene.Factory()->CreateSpring(a, b)));
         }},
    };
    for (const auto& [name, act] : cases) {
        SCOPED_TRACE(name);
        Scene scene;
        // The centres are 0.15 apart and the radii add up to 0.2, so the two balls overlap and
        // have a contact from the beginning.
        TYVDynRigidBody *a = scene.Ball(0.1, 1.0, {0, 0, 1}), *b = scene.Ball(0.1, 1.0, {0.15, 0, 1});
        TYVDynRigidBody* healthy = scene.Ball(0.1, 1.0, {5, 0, 1});
        act(scene, a, b);
        scene.SetVelocity(healthy, {1, 0, 0});
        // Taken after `act`, which may have run steps of its own. Only the distance covered in the
        // following 0.1 seconds counts.
        const double from = scene.Position(healthy).x;
        scene.Run(0.1);
        scene.solver->BuildGraphDataModel(true);
        EXPECT_NEAR(scene.Position(healthy).x - from, 0.1, 1e-9);
        // Where the two balls end up is left open. Their norms are added because a single infinite
        // or undefined coordinate makes the whole sum fail the check.
        EXPECT_TRUE(std::isfinite(scene.Position(a).Norm() + scene.Position(b).Norm()));
    }
}

/// Shorter steps do not help them, so the host hears of it at once, and time goes on.
TEST(Misuse, TimeGoesOnWhereJointsCannotBePutTogether) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.solver->SetMinVariableTimeStep(1e-6);
    scene.solver->GetConfiguration()->SetDurationAndSampling(10.0, 0.05);
    TYVDynRigidBody *left = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(1.0, {0.5, 0, 0}),
                    *right = scene.Rod(1.0, {1.5, 0, 0});
    left->SetFixed(true);
    right->SetFixed(true);
    scene.Hinge(left, rod, {0, 0, 0}, {0, 1, 0});
    scene.Hinge(rod, right, {1, 0, 0}, {0, 1, 0});
    // The rod reaches only from 0 to 1, but the second hinge now sits at 49.5 on the fixed body.
    // No motion can close that gap.
    right->SetPosition(50, 0, 0);
    // The sampling above asks for 0.05 per call. The clock must advance by that much even though
    // each call reports a failure.
    for (const double time : {0.05, 0.1}) {
        EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::motionFailed);
        EXPECT_NEAR(scene.solver->GetTime(), time, 1e-12);
    }
}

/// Where the host bears the error, the mechanism goes on from the best place nearby.
TEST(Misuse, JointsThatCannotHoldThrowNobodyAway) {
    Scene scene;
    scene.solver->EnableRRMode();
    // With such a tolerance the solver accepts the joints' errors instead of failing, which is
    // what lets the bodies be moved at all.
    scene.solver->GetConfiguration()->SetLinearTolerance(1e5);
    TYVDynFactory& factory = scene.Factory();
    TYVDynRigidBody *held = scene.Ball(0.1, 1.0, {-10, 2, -1}), *loose = scene.Ball(0.1, 1.0, {0, 1, 0}),
                    *ground = scene.Ball(0.1, 1.0, {-2, 0, -1});
    ground->SetFixed(true);
    const double turn[] = {0.57, -0.15, -0.57, 0.57};
    held->RotateByQuaternion(turn);
    scene.solver->AddJoint(scene.Keep(factory.CreatePointToPointJoint(held, ground)));
    scene.solver->AddJoint(scene.Keep(factory.CreatePointLineCoincidenceJoint(held, ground)));
    scene.Run(0.03);
    // The third joint arrives when the other two have already been solved for a few steps, so the
    // mechanism has to take in another body from where it stands.
    scene.solver->AddJoint(scene.Keep(factory.CreateLineLineAngleJoint(loose, held)));
    scene.Run(0.1);
    // The two start about 2.4 apart. The bound only has to tell a nearby compromise from a body
    // that is thrown far away.
    EXPECT_LT((scene.Position(loose) - scene.Position(ground)).Norm(), 10.0);
}

/// A joint that is made of others keeps its bodies, and they its solver: until that has gone.
TEST(Misuse, JointsOutliveTheirSolver) {
    TestFactory factory;
    TYVDynSolverConfig* config = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(config);
    TYVDynRigidBody *a = factory->CreateRigidBody(nullptr), *b = factory->CreateRigidBody(nullptr);
    solver->AddPhysical(a);
    solver->AddPhysical(b);
    TYVDynPointLineDistanceJoint* joint = factory->CreatePointLineDistanceJoint(a, b, true);
    factory->Release(solver);
    // The host has given up the solver, but the joint must still accept a change.
    joint->SetFirstDirection(1, 0, 0);
    for (TYVDynObject* object : {static_cast<TYVDynObject*>(joint), static_cast<TYVDynObject*>(a),
                                 static_cast<TYVDynObject*>(b), static_cast<TYVDynObject*>(config)})
        factory->Release(object);
}

TEST(Misuse, GetsItsErrorAndTheSimulationGoesOn) {
    Scene scene;
    TYVDynFactory& factory = scene.Factory();
    TYVDynSolver& solver = *scene.solver;
    int error = 0;
    EXPECT_EQ(factory.CreateSolver(nullptr, &error), nullptr);
    EXPECT_EQ(error, TYVDynCreateError_Missing);
    EXPECT_EQ(factory.CreateMaterial(0.5, 1.5, &error), nullptr);
    EXPECT_EQ(error, TYVDynCreateError_BadCoefficient);
    EXPECT_EQ(factory.CreateMaterial(1.5, 0.5, &error), nullptr);
    EXPECT_EQ(factory.CreateWorld(&error, 0.0), nullptr);

    // Nothing has been added yet. A refused step must leave the factory's scaling open, which the
    // next check confirms.
    EXPECT_EQ(solver.Simulate(), TYVDynSolver::nothingToSimulate);
    EXPECT_FALSE(factory.IsScalingFixed()) << "nothing has happened";
    TYVDynSolver* withoutWorld = scene.Keep(factory.CreateSolver(solver.GetConfiguration()));
    EXPECT_EQ(withoutWorld->Simulate(), TYVDynSolver::noWorld);

    TYVDynRigidBody* floor = scene.Floor();
    TYVDynRigidBody* box = scene.Box({0.5, 0.5, 0.5}, 1.0, {0, 0, 0.5});
    for (const double step : {0.0, -1.0}) {
        solver.SetTimeStep(step);
        EXPECT_EQ(solver.Simulate(), TYVDynSolver::stepTooSmall) << step;
    }
    solver.SetTimeStep(1e-9);  // joint coordinates allow any step
    EXPECT_EQ(solver.Simulate(), solver.IsRRModeEnabled() ? TYVDynSolver::done : TYVDynSolver::stepTooSmall);
    solver.SetTimeStep(0.01);
    // Remembered because the tiny limit below would otherwise spoil the ordinary steps at the end
    // of the test.
    const double longest = solver.GetMaxVariableTimeStep(), time = solver.GetTime();
    solver.EnableVariableTimeStep(true);
    // With steps this small no progress is possible. The call must return all the same and leave
    // the clock as it was.
    solver.SetMaxVariableTimeStep(1e-300);
    solver.SimulateToInitialConditions(0.1);
    EXPECT_EQ(solver.GetTime(), time);
    solver.EnableVariableTimeStep(false);
    solver.SetMaxVariableTimeStep(longest);

    EXPECT_EQ(floor->SetLinearVelocity(1, 0, 0), TYVDynPhysical::bodyIsFixed);
    const double nothing[4] = {};
    EXPECT_EQ(box->SetOrientation(nothing), TYVDynPositionable::noOrientation);
    // The array serves twice: as a whole it is an orientation that cannot be normalised, and from
    // its second element on it is a position whose last coordinate is infinite.
    const double infinite[4] = {0, 0, 0, INFINITY}, straight[4] = {0, 0, 0, 1};
    EXPECT_EQ(box->SetOrientation(infinite), TYVDynPositionable::noOrientation);
    TYVDynCompound* compound = scene.Keep(factory.CreateCompound(1));
    EXPECT_EQ(compound->AddPart(box->GetShape(), nothing, infinite, nullptr), TYVDynShape::noOrientation);
    EXPECT_EQ(compound->AddPart(box->GetShape(), infinite + 1, straight, nullptr), TYVDynShape::outOfRange);
    EXPECT_EQ(box->GetInertia()->SetPrincipalInertia(nothing, nothing), TYVDynInertia::noOrientation);
    EXPECT_EQ(scene.material->SetFriction(-0.1), TYVDynMaterial::badCoefficient);
    EXPECT_EQ(scene.world->SetBoxSize(1, 0, 1), TYVDynWorld::tooSmall);
    double value;
    EXPECT_EQ(solver.GetMaterialPairProperties(nullptr, 0, box, 0, value, value, value, value, value, value, value), 4);

    solver.AddPhysical(nullptr);
    solver.AddPhysical(box);
    solver.RemovePhysical(nullptr);
    solver.RemoveCollisionRule(nullptr);
    solver.SetWorld(nullptr);
    solver.SetConfiguration(nullptr);
    // Still just the floor and the box: null was ignored, and adding the box a second time did not
    // count it twice. Valid indices are therefore 0 and 1, and the two queries below ask on either
    // side.
    EXPECT_EQ(solver.GetNbPhysicals(), 2);
    EXPECT_EQ(solver.GetPhysical(2), nullptr);
    EXPECT_EQ(solver.GetPhysical(-1), nullptr);
    EXPECT_EQ(solver.GetCollisionRule(0), nullptr);
    EXPECT_EQ(solver.CreateCollisionRule(CollisionReactionOnlyOnSpecifiedFaces, floor, box), nullptr);
    EXPECT_EQ(solver.CreateCollisionRule(CollisionReaction, floor, nullptr), nullptr);
    EXPECT_EQ(solver.CreateCollisionRuleForSet(CollisionReaction, nullptr, nullptr, 3), nullptr);

    TYVDynPositionableNode* node = scene.Keep(factory.CreatePositionableNode());
    // A node must not become its own child, and removing a child that the box never had must leave
    // the box as it was.
    node->AddChild(node);
    box->RemoveChild(node);
    EXPECT_EQ(box->GetChild(0), nullptr);

    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(box).z, 0.5, 0.01);
}

TEST(Lifetime, ASpringMayHoldOnToABodyThatHasLeftTheSolver) {
    Scene scene;
    scene.Floor();
    // The centre is 0.09 above the floor at a radius of 0.1, so the ball has a contact, and with
    // its velocity a sliding one, before it is removed.
    TYVDynRigidBody* left = scene.Ball(0.1, 1.0, {0, 0, 0.09});
    scene.SetVelocity(left, {1, 0, 0});
    scene.Run(0.05);
    scene.solver->RemovePhysical(left);
    // Both ends of the spring are the same body, and that body is no longer in the solver.
    scene.solver->AddSpring(scene.Keep(scene.Factory()->CreateTorsionSpring(left, left)));
    TYVDynRigidBody* other = scene.Ball(0.1, 1.0, {0, 0, 5});
    scene.Run(0.1);
    EXPECT_NEAR(scene.Velocity(other).z, -9.81 * 0.1, 0.01);
}

TEST(Lifetime, ABodyMayGoWhileNobodyLooksForCollisions) {
    Scene scene;
    // Without detection the solver does no collision work in which it could notice that a body has
    // gone, so the removal itself has to clear up.
    scene.solver->SetCollisionDetectionEnabled(false);
    TYVDynRigidBody *gone = scene.Factory()->CreateRigidBody(nullptr), *other = scene.Ball(0.1, 1.0, {0, 0, 5});
    scene.solver->AddPhysical(gone);
    scene.Run(0.05);
    scene.solver->RemovePhysical(gone);
    scene.Factory()->Release(gone);
    scene.Run(0.05);
    // The two runs of 0.05 add up to 0.1 seconds of undisturbed fall, across the removal.
    EXPECT_NEAR(scene.Velocity(other).z, -9.81 * 0.1, 0.01);
}

}  // namespace
