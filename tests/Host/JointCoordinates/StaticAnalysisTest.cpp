/*
 * Each test builds a small mechanism in RR mode, lets a static analysis solver look for its rest,
 * and compares the places found with those that statics gives by hand. Run returns 0 where it
 * succeeds and 1 in the cases here that cannot be solved. The scene takes and gives places in
 * metres even where the library counts in millimetres, while limits and stiffnesses set directly
 * on library objects are scaled by the tests. Gravity pulls along negative z, and a positive angle
 * about y lowers a rod that points along x. Some tests simulate on afterwards, to show that
 * nothing moves away from the rest.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "tests/Host/Scene.h"

// Where mechanisms rest.

namespace {

TEST(StaticAnalysis, FindsWhereAChainHangs) {
    for (const double metre : {1.0, 1000.0}) {
        for (const auto method : {eSEDefault, eSENewton, eSESymplecticEuler}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", " << metre);
            Scene scene({.metre = metre});
            scene.solver->EnableRRMode();
            TYVDynRigidBody* last = scene.Rod(1.0, {0, 0, 0});
            last->SetFixed(true);
            // Rods of length 1 start level, so the chain has to turn by a quarter. Three of them
            // hang above the last one, whose centre ends at -(3 + 0.5) = -3.5.
            for (int i = 0; i < 4; ++i) {
                TYVDynRigidBody* rod = scene.Rod(1.0, {0.5 + i, 0, 0});
                scene.Hinge(last, rod, {1.0 * i, 0, 0}, {0, 1, 0});
                last = rod;
            }
            TYVDynStaticAnalysisSolver* analysis =
                scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver));
            analysis->SetMethod(method);
            ASSERT_EQ(analysis->Run(), 0);
            EXPECT_LT((scene.Position(last) - Vector{0, 0, -3.5}).Norm(), 1e-4);
            // The analysis moves the bodies but not the clock.
            EXPECT_EQ(scene.solver->GetTime(), 0.0);
            const Vector rest = scene.Position(last);
            // Half a second of motion would show a place that is not quite at rest, or a velocity
            // left over from the search.
            scene.Run(0.5);
            EXPECT_LT((scene.Position(last) - rest).Norm(), 1e-4);
        }
    }
}

/// A strip of steel, of however many beams it is made: a force at its end bends it as the handbook says.
TEST(StaticAnalysis, BendsStripsOfBeams) {
    // Width times the cube of the thickness, by twelve: about 1.07e-10 for a strip of 20 by 4 mm.
    constexpr double length = 0.5, steel = 2.1e11, second = 0.02 * 0.004 * 0.004 * 0.004 / 12.0;
    // Twisting first, where a thin strip has a third of width times thickness cubed, so four times
    // the value above. Then bending the flat way, which the load does, and the stiff way, 25 times
    // as much since the strip is five times as wide as thick.
    constexpr double moments[] = {4.0 * second, second, 25.0 * second};
    for (const int nbBeams : {1, 2, 5}) {
        for (const double force : {0.01, 3.0}) {
            Scene scene({.gravity = {}});
            scene.solver->EnableRRMode();
            TYVDynRigidBody* last = scene.Rod(1.0, {});
            last->SetFixed(true);
            for (int i = 1; i <= nbBeams; ++i) {
                const double part = length / nbBeams;
                // Without gravity the bodies' masses do not matter to the rest, so the force alone
                // bends the strip.
                TYVDynRigidBody* next = scene.Body(nullptr, 0.3 / nbBeams, {1e-4, 1e-4, 1e-4}, {i * part, 0, 0});
                TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(last, next));
                // Both ends are given as places in the unbent scene, so each beam begins where the
                // one before it ends.
                beam->SetPointA((i - 1) * part, 0, 0);
                beam->SetPointB(i * part, 0, 0);
                beam->SetLength(part);
                beam->SetSectionProperties(8e-5, steel, 0.3, moments, 0);
                scene.solver->AddSpring(beam);
                last = next;
            }
            TYVDynForce* load = scene.Keep(scene.Factory()->CreateForce(last));
            load->SetForce(0, 0, force, nullptr);
            scene.solver->AddForce(load);
            ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0) << nbBeams;
            // Force times length cubed by 3EI. For 3 N that is 3 * 0.125 / (3 * 22.4), some 5.6
            // mm, still small against the length of 0.5 m. The bending moment is linear along the
            // strip, so the number of beams makes no difference.
            const double expected = force * std::pow(length, 3) / (3.0 * steel * second);
            // The tolerance goes with the expected value, as the small force bends the strip by
            // less than 0.02 mm.
            EXPECT_NEAR(scene.Position(last).z, expected, 5e-4 * expected) << nbBeams;
        }
    }
}

/// Set free, the second rod would first swing up and press against its stop. With the first one held, it falls.
TEST(StaticAnalysis, LeavesStopsThatNothingPressesAgainstInTheEnd) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *post = scene.Rod(1.0, {}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                    *lower = scene.Rod(1.0, {1.5, 0, 0});
    post->SetFixed(true);
    // An upper limit of 0 keeps the level rod from sinking, as sinking is the positive direction.
    scene.Hinge(post, upper, {0, 0, 0}, {0, 1, 0})->SetUpperLimit(0.0, 0.0);
    // A lower limit of 0 keeps the second rod from folding upwards against the first. It ends at a
    // right angle, away from this stop.
    scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0})->SetLowerLimit(0.0, 0.0);
    ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0);
    EXPECT_LT((scene.Position(upper) - Vector{0.5, 0, 0}).Norm(), 1e-6);
    // It hangs from the end of the upper rod at x = 1, with its centre half a length below.
    EXPECT_LT((scene.Position(lower) - Vector{1, 0, -0.5}).Norm(), 1e-6);
}

/// What hangs on a spring may turn about it as it likes.
TEST(StaticAnalysis, RestsWhereNothingTellsWhichWayToTurn) {
    for (const double side : {0.1, 0.2, 0.3}) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *block = scene.Rod(3.0, {0, 0, -1}),
                        *arm = scene.Rod(1.0, {0.5, side, -1});
        post->SetFixed(true);
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, block));
        // The spring grips the block beside its centre, and the arm sits to the side as well, so
        // the block has to tilt before it rests.
        spring->SetPointB(0.0, 0.1, -0.8);
        spring->SetStiffness(100.0);
        spring->SetRestLength(0.5);
        // The spring bears 4 kg in the end and stretches by 39.24 / 100, about 0.39.
        scene.solver->AddSpring(spring);
        scene.Hinge(block, arm, {0, side, -1}, {0.3, 1, 0.2})->SetUpperLimit(0.1, 0.0);
        ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0);
        // The heading is not determined, so there is no place to compare with. The test asks
        // instead whether the arm stays where the analysis has put it.
        const Vector rest = scene.Position(arm);
        scene.Run(0.5);
        EXPECT_LT((scene.Position(arm) - rest).Norm(), 1e-4);
    }
}

/// Nothing holds the weight.
TEST(StaticAnalysis, SaysThatItFails) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {}), *weight = scene.Rod(1.0, {});
    ground->SetFixed(true);
    // The rail is upright and has neither spring nor stop, so the weight could fall forever and no
    // rest exists.
    scene.Join(scene.Factory()->CreateSliderJoint(ground, weight), {}, {0, 0, 1});
    EXPECT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 1);
    // Stops the test unless there is exactly one message, as the next line reads the first.
    ASSERT_EQ(scene.messages.entries.size(), 1u);
    EXPECT_EQ(scene.messages.entries[0].level, TYVDynMessageLevel_WARNING);
}

/// A carriage on an upright rail, from which a rod hangs: on a spring, at an end stop, or both. No step comes before.
TEST(StaticAnalysis, RestsOnSpringsAndEndStops) {
    struct Case {
        const char* name;
        double stiffness, lowest, height;
    };
    for (const Case& c :
         {Case{"on a spring", 200.0, -1.0, -0.0981}, Case{"on a spring and a stop", 200.0, -0.05, -0.05},
          Case{"far above a stop", 0.0, -20.0, -20.0}, Case{"below a stop", 0.0, 0.2, 0.2}}) {
        for (const double metre : {1.0, 1000.0}) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << metre);
            Scene scene({.metre = metre});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *carriage = scene.Rod(1.0, {0, 0, 0}),
                            *rod = scene.Rod(1.0, {0.5, 0, 0});
            post->SetFixed(true);
            TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(post, carriage), {0, 0, 0}, {0, 0, 1});
            scene.Hinge(carriage, rod, {0, 0, 0}, {0, 1, 0});
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
            // Force per length has no length left in its unit, so this stiffness is not scaled by
            // the metre.
            spring->SetStiffness(c.stiffness);
            if (c.stiffness > 0.0) scene.solver->AddSpring(spring);
            TYVDynDofLimitController* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(rail, 0);
            // The limit is a length in the library's own unit: -0.05 becomes -50 in millimetres.
            // The last argument makes it a lower limit.
            stop->SetLimit(metre * c.lowest, 0.0, true);
            scene.solver->AddDofController(stop);
            ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0);
            EXPECT_LT((scene.Position(carriage) - Vector{0, 0, c.height}).Norm(), 1e-6);
            // The rod began level and hangs from the carriage, so its centre is half a length
            // lower.
            EXPECT_LT((scene.Position(rod) - Vector{0, 0, c.height - 0.5}).Norm(), 1e-6);
        }
    }
}

/// Two level rods and a post that they carry: a stop in any of the four hinges holds them all.
TEST(StaticAnalysis, RestsAtAStopAnywhereInALoop) {
    for (const double metre : {1.0, 1000.0}) {
        for (const double stiffness : {0.0, 300.0}) {
            for (const int stopped : {0, 1, 2, 3}) {
                SCOPED_TRACE(testing::Message() << "hinge " << stopped << ", " << stiffness << ", " << metre);
                Scene scene({.metre = metre});
                scene.solver->EnableRRMode();
                TYVDynRigidBody *wall = scene.Rod(1.0, {0, 0, 0}), *post = scene.Rod(2.0, {1, 0, 0.5});
                wall->SetFixed(true);
                TYVDynHingeJoint* hinges[4];
                // Both rods have length 1 and are parallel, so the post moves without turning and
                // the four hinges turn by the same angle. The rod is the second body in each,
                // which also gives them the same sign.
                for (const int i : {0, 1}) {
                    TYVDynRigidBody* rod = scene.Rod(1.0, {0.5, 0, 1.0 * i});
                    hinges[i] = scene.Hinge(wall, rod, {0, 0, 1.0 * i}, {0, 1, 0});
                    hinges[2 + i] = scene.Hinge(post, rod, {1, 0, 1.0 * i}, {0, 1, 0});
                }
                auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
                stop->SetJoint(hinges[stopped], 0);
                stop->SetLimit(0.2, 0.0, false);
                // Torque per angle holds a length squared, hence the metre twice.
                stop->SetStiffness(metre * metre * stiffness);
                scene.solver->AddDofController(stop);
                ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0);
                const Vector center = scene.Position(post);
                // The post sinks by the sine of the angle. For the torque, the two rods count with
                // half their length and the post with all of it: 1 * 0.5 + 1 * 0.5 + 2 * 1 = 3.
                const double angle = std::asin(0.5 - center.z), torque = 3.0 * 9.81 * std::cos(angle);
                // A stiffness of 0 is expected to give a rigid stop at 0.2. With 300 the loop
                // sinks further, to about 0.294.
                EXPECT_NEAR(angle, 0.2 + (stiffness > 0.0 ? torque / stiffness : 0.0), 1e-5);
            }
        }
    }
}

/// An arm on a cylinder, which may get 0.2 m shorter. Any of its joints may be the one that closes the loop.
TEST(StaticAnalysis, RestsOnACylinderThatIsPushedIn) {
    // From the tube's hinge 1 m below the wall's to the piston 0.8 m along the arm: about 1.28 m.
    const double longest = std::hypot(0.8, 1.0);
    for (const auto& [isArmFirst, metre] : {std::pair{false, 1.0}, {true, 1.0}, {true, 1000.0}}) {
        for (const double stiffness : {0.0, 1e5}) {
            Scene scene({.metre = metre});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *wall = scene.Rod(1.0, {0, 0, 0}), *arm = scene.Rod(10.0, {0.5, 0, 0}),
                            *tube = scene.Ball(0.05, 1.0, {0, 0, -1}), *piston = scene.Ball(0.05, 1.0, {0.8, 0, 0});
            wall->SetFixed(true);
            // The same hinge is made either first or last, which changes the order in which the
            // loop is put together.
            if (isArmFirst) scene.Hinge(wall, arm, {0, 0, 0}, {0, 1, 0});
            scene.Hinge(piston, arm, {0.8, 0, 0}, {0, 1, 0});
            TYVDynJoint* cylinder = scene.Join(scene.Factory()->CreateSliderJoint(tube, piston), {0.4, 0, -0.5},
                                               {0.8 / longest, 0, 1.0 / longest});
            scene.Hinge(wall, tube, {0, 0, -1}, {0, 1, 0});
            if (!isArmFirst) scene.Hinge(wall, arm, {0, 0, 0}, {0, 1, 0});
            auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(cylinder, 0);
            stop->SetLimit(-0.2 * metre, 0.0, true);
            stop->SetStiffness(stiffness);
            scene.solver->AddDofController(stop);
            ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0);
            const double length = (scene.Position(piston) - scene.Position(tube)).Norm();
            // The arm's centre is 0.5 from its hinge, so it sinks by half the sine of the angle.
            const double angle = std::asin(-2.0 * scene.Position(arm).z);
            // The arm's weight and the piston's, by how fast the cylinder gets shorter.
            const double force = 9.81 * (10.0 * 0.5 + 0.8) * std::cos(angle) / (0.8 * std::cos(angle) / length);
            EXPECT_NEAR(length, longest - 0.2 - (stiffness > 0.0 ? force / stiffness : 0.0), 1e-5);
        }
    }
}

/// A weight on a rail falls until a rope gets taut above it, or on a buffer below.
TEST(StaticAnalysis, FallsToWhereOneSidedSpringsHold) {
    constexpr double mass = 20.0, stiffness = 4000.0, length = 0.6;
    for (const bool isRope : {false, true}) {
        for (const double gap : {0.001, 0.1, 3.0}) {
            Scene scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {}), *weight = scene.Rod(mass, {});
            post->SetFixed(true);
            scene.Join(scene.Factory()->CreateSliderJoint(post, weight), {}, {0, 0, 1});
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, weight));
            // The buffer ends one gap below the weight when unloaded. The rope is fixed one length
            // above and is longer than that by the gap. Either way the weight falls by the gap
            // before the spring takes any force.
            spring->SetPointA(0, 0, isRope ? length : -length - gap);
            spring->SetPointB(0, 0, 0);
            spring->SetRestLength(isRope ? length + gap : length);
            spring->SetStiffness(stiffness);
            // A rope pulls and does not push, a buffer the other way round.
            spring->SetSpringState(isRope ? eExtension : eCompression);
            scene.solver->AddSpring(spring);
            ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0) << gap;
            // After the gap the spring gives by 20 * 9.81 / 4000 = 0.049, so a gap of 3 ends at
            // -3.049.
            EXPECT_NEAR(scene.Position(weight).z, -gap - mass * 9.81 / stiffness, 1e-4) << gap;
        }
    }
}

/// A rod is pushed up by a stop that it begins far below, and another one hangs on it.
TEST(StaticAnalysis, RestsOnStiffSprings) {
    for (const double stiffness : {1e3, 1e5, 1e8}) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                        *lower = scene.Rod(1.0, {1.5, 0, 0});
        post->SetFixed(true);
        TYVDynJoint* hinge = scene.Hinge(post, upper, {0, 0, 0}, {0, 1, 0});
        scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
        auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
        stop->SetJoint(hinge, 0);
        // An upper limit of -0.2 lies above the level rod, which therefore begins 0.2 beyond it
        // and must be raised.
        stop->SetLimit(-0.2, 0.0, false);
        stop->SetStiffness(stiffness);
        scene.solver->AddDofController(stop);
        ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0) << stiffness;
        const double angle = -std::asin(scene.Position(upper).z / 0.5);
        // The upper rod's weight acts at 0.5 and that of the hanging one at 1, together 1.5. At
        // 1e3 the stop gives by about 0.0145, at 1e8 hardly at all.
        EXPECT_NEAR(angle, -0.2 + 1.5 * 9.81 * std::cos(angle) / stiffness, 1e-5) << stiffness;
        // The lower rod hangs plumb from the end of the upper one, so both have the same x.
        EXPECT_NEAR(scene.Position(lower).x, std::cos(angle), 1e-5);
    }
}

/// A table on two cranks stays where it is, whichever of its hinges may not move, and a pendulum on it hangs down.
TEST(StaticAnalysis, LeavesLoopsAloneThatAreHeld) {
    const Vector crank = {0.4, 0, 0.3}, axis = {0, 1, 0}, other = {1, 0, 0};
    for (int i = 0; i < 4; ++i) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *first = scene.Rod(1.0, 0.5 * crank),
                        *top = scene.Rod(2.0, crank + 0.5 * other), *second = scene.Rod(1.0, 0.5 * crank + other),
                        *pendulum = scene.Rod(1.0, crank + other);
        // Two equal cranks and the table form a parallelogram with one degree of freedom, so
        // holding any one of its hinges holds the whole loop.
        ground->SetFixed(true);
        TYVDynHingeJoint* hinges[] = {scene.Hinge(ground, first, {}, axis), scene.Hinge(first, top, crank, axis),
                                      scene.Hinge(top, second, crank + other, axis),
                                      scene.Hinge(second, ground, other, axis)};
        // The pendulum starts level, with its centre 0.5 beside this hinge, and so has to turn by
        // a quarter.
        scene.Hinge(top, pendulum, scene.Position(top), axis);
        const Vector start = scene.Position(top);
        TYVDynStaticAnalysisSolver* analysis = scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver));
        // Without this the cranks would fall over and take the table with them.
        analysis->SetJointState(hinges[i], 0, sSENone);
        ASSERT_EQ(analysis->Run(), 0) << "hinge " << i;
        // Much tighter than for the pendulum: the loop is not to move, while the pendulum's rest
        // has to be searched for.
        EXPECT_LT((scene.Position(top) - start).Norm(), 1e-9) << "hinge " << i;
        EXPECT_LT((scene.Position(pendulum) - (start + Vector{0, 0, -0.5})).Norm(), 1e-4) << "hinge " << i;
    }
}

/// The first hinge is told to stay as it is; a default told later does not count for it.
TEST(StaticAnalysis, LeavesAloneWhatItIsTold) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                    *lower = scene.Rod(1.0, {1.5, 0, 0});
    post->SetFixed(true);
    TYVDynJoint* first = scene.Hinge(post, upper, {0, 0, 0}, {0, 1, 0});
    TYVDynJoint* second = scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
    TYVDynStaticAnalysisSolver* analysis = scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver));
    EXPECT_EQ(analysis->GetJointState(first, 0), sSEPosition);
    // The later of two settings for the same joint counts.
    analysis->SetJointState(first, 0, sSEVelocity);
    analysis->SetJointState(first, 0, sSENone);
    analysis->SetDefaultJointState(sSEPositionVelocity);
    EXPECT_EQ(analysis->GetJointState(first, 0), sSENone);
    EXPECT_EQ(analysis->GetJointState(second, 0), sSEPositionVelocity);
    // Reaches the second hinge, which has no setting of its own, and lets its place be changed
    // again. The first one keeps its own setting through each change of the default.
    analysis->SetDefaultJointState(sSEPosition);
    ASSERT_EQ(analysis->Run(), 0);
    EXPECT_LT((scene.Position(upper) - Vector{0.5, 0, 0}).Norm(), 1e-6);
    EXPECT_LT((scene.Position(lower) - Vector{1, 0, -0.5}).Norm(), 1e-4);
    analysis->SetMethod(eSESymplecticEuler);
    analysis->SetDefaultJointState(sSEVelocity);  // which this method cannot change
    EXPECT_EQ(analysis->Run(), 1);
}

}  // namespace
