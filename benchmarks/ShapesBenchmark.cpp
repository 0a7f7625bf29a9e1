/*
 * Times three queries on collision shapes through the base class: the support point, the
 * axis-aligned box and the bounds along 13 axes. MakeShape turns the benchmark argument into a
 * shape, MakePlacement moves it off the origin and turns it, and MakeDirections supplies unit
 * vectors for the first and last query. All of this is prepared before the timed loop, so only the
 * query and the handling of its result are measured.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynSphere.h"

// Questions that the collision loops ask of every shape, through the base class.

namespace {

VEQMemAllocator& allocator = *VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);

// The allocator is used twice: by placement new for the shape's own memory, and by the constructor
// as its first argument. Adopt takes the new object at once, so no caller handles a raw pointer.
template <class Shape, class... Arguments>
VEQDynRef<VEQDynShape> Make(Arguments... arguments) {
    return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, arguments...));
}

// Any kind without a case of its own ends in the default branch and gives the compound, not just
// eCompound.
VEQDynRef<VEQDynShape> MakeShape(int kind) {
    switch (kind) {
        case eSphere:
            return Make<VEQDynSphere>(1.0);
        case eBox:
            return Make<VEQDynBox>(1.0, 2.0, 3.0);
        case eCylinder:
            return Make<VEQDynCylinder>(1.0, 0.5);
        case eCapsule:
            return Make<VEQDynCapsule>(1.0, 0.5, 0.3);
        default: {
            const auto compound = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
            // Ten boxes stand at x = 0 to 9, each turned by the same four numbers, whose length is
            // 1 (0.36 + 0.64). The reference from MakeShape ends with the statement, so afterwards
            // a part lives on only through the compound.
            for (int i = 0; i < 10; ++i)
                compound->AddPart(MakeShape(eBox).Get(), i, 0, 0, {0.6, 0.8, 0, 0}, nullptr);
            return VEQDynRef<VEQDynShape>(compound);
        }
    }
}

// The fixed seed makes runs comparable. Three independent normal coordinates, once normalised,
// spread evenly over the sphere; uniform coordinates would crowd towards the corners of a cube.
std::vector<VEQTYV3Vector> MakeDirections() {
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    std::vector<VEQTYV3Vector> directions(1024);
    for (VEQTYV3Vector& direction : directions) {
        direction = {normal(random), normal(random), normal(random)};
        direction.Normalize();
    }
    return directions;
}

VEQTYVTransformation MakePlacement() {
    VEQTYV3x3Matrix rotation;
    rotation.SetRotation({1, 2, 3}, 0.7);
    return {{1, 2, 3}, rotation};
}

void SupportPoint(benchmark::State& state) {
    const auto shape = MakeShape(static_cast<int>(state.range(0)));
    const auto directions = MakeDirections();
    const VEQTYVTransformation placement = MakePlacement();
    VEQDynSupportMappingData record;
    for (std::size_t i = 0; auto _ : state) {
        // The index wraps after 1024 directions, so successive calls ask for different points
        // instead of repeating one.
        shape->SupportMapping(placement.GetMatrix(), directions[i++ % directions.size()], record);
        benchmark::DoNotOptimize(record);
    }
}
BENCHMARK(SupportPoint)->Arg(eSphere)->Arg(eBox)->Arg(eCylinder)->Arg(eCapsule);

void AlignedBox(benchmark::State& state) {
    const auto shape = MakeShape(static_cast<int>(state.range(0)));
    const VEQTYVTransformation placement = MakePlacement();
    VEQDynAABB box;
    for (auto _ : state) {
        shape->ComputeAABB(placement, box);
        benchmark::DoNotOptimize(box);
    }
}
BENCHMARK(AlignedBox)->Arg(eSphere)->Arg(eBox)->Arg(eCylinder)->Arg(eCapsule)->Arg(eCompound);

void PolytopeOf13Axes(benchmark::State& state) {
    const auto shape = MakeShape(static_cast<int>(state.range(0)));
    const auto directions = MakeDirections();
    const VEQTYVTransformation placement = MakePlacement();
    VEQDynKDOP kdop;
    for (auto _ : state) {
        // Takes the first 13 of the 1024 directions as axes, the same ones in each iteration.
        shape->ComputeKDOP(placement, std::span(directions).first(13), 100.0, kdop);
        benchmark::DoNotOptimize(kdop);
    }
}
BENCHMARK(PolytopeOf13Axes)->Arg(eSphere)->Arg(eBox)->Arg(eCylinder)->Arg(eCapsule)->Arg(eCompound);

}  // namespace
