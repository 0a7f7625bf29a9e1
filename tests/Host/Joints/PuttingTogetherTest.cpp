/*
 * The first tests create and place joints while the parts lie where they belong, then turn or
 * scatter the parts, and only then add the joints, so that the solver has to bring the parts back.
 * That order carries these tests: an anchor or axis set after the move would take the scattered
 * pose for the right one. The later tests read the scene's list of messages and check that the
 * solver reports what it cannot do without repeating itself at each step.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/Host/FlexibleBeam.h"

// Parts that lie anywhere when their joints are added, in both modes.

namespace {

// Without gravity nothing but the joints moves the part, so the pose in which it ends tells how
// they were closed.
struct Assembly : Scene {
    explicit Assembly(bool inJointCoordinates) : Scene({.gravity = {}}) {
        if (inJointCoordinates && !solver->IsRRModeEnabled()) solver->EnableRRMode();
        ground = Body(nullptr, 1.0, {1, 1, 1}, {});
        ground->SetFixed(true);
        part = Part({0.1, 0, 0});
    }
    TYVDynRigidBody* Part(const Vector& at) { return Body(nullptr, 1.0, {0.01, 0.01, 0.01}, at); }
    // Sets the anchor and turns the axis to z, but leaves the joint out of the solver so that the
    // caller can still move the part first. The joint comes back in its own type.
    template <class Joint>
    Joint* Place(Joint* joint, const Vector& anchor) {
        Keep(joint)->SetAnchorPoint(anchor.x, anchor.y, anchor.z);
        joint->SetAxis(0, 0, 1);
        return joint;
    }

    TYVDynRigidBody *ground, *part;
};

TEST(Assembly, TurnsPartsTheRightWayUp) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const bool isHinge : {true, false}) {
            for (const double angle : {60.0, 100.0, 179.0}) {
                SCOPED_TRACE(testing::Message() << inJointCoordinates << isHinge << ", " << angle);
                Assembly a(inJointCoordinates);
                TYVDynFactory& f = a.Factory();
                TYVDynJoint* joint = isHinge
                                         ? static_cast<TYVDynJoint*>(a.Place(f.CreateHingeJoint(a.ground, a.part), {}))
                                         : a.Place(f.CreateCylindricalJoint(a.ground, a.part), {});
                // The turn about x tips the part's z axis away from that of the joint:
                // rotation[2][2] starts at cos 60° = 0.5, and for 179 degrees near -1.
                a.part->RotateAroundAxis(0.1, 0, 0, Degrees(angle), 1, 0, 0);
                a.solver->AddJoint(joint);
                a.Run(0.1);
                double rotation[3][3];
                a.part->GetRotationMatrix(rotation);
                // Both kinds of joint let the part turn about z, so the check looks at the z axis
                // alone.
                EXPECT_NEAR(rotation[2][2], 1.0, 1e-6);
            }
        }
    }
}

/// Of two bolts the nearest place for each hole is the wrong one.
TEST(Assembly, FindsBoltsOfAFlangeThatLiesTheWrongWayRound) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double angle : {60.0, 150.0, 170.0, 179.0, 180.0}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << ", " << angle);
            Assembly a(inJointCoordinates);
            // With the part at the origin its holes lie at x = -0.5 and x = 0.5, and a turn by 180
            // degrees puts each of them on the other's bolt.
            a.part->SetPosition(0, 0, 0);
            TYVDynJoint* bolts[2];
            for (const int i : {0, 1})
                bolts[i] = a.Place(a.Factory()->CreateCylindricalJoint(a.ground, a.part), {i - 0.5, 0, 0});
            a.part->RotateAroundAxis(0, 0, 0, Degrees(angle), 0, 0, 1);
            for (TYVDynJoint* bolt : bolts)
                a.solver->AddJoint(bolt);
            a.Run(0.1);
            double rotation[3][3];
            a.part->GetRotationMatrix(rotation);
            // A part bolted on back to front would give -1 here. The position below also covers z,
            // along which both bolts would let the part slide away.
            EXPECT_NEAR(rotation[0][0], 1.0, 1e-6);
            EXPECT_LT(a.Position(a.part).Norm(), 1e-6);
        }
    }
}

/// The parts of a four-bar linkage have fallen down so that most ways back end with a hinge open.
TEST(Assembly, FindsTheWayBackForAFallenLinkage) {
    const struct {
        Vector at;
        double orientation[4];
    } places[] = {{{-0.248554, 0.037576, 0.020364}, {0.000273, -0.999998, 0.000015, 0.002031}},
                  {{0.930237, -1.098722, 0.019957}, {0.926838, -0.375461, -0.000004, 0.000005}},
                  {{-0.060382, -0.575102, 0.019959}, {0.216046, -0.673294, 0.216045, 0.673293}}};
    for (const bool inJointCoordinates : {false, true}) {
        SCOPED_TRACE(inJointCoordinates);
        Scene scene;
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody* ground = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        ground->SetFixed(true);
        // The sizes are half lengths, so that the ends meet at the hinges: the second box reaches
        // from 0.5 - 0.3 = 0.2 to 0.5 + 0.3 = 0.8.
        TYVDynRigidBody* parts[] = {scene.Box({0.1, 0.02, 0.02}, 1.0, {0.1, 0, 1}),
                                    scene.Box({0.3, 0.02, 0.02}, 1.0, {0.5, 0, 1}),
                                    scene.Box({0.02, 0.02, 0.25}, 1.0, {0.8, 0, 0.75})};
        // Neighbours overlap at their hinges even when all is in place: the second box ends at x =
        // 0.8, inside the third, which spans 0.78 to 0.82. Contacts there would work against the
        // hinges.
        scene.solver->SetCollisionDetectionEnabled(false);
        TestFactory& f = scene.Factory();
        const std::pair<TYVDynHingeJoint*, Vector> hinges[] = {{f->CreateHingeJoint(ground, parts[0]), {0, 0, 1}},
                                                               {f->CreateHingeJoint(parts[0], parts[1]), {0.2, 0, 1}},
                                                               {f->CreateHingeJoint(parts[1], parts[2]), {0.8, 0, 1}},
                                                               {f->CreateHingeJoint(ground, parts[2]), {0.8, 0, 0.5}}};
        // Three parts and the ground form a closed ring, so closing one hinge moves the ends that
        // the others need.
        for (const auto& [hinge, anchor] : hinges) {
            scene.Keep(hinge)->SetAnchorPoint(anchor.x, anchor.y, anchor.z);
            hinge->SetAxis(0, 1, 0);
        }
        for (int i = 0; i < 3; ++i) {
            parts[i]->SetPosition(places[i].at.x, places[i].at.y, places[i].at.z);
            parts[i]->SetOrientation(places[i].orientation);
        }
        scene.SetVelocity(parts[0], {-0.024545, -0.000177, -0.130014}, {0.002004, -1.323904, 0.001334});
        for (const auto& [hinge, anchor] : hinges)
            scene.solver->AddJoint(hinge);
        scene.Run(0.1);
        for (const auto& [hinge, anchor] : hinges) {
            // A hinge is closed when its frames on the two bodies have the same origin. The
            // orientations land in axes and are not compared.
            double a[3], b[3], axes[4];
            hinge->GetFrameWorldPlacement(1, a, axes);
            hinge->GetFrameWorldPlacement(2, b, axes);
            EXPECT_LT((Vector{a[0], a[1], a[2]} - Vector{b[0], b[1], b[2]}).Norm(), 1e-5);
        }
    }
}

/// The second pin is 3 cm beside its hole: the host hears of both once, and again when it has changed something.
TEST(Assembly, SaysOnceWhatDoesNotFit) {
    for (const bool inJointCoordinates : {false, true}) {
        SCOPED_TRACE(inJointCoordinates);
        Assembly a(inJointCoordinates);
        TYVDynHingeJoint* pins[2];
        for (const int i : {0, 1})
            pins[i] = a.Place(a.Factory()->CreateHingeJoint(a.ground, a.part), {0.2 * i, 0, 0});
        // The part's centre is at x = 0.1, so the second hole belongs at 0.1 in its coordinates.
        // At 0.13 it lies at 0.23 in the world while the pin stands at 0.2.
        pins[1]->GetFrameB()->SetPosition(0.13, 0, 0);
        for (TYVDynJoint* pin : pins)
            a.solver->AddJoint(pin);
        const auto run = [&] {
            for (int i = 0; i < 100; ++i)
                a.solver->Simulate();
        };
        run();
        const std::size_t nbSaid = a.messages.entries.size();
        EXPECT_GE(nbSaid, 1u);
        // A message in each step would make at least 100.
        EXPECT_LE(nbSaid, 3u);
        EXPECT_EQ(a.messages.entries[0].id, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN);
        // A new body changes the scene, after which the solver may say everything once more, hence
        // twice the count at most.
        a.Part({1, 0, 0});
        run();
        EXPECT_LE(a.messages.entries.size(), 2 * nbSaid);
        // The first pin fits by itself, so once the second is gone there is nothing left to
        // report.
        a.solver->RemoveJoint(pins[1]);
        a.messages.entries.clear();
        run();
        EXPECT_TRUE(a.messages.entries.empty());
    }
}

TEST(Assembly, SaysOnceWhatWaitsForJointCoordinates) {
    Assembly a(false);
    // With joint coordinates on from the start, nothing has to wait for them.
    if (a.solver->IsRRModeEnabled()) return;
    TYVDynHingeJoint* hinge = a.Hinge(a.ground, a.part, {}, {0, 0, 1});
    TYVDynDofMotorController* motor = a.Keep(a.Factory()->CreateDofMotorController());
    motor->SetJoint(hinge, 0);
    a.solver->AddDofController(motor);
    a.solver->AddJoint(a.Keep(a.Factory()->CreatePointPlaneCoincidenceJoint(a.part, a.ground)));
    const FlexibleBeam beam(a, BeamModel(), {0, 0, 5});
    a.Run(0.5);
    // The motor, the point-plane joint and the beam make three, however many steps have passed.
    EXPECT_EQ(a.messages.entries.size(), 3u);
    // A force on the hinge is one more thing that waits. The count of four also shows that the
    // first three are not said again.
    hinge->SetDofActiveForce(0, 1.0);
    a.Run(0.5);
    EXPECT_EQ(a.messages.entries.size(), 4u);
}

/// A hand that pulls a door far beyond its end stop asks for what cannot be, which is no news.
TEST(Assembly, SaysNothingOfADoorAtItsStop) {
    for (const bool inJointCoordinates : {false, true}) {
        SCOPED_TRACE(inJointCoordinates);
        Assembly a(inJointCoordinates);
        TYVDynRigidBody* door = a.Rod(20.0, {0.5, 0, 0});
        TYVDynHingeJoint* hinge = a.Hinge(a.ground, door, {}, {0, 0, 1});
        hinge->SetUpperLimit(0.5, 0.0);
        TYVDynKeyframedController* hand = a.Keep(a.solver->GetKeyframedController());
        for (int i = 0; i < 200; ++i) {
            double rotation[3][3];
            door->GetRotationMatrix(rotation);
            // The hand grips the door 1 m from the hinge, where the door's x axis now points, and
            // pulls towards an angle that grows by 0.01 a step. From i = 51 the goal lies beyond
            // the stop at 0.5, and at the end it is at 1.99.
            const double angle = 0.01 * i, from[] = {rotation[0][0], rotation[1][0], 0},
                         to[] = {std::cos(angle), std::sin(angle), 0};
            hand->AddPointToPointMove(door, from, to, true, -1.0, -1.0);
            EXPECT_EQ(a.solver->Simulate(), TYVDynSolver::done);
        }
        double angle;
        hinge->ComputeAngle(angle);
        EXPECT_NEAR(angle, 0.5, 5e-3);
        EXPECT_TRUE(a.messages.entries.empty());
    }
}

}  // namespace
