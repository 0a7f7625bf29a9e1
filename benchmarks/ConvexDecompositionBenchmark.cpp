// How long it takes to find the convex parts of a mesh, and how many there are.

#include <benchmark/benchmark.h>

#include "../tests/Support/TestMeshes.h"
#include "GeometryOps/Decomposition/VEQDynConvexDecompositionOp.h"

namespace {

// Scales each vertex of a ball along its radius by a factor between 0.85 and 1.15, which makes
// bumps and hollows but leaves the triangles as they are. The whole factor is computed before `p`
// changes.
TestMesh Potato(int nbTriangles) {
    TestMesh mesh = TestMesh::Sphere(1, nbTriangles);
    for (VEQTYV3Vector& p : mesh.vertices)
        p *= 1.0 + 0.15 * std::sin(7 * p.x) * std::sin(6 * p.y + 1) * std::sin(8 * p.z + 2);
    return mesh;
}

// The mesh is made once, ahead of the timed loop. The operation is made anew in every pass, so no
// pass can start from the parts of the former one; its construction and destruction count towards
// the time.
void Decompose(benchmark::State& state, const TestMesh& source) {
    VEQMemAllocator allocator;
    const auto mesh = source.Make(allocator);
    int nbParts = 0;
    for (auto _ : state) {
        VEQDynConvexDecompositionOp operation(allocator, {&allocator}, *mesh);
        operation.SetNbThreads(static_cast<int>(state.range(0)));
        operation.Run();
        // Overwritten in each pass, so the counter shows the parts of the last one.
        nbParts = operation.GetNbParts();
    }
    state.counters["parts"] = nbParts;
}

constexpr int nbTriangles = 30000;

void Torus(benchmark::State& state) {
    Decompose(state, TestMesh::Torus(2, 1, nbTriangles));
}
void Comb(benchmark::State& state) {
    Decompose(state, TestMesh::Comb(nbTriangles / 12));
}
void Terrain(benchmark::State& state) {
    Decompose(state, TestMesh::Terrain(100, 1, nbTriangles));
}
void BallWithDents(benchmark::State& state) {
    Decompose(state, Potato(nbTriangles));
}
BENCHMARK(Torus)->ArgName("threads")->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Comb)->ArgName("threads")->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Terrain)->ArgName("threads")->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BallWithDents)->ArgName("threads")->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
