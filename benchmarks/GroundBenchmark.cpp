/*
 * Times the contacts of single bodies with a large height field, always at the same hilltop.
 * Collide lets a body down onto the field, which is built once and shared, and runs the operator
 * again and again at that one placement.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "../tests/Support/TestMeshes.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynSphere.h"

// Bodies half a metre wide that have sunk in by 1 mm, on a hilltop in a field of a million cells, 10 cm wide each.

namespace {

VEQMemAllocator& allocator = *VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);

const VEQDynHeightField& GetHills() {
    // Built at the first call and kept for the others, so its million heights are computed once.
    static const auto* const field = [] {
        constexpr int n = 1001;
        std::vector<double> heights;
        for (int j = 0; j < n; ++j) {
            for (int i = 0; i < n; ++i)
                heights.push_back(std::sin(0.05 * i) * std::cos(0.03 * j));
        }
        return new (allocator) VEQDynHeightField(allocator, n, n, 50.0, 50.0, heights.data());
    }();
    return *field;
}

// `height` is the distance from the body's centre to its lowest point.
void Collide(benchmark::State& state, const VEQDynShape& shape, double height) {
    const VEQDynHeightField& hills = GetHills();
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, shape, hills);
    // The point lies 94.5 cells along x and 104.9 along y. There sin(4.725) and cos(3.147) are
    // both close to -1, so their product is close to 1, the top of a hill.
    op->SetPlacements({{-40.55, -39.51, hills.InterpolateHeight(-40.55, -39.51, 0.0) + height - 0.001}, {}}, {});
    for (auto _ : state) {
        op->Run();
        benchmark::DoNotOptimize(op->GetContacts().data());
    }
    state.counters["contacts"] = static_cast<double>(op->GetContacts().size());
}

template <class Shape, class... Arguments>
const VEQDynShape& Make(Arguments... arguments) {
    return *new (allocator) Shape(allocator, arguments...);
}

void BM_BallOnHills(benchmark::State& state) {
    Collide(state, Make<VEQDynSphere>(0.25), 0.25);
}
void BM_BoxOnHills(benchmark::State& state) {
    Collide(state, Make<VEQDynBox>(0.25, 0.25, 0.25), 0.25);
}
void BM_CapsuleOnHills(benchmark::State& state) {
    // Half the length, 0.25, plus the radius of the cap, 0.1, make 0.35.
    Collide(state, Make<VEQDynCapsule>(0.25, 0.1, 0.1), 0.35);
}
void BM_CylinderOnHills(benchmark::State& state) {
    Collide(state, Make<VEQDynCylinder>(0.25, 0.25), 0.25);
}
void BM_MeshOnHills(benchmark::State& state) {
    const auto mesh = TestMesh::Sphere(0.25, static_cast<int>(state.range(0))).Make(allocator);
    Collide(state, *mesh, 0.25);
}
BENCHMARK(BM_BallOnHills);
BENCHMARK(BM_BoxOnHills);
BENCHMARK(BM_CapsuleOnHills);
BENCHMARK(BM_CylinderOnHills);
BENCHMARK(BM_MeshOnHills)->Arg(500)->Arg(50000);

}  // namespace
