/*
 * Each test builds a fresh Scene, lets a box or a ball touch the floor or another ball, runs the
 * solver and compares the motion with a value worked out by hand or by a small integration of its
 * own. The collision model reaches the solver by a collision rule for two bodies, or as the
 * solver's default. Reference values are in metres, kilograms and seconds, as are those that go
 * through the helpers of Scene, while values set directly on models, materials and forces have to
 * be scaled by the units of the setup. Most tests repeat this for short and long steps, so that a
 * result may not depend on the step.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "tests/Host/Scene.h"

// Contacts rub as the host's collision model says, and tell what it promises.

namespace {

// The reference solutions below take this for the gravity of the scene, so both have to agree.
constexpr double g = 9.81;

/// Coefficient of friction by the sliding speed.
struct FrictionBySpeed {
    // Speeds are in m/s. The resting value holds up to restingSpeed and the sliding one from
    // slidingSpeed on, with a straight line between them.
    double resting, restingSpeed, sliding, slidingSpeed;

    // The line between is reached only where restingSpeed < speed < slidingSpeed, so the divisor
    // is positive even for a curve with two equal speeds. With 0.2 at 0 m/s and 0.6 at 2 m/s, a
    // speed of 1 gives 0.4.
    double GetCoefficient(double speed) const {
        if (speed <= restingSpeed) return resting;
        return speed >= slidingSpeed
                   ? sliding
                   : std::lerp(resting, sliding, (speed - restingSpeed) / (slidingSpeed - restingSpeed));
    }
    /// Of a body that slides to a halt.
    double FindWay(double speed) const {
        // Integrates by the midpoint rule: the friction at the start of a step gives the speed in
        // its middle, and that speed gives both the way and the friction of the whole step. The
        // last step may go below zero by less than 0.001 m/s, which does not matter here. The
        // coefficient has to stay above zero at low speed, or the loop would not end.
        constexpr double step = 1e-4;
        double way = 0.0;
        while (speed > 0.0) {
            const double mean = speed - 0.5 * step * g * GetCoefficient(speed);
            way += step * mean;
            speed -= step * g * GetCoefficient(mean);
        }
        return way;
    }
};

/// By a restitution model, or for a pair of materials where that is the default one.
TEST(ContactModels, LetFrictionChangeWithTheSpeed) {
    // One curve falls late, one rises and one falls early. The first takes longest: from 12 m/s
    // the box needs about 4.2 s to halt, which has to fit into the 5 s of the run.
    for (const FrictionBySpeed& friction :
         {FrictionBySpeed{0.8, 5.0, 0.1, 10.0}, {0.2, 0.0, 0.6, 2.0}, {0.6, 0.0, 0.2, 0.5}}) {
        for (const bool isOfPair : {false, true}) {
            for (const Scene::Setup& setup :
                 {Scene::Setup{.step = 0.001}, {.step = 0.02}, {.step = 0.01, .metre = 1000.0, .kilogram = 1000.0}}) {
                Scene scene(setup);
                TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.2, 0.2, 0.05}, 1.0, {0, 0, 0.05});
                auto* model = scene.Keep(scene.Factory()->CreateRestitutionCollisionModel());
                // The model and the pair take speeds in the length unit of the host, so 0.5 m/s
                // becomes 500 in a scene of millimetres.
                const double restingSpeed = friction.restingSpeed * setup.metre,
                             slidingSpeed = friction.slidingSpeed * setup.metre;
                if (isOfPair) {
                    scene.solver->SetDefaultCollisionModel(model);
                    floor->SetMaterial(scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5)));
                    // Here the sliding values come before the resting ones, for the coefficients
                    // as well as for the speeds. The floor has got a material of its own, so that
                    // it forms a pair with scene.material.
                    scene.solver->SetMaterialPairProperties(floor->GetMaterial(), scene.material, 0.0, friction.sliding,
                                                            friction.resting, 0.0, slidingSpeed, restingSpeed, 0.0);
                } else {
                    // The setters with "Dynamic" in their names get the values for low speed, and
                    // the plain ones those for high speed.
                    model->SetRestitution(0.0);
                    model->SetDynamicFriction(friction.resting);
                    model->SetDynamicFrictionSpeed(restingSpeed);
                    model->SetFriction(friction.sliding);
                    model->SetFrictionSpeed(slidingSpeed);
                    scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, box))
                        ->SetCollisionModel(model);
                }
                // A start 20 % above slidingSpeed leads the box through the constant part and down
                // the whole slope of the curve.
                const double speed = 1.2 * friction.slidingSpeed, way = friction.FindWay(speed);
                scene.SetVelocity(box, {speed, 0, 0});
                scene.Run(5.0);
                // The ways reach from about 7 cm to 37 m, so the ratio is compared, with 1 % for
                // all of them.
                EXPECT_NEAR(scene.Position(box).x / way, 1.0, 0.01)
                    << friction.resting << " up to " << friction.restingSpeed << " m/s, step " << setup.step
                    << (isOfPair ? ", pair" : ", model");
            }
        }
    }
}

/// A ball that is thrown without spin slides until it rolls. Where it touches, it gets slower 3.5 times as fast.
TEST(ContactModels, SeeHowFastBallsSlideWhereTheyTouch) {
    constexpr FrictionBySpeed friction{0.1, 0.5, 0.5, 2.0};
    constexpr double fine = 1e-5;
    // Friction slows the centre by one part and, with the inertia 2/5 m r² of a solid ball, turns
    // the surface by 2.5 parts, together 3.5. After 0.3 s the point of contact still slides at
    // about 0.17 m/s, so the loop needs no case for rolling. A longer time would need one.
    double speed = 2.5, sliding = speed;
    for (double time = 0.0; time < 0.3; time += fine) {
        const double change = fine * g * friction.GetCoefficient(sliding);
        speed -= change;
        sliding -= 3.5 * change;
    }
    for (const double step : {0.001, 0.02}) {
        Scene scene({.step = step});
        TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(0.1, 1.0, {0, 0, 0.1});
        auto* model = scene.Keep(scene.Factory()->CreateRestitutionCollisionModel());
        model->SetDynamicFriction(friction.resting);
        model->SetDynamicFrictionSpeed(friction.restingSpeed);
        model->SetFriction(friction.sliding);
        model->SetFrictionSpeed(friction.slidingSpeed);
        scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, ball))->SetCollisionModel(model);
        // The start has to be the same 2.5 m/s as in the integration above.
        scene.SetVelocity(ball, {2.5, 0, 0});
        scene.Run(0.3);
        EXPECT_NEAR(scene.Velocity(ball).x, speed, 0.004) << "step " << step;
    }
}

/// A box that is put on a belt slides until that carries it. Then it lies at rest on the belt, and half its weight does
/// not push it back.
TEST(ContactModels, KnowWhatRestsOnABelt) {
    constexpr double beltSpeed = 2.0, resting = 0.8, sliding = 0.2;
    for (const bool hasSpeeds : {false, true}) {
        for (const Scene::Setup& setup :
             {Scene::Setup{.step = 0.001}, {.step = 0.02}, {.step = 0.01, .metre = 1000.0, .kilogram = 1000.0}}) {
            Scene scene(setup);
            TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.2, 0.2, 0.05}, 1.0, {0, 0, 0.05});
            // A force scales with both length and mass, so 1 N is 1e6 units in a scene of
            // millimetres and grams.
            const double unit = setup.metre * setup.kilogram, velocity[] = {beltSpeed * setup.metre, 0, 0};
            TYVDynMaterial* belt = scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5));
            // Four corners with a quarter of the weight each can together pass on the whole weight
            // of 9.81 N, twice the later push.
            belt->SetMotor(velocity, nullptr, nullptr, unit * g / 4.0, nullptr, true);  // for each corner
            floor->SetMaterial(belt);
            // The two kinds of model are used through their own types, so the lambda is generic.
            // It gives the model back in its own type for the setters of the friction speeds.
            const auto rub = [&](auto* model) {
                scene.Keep(model)->SetRestitution(0.0);
                model->SetDynamicFriction(resting);
                model->SetFriction(sliding);
                scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, box))->SetCollisionModel(model);
                return model;
            };
            if (hasSpeeds) {
                auto* model = rub(scene.Factory()->CreateRestitutionCollisionModel());
                model->SetDynamicFrictionSpeed(0.1 * setup.metre);
                model->SetFrictionSpeed(0.5 * setup.metre);
            } else {
                rub(scene.Factory()->CreateConstraintCollisionModel());
            }
            // After 0.5 s the box has 0.2 * 9.81 * 0.5 = 0.98 m/s and still slides by 1.02 m/s on
            // the belt. That is above 0.5 m/s, so the sliding value has held all the time, with
            // speeds or without.
            scene.Run(0.5);
            EXPECT_NEAR(scene.Velocity(box).x, sliding * g * 0.5, 0.01) << "step " << setup.step;
            // With a coefficient of 0.2 the box needs about 1.02 s in all to reach the belt's 2
            // m/s, so it rests long before the push begins.
            scene.Run(2.0);
            TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(box));
            // Half the weight lies between the two coefficients, 0.2 and 0.8. A box that counts as
            // resting is held, while one that counts as sliding would be driven back.
            push->SetForce(-0.5 * unit * g, 0, 0, nullptr);
            scene.solver->AddForce(push);
            scene.Run(0.5);
            EXPECT_NEAR(scene.Velocity(box).x, beltSpeed, 1e-3) << "step " << setup.step;
        }
    }
}

/// The friction of an impact model grows from nothing, so a box creeps down a slope as fast as it takes to hold it.
TEST(ContactModels, LetBoxesCreepWhereFrictionBeginsGently) {
    constexpr double slope = 0.2, friction = 0.5, fullSpeed = 0.1;
    double share = 0.5;  // of that speed, where the friction balances the weight
    // Solves share² * (3 - 2 * share) = tan(slope) / friction by iteration, the left side being
    // the smooth growth of the friction. Here the right side is 0.405 and the share becomes about
    // 0.437, a creep of 4.4 cm/s. Each turn leaves about a fifth of the error, so 50 are plenty.
    for (int i = 0; i < 50; ++i)
        share = std::sqrt(std::tan(slope) / friction / (3.0 - 2.0 * share));
    for (const Scene::Setup& setup :
         {Scene::Setup{.step = 0.001}, {.step = 0.02}, {.step = 0.01, .metre = 1000.0, .kilogram = 1000.0}}) {
        Scene scene(setup);
        TYVDynRigidBody *floor = scene.Floor(slope), *box = scene.Box({0.2, 0.2, 0.1}, 2.0, {0, 0, 0.1});
        // Turned about the origin by the angle of the floor, the box starts with its whole face on
        // the slope.
        box->RotateAroundAxis(0, 0, 0, slope, 0, 1, 0);
        auto* model = scene.Keep(scene.Factory()->CreateImpactCollisionModel());
        model->SetDynamicFriction(friction);
        model->SetDynamicFrictionSpeed(fullSpeed * setup.metre);
        model->SetFriction(friction);
        scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, box))->SetCollisionModel(model);
        // The first second lets the box come to its steady speed. The way of the next second then
        // equals that speed in m/s.
        scene.Run(1.0);
        const Vector start = scene.Position(box);
        scene.Run(1.0);
        EXPECT_NEAR((scene.Position(box) - start).Norm(), share * fullSpeed, 1e-4) << "step " << setup.step;
    }
}

/// A ball falls on a spring and a damper, one of which lets go as soon as the ball turns back: without the spring it
/// stays where that has stopped it.
TEST(ContactModels, LeaveOutATermFromWhenBodiesPart) {
    constexpr double height = 0.5, radius = 0.1, stiffness = 1e5, damping = 100.0;
    // The ball arrives with sqrt(2 * 9.81 * 0.5) = 3.13 m/s. The damper takes its share on the way
    // in, so the spring stores enough for about 0.8 of that, 2.49 m/s, and gives it back if it
    // acts alone on the way out. With the damper alone, nothing drives the ball up.
    for (const auto& [mode, speed] : {std::pair(eDampingExpansion, 0.0), {eElasticExpansion, 2.49}}) {
        for (const double step : {0.001, 0.01}) {
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(radius, 1.0, {0, 0, radius + height});
            auto* model = scene.Keep(scene.Factory()->CreateImpactCollisionModel());
            model->SetStiffness(stiffness);
            model->SetDamping(damping);
            model->SetForceExponent(1.0);
            model->SetContactDistance(1e-9);
            model->SetFrictionMode(mode);
            scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, ball))->SetCollisionModel(model);
            double fastest = 0.0;
            // The fall takes 0.32 s, so this time holds one blow and a part of the rise. The
            // greatest upward speed is kept, as gravity slows the ball at once after it has left
            // the floor.
            while (scene.solver->GetTime() < 0.45) {
                scene.solver->Simulate();
                fastest = std::max(fastest, scene.Velocity(ball).z);
            }
            EXPECT_NEAR(fastest, speed, 0.04) << mode << ", " << step;
        }
    }
}

/// One ball falls on another one, which the same springs have stopped on the floor. Where it would come up again, that
/// ball presses it down: the springs are there for both.
TEST(ContactModels, StopWhatOthersPressTogetherAgain) {
    constexpr double radius = 0.1, stiffness = 2e5;
    for (const double step : {0.0001, 0.001, 0.005, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        // The lower ball has 0.05 m to fall and the upper one 0.1 m more than its partner's rest
        // leaves, so the lower one has stopped when it is hit.
        TYVDynRigidBody *floor = scene.Floor(), *lower = scene.Ball(radius, 2.0, {0, 0, 0.15}),
                        *upper = scene.Ball(radius, 2.0, {0, 0, 0.4});
        auto* model = scene.Keep(scene.Factory()->CreateImpactCollisionModel());
        model->SetStiffness(stiffness);
        model->SetDamping(300.0);
        model->SetForceExponent(1.0);
        model->SetContactDistance(0.002);
        model->SetFrictionMode(eDampingExpansion);
        scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, lower))->SetCollisionModel(model);
        scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, lower, upper))->SetCollisionModel(model);
        scene.Run(1.0);
        // The overlap of the two balls. Their weight alone, 19.6 N on 2e5 N/m, would make it 0.1
        // mm, so 3.3 mm is what the blow has left behind.
        const double depth = 2.0 * radius - (scene.Position(upper).z - scene.Position(lower).z);
        EXPECT_NEAR(depth, 0.0033, 0.0003) << step;
    }
}

/// A ball that falls by 0.2 m, and comes back with half its speed.
TEST(ContactModels, TellTheImpulseOfABlow) {
    for (const double step : {0.001, 0.02}) {
        for (const bool isImpulse : {true, false}) {
            Scene scene({.restitution = 0.5, .step = step, .metre = 1000.0});
            scene.Floor();
            TYVDynRigidBody* ball = scene.Ball(0.1, 2.0, {0, 0, 0.3});
            TYVDynCollisionModel* model =
                isImpulse ? static_cast<TYVDynCollisionModel*>(scene.Factory()->CreateRestitutionCollisionModel())
                          : scene.Factory()->CreateConstraintCollisionModel();
            scene.solver->SetDefaultCollisionModel(scene.Keep(model));
            TYVDynEventManager* events = scene.Keep(scene.solver->GetEventManager());
            // The loop ends with the step in which the ball turns upwards, so that the first event
            // is read right after the blow. The limit of 1 s keeps it finite if the ball does not
            // come back.
            while (scene.Velocity(ball).z <= 0.0 && scene.solver->GetTime() < 1.0)
                scene.Run(step);
            TYVDynCollisionEventData event;
            ASSERT_EQ(events->GetCollisionEvent(0, &event), TYVDynSuccess);
            // Mass times the change of speed: 2 * (1 + 0.5) * 1.98 = 5.94 N s, which is 1000 times
            // as much in millimetres. The tolerance below is 1 % of that. With the constraint
            // model, the event is expected to carry no impulse.
            const double impulse = 2.0 * 1.5 * std::sqrt(2.0 * g * 0.2);
            EXPECT_NEAR(event.impulseMagnitude, isImpulse ? 1000.0 * impulse : 0.0, 10.0 * impulse) << "step " << step;
            // The direction is the one for collidableA: up if that is the ball, down if it is the
            // floor.
            EXPECT_NEAR(event.impulseDirection[2], !isImpulse ? 0.0 : event.collidableA == ball ? 1.0 : -1.0, 1e-9);
        }
    }
}

}  // namespace
