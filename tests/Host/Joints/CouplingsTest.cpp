/*
 * Builds small mechanisms from bodies, hinges and guides, ties two motions together by a gear,
 * rack, cable, screw or equation, lets the solver run and compares speeds, places and forces with
 * results worked out by hand. The tests create a joint with the factory, set its axes, ratio and
 * coupled joints and add it to the solver; where it holds two guided bodies, Couple does the
 * latter part. Expected values rest on one rule: with a second motion tied by a ratio r, the first
 * one feels its own inertia plus r² times the second's. Spin, Velocity and Position are compared
 * in SI units, whereas values that go straight to or from a joint carry the factors c.metre and
 * c.kilogram.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/Joints/Machine.h"

// Joints that tie motions together, against paper.

namespace {

TEST(Couplings, AGearTurnsTheSecondWheelByItsRatio) {
    // The second wheel's axis may be parallel, opposite, square or oblique to the first one's, so
    // the ratio has to join turns about two different directions, as bevel wheels do.
    const Vector x = {1, 0, 0}, z = {0, 0, 1}, oblique = {0, std::sin(1.0), std::cos(1.0)};
    for (const Vector& axis : {z, -1.0 * z, x, oblique}) {
        for (const double ratio : {2.0, -0.5}) {
            for (const Case& c : cases) {
                Machine m(c);
                TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(3.0, {1, 0, 0});
                TYVDynHingeJoint *firstHinge = m.Pivot(first, z), *secondHinge = m.Pivot(second, axis);
                m.Couple(m.Factory()->CreateGearJoint(first, second), ratio, z, axis, firstHinge, secondHinge);
                m.Drive(firstHinge, 0.7);
                m.Run(1.0);
                // The parts have 0.1 kg m² for each kilogram, hence 0.1 and 0.3. After one second
                // under 0.7 N m, a ratio of 2 gives 0.7 / 1.3 = 0.538 rad/s and 1.077 on the
                // second wheel; -0.5 gives 0.7 / 0.175 = 4 and -2.
                const double spin = 0.7 / (0.1 + ratio * ratio * 0.3);
                EXPECT_NEAR(m.Spin(first, z), spin, 1e-6);
                EXPECT_NEAR(m.Spin(second, axis), ratio * spin, 1e-6);
            }
        }
    }
}

/// A hinge may count the other way round than the gear's axis.
TEST(Couplings, AGearGoesByItsOwnAxes) {
    for (const Case& c : cases) {
        Machine m(c);
        TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(3.0, {1, 0, 0});
        // This hinge turns about -z while the gear below is told +z for both wheels. Were the sign
        // taken from the hinge, the second wheel would turn backwards.
        TYVDynHingeJoint *firstHinge = m.Pivot(first, {0, 0, 1}), *secondHinge = m.Pivot(second, {0, 0, -1});
        m.Couple(m.Factory()->CreateGearJoint(first, second), 2.0, {0, 0, 1}, {0, 0, 1}, firstHinge, secondHinge);
        m.Drive(firstHinge, 0.7);
        m.Run(0.5);
        // Wheels at rest would meet the ratio as well, so this makes sure that they turn at all:
        // 0.7 × 0.5 / 1.3 = 0.27 rad/s is expected.
        EXPECT_GT(m.Spin(first, {0, 0, 1}), 0.1);
        EXPECT_NEAR(m.Spin(second, {0, 0, 1}), 2.0 * m.Spin(first, {0, 0, 1}), 1e-6);
    }
}

TEST(Couplings, APinionPushesItsRackByTheRatioInATurn) {
    for (const Case& c : cases) {
        Machine m(c);
        TYVDynRigidBody *pinion = m.Part(1.0, {0, 0, 0}), *bar = m.Part(2.0, {0, 0.2, 0});
        TYVDynHingeJoint* hinge = m.Pivot(pinion, {0, 0, 1});
        // A rack's ratio is a length for a whole turn, not for a radian, and is given in the
        // host's unit of length. The two directions are the pinion's axis and the way of the bar.
        TYVDynRackJoint* rack = m.Couple(m.Factory()->CreateRackJoint(pinion, bar), 0.9 * c.metre, {0, 0, 1}, {1, 0, 0},
                                         hinge, m.Guide(bar, {1, 0, 0}));
        EXPECT_NEAR(rack->GetRatio(), 0.9 * c.metre, 1e-9);
        m.Drive(hinge, 0.7);
        m.Run(2.0);
        // 0.9 m in a turn makes a radius of 0.143 m. The bar's 2 kg then count as 2 × 0.143² =
        // 0.041 kg m² on the pinion, which reaches 0.7 / 0.141 × 2 = 9.93 rad/s after two seconds,
        // and the bar 1.42 m/s.
        const double radius = 0.9 / (2.0 * std::numbers::pi), spin = 0.7 / (0.1 + 2.0 * radius * radius) * 2.0;
        EXPECT_NEAR(m.Spin(pinion, {0, 0, 1}), spin, 1e-6);
        EXPECT_NEAR(m.Velocity(bar).x, radius * spin, 1e-6);
        // From rest under a constant push the way is speed × time / 2, which after two seconds is
        // the same number as the speed. The tolerance grows with the step, because adding up
        // speeds step by step misses the exact way by a part of one step's motion.
        EXPECT_NEAR(m.Position(bar).x, radius * spin, 2.0 * c.step * radius * spin);
    }
}

/// The floor pushes an arm out again whose shoulder turns a wheel.
TEST(Couplings, AGearedArmKeepsItsElbowStraightOnTheFloor) {
    for (const double height : {0.3, 0.5}) {
        Scene scene({.step = 0.01});
        scene.solver->EnableRRMode();
        // The arm is 1 m long when straight, so both floors are within its reach: it swings down
        // about the shoulder until its lower link strikes, and the push from there runs through
        // the elbow against the geared wheel.
        scene.Floor()->SetPosition(0, 0, -height);
        TYVDynRigidBody *frame = scene.Rod(1, {}), *upper = scene.Box({0.25, 0.02, 0.02}, 2, {0.25, 0, 0}),
                        *lower = scene.Box({0.25, 0.02, 0.02}, 1, {0.75, 0, 0}), *wheel = scene.Rod(0.5, {0, 2, 0});
        frame->SetFixed(true);
        TYVDynHingeJoint *shoulder = scene.Hinge(frame, upper, {}, {0, 1, 0}),
                         *elbow = scene.Hinge(upper, lower, {0.5, 0, 0}, {0, 1, 0}),
                         *axle = scene.Hinge(frame, wheel, {0, 2, 0}, {0, 1, 0});
        elbow->SetLowerLimit(0.0, 0.0);
        elbow->SetUpperLimit(0.2, 0.0);
        TYVDynGearJoint* gear = scene.Keep(scene.Factory()->CreateGearJoint(upper, wheel));
        gear->SetFirstAxisDirection(0, 1, 0);
        gear->SetSecondAxisDirection(0, 1, 0);
        // The wheel's axle is 2 m aside from the shoulder, so the gear needs this point for its
        // second axis.
        gear->SetSecondAxisPoint(0, 2, 0);
        gear->SetRatio(2.0);
        gear->SetCoupledJoints(shoulder, axle);
        scene.solver->AddJoint(gear);
        // The elbow is looked at after every hundredth of a second, not just at the end: a limit
        // that gives way at the impact could have recovered by then.
        while (scene.solver->GetTime() < 2.0) {
            scene.Run(0.01);
            double angle;
            elbow->ComputeAngle(angle);
            // A centre of 0.1 with this tolerance is a range in disguise: the limits 0 to 0.2,
            // with 0.0001 to spare on either side.
            ASSERT_NEAR(angle, 0.1, 0.1001) << height << ", after " << scene.solver->GetTime();
        }
    }
}

/// Two weights on a rope over a pulley, and with a tackle.
TEST(Couplings, WeightsOnACableBalance) {
    for (const double ratio : {1.0, 2.0}) {
        for (const Case& c : cases) {
            Machine m(c, {0, 0, -9.81});
            TYVDynRigidBody *left = m.Part(3.0, {0, 0, 0}), *right = m.Part(1.0, {1, 0, 0});
            // The first axis points down and the second up, so a positive ratio lets the right
            // weight rise while the left one sinks.
            m.Couple(m.Factory()->CreateCableJoint(left, right), ratio, {0, 0, -1}, {0, 0, 1}, m.Guide(left, {0, 0, 1}),
                     m.Guide(right, {0, 0, 1}));
            m.Run(1.0);
            // For each metre that the left weight sinks, the right one rises by the ratio. With 1
            // the speed is 9.81 × 2 / 4 = 4.905 m/s after a second; with 2 it is 9.81 × 1 / 7 =
            // 1.401 m/s, and the right weight rises at 2.803.
            const double speed = 9.81 * (3.0 - ratio * 1.0) / (3.0 + ratio * ratio * 1.0);
            EXPECT_NEAR(m.Velocity(left).z, -speed, 1e-6);
            EXPECT_NEAR(m.Velocity(right).z, ratio * speed, 1e-6);
        }
    }
}

/// Also one that has to hold its bodies by itself: it breaks under more than it can bear.
TEST(Couplings, ACableTellsWhatItCarries) {
    // The tension in a rope between two hanging weights is 2 · m1 · m2 / (m1 + m2) · g, here 3.75
    // × 9.81 = 36.8 N. It lies between the two weights of 29.4 N and 49.1 N, so the lighter body
    // goes up.
    constexpr double pull = 2.0 * 3.0 * 5.0 / 8.0 * 9.81;
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c);
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody *left = m.Part(3.0, {0, 0, 0}), *right = m.Part(5.0, {0, 0, 0});
        // Both axes point up here, so it takes a ratio of -1 to let one body rise as the other
        // sinks. In return the pull has the same sign on both, which the two checks below rely on.
        TYVDynCableJoint* cable = m.Couple(m.Factory()->CreateCableJoint(left, right), -1.0, {0, 0, 1}, {0, 0, 1},
                                           m.Guide(left, {0, 0, 1}), m.Guide(right, {0, 0, 1}));
        // Asked for before the run, so that the forces of its steps are there to be read.
        cable->SetReactionForceComputed(true);
        m.Run(0.1);
        // One newton in the host's units. Seconds are not scaled, so length and mass are enough.
        const double newton = c.metre * c.kilogram;
        double onA[6], onB[6];
        cable->GetReactionForces(onA, onB);
        EXPECT_NEAR(onA[2] / newton, pull, 0.01 * pull);
        EXPECT_NEAR(onB[2] / newton, pull, 0.01 * pull);
        // The limit above the load comes first and has to hold. Only then is it set below the
        // load, so a break can come from nothing but the lower limit.
        cable->SetBreakingForceAndTorque(1.1 * pull * newton, -1.0);
        m.Run(0.1);
        EXPECT_FALSE(cable->IsBroken());
        cable->SetBreakingForceAndTorque(0.9 * pull * newton, -1.0);
        m.Run(0.1);
        EXPECT_TRUE(cable->IsBroken());
    }
}

/// Their motion does not tell how: rounding must not.
TEST(Couplings, CablesSideBySideShareTheirLoad) {
    constexpr double pull = 2.0 * 3.0 * 5.0 / 8.0 * 9.81;
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c);
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody *left = m.Part(3.0, {0, 0, 0}), *right = m.Part(5.0, {0, 0, 0});
        TYVDynSliderJoint *guide = m.Guide(left, {0, 0, 1}), *other = m.Guide(right, {0, 0, 1});
        // Both cables state the very same condition on the same two guides. That settles the sum
        // of their forces but not how it is divided, and a solver may well find one cable with
        // everything and the other with nothing.
        TYVDynCableJoint* cables[2];
        for (TYVDynCableJoint*& cable : cables) {
            cable = m.Couple(m.Factory()->CreateCableJoint(left, right), -1.0, {0, 0, 1}, {0, 0, 1}, guide, other);
            cable->SetReactionForceComputed(true);
        }
        m.Run(0.1);
        for (const TYVDynCableJoint* cable : cables) {
            double onA[6], onB[6];
            cable->GetReactionForces(onA, onB);
            // Each has to bear half, 18.4 N. The tolerance is one hundredth of the whole pull,
            // thus a fiftieth of the share.
            EXPECT_NEAR(onB[2] / c.metre / c.kilogram, 0.5 * pull, 0.01 * pull);
        }
    }
}

/// A lift's cabin leaves its load, and goes on by what it weighs from then on.
TEST(Couplings, AWeightOnACableMayChange) {
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c);
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody *cabin = m.Part(4.0, {0, 0, 0}), *weight = m.Part(5.0, {1, 0, 0});
        m.Couple(m.Factory()->CreateCableJoint(cabin, weight), 1.0, {0, 0, -1}, {0, 0, 1}, m.Guide(cabin, {0, 0, 1}),
                 m.Guide(weight, {0, 0, 1}));
        m.Run(0.5);
        // Changed on the inertia while the cable is in motion, without adding the body or the
        // joint anew. Until now the cabin rose with 9.81 × 1 / 9 = 1.09 m/s².
        cabin->GetInertia()->SetMass(2.0 * c.kilogram);
        // Two single steps, each measured by itself: the new mass has to count in the first one
        // already and still in the second.
        for (int i = 0; i < 2; ++i) {
            const double former = m.Velocity(cabin).z;
            m.Run(c.step);
            // The difference in weight is now 5 - 2 = 3 kg and the moving mass 7 kg, which makes
            // 4.20 m/s² upwards. The gain in speed is compared, as the cabin is moving already.
            EXPECT_NEAR((m.Velocity(cabin).z - former) / c.step, 9.81 * 3.0 / 7.0, 1e-3);
        }
    }
}

/// A nut runs down a screw under its own weight, some turns far.
TEST(Couplings, AScrewAdvancesByItsPitchInATurn) {
    for (const double pitch : {0.5, -0.5}) {
        for (const Case& c : cases) {
            Machine m(c, {0, 0, -9.81});
            TYVDynRigidBody* nut = m.Part(2.0, {0, 0, 0});
            // The order of the bodies decides which of them the joint's turn is counted from, so
            // both orders are tried.
            TYVDynScrewJoint* screw = m.Keep(c.groundFirst ? m.Factory()->CreateScrewJoint(m.ground, nut)
                                                           : m.Factory()->CreateScrewJoint(nut, m.ground));
            screw->SetAxisDirection(0, 0, 1);
            screw->SetAxisPoint(0, 0, 0);
            screw->SetPitch(pitch * c.metre);
            m.solver->AddJoint(screw);
            m.Run(2.0);
            const double lead = pitch / (2.0 * std::numbers::pi);
            // With 0.5 m in a turn the lead is 0.0796 m for a radian. The weight of 19.6 N turns
            // the nut by 1.56 N m against 0.2 + 2 × 0.0796² = 0.213 kg m², which makes -14.7 rad/s
            // after two seconds. A negative pitch turns it the other way, yet it still goes down.
            const double spin = -9.81 * 2.0 * lead / (0.2 + 2.0 * lead * lead) * 2.0;
            EXPECT_NEAR(m.Spin(nut, {0, 0, 1}), spin, 1e-5);
            EXPECT_NEAR(m.Velocity(nut).z, lead * spin, 1e-6);
            // Brings the values up to the state after the last step before they are read.
            screw->UpdateDofValues();
            double turn = 0.0, rate = 0.0, acceleration = 0.0;
            screw->GetDofValues(0, turn, rate, acceleration);
            // The turn has to count on beyond a full one: the nut falls by about 1.17 m, which is
            // 2.3 turns, and an angle that starts again after each turn would be off by 0.5 m for
            // every one lost. Its sign changes with the order of the bodies.
            EXPECT_NEAR(lead * (c.groundFirst ? turn : -turn), m.Position(nut).z, 1e-6);
            // More than a pitch deep, so that the check above has gone past a whole turn.
            EXPECT_LT(m.Position(nut).z, -0.5);
        }
    }
}

/// What a host asks of the slide before the first step counts in its units, too.
TEST(Couplings, AScrewHasBothFreedomsAsSoonAsItIsAdded) {
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c);
        Machine m(c);
        m.solver->EnableRRMode();
        TYVDynScrewJoint* screw = m.Keep(m.Factory()->CreateScrewJoint(m.ground, m.Part(2.0, {0, 0, 0})));
        screw->SetAxisDirection(0, 0, 1);
        screw->SetAxisPoint(0, 0, 0);
        screw->SetPitch(0.5 * c.metre);
        m.solver->AddJoint(screw);
        // Asked before any step has run: the controller below is tied to freedom 1, the slide,
        // which must exist by then. Freedom 0 is the turn.
        EXPECT_EQ(screw->GetNbDof(), 2);
        TYVDynDofMotorController* motor = m.Keep(m.Factory()->CreateDofMotorController());
        motor->SetJoint(screw, 1);
        // A speed of 0.2 m/s and a force of up to 10,000 N, both turned into the host's units.
        motor->SetTargetAndMaxForce(0.2 * c.metre, 1e4 * c.metre * c.kilogram);
        m.solver->AddDofController(motor);
        m.Run(0.1);
        double way, speed, acceleration;
        screw->GetDofValues(1, way, speed, acceleration);
        EXPECT_NEAR(speed / c.metre, 0.2, 1e-6);
    }
}

/// The light spindle of a jack would whirl round under its load in every step. Its angle counts on over the turns.
TEST(Couplings, AJackLiftsAsFastAsItsMotorTurns) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {1e-3, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step);
            Scene scene({.step = step});
            scene.solver->SetMaxTimeStep(step);
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                            *spindle = scene.Body(nullptr, 1.0, {1e-4, 1e-4, 1e-4}, {}),
                            *load = scene.Body(nullptr, 1000.0, {10, 10, 10}, {0, 0, 0.2});
            ground->SetFixed(true);
            TYVDynHingeJoint* bearing = scene.Hinge(ground, spindle, {}, {0, 0, 1});
            scene.Join(scene.Factory()->CreateSliderJoint(ground, load), {0, 0, 0.2}, {0, 0, 1});
            TYVDynScrewJoint* screw = scene.Keep(scene.Factory()->CreateScrewJoint(spindle, load));
            screw->SetAxisDirection(0, 0, 1);
            screw->SetPitch(0.005);
            scene.solver->AddJoint(screw);
            // A turn backwards each second. The screw goes from the spindle to the load, and since
            // the load cannot turn, it turns forwards as seen from the spindle and is lifted.
            bearing->SetMotor(-2.0 * std::numbers::pi, 100.0);
            scene.Run(3.0);
            double angle;
            bearing->ComputeAngle(angle);
            // Three turns, not an angle brought back to between -π and π.
            EXPECT_NEAR(angle, -6.0 * std::numbers::pi, 0.01);
            // Three turns of 0.005 m above the start at 0.2 m.
            EXPECT_NEAR(scene.Position(load).z, 0.215, 1e-5);
        }
    }
}

/// A jaw of 1 kg on its guide, and a light spindle that drives it from a standstill by half a turn and more in a step.
struct Vise : Scene {
    // The tests work out their expectations from these, in N m, kg m² and metres for a radian. The
    // moment is the one about the screw's axis; the pitch set below has to agree with the lead.
    static constexpr double torque = 2.0, moment = 1e-4, lead = 0.005 / (2.0 * std::numbers::pi);
    TYVDynRigidBody *frame, *jaw, *spindle;

    Vise(const Setup& setup, const Vector& jawAt) : Scene(setup) {
        frame = Box({0.02, 0.04, 0.03}, 1.0, {-0.02, 0, 0});
        jaw = Box({0.01, 0.04, 0.03}, 1.0, jawAt);
        spindle = Body(nullptr, 0.5, {moment, 1e-3, 1e-3}, {0.1, 0, 0});
        frame->SetFixed(true);
        // The expected speeds grow evenly from step to step, and damping would eat into them.
        spindle->SetAngularDamping(0.0);
        Join(Factory()->CreateSliderJoint(frame, jaw), jawAt, {1, 0, 0});
        Hinge(jaw, spindle, jawAt, {1, 0, 0});
        TYVDynScrewJoint* thread = Keep(Factory()->CreateScrewJoint(frame, spindle));
        thread->SetAxisDirection(1, 0, 0);
        thread->SetPitch(0.005);
        solver->AddJoint(thread);
    }
    // The torque stays on for all later steps. Each call adds another force to those already
    // there, so a second call would add to the first and not replace it.
    void Drive(double by) {
        TYVDynForce* drive = Keep(Factory()->CreateForce(spindle));
        drive->SetTorque(by, 0, 0);
        solver->AddForce(drive);
    }
};

TEST(Couplings, AJawFollowsASpindleThatSpeedsUp) {
    constexpr double step = 0.02;
    Vise vise({.gravity = {}, .step = step}, {0.1, 0, 0});
    vise.Drive(Vise::torque);
    // What the jaw's speed gains in a step. Jaw and spindle weigh 1.5 kg together, but by the lead
    // squared that is only about 1e-6 kg m² beside the spindle's 1e-4. So it is 0.02 × 0.000796 ×
    // 2 / 0.000101 = 0.315 m/s, with a turn of nearly 8 radians in the first step alone.
    const double gain = step * Vise::lead * Vise::torque / (Vise::moment + 1.5 * Vise::lead * Vise::lead);
    for (int i = 1; i <= 5; ++i) {
        const double former = vise.Position(vise.jaw).x;
        vise.Run(step);
        EXPECT_NEAR(vise.Velocity(vise.jaw).x, i * gain, 0.02 * i * gain) << "step " << i;
        // The way in step i is taken with the speed at its end. With the mean speed it would be
        // shorter by half a gain, and the tolerance of 0.6 leaves room for either.
        EXPECT_NEAR(vise.Position(vise.jaw).x - former, step * i * gain, 0.6 * step * gain) << "step " << i;
    }
}

/// It presses by 2,500 N as soon as it is there, and does not run into what it clamps. That stays where it is.
TEST(Couplings, AViseClampsWhatLiesBeforeItsJaw) {
    for (const double step : {0.005, 0.01, 0.02}) {
        // The jaw's near face stands at 0.0401 m and the cube's far face at 0.04, a gap of a tenth
        // of a millimetre. Even with the shortest step the free jaw would go 0.4 mm in the first
        // one, and so straight into the cube.
        Vise vise({.step = step}, {0.0501, 0, 0});
        TYVDynRigidBody* cube = vise.Box({0.02, 0.02, 0.02}, 0.5, {0.02, 0, 0});
        // The torque divided by the lead is the force at the jaw: 2 / 0.000796 = 2,513 N. The
        // minus sign closes the vise.
        vise.Drive(-Vise::torque);
        for (int i = 0; i < 50; ++i) {
            vise.Run(step);
            // The jaw touches the cube at 0.05, so half a millimetre is the most it may press in.
            // It is looked at after each step, since a jaw that springs back would go unnoticed at
            // the end.
            ASSERT_GT(vise.Position(vise.jaw).x, 0.0495) << "step " << step;
        }
        const Vector place = vise.Position(cube);
        // The cube has to be held up by friction from the start. Left to itself, it would fall by
        // 0.3 m even in the quarter second that 50 of the shortest steps take.
        EXPECT_NEAR(place.z, 0.0, 1e-4) << "step " << step;
        vise.Run(10.0);
        // Measured from the clamped place and not from where the cube was put, so that only
        // creeping over the ten seconds counts.
        EXPECT_LT((vise.Position(cube) - place).Norm(), 4e-6) << "step " << step;
    }
}

/// A slider follows a hinge from where both stand, also when the coefficient is set before the joints.
TEST(Couplings, AnEquationTiesAnyTwoDegreesOfFreedom) {
    for (const Case& c : cases) {
        Machine m(c);
        TYVDynRigidBody *arm = m.Part(1.0, {0, 0, 0}), *slide = m.Part(2.0, {1, 0, 0});
        TYVDynHingeJoint* hinge = m.Pivot(arm, {0, 0, 1});
        TYVDynSliderJoint* guide = m.Guide(slide, {1, 0, 0});
        // The arm is turned before the equation is made. If that turn counted as motion, the slide
        // would have to jump after it.
        arm->RotateAroundAxis(0, 0, 0, 0.5, 0, 0, 1);
        TYVDynEquationParameterJoint* equation = m.Keep(m.Factory()->CreateEquationParameterJoint(arm, slide));
        equation->SetCoefficient(0.3 * c.metre);
        // The freedom that follows comes first and the one that leads second: the slide goes 0.3 m
        // for each radian of the hinge. The zeros pick the freedom of each joint.
        equation->SetCoupledDofs(guide, hinge, 0, 0);
        EXPECT_NEAR(equation->GetCoefficient(), 0.3 * c.metre, 1e-9);
        m.solver->AddJoint(equation);
        m.Drive(hinge, 0.7);
        m.Run(1.0);
        // The slide's 2 kg count as 2 × 0.3² = 0.18 kg m² on the arm, which makes 0.7 / 0.28 = 2.5
        // rad/s and 0.75 m/s after one second. The way is half of that, so the slide ends at 1.375
        // m.
        const double spin = 0.7 / (0.1 + 2.0 * 0.09);
        EXPECT_NEAR(m.Spin(arm, {0, 0, 1}), spin, 1e-6);
        EXPECT_NEAR(m.Velocity(slide).x, 0.3 * spin, 1e-6);
        EXPECT_NEAR(m.Position(slide).x, 1.0 + 0.15 * spin, c.step * spin);
    }
}

/// After some turns the host changes the mode, and then the model: the wheels go on from where they are.
/// The scene wants all its memory back.
TEST(Couplings, CannotHoldEachOther) {
    Scene scene;
    TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 0}), *b = scene.Rod(1.0, {1, 0, 0});
    TYVDynGearJoint* gear = scene.Keep(scene.Factory()->CreateGearJoint(a, b));
    TYVDynEquationParameterJoint* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(a, b));
    // Each of the two names itself and the other one. If such a name kept its joint alive, they
    // would form a ring that is never let go. Neither is added to the solver and nothing is
    // checked here: what counts is how the scene ends.
    gear->SetCoupledJoints(equation, gear);
    equation->SetCoupledDofs(equation, gear, 0, 0);
}

TEST(Couplings, AGearKeepsItsPlaceWhenTheModelChanges) {
    Machine m({.step = 0.01});
    TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(3.0, {1, 0, 0});
    TYVDynHingeJoint *firstHinge = m.Pivot(first, {0, 0, 1}), *secondHinge = m.Pivot(second, {0, 0, 1});
    TYVDynGearJoint* gear =
        m.Couple(m.Factory()->CreateGearJoint(first, second), 0.3, {0, 0, 1}, {0, 0, 1}, firstHinge, secondHinge);
    const auto getPlace = [&](TYVDynRigidBody* wheel) {
        double r[3][3];
        wheel->GetRotationMatrix(r);
        // This jumps from π to -π, so a difference of two places is right only if no jump lies
        // between them. The second wheel is measured at about 6.0 and 10.5 rad, clear of the jumps
        // at 3.14 and 9.42; other times or speeds need the same check.
        return std::atan2(r[1][0], r[0][0]);
    };
    // The speeds fit the ratio, 0.3 × 5 = 1.5, so the gear has nothing to correct and any jerk
    // comes from the change.
    m.SetVelocity(first, {}, {0, 0, 5.0});
    m.SetVelocity(second, {}, {0, 0, 1.5});
    m.Run(4.0);
    for (const int change : {0, 1}) {
        if (change == 0) m.solver->EnableRRMode();
        // An additional part that touches nothing; it only alters what the solver has to lay out.
        if (change == 1) m.Part(1.0, {3, 0, 0});
        const double place = getPlace(second);
        m.Run(0.01);
        // One step at 1.5 rad/s is 0.015 rad.
        EXPECT_NEAR(getPlace(second) - place, 0.015, 1e-6) << "change " << change;
        m.Run(3.0);
    }
    EXPECT_NEAR(m.Spin(second, {0, 0, 1}), 1.5, 1e-6);
    m.solver->RemoveJoint(gear);
    m.Run(0.1);
    // Nothing brakes the wheel once the gear is gone, so it keeps its speed.
    EXPECT_NEAR(m.Spin(second, {0, 0, 1}), 1.5, 1e-6);
}

/// Wheels keep their places when the host changes the ratio, or takes the gear out and puts it in again later.
TEST(Couplings, AGearGripsWhereItsWheelsStand) {
    for (const bool inJointCoordinates : {false, true}) {
        Machine m({.inJointCoordinates = inJointCoordinates, .step = 0.01});
        TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(1.0, {1, 0, 0});
        TYVDynHingeJoint *firstHinge = m.Pivot(first, {0, 0, 1}), *secondHinge = m.Pivot(second, {0, 0, 1});
        TYVDynGearJoint* gear =
            m.Couple(m.Factory()->CreateGearJoint(first, second), 1.0, {0, 0, 1}, {0, 0, 1}, firstHinge, secondHinge);
        m.SetVelocity(first, {}, {0, 0, 1});
        m.SetVelocity(second, {}, {0, 0, 1});
        double angles[2], now[2];
        const auto getAngles = [&](double(&to)[2]) {
            firstHinge->ComputeAngle(to[0]);
            secondHinge->ComputeAngle(to[1]);
        };
        // A single step is compared, as this is where a jump to an old mesh would show.
        const auto expectSteadyStep = [&] {
            getAngles(angles);
            m.Run(0.01);
            getAngles(now);
            for (const int i : {0, 1})
                EXPECT_NEAR(now[i], angles[i], 0.02) << "joint coordinates: " << inJointCoordinates;
        };
        m.Run(2.0);
        // Both wheels stand at 2 rad. Counted from zero, the new ratio would want the second one
        // at 4. Counted from here only the speeds change: with equal wheels from 1 and 1 to 0.6
        // and 1.2 rad/s, so 0.012 rad in a step stays below the 0.02 allowed.
        gear->SetRatio(2.0);
        expectSteadyStep();
        m.solver->RemoveJoint(gear);
        // While the gear is out the wheels drift apart against its ratio, so a mesh remembered
        // from before would be far off when it comes back.
        m.SetVelocity(second, {}, {0, 0, -1});
        m.Run(1.0);
        m.solver->AddJoint(gear);
        expectSteadyStep();
        EXPECT_NEAR(m.Spin(second, {0, 0, 1}), 2.0 * m.Spin(first, {0, 0, 1}), 1e-6);
    }
}

/// The host hears of it once. The gear then goes by how its wheels turn in the world.
TEST(Couplings, AGearSaysThatAHingeIsMissing) {
    Machine m({.inJointCoordinates = true});
    TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(1.0, {1, 0, 0});
    TYVDynHingeJoint *firstHinge = m.Pivot(first, {0, 0, 1}), *secondHinge = m.Pivot(second, {0, 0, 1});
    m.Couple(m.Factory()->CreateGearJoint(first, second), 2.0, {0, 0, 1}, {0, 0, 1}, firstHinge, secondHinge);
    // The gear still names this hinge, but the solver no longer has it.
    m.solver->RemoveJoint(secondHinge);
    m.SetVelocity(first, {}, {0, 0, 1.0});
    m.Run(0.1);
    // Only the first wheel was set turning. Equal wheels with a ratio of 2 share that as 1 / (1 +
    // 2²) = 0.2 rad/s and twice as much for the second.
    EXPECT_NEAR(m.Spin(first, {0, 0, 1}), 0.2, 1e-6);
    EXPECT_NEAR(m.Spin(second, {0, 0, 1}), 0.4, 1e-6);
    // One message for the whole run. It also has to be known that there is an entry before the
    // next line looks at it.
    ASSERT_EQ(m.messages.entries.size(), 1u);
    EXPECT_EQ(m.messages.entries[0].id, TYVDynMessageID_DEV_NULL_POINTER);
}

/// Sun, planet and carrier: a gearbox may turn as a whole.
TEST(Couplings, APlanetRollsOnAFixedSun) {
    for (const Case& c : cases) {
        // The ratio must be counted from the carrier, which takes the named hinges. By turns in
        // the world, a sun at rest would keep the planet from turning.
        if (!c.namesJoints) continue;
        Machine m(c);
        TYVDynRigidBody *sun = m.Part(1.0, {0, 0, 0}), *carrier = m.Part(1.0, {0, 0, 0.1}),
                        *planet = m.Part(1.0, {1, 0, 0});
        m.Pivot(carrier, {0, 0, 1});
        TYVDynHingeJoint *sunHinge = m.Hinge(carrier, sun, {0, 0, 0}, {0, 0, 1}),
                         *planetHinge = m.Hinge(carrier, planet, {1, 0, 0}, {0, 0, 1});
        TYVDynRigidJoint* weld = m.Keep(m.Factory()->CreateRigidJoint(m.ground, sun));
        m.solver->AddJoint(weld);
        TYVDynGearJoint* gear =
            m.Couple(m.Factory()->CreateGearJoint(sun, planet), -2.0, {0, 0, 1}, {0, 0, 1}, sunHinge, planetHinge);
        gear->SetReactionForceComputed(true);
        TYVDynForce* drive = m.Keep(m.Factory()->CreateForce(carrier));
        drive->SetTorque(0, 0, 0.7 * c.kilogram * c.metre * c.metre);
        m.solver->AddForce(drive);
        m.Run(0.5);
        // The planet goes round with the carrier, and turns 1 + 2 times as fast (Willis).
        const double inertia = 0.1 + 1.0 + 9.0 * 0.1, spin = 0.7 / inertia * 0.5;
        EXPECT_NEAR(m.Spin(carrier, {0, 0, 1}), spin, 1e-5);
        EXPECT_NEAR(m.Spin(planet, {0, 0, 1}), 3.0 * spin, 3e-5);
        EXPECT_NEAR(m.Spin(sun, {0, 0, 1}), 0.0, 1e-9);
        double onA[6], onB[6];
        gear->GetReactionForces(onA, onB);
        // The gear alone speeds up the planet's turning: 0.1 kg m² × 3 × 0.35 rad/s² = 0.105 N m.
        EXPECT_NEAR(onB[5] / (c.kilogram * c.metre * c.metre), 0.1 * 3.0 * 0.7 / inertia, 1e-4);
    }
}

/// The second link of a finger bends half as far as the first one, whatever the hand does; in flight nothing gets lost.
TEST(Couplings, AFingerBendsAlikeOnAMovingHand) {
    for (const Case& c : cases) {
        if (!c.groundFirst || !c.namesJoints) continue;  // the hand flies
        for (const bool isGear : {false, true}) {
            Machine m(c);
            TYVDynRigidBody *hand = m.Part(1.0, {0, 0, 0}), *first = m.Part(0.1, {1, 0, 0}),
                            *second = m.Part(0.1, {2, 0, 0});
            TYVDynHingeJoint *knuckle = m.Hinge(hand, first, {0.5, 0, 0}, {0, 1, 0}),
                             *joint = m.Hinge(first, second, {1.5, 0, 0}, {0, 1, 0});
            if (isGear) {
                TYVDynGearJoint* gear = m.Keep(m.Factory()->CreateGearJoint(first, second));
                gear->SetRatio(0.5);
                // The gear takes the leading joint first, the equation further down takes it
                // second. With 0.5 both then mean the same: the joint bends half as far as the
                // knuckle.
                gear->SetCoupledJoints(knuckle, joint);
                m.solver->AddJoint(gear);
            } else {
                auto* equation = m.Keep(m.Factory()->CreateEquationParameterJoint(first, second));
                equation->SetCoupledDofs(joint, knuckle, 0, 0);
                equation->SetCoefficient(0.5);
                m.solver->AddJoint(equation);
            }
            // Only the hand is set moving. The links are carried along in the step that follows,
            // and the momentum to compare with is taken after it.
            m.SetVelocity(hand, {1, 2, 3}, {1, 2, 3});
            m.Run(c.step);
            const auto measure = [&] {
                return m.AngularMomentum(hand) + m.AngularMomentum(first) + m.AngularMomentum(second);
            };
            const Vector before = measure();
            m.Run(2.0);
            double bends[2];
            knuckle->ComputeAngle(bends[0]);
            joint->ComputeAngle(bends[1]);
            // A finger that stays straight would meet the ratio with zeros, so it has to have
            // bent.
            EXPECT_GT(std::abs(bends[0]), 0.1);
            EXPECT_NEAR(bends[1], 0.5 * bends[0], 1e-4);
            EXPECT_LT((measure() - before).Norm(), 1e-2 * before.Norm());
        }
    }
}

/// The motor turns against a load on the second wheel: the gear passes on what that needs, and no bearing holds it.
TEST(Couplings, AGearTellsTheTorqueThatItPassesOn) {
    for (const Case& c : cases) {
        if (!c.namesJoints) continue;
        Machine m(c);
        TYVDynRigidBody *first = m.Part(1.0, {0, 0, 0}), *second = m.Part(3.0, {1, 0, 0});
        TYVDynHingeJoint *firstHinge = m.Pivot(first, {0, 0, 1}), *secondHinge = m.Pivot(second, {0, 0, 1});
        TYVDynGearJoint* gear =
            m.Couple(m.Factory()->CreateGearJoint(first, second), 2.0, {0, 0, 1}, {0, 0, 1}, firstHinge, secondHinge);
        gear->SetReactionForceComputed(true);
        secondHinge->SetReactionForceComputed(true);
        m.Drive(firstHinge, 0.7);
        m.Run(0.1);
        // The motor speeds up 0.1 + 2² × 0.3 = 1.3 kg m². The second wheel gets 0.3 × 2 × 0.7 /
        // 1.3 = 0.323 N m from the gear, and the first is held back by twice that, 0.646, which
        // leaves it 0.054 for its own 0.1 kg m².
        const double newtonMetre = c.kilogram * c.metre * c.metre, torque = 0.3 * 2.0 * 0.7 / 1.3;
        double onA[6], onB[6];
        gear->GetReactionForces(onA, onB);
        EXPECT_NEAR(onB[5] / newtonMetre, torque, 1e-6);
        EXPECT_NEAR(onA[5] / newtonMetre, -2.0 * torque, 1e-6);
        secondHinge->GetReactionForces(onA, onB);
        // The hinge is free about its own axis. Had the gear's torque been booked there too, it
        // would show in this entry.
        EXPECT_NEAR(onB[5] / newtonMetre, 0.0, 1e-6);
    }
}

/// Whichever wheel the host stops, and whichever bodies the coupling was made with. Let go, they stay in mesh.
TEST(Couplings, AWheelThatIsHeldHoldsTheOtherOne) {
    for (const Case& c : cases) {
        if (!c.namesJoints) continue;
        for (const bool isGear : {false, true}) {
            for (const int held : {0, 1}) {
                Machine m(c);
                TYVDynRigidBody* wheels[] = {m.Part(1.0, {0, 0, 0}), m.Part(3.0, {1, 0, 0})};
                TYVDynHingeJoint* hinges[] = {m.Pivot(wheels[0], {0, 0, 1}), m.Pivot(wheels[1], {0, 0, 1})};
                if (isGear) {
                    m.Couple(m.Factory()->CreateGearJoint(wheels[0], wheels[1]), 2.0, {0, 0, 1}, {0, 0, 1}, hinges[0],
                             hinges[1]);
                } else {
                    // Made with the ground and the wheel that will be held, so once that is fixed
                    // neither of the equation's own bodies can move. The other wheel is reached
                    // through the hinges alone.
                    auto* equation = m.Keep(m.Factory()->CreateEquationParameterJoint(m.ground, wheels[held]));
                    equation->SetCoupledDofs(hinges[1], hinges[0], 0, 0);
                    equation->SetCoefficient(2.0);
                    m.solver->AddJoint(equation);
                }
                const auto measureTurn = [&](int i) {
                    double angle = 0.0;
                    hinges[i]->ComputeAngle(angle);
                    return angle;
                };
                m.SetVelocity(wheels[0], {}, {0, 0, 1});
                m.SetVelocity(wheels[1], {}, {0, 0, 2});
                m.Run(0.3);
                // Where the free wheel stands as the other one is stopped. It has to stay there,
                // and not just come to rest somewhere further on.
                const double turned = measureTurn(1 - held);
                wheels[held]->SetFixed(true);
                m.Run(0.3);
                EXPECT_NEAR(measureTurn(1 - held), turned, 1e-5);
                EXPECT_NEAR(m.Spin(wheels[1 - held], {0, 0, 1}), 0.0, 1e-6);
                wheels[held]->SetFixed(false);
                // Both wheels have come to a stop, so they need their speeds again after the
                // release.
                m.SetVelocity(wheels[0], {}, {0, 0, 1});
                m.SetVelocity(wheels[1], {}, {0, 0, 2});
                m.Run(0.3);
                EXPECT_NEAR(measureTurn(1), 2.0 * measureTurn(0), 1e-5);
                // 0.3 s at 1 rad/s before the stop and 0.3 s after it. The time in between must
                // add nothing. The size alone is compared, as the sign goes with the way the hinge
                // counts.
                EXPECT_NEAR(std::abs(measureTurn(0)), 0.6, 1e-4);
            }
        }
    }
}

/// The coupling was made with bodies that do not move, so nothing is left of it.
TEST(Couplings, AWheelGoesOnWhenTheJointOfTheOtherOneIsTakenOut) {
    Machine m(cases[0]);
    TYVDynRigidBody* wheels[] = {m.Part(1.0, {0, 0, 0}), m.Part(3.0, {1, 0, 0})};
    TYVDynHingeJoint* hinges[] = {m.Pivot(wheels[0], {0, 0, 1}), m.Pivot(wheels[1], {0, 0, 1})};
    auto* equation = m.Keep(m.Factory()->CreateEquationParameterJoint(m.ground, wheels[0]));
    equation->SetCoupledDofs(hinges[1], hinges[0], 0, 0);
    m.solver->AddJoint(equation);
    m.Run(0.1);
    wheels[0]->SetFixed(true);
    // The equation still names this hinge. With it in place the fixed wheel would hold the other
    // one, as in the test before; without it the second wheel must keep the speed it is given.
    m.solver->RemoveJoint(hinges[0]);
    m.SetVelocity(wheels[1], {}, {0, 0, 2});
    m.Run(0.3);
    EXPECT_NEAR(m.Spin(wheels[1], {0, 0, 1}), 2.0, 1e-6);
}

}  // namespace
