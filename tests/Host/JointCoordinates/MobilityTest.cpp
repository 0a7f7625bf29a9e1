/*
 * Small mechanisms are built in a Scene and the solver is asked how they can move and what would
 * keep them still. Questions about mobility go through GetModelDofInfo and through Ask, which
 * wraps CreateEquivalentJoint. Questions about loads take two calls in order: UpdateMatrices works
 * on the present state, then GetDofLockValue reads the result from a joint, so the tests ask again
 * after changing a lock, a motor or a force. RR mode is switched on before the bodies are made.
 * Expected values come from statics worked out by hand, and the last tests compare runs with and
 * without the question or with other loads acting.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/Host/Scene.h"

// What hosts can ask about how a model moves.

namespace {

// Holds the outputs of one CreateEquivalentJoint call. The kind is compared with
// TYVDynJointTypeEnum values, and nbAxes plus nbDirections add up to the freedoms between the two
// bodies.
struct Answer {
    int kind, nbAxes, nbDirections;
    double point[3], axes[3][3], directions[3][3];
};

// Nothing is initialised here, so the fields mean something only as far as the solver fills them
// through its output arguments. The order of a and b is passed on unchanged.
Answer Ask(Scene& scene, TYVDynPhysical* a, TYVDynPhysical* b) {
    Answer answer;
    answer.kind = scene.solver->CreateEquivalentJoint(a, b, answer.point, answer.axes, answer.directions, answer.nbAxes,
                                                      answer.nbDirections, true);
    return answer;
}

/// Two cranks and a coupler: the coupler's far end turns about one point, whatever closes the loop.
TEST(Mobility, SeesThroughClosedLoops) {
    // Lengths given to the scene are in metres, while the solver answers in units of the host. The
    // second pass therefore expects 1000 where the first expects 1, and tolerances on lengths grow
    // with it.
    for (const double metre : {1.0, 1000.0}) {
        Scene scene({.metre = metre});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* ground = scene.Rod(1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynRigidBody *left = scene.Rod(1.0, {0, 0, 0.5}), *top = scene.Rod(1.0, {0.5, 0, 1}),
                        *right = scene.Rod(1.0, {1, 0, 0.5});
        // All hinges turn about y, so the linkage moves only in the x-z plane. That makes some of
        // the constraints of the closed loop redundant.
        const Vector across = {0, 1, 0};
        scene.Hinge(ground, left, {0, 0, 0}, across);
        scene.Hinge(left, top, {0, 0, 1}, across);
        TYVDynHingeJoint* hinge = scene.Hinge(top, right, {1, 0, 1}, across);
        // The ground is fixed and the chain is still open, so each of the three hinges adds one
        // freedom.
        EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, 3);
        scene.Hinge(ground, right, {1, 0, 0}, across);
        // In the plane, three moving rods have 9 freedoms and four hinges take 2 each, which
        // leaves 1. Counting in space would give 18 - 4 * 5 = -2, so the answer has to come from
        // constraints that are really independent.
        EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, 1);
        // The fourth hinge closes the loop and adds no tree joint: three are enough to reach the
        // three moving rods.
        EXPECT_EQ(scene.solver->GetModelDofInfo().treeJoints.size(), 3u);
        EXPECT_FALSE(scene.solver->IsTreeJointRelated(hinge));

        // The coupler of a parallelogram does not turn.
        EXPECT_EQ(Ask(scene, ground, top).kind, eSlider);
        // The right crank is tied to the ground directly and also through the loop, and the answer
        // must still be the plain hinge at (1, 0, 0).
        const Answer crank = Ask(scene, ground, right);
        EXPECT_EQ(crank.kind, eHinge);
        // Only x and z are checked, because any point along the y axis of the hinge describes the
        // same motion. The sign of the axis is left open too, hence the absolute value below.
        EXPECT_NEAR(crank.point[0], metre, 1e-6 * metre);
        EXPECT_NEAR(crank.point[2], 0.0, 1e-6 * metre);
        EXPECT_NEAR(std::abs(crank.axes[0][1]), 1.0, 1e-9);

        // A diagonal that is as long as it has to be stops everything.
        auto* strut = scene.Rod(1.0, {0.5, 0, 0.5});
        // The strut brings 3 freedoms in the plane and its two hinges take 4, so the count goes
        // from 1 to 1 + 3 - 4 = 0. It fits without strain because it runs from (0, 0, 0) to (1, 0,
        // 1), which the parallelogram already spans.
        scene.Hinge(ground, strut, {0, 0, 0}, across);
        scene.Hinge(strut, top, {1, 0, 1}, across);
        EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, 0);
        EXPECT_EQ(Ask(scene, left, top).kind, eRigid);
        EXPECT_TRUE(scene.solver->IsTreeJointRelated(hinge));
    }
}

TEST(Mobility, NamesTheJointThatDoesTheSame) {
    struct Case {
        TYVDynJointTypeEnum type;
        int nbDof;
    };
    // The first element names Case so that the type of the list can be deduced; the others can
    // then be bare braces.
    for (const Case& c : {Case{eHinge, 1}, {eSlider, 1}, {eCylindrical, 2}, {ePlanar, 3}, {ePointToPoint, 3}}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Rod(2.0, {0.3, 0.1, 0}), *b = scene.Rod(1.0, {0.7, 0.4, 0.9});
        TestFactory& factory = scene.Factory();
        // The direction has length 1, as 0.36 + 0.64 = 1, so the cross product further down is a
        // true distance. It is skewed against the world axes, so an answer that merely names a
        // world axis fails.
        const Vector at = {0.2, 0.5, 0.6}, along = {0.6, 0, 0.8};
        if (c.type == eHinge) scene.Hinge(a, b, at, along);
        if (c.type == eSlider) scene.Join(factory->CreateSliderJoint(a, b), at, along);
        if (c.type == eCylindrical) scene.Join(factory->CreateCylindricalJoint(a, b), at, along);
        if (c.type == ePlanar) {
            auto* joint = scene.Keep(factory->CreatePlanarJoint(a, b));
            joint->SetNormal(along.x, along.y, along.z);
            scene.solver->AddJoint(joint);
        }
        if (c.type == ePointToPoint) {
            auto* joint = scene.Keep(factory->CreatePointToPointJoint(a, b));
            joint->SetAnchorPoint(at.x, at.y, at.z);
            scene.solver->AddJoint(joint);
        }
        // Neither body is fixed, so the pair as a whole keeps 6 freedoms besides those of the
        // joint: a hinge gives 7, a ball joint 9.
        EXPECT_EQ(scene.solver->GetModelDofInfo().nbDof, 6 + c.nbDof);
        const Answer answer = Ask(scene, a, b);
        EXPECT_EQ(answer.kind, c.type);
        EXPECT_EQ(answer.nbAxes + answer.nbDirections, c.nbDof);
        const Vector arm = Vector{answer.point[0], answer.point[1], answer.point[2]} - at;
        // A hinge or a cylindrical joint may be named by any point on its axis, so only the
        // distance from that axis counts. A ball joint has a single centre, which must match
        // exactly. For sliders and planes the point is not checked.
        if (c.type == eHinge || c.type == eCylindrical) {
            EXPECT_LT(Cross(arm, along).Norm(), 1e-9);
        }
        if (c.type == ePointToPoint) {
            EXPECT_LT(arm.Norm(), 1e-9);
        }
    }
}

/// An arm that is stretched out stays there under the torques that the solver names.
TEST(Mobility, TellsWhatHoldsAJoint) {
    for (const double metre : {1.0, 1000.0}) {
        Scene scene({.metre = metre});
        // Without RR mode the call answers -2 instead of 0. The expectation covers either state
        // that a fresh scene may start in.
        EXPECT_EQ(scene.solver->UpdateMatrices(), scene.solver->IsRRModeEnabled() ? 0 : -2);
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                        *lower = scene.Rod(1.0, {1.5, 0, 0});
        ground->SetFixed(true);
        // The second hinge names its bodies the other way round, lower before upper. This turns
        // the sign of its lock value, which is why the two expectations below differ in sign.
        TYVDynHingeJoint* joints[] = {scene.Hinge(ground, upper, {0, 0, 0}, {0, 1, 0}),
                                      scene.Hinge(lower, upper, {1, 0, 0}, {0, 1, 0})};
        EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
        const double unit = 9.81 * metre * metre;  // newton metres of the host for a metre and a kilogram
        // The rods weigh 1 kg each with centres 0.5 m and 1.5 m from the shoulder, so it holds 0.5
        // + 1.5 = 2 units. The elbow holds only the lower rod, 0.5 units. A unit grows with the
        // square of the metre, as both the force and its arm are lengths of the host.
        EXPECT_NEAR(joints[0]->GetDofLockValue(0), -2.0 * unit, 1e-9 * unit);
        EXPECT_NEAR(joints[1]->GetDofLockValue(0), 0.5 * unit, 1e-9 * unit);
        // The lower rod falls: its end presses with what its weight does not speed up.
        joints[1]->SetDofLocked(0, false);
        EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
        // The freed rod turns about its end with inertia across + 0.25, so its centre falls at
        // 0.25 / 0.33417 = 0.748 g. The remaining 0.252 of its weight presses on the elbow, 1 m
        // from the shoulder, which makes 0.5 + 0.252 = 0.752 units there.
        const double across = 1.01 / 12.0, pressure = 1.0 - 0.25 / (across + 0.25);
        EXPECT_NEAR(joints[0]->GetDofLockValue(0), -(0.5 + pressure) * unit, 1e-9 * unit);
        // Locking the elbow again brings back the values for the arm at rest. They are needed
        // below, where they are handed to the joints as loads.
        joints[1]->SetDofLocked(0, true);
        EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
        for (TYVDynHingeJoint* joint : joints) {
            joint->EnableActiveForces();
            // The lock value goes in as it came out: both calls use the same sign and the same
            // units of the host.
            joint->SetDofActiveForce(0, joint->GetDofLockValue(0));
        }
        scene.Run(0.3);
        // In 0.3 s a free fall would cover 0.5 * 9.81 * 0.09 = 0.44 m, so a missing torque would
        // show far above this limit.
        EXPECT_LT((scene.Position(lower) - Vector{1.5, 0, 0}).Norm(), 1e-6);
    }
}

/// A table on two cranks: whichever of its hinges does it, one of them holds all, also the one that closes the loop.
TEST(Mobility, TellsWhatHoldsALoop) {
    const Vector crank = {0.4, 0, 0.3}, axis = {0, 1, 0}, other = {1, 0, 0};
    for (const double metre : {1.0, 1000.0}) {
        Scene scene({.metre = metre});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *first = scene.Rod(1.0, 0.5 * crank),
                        *top = scene.Rod(2.0, crank + 0.5 * other), *second = scene.Rod(1.0, 0.5 * crank + other);
        ground->SetFixed(true);
        TYVDynHingeJoint* hinges[] = {scene.Hinge(ground, first, {}, axis), scene.Hinge(first, top, crank, axis),
                                      scene.Hinge(top, second, crank + other, axis),
                                      scene.Hinge(second, ground, other, axis)};
        // The loop has one freedom, so one locked hinge is enough. The others are unlocked
        // explicitly on each pass, since the hinge of the pass before is still locked.
        for (int i = 0; i < 4; ++i) {
            for (TYVDynHingeJoint* hinge : hinges)
                hinge->SetDofLocked(0, hinge == hinges[i]);
            ASSERT_EQ(scene.solver->UpdateMatrices(), 0);
            // Turning the cranks lifts the 2 kg table by crank.x per radian and the two 1 kg
            // cranks by half of that, so the torque is 0.4 * (2 + 1) * 9.81 = 11.772. The table
            // itself does not turn, so going round the loop the relative angles alternate in sign,
            // and the torques with them.
            const double torque = (i % 2 == 0 ? -1.0 : 1.0) * crank.x * (2.0 + 1.0) * 9.81;
            EXPECT_NEAR(hinges[i]->GetDofLockValue(0) / (metre * metre), torque, 1e-9) << "hinge " << i;
        }
    }
}

/// An eccentric of half a millimetre lifts the end of a lever of a metre, which hardly turns: any hinge can hold it.
TEST(Mobility, TellsWhatHoldsALeverThatHardlyTurns) {
    constexpr double radius = 5e-4, weight = 10.0 * 9.81, arm = 0.5;
    // The rod stands upright over the pin of the eccentric, and the lever runs level from its top
    // to a pivot 1 m away. One radian of the eccentric thus turns the lever by only 0.0005, a
    // motion that must not be taken for none.
    const Vector pin = {radius, 0, 0}, top = {radius, 0, 0.3}, pivot = {1.0 + radius, 0, 0.3}, axis = {0, 1, 0};
    // Half the weight, 49.05 N, rests on the rod. At the eccentric that makes 49.05 * 0.0005 =
    // 0.0245, while the hinges at the lever need 98.1 * 0.5 = 49.05.
    const double torques[] = {-weight * arm * radius, weight * arm * radius, weight * arm, weight * arm};
    for (int held = 0; held < 4; ++held) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *eccentric = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {}),
                        *rod = scene.Body(nullptr, 1e-6, {1e-8, 1e-8, 1e-8}, 0.5 * (pin + top)),
                        *lever = scene.Body(nullptr, 10.0, {1, 1, 1}, 0.5 * (top + pivot));
        ground->SetFixed(true);
        TYVDynHingeJoint* hinges[] = {scene.Hinge(ground, eccentric, {}, axis), scene.Hinge(eccentric, rod, pin, axis),
                                      scene.Hinge(rod, lever, top, axis), scene.Hinge(ground, lever, pivot, axis)};
        for (int i = 0; i < 4; ++i)
            hinges[i]->SetDofLocked(0, i == held);
        ASSERT_EQ(scene.solver->UpdateMatrices(), 0);
        // The torques differ by a factor of 2000, so the ratio is compared and not the difference.
        // The rod of 1e-6 kg shifts it by about 2e-7 only, far below the limit.
        EXPECT_NEAR(hinges[held]->GetDofLockValue(0) / torques[held], 1.0, 1e-4) << "hinge " << held;
    }
}

/// A rod that tumbles about a joint goes on with the rates that it has, under the loads that the solver names.
TEST(Mobility, TellsWhatKeepsFreeTurnsAtTheirSpeeds) {
    // Both variants leave the rod free to turn in three ways; the six-way joint also lets it slide
    // along two axes, since only its freedom 0 is constrained.
    for (const bool slides : {false, true}) {
        constexpr double step = 1e-6;
        Scene scene({.step = 0.01});
        scene.solver->EnableRRMode();
        const Vector place = {0.3, 0.1, 0.4};  // of both, so that the joint's frames stand as the world's
        TYVDynRigidBody *ground = scene.Rod(1.0, place), *rod = scene.Rod(2.0, place);
        ground->SetFixed(true);
        TYVDynJoint* joint = nullptr;
        if (slides) {
            TYVDyn6DoFJoint* whole = scene.Keep(scene.Factory()->Create6DoFJoint(ground, rod));
            whole->SetAnchorPoint(0, 0, 0);
            whole->ConstrainDof(0);  // which takes no force of the host
            joint = whole;
        } else {
            TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, rod));
            ball->SetAnchorPoint(0, 0, 0);
            joint = ball;
        }
        scene.solver->AddJoint(joint);
        joint->EnableActiveForces();
        const Vector spin = {0.7, -1.5, 0.9};
        // The speed of the centre is the spin crossed with its position, here (-0.69, -0.01,
        // 0.52), so the point of the rod at the anchor is at rest and the start agrees with the
        // joint.
        scene.SetVelocity(rod, Cross(spin, scene.Position(rod)), spin);
        // The rod must first swing away from its starting pose, so that the axes of the joint are
        // no longer those of the world when the loads are asked for.
        scene.Run(0.3);

        ASSERT_EQ(scene.solver->UpdateMatrices(), 0);
        double load[6] = {};
        std::vector<double> rates;
        for (int i = 0; i < joint->GetNbDof(); ++i) {
            double origin[3], axis[3], value, rate, acceleration;
            VEQDynDofKind kind;
            joint->GetDofInfo(i, origin, axis, &kind);
            // The values for single freedoms are summed along their axes into one load: forces in
            // slots 0 to 2, torques in 3 to 5. GetDofInfo has to be asked in the present pose,
            // because the axes move with the rod.
            for (int k = 0; k < 3; ++k)
                load[(kind == DOF_ROTATE ? 3 : 0) + k] += joint->GetDofLockValue(i) * axis[k];
            joint->GetDofValues(i, value, rate, acceleration);
            rates.push_back(rate);
        }
        joint->SetActiveForces(load);
        // The step shrinks from 0.01 to 1e-6 only now, so that the pose hardly changes while the
        // load acts and the load still fits it.
        scene.solver->SetTimeStep(step);
        scene.solver->SetOutputTimeStep(step);
        scene.solver->Simulate();
        for (int i = 0; i < joint->GetNbDof(); ++i) {
            double value, rate, acceleration;
            joint->GetDofValues(i, value, rate, acceleration);
            // The change of a rate over the step is its mean acceleration. It has to vanish: for a
            // moving joint the lock values keep the speeds as they are and do not stop them.
            EXPECT_NEAR((rate - rates[i]) / step, 0.0, 1e-3) << i << (slides ? " of six" : " of three");
        }
    }
}

/// A stiff bushing holds an arm, whose end a motor holds: nothing else has to.
TEST(Mobility, CountsStiffSpringsBesideMotorsOnce) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                    *lower = scene.Rod(1.0, {1.5, 0, 0});
    ground->SetFixed(true);
    TYVDynHingeJoint *shoulder = scene.Hinge(ground, upper, {0, 0, 0}, {0, 1, 0}),
                     *elbow = scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
    elbow->SetMotor(0.0, 1000.0);
    TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(ground, upper));
    bushing->SetFramesPosition(0.5, 0, 0);
    const double stiffness[] = {5000, 5000, 5000, 10, 10, 10}, damping[] = {500, 500, 500, 1, 1, 1};
    bushing->SetStiffnessValues(stiffness);
    bushing->SetDampingValues(damping);
    scene.solver->AddSpring(bushing);
    // The bushing pushes only once it has given way, so the arm needs time to sag and settle. The
    // two rods load the shoulder with 19.62 N m, which takes about 39 N at 0.5 m, or some 8 mm at
    // a stiffness of 5000.
    scene.Run(5.0);
    EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
    // Bushing and motor already carry everything. Leaving the bushing out, or counting it twice,
    // would leave an error of nearly 20 N m here.
    EXPECT_NEAR(shoulder->GetDofLockValue(0), 0.0, 1e-3);
}

/// A beam and a stiff bushing act beside a motor: it goes on as if nobody had asked.
TEST(Mobility, ChangesNothingByBeingAskedFor) {
    for (const bool isBeam : {true, false}) {
        // Indexed by isAsked: slot 0 keeps the run that was left alone, slot 1 the one that was
        // questioned.
        double angles[2], torques[2];
        for (const bool isAsked : {false, true}) {
            Scene scene({.step = 0.02});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *arm = scene.Rod(1.0, {0.5, 0, 0});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, arm, {0, 0, 0}, {0, 1, 0});
            double stiffness[36] = {};
            // Step 7 walks down the diagonal of the 6 by 6 matrix (0, 7, 14 and so on to 35). The
            // beam thus gets the same values as the bushing: 5000 for shifts and 10 for turns.
            for (int i = 0; i < 6; ++i)
                stiffness[7 * i] = i < 3 ? 5000.0 : 10.0;
            TYVDynSpringBase* spring = nullptr;
            if (isBeam) {
                TYVDynBeam* beam = scene.Factory()->CreateBeam(ground, arm);
                beam->SetPointA(0.5, 0, 0);
                beam->SetPointB(1, 0, 0);
                beam->SetLength(0.5);
                beam->SetStiffnessMatrix(stiffness);
                spring = beam;
            } else {
                TYVDynBushing* bushing = scene.Factory()->CreateBushing(ground, arm);
                bushing->SetFramesPosition(1, 0, 0);
                const double values[] = {5000, 5000, 5000, 10, 10, 10};
                bushing->SetStiffnessValues(values);
                spring = bushing;
            }
            scene.solver->AddSpring(scene.Keep(spring));
            TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(hinge, 0);
            motor->SetTargetAndMaxForce(0.5, 60.0);
            scene.solver->AddDofController(motor);
            for (int i = 0; i < 8; ++i) {
                // The question comes before each of the eight steps, while the arm is still on its
                // way, so anything it left behind in motor or spring would add up.
                if (isAsked) scene.solver->UpdateMatrices();
                scene.Run(0.02);
            }
            hinge->ComputeAngle(angles[isAsked]);
            torques[isAsked] = motor->GetForceUsed();
        }
        EXPECT_NEAR(angles[1], angles[0], 1e-9) << isBeam;
        EXPECT_NEAR(torques[1], torques[0], 1e-6) << isBeam;
    }
}

/// Nor does a linkage whose coupler hangs on two ball joints, to the last digit.
TEST(Mobility, ChangesNoLinkageByBeingAskedFor) {
    Vector ends[2];
    for (const bool isAsked : {false, true}) {
        Scene scene({.step = 0.001});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        const Vector feet[] = {{}, {0.8, 0.6, 0}}, tips[] = {{0.1, 0.2, 0.3}, {0.9, 0.8, 0.7}}, axis = {0.6, -0.8, 0};
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *coupler = scene.Rod(1.0, 0.5 * (tips[0] + tips[1]));
        ground->SetFixed(true);
        for (const int i : {0, 1}) {
            TYVDynRigidBody* crank = scene.Rod(1.0, 0.5 * (feet[i] + tips[i]));
            scene.Hinge(ground, crank, feet[i], axis);
            // The coupler hangs on ball joints only, so it can also spin about the line between
            // them, a freedom that no crank controls.
            TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(crank, coupler));
            ball->SetAnchorPoint(tips[i].x, tips[i].y, tips[i].z);
            scene.solver->AddJoint(ball);
        }
        for (int i = 0; i < 100; ++i) {
            if (isAsked) scene.solver->UpdateMatrices();
            scene.Run(0.001);
        }
        ends[isAsked] = scene.Velocity(coupler);
    }
    // Exact equality is meant: both runs do the same arithmetic, so a change in the last digit
    // already shows that asking has altered the state of the solver.
    EXPECT_EQ((ends[1] - ends[0]).Norm(), 0.0);
}

/// A motor holds an arm level, with a heavy box on it: nothing is missing.
TEST(Mobility, CountsMotorsThatWorkAgainstWhatLiesOnTheirBodies) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        // Sizes of boxes are halves: the top of the arm lies at 0.05, and the heavy box below,
        // centred at 0.15 with half a height of 0.1, just rests on it.
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *arm = scene.Box({0.5, 0.05, 0.05}, 2.0, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(ground, arm, {}, {0, -1, 0});
        TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(hinge, 0);
        motor->SetMotorType(TYVDyn_VelocityMotor);
        motor->SetTargetAndMaxForce(0.0, 1e5);
        scene.solver->AddDofController(motor);
        scene.Box({0.1, 0.1, 0.1}, 300.0, {0.8, 0, 0.15});
        scene.Run(0.1);
        ASSERT_EQ(scene.solver->UpdateMatrices(), 0);
        // The motor holds 2 * 9.81 * 0.5 for the arm and 300 * 9.81 * 0.8 for the box, about 2364
        // N m in all. No joint ties the box to the arm, so if its contact were forgotten, some
        // 2354 would be left over here.
        EXPECT_NEAR(hinge->GetDofLockValue(0), 0.0, 0.01);
    }
}

/// A host that takes over from a motor has to give all of what that has held, from the first step on.
TEST(Mobility, CountsNoMotorThatHasGone) {
    for (const int way : {0, 1, 2, 3, 4}) {
        Scene scene({.step = 0.002});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(2.0, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(ground, rod, {}, {0, -1, 0});
        TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(hinge, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        motor->SetTargetAndMaxForce(0.0, 100.0);
        // Ways 0 and 1 use the motor built into the hinge, the others the separate controller,
        // which acts only once it is added to the solver.
        way < 2 ? hinge->SetMotor(0.0, 100.0) : scene.solver->AddDofController(motor);
        scene.Run(0.1);
        EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
        // The weight asks for 9.81 N m and the motor may give 100, so nothing is left for the
        // host.
        EXPECT_NEAR(hinge->GetDofLockValue(0), 0.0, 1e-6) << way;
        if (way == 0) hinge->RemoveMotor();
        if (way == 1) hinge->SetMotor(0.0, 0.0);
        if (way == 2) motor->SetEnabled(false);
        if (way == 3) scene.solver->RemoveDofController(motor);
        if (way == 4) motor->SetTargetAndMaxForce(0.0, 5.0);
        // No step is run between the change and this question, so the force that the motor gave in
        // the last step must not be counted any more.
        EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
        // Without a motor the full 2 * 9.81 * 0.5 = 9.81 is needed. In way 4 the motor stays but
        // is limited to 5, which leaves 4.81.
        EXPECT_NEAR(hinge->GetDofLockValue(0), 2.0 * 9.81 * 0.5 - (way == 4 ? 5.0 : 0.0), 1e-3) << way;
    }
}

/// The rod of 2 kg is held level, with 100 N at its end, and a torque of the host lifts it besides.
TEST(Mobility, CountsAllThatActsInWhatHoldsAJoint) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        // With a step this short the rod, which nothing holds, stays practically level, so the
        // lever arms of 0.5 m and 1 m remain valid throughout.
        Scene scene({.step = 1e-5});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(2.0, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(ground, rod, {}, {0, -1, 0});
        TYVDynForce* load = scene.Keep(scene.Factory()->CreateForce(rod));
        load->SetApplicationPoint(1, 0, 0);
        load->SetForce(0, 0, -100);
        scene.solver->AddForce(load);
        const auto ask = [&] {
            EXPECT_EQ(scene.solver->UpdateMatrices(), 0);
            return hinge->GetDofLockValue(0);
        };
        // The answer is right before the first step has run: 2 * 9.81 * 0.5 for the rod and 100 *
        // 1 for the load at its end.
        EXPECT_NEAR(ask(), 9.81 + 100.0, 1e-6);
        scene.Run(1e-5);
        load->SetForce(0, 0, -200);
        // The force was changed after the last step, so the answer has to use its present value
        // and not the one that was integrated.
        EXPECT_NEAR(ask(), 9.81 + 200.0, 1e-3);
        hinge->SetDofActiveForce(0, 7.0);
        // The lock value is what is still missing: the host already gives 7 in the lifting
        // direction, so 200 - 7 = 193 remains beside the weight.
        EXPECT_NEAR(ask(), 9.81 + 193.0, 1e-3);
        scene.Run(1e-5);
        // Running a step with the torque of the host must not change the answer, so the 7 is
        // neither dropped nor counted twice.
        EXPECT_NEAR(ask(), 9.81 + 193.0, 1e-3);
    }
}

}  // namespace
