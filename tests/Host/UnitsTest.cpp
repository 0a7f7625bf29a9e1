/*
 * Runs the same scenes in different host units and library scales and expects the same results, or
 * sets values in host units and reads them back. Sizes given to Scene's helpers are in metres and
 * kilograms, while values handed straight to the library are multiplied by the setup's metre and
 * kilogram. A scale of 0 leaves the choice to the library, which has settled it once the first
 * step is done. Cases therefore use a new Scene each, and what should bear on the choice comes
 * before Run.
 */
#include <gtest/gtest.h>

#include <string_view>

#include "tests/Host/Scene.h"

// A model behaves the same in whatever units the host writes it, and whatever scales the library works in.

namespace {

/// Positions after a box has been thrown on two others, and another one torn to the floor by a spring; and the energy
/// of the first one.
std::vector<double> ThrowABox(const Scene::Setup& setup) {
    Scene scene(setup);
    TYVDynRigidBody* floor = scene.Floor();
    TYVDynRigidBody* torn = scene.Box({0.1, 0.15, 0.2}, 1.0, {1, 1, 0.5});
    scene.SetVelocity(torn, {}, {1, 2, 3});
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(floor, torn));
    // Point B is where the torn box was placed. The spring is set up without Scene's help, so its
    // lengths have to be turned into host units here.
    spring->SetPointA(setup.metre, setup.metre, 0);
    spring->SetPointB(setup.metre, setup.metre, 0.5 * setup.metre);
    spring->SetRestLength(0.0);
    // N/m is kg/s^2, so stiffness follows the unit of mass but not that of length: in grams it
    // becomes 3e6.
    spring->SetStiffness(3000.0 * setup.kilogram);
    scene.solver->AddSpring(spring);
    TYVDynRigidBody* boxes[] = {scene.Box({0.1, 0.1, 0.05}, 0.5, {0, 0, 0.05}),
                                scene.Box({0.1, 0.1, 0.05}, 0.5, {0.02, 0, 0.15}),
                                scene.Box({0.05, 0.05, 0.05}, 0.2, {-0.5, 0.01, 0.3})};
    scene.SetVelocity(boxes[2], {2, 0, 0}, {0, 3, 0});
    scene.Run(0.6);
    std::vector<double> result;
    // The order fixes the indices of the result: three coordinates for each of four bodies, so 6
    // is x of the thrown box, and the energy comes last as value 12.
    for (const TYVDynRigidBody* body : {boxes[0], boxes[1], boxes[2], torn}) {
        const Vector p = scene.Position(body);
        result.insert(result.end(), {p.x, p.y, p.z});
    }
    // Energy is kg * m^2 / s^2. In millimetres and tonnes that makes 0.001 * 1000^2 = 1000 host
    // units to a joule.
    const double joule = setup.kilogram * setup.metre * setup.metre;
    result.push_back((boxes[2]->GetKineticEnergy() + boxes[2]->GetGravityPotentialEnergy()) / joule);
    return result;
}

TEST(Units, DoNotChangeTheMotion) {
    const Scene::Setup metres{.step = 0.002, .scaleDistance = 1.0, .scaleMass = 1.0};
    const std::vector<double> expected = ThrowABox(metres);
    // The thrown box starts at x = -0.5. If it had hardly moved, the comparisons below would say
    // little about collisions.
    ASSERT_GT(expected[6], -0.3) << "it has got there";

    struct Case {
        const char* what;
        double metre, kilogram, scaleDistance, scaleMass;
    };
    // metre and kilogram say how many host units make one, so 1000 for metre means millimetres.
    // The scales lead from host units to those inside: 100 with metres gives centimetres.
    for (const Case& c : {Case{"metres, chosen by the library", 1, 1, 0, 0},
                          {"metres, centimetres inside", 1, 1, 100, 1},
                          {"grams, kilograms inside", 1, 1000, 1, 0.001},
                          {"millimetres, metres inside", 1000, 1, 0.001, 1},
                          {"millimetres, chosen by the library", 1000, 1, 0, 0},
                          {"millimetres and tonnes, chosen by the library", 1000, 0.001, 0, 0}}) {
        Scene::Setup setup = metres;
        setup.metre = c.metre;
        setup.kilogram = c.kilogram;
        setup.scaleDistance = c.scaleDistance;
        setup.scaleMass = c.scaleMass;
        const std::vector<double> result = ThrowABox(setup);
        for (std::size_t i = 0; i < result.size(); ++i)
            EXPECT_NEAR(result[i], expected[i], 1e-5) << c.what << ", value " << i;
    }
}

TEST(Units, ChosenByTheLibraryLeaveTheHostsValuesAlone) {
    Scene scene;
    TYVDynRigidBody* floor = scene.Floor();
    TYVDynRigidBody* ball = scene.Ball(0.01, 0.002, {5, 0, 0.01});
    // These values are set while the scales are still open. The step then fixes the scales, and
    // the values have to be read back unchanged although the library now keeps other numbers.
    ball->SetSleepVelocityThreshold(0.003);
    TYVDynCollisionRule* rule = scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, ball));
    rule->SetTolerance(0.00025);
    const double surface[] = {0.1, 0, 0};
    scene.material->SetMotor(surface, nullptr, nullptr, 7.0, nullptr, true);
    TYVDynMaterial* ice = scene.Keep(scene.Factory()->CreateMaterial(0.1, 0.02));
    // Serves only to carry the ice material, so that the pair of materials can be asked for
    // through two bodies.
    TYVDynRigidBody* sledge = scene.Keep(scene.Factory()->CreateRigidBody(nullptr, ice));
    scene.solver->SetMaterialPairProperties(ice, scene.material, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7);
    scene.Run(0.01);

    EXPECT_TRUE(scene.Factory()->IsScalingFixed());
    EXPECT_EQ(scene.Factory()->GetScaleDistance(), 100.0);
    EXPECT_EQ(scene.Factory()->GetScaleMass(), 100.0);
    double x, y, z;
    ball->GetPosition(x, y, z);
    // Looser than the other checks, as the ball has been through a step by now.
    EXPECT_NEAR(x, 5.0, 1e-4);
    EXPECT_NEAR(ball->GetInertia()->GetMass(), 0.002, 1e-15);
    EXPECT_NEAR(ball->GetSleepVelocityThreshold(), 0.003, 1e-15);
    EXPECT_NEAR(rule->GetTolerance(), 0.00025, 1e-12);
    EXPECT_NEAR(scene.solver->GetConfiguration()->GetMaxPenetrationDepth(), 0.01, 1e-15);
    scene.world->GetGravity(&x, &y, &z);
    EXPECT_NEAR(z, -9.81, 1e-9);
    scene.world->GetBoxSize(&x, &y, &z);
    EXPECT_NEAR(x, 200.0, 1e-9);
    double v[3], a[3], w[3], force;
    bool active;
    EXPECT_EQ(scene.material->GetMotor(v, a, w, &force, nullptr, &active), TYVDynSuccess);
    EXPECT_NEAR(v[0], 0.1, 1e-12);
    EXPECT_NEAR(force, 7.0, 1e-12);
    double pair[7];
    EXPECT_EQ(scene.solver->GetMaterialPairProperties(sledge, -1, ball, -1, pair[0], pair[1], pair[2], pair[3], pair[4],
                                                      pair[5], pair[6]),
              TYVDynSuccess);
    // Seven different values were set, 0.1 to 0.7, so two that were swapped would show.
    for (int i = 0; i < 7; ++i)
        EXPECT_NEAR(pair[i], 0.1 * (i + 1), 1e-12);
}

/// A ball of 2 g beside a frame of 3 t that stands fast, itself or by what holds it.
TEST(Units, AreChosenByWhatCanMove) {
    for (const char* how : {"fixed", "welded", "locked", "through another one"}) {
        Scene scene;
        // A string_view compares the text; two const char* would compare addresses.
        const std::string_view way = how;
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 5}), *between = scene.Rod(1.0, {0, 0, 4}),
                        *frame = scene.Body(nullptr, 3000.0, {1000, 1000, 1000}, {5, 0, 0});
        ground->SetFixed(true);
        TYVDynFactory& factory = scene.Factory();
        const auto weld = [&](TYVDynRigidBody* a, TYVDynRigidBody* b) {
            scene.solver->AddJoint(scene.Keep(factory.CreateRigidJoint(a, b)));
        };
        // Welded in all four cases, so that in the last one the frame is held by a chain: frame,
        // between, ground.
        weld(ground, between);
        if (way == "fixed") frame->SetFixed(true);
        if (way == "welded") weld(frame, ground);
        if (way == "locked") {
            // A joint with all six degrees of freedom constrained holds like a weld, though it is
            // of another type.
            TYVDyn6DoFJoint* joint = scene.Keep(factory.Create6DoFJoint(ground, frame));
            for (int i = 0; i < 6; ++i)
                joint->ConstrainDof(i);
            scene.solver->AddJoint(joint);
        }
        if (way == "through another one") weld(between, frame);
        scene.Ball(0.01, 0.002, {1, 0, 0});
        scene.Run(0.01);
        // The same scales as for a light ball on a floor. The frame outweighs the ball 1.5 million
        // times, so counting it as movable should give others.
        EXPECT_EQ(factory.GetScaleMass(), 100.0) << how;
        EXPECT_EQ(factory.GetScaleDistance(), 100.0) << how;
    }
}

/// Friction goes by these sizes, so it must not depend on the library's units either.
TEST(Units, SizesOfNewJointsAreTheHosts) {
    // With scale 10 a length of 1 inside is 0.1 outside, so a size handed out without conversion
    // would differ from the one expected. No step is run: the sizes must be right as soon as a
    // joint exists.
    for (const double scale : {0.0, 10.0}) {
        Scene scene({.scaleDistance = scale});
        TYVDynFactory& factory = scene.Factory();
        TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 0}), *b = scene.Rod(1.0, {1, 0, 0});
        double sizes[4] = {};
        scene.Keep(factory.CreateHingeJoint(a, b))->GetSpringParameters(sizes);
        EXPECT_NEAR(sizes[0], 2.0, 1e-12);
        scene.Keep(factory.CreateSliderJoint(a, b))->GetSpringParameters(sizes);
        EXPECT_NEAR(sizes[1], 1.0, 1e-12);
        EXPECT_NEAR(scene.Keep(factory.CreateScrewJoint(a, b))->GetPitch(), 1.0, 1e-12);
        EXPECT_NEAR(scene.Keep(factory.CreateRackJoint(a, b))->GetRatio(), 1.0, 1e-12);
    }
}

/// A stiff torsion spring turns a bar about a ball joint, which has to be closed anew after each step.
TEST(Units, DoNotChangeTheWayToWhereJointsClose) {
    constexpr double step = 0.0167;
    const auto turn = [](double metre, double angle) {
        Scene scene({.step = step, .metre = metre});
        const double slope = 2.0 * angle, area = metre * metre;
        TYVDynRigidBody* ground = scene.Rod(1.0, {});
        ground->SetFixed(true);
        TYVDynRigidBody* bar = scene.Body(nullptr, 1.3, {0.002, 0.028, 0.028}, {});
        // The axis has length 1 for any slope, as 0.36 + 0.64 = 1. Turning comes before placing,
        // so the place is the one set below.
        bar->RotateAroundAxis(0, 0, 0, angle, 0.6 * std::cos(slope), 0.8, 0.6 * std::sin(slope));
        // The centre stays sqrt(0.2^2 + 0.15^2) = 0.25 m from the anchor for every angle, so only
        // the way the joint is closed differs.
        bar->SetPosition(0.2 * metre, 0.15 * std::cos(angle) * metre, 0.15 * std::sin(angle) * metre);
        TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, bar));
        ball->SetAnchorPoint(0, 0, 0);
        scene.solver->AddJoint(ball);
        TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(bar, ground));
        spring->SetAxisA(0, 0, 0, 1, 0, 0);
        spring->SetAxisB(0, 0, 0, 0.6, 0.8, 0);
        // A torsional stiffness is N * m per radian, or kg * m^2 / s^2, so it grows with the
        // square of the length unit: 1.8e8 in millimetres.
        spring->SetStiffness(180.0 * area);
        spring->SetRestAngle(0.3);
        scene.solver->AddSpring(spring);
        scene.Run(step);
        return scene.Position(bar);
    };
    for (double angle = -3.0; angle < 3.0; angle += 0.4)
        EXPECT_LT((turn(1000.0, angle) - turn(1.0, angle)).Norm(), 1e-4) << angle;
}

/// Only weights and springs push then, and all resist them alike.
TEST(Units, DoNotCountWhereInertiaIsIgnored) {
    const auto fall = [](double metre) {
        Scene scene({.metre = metre});
        scene.solver->SetInertiaIgnored(true);
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *rod = scene.Rod(3.0, {0.5, 0, 0});
        ground->SetFixed(true);
        scene.Hinge(ground, rod, {}, {0, 1, 0});
        scene.Run(0.5);
        return scene.Position(rod);
    };
    // Compares the two runs with each other only; where the rod should end up is not checked.
    EXPECT_LT((fall(1000.0) - fall(1.0)).Norm(), 1e-9);
}

/// The first step puts the library's origin among the bodies, which concerns nobody outside.
TEST(Units, FramesStayWhereTheHostPutThem) {
    Scene scene({.gravity = {}});
    scene.Ball(0.1, 1.0, {10, 0, 0});
    // Not handed to Keep, since the test itself releases it before the first step.
    TYVDynRigidBody* leaving = scene.Factory()->CreateRigidBody(nullptr);
    leaving->SetPosition(7, 7, 7);
    TYVDynPositionableNode* frames[3];
    for (TYVDynPositionableNode*& frame : frames)
        frame = scene.Keep(scene.Factory()->CreatePositionableNode());
    frames[0]->SetWorldPosition(1, 2, 3);
    frames[0]->AddChild(frames[1]);
    leaving->AddChild(frames[2]);
    frames[2]->SetPosition(1, 2, 3);
    // While its parent lived, the third frame stood at (8, 9, 10). Without it, its own position
    // (1, 2, 3) counts from the world's origin, so all three frames are expected at the same
    // place.
    scene.Factory()->Release(leaving);
    const auto expectAt = [](TYVDynPositionableNode* frame, const Vector& place) {
        Vector found;
        frame->GetWorldPosition(found.x, found.y, found.z);
        EXPECT_NEAR((found - place).Norm(), 0.0, 1e-12);
    };
    // The first pass checks before any step and the second after the one that moves the origin.
    for (int i = 0; i < 2; ++i) {
        for (TYVDynPositionableNode* frame : frames)
            expectAt(frame, {1, 2, 3});
        scene.Run(0.01);
    }
    // The frame still has a parent at (1, 2, 3), so a world position must be converted on the way
    // in and back out.
    frames[1]->SetWorldPosition(4, 4, 4);
    expectAt(frames[1], {4, 4, 4});
}

}  // namespace
