/*
 * Tests a motor that drives one rigid body against another, sliding or turning, towards a speed or
 * a place. Trolley builds the common scene of two undamped bodies and a motor already in the
 * solver; Give ties the motor to a pair of bodies, and Aim sets its goal and greatest force.
 * ForEachMotor repeats a check over several steps and units with a fresh trolley each time. The
 * tests then let the solver run and compare speed, place or force with values that follow from
 * force, mass and time. The sleeping box and the thin post have scenes of their own.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/Scene.h"

// Motors between two bodies that no joint ties.

namespace {

// Gravity is off, so the motor alone sets the bodies moving. The same expectations have to hold at
// other steps and when the host counts 1000 length units a metre.
const Scene::Setup setups[] = {
    {.gravity = {}},
    {.gravity = {}, .step = 0.001},
    {.gravity = {}, .step = 0.02, .metre = 1000.0},
    {.gravity = {}, .metre = 1000.0, .kilogram = 0.001, .scaleDistance = 10.0},
};

/// A motor pushes a trolley of 1 kg away from a waggon of 3 kg, or turns it. The tests speak of the motion along or
/// about x, in SI units.
struct Trolley : Scene {
    // The order of the members matters: forceUnit and the call of Give read turns, and Give needs
    // both bodies and the motor.
    Trolley(const Setup& setup, bool motorTurns)
        : Scene(setup),
          turns(motorTurns),
          forceUnit(setup.kilogram * setup.metre * (turns ? setup.metre : 1.0)),
          body(Part(1.0, {0.5, 0, 0})),
          waggon(Part(3.0, {0, 0, 0})),
          motor(Keep(Factory()->CreatePhysicalMotorController())) {
        Give(body, waggon);
        solver->AddPhysicalController(motor);
    }
    // Without damping a body keeps its speed when the motor stops acting, which the tests of
    // momentum and of a removed motor rely on.
    TYVDynRigidBody* Part(double mass, const Vector& at) {
        TYVDynRigidBody* part = Body(nullptr, mass, {mass, mass, mass}, at);
        part->SetLinearDamping(0.0);
        part->SetAngularDamping(0.0);
        return part;
    }
    // The point goes to the motor in host units, hence the factor on the position in metres. The
    // direction has length 2 on purpose: speeds and ways must not grow with it. The motion follows
    // this direction, x, although the type of motion names y.
    void Give(TYVDynRigidBody* moved, TYVDynRigidBody* reference) {
        const Vector p = GetMetre() * Position(moved);
        const double point[] = {p.x, p.y, p.z}, direction[] = {2, 0, 0};
        motor->SetControlledPhysical(moved, turns ? eDofType_Ry : eDofType_Ty, point, direction, reference);
    }
    // Angles need no conversion, lengths do. The goal is a speed, or a place once the motor is a
    // position motor.
    void Aim(double target, double strength) {
        motor->SetTargetAndMaxForce(turns ? target : target * GetMetre(), strength * forceUnit);
    }
    double Rate(const TYVDynRigidBody* part) const {
        Vector w;
        part->GetAngularVelocity(w.x, w.y, w.z);
        return turns ? w.x : Velocity(part).x;
    }

    bool turns;
    // Host units in one newton, or in one newton metre when turning, where length counts twice.
    // The last setup gives 0.001 * 1000 = 1 for sliding and 1000 for turning.
    double forceUnit;
    TYVDynRigidBody *body, *waggon;
    TYVDynPhysicalMotorController* motor;
};

// A new trolley for each pair of setup and motion keeps the runs apart; the trace names the pair
// that fails.
template <class Run>
void ForEachMotor(Run run) {
    for (const Scene::Setup& setup : setups) {
        for (const bool turns : {false, true}) {
            SCOPED_TRACE(testing::Message() << (turns ? "turn" : "slide") << ", step " << setup.step << ", "
                                            << setup.metre << " units a metre");
            Trolley trolley(setup, turns);
            run(trolley);
        }
    }
}

/// Action and reaction; both bodies share the speed by their masses.
TEST(PhysicalMotor, SpeedsUpByItsForceUntilItHasItsSpeed) {
    ForEachMotor([](Trolley& t) {
        // 3 N for 0.2 s is an impulse of 0.6 N s: 0.6 m/s for 1 kg and -0.2 m/s for 3 kg. The goal
        // is the speed between the bodies, 0.8 m/s so far, so the full force still acts.
        t.Aim(2.0, 3.0);
        t.Run(0.2);
        EXPECT_NEAR(t.Rate(t.body), 0.6, 1e-6);
        EXPECT_NEAR(t.Rate(t.waggon), -0.2, 1e-6);
        EXPECT_NEAR(t.motor->GetForceUsed() / t.forceUnit, 3.0, 1e-6);
        // The speed between them grows by 3 + 1 = 4 m/s each second and reaches 2 after 0.5 s. It
        // splits into 1.5 and -0.5, as momentum stays zero, and with no load left the force falls
        // to zero.
        t.Run(1.0);
        EXPECT_NEAR(t.Rate(t.body), 1.5, 1e-6);
        EXPECT_NEAR(t.Rate(t.waggon), -0.5, 1e-6);
        EXPECT_NEAR(t.motor->GetForceUsed() / t.forceUnit, 0.0, 1e-6);
    });
}

/// The way is that of a constant force in steps of any length, but for the last one, whether a joint guides the trolley
/// or not.
TEST(PhysicalMotor, BrakesOverItsWholeWay) {
    for (const double step : {0.001, 0.01, 0.02}) {
        for (const bool isGuided : {false, true}) {
            Trolley t({.gravity = {}, .step = step}, false);
            t.waggon->SetFixed(true);
            if (isGuided) t.Join(t.Factory()->CreateSliderJoint(t.waggon, t.body), t.Position(t.body), {1, 0, 0});
            // From 1 m/s, 5 N stop 1 kg in 0.2 s over 1 / (2 * 5) = 0.1 m, so 0.4 s is ample. The
            // tolerance grows by the way of one step at that deceleration, 1 mm at 0.02 s.
            t.SetVelocity(t.body, {1, 0, 0});
            t.Aim(0.0, 5.0);
            t.Run(0.4);
            EXPECT_NEAR(t.Position(t.body).x, 0.5 + 0.1, 2e-4 + 0.5 * 5.0 * step * step) << step << isGuided;
        }
    }
}

/// Also once the trolley sleeps, whether the host goes on to tell it the same or not.
TEST(PhysicalMotor, TellsTheForceThatHoldsWhatRests) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const bool isToldAgain : {false, true}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << isToldAgain);
            Trolley t({.gravity = {-9.81, 0, 0}}, false);
            if (inJointCoordinates) t.solver->EnableRRMode();
            t.waggon->SetFixed(true);
            t.motor->SetMotorType(TYVDyn_PositionMotor);
            t.Aim(0.1, 20.0);
            for (int step = 0; step < 500; ++step) {
                if (isToldAgain) t.Aim(0.1, 20.0);
                t.solver->Simulate();
                // The first 100 steps are for getting there. From then on the force has to equal
                // the weight of 1 kg at each step, with no gap when the body falls asleep.
                if (step < 100) continue;
                ASSERT_NEAR(t.motor->GetForceUsed(), 9.81, 1e-3) << step;
            }
            // With no force allowed, the motor must not go on telling the value it held before.
            t.motor->SetTargetAndMaxForce(0.1, 0.0);
            t.solver->Simulate();
            EXPECT_EQ(t.motor->GetForceUsed(), 0.0);
        }
    }
}

TEST(PhysicalMotor, GoesToItsPlaceAndStaysThere) {
    ForEachMotor([](Trolley& t) {
        t.motor->SetMotorType(TYVDyn_PositionMotor);
        // The place counts from where the body was when given to the motor: 0.5 + 0.8 = 1.3 m.
        t.Aim(0.8, 20.0);
        t.waggon->SetFixed(true);
        t.Run(3.0);
        EXPECT_NEAR(t.Rate(t.body), 0.0, 1e-3);
        if (!t.turns) {
            EXPECT_NEAR(t.Position(t.body).x, 1.3, 1e-3);
            return;
        }
        double rotation[3][3];
        t.body->GetRotationMatrix(rotation);
        // The angle about x, from its sine and cosine in the matrix.
        EXPECT_NEAR(std::atan2(rotation[2][1], rotation[1][1]), 0.8, 1e-3);
    });
}

/// Places count anew for whoever is given to it, also while a call takes several steps.
TEST(PhysicalMotor, LeavesWhoeverIsToStayWhereHeIs) {
    Trolley t({.gravity = {}}, false);
    t.solver->SetOutputTimeStep(1.0 / 60.0);
    t.motor->SetMotorType(TYVDyn_PositionMotor);
    t.Aim(0.8, 1e5);
    t.waggon->SetFixed(true);
    t.Run(1.0);
    // Giving the same body again sets the zero to where it is now, 1.3 m. Goal 0 then means stay;
    // with the old zero the strong motor would rush it back towards 0.5 m.
    t.Give(t.body, t.waggon);
    t.Aim(0.0, 1e5);
    t.solver->Simulate();
    EXPECT_NEAR(t.Position(t.body).x, 1.3, 1e-6);
    EXPECT_NEAR(t.Rate(t.body), 0.0, 1e-6);
}

/// On the way it goes round more than once in a step.
TEST(PhysicalMotor, GoesToAnAngleManyTurnsAway) {
    constexpr double target = 1000.0;
    for (const Scene::Setup& setup : setups) {
        Trolley t(setup, true);
        t.motor->SetMotorType(TYVDyn_PositionMotor);
        // At full force, half the way speeding up and half braking, 1000 rad take 2 * sqrt(1000 /
        // 1e5) = 0.2 s, so 2 s leave time to settle.
        t.Aim(target, 1e5);
        t.waggon->SetFixed(true);
        t.Run(2.0);
        EXPECT_NEAR(t.Rate(t.body), 0.0, 1e-3);
        double rotation[3][3];
        t.body->GetRotationMatrix(rotation);
        const double angle = std::atan2(rotation[2][1], rotation[1][1]);
        // The matrix knows the angle only up to whole turns: 1000 rad are 159 turns and about 0.97
        // rad. The remainder also keeps angles on either side of half a turn close together.
        EXPECT_NEAR(std::remainder(angle - target, 2.0 * std::numbers::pi), 0.0, 1e-3) << setup.step;
    }
}

/// It acts while it and both bodies are in the solver.
TEST(PhysicalMotor, FollowsWhatTheHostChanges) {
    ForEachMotor([](Trolley& t) {
        t.waggon->SetFixed(true);
        t.Aim(1.0, 100.0);
        t.Run(0.5);
        EXPECT_NEAR(t.Rate(t.body), 1.0, 1e-6);
        TYVDynRigidBody* other = t.Part(2.0, {0, 2, 0});
        t.Give(other, t.waggon);
        t.Run(0.5);
        EXPECT_NEAR(t.Rate(other), 1.0, 1e-6);
        t.Aim(-1.0, 100.0);
        // Without its reference body the motor must rest, so the other body coasts on at 1 despite
        // the new goal of -1. Once the waggon is back, that goal takes effect without being told
        // again.
        t.solver->RemovePhysical(t.waggon);
        t.Run(0.1);
        EXPECT_NEAR(t.Rate(other), 1.0, 1e-6);
        t.solver->AddPhysical(t.waggon);
        t.Run(0.5);
        EXPECT_NEAR(t.Rate(other), -1.0, 1e-6);
        t.solver->RemovePhysicalController(t.motor);
        EXPECT_EQ(t.solver->GetNbPhysicalControllers(), 0);
        t.Aim(1.0, 100.0);
        t.Run(0.1);
        EXPECT_NEAR(t.Rate(other), -1.0, 1e-6);
    });
}

TEST(PhysicalMotor, WakesItsBodies) {
    Scene scene;
    TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    TYVDynPhysicalMotorController* motor = scene.Keep(scene.Factory()->CreatePhysicalMotorController());
    const double point[] = {0, 0, 0.1}, direction[] = {1, 0, 0};
    motor->SetControlledPhysical(box, eDofType_Tx, point, direction, floor);
    scene.solver->AddPhysicalController(motor);
    // Time for the box to come to rest on the floor before it gets a goal. Then 0.2 m/s for 3 s
    // make 0.6 m.
    scene.Run(3.0);
    motor->SetTargetAndMaxForce(0.2, 100.0);
    scene.Run(3.0);
    EXPECT_NEAR(scene.Position(box).x, 0.6, 0.01);
}

/// It may make an arm that rests fast at once.
TEST(PhysicalMotor, TurnsNoArmThroughAThinPost) {
    constexpr double length = 0.5, angle = 0.15;
    // At full speed one step turns the arm by 0.3 or 0.4 rad, past the post at 0.15 rad, so
    // looking at the places before and after a step would miss it.
    for (const auto& [step, speed] : {std::pair(0.01, 30.0), {0.02, 20.0}}) {
        Scene scene({.step = step});
        TYVDynRigidBody *base = scene.Rod(1.0, {}), *arm = scene.Box({length / 2, 0.02, 0.02}, 1.0, {length / 2, 0, 0}),
                        *post = scene.Cylinder(0.005, 0.1, 1.0,
                                               {0.8 * length * std::cos(angle), 0.8 * length * std::sin(angle), 0});
        base->SetFixed(true);
        post->SetFixed(true);
        scene.Hinge(base, arm, {}, {0, 0, 1});
        TYVDynPhysicalMotorController* motor = scene.Keep(scene.Factory()->CreatePhysicalMotorController());
        const double point[] = {0, 0, 0}, direction[] = {0, 0, 1};
        motor->SetControlledPhysical(arm, eDofType_Ry, point, direction, base);
        motor->SetTargetAndMaxForce(speed, 1000.0);
        scene.solver->AddPhysicalController(motor);
        scene.Run(4.0 * step);
        const Vector middle = scene.Position(arm);
        // The arm is 0.02 m thick to each side and the post has a radius of 0.005 m. Their middles
        // are thus 0.025 m apart at touch, 0.4 m from the hinge, which is 0.0625 rad before the
        // post: about 0.0875 rad.
        const double touching = angle - std::asin(0.025 / (0.8 * length));
        EXPECT_NEAR(std::atan2(middle.y, middle.x), touching, 0.01) << step << " s";
    }
}

/// A direction that belongs to a turntable turns with it.
TEST(PhysicalMotor, KeepsItsDirectionInAFrame) {
    Trolley t({.gravity = {}}, false);
    const double quarter = Degrees(90);
    // The frame has to be set before the waggon turns, so that the direction x goes along to y.
    t.motor->SetReferenceFrame(t.waggon);
    t.waggon->SetFixed(true);
    t.waggon->RotateAroundAxis(0, 0, 0, quarter, 0, 0, 1);
    t.Aim(1.0, 10.0);
    t.Run(0.5);
    EXPECT_NEAR(t.Velocity(t.body).x, 0.0, 1e-9);
    EXPECT_NEAR(t.Velocity(t.body).y, 1.0, 1e-6);
    TYVDynPhysical *body = nullptr, *reference = nullptr;
    int motions = 0;
    double point[3], direction[3];
    // Without a frame the answer is in world coordinates: the direction is now y and still of
    // length 2, and the point has travelled with the body.
    t.motor->SetReferenceFrame(nullptr);
    t.motor->GetControlledPhysical(&body, &motions, point, direction, &reference);
    EXPECT_EQ(body, t.body);
    EXPECT_EQ(reference, t.waggon);
    EXPECT_EQ(motions, eDofType_Ty);
    EXPECT_NEAR(direction[1], 2.0, 1e-12);
    EXPECT_NEAR(point[0], 0.5, 1e-9);
    EXPECT_NEAR(point[1], t.Position(t.body).y, 1e-9);
}

}  // namespace
