// Simple shapes in place of meshes of 1,000 to 1,000,000 triangles.

#include <benchmark/benchmark.h>

#include "../tests/Support/TestMeshes.h"
#include "GeometryOps/Decomposition/VEQDynCanonicSetDecompositionOp.h"
#include "GeometryOps/Decomposition/VEQDynSkeletonTree.h"
#include "GeometryOps/Decomposition/VEQDynSphereSetDecompositionOp.h"

namespace {

// The mesh is built once, outside the timed loop, while the operation is constructed anew in each
// iteration, so its construction is part of the measured time and no run starts from the result of
// the one before.
void SphereSet(benchmark::State& state) {
    VEQMemAllocator allocator;
    const auto mesh = TestMesh::Torus(2, 1, static_cast<int>(state.range(0))).Make(allocator);
    for (auto _ : state) {
        VEQDynSphereSetDecompositionOp op(allocator, *mesh);
        op.SetNbSpheres(static_cast<int>(state.range(1)));
        op.Run();
        // Reports the count that the operation gives back, not the one requested; each iteration
        // overwrites the value.
        state.counters["spheres"] = op.GetNbSpheres();
    }
}
BENCHMARK(SphereSet)->ArgsProduct({{1000, 30000, 1000000}, {20, 200, 2000}})->Unit(benchmark::kMillisecond);

/// A ring with eight bones.
void SkeletonFit(benchmark::State& state) {
    VEQMemAllocator allocator;
    const auto mesh = TestMesh::Torus(2, 0.3, static_cast<int>(state.range(0))).Make(allocator);
    VEQDynSkeletonTree skeleton;
    // Nine calls make eight bones: the first passes -1, having no point before it, and i = 8 gives
    // an angle of 2π, which lands on the starting point (2, 0, 0) again up to rounding. The radius
    // 2 equals the first argument of the torus.
    for (int i = 0; i <= 8; ++i) {
        const double angle = i * std::numbers::pi / 4.0;
        skeleton.AddEdge({2.0 * std::cos(angle), 2.0 * std::sin(angle), 0}, i - 1);
    }
    for (auto _ : state) {
        VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
        op.SetFit(static_cast<VEQDynCanonicSetDecompositionOp::Fit>(state.range(1)));
        op.Run();
    }
}
BENCHMARK(SkeletonFit)->ArgsProduct({{1000, 30000, 1000000}, {0, 1}})->Unit(benchmark::kMillisecond);

}  // namespace
