/*
 * Checks how fast and how far bodies go when friction or a brake of limited force holds them,
 * against values from momentum, energy and Coulomb's law. The first tests put friction on a joint
 * and compare the loss of speed with load times coefficient, and times a lever where the body
 * turns. The clutch does the same for two faces that rub on each other. In the brake tests
 * something strikes a body on a slider: the blow shares out the momentum, and the energy left
 * after it, divided by the braking force, gives the way.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <tuple>

#include "tests/Host/Joints/Machine.h"

// Friction by what a joint carries, in joint coordinates.

namespace {

/// Runs with each case of this mode; the law does not depend on the speed, unless it says so.
template <class Run>
void ForEachCase(Run run) {
    // Only cases in joint coordinates whose joints have names count: the friction is a formula,
    // and the variables for the load bear the joint's name, as Fy_Axle does below.
    for (const Case& c : cases) {
        if (c.inJointCoordinates && c.namesJoints) run(c);
    }
}

// The torque is coefficient * lever * load, 0.2 * 0.05 * 2 * 9.81 = 0.196 N m. On a moment of
// inertia of 0.2 it takes 0.98 rad/s in each second, so 5 rad/s become 4.02 after the first and
// are used up after 5.1 s. The rest of the run shows that friction stops the wheel and does not
// turn it back.
TEST(ReactionFriction, BrakesAHingeByItsWeight) {
    ForEachCase([](const Case& c) {
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* wheel = m.Part(2.0, {0, 0, 0});
        TYVDynHingeJoint* hinge = m.Pivot(wheel, {1, 0, 0});
        // The sixth argument, 0.05 m, is the lever in the expected torque. Lengths have to be
        // scaled to the metre of the case.
        hinge->AddFrictionController(0.2, 0.0, 0.2, 1e13, 0.5 * c.metre, 0.05 * c.metre, 0.0);
        m.SetVelocity(wheel, {}, {5, 0, 0});
        m.Run(1.0);
        const double torque = 0.2 * 0.05 * 2.0 * 9.81;
        EXPECT_NEAR(m.Spin(wheel, {1, 0, 0}), 5.0 - torque / 0.2, 2.0 * c.step);
        m.Run(6.0);
        EXPECT_NEAR(m.Spin(wheel, {1, 0, 0}), 0.0, 1e-6);
    });
}

// The spin (3, 0, 4) is 5 rad/s about (0.6, 0, 0.8). Friction has to act against this one axis
// with its 0.196 N m, not about each coordinate axis by itself: the spin then falls to 4.02, and
// nothing turns up about the axis across it.
TEST(ReactionFriction, BrakesABallWhateverItsTurn) {
    ForEachCase([](const Case& c) {
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* ball = m.Part(2.0, {0, 0, 0});
        TYVDynPointToPointJoint* joint = m.Carry(&TYVDynFactory::CreatePointToPointJoint, ball);
        joint->SetAnchorPoint(0, 0, 0);
        m.solver->AddJoint(joint);
        joint->AddFrictionController(0.2, 0.0, 0.2, 1e13, 0.05 * c.metre);
        m.SetVelocity(ball, {}, {3, 0, 4});
        m.Run(1.0);
        const double spin = 5.0 - 0.2 * 0.05 * 2.0 * 9.81 / 0.2;
        EXPECT_NEAR(m.Spin(ball, {0.6, 0, 0.8}), spin, 2.0 * c.step);
        EXPECT_NEAR(m.Spin(ball, {-0.8, 0, 0.6}), 0.0, 1e-4);
        // Friction goes against the fast turn, and leaves hardly anything for what pushes the ball aside.
        const double aside = 0.05 * c.metre * c.metre * c.kilogram;
        TYVDynForce* push = m.Keep(m.Factory()->CreateForce(ball));
        push->SetTorque(0, aside, 0);
        m.solver->AddForce(push);
        m.Run(0.2);
        // Unhindered, 0.05 N m for 0.2 s on an inertia of 0.2 give 0.05 rad/s. Beside a spin of
        // about 4 rad/s, friction turns only some 0.05 / 4 of its 0.196 N m against this part,
        // which costs less than the tolerance.
        EXPECT_NEAR(m.Spin(ball, {0, 1, 0}), 0.05 * 0.2 / 0.2, 2e-3);
    });
}

/// Down a slope: faster than the low speed it glides; a coefficient above the slope lets it creep, as slowly as the law
/// says.
TEST(ReactionFriction, LetsASliderGlideOrCreep) {
    // Gravity is tilted instead of the guide, which stays along x. The tangent of 20 degrees is
    // 0.364, between the two coefficients: with 0.2 the box glides, with 0.6 it creeps.
    const double slope = Degrees(20), fall = 9.81 * std::sin(slope), weight = 9.81 * std::cos(slope);
    ForEachCase([&](const Case& c) {
        for (const double coefficient : {0.2, 0.6}) {
            Machine m(c, {fall, 0, -weight});
            TYVDynRigidBody* box = m.Part(2.0, {0, 0, 0});
            TYVDynSliderJoint* guide = m.Guide(box, {1, 0, 0});
            const double low = 0.01;
            guide->AddFrictionController(coefficient, low * c.metre, coefficient, 1e3 * c.metre, c.metre, c.metre);
            m.Run(0.5);  // no farther than the guide bears without tilting
            // Below the low speed friction grows in proportion to the speed, so the box settles
            // where it balances the slope: 0.01 * 0.364 / 0.6 = 0.0061 m/s.
            const double creep = low * std::tan(slope) / coefficient;
            // A gliding box gains 3.36 - 0.2 * 9.22 = 1.51 m/s in each second, so 0.76 m/s in the
            // half second.
            const double expected = coefficient > std::tan(slope) ? creep : 0.5 * (fall - coefficient * weight);
            EXPECT_NEAR(m.Velocity(box).x, expected, coefficient > std::tan(slope) ? 1e-5 : 0.02 + 4.0 * c.step);
        }
    });
}

/// A nut stays on its thread when friction is larger than its slope.
TEST(ReactionFriction, HoldsANutOnItsThread) {
    ForEachCase([](const Case& c) {
        // A pitch of 0.02 m on a lever of 0.02 m rises by 0.02 / (2 * pi * 0.02), about 0.16 for
        // each unit of way round. That lies between the two coefficients, so one lets the nut run
        // and the other holds it.
        for (const double coefficient : {0.02, 0.3}) {
            Machine m(c, {0, 0, -9.81});
            TYVDynRigidBody* nut = m.Part(2.0, {0, 0, 0});
            TYVDynScrewJoint* screw = m.Carry(&TYVDynFactory::CreateScrewJoint, nut);
            screw->SetAxisDirection(0, 0, 1);
            screw->SetAxisPoint(0, 0, 0);
            screw->SetPitch(0.02 * c.metre);
            m.solver->AddJoint(screw);
            screw->AddFrictionController(coefficient, 0.0, coefficient, 1e13, c.metre, 0.02 * c.metre);
            m.Run(1.0);
            // Checks both ways at once: the nut must stand still with the large coefficient and
            // must turn with the small one. The 0.2 merely tells the two apart.
            EXPECT_EQ(std::abs(m.Spin(nut, {0, 0, 1})) < 1e-6, coefficient > 0.2) << m.Spin(nut, {0, 0, 1});
        }
    });
}

/// Hosts read the friction as a formula of their own, also after they have bound the rate to another variable, and take
/// it away.
TEST(ReactionFriction, IsAFormulaThatHostsSee) {
    ForEachCase([](const Case& c) {
        // Declared before the machine and so destroyed after it: the variable that the hinge is
        // given below stays valid as long as the solver lives.
        VEQKJFactory formulas;
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* wheel = m.Part(2.0, {0, 0, 0});
        TYVDynHingeJoint* hinge = m.Pivot(wheel, {1, 0, 0});
        hinge->SetUniqueStringId("Axle");
        // The expected torque uses the third argument, 0.1, and not the 0.2 in front, since the
        // wheel turns faster than the low speed, which is 0 here.
        const auto rub = [&] { hinge->AddFrictionController(0.2, 0.0, 0.1, 0.0, 0.5 * c.metre, 0.05 * c.metre, 0.0); };
        rub();
        rub();  // in place of the first one
        // Friction depends on the rate, so it has to go on working when the rate is written to
        // another variable.
        hinge->MapOuputParamValue(O_dDof0, formulas.CreateVariable());
        // Two calls must leave one controller. The lines below use it, so the case ends here if it
        // is missing.
        ASSERT_EQ(m.solver->GetNbParamControllers(), 1);
        ASSERT_NE(m.solver->GetParamController(0)->GetExpression(), nullptr);
        EXPECT_NE(m.Factory()->FindVarForExpression("Fy_Axle"), nullptr);
        m.SetVelocity(wheel, {}, {5, 0, 0});
        m.Run(0.5);
        const double torque = 0.1 * 0.05 * 2.0 * 9.81, unit = c.metre * c.metre * c.kilogram;
        const double rate = hinge->GetOutputVarForExpression(O_dDof0)->GetValue();
        const double told = hinge->GetParamVarForExpression(P_FrictionForce_Dof0)->GetValue();
        // Which way the rate counts is left to the joint; friction must have the opposite sign. In
        // units of the case it is 0.1 * 0.05 * 2 * 9.81 = 0.0981 N m.
        EXPECT_NEAR(told / unit, rate > 0.0 ? -torque : torque, 1e-3 * torque);
        const double spin = m.Spin(wheel, {1, 0, 0});
        EXPECT_NEAR(spin, 5.0 - 0.5 * torque / 0.2, 2.0 * c.step);
        // With its controller the friction must go too, and not stay at its last value: the wheel
        // keeps its spin from here on.
        m.solver->RemoveParamController(m.solver->GetParamController(0));
        m.Run(0.5);
        EXPECT_NEAR(m.Spin(wheel, {1, 0, 0}), spin, 1e-6);
    });
}

/// It knows the load from the first step on, also where it begins while the body slides.
TEST(ReactionFriction, BrakesOverItsWholeWay) {
    // From 1 m/s the box stops after 0.204 s and 0.102 m. One step of 0.02 s without friction
    // would carry it 0.02 m farther, a hundred times the tolerance, so a load that comes a step
    // late shows.
    for (const double step : {0.001, 0.01, 0.02}) {
        for (const int nbStepsBefore : {0, 10}) {
            Machine m({.inJointCoordinates = true, .step = step}, {0, 0, -9.81});
            TYVDynRigidBody* box = m.Part(2.0, {0, 0, 0});
            TYVDynSliderJoint* guide = m.Guide(box, {1, 0, 0});
            m.SetVelocity(box, {1, 0, 0});
            // With no steps before, friction is there in the very first one. Otherwise the box
            // glides freely at 1 m/s for ten steps, and the check takes that way off.
            m.Run(nbStepsBefore * step);
            guide->AddFrictionController(0.5, 0.0, 0.5, 1e13, 1e3, 1e3);
            m.Run(0.4);
            EXPECT_NEAR(m.Position(box).x - nbStepsBefore * step, 0.5 / (0.5 * 9.81), 2e-4);
        }
    }
}

/// Any other formula brakes by its size.
TEST(ReactionFriction, FollowsAFormulaOfTheHost) {
    // 4 N on 2 kg take 2 m/s in each second: 3 becomes 1 after the first, and the box stops
    // halfway through the next. The constant says nothing of the direction, so the joint has to
    // turn the force against the motion and end it at zero.
    ForEachCase([](const Case& c) {
        VEQKJFactory formulas;
        Machine m(c);
        TYVDynRigidBody* box = m.Part(2.0, {0, 0, 0});
        TYVDynSliderJoint* guide = m.Guide(box, {1, 0, 0});
        guide->MapOuputParamValue(P_FrictionForce_Dof0, nullptr);
        TYVDynParamController* controller = m.Keep(m.Factory()->CreateParamController());
        controller->SetParameter(guide->GetParamVarForExpression(P_FrictionForce_Dof0));
        // The formula gives a force in units of the case, hence the factor metre * kilogram.
        controller->SetExpression(
            m.Keep(m.Factory()->CreateExpression(formulas.CreateRealConstant(4.0 * c.metre * c.kilogram))));
        m.solver->AddParamController(controller);
        m.SetVelocity(box, {3, 0, 0});
        m.Run(1.0);
        EXPECT_NEAR(m.Velocity(box).x, 1.0, 1e-6);
        m.Run(1.0);
        EXPECT_NEAR(m.Velocity(box).x, 0.0, 1e-9);
    });
}

/// Two discs, of which 200 N press one against the other: it drags all over its face, and they stay in touch.
TEST(Clutch, BringsBothSidesToOneSpeed) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {1e-3, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step);
            Scene scene({.gravity = {}, .friction = 0.3, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, -1}),
                            *driving = scene.Cylinder(0.05, 0.01, 2.0, {}),
                            *driven = scene.Cylinder(0.05, 0.01, 2.0, {0, 0, 0.02});
            frame->SetFixed(true);
            for (TYVDynRigidBody* disc : {driving, driven}) {
                // Friction only hands spin from one disc to the other, so the two must always add
                // up to 500 rad/s. Damping would take some away.
                disc->SetAngularDamping(0.0);
                disc->SetAutoSleep(false);
            }
            scene.Hinge(frame, driving, {}, {0, 0, 1});
            // Unlike the driving disc, this one may also slide along the axis, so that the contact
            // bears the 200 N and not a joint.
            scene.Join(scene.Factory()->CreateCylindricalJoint(frame, driven), {}, {0, 0, 1});
            TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(driven));
            force->SetForce(0, 0, -200);
            scene.solver->AddForce(force);
            scene.SetVelocity(driving, {}, {0, 0, 500});
            const auto getSpin = [](const TYVDynRigidBody* disc) {
                double x, y, z;
                disc->GetAngularVelocity(x, y, z);
                return z;
            };
            // Even pressure over a disc drags with 2/3 * friction * force * radius = 2 N m. Each
            // disc has a moment of 0.0025 kg m^2, so the driven one gains 800 rad/s in each second
            // and the driving one loses as much.
            const double torque = 2.0 / 3.0 * 0.3 * 200 * 0.05, moment = 0.5 * 2.0 * 0.05 * 0.05;
            // The small margin keeps rounding in the added time from bringing one step more.
            while (scene.solver->GetTime() < 0.5 - 1e-9) {
                scene.Run(step);
                // At 250 rad/s both turn alike and the drag ends, after 250 / 800 = 0.31 s. The
                // rest of the half second shows that they stay there.
                const double dragged = std::min(torque / moment * scene.solver->GetTime(), 250.0);
                EXPECT_NEAR(getSpin(driven), dragged, 4.0);
                EXPECT_NEAR(getSpin(driving), 500.0 - dragged, 4.0);
                EXPECT_NEAR(scene.Position(driven).z, 0.02, 1.5e-4);
            }
        }
    }
}

/// A ball hits a slide that a motor or friction holds: that goes on until they have taken its energy, however much they
/// could hold in a step, and the ball leaves as from something free.
TEST(Brake, GivesWayToABlowAsFarAsThatTakes) {
    constexpr double speed = 4.0, mass = 1.0;
    const struct {
        double ofBall, restitution, strength;
    } blows[] = {{0.3, 0.5, 20.0}, {0.3, 0.5, 80.0}, {0.3, 0.5, 400.0}, {2.0, 0.0, 400.0}, {0.05, 0.9, 20.0}};
    for (const auto& [ofBall, restitution, strength] : blows) {
        for (const auto& [inJointCoordinates, isMotor, step] : {std::tuple{false, true, 1e-3},
                                                                {false, true, 0.01},
                                                                {false, false, 0.02},
                                                                {true, true, 0.01},
                                                                {true, false, 1.0 / 60},
                                                                {true, true, 0.02}}) {
            SCOPED_TRACE(testing::Message() << ofBall << " kg, " << strength << " N, step " << step
                                            << (inJointCoordinates ? " in joint coordinates" : ""));
            Scene scene({.gravity = {}, .friction = 0.0, .restitution = restitution, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                            *slide = scene.Box({0.1, 0.3, 0.3}, mass, {}),
                            *ball = scene.Ball(0.05, ofBall, {-0.2, 0, 0});
            frame->SetFixed(true);
            for (TYVDynRigidBody* body : {slide, ball})
                body->SetLinearDamping(0.0);
            TYVDynSliderJoint* guide = scene.Join(scene.Factory()->CreateSliderJoint(frame, slide), {}, {1, 0, 0});
            if (isMotor) {
                // A motor that aims at speed 0 is a brake: it resists with up to this force, in
                // either direction.
                guide->SetMotor(0.0, strength);
            } else {
                // Without gravity the guide has no weight to carry, so a preload stands in for it:
                // a coefficient of 1 on it brakes with the same force as the motor does.
                const double preloaded[] = {1.0, 1.0, strength};
                guide->SetSpringParameters(preloaded);
                guide->SetFrictionParameters(1.0, 0.0, 1.0, 0.0);
            }
            scene.SetVelocity(ball, {speed, 0, 0});
            scene.Run(1.0);
            // In the first row the slide starts at 1.5 * 0.3 * 4 / 1.3 = 1.38 m/s and goes 0.5 * 1
            // * 1.38 * 1.38 / 20 = 0.048 m. Without restitution the ball stays with the slide, and
            // its mass has to be stopped too: 2 kg start both at 2.67 m/s, and 400 N stop them in
            // 0.027 m.
            const double together = mass + ofBall, moving = restitution > 0.0 ? mass : together,
                         start = (1.0 + restitution) * ofBall * speed / together,
                         way = 0.5 * moving * start * start / strength;
            EXPECT_NEAR(scene.Position(slide).x, way, 0.015 * way);
            // A ball that bounces leaves with the speed of the slide less restitution * speed,
            // 1.38 - 2 = -0.62 m/s in the first row, whatever force the brake has. One that does
            // not comes to rest with the slide.
            EXPECT_NEAR(scene.Velocity(ball).x, restitution > 0.0 ? start - restitution * speed : 0.0, 0.01);
        }
    }
}

/// A ram falls on a pile that has long come to rest in the ground, which holds it by friction.
TEST(Brake, LetsARamDriveAPileAsFarAsItsEnergyTakesIt) {
    constexpr double ofRam = 450.0, ofPile = 200.0, strength = 97e3, gravity = 9.81;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.002, 0.01, 1.0 / 60, 0.02}) {
            for (const double height : {1.2, 1.23, 1.26, 1.29}) {  // so that they meet at any time of the step
                SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step << " from " << height);
                Scene scene({.gravity = {0, 0, -gravity}, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                // Boxes are given by half their sizes, so the top of the pile is at 0 and the
                // lower side of the ram at the height it falls from.
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *pile = scene.Box({0.15, 0.15, 2.0}, ofPile, {0, 0, -2.0}),
                                *ram = scene.Box({0.15, 0.15, 0.3}, ofRam, {0, 0, 0.3 + height});
                frame->SetFixed(true);
                // The brake bears the pile's own 2 kN with ease, so the pile stands still until
                // the ram arrives.
                scene.Join(scene.Factory()->CreateSliderJoint(frame, pile), {}, {0, 0, 1})->SetMotor(0.0, strength);
                scene.Join(scene.Factory()->CreateSliderJoint(frame, ram), {}, {0, 0, 1});
                scene.Run(1.5);
                // From 1.2 m the ram brings 5297 J, of which 450 / 650, or 3667 J, are left when
                // both move as one. The brake also has to carry their 6.4 kN, so 90.6 kN remain to
                // stop them, within 0.040 m.
                const double weight = gravity * (ofRam + ofPile),
                             left = ofRam * gravity * height * ofRam / (ofRam + ofPile),
                             depth = left / (strength - weight);
                EXPECT_NEAR(scene.Position(pile).z, -2.0 - depth, 0.07 * depth);
                EXPECT_NEAR(scene.Position(ram).z, 0.3 - depth, 0.07 * depth);
            }
        }
    }
}

/// A hammer stops dead, and the nail moves for a small part of a step only.
TEST(Brake, LetsAHammerDriveANail) {
    constexpr double ofHead = 1.0, ofNail = 0.05, handle = 0.5, radius = 0.03, strength = 900.0, gravity = 9.81;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.002, 0.01, 1.0 / 60, 0.02}) {
            for (const auto& [lift, swing] : {std::pair(50.0, 0.0),
                                              {55.0, 0.0},
                                              {60.0, 0.0},
                                              {65.0, 0.0},
                                              {70.0, 0.0},
                                              {50.0, 15.0},
                                              {55.0, 15.0},
                                              {60.0, 15.0},
                                              {65.0, 15.0},
                                              {70.0, 15.0}}) {
                SCOPED_TRACE(testing::Message()
                             << inJointCoordinates << " step " << step << " from " << lift << " at " << swing);
                Scene scene({.gravity = {0, 0, -gravity}, .friction = 0.0, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                // The head strikes when its arm is level. Its lower side is then at -radius, and
                // that is where the top of the nail waits.
                const double top = -radius, height = handle * std::sin(Degrees(lift));
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *nail = scene.Cylinder(0.006, 0.04, ofNail, {handle, 0, top - 0.04}),
                                *head = scene.Ball(radius, ofHead, {handle * std::cos(Degrees(lift)), 0, height});
                frame->SetFixed(true);
                scene.Join(scene.Factory()->CreateSliderJoint(frame, nail), {handle, 0, 0}, {0, 0, 1})
                    ->SetMotor(0.0, strength);
                scene.Hinge(frame, head, {}, {0, 1, 0});
                // The speed of the centre has to fit the swing about the hinge, or the start would
                // contradict the joint. A positive swing about y brings the head down.
                scene.SetVelocity(head, Cross({0, swing, 0}, scene.Position(head)), {0, swing, 0});
                scene.Run(1.0);
                // From 50 degrees without swing the head brings 9.81 * 0.383 = 3.76 J. The blow
                // leaves 1 / 1.05 of it, and 900 N use that up in 4.0 mm. The weights, some 10 N,
                // are left out beside this force.
                const double energy = ofHead * (gravity * height + 0.5 * swing * swing * handle * handle),
                             depth = energy * ofHead / (ofHead + ofNail) / strength;
                EXPECT_NEAR(scene.Position(nail).z, top - 0.04 - depth, 0.1 * depth);
            }
        }
    }
}

/// A pendulum strikes a slide, and pushes it on as long as the brake lets it. Its way bends, so that the two may be a
/// hair apart after each step.
TEST(Brake, LetsAPendulumPushASlideAsFarAsItsEnergyTakesIt) {
    constexpr double ofBob = 0.7, ofSlide = 0.25, length = 1.5, radius = 0.05, strength = 100.0, gravity = 9.81;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.002, 0.005, 0.01, 0.02}) {
            for (const double angle : {84.0, 86.0, 88.0, 90.0}) {  // so that they meet at any time of the step
                SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step << " from " << angle);
                Scene scene({.gravity = {0, 0, -gravity}, .friction = 0.3, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                // The bob falls by this much to its lowest point, where it just touches the face
                // of the slide at x = 0.
                const double lower = length * (1.0 - std::cos(Degrees(angle)));
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *slide = scene.Box({0.1, 0.1, 0.1}, ofSlide, {0.1, 0, 0}),
                                *bob =
                                    scene.Ball(radius, ofBob, {-radius - length * std::sin(Degrees(angle)), 0, lower});
                frame->SetFixed(true);
                scene.Join(scene.Factory()->CreateSliderJoint(frame, slide), {}, {1, 0, 0})->SetMotor(0.0, strength);
                scene.Hinge(frame, bob, {-radius, 0, length}, {0, 1, 0});
                scene.Run(1.0);
                // From 90 degrees 10.3 J arrive and 0.7 / 0.95 of them, 7.59 J, outlast the blow:
                // enough for 0.076 m against 100 N. On this way the bob climbs by way * way / (2 *
                // length), about 2 mm, which costs 0.013 J and shortens the way by 0.13 mm.
                const double left = ofBob * gravity * lower * ofBob / (ofBob + ofSlide), way = left / strength,
                             raised = ofBob * gravity * way * way / (2.0 * length);
                EXPECT_NEAR(scene.Position(slide).x - 0.1, way - raised / strength, 0.07 * way);
            }
        }
    }
}

/// In the first step of all nobody has built any islands yet.
TEST(Brake, GivesWayToABlowInTheFirstStep) {
    // The gap counts from the centre of the ball, so its surface is 0, 0.05 or 0.1 m from the
    // slide. At 8 m/s it covers 0.16 m in a step of 0.02 s and arrives within the first one each
    // time.
    for (const double gap : {0.05, 0.1, 0.15}) {
        Scene scene({.friction = 0.0, .restitution = 0.0, .step = 0.02});
        TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}), *slide = scene.Box({0.1, 0.3, 0.3}, 1.0, {}),
                        *ball = scene.Ball(0.05, 0.1, {-0.1 - gap, 0, 0});
        frame->SetFixed(true);
        scene.Join(scene.Factory()->CreateSliderJoint(frame, slide), {}, {1, 0, 0})->SetMotor(0.0, 30.0);
        scene.SetVelocity(ball, {8, 0, 0});
        scene.Run(1.0);
        // Both go on at 0.1 * 8 / 1.1 = 0.73 m/s, and 30 N stop them in 9.7 mm.
        const double speed = 0.8 / 1.1, way = 0.5 * 1.1 * speed * speed / 30.0;
        EXPECT_NEAR(scene.Position(slide).x, way, 0.05 * way) << gap;
    }
}

/// A weak motor moves a slide, and a ram meets it from the front.
TEST(Brake, LetsARamPushBackWhatAMotorBrings) {
    constexpr double ofRam = 2.0, ofSlide = 1.0, speed = 4.0, back = 0.2, strength = 150.0, radius = 0.05;
    for (const double step : {0.002, 0.01, 1.0 / 60, 0.02}) {
        // The gaps move the blow by about 5 ms each, so that it falls at different times of a
        // step.
        for (const double gap : {0.2, 0.22, 0.24, 0.26}) {
            SCOPED_TRACE(testing::Message() << step << " s, gap " << gap);
            Scene scene({.gravity = {}, .friction = 0.0, .restitution = 0.0, .step = step});
            TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                            *slide = scene.Box({0.1, 0.1, 0.1}, ofSlide, {0.1 + gap, 0, 0}),
                            *ram = scene.Ball(radius, ofRam, {-radius, 0, 0});
            frame->SetFixed(true);
            scene.Join(scene.Factory()->CreateSliderJoint(frame, ram), {}, {1, 0, 0});
            // The motor aims backwards, so it goes on pushing once the slide has stopped and
            // brings it back. That is why the farthest place is measured and not the last one.
            scene.Join(scene.Factory()->CreateSliderJoint(frame, slide), {}, {1, 0, 0})->SetMotor(-back, strength);
            scene.SetVelocity(ram, {speed, 0, 0});
            // The slide already has the speed its motor wants, so the place where the two meet
            // follows from their speeds alone.
            scene.SetVelocity(slide, {-back, 0, 0});
            // With a gap of 0.2 they meet at 0.2 * 4 / 4.2 = 0.19 m and go on at (8 - 0.2) / 3 =
            // 2.6 m/s. 150 N stop 3 kg from there in 0.5 * 3 * 2.6 * 2.6 / 150 = 0.068 m.
            const double together = ofRam + ofSlide, meeting = gap * speed / (speed + back),
                         common = (ofRam * speed - ofSlide * back) / together,
                         way = 0.5 * together * common * common / strength;
            double farthest = 0.0;
            while (scene.solver->GetTime() < 0.5) {
                scene.solver->Simulate();
                // The ram keeps its 4 m/s until the blow and has about 2.6 after it, so less than
                // 3 tells that they have met. Where the slide stood before does not count as way.
                if (scene.Velocity(ram).x < speed - 1.0)
                    farthest = std::max(farthest, scene.Position(slide).x - 0.1 - meeting);
                // Their centres are 0.1 + radius apart when they just touch, so after each step
                // the ram may be less than 6 mm deep in the slide.
                EXPECT_GT(scene.Position(slide).x - scene.Position(ram).x, 0.1 + radius - 0.006);
            }
            EXPECT_NEAR(farthest, way, 0.1 * way);
        }
    }
}

}  // namespace
