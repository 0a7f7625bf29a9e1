#include <gtest/gtest.h>

#include <tuple>

#include "Driver/VEQDynSolver.h"
#include "tests/Host/Scene.h"
#include "tests/Support/EnvironmentVariable.h"

namespace {

/// A heap of bodies of all kinds on hilly ground that breaks through a tiled floor.
void Pile(Scene& scene, int nbBodies) {
    scene.TiledFloor(10.0, 20);
    scene.Terrain(10.0, 41, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
    for (int i = 0; i < nbBodies; ++i) {
        const Vector at = {0.55 * (i % 5), 0.5 * (i / 5 % 5), 0.4 + 0.6 * (i / 25)};
        const auto add = [&]() -> TYVDynRigidBody* {
            switch (i % 7) {
                case 0:
                    return scene.Ball(0.3, 1.0, at);
                case 1:
                    return scene.Box({0.3, 0.2, 0.25}, 1.0, at);
                case 2:
                    return scene.Cylinder(0.25, 0.3, 1.0, at);
                case 3:
                    return scene.Capsule(0.2, 0.15, 1.0, at);
                case 4: {
                    const double x[] = {-0.15, 0.15}, zero[2] = {}, radius[] = {0.15, 0.2};
                    return scene.Body(scene.Factory()->CreateSphereSet(2, x, zero, zero, radius), 1.0,
                                      {0.02, 0.02, 0.02}, at);
                }
                case 5: {
                    const double bar[] = {0, 0, 0}, foot[] = {0, 0, -0.2}, upright[] = {0, 0, 0, 1};
                    TYVDynCompound* tee = scene.Factory()->CreateCompound(2);
                    tee->AddPart(scene.Keep(scene.Factory()->CreateBox(0.3, 0.1, 0.1)), bar, upright, nullptr);
                    tee->AddPart(scene.Keep(scene.Factory()->CreateCylinder(0.2, 0.1)), foot, upright, nullptr);
                    return scene.Body(tee, 1.0, {0.02, 0.02, 0.02}, at);
                }
                default:
                    return scene.Prism(3 + i % 5, 0.25, 0.3, 1.0, at);
            }
        };
        add()->SetAutoSleep(false);
    }
}

using Contact = std::tuple<int, int, unsigned, unsigned, double, double, double, double, double, double, double>;

std::vector<Contact> Detect(VEQDynSolver& solver, int nbThreads) {
    VEQDynCollisionDetection& detection = solver.GetCollisionDetection();
    detection.SetNbThreads(nbThreads);
    detection.ComputeCollisions(true);
    std::vector<Contact> contacts;
    for (const VEQDynRef<VEQDynCollision>& collision : detection.GetCollisions()) {
        const VEQDynContactData& c = collision->GetContactInfo();
        contacts.emplace_back(c.indexA, c.indexB, c.featureA, c.featureB, c.point.x, c.point.y, c.point.z, c.normal.x,
                              c.normal.y, c.normal.z, c.depth);
    }
    return contacts;
}

TEST(ParallelDetection, FindsTheSameContactsInTheSameOrder) {
    for (const char* broadPhase : {"NO", "SP6DOP_F"}) {
        const EnvironmentVariable method("VEQDYN_BROADPHASEMETHOD", broadPhase);
        Scene scene;
        Pile(scene, 200);
        VEQDynSolver& solver = scene.solver->GetTYVDynSolverImpl();
        for (int i = 0; i < 20; ++i) {
            Detect(solver, 1);  // the first search also goes by who has touched in the last step
            const std::vector<Contact> expected = Detect(solver, 1);
            if (i == 10) {
                EXPECT_GT(expected.size(), 200U);
            }
            for (const int nbThreads : {2, 7})
                ASSERT_EQ(Detect(solver, nbThreads), expected) << broadPhase << ", " << nbThreads << " threads";
            scene.Run(0.05);
        }
    }
}

TEST(ParallelDetection, BeginsWhereTheLastPassEndedWithAnyNumberOfThreads) {
    const EnvironmentVariable warmStart("VEQDynUseInitNarrowCD", "1");
    Scene scenes[2];
    for (Scene& scene : scenes)
        Pile(scene, 60);
    VEQDynSolver& solver = scenes[1].solver->GetTYVDynSolverImpl();
    scenes[1].solver->SetNbThreads(4);
    for (int i = 0; i < 10; ++i) {
        for (Scene& scene : scenes)
            scene.Run(0.05);
        const std::vector<Contact> contacts = Detect(solver, 4);
        ASSERT_EQ(Detect(scenes[0].solver->GetTYVDynSolverImpl(), 1), contacts);
        if (i % 5 != 0) continue;
        solver.GetCollisionDetection().SetWarmStart(false);
        EXPECT_NEAR(static_cast<double>(Detect(solver, 1).size()), static_cast<double>(contacts.size()), 5.0);
        solver.GetCollisionDetection().SetWarmStart(true);
        scenes[0].solver->GetTYVDynSolverImpl().GetCollisionDetection().SetWarmStart(true);
    }
}

TEST(ParallelDetection, GetsWhoLandsOutOfEachOtherTheSameWithAnyNumberOfThreads) {
    const auto land = [](int nbThreads) {
        Scene scene({.step = 0.02});
        scene.solver->SetNbThreads(nbThreads);
        Pile(scene, 200);
        scene.Run(1.0);
        std::vector<double> places;
        for (const auto& collidable : scene.solver->GetTYVDynSolverImpl().GetCollidables()) {
            const VEQTYVTransformation& placement = collidable->GetTransformationRef();
            for (const VEQTYV3Vector& v : {placement.GetVector(), placement.GetMatrix().GetRow(0)})
                places.insert(places.end(), {v.x, v.y, v.z});
        }
        return places;
    };
    const std::vector<double> expected = land(1);
    for (const int nbThreads : {2, 7})
        EXPECT_EQ(land(nbThreads), expected) << nbThreads << " threads";
}

TEST(ParallelDetection, CountsWhoHoldsASharedRule) {
    Scene scene;
    Pile(scene, 200);
    scene.Run(0.5);
    VEQDynSolver& solver = scene.solver->GetTYVDynSolverImpl();
    std::vector<TYVDynCollidable*> all;
    for (const auto& collidable : solver.GetCollidables())
        all.push_back(static_cast<TYVDynCollidable*>(collidable->GetPublicObject()));
    const std::vector<int> groupSizes(all.size(), 1);
    TYVDynCollisionRule* shared = scene.Keep(scene.solver->CreateCollisionRuleForSet(
        CollisionReaction, all.data(), groupSizes.data(), static_cast<int>(all.size())));
    ASSERT_NE(shared, nullptr);
    VEQDynCollisionRule& rule = shared->GetTYVDynCollisionRuleImpl();
    VEQDynCollisionDetection& detection = solver.GetCollisionDetection();
    detection.ClearCollisions();
    const int nbHolders = rule.GetNbRef();
    detection.SetNbThreads(8);
    for (int i = 0; i < 300; ++i)
        detection.ComputeCollisions(true);
    EXPECT_GT(detection.GetCollisions().size(), 200U);
    detection.ClearCollisions();
    EXPECT_EQ(rule.GetNbRef(), nbHolders);
}

TEST(ParallelDetection, NeedsNoMoreMemoryFromPassToPass) {
    Scene scene;
    Pile(scene, 50);
    scene.solver->SetNbThreads(4);
    scene.Run(2.0);
    VEQDynCollisionDetection& detection = scene.solver->GetTYVDynSolverImpl().GetCollisionDetection();
    const auto pass = [&] { detection.ComputeCollisions(false); };
    for (int i = 0; i < 500; ++i)
        pass();
    const int nbBlocks = scene.Factory().allocator.GetNbBlocksOut();
    constexpr int nbPasses = 3000;
    for (int i = 0; i < nbPasses; ++i)
        pass();
    // A thread that gets other pairs than ever before still takes a little.
    EXPECT_LT(scene.Factory().allocator.GetNbBlocksOut() - nbBlocks, nbPasses / 10);
}

}  // namespace
