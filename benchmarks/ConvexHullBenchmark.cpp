/*
 * Times the convex hull of random points, filling a ball or lying on its surface, for up to a
 * million points.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "GeometryOps/Bounds/ConvexHull.h"

namespace {

/// Points in a ball, or all of them on its surface.
void Hull(benchmark::State& state, bool onSurface) {
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    std::uniform_real_distribution<double> number(0, 1);
    std::vector<VEQTYV3Vector> points(state.range(0));
    for (VEQTYV3Vector& p : points) {
        p = {normal(random), normal(random), normal(random)};
        // The volume within a radius grows with its cube, so the cube root spreads the points
        // evenly: a number of 0.125 gives radius 0.5, and an eighth of the points lie within it.
        p *= (onSurface ? 1.0 : std::cbrt(number(random))) / p.Norm();
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(ComputeConvexHull(points));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
void HullOfBall(benchmark::State& state) {
    Hull(state, false);
}
void HullOfSphere(benchmark::State& state) {
    Hull(state, true);
}
BENCHMARK(HullOfBall)->Arg(1000)->Arg(30000)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(HullOfSphere)->Arg(1000)->Arg(30000)->Arg(1000000)->Unit(benchmark::kMillisecond);

}  // namespace
