#include <gtest/gtest.h>

#include <random>
#include <utility>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Up to three bodies, each on a joint of the one before, with motors and with end stops that may throw them back.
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

}  // namespace
