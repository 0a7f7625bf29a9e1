#include "Deformables/DeformableTeam.h"

#include <gtest/gtest.h>

#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Soft cubes that know all loose plates before them and fall on these, some by twos on one plate, and towels that hang
/// on loose bars or fall on the cubes.
struct Yard {
    explicit Yard(int nbThreads) {
        scene.solver->SetNbThreads(nbThreads);
        std::vector<TYVDynRigidBody*> ground{scene.Floor()};
        for (int i = 0; i < 16; ++i) {
            const double x = 0.4 * i;
            if (i % 4 != 3) {
                ground.push_back(scene.Box({0.15, 0.15, 0.02}, 0.5, {x, 0, 0.02}));
                bodies.push_back(ground.back());
            }
            TYVDynSoftBody* cube = scene.SoftCube(0.08, 1.0);
            cube->SetPosition(x - (i % 4 == 3 ? 0.3 : 0.05), 0, 0.15 + 0.01 * i);
            for (TYVDynRigidBody* below : ground)
                cube->AddCollidable(below, 1);
            scene.solver->AddSoftBody(cube);
            cubes.push_back(cube);
            if (i % 2 == 0) AddTowel(x, i % 4 == 0);
        }
    }

    void AddTowel(double x, bool hangs) {
        constexpr int n = 6;
        std::vector<double> vertices;
        std::vector<int> triangles;
        for (int i = 0; i <= n; ++i) {
            for (int j = 0; j <= n; ++j) {
                vertices.insert(vertices.end(), {x + 0.05 * (i - 3), 0.05 * (j - 3), 0.5});
                const int a = i * (n + 1) + j, b = a + n + 1;
                if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            }
        }
        auto& factory = scene.Factory();
        TYVDynMesh* mesh =
            scene.Keep(factory->CreateMesh((n + 1) * (n + 1), 2 * n * n, vertices.data(), triangles.data()));
        auto* properties = scene.Keep(factory->CreateClothProperties(0.5, 500.0, 2.0, 200.0, 0.0, 0.2, 0.0));
        TYVDynCloth* towel = scene.Keep(factory->CreateCloth(mesh, properties));
        towel->SetGravityFromWorld(scene.world);
        scene.solver->AddCloth(towel);
        towels.push_back(towel);
        if (!hangs) return;
        TYVDynRigidBody* bar = bodies.emplace_back(scene.Box({0.01, 0.2, 0.01}, 0.3, {x - 0.15, 0, 0.52}));
        for (int j = 0; j <= n; ++j)
            towel->FixVertex(j, bar);
    }

    std::vector<double> GetPlaces() const {
        std::vector<double> places;
        const auto add = [&](const double(&p)[3]) { places.insert(places.end(), p, p + 3); };
        double p[3], velocity[3];
        for (const TYVDynRigidBody* body : bodies) {
            body->GetPosition(p[0], p[1], p[2]);
            add(p);
        }
        for (const TYVDynSoftBody* cube : cubes) {
            for (int i = 0; i < cube->GetNbVertices(); ++i) {
                cube->GetVertexState(i, p, velocity);
                add(p);
                add(velocity);
            }
        }
        for (const TYVDynCloth* towel : towels) {
            for (int i = 0; i < towel->GetNbVertices(); ++i) {
                towel->GetVertex(i, p, nullptr);
                add(p);
            }
        }
        return places;
    }

    Scene scene;
    std::vector<TYVDynRigidBody*> bodies;
    std::vector<TYVDynSoftBody*> cubes;
    std::vector<TYVDynCloth*> towels;
};

TEST(DeformableTeam, MovesEverythingTheSameWithAnyNumberOfThreads) {
    Yard alone(1), together(5);
    for (int step = 0; step < 80; ++step) {
        alone.scene.solver->Simulate();
        together.scene.solver->Simulate();
        ASSERT_EQ(together.GetPlaces(), alone.GetPlaces()) << "step " << step;
    }
}

}  // namespace
