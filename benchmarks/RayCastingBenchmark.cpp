/*
 * Casts the same random rays at the same rough terrain, once as a height field and once as a
 * triangle mesh, to compare the two. Terrain makes the heights and rays from a fixed seed and owns
 * the timed loop; each benchmark turns the heights into its shape and hands that to Run.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "GeometryOps/CastRay.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynHeightField.h"

namespace {

/// Rough square terrain of n × n cells, 10 wide, looked at from random places above.
struct Terrain {
    // Cells need one more line of points than their number: 10 cells give 11 × 11 = 121 heights.
    // Heights reach half the width of a cell, 0.5 for 10 cells, so the terrain is equally steep at
    // each size.
    explicit Terrain(int cells) : n(cells + 1), heights(static_cast<std::size_t>(n) * static_cast<std::size_t>(n)) {
        std::uniform_real_distribution<double> height(0.0, 5.0 / cells), place(-5.0, 5.0);
        for (double& h : heights)
            h = height(random);
        for (VEQDynUnitRay& ray : rays) {
            // Rays start at z = 1, above the highest point, and lead down. Some miss: from x = 4
            // with a direction of (5, 0, -2) a ray is at x = 6.5 when it reaches z = 0, beyond the
            // edge at 5.
            ray = {{place(random), place(random), 1.0}, {place(random), place(random), -2.0}};
            ray.direction.Normalize();
        }
    }

    template <class Shape>
    void Run(benchmark::State& state, const Shape& shape) const {
        CastRay(shape, rays[0], 1e-6);  // a mesh prepares itself for the first ray
        std::size_t i = 0;
        for (auto _ : state)
            benchmark::DoNotOptimize(CastRay(shape, rays[i++ % std::size(rays)], 1e-6));
    }

    std::mt19937 random{1};
    int n;
    std::vector<double> heights;  // row by row
    VEQDynUnitRay rays[1024];
    VEQMemAllocator* allocator = VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);
};

void RayOnHeightField(benchmark::State& state) {
    const Terrain terrain(static_cast<int>(state.range()));
    const auto field = VEQDynRef<VEQDynHeightField>::Adopt(new (*terrain.allocator) VEQDynHeightField(
        *terrain.allocator, terrain.n, terrain.n, 5.0, 5.0, terrain.heights.data()));
    terrain.Run(state, *field);
}
BENCHMARK(RayOnHeightField)->Arg(10)->Arg(100)->Arg(1000);

void RayOnMesh(benchmark::State& state) {
    const Terrain terrain(static_cast<int>(state.range()));
    const int n = terrain.n;
    const VEQIPolyMeshCreator creator{terrain.allocator};
    const auto polyMesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(creator.CreatePolyMesh(n * n, 2 * (n - 1) * (n - 1)));
    // Row by row like the heights: for n = 11, point 12 is in column 1 of row 1, at (-4, -4).
    for (int i = 0; i < n * n; ++i)
        polyMesh->AddVertex({10.0 * (i % n) / (n - 1) - 5.0, 10.0 * (i / n) / (n - 1) - 5.0,
                             terrain.heights[static_cast<std::size_t>(i)]});
    for (int i = 0; i < n * (n - 1); ++i) {
        // The last point of a row starts no cell; without this, triangles would join the end of
        // one row to the start of the next.
        if (i % n == n - 1) continue;
        // Both triangles share the diagonal from i to i + n + 1 and run anticlockwise seen from
        // above, so they face up.
        polyMesh->AddTriangle(i, i + 1, i + n + 1);
        polyMesh->AddTriangle(i, i + n + 1, i + n);
    }
    const auto mesh =
        VEQDynRef<VEQDynMesh>::Adopt(new (*terrain.allocator) VEQDynMesh(*terrain.allocator, *polyMesh, true));
    terrain.Run(state, *mesh);
}
BENCHMARK(RayOnMesh)->Arg(10)->Arg(100)->Arg(1000);

}  // namespace
