/*
 * Checks the solver's objects: creation when memory runs out, the ranges and starting values of a
 * configuration, and the parameters of a collision rule. Settings are written and read back,
 * because a value may be moved into its range or dropped when it has no meaning. A rule passes its
 * parameters on to the collision model it has at that moment, so the same calls give different
 * answers after the model is changed.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/Support/EnvironmentVariable.h"
#include "tests/Support/TestFactory.h"

namespace {

using testing::ElementsAre;

TEST(TYVDynSolver, LeavesNothingBehindWithoutMemory) {
    // The configuration comes from a factory of its own, so that it exists whatever fails in the
    // one being tried. It is released after the attempts are over.
    TestFactory other;
    TYVDynSolverConfig* config = other->CreateSolverConfig();
    ExpectNoLeakWithoutMemory([&](TYVDynFactory& f) { return f.CreateSolver(config); });
    other->Release(config);
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateWorld(); });
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateRigidBody(nullptr); });
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreatePositionableNode(); });
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateCollisionLayer(); });
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateAreaCollisionModel(); });
}

TEST(TYVDynSolverConfig, KeepsItsSettingsInTheirRanges) {
    TestFactory factory;
    TYVDynSolverConfig* config = factory->CreateSolverConfig();
    // Orders are kept between 1 and 5: 0 is raised to 1 and 9 is lowered to 5.
    for (const auto& [order, kept] : {std::pair{0, 1}, {3, 3}, {9, 5}}) {
        config->SetDAEMaxOrder(order);
        EXPECT_EQ(config->GetDAEMaxOrder(), kept);
    }
    double duration = 7.0, step = 7.0;
    // Nothing has been set yet, so the call says so and leaves the caller's values alone.
    EXPECT_FALSE(config->GetDurationAndSampling(duration, step));
    EXPECT_EQ(duration, 7.0);
    config->SetSamplingMode(1);
    config->SetDurationAndSampling(2.0, 0.5);
    // Setting a duration and a step also switches the mode, here from 1 to 2.
    EXPECT_EQ(config->GetSamplingMode(), 2);
    EXPECT_TRUE(config->GetDurationAndSampling(duration, step));
    EXPECT_THAT((std::vector{duration, step}), ElementsAre(2.0, 0.5));
    factory->Release(config);
}

TEST(TYVDynSolverConfig, BeginsWithFormerTolerancesWhenTheEnvironmentAsksForThem) {
    // Makes a new factory and configuration at each call, so that the second call can see the
    // changed environment.
    const auto positionTolerance = [] {
        TestFactory factory;
        TYVDynSolverConfig* config = factory->CreateSolverConfig();
        double absolute, relative;
        config->GetTranslationPositionTolerances(absolute, relative);
        factory->Release(config);
        return absolute;
    };
    EXPECT_EQ(positionTolerance(), 0.01);
    // Needs a name: a temporary would be gone before the tolerance is measured again.
    const EnvironmentVariable old("VEQDynOldTol", "");
    EXPECT_EQ(positionTolerance(), 0.001);
}

TEST(TYVDynCollisionRule, ReachesTheParametersThatItsModelHas) {
    TestFactory factory;
    TYVDynSolverConfig* config = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(config);
    TYVDynCollidable* pair[] = {factory->CreateCollidable(nullptr), factory->CreateCollidable(nullptr)};
    for (TYVDynCollidable* collidable : pair)
        solver->AddCollidable(collidable);
    TYVDynCollisionRule* rule = solver->CreateCollisionRule(CollisionReaction, pair[0], pair[1]);

    // Restitution, friction, dynamic friction, area dynamic friction, stiffness, exponent of the force.
    const auto setAndGetAll = [&](TYVDynCollisionModel* model) {
        // The rule has to take hold of the model before the test gives it up in the next line.
        // Later calls then replace the model of the same rule.
        rule->SetCollisionModel(model);
        factory->Release(model);
        rule->SetRestitution(0.1);
        rule->SetFriction(0.2);
        rule->SetDynamicFriction(0.3);
        rule->SetAreaDynamicFriction(0.4);
        rule->SetStiffness(5.0);
        rule->SetForceExponent(6.0);
        return std::vector{rule->GetRestitution(),         rule->GetFriction(),  rule->GetDynamicFriction(),
                           rule->GetAreaDynamicFriction(), rule->GetStiffness(), rule->GetForceExponent()};
    };
    // A parameter that the model lacks ignores the setter and reads as 0, except for the exponent,
    // which reads as 1. The 5.0 and 6.0 are lost here but are kept by the impact model below.
    EXPECT_THAT(setAndGetAll(factory->CreateConstraintCollisionModel()), ElementsAre(0.1, 0.2, 0.3, 0.0, 0.0, 1.0));
    EXPECT_THAT(setAndGetAll(factory->CreateRestitutionCollisionModel()), ElementsAre(0.1, 0.2, 0.3, 0.0, 0.0, 1.0));
    EXPECT_THAT(setAndGetAll(factory->CreateImpactCollisionModel()), ElementsAre(0.0, 0.2, 0.3, 0.0, 5.0, 6.0));
    EXPECT_THAT(setAndGetAll(factory->CreateAreaCollisionModel()), ElementsAre(0.0, 0.0, 0.3, 0.4, 5.0, 1.0));

    // The casts give the list a single element type. The rule goes first, before the collidables
    // and the solver it was made with.
    for (TYVDynObject* object : {(TYVDynObject*)rule, (TYVDynObject*)pair[0], (TYVDynObject*)pair[1],
                                 (TYVDynObject*)solver, (TYVDynObject*)config}) {
        factory->Release(object);
    }
}

}  // namespace
