/*
 * The tests put motor and limit controllers on single degrees of freedom of joints and check the
 * motion, the force that the controllers report, and their messages and lifetime. Bead builds the
 * usual scene, one body on one joint, and turns the joint's values into metres or radians with a
 * common sign; tests with contacts, several joints or changing owners build their Scene
 * themselves. A controller is given its joint, then added to the solver, and acts in the steps
 * that follow. Where a target moves, it is set before each step to the place or speed for the end
 * of that step. Expected values come from simple mechanics, such as the force for a known mass and
 * acceleration.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "tests/Host/Scene.h"

// Motors and end stops as objects of their own, which act in joint coordinates. Each case also with the bodies of the
// joint exchanged, and in millimetres.

namespace {

struct Case {
    bool isReversed;
    double metre;
};
// Tests that use cases[0] alone leave out the factors for sign and unit, so the first entry has to
// stay the plain one.
constexpr Case cases[] = {{false, 1.0}, {true, 1.0}, {false, 1000.0}, {true, 1000.0}};

/// A bead of 1 kg on a rail, or a rod of 1 kg and 1 m on a hinge at its end. Positive values are those of the body when
/// it is B, and mean the opposite when it is A.
struct Bead {
    // The scale of distances is divided by the metre, so that the scaled lengths are the same in
    // both units: 1 m gives 1 * 10 and 1000 mm give 1000 * 0.01. The body starts 5 m above the
    // floor, which leaves it room to fall.
    Bead(const Case& c, const Vector& direction, bool turns = false)
        : scene({.metre = c.metre, .scaleDistance = 10.0 / c.metre}), sign(c.isReversed ? -1.0 : 1.0), turns(turns) {
        scene.solver->EnableRRMode();
        ground = scene.Floor();
        body = turns ? scene.Rod(1.0, {0.5, 0, 5}) : scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 5});
        body->SetAutoSleep(false);  // it creeps to its place
        // Without damping, the motion follows the plain formulas that the tests compare with.
        body->SetLinearDamping(0.0);
        body->SetAngularDamping(0.0);
        // The joint measures B against A. With the body as A, its values change their sign, which
        // Value and Rate undo.
        TYVDynRigidBody *a = c.isReversed ? body : ground, *b = c.isReversed ? ground : body;
        TYVDynFactory& factory = scene.Factory();
        joint = turns ? static_cast<TYVDynJoint*>(scene.Hinge(a, b, {0, 0, 5}, direction))
                      : scene.Join(factory.CreateSliderJoint(a, b), {0, 0, 5}, direction);
    }
    template <class Controller>
    Controller* Attach(Controller* controller) {
        // Gives the controller back in its own type, so that a test can go on with the setters of
        // a motor or a limit.
        scene.Keep(controller)->SetJoint(joint, 0);
        scene.solver->AddDofController(controller);
        return controller;
    }
    TYVDynFactory& GetFactory() { return scene.Factory(); }
    // What one metre, or one radian on a hinge, is in the numbers of the host. Angles do not
    // depend on the unit of length.
    double Unit() const { return turns ? 1.0 : scene.GetMetre(); }
    // The same for 1 N or 1 N m. The mass stays in kilograms, so in millimetres a force grows by
    // 1000 and a torque by 1000², which makes 2 N m 2e6.
    double ForceUnit() const { return turns ? scene.GetMetre() * scene.GetMetre() : scene.GetMetre(); }
    // The position of the body in metres or radians, with the sign that it has when it is B.
    double Value() const {
        double value = 0.0, rate, acceleration;
        joint->GetDofValues(0, value, rate, acceleration);
        return sign * value / Unit();
    }
    double Rate() const {
        double value, rate = 0.0, acceleration;
        joint->GetDofValues(0, value, rate, acceleration);
        return sign * rate / Unit();
    }

    Scene scene;
    double sign;
    bool turns;
    TYVDynRigidBody *ground, *body;
    TYVDynJoint* joint;
};

// With 2 N on 1 kg, the bead has 0.5 m/s after 0.25 s and its target of 1 m/s after 0.5 s. From
// there on nothing is left to do, as the rail is level, and the force falls to zero.
TEST(DofMotor, SpeedsUpByItsForceUntilItHasItsSpeed) {
    for (const Case& c : cases) {
        Bead bead(c, {1, 0, 0});
        auto* motor = bead.Attach(bead.GetFactory().CreateDofMotorController());
        EXPECT_EQ(motor->GetMotorType(), TYVDyn_VelocityMotor);
        motor->SetTargetAndMaxForce(bead.sign * bead.Unit(), 2.0 * bead.ForceUnit());
        bead.scene.Run(0.25);
        EXPECT_NEAR(bead.Rate(), 0.5, 1e-6);
        EXPECT_NEAR(bead.sign * motor->GetForceUsed() / bead.ForceUnit(), 2.0, 1e-6);
        bead.scene.Run(0.5);
        EXPECT_NEAR(bead.Rate(), 1.0, 1e-6);
        EXPECT_NEAR(motor->GetForceUsed() / bead.ForceUnit(), 0.0, 1e-6);
        // A motor that is switched off must not act, even with a new target: braking to 0 with 2 N
        // would take 0.2 m/s in the 0.1 s that follow.
        motor->SetEnabled(false);
        motor->SetTargetAndMaxForce(0.0, 2.0 * bead.ForceUnit());
        bead.scene.Run(0.1);
        EXPECT_NEAR(bead.Rate(), 1.0, 1e-6);
    }
}

// With a maximum force of 0 the bead falls freely in spite of its target, and no message may
// appear, although the motor is at its limit all the time.
TEST(DofMotor, LeavesAJointAloneWithoutStrength) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Bead bead(cases[0], {0, 0, 1});
        bead.scene.solver->SetIntegratorType(type);
        bead.Attach(bead.GetFactory().CreateDofMotorController())->SetTargetAndMaxForce(1.0, 0.0);
        bead.scene.Run(0.5);
        EXPECT_NEAR(bead.Rate(), -0.5 * 9.81, 1e-6);
        EXPECT_TRUE(bead.scene.messages.entries.empty());
    }
}

TEST(DofMotor, HoldsAPositionAgainstALoad) {
    for (const Case& c : cases) {
        // The lower value leaves only about 3 N m to lift the rod at first; the upper one is
        // practically without limit. Both have to end at the same place.
        for (const double maxTorque : {8.0, 1e6}) {  // the weight takes 4.9 Nm at level
            Bead bead(c, {0, 1, 0}, /*turns*/ true);
            auto* motor = bead.Attach(bead.GetFactory().CreateDofMotorController());
            motor->SetMotorType(TYVDyn_PositionMotor);
            // A turn by -1 about the y axis lifts the rod from level to 1 rad above it, against
            // its weight.
            motor->SetTargetAndMaxForce(bead.sign * -1.0, maxTorque * bead.ForceUnit());
            bead.scene.Run(5.0);
            EXPECT_NEAR(bead.Value(), -1.0, 1e-4) << maxTorque;
            EXPECT_NEAR(bead.Rate(), 0.0, 1e-3);
            // The weight acts 0.5 m from the hinge, so at 1 rad it takes 9.81 * 0.5 * cos(1) =
            // 2.65 N m, whatever the motor's maximum is.
            EXPECT_NEAR(bead.sign * motor->GetForceUsed() / bead.ForceUnit(), -9.81 * 0.5 * std::cos(1.0), 1e-2);
        }
    }
}

TEST(DofLimit, ThrowsBackOrHolds) {
    for (const Case& c : cases) {
        Bead bead(c, {0, 0, 1});
        auto* stop = bead.Attach(bead.GetFactory().CreateDofLimitController());
        // With the bodies exchanged, a lower limit of -1 becomes an upper one of +1, so the value
        // and the kind of limit have to change together.
        stop->SetLimit(bead.sign * -1.0 * bead.Unit(), 0.5, !c.isReversed);
        const double arrival = std::sqrt(2.0 / 9.81);
        bead.scene.Run(arrival + 0.02);
        // The bead arrives with 4.43 m/s after 0.45 s and leaves with half of that, 2.21 m/s. In
        // the remaining 0.02 s its weight takes about 0.2 m/s, which the tolerance covers.
        EXPECT_NEAR(bead.Rate(), 0.5 * 9.81 * arrival, 0.4);  // up to four steps later
        bead.scene.Run(3.0);
        EXPECT_NEAR(bead.Value(), -1.0, 1e-4);
        EXPECT_NEAR(bead.sign * stop->GetForceUsed() / bead.ForceUnit(), 9.81, 1e-3);
    }
}

/// A ball that bounces loses its height, and in the end lies still; the same upwards, where a motor carries it twice.
TEST(DofLimit, GivesBackItsShareAndNoMore) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4, TYVDyn_BDF2Gear}) {
        for (const auto& [step, isDriven] : {std::pair(0.001, false), {0.02, false}, {0.001, true}, {0.02, true}}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step << ", driven " << isDriven);
            Bead bead(cases[0], {0, 0, isDriven ? 1.0 : -1.0});
            // Twice the weight upwards less the weight itself gives the same 9.81 N towards the
            // stop as a fall. The target of 100 m/s is far above the 4.4 m/s that the bead
            // reaches, so the motor keeps pushing with all its force.
            if (isDriven)
                bead.Attach(bead.GetFactory().CreateDofMotorController())->SetTargetAndMaxForce(100.0, 2.0 * 9.81);
            bead.scene.solver->SetIntegratorType(type);
            bead.scene.solver->SetTimeStep(step);
            bead.scene.solver->SetMaxTimeStep(step);
            auto* stop = bead.Attach(bead.GetFactory().CreateDofLimitController());
            stop->SetLimit(1.0, 0.8, false);
            const double fall = std::sqrt(2.0 / 9.81);
            // In units of the first fall, the bead falls for 1, is back at the stop after another
            // 2 * 0.8, and rises for 0.8² = 0.64. Heights go with the square of the speed, so the
            // top of this bounce is 0.8⁴ = 0.41 m from the stop.
            bead.scene.Run(fall * (1.0 + 2.0 * 0.8 + 0.64));  // the top of the second bounce
            EXPECT_NEAR(1.0 - bead.Value(), std::pow(0.8, 4), type == TYVDyn_BDF2Gear ? 0.2 : 0.07);
            // All bounces together last 1 + 2 * 0.8 / (1 - 0.8) = 9 falls. This run ends after
            // more than 13, so the bead has to lie still.
            bead.scene.Run(fall * 10.0);
            EXPECT_NEAR(bead.Value(), 1.0, 1e-5);
            EXPECT_NEAR(bead.Rate(), 0.0, 1e-4);
            // The rail points towards the stop, so the force that holds the bead back is negative
            // in both directions.
            EXPECT_NEAR(stop->GetForceUsed(), -9.81, 1e-2);
        }
    }
}

/// Against its weight, so that only this keeps it at the stop.
TEST(DofLimit, BringsToRestWhateverPressesOnIt) {
    enum Presser { eMotor, eStrongMotor, eLoad, eSpring };
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_BDF2Gear}) {
        for (const double step : {0.001, 0.02, 0.1}) {
            for (const Presser presser : {eMotor, eStrongMotor, eLoad, eSpring}) {
                SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step << ", by " << presser);
                Bead bead(cases[0], {0, 0, 1});
                bead.scene.solver->SetIntegratorType(type);
                bead.scene.solver->SetTimeStep(step);
                bead.scene.solver->SetMaxTimeStep(step);
                auto* stop = bead.Attach(bead.GetFactory().CreateDofLimitController());
                stop->SetLimit(0.2, 0.8, false);
                // Each presser pushes with the same force at the stop, so one expected value
                // serves them all. The strong motor can reach its 2 m/s within 20 microseconds,
                // far less than the shortest step. The other entries of the load are zero, as only
                // the first one belongs to the slider.
                const double force = presser == eStrongMotor ? 1e5 : 3.0 * 9.81, load[6] = {force};
                if (presser == eLoad) {
                    bead.joint->SetActiveForces(load);
                } else if (presser == eSpring) {
                    TYVDynSpring* spring = bead.scene.Keep(bead.GetFactory().CreateSpring(bead.ground, bead.body));
                    spring->SetStiffness(1000.0);
                    // At the stop the bead is 5.2 m above the origin of the ground, so the spring
                    // is shorter than its rest length by force / 1000. For 29.43 N that is 29.43
                    // mm, and at 1000 N/m it pushes with just this force.
                    spring->SetRestLength(5.2 + force / 1000.0);
                    bead.scene.solver->AddSpring(spring);
                } else {
                    // The target speed leads past the stop, so the motor cannot reach it and keeps
                    // pressing with its maximum.
                    bead.Attach(bead.GetFactory().CreateDofMotorController())->SetTargetAndMaxForce(2.0, force);
                }
                bead.scene.Run(5.0);
                // Five steps one after the other are looked at, since a force that jumps between
                // steps could be right by chance in one of them.
                for (int i = 0; i < 5; ++i) {
                    bead.scene.Run(step);
                    EXPECT_NEAR(bead.Value(), 0.2, 1e-5);
                    // The weight helps the stop, which takes the rest: 9.81 - 29.43 = -19.62 N for
                    // all but the strong motor.
                    EXPECT_NEAR(stop->GetForceUsed(), 9.81 - force, 1e-5 * force);
                }
            }
        }
    }
}

// The bead comes to rest where the spring carries its weight: 0.098 m below the limit at 100 N/m,
// and practically at the limit at 1e8 N/m.
TEST(DofLimit, GivesWayLikeASpring) {
    for (const Case& c : cases) {
        for (const double stiffness : {100.0, 1e8}) {
            Bead bead(c, {0, 0, 1});
            auto* stop = bead.Attach(bead.GetFactory().CreateDofLimitController());
            stop->SetLimit(bead.sign * -0.1 * bead.Unit(), 0.0, !c.isReversed);
            // Stiffness and damping of a slider need no factor for the unit, since force and
            // length both grow with it.
            stop->SetStiffness(stiffness);
            stop->SetDamping(0.1 * stiffness);
            bead.scene.Run(3.0);
            EXPECT_NEAR(bead.Value(), -0.1 - 9.81 / stiffness, 1e-4);
        }
    }
}

/// A body between two springs that are each pressed together by a millimetre.
TEST(DofLimit, PressesAgainstAnotherOne) {
    for (const double stiffness : {1e4, 1e6, 1e8}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *body = scene.Rod(1.0, {});
        post->SetFixed(true);
        TYVDynDofLimitController* stops[2];
        for (const bool isLower : {false, true}) {
            // Both stops lie between the same two bodies, but each has a slider joint and a degree
            // of freedom of its own.
            auto* rail = scene.Join(scene.Factory()->CreateSliderJoint(post, body), {}, {1, 0, 0});
            TYVDynDofLimitController*& stop = stops[isLower];
            stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(rail, 0);
            // The limits exclude each other: one stop wants the body at 1 mm or above, the other
            // at -1 mm or below. With equal springs it stays at 0, and each pushes with 0.001 *
            // stiffness, 10 N for 1e4 N/m.
            stop->SetLimit(isLower ? 0.001 : -0.001, 0.0, isLower);
            stop->SetStiffness(stiffness);
            stop->SetDamping(1e-3 * stiffness);
            scene.solver->AddDofController(stop);
        }
        scene.Run(0.5);
        for (const bool isLower : {false, true})
            EXPECT_NEAR(stops[isLower]->GetForceUsed(), (isLower ? 0.001 : -0.001) * stiffness, 1e-6 * stiffness);
    }
}

// The torque of the weight falls from 4.9 N m at level to about 0.8 N m at 1.4 rad, while the
// speed has to stay. The loop counts through the integrator types as numbers, from the first to
// the last of the range.
TEST(DofMotor, KeepsItsSpeedUnderAChangingLoadWithEveryMethod) {
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        Bead bead(cases[0], {0, 1, 0}, /*turns*/ true);
        bead.scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
        bead.Attach(bead.GetFactory().CreateDofMotorController())->SetTargetAndMaxForce(0.7, 1e4);
        bead.scene.Run(2.0);
        // With 1e4 N m the start takes next to no time, so 2 s at 0.7 rad/s lead to 1.4 rad.
        EXPECT_NEAR(bead.Rate(), 0.7, 1e-3) << "integrator " << type;
        EXPECT_NEAR(bead.Value(), 1.4, 2e-3) << "integrator " << type;
    }
}

/// Both motors of a cylindrical joint together, and still after they have been switched off.
TEST(DofMotor, TellsTheLoadAtItsJoint) {
    for (const Case& c : cases) {
        Scene scene({.gravity = {}, .metre = c.metre, .scaleDistance = 10.0 / c.metre});
        scene.solver->EnableRRMode();
        TYVDynFactory& factory = scene.Factory();
        auto *ground = scene.Floor(), *rod = scene.Rod(1.0, {0, 0, 5});
        auto* joint = scene.Join(
            c.isReversed ? factory.CreateCylindricalJoint(rod, ground) : factory.CreateCylindricalJoint(ground, rod),
            {0, 0, 5}, {0, 0, 1});
        // The first degree of freedom is the turn and the second the slide, so the first unit is
        // that of a torque and the second that of a force.
        const double unit[] = {c.metre * c.metre, c.metre};
        TYVDynDofMotorController* motors[2];
        for (const int dof : {0, 1}) {
            motors[dof] = scene.Keep(factory.CreateDofMotorController());
            motors[dof]->SetJoint(joint, dof);
            // The target is far out of reach, so each motor keeps to its maximum: 2 N m for the
            // turn and 3 N for the slide.
            motors[dof]->SetTargetAndMaxForce(1e6, (2.0 + dof) * unit[dof]);
            scene.solver->AddDofController(motors[dof]);
        }
        // The order matters: the values of the second turn are those that were left when the
        // motors last acted.
        for (const bool isOn : {true, false}) {
            for (auto* motor : motors)
                motor->SetEnabled(isOn);
            scene.Run(0.05);
            // The wrench has the forces first and then the torques, with the axis of the joint
            // first in each group. So the 3 N stand at index 0 and the 2 N m at index 3, and i < 3
            // picks the unit of a force.
            const double expected[] = {3, 0, 0, 2, 0, 0};
            double wrench[6];
            joint->GetConstraintWrench(wrench);
            for (int i = 0; i < 6; ++i)
                EXPECT_NEAR(wrench[i] / unit[i < 3], expected[i], 1e-6) << i;
            EXPECT_NEAR(motors[0]->GetForceUsed() / unit[0], 2.0, 1e-6);
        }
    }
}

/// Once, each time its limit begins to act. Who chooses a tolerance gets an event instead.
TEST(DofMotor, WarnsWhenItBecomesTooWeak) {
    for (const TYVDynIntegratorType type : {TYVDyn_RK4, TYVDyn_DASSL}) {
        Bead bead(cases[0], {1, 0, 0});
        bead.joint->SetUniqueStringId("guide");
        bead.scene.solver->SetIntegratorType(type);
        auto* motor = bead.Attach(bead.GetFactory().CreateDofMotorController());
        std::vector<std::string> warnings;
        // After 0.1 s at its limit the bead has 0.2 m/s. Braking to 0 takes another 0.1 s at the
        // limit, which goes on from before and brings no new warning. The rest of that second lets
        // the motor off, so the target of 2 makes it warn a second time.
        for (const double target : {1.0, 0.0, 2.0}) {  // it needs 0.5 s for a speed of 1
            motor->SetTargetAndMaxForce(target, 2.0);
            bead.scene.Run(target == 0.0 ? 1.0 : 0.1);
        }
        for (const auto& entry : bead.scene.messages.entries) {
            if (entry.id == TYVDynMessageID_SOLVER_MOTOR_MAXFORCE) warnings.push_back(entry.text);
        }
        // The text has to match to the letter, and the name in brackets is the id that the joint
        // has been given above.
        const std::string text = "DofMotorController used the max force specify. (guide)";
        EXPECT_THAT(warnings, testing::Each(text));
        // With no warnings at all, the check of the texts holds by itself, so only this count
        // tells that DASSL has given none.
        EXPECT_EQ(warnings.size(), type == TYVDyn_DASSL ? 0u : 2u);
    }
}

/// The joint's own motor speeds up with the strength that it has been given, in either mode.
TEST(DofMotor, OfAHingeSpeedsUpWithoutAWord) {
    Scene scene({.gravity = {}});
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Rod(1.0, {0, 0, 5});
    // The target is so high that the motor works at its full strength of 1 N m through the whole
    // run, which would be the occasion for a warning.
    scene.Hinge(ground, wheel, {0, 0, 5}, {0, 0, 1})->SetMotor(100.0, 1.0);
    scene.Run(0.5);
    for (const auto& entry : scene.messages.entries)
        EXPECT_NE(entry.id, TYVDynMessageID_SOLVER_MOTOR_MAXFORCE) << entry.text;
}

/// A wheel of 0.5 kg m² that the host speeds up by 4 rad/s² against 3 N m, or leads through a sine, in steps of any
/// length.
TEST(DofMotor, TellsWhatItNeedsToSpeedUp) {
    for (const TYVDynIntegratorType type : {TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const double step : {0.002, 0.01, 0.02}) {
            for (const bool toPlace : {false, true}) {
                SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step << ", " << toPlace);
                Scene scene({.gravity = {}, .step = step});
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(type);
                TYVDynRigidBody *ground = scene.Rod(1.0, {}), *wheel = scene.Body(nullptr, 1.0, {0.5, 0.5, 0.5}, {});
                ground->SetFixed(true);
                wheel->SetAngularDamping(0.0);
                TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {}, {0, 0, 1});
                // Asked for before the first step, so that the reaction forces can be read at the
                // end.
                hinge->SetReactionForceComputed(true);
                TYVDynForce* brake = scene.Keep(scene.Factory()->CreateForce(wheel));
                brake->SetTorque(0, 0, toPlace ? 0.0 : -3.0, nullptr);
                scene.solver->AddForce(brake);
                auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
                motor->SetJoint(hinge, 0);
                motor->SetMotorType(toPlace ? TYVDyn_PositionMotor : TYVDyn_VelocityMotor);
                scene.solver->AddDofController(motor);
                double most = 0.0, farthest = 0.0;
                // The small margin keeps rounding in the sum of the steps from adding one more
                // step at the end.
                while (scene.solver->GetTime() < 1.0 - 1e-9) {
                    // Target for the end of the coming step. The place swings between 0 and 1 rad,
                    // with an acceleration of at most 0.5 * 5² = 12.5 rad/s².
                    const double next = scene.solver->GetTime() + step, place = 0.5 * (1.0 - std::cos(5.0 * next));
                    motor->SetTargetAndMaxForce(toPlace ? place : 4.0 * next, 1e4);
                    scene.solver->Simulate();
                    double angle = 0.0;
                    hinge->ComputeAngle(angle);
                    if (toPlace) farthest = std::max(farthest, std::abs(angle - place));
                    // The swing begins with its full acceleration from rest, so the first 0.2 s
                    // are left out of the greatest torque.
                    if (next > 0.2) most = std::max(most, std::abs(motor->GetForceUsed()));
                }
                // For the speed, 0.5 kg m² * 4 rad/s² + 3 N m = 5 N m. For the place there is no
                // brake, which leaves 0.5 * 12.5 = 6.25 N m.
                EXPECT_NEAR(most, toPlace ? 6.25 : 5.0, toPlace ? 0.1 : 1e-3);
                EXPECT_LT(farthest, 1e-3);
                double onA[6], onB[6];
                hinge->GetReactionForces(onA, onB);
                // Forces come first and torques after them, so index 5 is the torque about z, the
                // axis of the hinge. On body B it has to be the torque of the motor.
                EXPECT_NEAR(onB[5], motor->GetForceUsed(), 1e-3);
            }
        }
    }
}

/// What lies on the floor is moved in shorter steps than those of the host. The motor comes to its place at the end of
/// them, and not with the first.
TEST(DofMotor, LeadsEvenlyWhatTouchesSomething) {
    for (const double step : {0.01, 0.05}) {
        Scene scene({.friction = 0.0, .step = step});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        scene.Floor();
        TYVDynRigidBody *rail = scene.Rod(1.0, {0, 0, 2}), *cart = scene.Rod(0.5, {0, 0, 2}),
                        *box = scene.Box({0.1, 0.1, 0.1}, 0.5, {0, 0, 0.1});
        rail->SetFixed(true);
        TYVDynJoint* joint = scene.Join(scene.Factory()->CreateSliderJoint(rail, cart), {0, 0, 2}, {1, 0, 0});
        // The upright slider leaves the weight of the box to the floor, while the cart takes the
        // box along sideways. So the motor moves both, and the box keeps touching.
        scene.Join(scene.Factory()->CreateSliderJoint(cart, box), {0, 0, 1}, {0, 0, 1});
        auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(joint, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        scene.solver->AddDofController(motor);
        double most = 0.0;
        while (scene.solver->GetTime() < 2.0 - 1e-9) {
            const double next = scene.solver->GetTime() + step, place = 0.5 * (1.0 - std::cos(5.0 * next));
            motor->SetTargetAndMaxForce(place, 1e4);
            scene.solver->Simulate();
            EXPECT_NEAR(scene.Position(cart).x, place, 2e-3);
            if (next > 0.2) most = std::max(most, std::abs(motor->GetForceUsed()));
        }
        // Cart and box have 1 kg together and the greatest acceleration is 12.5 m/s². The floor
        // has no friction, so 12.5 N is all that the motor needs.
        EXPECT_NEAR(most, 12.5, 0.5);
    }
}

/// A motor lowers a carriage of 20 kg, with a light hand below it, and stops a millimetre above the floor.
TEST(DofMotor, TellsItsForceBesideWhatIsNotTouched) {
    constexpr double mass = 20.5, height = 0.3, gap = 0.001, duration = 1.0;
    for (const double step : {0.004, 0.01, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Floor(), *carriage = scene.Rod(20.0, {0, 0, 2}),
                        *hand = scene.Box({0.02, 0.02, 0.02}, 0.5, {0, 0, 0.02 + height + gap});
        TYVDynJoint* guide = scene.Join(scene.Factory()->CreateSliderJoint(ground, carriage), {0, 0, 2}, {0, 0, 1});
        scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(carriage, hand)));
        auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(guide, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        scene.solver->AddDofController(motor);
        // A smooth way down whose speed and acceleration are zero at both ends; halfway in time it
        // is at -0.15 m. The time is clamped, as the second difference below also asks for places
        // before the start and after the end.
        const auto getPlace = [](double t) {
            const double share = std::clamp(t / duration, 0.0, 1.0);
            return -height * share * share * share * (10.0 - 15.0 * share + 6.0 * share * share);
        };
        // Goes on for 0.2 s after the carriage has stopped, so that the force is also checked
        // while it hangs a millimetre above the floor. There it is the weight alone, 20.5 * 9.81 =
        // 201 N.
        for (double next = step; next < 1.2 * duration; next += step) {
            motor->SetTargetAndMaxForce(getPlace(next), 1000.0);
            scene.solver->Simulate();
            // The second difference of the places, divided by the square of the step, is the
            // acceleration that the motor has to give in this step, besides carrying the weight.
            const double bend = getPlace(next) - 2.0 * getPlace(next - step) + getPlace(next - 2.0 * step);
            ASSERT_NEAR(motor->GetForceUsed(), mass * (9.81 + bend / (step * step)), 0.1)
                << next << " s, step " << step;
        }
    }
}

/// Motors that joints offer are such controllers here.
TEST(DofMotor, StandsForTheMotorOfAJoint) {
    Bead bead(cases[0], {0, 0, 1}, /*turns*/ true);
    auto* hinge = static_cast<TYVDynHingeJoint*>(bead.joint);
    hinge->SetMotor(1.0, 10.0);
    // Setting the motor again has to change the controller that is already there, not add another
    // one, hence the count of 1.
    hinge->SetMotor(2.0, 10.0);
    ASSERT_EQ(bead.scene.solver->GetNbDofControllers(), 1);
    bead.scene.Run(1.0);
    EXPECT_NEAR(bead.Rate(), 2.0, 1e-6);
    double target = 0.0, maximum = 0.0;
    hinge->GetMotor(target, maximum);
    EXPECT_EQ(target, 2.0);
    EXPECT_EQ(maximum, 10.0);
    // Removing the motor only switches its controller off: it stays in the solver at index 0, and
    // index 1 gives null.
    hinge->RemoveMotor();
    EXPECT_FALSE(bead.scene.solver->GetDofController(0)->IsEnabled());
    EXPECT_EQ(bead.scene.solver->GetDofController(1), nullptr);
}

/// The library scales lengths, forces and torques differently; the host means the same numbers.
TEST(DofMotor, KeepsItsValuesWhateverJointItGets) {
    TestFactory factory;
    factory->SetScaleDistance(10.0);
    factory->SetScaleMass(2.0);
    TYVDynRigidBody *a = factory->CreateRigidBody(nullptr), *b = factory->CreateRigidBody(nullptr);
    TYVDynSliderJoint* slider = factory->CreateSliderJoint(a, b);
    TYVDynHingeJoint* hinge = factory->CreateHingeJoint(a, b);
    TYVDynDofMotorController* motor = factory->CreateDofMotorController();
    TYVDynDofLimitController* limit = factory->CreateDofLimitController();
    // Set once, before there is any joint. In the loop only the joint changes, from a slider to a
    // hinge to none, and the motor has to tell the same numbers each time. The limit gets its
    // values anew for each joint.
    motor->SetTargetAndMaxForce(1.0, 3.0);
    for (TYVDynJoint* joint : std::initializer_list<TYVDynJoint*>{slider, hinge, nullptr}) {
        motor->SetJoint(joint, 0);
        double target, force;
        motor->GetTargetAndMaxForce(&target, &force);
        EXPECT_DOUBLE_EQ(target, 1.0);
        EXPECT_DOUBLE_EQ(force, 3.0);
        limit->SetJoint(joint, 0);
        limit->SetLimit(0.5, 0.3, false);
        double value, restitution;
        bool isLower;
        limit->GetLimit(&value, &restitution, &isLower);
        EXPECT_DOUBLE_EQ(value, 0.5);
        EXPECT_DOUBLE_EQ(restitution, 0.3);
        EXPECT_FALSE(isLower);
    }
    EXPECT_EQ(motor->GetControllerType(), eTYVDynDofMotorController);
    EXPECT_EQ(limit->GetControllerType(), eTYVDynDofLimitController);
    // No Scene keeps these objects, so the test releases them itself. The motor and the limit have
    // let go of their joints by then, as the loop has ended with a null joint.
    for (TYVDynObject* object :
         {static_cast<TYVDynObject*>(a), static_cast<TYVDynObject*>(b), static_cast<TYVDynObject*>(slider),
          static_cast<TYVDynObject*>(hinge), static_cast<TYVDynObject*>(motor), static_cast<TYVDynObject*>(limit)})
        factory->Release(object);
}

/// A cone tells no degrees of freedom, a ball three.
TEST(DofMotor, DoesNothingWhereItsJointHasNoSuchDegreeOfFreedom) {
    // The ball joint has the degrees of freedom 0 to 2. So -1 and 3 miss on both sides, and for
    // the cone all four do.
    for (const int dof : {-1, 0, 2, 3}) {
        for (const bool isCone : {false, true}) {
            Scene scene({.gravity = {}});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {}), *rod = scene.Rod(1.0, {});
            post->SetFixed(true);
            TYVDynJoint* joint = isCone ? static_cast<TYVDynJoint*>(scene.Factory()->CreateConeJoint(post, rod))
                                        : scene.Factory()->CreatePointToPointJoint(post, rod);
            scene.solver->AddJoint(scene.Keep(joint));
            auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(joint, dof);
            motor->SetTargetAndMaxForce(1.0, 1.0);
            scene.solver->AddDofController(motor);
            scene.Run(0.1);
            Vector spin;
            rod->GetAngularVelocity(spin.x, spin.y, spin.z);
            // The rod may turn only if the index exists at its joint. Otherwise the motor has to
            // stay without effect, and the steps have to run all the same.
            EXPECT_EQ(spin.Norm() > 0.1, dof >= 0 && dof < joint->GetNbDof()) << dof << isCone;
        }
    }
}

/// Joints and controllers go in any order, between steps.
TEST(DofMotor, MayLoseItsJointAtAnyTime) {
    // Each bit of the number is one choice: 1 takes the joint out of the solver before its
    // release, 2 lets the joint go before the motor, and 4 takes the motor out of the solver
    // before its release. So 6 releases a joint that is still in the solver, then removes the
    // motor and releases it.
    for (int order = 0; order < 8; ++order) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynFactory& factory = scene.Factory();
        auto* ground = scene.Floor();
        auto* rod = scene.Rod(1.0, {0.5, 0, 5});
        // Joint and motor are not handed to Keep, because the test releases both itself, once
        // each.
        TYVDynHingeJoint* hinge = factory.CreateHingeJoint(ground, rod);
        scene.solver->AddJoint(hinge);
        TYVDynDofMotorController* motor = factory.CreateDofMotorController();
        motor->SetJoint(hinge, 0);
        scene.solver->AddDofController(motor);
        motor->SetTargetAndMaxForce(1.0, 100.0);
        scene.Run(0.05);
        const auto dropJoint = [&] {
            if (order & 1) scene.solver->RemoveJoint(hinge);
            factory.Release(hinge);
        };
        if (order & 2) dropJoint();
        // Steps follow each release, as a solver that still used the released object would do so
        // here. There is nothing else to compare: the test is that all orders run through.
        scene.Run(0.05);
        if (order & 4) scene.solver->RemoveDofController(motor);
        factory.Release(motor);
        scene.Run(0.05);
        if (!(order & 2)) dropJoint();
        scene.Run(0.05);
    }
}

/// A bead of 1 kg falls 0.1 m on a spring that ends its rail, and comes back as high; a damper lets go of what leaves
/// it.
TEST(DofLimit, GivesBackWhatItDoesNotDampAndNeverPulls) {
    for (const Case& c : cases) {
        Bead bead(c, {0, 0, 1});
        bead.scene.solver->SetTimeStep(0.001);
        auto* stop = bead.Attach(bead.GetFactory().CreateDofLimitController());
        stop->SetLimit(-0.1 * bead.sign * bead.Unit(), 0.0, !c.isReversed);
        // With 1 kg on 1e4 N/m, the touch lasts about 31 ms. Fall and rise take 143 ms each, so
        // the bead is at its top again after about 0.32 s.
        stop->SetStiffness(1e4);
        double highest = -1.0;
        for (int i = 0; i < 400; ++i) {
            bead.scene.Run(0.001);
            // The first 0.2 s do not count, because the bead starts at the very height to which it
            // has to return.
            if (i > 200) highest = std::max(highest, bead.Value());
        }
        EXPECT_NEAR(highest, 0.0, 0.003) << c.isReversed << c.metre;

        Bead pulled(c, {1, 0, 0});
        auto* damper = pulled.Attach(pulled.GetFactory().CreateDofLimitController());
        // The bead starts 0.01 m beyond this limit and moves back across it with 1 m/s. A damper
        // of 1000 N s/m that pulled on it would stop it within about a millisecond; left alone, it
        // gets to 0.1 m in 0.1 s.
        damper->SetLimit(0.01 * pulled.sign * pulled.Unit(), 0.0, !c.isReversed);
        damper->SetDamping(1000.0);
        pulled.scene.SetVelocity(pulled.body, {1, 0, 0});
        pulled.scene.Run(0.1);
        EXPECT_NEAR(pulled.Value(), 0.1, 1e-3) << c.isReversed << c.metre;
    }
}

/// Six axes of an arm at once, which load each other: in a long step each could turn by far more than its load is
/// known.
TEST(DofMotor, HardlyShootsPastAPlaceThatJumps) {
    // A link reaches from one point to the other and turns about its axis at the first one.
    // Strength is in N m and turn in radians.
    struct Axis {
        Vector from, to, axis;
        double mass, strength, turn;
    };
    const Axis axes[] = {
        {{0, 0, 0}, {0, 0, 0.4}, {0, 0, 1}, 20, 3000, 1.0}, {{0, 0, 0.4}, {0, 0, 1}, {0, 1, 0}, 12, 3000, 0.5},
        {{0, 0, 1}, {0.4, 0, 1}, {0, 1, 0}, 8, 2000, 0.6},  {{0.4, 0, 1}, {0.7, 0, 1}, {1, 0, 0}, 4, 500, 1.5},
        {{0.7, 0, 1}, {0.8, 0, 1}, {0, 1, 0}, 2, 300, 0.9}, {{0.8, 0, 1}, {0.95, 0, 1}, {1, 0, 0}, 1, 100, 2.0}};
    for (const double step : {0.01, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* last = scene.Floor();
        std::vector<TYVDynHingeJoint*> hinges;
        std::vector<TYVDynDofMotorController*> motors;
        for (const Axis& a : axes) {
            // The moment of a thin rod, m * l² / 12, with a little added for its thickness and the
            // same about all axes. For the first link that is 20 * (0.16 + 0.0025) / 12 = 0.27 kg
            // m².
            const double length = (a.to - a.from).Norm(), moment = a.mass * (length * length + 0.0025) / 12.0;
            TYVDynRigidBody* link = scene.Body(nullptr, a.mass, {moment, moment, moment}, 0.5 * (a.from + a.to));
            hinges.push_back(scene.Hinge(last, link, a.from, a.axis));
            motors.push_back(scene.Keep(scene.Factory()->CreateDofMotorController()));
            motors.back()->SetJoint(hinges.back(), 0);
            motors.back()->SetMotorType(TYVDyn_PositionMotor);
            motors.back()->SetTargetAndMaxForce(0.0, a.strength);
            scene.solver->AddDofController(motors.back());
            // The next link hangs on this one, so the order of the table is that of the arm from
            // the floor outwards.
            last = link;
        }
        // The arm first holds its pose under its weight, so that the jump of all targets starts
        // from rest.
        scene.Run(0.2);
        for (std::size_t i = 0; i < motors.size(); ++i)
            motors[i]->SetTargetAndMaxForce(axes[i].turn, axes[i].strength);
        bool isThere = false;
        for (double time = 0.0; time < 2.0; time += step) {
            scene.Run(step);
            // Begun anew in each step, so after the loop it tells whether all axes were at their
            // places in the last one. Passing a target by up to 0.12 rad is allowed on the way.
            isThere = true;
            for (std::size_t i = 0; i < hinges.size(); ++i) {
                double angle;
                hinges[i]->ComputeAngle(angle);
                EXPECT_LT(angle, axes[i].turn + 0.12) << "axis " << i << " after " << time << " s";
                isThere &= std::abs(angle - axes[i].turn) < 1e-6;
            }
        }
        EXPECT_TRUE(isThere) << step;
    }
}

/// A ball hits the ground meanwhile, for which the solver takes shorter steps than it has planned.
TEST(DofMotor, GoesOnlyAsFarAsItsStepLasts) {
    constexpr double pace = 0.5;
    Scene scene({.step = 0.02});
    scene.solver->EnableRRMode();
    scene.solver->SetMinVariableTimeStep(1e-4);
    TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {5, 0, 5});
    // The ball has 0.3 m below it and 10 m/s, so it hits the floor after about 0.03 s, within the
    // second step. It is 5 m away from the wheel and does not touch it.
    scene.SetVelocity(scene.Ball(0.5, 1.0, {0, 0, 0.8}), {0, 0, -10});
    TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {5, 0, 5}, {0, 0, 1});
    auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
    motor->SetJoint(hinge, 0);
    motor->SetMotorType(TYVDyn_PositionMotor);
    scene.solver->AddDofController(motor);
    bool isAnyShorter = false;
    for (int i = 0; i < 10; ++i) {
        const double start = scene.solver->GetTime(), planned = scene.solver->GetOutputTimeStep();
        // The target belongs to the end of the planned step. If the solver stops earlier, the
        // wheel may only have gone the share of the way for the time that has passed.
        motor->SetTargetAndMaxForce(pace * (start + planned), 1000.0);
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        isAnyShorter |= scene.solver->GetTime() - start < 0.9 * planned;
        double angle;
        hinge->ComputeAngle(angle);
        // The angle must not run ahead of the real time, and may lag by no more than 3 ms of its
        // way.
        EXPECT_LT(angle, pace * scene.solver->GetTime() + 1e-9);
        EXPECT_GT(angle, pace * (scene.solver->GetTime() - 0.003));
    }
    // Makes sure that a step has been cut short at all; otherwise the checks above would show
    // nothing about that case.
    EXPECT_TRUE(isAnyShorter);
}

/// A damped spring on the same hinge hinders a motor no more than it pulls, however short the steps are.
TEST(DofControllers, GetToTheirPlaceAgainstASpring) {
    for (const double step : {0.0002, 0.002, 0.02}) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {});
        TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {}, {0, 0, 1});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
        spring->SetStiffness(5.0);
        spring->SetDamping(2.0);
        scene.solver->AddSpring(spring);
        auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(hinge, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        // At 0.5 rad the spring pulls with 5 * 0.5 = 2.5 N m, well below the motor's 10 N m. At
        // rest the damper adds nothing, so the motor has to report just these 2.5 N m.
        motor->SetTargetAndMaxForce(0.5, 10.0);
        scene.solver->AddDofController(motor);
        scene.Run(0.6);
        double angle;
        hinge->ComputeAngle(angle);
        EXPECT_NEAR(angle, 0.5, 1e-6) << step;
        EXPECT_NEAR(motor->GetForceUsed(), 2.5, 1e-3) << step;
    }
}

/// A host gives a controller to one joint after the other, of other kinds, and may release them.
TEST(DofControllers, KeepTheNumbersOfTheirHostWhateverTheirJointIs) {
    Scene scene({.metre = 1000.0, .scaleDistance = 10.0});
    scene.solver->EnableRRMode();
    TYVDynFactory& factory = scene.Factory();
    TYVDynRigidBody *ground = scene.Floor(), *body = scene.Rod(1.0, {0, 0, 1});
    auto* motor = scene.Keep(factory.CreateDofMotorController());
    auto* stop = scene.Keep(factory.CreateDofLimitController());
    // The numbers are set before there is a joint, and nothing sets them again: each later check
    // reads what has survived the changes.
    motor->SetTargetAndMaxForce(3.0, 500.0);
    stop->SetLimit(2.0, 0.5, false);
    stop->SetStiffness(7.0);
    const auto expectNumbers = [&](const char* when) {
        double target, force, limit, restitution;
        bool isLower;
        motor->GetTargetAndMaxForce(&target, &force);
        stop->GetLimit(&limit, &restitution, &isLower);
        for (const auto& [got, wanted] : {std::pair(target, 3.0), {force, 500.0}, {limit, 2.0}})
            EXPECT_NEAR(got, wanted, 1e-9) << when;
        EXPECT_NEAR(stop->GetStiffness(), 7.0, 1e-9) << when;
    };
    for (const bool slides : {true, false}) {
        TYVDynJoint* joint = slides ? static_cast<TYVDynJoint*>(factory.CreateSliderJoint(ground, body))
                                    : factory.CreateHingeJoint(ground, body);
        motor->SetJoint(joint, 0);
        stop->SetJoint(joint, 0);
        expectNumbers("on a joint");
        // The joint is released while the motor and the stop still refer to it. They have to go on
        // without it, tell the same numbers, and take the next joint, which is of another kind.
        factory.Release(joint);
        expectNumbers("without one");
    }
}

}  // namespace
