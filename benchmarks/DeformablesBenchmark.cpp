// Bodies that bend: time of a step, and of an unfolding.

#include <benchmark/benchmark.h>

#include <TYVDynamics/TYVDynamics.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace {

// Gives each benchmark a world of its own with steps of 0.01 s; the benchmark adds its body to
// `solver` and then calls Simulate.
struct Host {
    Host() {
        int error = 0;
        allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
        factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
        solver = factory->CreateSolver(factory->CreateSolverConfig());
        world = factory->CreateWorld();
        solver->SetWorld(world);
        solver->SetTimeStep(0.01);
    }

    VEQMemAllocator* allocator;
    TYVDynFactory* factory;
    TYVDynSolver* solver;
    TYVDynWorld* world;
};

/// A block of 10 × 10 × 10 cells, 6,000 tetrahedra, hangs by its top.
void BM_SoftBody(benchmark::State& state) {
    constexpr int n = 10;
    Host host;
    std::vector<double> vertices;
    // Index of a grid point, with x running fastest as in the loops below: (1, 0, 0) is 1, (0, 1,
    // 0) is 11 and (0, 0, 1) is 121. Both must keep the same order.
    const auto find = [](int x, int y, int z) { return (z * (n + 1) + y) * (n + 1) + x; };
    for (int z = 0; z <= n; ++z) {
        for (int y = 0; y <= n; ++y) {
            for (int x = 0; x <= n; ++x)
                vertices.insert(vertices.end(), {0.1 * x, 0.1 * y, 0.1 * z});
        }
    }
    // The mesh serves to bring in the 1,331 vertices and has just this one triangle; the body gets
    // its volume from the tetrahedra added below.
    const int triangles[] = {find(0, 0, 0), find(1, 0, 0), find(0, 1, 0)};
    TYVDynMesh* mesh = host.factory->CreateMesh((n + 1) * (n + 1) * (n + 1), 1, vertices.data(), triangles);
    TYVDynSoftBody* body = host.factory->CreateSoftBody(mesh, 1.0);
    body->SetTotalMass(1000.0);
    body->SetGravityFromWorld(host.world);
    // Each path leads along the edges of a cell from its lowest corner to the opposite one, one
    // axis at a time; the third axis follows from the first two. Path {0, 1} gives the corners
    // (0,0,0), (1,0,0), (1,1,0) and (1,1,1). The six tetrahedra fill the cell and share its long
    // diagonal, and the faces of neighbouring cells are split alike.
    constexpr int paths[6][2] = {{0, 1}, {0, 2}, {1, 0}, {1, 2}, {2, 0}, {2, 1}};
    for (int cell = 0; cell < n * n * n; ++cell) {
        const int x = cell % n, y = cell / n % n, z = cell / n / n;
        for (const auto& path : paths) {
            int corner[3] = {x, y, z};
            ++corner[path[0]];
            const int second = find(corner[0], corner[1], corner[2]);
            ++corner[path[1]];
            body->AddTetrahedronConstraint(1e6, find(x, y, z), second, find(corner[0], corner[1], corner[2]),
                                           find(x + 1, y + 1, z + 1));
        }
    }
    // Holds all 121 vertices of the top layer.
    for (int x = 0; x <= n; ++x) {
        for (int y = 0; y <= n; ++y)
            body->AddFixConstraint(1e8, find(x, y, n), nullptr, 1.0);
    }
    host.solver->AddSoftBody(body);
    // One step ahead of the loop, so that what only the first step has to set up is not timed.
    host.solver->Simulate();
    for (auto _ : state)
        host.solver->Simulate();
}
BENCHMARK(BM_SoftBody)->Unit(benchmark::kMillisecond);

/// Square of 100 × 100 vertices, held by two corners. It begins to fall, or has hung for 10 seconds.
void BM_Cloth(benchmark::State& state) {
    constexpr int n = 99;
    Host host;
    std::vector<double> vertices;
    std::vector<int> triangles;
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j) {
            vertices.insert(vertices.end(), {static_cast<double>(i) / n, static_cast<double>(j) / n, 0.0});
            const int a = i * (n + 1) + j, b = a + n + 1;
            // Vertices of the last row and column begin no cell.
            if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
        }
    }
    TYVDynMesh* mesh = host.factory->CreateMesh((n + 1) * (n + 1), 2 * n * n, vertices.data(), triangles.data());
    TYVDynCloth* cloth =
        host.factory->CreateCloth(mesh, host.factory->CreateClothProperties(0.5, 500, 2, 200, 0, 20, 0));
    cloth->SetGravityFromWorld(host.world);
    // Vertices 0 and n are the corners (0, 0) and (0, 1), both on the y axis.
    cloth->FixVertex(0);
    cloth->FixVertex(n);
    // The axis runs through both held corners, so the quarter turn leaves them in place and swings
    // the rest of the sheet from level to upright.
    if (state.range(0) > 0) cloth->RotateAroundAxis(0, 0, 0, std::numbers::pi / 2, 0, 1, 0);
    host.solver->AddCloth(cloth);
    // An argument of 10 gives 1,001 steps, about 10 s; 0 gives just the first step.
    for (int i = 0; i < 100 * state.range(0) + 1; ++i)
        host.solver->Simulate();
    int nbIterations = 0;
    for (auto _ : state) {
        host.solver->Simulate();
        nbIterations += cloth->GetNbSolverIterations();
    }
    state.counters["iterations"] = static_cast<double>(nbIterations) / static_cast<double>(state.iterations());
}
// The number of passes is fixed because the cloth moves on with each one: both cases then time the
// same 50 steps after their start.
BENCHMARK(BM_Cloth)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->Iterations(50);

/// A dome of 20,000 triangles.
void BM_Unfolding(benchmark::State& state) {
    constexpr int n = 100;
    Host host;
    std::vector<double> dome, plan;
    std::vector<int> triangles;
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j) {
            const double x = static_cast<double>(i) / n - 0.5, y = static_cast<double>(j) / n - 0.5;
            // A piece of the unit sphere above a square of side 1. At the corners the root is
            // taken of 1 - 0.25 - 0.25 = 0.5, so it stays real.
            dome.insert(dome.end(), {x, y, std::sqrt(1.0 - x * x - y * y)});
            // The same vertices dropped to z = 0. Both meshes share one list of triangles, so
            // vertex k of one belongs to vertex k of the other.
            plan.insert(plan.end(), {x, y, 0.0});
            const int a = i * (n + 1) + j, b = a + n + 1;
            if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
        }
    }
    const int nbVertices = (n + 1) * (n + 1), nbTriangles = 2 * n * n;
    TYVDynMesh* surface = host.factory->CreateMesh(nbVertices, nbTriangles, dome.data(), triangles.data());
    TYVDynMesh* flat = host.factory->CreateMesh(nbVertices, nbTriangles, plan.data(), triangles.data());
    double stretch = 0.0;
    for (auto _ : state) {
        // Made anew in each pass, so that every unfolding starts from the plan and not from a
        // finished result.
        TYVDynARAP* unfolding = host.factory->CreateARAP(surface, flat, 1.0, 1e-6);
        unfolding->Compute(200);
        double area, result;
        unfolding->CompareArea(&area, &result, &stretch);
        host.factory->Release(unfolding);
    }
    state.counters["area"] = stretch;
}
BENCHMARK(BM_Unfolding)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
