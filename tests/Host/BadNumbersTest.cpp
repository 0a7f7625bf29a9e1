/*
 * Feeds NaN, infinities, zeros and impossible masses or inertias to the engine through its host
 * interface and checks that it refuses them, reports them or at least comes to an end. A Scene
 * holds the world, the solver and the list of messages that the host has received. A typical test
 * builds a few bodies, makes the bad call, reads the messages and then simulates to show that the
 * state is still sound. Some tests also pin down where such numbers are allowed: infinity as a
 * missing bound, NaN for vertices that nothing leads.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "tests/Host/Scene.h"

namespace {

/// A host that computes NaN or infinity is told which operation has refused it, and everything stays as it was.
TEST(BadNumbers, AreRefusedWhereTheHostGivesThem) {
    for (const double bad : {std::nan(""), HUGE_VAL, -HUGE_VAL}) {
        Scene scene;
        TYVDynFactory& factory = scene.Factory();
        TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 5});
        TYVDynForce* force = scene.Keep(factory.CreateForce(box));
        TYVDynSpring* spring = scene.Keep(factory.CreateSpring(scene.Rod(1.0, {0, 0, 9}), box));
        scene.solver->AddForce(force);
        const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
        const int triangle[] = {0, 1, 2};
        TYVDynSoftBody* soft =
            scene.Keep(factory.CreateSoftBody(scene.Keep(factory.CreateMesh(3, 1, corners, triangle)), 1.0));
        scene.solver->AddSpring(spring);
        TYVDynBushing* bushing = scene.Keep(factory.CreateBushing(scene.Rod(1.0, {0, 0, 8}), box));
        TYVDynBeam* beam = scene.Keep(factory.CreateBeam(scene.Rod(1.0, {0, 0, 7}), box));
        // turn serves as a quaternion, as a vertex position and as four heights, holed as three
        // corners of which the last is bad.
        const double zero = 0.0, one = 1.0, turn[] = {0, 0, bad, 1}, holed[] = {0, 0, 0, 1, 0, 0, 0, bad, 0};
        TYVDynSphereSet* balls = scene.Keep(factory.CreateSphereSet(1, &zero, &zero, &zero, &one));
        TYVDynMesh* mesh = scene.Keep(factory.CreateMesh(3, 1, corners, triangle));
        // A quad on three vertices: the first one is named twice.
        const int square[] = {0, 1, 2, 0};
        int error = 0;
        // The name is that of the operation that refuses, which need not be the one called:
        // SetStiffness is reported as SetParameter of the base class.
        const struct {
            const char* operation;
            std::function<void()> call;
        } cases[] = {
            {"TYVDynPhysical::SetLinearVelocity",
             [&] { EXPECT_EQ(box->SetLinearVelocity(0, bad, 0), TYVDynBadValue); }},
            {"TYVDynPhysical::SetAngularVelocity",
             [&] { EXPECT_EQ(box->SetAngularVelocity(0, bad, 0), TYVDynBadValue); }},
            {"TYVDynPositionable::SetPosition", [&] { box->SetPosition(0, 0, bad); }},
            {"TYVDynCollidable::Translate", [&] { box->Translate(bad, 0, 0); }},
            {"TYVDynForce::SetForce", [&] { force->SetForce(bad, 0, 0); }},
            {"TYVDynSpringBase::SetParameter", [&] { spring->SetStiffness(bad); }},
            {"TYVDynWorld::SetGravity", [&] { scene.world->SetGravity(0, 0, bad); }},
            {"TYVDynSolver::AddForceAtPoint",
             [&] {
                 const double point[3] = {}, impulse[] = {0, bad, 0};
                 scene.solver->AddForceAtPoint(box, point, impulse, true);
             }},
            {"TYVDynSoftBody::AddEdgeConstraints", [&] { soft->AddEdgeConstraints(bad); }},
            {"TYVDynSoftBody::SetDensity", [&] { soft->SetDensity(bad); }},
            {"TYVDynBushing::SetFramesOrientation", [&] { bushing->SetFramesOrientation(turn); }},
            {"TYVDynBushing::SetFrames", [&] { bushing->SetFrames(0, 0, 0, nullptr, 0, 0, 0, turn); }},
            {"TYVDynBeam::SetFrameAOrientation", [&] { beam->SetFrameAOrientation(turn); }},
            {"TYVDynSphereSet::AddSphere", [&] { EXPECT_NE(balls->AddSphere(0, bad, 0, 1), TYVDynSuccess); }},
            {"TYVDynSphereSet::SetSphere", [&] { EXPECT_NE(balls->SetSphere(0, 0, bad, 0, 1), TYVDynSuccess); }},
            {"TYVDynMesh::SetVertexPosition", [&] { EXPECT_NE(mesh->SetVertexPosition(0, turn), TYVDynSuccess); }},
            {"TYVDynFactory::CreateMesh", [&] { EXPECT_EQ(factory.CreateMesh(3, 1, holed, triangle), nullptr); }},
            {"TYVDynFactory::CreateQuadMesh", [&] { EXPECT_EQ(factory.CreateQuadMesh(3, 1, holed, square), nullptr); }},
            {"TYVDynFactory::CreateSphereSet",
             [&] { EXPECT_EQ(factory.CreateSphereSet(1, &zero, &bad, &zero, &one, &error), nullptr); }},
            {"TYVDynFactory::CreateHeightField",
             [&] { EXPECT_EQ(factory.CreateHeightField(2, 2, 1, 1, turn), nullptr); }},
            {"TYVDynFactory::CreateBuoyancy", [&] { EXPECT_EQ(factory.CreateBuoyancy(bad, 1.0), nullptr); }},
        };
        for (const auto& [operation, call] : cases) {
            // Cleared before the call, so that the one message found afterwards belongs to it.
            scene.messages.entries.clear();
            call();
            ASSERT_EQ(scene.messages.entries.size(), 1u) << operation;
            // The message must begin with the operation's name, not just contain it.
            EXPECT_EQ(scene.messages.entries[0].text.find(operation), 0u) << scene.messages.entries[0].text;
        }
        scene.Run(0.5);
        // Free fall from rest gives -4.905 m/s. A bad velocity, force, gravity or spring value
        // that had been kept would show here.
        EXPECT_NEAR(scene.Velocity(box).z, -9.81 * 0.5, 1e-6);
    }
}

/// What turns nothing, and what has no size.
TEST(BadNumbers, ZerosAreNoQuaternionAndNoRadius) {
    Scene scene;
    TYVDynFactory& factory = scene.Factory();
    TYVDynBushing* bushing = scene.Keep(factory.CreateBushing(scene.Rod(1.0, {0, 0, 8}), scene.Rod(1.0, {0, 0, 7})));
    const double quarter[] = {std::sqrt(0.5), 0, 0, std::sqrt(0.5)}, none[4] = {}, zero = 0.0, one = 1.0;
    // A sound orientation first, so that the test can tell a refused zero quaternion from one that
    // resets the frame.
    bushing->SetFramesOrientation(quarter);
    bushing->SetFramesOrientation(none);
    double told[4];
    bushing->GetFrameAOrientation(told);
    EXPECT_NEAR(told[0], quarter[0], 1e-12);
    // A call is not refused as a whole: the positions are taken although both orientations are
    // zero.
    bushing->SetFrames(1, 2, 3, none, 4, 5, 6, none);  // their places are sound
    double x, y, z;
    bushing->GetFrameAPosition(&x, &y, &z);
    EXPECT_EQ(x, 1.0);
    bushing->GetFrameAOrientation(told);
    EXPECT_NEAR(told[0], quarter[0], 1e-12);
    TYVDynShape *ball = scene.Keep(factory.CreateSphere(1.0)), *bounding = scene.Keep(factory.CreateBox(1, 1, 1));
    ball->SetBoundingShape(bounding);
    // Only the direction of the quaternion counts; it is brought to unit length, so 1e-4 comes
    // back as 0.7071.
    ball->SetBoundingShapeOrientation(1e-4, 0, 0, 1e-4);  // of any length but none
    double origin[3];
    ball->GetBoundingShape(bounding, origin, told);
    EXPECT_NEAR(told[3], quarter[0], 1e-12);
    TYVDynSphereSet* balls = scene.Keep(factory.CreateSphereSet(1, &zero, &zero, &zero, &one));
    for (const double radius : {0.0, -0.1}) {
        EXPECT_EQ(balls->AddSphere(0, 0, 0, radius), TYVDynShape::tooSmall);
        EXPECT_EQ(balls->SetSphere(0, 0, 0, 0, radius), TYVDynShape::tooSmall);
    }
    // The refused spheres have not been added, nor has the first one been lost.
    EXPECT_EQ(balls->GetNbSpheres(), 1);
    EXPECT_EQ(scene.material->SetRestitution(HUGE_VAL, true), TYVDynMaterial::badCoefficient);
    EXPECT_EQ(scene.material->SetSecondFriction(std::nan("")), TYVDynMaterial::badCoefficient);
}

/// Whoever leads some vertices of a soft body has nothing to say of the others.
TEST(BadNumbers, MayStandWhereNothingIsHeld) {
    Scene scene;
    const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0}, none = std::nan("");
    const int triangle[] = {0, 1, 2};
    TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(3, 1, corners, triangle));
    TYVDynSoftBody* soft = scene.Keep(scene.Factory()->CreateSoftBody(mesh, 1.0));
    soft->AddEdgeConstraints(1e3);
    // Ties vertex 0 alone to its target; the other two have no constraint that would read theirs.
    soft->AddFixConstraint(1e3, 0, nullptr, 1.0);
    scene.solver->AddSoftBody(soft);
    // NaN for vertices 1 and 2 must neither be reported nor reach vertex 0, which is linked to
    // them by edges.
    const double targets[] = {0, 0, 0.5, none, none, none, none, none, none};
    soft->SetConstraintTargets(targets);
    scene.Run(0.1);
    double place[3];
    mesh->GetVertex(0, place);
    EXPECT_NEAR(place[2], 0.5, 1e-3);
    EXPECT_TRUE(scene.messages.entries.empty());
}

/// Forces that no number can hold leave them where they were, and the host hears of it.
TEST(BadNumbers, LeaveClothAndSoftBodiesWhereTheyAre) {
    Scene scene;
    const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int triangle[] = {0, 1, 2};
    const auto makeMesh = [&] { return scene.Keep(scene.Factory()->CreateMesh(3, 1, corners, triangle)); };
    TYVDynSoftBody* soft = scene.Keep(scene.Factory()->CreateSoftBody(makeMesh(), 1.0));
    soft->AddEdgeConstraints(100.0);
    scene.solver->AddSoftBody(soft);
    TYVDynCloth* cloth = scene.Keep(scene.Factory()->CreateCloth(
        makeMesh(), scene.Keep(scene.Factory()->CreateClothProperties(0.5, 500.0, 2.0, 200.0, 0.0, 0.2, 0.0))));
    scene.solver->AddCloth(cloth);
    // The number itself is finite and passes as input, but its square exceeds what a double can
    // hold, so the trouble arises only within the step.
    const double velocity[] = {1e300, 0, 0};
    soft->SetVertexState(1, nullptr, velocity);
    cloth->AddVertexForce(1, 1e300, 0, 0);
    scene.Run(0.05);
    // Two messages for the whole run, with two broken objects in the scene.
    EXPECT_EQ(scene.messages.entries.size(), 2u);
    for (int i = 0; i < 3; ++i) {
        double ofSoft[3], ofCloth[3];
        soft->GetVertexState(i, ofSoft, nullptr);
        cloth->GetVertex(i, ofCloth, nullptr);
        for (int k = 0; k < 3; ++k) {
            // Gravity alone would move a free vertex by about 12 mm in 0.05 s, so the bound tells
            // staying in place from merely staying finite.
            EXPECT_NEAR(ofSoft[k], corners[3 * i + k], 0.01);
            EXPECT_NEAR(ofCloth[k], corners[3 * i + k], 0.01);
        }
    }
}

/// What has no bound is told by infinity.
TEST(BadNumbers, InfiniteStrengthIsNone) {
    Scene scene;
    TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 5});
    box->SetSleepTimeThreshold(HUGE_VAL);
    EXPECT_EQ(box->GetSleepTimeThreshold(), HUGE_VAL);
    // Infinity is a value here, NaN is not: the threshold keeps what it had.
    box->SetSleepTimeThreshold(std::nan(""));
    EXPECT_EQ(box->GetSleepTimeThreshold(), HUGE_VAL);
}

/// Steps have an end where a jointed body lies on the ground beside one whose mass is less than nothing.
TEST(BadNumbers, NegativeMassesKeepNobodyWaiting) {
    Scene scene;
    scene.Floor();
    TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    scene.Hinge(box, scene.Rod(1.0, {0, 0, 0.5}), {0, 0, 0.5}, {0, 0, 1});
    // This box stands far from the others and touches nothing. That the run returns at all is the
    // main check.
    scene.Box({0.1, 0.1, 0.1}, -10.0, {5, 0, 5});
    scene.Run(0.1);
    EXPECT_NEAR(scene.Position(box).z, 0.1, 0.01);
}

/// The angle by which a pendulum of a metre has fallen after a second that was let go on a level with its pivot.
double FallOfPendulum(double moment) {
    constexpr double step = 1e-5;
    double angle = 0.0, rate = 0.0;
    for (int i = 0; i < 100000; ++i) {
        // The inertia about the pivot is 1 kg at 1 m plus the body's own moment. The rate is
        // advanced before the angle, which keeps the energy from drifting.
        rate += step * 9.81 * std::cos(angle) / (1.0 + moment);
        angle += step * rate;
    }
    return angle;
}

/// A body without moments of inertia turns as a point does, and the host is told.
TEST(BadNumbers, BodiesWithoutMomentsSwingAsPoints) {
    for (const double moment : {0.0, 0.1}) {
        for (const double metre : {1.0, 1000.0}) {
            for (const double step : {0.001, 0.02}) {
                Scene scene({.step = step, .metre = metre});
                TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}),
                                *bob = scene.Body(nullptr, 1.0, {moment, moment, moment}, {1, 0, 0});
                post->SetFixed(true);
                bob->SetAngularDamping(0.0);
                scene.Hinge(post, bob, {}, {0, 1, 0});
                scene.Run(1.0);
                const Vector at = scene.Position(bob);
                // Half a swing takes about 1.18 s, so after one second the angle is still below
                // pi, where atan2 would jump.
                EXPECT_NEAR(std::atan2(-at.z, at.x), FallOfPendulum(moment), 0.002) << metre << " units a metre";
                // Moments of zero are reported, sound ones are not.
                EXPECT_EQ(scene.messages.entries.empty(), moment > 0.0);
            }
        }
    }
}

TEST(BadNumbers, AreToldWhereNoBodyCanHaveSuchAnInertia) {
    struct Case {
        double mass;
        Vector moments;
        std::size_t nbMessages;
    };
    // No moment may exceed the sum of the other two: 0.2 = 0.1 + 0.1 is the limit of a flat body
    // and passes, 5 > 0.02 does not.
    for (const auto& [mass, moments, nbMessages] : {Case{1.0, {0.1, 0.1, 0.2}, 0},
                                                    {0.0, {0.1, 0.1, 0.1}, 1},
                                                    {-1.0, {0.1, 0.1, 0.1}, 1},
                                                    {1.0, {0.01, 0.01, 5.0}, 1}}) {
        Scene scene;
        TYVDynRigidBody* body = scene.Body(nullptr, mass, moments, {});
        scene.Run(0.1);
        EXPECT_EQ(scene.messages.entries.size(), nbMessages) << mass << " kg, " << moments.z << " kg m²";
        body->GetInertia()->SetMass(2.0);
        scene.Run(0.1);
        // The new mass cures the two cases with a bad mass, which add no message. The bad moments
        // remain and are reported a second time.
        EXPECT_EQ(scene.messages.entries.size(), nbMessages + (moments.z > 1.0)) << "once for each change";
    }
}

/// Boxes whose host has left out their moments lie on each other all the same.
TEST(BadNumbers, BoxesWithoutMomentsStand) {
    for (const double step : {0.001, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        TYVDynRigidBody* boxes[2];
        for (int i = 0; i < 2; ++i)
            boxes[i] =
                scene.Body(scene.Factory()->CreateBox(0.1, 0.1, 0.1), 1.0, {0, 0, 0}, {0.02 * i, 0, 0.2 + 0.3 * i});
        scene.Run(3.0);
        EXPECT_NEAR(scene.Position(boxes[0]).z, 0.1, 0.005) << "step " << step;
        EXPECT_NEAR(scene.Position(boxes[1]).z, 0.3, 0.01) << "step " << step;
    }
}

/// The joints of a mechanism cannot bring a body back that is out of this world, and do not try for ever.
TEST(BadNumbers, JointsToBodiesWithoutReachKeepNobodyWaiting) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody* base = scene.Rod(1.0, {0, 0, 1});
    TYVDynRigidBody* lost = scene.Rod(1.0, {0, 0, -1e300});
    scene.Hinge(base, lost, {0, 0, 1}, {0, 0, 1});
    // A second hinge between the same two bodies, about another axis, closes a loop that has to be
    // solved for.
    scene.Hinge(base, lost, {0, 1, 1}, {0, 1, 0});
    // Nothing is expected of the result; the test passes if the call returns.
    scene.solver->Simulate();
}

}  // namespace
