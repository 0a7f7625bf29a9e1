// Meshes from parts to whole assemblies: how long they take to prepare, how much memory they hold, and what a query
// costs.

#include <malloc.h>

#include <benchmark/benchmark.h>

#include "../tests/Support/TestMeshes.h"
#include "GeometryOps/Bounds/VEQDynBoundingTreeOp.h"
#include "GeometryOps/CastRay.h"
#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "GeometryOps/VEQDynWetBodyOp.h"

namespace {

// The values are the first benchmark argument, by which MakeSource picks the shape.
enum Kind : int { Sphere, Torus, Comb, Terrain };

TestMesh MakeSource(const benchmark::State& state) {
    const int nbTriangles = static_cast<int>(state.range(1));
    switch (state.range(0)) {
        case Sphere:
            return TestMesh::Sphere(1, nbTriangles);
        case Torus:
            return TestMesh::Torus(2, 1, nbTriangles);
        case Comb:
            // The comb is asked for by a twelfth of the triangle count, rounded down: 1000 gives
            // 83.
            return TestMesh::Comb(nbTriangles / 12);
        default:
            return TestMesh::Terrain(100, 1, nbTriangles);
    }
}

void AllMeshes(benchmark::internal::Benchmark* benchmark) {
    // The product of four kinds and three sizes makes twelve runs of each benchmark.
    benchmark->ArgNames({"kind", "triangles"})->ArgsProduct({{Sphere, Torus, Comb, Terrain}, {1000, 30000, 1000000}});
}

// SetUp makes only the source; each benchmark builds its own mesh_ from it, inside or outside its
// timed loop. The library keeps a fixture object between runs, so TearDown has to let go of the
// mesh, or its memory would stay in use during the next run.
class Meshes : public benchmark::Fixture {
protected:
    void SetUp(benchmark::State& state) override { source_ = MakeSource(state); }
    void TearDown(benchmark::State&) override { mesh_.Reset(); }

    /// A point near the surface, another one each time.
    VEQTYV3Vector PickPoint() {
        // Takes a random vertex and shifts it by up to 0.1 along each axis, hence by at most about
        // 0.17 in all. This runs inside the timed loops of the queries and is part of their cost.
        const VEQTYV3Vector& p = source_.vertices[random_() % source_.vertices.size()];
        std::uniform_real_distribution<double> shift(-0.1, 0.1);
        return p + VEQTYV3Vector(shift(random_), shift(random_), shift(random_));
    }

    // Declared above mesh_, so that it is destroyed after the mesh that was allocated from it.
    VEQMemAllocator allocator_;
    TestMesh source_;
    VEQDynRef<VEQDynMesh> mesh_;
    std::mt19937 random_{1};
};

BENCHMARK_DEFINE_F(Meshes, Adjacency)(benchmark::State& state) {
    const auto polyMesh = source_.MakePolyMesh(allocator_);
    // The new mesh is complete before the assignment drops the one of the pass before, so for a
    // moment there are two, and the release is timed as well.
    for (auto _ : state)
        mesh_ = VEQDynRef<VEQDynMesh>::Adopt(new (allocator_) VEQDynMesh(allocator_, *polyMesh, true));
}
BENCHMARK_REGISTER_F(Meshes, Adjacency)->Apply(AllMeshes)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Meshes, BoundingTree)(benchmark::State& state) {
    const auto getMemory = [] {
        // Counts the whole process: blocks in use on the heap plus those that malloc has mapped on
        // their own, as it does with large ones. Without the second part big arrays would be
        // missed.
        const struct mallinfo2 info = mallinfo2();
        return static_cast<double>(info.uordblks + info.hblkhd);
    };
    // Read before the mesh is made but after SetUp, so the difference holds the mesh and its tree,
    // not the source.
    const double memory = getMemory();
    mesh_ = source_.Make(allocator_);
    for (auto _ : state)
        VEQDynBoundingTreeOp(allocator_, *mesh_).Run();
    state.counters["bytesPerTriangle"] = (getMemory() - memory) / mesh_->GetNbTriangles();
}
BENCHMARK_REGISTER_F(Meshes, BoundingTree)->Apply(AllMeshes)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Meshes, MassProperties)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    // The operation is made once and run again and again, so its construction is not timed.
    VEQDynMassPropertiesOp op(allocator_, mesh_.Get(), 1.0);
    for (auto _ : state)
        op.Run();
}
BENCHMARK_REGISTER_F(Meshes, MassProperties)->Apply(AllMeshes)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Meshes, ClosestPoint)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    // Asked for ahead of the loop, so that the first query does not pay for building the tree.
    mesh_->GetBoxTree();
    for (auto _ : state)
        benchmark::DoNotOptimize(mesh_->ComputeClosestPoint(PickPoint()));
}
BENCHMARK_REGISTER_F(Meshes, ClosestPoint)->Apply(AllMeshes)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(Meshes, Ray)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    mesh_->GetBoxTree();
    std::uniform_real_distribution<double> component(-1, 1);
    // Two diameters away from a target near the surface, a ray starts well outside the mesh.
    const double reach = 2.0 * mesh_->GetDiameter();
    int nbHits = 0;
    for (auto _ : state) {
        VEQTYV3Vector outward(component(random_), component(random_), component(random_));
        outward.Normalize();
        const VEQTYV3Vector target = PickPoint();
        // The ray runs from outside back through the target. As the target is shifted off the
        // surface, the ray can miss, so the share of hits is reported too.
        nbHits += CastRay(*mesh_, {target + reach * outward, -outward}, 1e-9).has_value();
    }
    state.counters["hits"] = benchmark::Counter(nbHits, benchmark::Counter::kAvgIterations);
}
BENCHMARK_REGISTER_F(Meshes, Ray)->Apply(AllMeshes)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(Meshes, Immersion)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    VEQDynWetBodyOp immersion(allocator_, *mesh_);
    immersion.SetPlaneParameters({}, {0, 0, 1});
    // One run ahead of the loop keeps the cost of a first run out of the timing.
    immersion.Run();
    std::uniform_real_distribution<double> component(-1, 1);
    for (auto _ : state) {
        // The plane passes through the centre of the box and is tilted anew each time, so that it
        // cuts the mesh rather than missing it.
        immersion.SetPlaneParameters(mesh_->GetBoxCentre(),
                                     {component(random_), component(random_), component(random_)});
        immersion.Run();
    }
}
BENCHMARK_REGISTER_F(Meshes, Immersion)->Apply(AllMeshes)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(Meshes, PrepareSupportPoints)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    std::vector<int> vertices(source_.vertices.size());
    for (std::size_t i = 0; i < vertices.size(); ++i)
        vertices[i] = static_cast<int>(i);
    for (auto _ : state) {
        // Must come first in each pass, or the later ones would find the work already done.
        mesh_->SetDeforming(false);  // forgets what is prepared
        mesh_->SetConvex(true);
        mesh_->OptimizeSupportMapping();
    }
    state.counters["candidates"] = mesh_->GetAverageEfficiency();
}
BENCHMARK_REGISTER_F(Meshes, PrepareSupportPoints)->Apply(AllMeshes)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(Meshes, SupportPoint)(benchmark::State& state) {
    mesh_ = source_.Make(allocator_);
    // Set for every kind, the torus and the comb included: the farthest point in a direction is
    // the same for a shape and its convex hull.
    mesh_->SetConvex(true);
    mesh_->OptimizeSupportMapping();
    // One object serves all the queries, so what a call leaves in it is there for the next.
    VEQDynSupportMappingData support;
    for (auto _ : state)
        benchmark::DoNotOptimize(mesh_->GetSupportPoint(PickPoint(), support));
}
BENCHMARK_REGISTER_F(Meshes, SupportPoint)->Apply(AllMeshes)->Unit(benchmark::kNanosecond);

}  // namespace
