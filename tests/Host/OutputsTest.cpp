#include <TYVDynamics/VEQKJExpression.h>
#include <TYVDynamics/VEQKJFactory.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/Host/Scene.h"

namespace {

/// In millimetres and grams, which the library scales as it likes.
class Outputs : public ::testing::Test {
protected:
    /// What a formula of the host reads.
    const VEQKJVariable& Map(TYVDynObject& object, TYVDynOutputParamEnum id) {
        VEQKJVariable* variable = formulas.CreateVariable();
        object.MapOuputParamValue(id, variable);
        return *variable;
    }

    VEQKJFactory formulas;
    Scene scene{{.metre = 1000.0, .kilogram = 1000.0}};
};

TEST_F(Outputs, TellWhereABodyIsAndHowItMoves) {
    scene.world->SetGravity(0, 0, 0);
    TYVDynRigidBody* box = scene.Box({0.1, 0.2, 0.3}, 2.0, {1, 2, 3});
    box->SetLinearDamping(0.0);
    box->SetAngularDamping(0.0);
    scene.SetVelocity(box, {0.5, 0, -1}, {0, 0, 2});
    const VEQKJVariable &x = Map(*box, O_Ox), &z = Map(*box, O_Gz), &vz = Map(*box, O_dGz), &wz = Map(*box, O_dGWz),
                        &angle = Map(*box, O_ORz), &centreAngle = Map(*box, O_GRz), &time = Map(*scene.solver, O_Time);
    scene.Run(0.5);
    EXPECT_NEAR(x.GetValue(), 1250.0, 1e-6);
    EXPECT_NEAR(z.GetValue(), 2500.0, 1e-6);
    EXPECT_NEAR(vz.GetValue(), -1000.0, 1e-9);
    EXPECT_NEAR(wz.GetValue(), 2.0, 1e-9);
    EXPECT_NEAR(angle.GetValue(), 1.0, 1e-4);
    EXPECT_NEAR(centreAngle.GetValue(), 1.0, 1e-4);
    EXPECT_NEAR(time.GetValue(), 0.5, 1e-12);
}

/// Squares that fall through the air, while their own frames stay behind. The soft one spins.
TEST_F(Outputs, TellWhereClothAndSoftBodiesAre) {
    const double corners[] = {0, 0, 0, 200, 0, 0, 200, 200, 0, 0, 200, 0};
    const int triangles[] = {0, 1, 2, 0, 2, 3};
    for (const bool isSoft : {true, false}) {
        SCOPED_TRACE(isSoft ? "soft body" : "cloth");
        TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(4, 2, corners, triangles));
        TYVDynPhysical* body = nullptr;
        if (isSoft) {
            TYVDynSoftBody* soft = scene.Keep(scene.Factory()->CreateSoftBody(mesh, 1e-3));
            soft->AddShapeMatchingConstraint(1e7, 1.0);
            soft->SetGravityFromWorld(scene.world);
            soft->SetAngularVelocity(0, 0, 2);
            scene.solver->AddSoftBody(soft);
            body = soft;
        } else {
            TYVDynCloth* cloth = scene.Keep(scene.Factory()->CreateCloth(
                mesh, scene.Keep(scene.Factory()->CreateClothProperties(1e-3, 1e6, 0, 1e6, 0, 1e3, 0))));
            cloth->SetGravityFromWorld(scene.world);
            scene.solver->AddCloth(cloth);
            body = cloth;
        }
        body->SetPosition(1000, 0, 5000);
        const VEQKJVariable &frame = Map(*body, O_Oz), &x = Map(*body, O_Gx), &z = Map(*body, O_Gz),
                            &speed = Map(*body, O_dGz), &gain = Map(*body, O_ddGz);
        const double before = body->GetKineticEnergy() + body->GetGravityPotentialEnergy();
        scene.Run(0.5);
        const double way = 0.5 * 9810 * 0.25, step = 0.01;
        EXPECT_EQ(frame.GetValue(), 5000.0);
        EXPECT_NEAR(x.GetValue(), 1100.0, 1e-3);
        EXPECT_NEAR(z.GetValue(), 5000.0 - way, 9810 * 0.5 * step);
        EXPECT_NEAR(speed.GetValue(), -9810 * 0.5, 1.0);
        EXPECT_NEAR(gain.GetValue(), -9810, 1.0);
        double place[7], former[7], velocity[6], acceleration[6], position[3];
        body->GetCenterOfMassPlacement(place);
        EXPECT_NEAR(place[2], z.GetValue(), 1e-9);
        EXPECT_NEAR(2.0 * std::asin(place[6]), isSoft ? 1.0 : 0.0, 0.02);
        body->GetCenterOfMassPosition(position[0], position[1], position[2]);
        EXPECT_NEAR(position[2], z.GetValue(), 1e-9);
        body->GetPreviousState(former, velocity, acceleration);
        EXPECT_NEAR((place[2] - former[2]) / step, speed.GetValue(), 100.0);
        const double after = body->GetKineticEnergy() + body->GetGravityPotentialEnergy();
        EXPECT_NEAR(after / before, 1.0, 0.01);
    }
}

TEST_F(Outputs, TellThePlaceOfAFrameOnItsBodyAndInTheWorld) {
    TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {1, 0, 0});
    box->RotateAroundAxis(1000, 0, 0, Degrees(90), 0, 0, 1);
    box->SetFixed(true);
    TYVDynPositionableNode* frame = scene.Keep(scene.Factory()->CreatePositionableNode());
    frame->SetPosition(50, 0, 10);
    box->AddChild(frame);
    const VEQKJVariable &x = Map(*frame, O_Ox), &angle = Map(*frame, O_ORz), &worldX = Map(*frame, O_Ox_InWCS),
                        &worldY = Map(*frame, O_Oy_InWCS), &worldAngle = Map(*frame, O_ORz_InWCS);
    scene.Run(0.01);
    EXPECT_NEAR(x.GetValue(), 50.0, 1e-9);
    EXPECT_NEAR(angle.GetValue(), 0.0, 1e-12);
    EXPECT_NEAR(worldX.GetValue(), 1000.0, 1e-9);
    EXPECT_NEAR(worldY.GetValue(), 50.0, 1e-9);
    EXPECT_NEAR(worldAngle.GetValue(), Degrees(90), 1e-9);
    box->RemoveChild(frame);
}

TEST_F(Outputs, TellWhatARuleHasSeen) {
    TYVDynRigidBody* floor = scene.Floor();
    TYVDynRigidBody* box = scene.Box({0.5, 0.5, 0.5}, 2.0, {0, 2, 0.5});
    box->SetAutoSleep(false);
    TYVDynCollisionRule* rule = scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, box, floor));
    const VEQKJVariable &nbContacts = Map(*rule, O_NbCollision), &depth = Map(*rule, O_MaxDepth),
                        &force = Map(*rule, O_Fz_FromB_InA), &torque = Map(*rule, O_Tx_FromB_InA);
    scene.Run(0.5);
    EXPECT_EQ(nbContacts.GetValue(), 4.0);
    EXPECT_GT(depth.GetValue(), 0.0);
    EXPECT_LT(depth.GetValue(), 1.0);
    const double weight = 2000.0 * 9810.0;  // g mm/s²
    EXPECT_NEAR(force.GetValue(), weight, 1e-3 * weight);
    EXPECT_NEAR(torque.GetValue(), 0.0, 1.0 * weight) << "an arm of less than a millimetre";

    // What a fixed body feels.
    scene.solver->RemoveCollisionRule(rule);
    TYVDynCollisionRule* other = scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, box));
    const VEQKJVariable &onFloor = Map(*other, O_Fz_FromB_InA), &torqueOnFloor = Map(*other, O_Tx_FromB_InA);
    scene.Run(0.5);
    EXPECT_NEAR(onFloor.GetValue(), -weight, 1e-3 * weight);
    EXPECT_NEAR(torqueOnFloor.GetValue(), -2000.0 * weight, 3.0 * weight);
}

/// A box comes to rest in a place that only looks who is there, and leaves the model from there.
TEST_F(Outputs, TellOfThoseWhoRest) {
    TYVDynRigidBody *floor = scene.Floor(), *place = scene.Box({1, 1, 1}, 1.0, {0, 0, 1}),
                    *box = scene.Box({0.1, 0.1, 0.1}, 2.0, {0, 0, 0.1});
    place->SetFixed(true);
    TYVDynCollisionRule *lying = scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, box, floor)),
                        *watching = scene.Keep(scene.solver->CreateCollisionRule(CollisionNoReaction, box, place));
    const VEQKJVariable &nbLying = Map(*lying, O_NbCollision), &force = Map(*lying, O_Fz_FromB_InA),
                        &nbWatched = Map(*watching, O_NbCollision), &push = Map(*watching, O_Fz_FromB_InA);
    scene.Run(0.02);
    ASSERT_TRUE(box->IsAwakeDynamic());
    const double nbSeen = nbWatched.GetValue();
    scene.Run(3.0);
    ASSERT_FALSE(box->IsAwakeDynamic());
    EXPECT_EQ(nbLying.GetValue(), 4.0);
    EXPECT_NEAR(force.GetValue(), 2000.0 * 9810.0, 2e4);
    EXPECT_GT(nbSeen, 0.0);
    EXPECT_EQ(nbWatched.GetValue(), nbSeen);
    EXPECT_EQ(push.GetValue(), 0.0);

    scene.solver->RemovePhysical(box);
    scene.Ball(0.1, 1.0, {5, 0, 5});
    scene.Run(0.01);
    EXPECT_EQ(nbLying.GetValue(), 0.0);
    EXPECT_EQ(nbWatched.GetValue(), 0.0);
}

TEST_F(Outputs, TellWhatSpringsDo) {
    scene.world->SetGravity(0, 0, 0);
    TYVDynRigidBody *post = scene.Ball(0.1, 1.0, {0, 0, 0}), *ball = scene.Ball(0.1, 2.0, {1, 0, 0});
    post->SetFixed(true);
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, ball));
    spring->SetStiffness(1000 * 8);
    spring->SetRestLength(500);
    scene.solver->AddSpring(spring);
    const VEQKJVariable &length = Map(*spring, O_SpringLength), &speed = Map(*spring, O_SpringVelocity),
                        &force = Map(*spring, O_SpringForce), &energy = Map(*scene.solver, O_EnergySpring);
    scene.Run(0.01);
    // 4 N at first, for a hundredth of a second.
    EXPECT_NEAR(force.GetValue(), 1e6 * 4, 1e3);
    EXPECT_NEAR(speed.GetValue(), -20, 2e-3);
    EXPECT_NEAR(speed.GetValue(), scene.Velocity(ball).x * 1000, 1e-6);
    EXPECT_NEAR(length.GetValue(), scene.Position(ball).x * 1000, 1e-6);
    EXPECT_NEAR(energy.GetValue(), 1e3 * 4 * std::pow(length.GetValue() - 500, 2), 1);

    TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(post, ball));
    scene.solver->AddSpring(bushing);
    const VEQKJVariable& x = Map(*bushing, O_BushingLength_TX);
    scene.Run(0.01);
    EXPECT_NEAR(x.GetValue(), scene.Position(ball).x * 1000, 1e-6);
    EXPECT_TRUE(scene.messages.entries.empty());
    Map(*spring, O_SpringAngle);
    EXPECT_EQ(scene.messages.entries.size(), 1u) << "a spring between points has no angle";
}

/// Along a rail nothing but forces acts: their sum is what speeds the body up.
TEST(Forces, OnABodyHoldWhatEverythingDoesToIt) {
    enum Push { eDofSpring, eBushing, eForce, eActiveForce, eFriction };
    for (const Push push : {eDofSpring, eBushing, eForce, eActiveForce, eFriction}) {
        for (const bool isReversed : {false, true}) {
            for (const TYVDynIntegratorType method : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
                SCOPED_TRACE(testing::Message()
                             << "push " << push << (isReversed ? ", reversed" : "") << ", method " << method);
                VEQKJFactory formulas;
                Scene scene({.step = 0.001, .metre = 1000.0});
                if (push >= eActiveForce) scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(method);
                TYVDynFactory& factory = scene.Factory();
                TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *car = scene.Rod(2.0, {1, 0, 0});
                post->SetFixed(true);
                car->SetLinearDamping(0.0);
                TYVDynRigidBody *a = isReversed ? car : post, *b = isReversed ? post : car;
                TYVDynSliderJoint* rail = scene.Join(factory.CreateSliderJoint(a, b), {1, 0, 0}, {1, 0, 0});
                scene.SetVelocity(car, {1, 0, 0});
                if (push == eDofSpring) {
                    TYVDynDofSpring* spring = scene.Keep(factory.CreateDofSpring(rail, 0));
                    spring->SetStiffness(100);
                    spring->SetActuator(3000);
                    scene.solver->AddSpring(spring);
                } else if (push == eBushing) {
                    TYVDynBushing* bushing = scene.Keep(factory.CreateBushing(a, b));
                    const double stiffness[6] = {20, 0, 0, 0, 0, 0};
                    bushing->SetStiffnessValues(stiffness);
                    scene.solver->AddSpring(bushing);
                } else if (push == eForce) {
                    TYVDynForce* force = scene.Keep(factory.CreateForce(car));
                    force->SetForce(5000, 0, 0);
                    scene.solver->AddForce(force);
                } else if (push == eActiveForce) {
                    rail->SetDofActiveForce(0, 5000);
                } else {
                    rail->AddFrictionController(0.3, 0.0, 0.3, 1.0, 0.0, 0.0);
                }
                const auto map = [&](TYVDynOutputParamEnum id) {
                    VEQKJVariable* variable = formulas.CreateVariable();
                    car->MapOuputParamValue(id, variable);
                    return variable;
                };
                const VEQKJVariable *force = map(O_GFx), *acceleration = map(O_ddGx), *weight = map(O_GFz);
                scene.Run(0.2);
                EXPECT_GT(std::abs(acceleration->GetValue()), 1000.0);
                EXPECT_NEAR(force->GetValue(), 2.0 * acceleration->GetValue(), 50.0);
                EXPECT_NEAR(weight->GetValue(), -2.0 * 9810.0, 1e-6);
            }
        }
    }
}

/// Small bodies tilt so far in a long step that they leave the floor for a moment: what holds them all the same is
/// told, too.
TEST(Contacts, TellWhateverPushesABody) {
    constexpr double step = 0.02, mass = 2.0, g = 9.81;
    for (const double tilt : {5.0, 20.0, 40.0}) {
        Scene scene({.step = step});
        scene.Floor();
        TYVDynRigidBody* box = scene.Box({0.03, 0.04, 0.05}, mass, {0, 0, 0.06});
        box->SetAutoSleep(false);
        box->SetLinearDamping(0.0);
        box->RotateAroundAxis(0, 0, 0.06, Degrees(tilt), 1, 0.5, 0);
        for (int i = 0; i < 100; ++i) {
            const Vector before = scene.Velocity(box);
            scene.Run(step);
            const Vector told = scene.ContactForce(box);
            const Vector needed = mass / step * (scene.Velocity(box) - before) + Vector{0, 0, mass * g};
            ASSERT_LT((told - needed).Norm(), 0.01 * std::max(needed.Norm(), mass * g)) << tilt << ", " << i;
        }
    }
}

/// Who draws sixty pictures a second takes two substeps for each. A blow counts in whichever it falls.
TEST(Loads, TellBlowsInAnySubstep) {
    constexpr double step = 1.0 / 60.0, speed = 1.0, mass = 2.0;
    for (int i = 0; i < 5; ++i) {
        const double way = 0.05 + 0.2 * i * step * speed;
        Scene scene({.gravity = {}});
        scene.solver->SetOutputTimeStep(step);
        TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(0.1, mass, {0, 0, 0.1 + way}),
                        *ram = scene.Rod(mass, {3, 0, 1});
        auto* rail = scene.Join(scene.Factory()->CreateCylindricalJoint(floor, ram), {3, 0, 1}, {0, 0, 1});
        rail->SetUpperLimit(way, 0.0);
        rail->SetReactionForceComputed(true);
        scene.SetVelocity(ball, {0, 0, -speed});
        scene.SetVelocity(ram, {0, 0, speed});
        double ofFloor = 0.0, ofStop = 0.0;
        while (scene.solver->GetTime() < 0.2) {
            scene.Run(step);
            double onFloor[6], onRam[6];
            rail->GetReactionForces(onFloor, onRam);
            ofFloor += step * scene.ContactForce(ball).z;
            ofStop -= step * onRam[2];
        }
        EXPECT_NEAR(ofFloor, mass * (speed + scene.Velocity(ball).z), 1e-3) << i;
        EXPECT_NEAR(ofStop, mass * (speed - scene.Velocity(ram).z), 1e-3) << i;
    }
}

}  // namespace
