#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <utility>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Up to three bodies, each on a joint of the one before, with motors, springs, and end stops that may throw them back.
/// Returns where they are after half a second.
std::vector<Vector> MoveChain(unsigned seed, TYVDynIntegratorType type, const Scene::Setup& setup, bool isReversed) {
    std::mt19937 random(seed);
    const auto draw = [&](double from, double to) { return std::uniform_real_distribution<double>(from, to)(random); };
    const auto choose = [&](int count) { return std::uniform_int_distribution<int>(0, count - 1)(random); };
    Scene scene(setup);
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(type);
    scene.solver->SetCollisionDetectionEnabled(false);
    TYVDynFactory& factory = scene.Factory();
    std::vector<TYVDynRigidBody*> bodies = {scene.Rod(1.0, {})};
    bodies[0]->SetFixed(true);
    const double sign = isReversed ? -1.0 : 1.0, newton = setup.kilogram * setup.metre;
    for (int i = 0, n = 1 + choose(3); i < n; ++i) {
        TYVDynRigidBody *a = bodies.back(), *b = scene.Rod(draw(0.5, 5.0), {i + 0.5, draw(-0.2, 0.2), 0.0});
        bodies.push_back(b);
        b->SetLinearDamping(0.0);
        if (isReversed) std::swap(a, b);
        const bool turns = choose(3) > 0;
        const double length = turns ? 1.0 : setup.metre, y = draw(-0.3, 0.3), z = draw(-0.3, 0.3);
        TYVDynJoint* joint = nullptr;
        if (turns) {
            joint = scene.Hinge(a, b, {1.0 * i, 0, 0}, {y, 1, z});
        } else {
            joint = scene.Join(factory.CreateSliderJoint(a, b), {1.0 * i, 0, 0}, {y, z, 1});
        }
        if (choose(2) == 0) {
            auto* motor = scene.Keep(factory.CreateDofMotorController());
            motor->SetJoint(joint, 0);
            motor->SetTargetAndMaxForce(sign * length * draw(-2.0, 2.0),
                                        newton * (turns ? setup.metre : 1.0) * draw(2.0, 200.0));
            scene.solver->AddDofController(motor);
        }
        const double restitution = 0.5 * choose(2), farthest = draw(0.05, 0.6);
        for (const double end : {-0.7, 1.0}) {
            auto* limit = scene.Keep(factory.CreateDofLimitController());
            limit->SetJoint(joint, 0);
            limit->SetLimit(sign * end * farthest * length, restitution, sign * end < 0.0);
            scene.solver->AddDofController(limit);
        }
        if (choose(3) == 0) {
            TYVDynSpring* spring = scene.Keep(factory.CreateSpring(bodies[0], bodies.back()));
            spring->SetStiffness(setup.kilogram * std::pow(10.0, draw(1.0, 3.0)));
            spring->SetRestLength(setup.metre * (i + 0.4));
            scene.solver->AddSpring(spring);
        }
    }
    scene.Run(0.5);
    std::vector<Vector> places;
    for (const TYVDynRigidBody* body : bodies)
        places.push_back(scene.Position(body));
    return places;
}

TEST(DrivenChains, MoveAlikeInAnyUnitsAndWithTheirBodiesExchanged) {
    const TYVDynIntegratorType types[] = {TYVDyn_Symplectic_Euler, TYVDyn_MidPoint,      TYVDyn_RK4,
                                          TYVDyn_Newmark,          TYVDyn_ImplicitEuler, TYVDyn_BDF2Gear};
    for (unsigned seed = 0; seed < 120; ++seed) {
        const TYVDynIntegratorType type = types[seed % std::size(types)];
        for (const double step : {0.01, 0.1}) {
            const std::vector<Vector> places = MoveChain(seed, type, {.step = step}, false);
            const std::pair<Scene::Setup, bool> others[] = {{{.step = step}, true},
                                                            {{.step = step, .metre = 1000.0}, false},
                                                            {{.step = step, .scaleDistance = 0.1}, false}};
            for (const auto& [setup, isReversed] : others) {
                const std::vector<Vector> same = MoveChain(seed, type, setup, isReversed);
                for (std::size_t i = 0; i < places.size(); ++i) {
                    EXPECT_LT((same[i] - places[i]).Norm(), 1e-4)
                        << "seed " << seed << ", integrator " << type << ", step " << step
                        << (isReversed ? ", exchanged" : "") << ", scale " << setup.metre + setup.scaleDistance;
                }
            }
        }
    }
}

/// A force of 10 kN swings an arm to and fro against a motor of 10 N m, often by more than a radian in a step.
TEST(DrivenChains, GainNoMoreFromALoadThatOvercomesTheirMotorThanItCanGive) {
    constexpr double force = 1e4;
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double angle : {0.5, 1.5, 2.5, 3.5, 4.5, 5.5}) {
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Body(nullptr, 1.0, {1, 1, 1}, {}), *arm = scene.Rod(1.0, {0.5, 0, 0});
            post->SetFixed(true);
            arm->SetAngularDamping(0.0);
            arm->SetLinearDamping(0.0);
            arm->RotateAroundAxis(0, 0, 0, angle, 0, 0, 1);
            scene.Hinge(post, arm, {}, {0, 0, 1})->SetMotor(1.0, 10.0);
            TYVDynForce* pull = scene.Keep(scene.Factory()->CreateForce(arm));
            pull->SetApplicationPoint(std::cos(angle), std::sin(angle), 0);
            pull->SetForce(force, 0, 0);
            scene.solver->AddForce(pull);
            for (double time = 0.0; time < 0.3; time += step) {
                scene.solver->Simulate();
                ASSERT_LT(scene.Energy(arm), 1.05 * force * (1.0 - std::cos(angle))) << step << " " << angle;
            }
        }
    }
}

/// A weight on a spring that flies to and fro between elastic stops, however often in a step.
TEST(DrivenChains, StayBetweenElasticStops) {
    for (const double step : {0.002, 0.02, 0.1}) {
        for (const double stiffness : {0.0, 100.0, 1000.0}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", stiffness " << stiffness);
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {}), *weight = scene.Rod(1.0, {});
            post->SetFixed(true);
            weight->SetLinearDamping(0.0);
            auto* rail = scene.Join(scene.Factory()->CreateSliderJoint(post, weight), {}, {1, 0, 0});
            for (const double end : {-0.1, 0.3}) {
                auto* limit = scene.Keep(scene.Factory()->CreateDofLimitController());
                limit->SetJoint(rail, 0);
                limit->SetLimit(end, 0.9, end < 0.0);
                scene.solver->AddDofController(limit);
            }
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, weight));
            spring->SetPointA(-1, 0, 0);
            spring->SetRestLength(1.0);
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            scene.SetVelocity(weight, {6, 0, 0});
            for (int i = 0; i < 50; ++i) {
                scene.Run(step);
                ASSERT_NEAR(scene.Position(weight).x, 0.1, 0.2 + 1e-6);
                ASSERT_LT(scene.Energy(weight), 20.0);  // it starts with 18 J
            }
            EXPECT_TRUE(scene.messages.entries.empty());
        }
    }
}

/// Two rods in a row that swing as one, because a motor holds the hinge between them.
TEST(DrivenChains, AreThrownBackAsAWhole) {
    for (const double step : {0.001, 0.02}) {
        for (const double torque : {0.0, 3.0}) {  // Nm, which press them on
            SCOPED_TRACE(testing::Message() << "step " << step << ", torque " << torque);
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *post = scene.Rod(1.0, {}),
                            *rods[] = {scene.Rod(1.0, {0.5, 0, 0}), scene.Rod(1.0, {1.5, 0, 0})};
            post->SetFixed(true);
            TYVDynHingeJoint* shoulder = scene.Hinge(post, rods[0], {0, 0, 0}, {0, 0, 1});
            scene.Hinge(rods[0], rods[1], {1, 0, 0}, {0, 0, 1})->SetMotor(0.0, 1e6);
            if (torque > 0.0) shoulder->SetMotor(50.0, torque);
            constexpr double way = 0.35, restitution = 0.5, inertia = 8.0 / 3.0;
            shoulder->SetUpperLimit(way, restitution);
            for (const int i : {0, 1}) {
                rods[i]->SetLinearDamping(0.0);
                scene.SetVelocity(rods[i], {0, 1.0 + 2.0 * i, 0}, {0, 0, 2});
            }
            double value, rate = 0.0, acceleration;
            while (rate >= 0.0 && scene.solver->GetTime() < 0.5) {
                scene.Run(step);
                shoulder->GetDofValues(0, value, rate, acceleration);
            }
            const double arrival = std::sqrt(4.0 + 2.0 * torque / inertia * way);
            EXPECT_NEAR(rate, -restitution * arrival, 0.005 + step * torque / inertia);
        }
    }
}

/// An elbow swings the forearm round and round, and the shoulder is to stand still. With a coupler from the forearm's
/// end to the ground it is a linkage, whose crank turns.
TEST(DrivenChains, KeepTheSpeedsOfTheirMotors) {
    for (const double step : {0.002, 0.01, 0.02}) {
        for (const bool isLinkage : {false, true}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", linkage " << isLinkage);
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetCollisionDetectionEnabled(false);
            TYVDynRigidBody *post = scene.Rod(1.0, {-0.5, 0, 0}), *crank = scene.Rod(2.0, {0.5, 0, 0}),
                            *rod = scene.Rod(1.0, {1.5, 0, 0});
            post->SetFixed(true);
            TYVDynHingeJoint* shoulder = scene.Hinge(post, crank, {isLinkage ? 0.5 : 0.0, 0, 0}, {0, 1, 0});
            TYVDynHingeJoint* elbow = scene.Hinge(crank, rod, {1, 0, 0}, {0, 1, 0});
            const double speeds[] = {isLinkage ? 2.0 : 0.0, 2.0};
            shoulder->SetMotor(speeds[0], 1e6);
            if (isLinkage) {
                TYVDynRigidBody* rocker = scene.Rod(1.0, {2, 0, -0.5});
                rocker->RotateAroundAxis(2, 0, -0.5, Degrees(90), 0, 1, 0);
                scene.Join(scene.Factory()->CreateSliderJoint(post, rocker), {2, 0, 0}, {1, 0, 0});
                scene.Hinge(rod, rocker, {2, 0, 0}, {0, 1, 0});
            } else {
                elbow->SetMotor(speeds[1], 1e6);
            }
            while (scene.solver->GetTime() < 7.0) {
                scene.Run(step);
                double value, rate, acceleration;
                shoulder->GetDofValues(0, value, rate, acceleration);
                ASSERT_NEAR(value, speeds[0] * scene.solver->GetTime(), 1e-4);
                ASSERT_NEAR(rate, speeds[0], 0.005);
                if (isLinkage) continue;
                elbow->GetDofValues(0, value, rate, acceleration);
                ASSERT_NEAR(value, speeds[1] * scene.solver->GetTime(), 1e-9);
            }
        }
    }
}

/// It bounces as under twice its weight, and in the end lies still. Beside it another ball lies still from the
/// beginning, and takes no part.
TEST(DrivenChains, LetABallThatAMotorPressesComeToRest) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_RK4}) {
        for (const double step : {0.001, 0.02}) {
            for (const double target : {-100.0, -2.0}) {
                SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step << ", to " << target);
                constexpr double restitution = 0.8, weight = 9.81 / 2.0;
                Scene scene({.gravity = {0, 0, -weight}, .restitution = restitution, .step = step});
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(type);
                scene.solver->SetMaxTimeStep(step);
                TYVDynRigidBody *floor = scene.Floor(), *resting = scene.Ball(0.1, 1.0, {1, 0, 0.1}),
                                *ball = scene.Ball(0.1, 1.0, {0, 0, 1.1});
                ball->SetLinearDamping(0.0);
                ball->SetAutoSleep(false);
                scene.Join(scene.Factory()->CreateSliderJoint(floor, ball), {0, 0, 1.1}, {0, 0, 1})
                    ->SetMotor(target, weight);
                scene.Join(scene.Factory()->CreateSliderJoint(ball, resting), {1, 0, 0.1}, {0, 0, 1});
                const double fall = std::sqrt(2.0 / 9.81);
                if (target == -100.0) {
                    scene.Run(fall * (1.0 + 2.0 * restitution + restitution * restitution));  // the second top
                    EXPECT_NEAR(scene.Position(ball).z, 0.1 + std::pow(restitution, 4), 0.05);
                }
                scene.Run(15.0 * fall);
                for (int i = 0; i < 5; ++i) {
                    scene.Run(step);
                    EXPECT_NEAR(scene.Position(ball).z, 0.1, 1e-3);
                    EXPECT_NEAR(scene.Velocity(ball).z, 0.0, 1e-3);
                }
            }
        }
    }
}

/// A turntable with a spindle on it, both of which are led through sines, by a new speed in each step. What each motor
/// says to have given is the momentum about its axis, also while it holds against the other one.
TEST(DrivenChains, TellAllThatTheirMotorsGive) {
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        for (const double step : {0.002, 0.02}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step);
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *table = scene.Body(nullptr, 8.0, {2, 2, 2}, {}),
                            *spindle = scene.Body(nullptr, 1.5, {0.3, 0.3, 0.3}, {0.4, 0, 0});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinges[] = {scene.Hinge(ground, table, {}, {0, 0, 1}),
                                          scene.Hinge(table, spindle, {0.4, 0, 0}, {0, 0, 1})};
            TYVDynDofMotorController* motors[2];
            for (const int i : {0, 1}) {
                motors[i] = scene.Keep(scene.Factory()->CreateDofMotorController());
                motors[i]->SetJoint(hinges[i], 0);
                scene.solver->AddDofController(motors[i]);
            }
            for (TYVDynRigidBody* body : {table, spindle}) {
                body->SetLinearDamping(0.0);
                body->SetAngularDamping(0.0);
            }
            double given[2] = {};
            while (scene.solver->GetTime() < 1.0 - 1e-9) {
                const double next = scene.solver->GetTime() + step;
                motors[0]->SetTargetAndMaxForce(3.0 * std::sin(2.0 * next), 1e4);
                motors[1]->SetTargetAndMaxForce(5.0 * std::sin(3.0 * next), 1e4);
                scene.Run(step);
                for (const int i : {0, 1})
                    given[i] += step * motors[i]->GetForceUsed();
                Vector ofTable, ofSpindle;
                table->GetAngularVelocity(ofTable.x, ofTable.y, ofTable.z);
                spindle->GetAngularVelocity(ofSpindle.x, ofSpindle.y, ofSpindle.z);
                ASSERT_NEAR(given[1], 0.3 * ofSpindle.z, 1e-4);
                ASSERT_NEAR(given[0], (2.0 + 1.5 * 0.16) * ofTable.z + 0.3 * ofSpindle.z, 1e-4);
            }
        }
    }
}

/// A crank turns steadily and moves a ram of 5 kg by a light rod, whose pin carries just what speeds the ram up.
TEST(DrivenChains, TellWhatTheirJointsCarryAtTheEndOfAStep) {
    constexpr double r = 0.1, l = 0.4, speed = 10.0, mass = 5.0;
    for (int type = TYVDyn_Euler; type <= TYVDyn_DASSL; ++type) {
        for (const double step : {0.001, 0.01}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step);
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(type));
            const auto add = [&](double weight, double x) {
                TYVDynRigidBody* body =
                    scene.Body(nullptr, weight, {0.01 * weight, 0.01 * weight, 0.01 * weight}, {x, 0, 0});
                body->SetLinearDamping(0.0);
                body->SetAngularDamping(0.0);
                return body;
            };
            TYVDynRigidBody *ground = add(1.0, 0.0), *crank = add(1.0, 0.0), *rod = add(1e-3, r + 0.5 * l),
                            *ram = add(mass, r + l);
            ground->SetFixed(true);
            const Vector axis = {0, -1, 0};
            TYVDynHingeJoint* main = scene.Hinge(ground, crank, {}, axis);
            scene.Hinge(crank, rod, {r, 0, 0}, axis);
            TYVDynHingeJoint* pin = scene.Hinge(rod, ram, {r + l, 0, 0}, axis);
            scene.Join(scene.Factory()->CreateSliderJoint(ground, ram), {r + l, 0, 0}, {1, 0, 0});
            main->SetMotor(speed, 1e6);
            pin->SetReactionForceComputed(true);
            scene.Run(0.1);
            while (scene.solver->GetTime() < 0.8) {
                scene.Run(step);
                double angle, rate, turning, onA[6], onB[6];
                main->GetDofValues(0, angle, rate, turning);
                pin->GetReactionForces(onA, onB);
                const double sine = r * std::sin(angle), cosine = r * std::cos(angle),
                             along = std::sqrt(l * l - sine * sine);
                const double acceleration = -speed * speed *
                                            (cosine + (cosine * cosine - sine * sine) / along +
                                             sine * sine * cosine * cosine / std::pow(along, 3));
                ASSERT_NEAR(onB[0], mass * acceleration, 1.0);  // up to 62 N
                ASSERT_NEAR(turning, 0.0, 0.5);
            }
        }
    }
}

}  // namespace
