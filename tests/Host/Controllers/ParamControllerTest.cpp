/*
 * Checks controllers that let a formula of the host set a parameter of a force, spring, motor or
 * joint while the solver runs. A test maps outputs, such as the time, an angle or a place, onto
 * variables, builds an expression from them and passes it to Host::Drive, which ties it to the
 * parameter and adds the controller to the solver. During a simulation values go from the outputs
 * through the formula into the parameter. The outcome is compared with a solution on paper in SI
 * units, often for several steps and systems of units.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"
#include "tests/Host/Scene.h"

// Formulas of the host that drive parameters.

namespace {

// Values that a test hands to the solver directly are scaled by hand: a force by metre · kilogram,
// a stiffness by kilogram, a torque by kilogram · metre². In the last setup 1 N is 1000 · 0.001 =
// 1 unit, and 1 N m is 1000 units. Places and velocities that the scene returns are compared in
// metres.
const Scene::Setup setups[] = {
    {},
    {.step = 0.02},
    {.step = 0.001, .metre = 1000.0},
    {.metre = 1000.0, .kilogram = 0.001, .scaleDistance = 10.0},
};

/// A host with formulas, which outlive its model.
struct Host {
    // Maps the solver's time once, so that the formulas of a test share one variable for it.
    explicit Host(const Scene::Setup& setup) : scene(setup) {
        time = formulas.CreateVariable();
        scene.solver->MapOuputParamValue(O_Time, time);
    }
    // Ties a formula to one parameter of an object. The parameter is mapped without a variable of
    // the host, its variable for expressions goes to the controller, then the formula, and the
    // solver gets the controller last, when it is complete. Controller and expression are handed
    // to the scene to keep. With the returned pointer a test can exchange the formula, make it
    // internal or take the controller out again.
    TYVDynParamController* Drive(TYVDynObject* object, TYVDynOutputParamEnum id, VEQKJExpression* formula) {
        TYVDynParamController* controller = scene.Keep(scene.Factory()->CreateParamController());
        object->MapOuputParamValue(id, nullptr);
        controller->SetParameter(object->GetParamVarForExpression(id));
        controller->SetExpression(scene.Keep(scene.Factory()->CreateExpression(formula)));
        scene.solver->AddParamController(controller);
        return controller;
    }
    /// Without a load yet.
    TYVDynForce* Push(TYVDynRigidBody* body) {
        TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(body));
        scene.solver->AddForce(force);
        return force;
    }
    VEQKJExpression* Number(double value) { return formulas.CreateRealConstant(value); }

    // Has to stand before the scene: members are destroyed in reverse order, so the scene with its
    // controllers and expressions goes while the formulas they were made from still exist.
    VEQKJFactory formulas;
    VEQKJVariable* time = nullptr;
    Scene scene;
};

/// A force that grows with time: the way is t³ / 6 for 1 N/s on 1 kg.
TEST(ParamController, LetsAForceFollowTheTime) {
    // Taken by value, because the gravity is changed for this test.
    for (Scene::Setup setup : setups) {
        SCOPED_TRACE(testing::Message() << "step " << setup.step << ", " << setup.metre << " units a metre");
        setup.gravity = {};
        Host host(setup);
        TYVDynRigidBody* body = host.scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        body->SetLinearDamping(0.0);
        host.Drive(host.Push(body), P_Fx,
                   host.formulas.CreateProduct(host.Number(setup.metre * setup.kilogram), host.time));
        host.scene.Run(2.0);
        // The speed is t² / 2 = 2 m/s after 2 s. A force that keeps the value of one end of a step
        // throughout the step is wrong by half a step's growth on average, which makes 0.5 · step
        // · 2 s = 1.0 · step in the speed. The limit is a little above that.
        EXPECT_NEAR(host.scene.Velocity(body).x, 2.0, 1.1 * setup.step);
        // The same error of the force adds up to 1.0 · step in the way, and moving with the speed
        // at the end of a step adds as much again. Together that is 2.0 · step, just within the
        // limit.
        EXPECT_NEAR(host.scene.Position(body).x, 8.0 / 6.0, 2.2 * setup.step);
    }
}

/// A load that is fixed to a body turns with it from where the body stood when the load was made.
TEST(ParamController, TurnsAForceWithItsBody) {
    for (const Scene::Setup& setup : setups) {
        Scene::Setup weightless = setup;
        weightless.gravity = {};
        Host host(weightless);
        TYVDynRigidBody* body = host.scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        body->SetLinearDamping(0.0);
        // Turned before the force is made: this radian must not count, and the first push is
        // expected straight along x.
        body->RotateAroundAxis(0, 0, 0, 1.0, 0, 0, 1);
        TYVDynForce* force = host.Push(body);
        force->SetBodyFixed(true);
        host.Drive(force, P_Fx, host.Number(setup.metre * setup.kilogram));
        // The second round turns the body by 0.7 rad from where the force was made, and the push
        // turns with it to (cos 0.7, sin 0.7). It turns about the origin, where its centre is, so
        // it does not move away.
        for (const double turn : {0.0, 0.7}) {
            body->RotateAroundAxis(0, 0, 0, turn, 0, 0, 1);
            // Starts from rest again, so that 1 N on 1 kg gives 0.2 m/s in 0.2 s in both rounds.
            host.scene.SetVelocity(body, {});
            host.scene.Run(0.2);
            EXPECT_LT((host.scene.Velocity(body) - 0.2 * Vector{std::cos(turn), std::sin(turn), 0}).Norm(), 1e-6);
        }
    }
}

/// The host's own value counts before and after.
TEST(ParamController, GivesTheParameterBack) {
    for (const Scene::Setup& setup : setups) {
        Host host(setup);
        TYVDynRigidBody* body = host.scene.Ball(0.1, 1.0, {0, 0, -1});
        TYVDynRigidBody* hook = host.scene.Ball(0.1, 1.0, {0, 0, 0});
        hook->SetFixed(true);
        TYVDynSpring* spring = host.scene.Keep(host.scene.Factory()->CreateSpring(hook, body));
        const double unit = setup.kilogram;
        spring->SetRestLength(setup.metre);
        spring->SetStiffness(98.1 * unit);
        // Close to critical damping, 2 · sqrt(98.1) = 19.8 N s/m, so the ball is at rest well
        // before the five seconds are over.
        spring->SetDamping(20.0 * unit);
        host.scene.solver->AddSpring(spring);
        host.scene.Run(5.0);
        // The weight of 9.81 N stretches 98.1 N/m by 0.1 m beyond the rest length of 1 m.
        EXPECT_NEAR(host.scene.Position(body).z, -1.1, 1e-4);
        // Half the stiffness doubles the stretch: 9.81 / 49.05 = 0.2 m, so the ball comes to rest
        // at −1.2 m.
        TYVDynParamController* controller = host.Drive(spring, P_Stiffness, host.Number(49.05 * unit));
        // The formula's value can be read at once, without a step in between.
        EXPECT_NEAR(spring->GetStiffness(), 49.05 * unit, 1e-9 * unit);
        host.scene.Run(5.0);
        EXPECT_NEAR(host.scene.Position(body).z, -1.2, 1e-4);
        EXPECT_EQ(host.scene.solver->GetParamController(0), controller);
        EXPECT_EQ(controller->GetParameter()->GetParamController(), controller);
        // Out of the solver first, then off the parameter. After both, the stiffness that the host
        // had set is back, again without a step.
        host.scene.solver->RemoveParamController(controller);
        controller->SetParameter(nullptr);
        EXPECT_NEAR(spring->GetStiffness(), 98.1 * unit, 1e-9 * unit);
        host.scene.Run(5.0);
        EXPECT_NEAR(host.scene.Position(body).z, -1.1, 1e-4);
    }
}

/// The latest controller drives; a formula without a value changes nothing; objects may go in any order.
TEST(ParamController, OutlivesWhatItDrives) {
    Host host({});
    Scene& scene = host.scene;
    TYVDynRigidBody* body = scene.Ball(0.1, 1.0, {});
    // Not handed to the scene to keep, because the test itself releases it below while controllers
    // still refer to its parameter.
    TYVDynForce* force = scene.Factory()->CreateForce(body);
    scene.solver->AddForce(force);
    // At time zero this formula has no value, and later its 1 / t would push the ball away from
    // where it hangs.
    const auto reciprocal = host.formulas.CreateQuotient(host.formulas.GetOne(), host.time);
    host.Drive(force, P_Fz, reciprocal);
    // The second controller on the same parameter takes over, and its 9.81 N just carry 1 kg.
    TYVDynParamController* latest = host.Drive(force, P_Fz, host.Number(9.81));
    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(body).z, 0.0, 1e-9);
    // The logarithm of −1 has no value. The ball goes on hanging still, so the last 9.81 N stay in
    // force, and the earlier controller does not step in with its 1 / t.
    latest->SetExpression(scene.Keep(scene.Factory()->CreateExpression(host.formulas.CreateLn(host.Number(-1.0)))));
    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(body).z, 0.0, 1e-9);
    // The force goes before the controllers that drive it. The next run has to do without it, and
    // the ball falls freely for a second.
    scene.solver->RemoveForce(force);
    scene.Factory()->Release(force);
    scene.Run(1.0);
    EXPECT_NEAR(scene.Velocity(body).z, -9.81, 0.2);
    // Both controllers are still in the solver, although what they drove has gone.
    EXPECT_EQ(scene.solver->GetNbParamControllers(), 2);
}

/// One slide goes twice as fast as another one, which the host drives, while that one's motor and joint are on.
TEST(ParamController, ReadsParametersOfOthers) {
    for (const Scene::Setup& setup : setups) {
        SCOPED_TRACE(testing::Message() << "step " << setup.step << ", " << setup.metre << " units a metre");
        Host host(setup);
        Scene& scene = host.scene;
        if (!scene.solver->IsRRModeEnabled()) scene.solver->EnableRRMode();
        TYVDynRigidBody* floor = scene.Floor();
        struct Slide {
            TYVDynRigidBody* body;
            TYVDynSliderJoint* joint;
            TYVDynDofMotorController* motor;
        } slides[2];
        for (Slide& slide : slides) {
            // The first slide runs at a height of 1 m and the second one at 2 m. A strength of
            // 1000 N brings 1 kg to the speeds below within a few milliseconds.
            const double z = &slide == slides ? 1.0 : 2.0, newtons = 1000.0 * setup.metre * setup.kilogram;
            slide.body = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, z});
            slide.joint = scene.Join(scene.Factory()->CreateSliderJoint(floor, slide.body), {0, 0, z}, {1, 0, 0});
            slide.motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            slide.motor->SetJoint(slide.joint, 0);
            // No motor type is set, and the target acts as a speed.
            slide.motor->SetTargetAndMaxForce(0.0, newtons);
            scene.solver->AddDofController(slide.motor);
        }
        auto& [first, second] = slides;
        VEQKJFactory& f = host.formulas;
        VEQKJVariable *speed = f.CreateVariable(), *motorIsOn = f.CreateVariable(), *jointIsOn = f.CreateVariable();
        // Three parameters of the first slide become inputs of a formula: the target of its motor,
        // and whether motor and joint are on.
        first.motor->MapOuputParamValue(P_Target, speed);
        first.motor->MapOuputParamValue(P_Enabled, motorIsOn);
        first.joint->MapOuputParamValue(P_Enabled, jointIsOn);
        // The two switches count as 1 or 0, so the product is twice the speed while both are on,
        // and zero as soon as one is off.
        host.Drive(second.motor, P_Target,
                   f.CreateProduct(f.CreateProduct(host.Number(2.0), speed), f.CreateProduct(motorIsOn, jointIsOn)));
        for (const double target : {1.0, -0.5}) {
            // The host changes the first target and leaves the second one alone. A target of −0.5
            // m/s has to give −1 m/s there. The factor 2 needs no units, because both targets are
            // in the host's.
            first.motor->SetTargetAndMaxForce(target * setup.metre, 1000.0 * setup.metre * setup.kilogram);
            scene.Run(0.2);
            EXPECT_NEAR(scene.Velocity(first.body).x, target, 1e-6);
            EXPECT_NEAR(scene.Velocity(second.body).x, 2.0 * target, 1e-6);
        }
        // The first factor falls to zero and with it the second target, so the second motor brakes
        // its slide to a standstill.
        first.motor->SetEnabled(false);
        scene.Run(0.2);
        EXPECT_NEAR(scene.Velocity(second.body).x, 0.0, 1e-6);
    }
}

/// A formula closes a control loop: it holds a pole upright by what its hinge does. Inside the equations it may be as
/// stiff as it likes.
TEST(ParamController, BalancesAPole) {
    for (const Scene::Setup& setup : setups) {
        for (const double stiffness : {40.0, 4e4}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", stiffness " << stiffness);
            Host host(setup);
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody* floor = scene.Floor();
            TYVDynRigidBody* pole = scene.Rod(1.0, {0.5, 0, 1});
            // The pole lies along x at first, with its centre 0.5 m from the hinge.
            TYVDynHingeJoint* hinge = scene.Hinge(floor, pole, {0, 0, 1}, {0, 1, 0});
            VEQKJFactory& f = host.formulas;
            VEQKJVariable *angle = f.CreateVariable(), *rate = f.CreateVariable();
            hinge->MapOuputParamValue(O_Dof0, angle);
            hinge->MapOuputParamValue(O_dDof0, rate);
            // Turns a torque in N m into the host's units. Angles need no factor.
            const double unit = setup.kilogram * setup.metre * setup.metre;
            // Turning by −π/2 about y lifts the pole from x to z, so this sum is zero when it
            // stands upright. It begins at π/2.
            const auto off = f.CreateSum(angle, host.Number(std::numbers::pi / 2.0));  // from upright
            // A spring towards upright and a damper. Gravity tips the pole with up to 9.81 · 0.5 =
            // 4.9 N m per radian, so even the softer 40 N m per radian hold it.
            const auto pull = f.CreateSum(f.CreateProduct(host.Number(-stiffness * unit), off),
                                          f.CreateProduct(host.Number(-std::sqrt(stiffness) * unit), rate));
            TYVDynParamController* controller = host.Drive(hinge, P_ActiveForce_Dof0, pull);
            // The stiff law is solved together with the equations of motion. From outside, its
            // torque would lag behind the angle by up to a step, which is too long for 4e4 N m per
            // radian.
            if (stiffness > 1e3) controller->SetInternal(true);
            scene.Run(3.0);
            EXPECT_NEAR(scene.Position(pole).z, 1.5, 1e-4);
            // The same controller goes on with a formula that is zero, so nothing holds the pole
            // any longer.
            controller->SetExpression(scene.Keep(scene.Factory()->CreateExpression(f.GetZero())));
            // An upright pole could stay balanced, so it gets a push. The two velocities fit the
            // hinge: 0.1 rad/s at 0.5 m makes 0.05 m/s.
            scene.SetVelocity(pole, {0.05, 0, 0}, {0, 0.1, 0});
            scene.Run(1.25);
            // Below 1.2 m the pole has tipped by more than 66 degrees, since 0.5 · cos 66.4° =
            // 0.2.
            EXPECT_LT(scene.Position(pole).z, 1.2);
        }
    }
}

TEST(ParamController, KeepsItsLastValueWhileTheFormulaHasNone) {
    for (const bool inJointCoordinates : {false, true}) {
        Host host({.gravity = {}});
        Scene& scene = host.scene;
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *floor = scene.Floor(), *car = scene.Body(nullptr, 1.0, {1, 1, 1}, {2, 0, 0});
        car->SetLinearDamping(0.0);
        scene.Join(scene.Factory()->CreateSliderJoint(floor, car), {0, 0, 0}, {1, 0, 0});
        // 1 N + sqrt(1 - t): after a second it stays at 1 N.
        VEQKJFactory& f = host.formulas;
        // Has no value once the time is past one second.
        const auto root = f.CreateSqrt(f.CreateDifference(host.Number(1.0), host.time));
        host.Drive(host.Push(car), P_Fx, f.CreateSum(host.Number(1.0), root));
        // 200 steps of 10 ms make two seconds: one with the root, and one on the value that is
        // kept.
        for (int i = 0; i < 200; ++i)
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        // 1 N for two seconds gives 2 m/s, and the root adds 2/3 up to one second. If the formula
        // has a value for the last time at 0.99 s, sqrt(0.01) = 0.1 N stays on for the remaining
        // second, which is what the first part of the limit allows.
        EXPECT_NEAR(scene.Velocity(car).x, 2.0 + 2.0 / 3.0, std::sqrt(0.01) + 0.01);
    }
}

/// Whatever tells how far a body is, a formula inside the equations makes a spring of it that keeps its energy; and a
/// force that grows with the time acts as on paper. It pushes along the joint, or the body.
TEST(ParamController, FollowsTheMotionThroughoutAStep) {
    for (const Scene::Setup& setup : setups) {
        for (int i = 0; i < 10; ++i) {
            const TYVDynOutputParamEnum id =
                std::array{O_Dof0, O_Gx, O_Ox, O_SpringLength, O_Time}[static_cast<std::size_t>(i / 2)];
            // Even and odd numbers share an output: i = 4 and 5 both read O_Ox, first to drive the
            // joint and then to drive a force on the body.
            const bool isOnBody = i % 2 == 1;
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", output " << id << ", on body " << isOnBody);
            Host host(setup);
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *car = scene.Body(nullptr, 1.0, {1, 1, 1}, {2, 0, 0});
            car->SetLinearDamping(0.0);
            car->SetAutoSleep(false);
            TYVDynSliderJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(floor, car), {0, 0, 0}, {1, 0, 0});
            // Serves as a measure and gets no stiffness here. The car swings between 0 and 2 m, so
            // a length, which has no sign, tells its place as well.
            TYVDynSpring* ruler = scene.Keep(scene.Factory()->CreateSpring(floor, car));
            scene.solver->AddSpring(ruler);
            VEQKJFactory& f = host.formulas;
            VEQKJVariable* place = id == O_Time ? host.time : f.CreateVariable();
            // The time is mapped already. Any other output is mapped on the object that has it:
            // the joint, the ruler or the car.
            if (id != O_Time) {
                TYVDynObject* owner = id == O_Dof0 ? static_cast<TYVDynObject*>(rail) : car;
                (id == O_SpringLength ? ruler : owner)->MapOuputParamValue(id, place);
            }
            // 100 N/m towards 1 m from the beginning; the joint counts from where the car stood.
            const double rest = id == O_Dof0 ? -1.0 : 1.0;
            // Positive when the car is short of 1 m. The joint reads 0 where the car stands at 2
            // m, so there the same point is −1.
            const auto way = f.CreateDifference(host.Number(rest * setup.metre), place);
            // Used when place is the time: a force of 1 N for each second that has passed.
            const auto growing = f.CreateProduct(host.Number(setup.metre * setup.kilogram), place);
            const auto pull = f.CreateProduct(host.Number(100.0 * setup.kilogram), way);
            if (isOnBody) {
                // A force on the body gets no call of SetInternal, unlike the joint's, yet has to
                // meet the same limit.
                host.Drive(host.Push(car), P_Fx, id == O_Time ? growing : pull);
            } else {
                host.Drive(rail, P_ActiveForce_Dof0, id == O_Time ? growing : pull)->SetInternal(true);
            }
            scene.Run(3.0);
            // On a spring the car swings by 1 m about 1 m with sqrt(100 / 1) = 10 rad/s, which
            // makes 30 rad in 3 s. The growing force moves it by t³ / 6 = 27 / 6 m from 2 m.
            const double expected = id == O_Time ? 2.0 + 27.0 / 6.0 : 1.0 + std::cos(30.0);
            EXPECT_NEAR(scene.Position(car).x, expected, 1e-5);
        }
    }
}

/// 100 N/m on 1 kg, on a rail or free, in either mode: the swing stays as wide as it was.
TEST(ParamController, AForceThatDependsOnThePlaceFeedsNoEnergy) {
    for (const Scene::Setup& setup : setups) {
        for (int i = 0; i < 4; ++i) {
            // The lowest bit of i selects the mode, the next one whether the car is free.
            const bool inJointCoordinates = i % 2 == 1, isFree = i / 2 == 1;
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", joint coordinates " << inJointCoordinates
                                            << ", free " << isFree);
            Host host(setup);
            Scene& scene = host.scene;
            // Without gravity the car that has no rail stays at its height.
            scene.world->SetGravity(0, 0, 0);
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *car = scene.Body(nullptr, 1.0, {1, 1, 1}, {1, 0, 5});
            car->SetLinearDamping(0.0);
            car->SetAutoSleep(false);
            if (!isFree) scene.Join(scene.Factory()->CreateSliderJoint(floor, car), {0, 0, 5}, {1, 0, 0});
            VEQKJVariable* place = host.formulas.CreateVariable();
            car->MapOuputParamValue(O_Gx, place);
            host.Drive(host.Push(car), P_Fx, host.formulas.CreateProduct(host.Number(-100.0 * setup.kilogram), place));
            // At 10 rad/s this is about 80 swings, enough for a small gain or loss in each of them
            // to show.
            scene.Run(50.0);
            double farthest = 0.0;
            // Looks after each step for one more second, which is about 1.6 swings. With 20 ms a
            // step covers 0.2 rad, so the turning point is missed by at most 0.1 rad, and 1 − cos
            // 0.1 = 0.005 is within the limit.
            for (double end = scene.solver->GetTime() + 1.0; scene.solver->GetTime() < end; scene.Run(setup.step))
                farthest = std::max(farthest, std::abs(scene.Position(car).x));
            EXPECT_NEAR(farthest, 1.0, 0.02);
        }
    }
}

/// Frames, bushings, beams and springs tell how far a car has gone; a spring also tells by its force, although it is
/// far too weak to move the car.
TEST(ParamController, ReadsEverythingThatTellsTheWay) {
    for (const TYVDynOutputParamEnum id :
         {O_Ox_InWCS, O_BushingLength_TX, O_BeamTranslation_TX, O_SpringForce, O_BeamForceInA_X}) {
        for (const double step : {0.002, 0.01}) {
            SCOPED_TRACE(testing::Message() << "output " << id << ", step " << step);
            Host host({.gravity = {}, .step = step});
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynFactory& factory = scene.Factory();
            TYVDynRigidBody *floor = scene.Floor(), *car = scene.Body(nullptr, 1.0, {1, 1, 1}, {1, 0, 0});
            car->SetAutoSleep(false);
            scene.Join(factory.CreateSliderJoint(floor, car), {0, 0, 0}, {1, 0, 0});
            TYVDynPositionableNode* mark = scene.Keep(factory.CreatePositionableNode());
            TYVDynBushing* bushing = scene.Keep(factory.CreateBushing(floor, car));
            TYVDynBeam* beam = scene.Keep(factory.CreateBeam(floor, car));
            TYVDynSpring* spring = scene.Keep(factory.CreateSpring(floor, car));
            const double none[] = {0, 0, 0, 1}, weak = 1e-6;
            // The first element is the stiffness along x, and the other 35 are zero.
            double stiffness[36] = {weak};
            car->AddChild(mark);
            // One frame is on the floor at the origin, the other one where the car stands. Neither
            // is turned.
            bushing->SetFrames(0, 0, 0, none, 1, 0, 0, none);
            beam->SetStiffnessMatrix(stiffness);
            // The far end lies 5 m behind the origin, so the spring is about 6 m long and the
            // small swing does not bring its ends past each other.
            spring->SetPointA(-5, 0, 0);
            spring->SetPointB(1, 0, 0);
            spring->SetStiffness(weak);
            for (TYVDynSpringBase* element : std::initializer_list<TYVDynSpringBase*>{bushing, beam, spring})
                scene.solver->AddSpring(element);
            // The object that owns the output. For both outputs of the beam it is the last branch.
            TYVDynObject* meter = id == O_Ox_InWCS           ? static_cast<TYVDynObject*>(mark)
                                  : id == O_BushingLength_TX ? bushing
                                  : id == O_SpringForce      ? spring
                                                             : static_cast<TYVDynObject*>(beam);
            VEQKJFactory& f = host.formulas;
            VEQKJVariable* reading = f.CreateVariable();
            meter->MapOuputParamValue(id, reading);
            // One step at rest, so that the outputs have been written before the starting value is
            // taken.
            scene.Run(step);
            const double start = reading->GetValue();
            // 100 N/m towards where the car is now, which begins to move at 1 m/s.
            const double unit = id == O_SpringForce || id == O_BeamForceInA_X ? weak : 1.0;
            // The forces of spring and beam change by 1e-6 N per metre. Dividing by that gives
            // metres again, so the car feels 100 N/m whichever output is read.
            host.Drive(host.Push(car), P_Fx,
                       f.CreateProduct(host.Number(-100.0 / unit), f.CreateDifference(reading, host.Number(start))));
            // Set after the start value was read. With 10 rad/s the car swings by 1 / 10 = 0.1 m
            // to either side.
            scene.SetVelocity(car, {1, 0, 0});
            double fastest = 0.0;
            for (int i = 0; i < 5.0 / step; ++i) {
                scene.Run(step);
                fastest = std::max(fastest, std::abs(scene.Velocity(car).x));
            }
            // The car passes its starting place with the speed it set out with as long as the
            // formula adds no energy. A reading that lags makes it faster from swing to swing.
            EXPECT_NEAR(fastest, 1.0, 0.02);
            // Takes the node off the car while both still exist.
            car->RemoveChild(mark);
        }
    }
}

/// Two cars that pull at each other by a formula alone, on rails or free: 50 N/m, 2 m apart.
TEST(ParamController, TiesBodiesTogether) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        for (const bool isFree : {false, true}) {
            SCOPED_TRACE(testing::Message() << "integrator " << integrator << ", free " << isFree);
            Host host({.gravity = {}});
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            TYVDynRigidBody* floor = scene.Floor();
            TYVDynRigidBody* cars[2];
            VEQKJVariable* places[2];
            VEQKJFactory& f = host.formulas;
            for (const int i : {0, 1}) {
                // The cars are also 3 m apart along y, which does not matter: force and energy
                // depend on x alone.
                cars[i] = scene.Body(nullptr, 1.0, {1, 1, 1}, {i == 0 ? 1.0 : -1.0, 3.0 * i, 1});
                cars[i]->SetAutoSleep(false);
                if (!isFree) scene.Join(scene.Factory()->CreateSliderJoint(floor, cars[i]), {0, 0, 1}, {1, 0, 0});
                places[i] = f.CreateVariable();
                cars[i]->MapOuputParamValue(O_Gx, places[i]);
            }
            // A loop of its own, because each formula needs the places of both cars.
            for (const int i : {0, 1})
                host.Drive(host.Push(cars[i]), P_Fx,
                           f.CreateProduct(host.Number(50.0), f.CreateDifference(places[1 - i], places[i])));
            double highest = 0.0;  // of the energy
            for (int i = 0; i < 500; ++i) {
                scene.Run(0.01);
                const double gap = scene.Position(cars[0]).x - scene.Position(cars[1]).x;
                const double v = scene.Velocity(cars[0]).x, w = scene.Velocity(cars[1]).x;
                // The tie stores 50 / 2 · gap² and the cars, of 1 kg each, carry half their speed
                // squared. At the start that is 25 · 2² = 100 J and no motion.
                highest = std::max(highest, 25.0 * gap * gap + 0.5 * (v * v + w * w));
            }
            // The highest value tells whether the pair gains energy at any time during the five
            // seconds.
            EXPECT_NEAR(highest, 100.0, 1.0);
        }
    }
}

/// Of two forces, one pulls back by 50 N/m, and the other one by as much as the first.
TEST(ParamController, ReadsWhatOtherFormulasDrive) {
    Host host({.gravity = {}});
    Scene& scene = host.scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody* car = scene.Body(nullptr, 1.0, {1, 1, 1}, {1, 0, 0});
    car->SetAutoSleep(false);
    TYVDynForce *first = host.Push(car), *second = host.Push(car);
    VEQKJVariable *place = host.formulas.CreateVariable(), *pull = host.formulas.CreateVariable();
    car->MapOuputParamValue(O_Gx, place);
    // The first link of a chain: the place sets the first force, and that force sets the second
    // one.
    host.Drive(first, P_Fx, host.formulas.CreateProduct(host.Number(-50.0), place));
    // Mapped after Drive, which itself maps this parameter without a variable of the host.
    first->MapOuputParamValue(P_Fx, pull);
    host.Drive(second, P_Fx, host.formulas.CreateProduct(host.Number(1.0), pull));
    scene.Run(3.0);
    // Together the forces make 100 N/m on 1 kg, hence 10 rad/s and 30 rad in 3 s. A second force
    // that lagged by a step would spoil this limit.
    EXPECT_NEAR(scene.Position(car).x, std::cos(30.0), 1e-5);
}

/// The same for what tells how far a body has turned: 100 N m a radian on 1 kg m².
TEST(ParamController, FollowsATurnThroughoutAStep) {
    for (const Scene::Setup& setup : setups) {
        // The last one by a thruster on the rim.
        for (const TYVDynOutputParamEnum id : {O_GRz, O_SpringAngle, O_SpringLength, O_Dof0}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", output " << id);
            Host host(setup);
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynFactory& factory = scene.Factory();
            TYVDynRigidBody *floor = scene.Floor(), *wheel = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, 1});
            wheel->SetAngularDamping(0.0);
            wheel->SetAutoSleep(false);
            TYVDynHingeJoint* hinge = scene.Hinge(floor, wheel, {0, 0, 1}, {0, 0, 1});
            // Measures the angle about the axis of the hinge and gets no stiffness here. Its two
            // frames agree at the start, so it begins at zero.
            TYVDynTorsionSpring* protractor = scene.Keep(factory.CreateTorsionSpring(floor, wheel));
            protractor->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            protractor->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
            // A spring on the hinge's degree of freedom, whose length is the angle.
            TYVDynDofSpring* counter = scene.Keep(factory.CreateDofSpring(hinge, 0));
            scene.solver->AddSpring(protractor);
            scene.solver->AddSpring(counter);
            VEQKJVariable* angle = host.formulas.CreateVariable();
            TYVDynObject* owner = id == O_GRz    ? static_cast<TYVDynObject*>(wheel)
                                  : id == O_Dof0 ? static_cast<TYVDynObject*>(hinge)
                                                 : protractor;
            (id == O_SpringLength ? counter : owner)->MapOuputParamValue(id, angle);
            // The force in the host's units for 100 N per radian. Multiplied by one metre more it
            // is the torque.
            const double unit = -100.0 * setup.kilogram * setup.metre;
            if (id == O_Dof0) {
                // The angle of the hinge is answered by a force on the wheel instead of a torque
                // in the joint, so output and load belong to different objects.
                TYVDynForce* thruster = host.Push(wheel);
                thruster->SetBodyFixed(true);
                // 1 m from the axis along x, where a force along y of 100 N gives 100 N m. Being
                // fixed to the body, it stays at right angles to its lever as the wheel turns.
                thruster->SetApplicationPoint(setup.metre, 0, setup.metre);
                host.Drive(thruster, P_Fy, host.formulas.CreateProduct(host.Number(unit), angle));
            } else {
                const auto torque = host.formulas.CreateProduct(host.Number(unit * setup.metre), angle);
                host.Drive(hinge, P_ActiveForce_Dof0, torque)->SetInternal(true);
            }
            // With 10 rad/s the wheel swings by 5 / 10 = 0.5 rad, far from a full turn, where the
            // outputs could disagree.
            scene.SetVelocity(wheel, {}, {0, 0, 5});
            scene.Run(3.0);
            double value, rate, acceleration;
            hinge->GetDofValues(0, value, rate, acceleration);
            // The hinge gives the result whichever output was read, so the four cases share one
            // yardstick.
            EXPECT_NEAR(value, 0.5 * std::sin(30.0), 1e-5);
        }
    }
}

/// A law with so much damping that its force at the beginning of a step would throw the body back ten times as fast.
TEST(ParamController, LeadsEveryKindOfFreedomHoweverStiffItIs) {
    constexpr double mass = 2.0, inertia = 0.2, step = 0.01, target = 0.1, time = 0.3;
    HostCurve wire;
    // A straight wire along y that passes through the place of the body at x = 1.
    wire.along = {0, 1, 0};
    wire.start = {1, 0, 0};
    wire.begin = -10.0;
    wire.end = 10.0;
    // Its surface, too, passes through x = 1, where the point joint sits.
    HostCylinder drum(1.0);
    const auto place = [](auto* joint) {
        joint->SetAnchorPoint(1, 0, 0);
        return joint;
    };
    // Makes the joint that a case names. On the wire and on the drum the body comes first and the
    // ground second, the other way round than for the two shaft joints. A name that matches none
    // of the tests gives the point on the drum.
    const auto join = [&](const std::string& name, TYVDynFactory& f, auto* ground, auto* body) -> TYVDynJoint* {
        if (name == "universal joint") {
            TYVDynUniversalJoint* joint = place(f.CreateUniversalJoint(ground, body));
            joint->SetFirstAxis(1, 0, 0);
            joint->SetSecondAxis(0, 1, 0);
            return joint;
        }
        if (name == "bent shafts") {
            TYVDynConstantVelocityJoint* joint = place(f.CreateConstantVelocityJoint(ground, body));
            joint->SetFirstAxisDirection(1, 0, 0);
            // A unit vector, 16 degrees away from the first axis.
            joint->SetSecondAxisDirection(0.96, 0.28, 0);
            return joint;
        }
        if (name == "bead on a wire") {
            TYVDynPointCurveJoint* joint = place(f.CreatePointCurveJoint(body, ground));
            joint->SetCurve(&wire);
            return joint;
        }
        if (name == "carriage on a wire") {
            TYVDynSlideCurveJoint* joint = place(f.CreateSlideCurveJoint(body, ground));
            joint->SetCurve(&wire);
            joint->SetCurveDirection(0, 0, 1);
            return joint;
        }
        TYVDynPointSkinJoint* joint = place(f.CreatePointSkinJoint(body, ground));
        joint->SetSkin(&drum, nullptr);
        return joint;
    };
    struct Case {
        const char* name;
        int dof;
        double moved;
    };
    // Moved is what the degree of freedom sets in motion: the mass where it is a way, the inertia
    // where it is a turn. The bead on the wire is there for both.
    for (const auto& [name, dof, moved] : {Case{"universal joint", 1, inertia},
                                           {"bent shafts", 0, inertia},
                                           {"bead on a wire", 0, mass},
                                           {"bead on a wire", 2, inertia},
                                           {"carriage on a wire", 0, mass},
                                           {"point on a drum", 3, mass}}) {
        for (const TYVDynIntegratorType integrator : {TYVDyn_RK4, TYVDyn_DASSL}) {
            SCOPED_TRACE(testing::Message() << name << ", " << dof << ", integrator " << integrator);
            Host host({.gravity = {}, .step = step});
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            TYVDynRigidBody *ground = scene.Rod(1.0, {}),
                            *body = scene.Body(nullptr, mass, {inertia, inertia, inertia}, {1, 0, 0});
            ground->SetFixed(true);
            body->SetAngularDamping(0.0);
            TYVDynJoint* joint = scene.Keep(join(name, scene.Factory(), ground, body));
            scene.solver->AddJoint(joint);
            // Without a step so far, this brings the values up to date before the start is read.
            joint->UpdateDofValues();
            const auto getValue = [&, dof = dof] {
                double value, rate, acceleration;
                joint->GetDofValues(dof, value, rate, acceleration);
                return value;
            };
            // Damping times step over mass is 10, so a force taken at the beginning of a step
            // would change the speed by ten times its own amount. For 2 kg that makes 2000 N s/m
            // and 10000 N/m.
            const double start = getValue(), damping = 10.0 * moved / step, stiffness = 5.0 * damping;
            VEQKJVariable *value = host.formulas.CreateVariable(), *rate = host.formulas.CreateVariable();
            // The value and the rate of a degree of freedom lie three outputs apart from those of
            // the next one, while the active forces follow one another directly.
            joint->MapOuputParamValue(static_cast<TYVDynOutputParamEnum>(O_Dof0 + 3 * dof), value);
            joint->MapOuputParamValue(static_cast<TYVDynOutputParamEnum>(O_dDof0 + 3 * dof), rate);
            VEQKJFactory& f = host.formulas;
            // Stiffness times the way that is left to start + target, less damping times the rate.
            host.Drive(joint, static_cast<TYVDynOutputParamEnum>(P_ActiveForce_Dof0 + dof),
                       f.CreateSum(f.CreateSum(host.Number(stiffness * (start + target)),
                                               f.CreateProduct(host.Number(-stiffness), value)),
                                   f.CreateProduct(host.Number(-damping), rate)))
                ->SetInternal(true);
            scene.Run(time);
            // The solution of an overdamped spring that starts at rest. Here mean is 500, so slow
            // is about 5 and fast about 995 per second. After 0.3 s 22 % of the way is left, and
            // the joint has moved by 0.078 of 0.1.
            const double mean = 0.5 * damping / moved, apart = std::sqrt(mean * mean - stiffness / moved),
                         slow = mean - apart, fast = mean + apart,
                         left = (fast * std::exp(-slow * time) - slow * std::exp(-fast * time)) / (fast - slow);
            EXPECT_NEAR(getValue() - start, target * (1.0 - left), 0.02 * target);
        }
    }
}

/// A strong motor is where the host wants it, or as fast, at the end of every step.
TEST(ParamController, LetsAMotorFollowTheTime) {
    for (const Scene::Setup& setup : setups) {
        for (const TYVDynExpressionType type : {TYVDyn_PositionMotor, TYVDyn_VelocityMotor}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", type " << type);
            Host host(setup);
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *rod = scene.Rod(1.0, {0, 0, 1});
            TYVDynHingeJoint* hinge = scene.Hinge(floor, rod, {0, 0, 1}, {0, 1, 0});
            TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(hinge, 0);
            motor->SetMotorType(type);
            // Far more torque than the rod needs, so the target alone decides the motion.
            motor->SetTargetAndMaxForce(0.0, 1e6 * setup.kilogram * setup.metre * setup.metre);
            scene.solver->AddDofController(motor);
            // Replaces the target of zero set above. The strength stays the host's.
            host.Drive(motor, P_Target, host.formulas.CreateSin(host.time));
            for (int i = 0; i < 10; ++i) {
                scene.Run(0.2);
                double angle, rate, acceleration;
                hinge->GetDofValues(0, angle, rate, acceleration);
                // The target has to be the sine at the end of the step. With the time of its
                // beginning, a step of 20 ms would be wrong by up to 0.02.
                EXPECT_NEAR(type == TYVDyn_PositionMotor ? angle : rate, std::sin(scene.solver->GetTime()), 1e-6);
            }
        }
    }
}

/// A trolley at 0.1 sin t m/s with a load on a rope of 1 m: what hangs on a motor feels its speed grow steadily.
TEST(ParamController, LetsAMotorSwingWhatHangsOnItAsInShortSteps) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Host host({.step = 0.02});
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        // The load has next to no inertia of its own, so with the hinge 1 m above it, it swings
        // like a point on a rope.
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 3}), *trolley = scene.Rod(5.0, {0, 0, 2}),
                        *load = scene.Body(nullptr, 3.0, {1e-6, 1e-6, 1e-6}, {0, 0, 1});
        ground->SetFixed(true);
        for (TYVDynRigidBody* body : {trolley, load})
            body->SetLinearDamping(0.0);
        load->SetAutoSleep(false);
        TYVDynSliderJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(ground, trolley), {0, 0, 2}, {1, 0, 0});
        scene.Hinge(trolley, load, {0, 0, 2}, {0, 1, 0});
        TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(rail, 0);
        motor->SetMotorType(TYVDyn_VelocityMotor);
        // Strong enough for the trolley to keep to its speed although the load of 3 kg pulls at
        // it.
        motor->SetTargetAndMaxForce(0.0, 1e6);
        scene.solver->AddDofController(motor);
        host.Drive(motor, P_Target, host.formulas.CreateProduct(host.Number(0.1), host.formulas.CreateSin(host.time)));
        const double g = 9.81, rate = std::sqrt(g);
        for (int i = 1; i <= 10; ++i) {
            scene.Run(0.2);
            // On the trolley the load feels −0.1 cos t m/s² and swings by itself with sqrt(9.81) =
            // 3.13 rad/s. This is the solution for small swings that begins at rest, and it stays
            // below 0.1 / 8.81 · 2 = 23 mm.
            const double way = -0.1 / (g - 1.0) * (std::cos(0.2 * i) - std::cos(0.2 * rate * i));
            EXPECT_NEAR(scene.Position(load).x - scene.Position(trolley).x, way, 5e-5);
        }
    }
}

/// A hoist that stops a load of 1 kg at 2 m/s² needs less than its weight, and has a little more than that.
TEST(ParamController, LetsAWeakMotorStopALoad) {
    Host host({.step = 0.02});
    Scene& scene = host.scene;
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_DASSL);
    TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 3}), *load = scene.Rod(1.0, {0, 0, 0});
    ground->SetFixed(true);
    load->SetLinearDamping(0.0);
    // Starts at the speed that the formula has at time zero, so the motor has nothing to catch up
    // with.
    load->SetLinearVelocity(0, 0, 2);
    TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
    motor->SetJoint(scene.Join(scene.Factory()->CreateSliderJoint(ground, load), {0, 0, 0}, {0, 0, 1}), 0);
    motor->SetMotorType(TYVDyn_VelocityMotor);
    // Slowing down 1 kg that rises takes 9.81 − 2 = 7.81 N. The 9 N are enough for that but would
    // not carry the load at rest.
    motor->SetTargetAndMaxForce(2.0, 9.0);
    scene.solver->AddDofController(motor);
    const auto change = host.formulas.CreateProduct(host.Number(-2.0), host.time);
    host.Drive(motor, P_Target, host.formulas.CreateSum(host.Number(2.0), change));
    scene.Run(0.8);
    // 2 − 2 · 0.8 = 0.4 m/s: the motor has followed the formula all the way.
    EXPECT_NEAR(scene.Velocity(load).z, 0.4, 1e-6);
    EXPECT_TRUE(scene.messages.entries.empty());  // that it takes too much work
}

/// In joint coordinates a formula lets a joint go and takes hold again where its bodies are by then.
TEST(ParamController, SwitchesAJointOff) {
    for (const Scene::Setup& setup : setups) {
        Host host(setup);
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(0.1, 1.0, {0, 0, 3});
        ball->SetLinearDamping(0.0);
        scene.Join(scene.Factory()->CreateSliderJoint(floor, ball), {0, 0, 3}, {1, 0, 0});
        VEQKJFactory& f = host.formulas;
        // The limits lie half a millisecond before 0.5 s and 0.7 s, so rounding in the solver's
        // time does not decide in which step the joint switches.
        const auto isAway =
            f.CreateAnd(f.CreateLess(host.Number(0.4995), host.time), f.CreateLess(host.time, host.Number(0.6995)));
        // The slider is the first joint in the solver. It is on except while the formula says that
        // it is away.
        host.Drive(scene.solver->GetJoint(0), P_Enabled, f.CreateNot(isAway));
        scene.Run(0.5);
        EXPECT_NEAR(scene.Position(ball).z, 3.0, 1e-9);
        scene.Run(0.2);
        const double way = 0.5 * 9.81 * 0.2 * 0.2;
        // After 0.2 s of falling the ball does 1.96 m/s, so one step more or less off the joint
        // changes the height by 1.96 · step.
        EXPECT_NEAR(scene.Position(ball).z, 3.0 - way, 2.0 * setup.step);
        const double height = scene.Position(ball).z;
        scene.Run(0.5);
        // The joint takes the fall out of the ball and holds it at the new height instead of
        // pulling it back up to 3 m.
        EXPECT_NEAR(scene.Position(ball).z, height, 1e-4);
    }
}

// Returns the joint it was given, so that the entries below can be single expressions.
template <class Joint>
Joint* AlongZ(Joint* joint) {
    joint->SetAxis(0, 0, 1);
    return joint;
}

/// Bodies that have turned and flown on meanwhile do not jump when the joint takes hold of them again.
TEST(ParamController, SwitchesJointsOnWhereTheirBodiesAre) {
    using Make = TYVDynJoint* (*)(TYVDynFactory&, TYVDynRigidBody*, TYVDynRigidBody*);
    // Each entry makes one kind of joint between two bodies. The joints differ in what they leave
    // free, and so in what has to be taken over from the bodies when they are switched on.
    const std::pair<const char*, Make> kinds[] = {
        {"weld", [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return f.CreateRigidJoint(a, b); }},
        {"hinge", [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return AlongZ(f.CreateHingeJoint(a, b)); }},
        {"slider",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return AlongZ(f.CreateSliderJoint(a, b)); }},
        {"cylindrical joint",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return AlongZ(f.CreateCylindricalJoint(a, b)); }},
        {"ball joint",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return f.CreatePointToPointJoint(a, b); }},
        {"plane", [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return f.CreatePlanarJoint(a, b); }},
        {"two slides",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* {
             auto* joint = f.Create6DoFJoint(a, b);
             // Holds four of the six degrees of freedom, which leaves numbers 0 and 1.
             for (const int dof : {2, 3, 4, 5})
                 joint->ConstrainDof(dof);
             return joint;
         }},
        {"universal joint",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* {
             auto* joint = f.CreateUniversalJoint(a, b);
             joint->SetFirstAxis(1, 0, 0);
             joint->SetSecondAxis(0, 1, 0);
             return joint;
         }},
        {"screw", [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* { return f.CreateScrewJoint(a, b); }},
        {"distance",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* {
             auto* joint = f.CreatePointPointDistanceJoint(a, b, true);
             joint->SetSecondPoint(0.5, 0, 0);
             return joint;
         }},
        {"line on a plane",
         [](TYVDynFactory& f, auto* a, auto* b) -> TYVDynJoint* {
             auto* joint = f.CreatePlaneLineDistanceJoint(a, b, true);
             joint->SetPlaneParameters(0, 0, 1);
             joint->SetFirstDirection(1, 0, 0);
             return joint;
         }},
    };
    for (const auto& [name, make] : kinds) {
        for (const double step : {0.002, 0.02}) {
            for (const bool reversed : {false, true}) {
                SCOPED_TRACE(testing::Message() << name << ", step " << step << ", reversed " << reversed);
                Host host({.gravity = {}, .step = step});
                Scene& scene = host.scene;
                scene.solver->EnableRRMode();
                // Three different inertias make the body tumble, so its axis of rotation wanders
                // while it is free.
                TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 1}), *body = scene.Body(nullptr, 1.0, {1, 2, 3}, {});
                ground->SetFixed(true);
                body->SetAngularDamping(0.0);
                scene.SetVelocity(body, {0.5, 0.3, -0.4}, {1.0, 2.0, 3.0});
                // With the bodies exchanged, the free one is the first of the joint, so both
                // directions of the calculation are tried.
                TYVDynJoint* joint =
                    scene.Keep(reversed ? make(scene.Factory(), body, ground) : make(scene.Factory(), ground, body));
                scene.solver->AddJoint(joint);
                // Off for the first half second. By then the body has flown 0.71 m/s · 0.5 s =
                // 0.35 m and turned by more than a radian.
                host.Drive(joint, P_Enabled, host.formulas.CreateLess(host.Number(0.4999), host.time));
                Vector former[2];
                // Writes where the body is and the diagonal of its rotation matrix. The diagonal
                // changes when the body turns, and it can be compared like a place.
                const auto look = [&](Vector(&at)[2]) {
                    double r[3][3];
                    body->GetRotationMatrix(r);
                    at[0] = scene.Position(body);
                    at[1] = {r[0][0], r[1][1], r[2][2]};
                };
                look(former);
                // Runs for a second, so about half of the steps are free flight and half are on
                // the joint. The comparison from step to step covers the moment between them.
                for (int i = 0; i * step < 1.0; ++i) {
                    scene.solver->Simulate();
                    Vector now[2];
                    look(now);
                    // It turns with up to 4 rad/s, and is up to 1 m from where it is held.
                    for (const int k : {0, 1})
                        ASSERT_LT((now[k] - former[k]).Norm(), 8.0 * step) << k << " at " << scene.solver->GetTime();
                    // Compares with the step before and not with the beginning, so that motion is
                    // allowed but a jump is not. At 20 ms the limit is 0.16, less than the 0.35 m
                    // back to the start.
                    std::copy_n(now, 2, former);
                }
            }
        }
    }
}

/// On joints that are made of others, too: one formula does what a load of the host does, and several add up.
TEST(ParamController, PushesSingleDegreesOfFreedom) {
    constexpr double load = 1.0;
    // Builds a fresh model, loads the given degrees of freedom with 1 each, by formulas or by the
    // host, and returns the rates of the whole joint shortly afterwards.
    const auto getRates = [](const std::vector<int>& dofs, bool byFormula) {
        Host host({.gravity = {}, .step = 1e-4});
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {}),
                        *body = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {0.5, 0.2, 0.1});
        ground->SetFixed(true);
        auto* joint = scene.Keep(scene.Factory()->CreateLineLineAngleJoint(ground, body));
        // Points and directions are skew on purpose of the comparison: a load along one degree of
        // freedom also moves others, and those have to agree as well.
        joint->SetFirstPoint(0.3, 0.2, 0.1);
        joint->SetFirstDirection(0.6, 0, 0.8);
        joint->SetSecondPoint(-0.4, 0.5, -0.3);
        joint->SetSecondDirection(2, -1, 2);
        scene.solver->AddJoint(joint);
        for (const int dof : dofs) {
            const auto parameter = static_cast<TYVDynOutputParamEnum>(P_ActiveForce_Dof0 + dof);
            if (byFormula) {
                host.Drive(joint, parameter, host.Number(load));
            } else {
                joint->SetDofActiveForce(dof, load);
            }
        }
        // Ten steps, so short that the bodies hardly move. The rates then depend on the loads
        // linearly and can be added up.
        scene.Run(1e-3);
        std::vector<double> rates;
        for (int dof = 0; dof < joint->GetNbDof(); ++dof) {
            double value, acceleration;
            // emplace_back adds a zero and returns a reference to it, into which the rate is
            // written.
            joint->GetDofValues(dof, value, rates.emplace_back(), acceleration);
        }
        return rates;
    };
    std::vector<double> sum(5);
    for (int dof = 0; dof < 5; ++dof) {
        const std::vector<double> byHost = getRates({dof}, false), byFormula = getRates({dof}, true);
        // The joint goes the way it is pushed. This rate is also the scale for the limit below.
        EXPECT_GT(byHost[dof], 0.0);
        for (int i = 0; i < 5; ++i) {
            EXPECT_NEAR(byFormula[i], byHost[i], 0.01 * byHost[dof]) << dof << i;
            sum[i] += byFormula[i];
        }
    }
    // Five formulas at once on one joint must neither replace nor disturb one another: the rates
    // are the sums of the five single runs.
    const std::vector<double> together = getRates({0, 1, 2, 3, 4}, true);
    for (int i = 0; i < 5; ++i)
        EXPECT_NEAR(together[i], sum[i], 1e-4) << i;
}

/// Two wheels on one shaft line: they keep how far they are turned, whether the gear between them or the bearing of one
/// has let go meanwhile.
TEST(ParamController, LetsGearsGripWhereWheelsStand) {
    enum Coupling { eGear, eEquation };
    for (const Coupling kind : {eGear, eEquation}) {
        for (const bool isGearOff : {true, false}) {
            SCOPED_TRACE(testing::Message() << "kind " << kind << ", gear " << isGearOff);
            Host host({.gravity = {}});
            Scene& scene = host.scene;
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 1}), *wheels[2];
            ground->SetFixed(true);
            TYVDynHingeJoint* hinges[2];
            for (const int i : {0, 1}) {
                // Both wheels sit on the z axis, one metre apart. Without gravity the second one
                // stays in place even while its bearing is off.
                wheels[i] = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, 1.0 * i});
                wheels[i]->SetAngularDamping(0.0);
                wheels[i]->SetAutoSleep(false);
                hinges[i] = scene.Hinge(ground, wheels[i], {0, 0, 1.0 * i}, {0, 0, 1});
            }
            TYVDynJoint* coupling;
            if (kind == eGear) {
                auto* gear = scene.Keep(scene.Factory()->CreateGearJoint(wheels[0], wheels[1]));
                gear->SetFirstAxisDirection(0, 0, 1);
                gear->SetSecondAxisDirection(0, 0, 1);
                // The second wheel is to turn twice as fast as the first one.
                gear->SetRatio(2.0);
                gear->SetCoupledJoints(hinges[0], hinges[1]);
                coupling = gear;
            } else {
                auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(wheels[0], wheels[1]));
                // The same relation written the other way round: the angle of the second hinge is
                // twice that of the first.
                equation->SetCoupledDofs(hinges[1], hinges[0], 0, 0);
                equation->SetCoefficient(2.0);
                coupling = equation;
            }
            scene.solver->AddJoint(coupling);
            // Either the coupling itself is off for half a second or the bearing of the second
            // wheel. In the latter case the coupling stays on, but is expected to do nothing as
            // long as one of its hinges is missing.
            host.Drive(isGearOff ? coupling : hinges[1], P_Enabled,
                       host.formulas.CreateLess(host.Number(0.4999), host.time));
            scene.SetVelocity(wheels[0], {}, {0, 0, 1});
            scene.SetVelocity(wheels[1], {}, {0, 0, -1});
            // Taken from the wheel and not from its hinge, so it is right while the hinge is off,
            // too.
            const auto getAngle = [&](int i) {
                double r[3][3];
                wheels[i]->GetRotationMatrix(r);
                return std::atan2(r[1][0], r[0][0]);
            };
            // The wheels turn against each other by 0.5 rad, which does not fit a ratio of 2. The
            // coupling must accept that difference when it grips.
            scene.Run(0.5);
            EXPECT_NEAR(getAngle(0), 0.5, 0.02);
            EXPECT_NEAR(getAngle(1), -0.5, 0.02);
            // What one gives the other: I (1 − w) = 2 I (2 w + 1).
            const double speed = -0.2;
            // The impulse acts on the first wheel with twice the lever, so 1 − w = 4 w + 2 and w =
            // −0.2 rad/s. The second wheel then has −0.4 rad/s.
            scene.Run(0.5);
            // From 0.5 rad the first wheel goes back by 0.1 to 0.4, and the second one goes on
            // from −0.5 to −0.7 rad. Wheels that were pulled back to the ratio would jump instead.
            EXPECT_NEAR(getAngle(0), 0.5 + 0.5 * speed, 0.02);
            EXPECT_NEAR(getAngle(1), -0.5 + speed, 0.02);
        }
    }
}

/// What the host applies along the other degrees of freedom acts on, and along the driven one it comes back.
TEST(ParamController, LeavesOtherForcesOfAJointAlone) {
    for (const Scene::Setup& given : setups) {
        Scene::Setup setup = given;
        setup.gravity = {};
        Host host(setup);
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 1}), *body = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        ground->SetFixed(true);
        body->SetAutoSleep(false);
        body->SetAngularDamping(0.0);
        body->SetLinearDamping(0.0);
        auto* joint = scene.Join(scene.Factory()->CreateCylindricalJoint(ground, body), {}, {0, 1, 0});
        // The six loads are three forces and then three torques along and about the joint's axes:
        // here 3 N along the axis and 0.5 N m about it. That is not the order of the degrees of
        // freedom, where the turn is number 0 and the slide number 1.
        const double unit = setup.kilogram * setup.metre, load[] = {3.0 * unit, 0, 0, 0.5 * unit * setup.metre, 0, 0};
        joint->SetActiveForces(load);
        // Drives the turn with 2 N m. The host's 0.5 N m must give way to it, and the slide must
        // keep its 3 N.
        TYVDynParamController* controller =
            host.Drive(joint, P_ActiveForce_Dof0, host.Number(2.0 * unit * setup.metre));
        // Compares gains and not velocities, since the body keeps moving between the two calls.
        // Mass and inertia are 1, so a load of 3 N gives 0.4 · 3 = 1.2 m/s in 0.4 s.
        const auto expectGain = [&](double slide, double turn) {
            Vector spin, before;
            body->GetAngularVelocity(before.x, before.y, before.z);
            const Vector velocity = scene.Velocity(body);
            scene.Run(0.4);
            body->GetAngularVelocity(spin.x, spin.y, spin.z);
            EXPECT_NEAR(scene.Velocity(body).y - velocity.y, 0.4 * slide, 1e-6);
            EXPECT_NEAR(spin.y - before.y, 0.4 * turn, 1e-6);
        };
        expectGain(3.0, 2.0);
        // The joint reports the driven value for the turn and the host's own for the slide.
        EXPECT_NEAR(joint->GetDofActiveForce(0), 2.0 * unit * setup.metre, 1e-9 * unit * setup.metre);
        EXPECT_NEAR(joint->GetDofActiveForce(1), 3.0 * unit, 1e-9 * unit);
        scene.solver->RemoveParamController(controller);
        controller->SetParameter(nullptr);
        // Without the controller the 0.5 N m count again, although the host has not set them a
        // second time.
        expectGain(3.0, 0.5);
    }
}

/// A box falls on an arm that a control loop holds up, and lies still there.
TEST(ParamController, FeelsWhatLiesOnItsArm) {
    constexpr double stiffness = 2000.0, damping = 100.0;
    for (const double step : {0.005, 0.01, 0.02}) {
        SCOPED_TRACE(step);
        Host host({.step = step});
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        // The arm reaches out along x from the hinge, with its centre at 0.5 m, and the box starts
        // above it at 0.6 m.
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *arm = scene.Box({0.5, 0.1, 0.02}, 2.0, {0.5, 0, 1}),
                        *box = scene.Box({0.05, 0.05, 0.05}, 1.0, {0.6, 0, 1.2});
        post->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(post, arm, {0, 0, 1}, {0, 1, 0});
        VEQKJFactory& formulas = host.formulas;
        VEQKJVariable *angle = formulas.CreateVariable(), *rate = formulas.CreateVariable();
        hinge->MapOuputParamValue(O_Dof0, angle);
        hinge->MapOuputParamValue(O_dDof0, rate);
        // A spring towards the level position and a damper, solved together with the equations of
        // motion and so with the contact of the box.
        host.Drive(hinge, P_ActiveForce_Dof0,
                   formulas.CreateSum(formulas.CreateProduct(host.Number(-stiffness), angle),
                                      formulas.CreateProduct(host.Number(-damping), rate)))
            ->SetInternal(true);
        // Time for the box to land and for the arm to come to rest.
        scene.Run(2.0);
        const double x = scene.Position(box).x;
        scene.Run(1.0);
        // The loaded arm slopes a little, and friction has to hold the box there without any
        // creeping.
        EXPECT_NEAR(scene.Position(box).x, x, 1e-4);
        // The spring balances the weights of the arm, 2 kg at 0.5 m, and of the box, 1 kg at x. At
        // 0.6 m that is 9.81 · 1.6 / 2000 = 0.0078 rad. It fits only if the hinge feels the full
        // weight of the box.
        EXPECT_NEAR(angle->GetValue(), 9.81 * (2.0 * 0.5 + 1.0 * x) / stiffness, 1e-4);
    }
}

/// Rods that swing from edge to edge of their cones, and a formula that hardly pushes the last one.
TEST(ParamController, LeavesChainsTheEnergyThatTheyHave) {
    for (const int nbRods : {3, 4}) {
        Host host({.step = 0.02});
        Scene& scene = host.scene;
        scene.solver->EnableRRMode();
        // The fixed rod, which ends at x = 0, where the first cone holds the chain.
        std::vector<TYVDynRigidBody*> rods{scene.Rod(1.0, {-0.5, 0, 0})};
        rods[0]->SetFixed(true);
        for (int i = 0; i < nbRods; ++i) {
            TYVDynRigidBody *last = rods.back(), *next = scene.Rod(1.0, {i + 0.5, 0, 0});
            TYVDynConeJoint* cone = scene.Keep(scene.Factory()->CreateConeJoint(last, next));
            cone->SetAnchorPoint(i, 0, 0);
            cone->SetConeAxis(1, 0, 0);
            // Narrow limits, so that the swinging rods come up against them again and again.
            cone->SetConeAngles(0.2, 0.4);
            scene.solver->AddJoint(cone);
            rods.push_back(next);
        }
        // Neighbours turn in opposite directions about z, so the rods bend against each other at
        // about 1 rad/s and can be at an edge within a few tenths of a second.
        for (int i = 1; i <= nbRods; ++i)
            scene.SetVelocity(rods[static_cast<std::size_t>(i)], {}, {0, 0.5, i % 2 == 0 ? -0.5 : 0.5});
        VEQKJVariable* height = host.formulas.CreateVariable();
        rods.back()->MapOuputParamValue(O_Gz, height);
        // At most a few hundredths of a newton, too little to matter for the motion, but it makes
        // the solver carry a formula that depends on the place.
        host.Drive(host.Push(rods.back()), P_Fz, host.formulas.CreateProduct(host.Number(-0.01), height));
        for (int i = 0; i < 10; ++i) {
            scene.Run(0.2);
            // Summed up anew at ten moments over two seconds, so energy that the edges add shows
            // up even if it is lost again later.
            double energy = 0.0;
            for (const TYVDynRigidBody* rod : rods)
                energy += scene.Energy(rod);
            EXPECT_LT(energy, 0.1) << nbRods << " rods, " << scene.solver->GetTime() << " s";
        }
    }
}

}  // namespace
