/*
 * Times small numeric kernels: one bounded linear problem solved by two methods, products and an
 * inverse of six-by-six matrices, and the moving of spatial vectors and inertias to another frame.
 * The two solver benchmarks share SolveMLCP and differ only in the method they pass. The others
 * work on the constants placement and transform, so transform must stay below placement, from
 * which it is initialised.
 */
#include <benchmark/benchmark.h>

#include <random>

#include <TYVDynamics/VEQMathFullMLCPSolver.h>

#include "Numerics/VEQDynRRInertia.h"

namespace {

/// Chain of n limited joints that push each other, as their motors run against their limits.
struct LimitProblem {
    // The matrix is symmetric with ones on its diagonal and falls off with the distance from it:
    // for n = 3 the first row is 1, 0.8, 0.64. Such a matrix is positive definite, so the bounded
    // problem has exactly one solution. The fixed seed gives both methods the same q.
    explicit LimitProblem(int n) : m(n * n), q(n), lo(n), hi(n), x(n) {
        std::mt19937 random(1);
        std::uniform_real_distribution<double> number(-1, 1);
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j)
                m[i * n + j] = std::pow(0.8, std::abs(i - j));
            q[i] = 3 * number(random);
            // Even rows are bounded below by 0 and have an upper bound far out of reach, while odd
            // rows are boxed in between -0.5 and 0.5.
            lo[i] = i % 2 ? -0.5 : 0;
            hi[i] = i % 2 ? 0.5 : 1e13;
        }
    }

    std::vector<double> m, q, lo, hi, x;
};

void SolveMLCP(benchmark::State& state, MLCPSolverInfo::SolveMethod method, int maxIterations) {
    const int n = static_cast<int>(state.range(0));
    LimitProblem p(n);
    VEQMemAllocator allocator;
    VEQMathFullMLCPSolver solver(allocator, n, p.m.data(), p.lo.data(), p.hi.data(), nullptr);
    solver.SetMaxIterations(maxIterations);
    solver.SetTolerance(1e-6);
    for (auto _ : state) {
        // Each solve must start from zero, or an iterative method could begin at the answer of the
        // pass before and finish at once.
        std::fill(p.x.begin(), p.x.end(), 0.0);
        if (solver.Solve(method, MLCPSolverInfo::eAbsoluteChange, p.q.data(), p.x.data()) != MLCPSolverInfo::eSolved)
            state.SkipWithError("not solved");
    }
    // This is the count of the last solve, which stands for the others because they have the same
    // input and start.
    state.counters["iterations"] = solver.GetIterationCount();
}
void IterativeMLCP(benchmark::State& state) {
    SolveMLCP(state, MLCPSolverInfo::eProjectedGaussSeidel, 10000);
}
void PivotingMLCP(benchmark::State& state) {
    SolveMLCP(state, MLCPSolverInfo::eLemke, 10000);
}
BENCHMARK(IterativeMLCP)->Arg(50)->Arg(200)->Arg(800)->Unit(benchmark::kMicrosecond);
BENCHMARK(PivotingMLCP)->Arg(50)->Arg(200)->Arg(800)->Unit(benchmark::kMicrosecond);

const VEQTYVTransformation placement({1, 2, 3}, [] {
    VEQTYV3x3Matrix rotation;
    rotation.SetRotation({1, 2, 3}, 0.7);
    return rotation;
}());
const VEQDynRRMatrixmxn transform(placement);

void MultiplySixBySix(benchmark::State& state) {
    VEQDynRRMatrixmxn a = transform;
    for (auto _ : state) {
        // The product is fed back into the next one, so that no pass can be computed ahead of the
        // loop.
        a.MultLeftBy(transform);
        benchmark::DoNotOptimize(a);
    }
}
void MultiplyMarkedTransforms(benchmark::State& state) {
    // The loop is that of MultiplySixBySix; only the operands differ, as both come from
    // GetInverseSpatial.
    const VEQDynRRMatrixmxn inverse = transform.GetInverseSpatial();
    VEQDynRRMatrixmxn a = inverse;
    for (auto _ : state) {
        a.MultLeftBy(inverse);
        benchmark::DoNotOptimize(a);
    }
}
void MultiplySixByOne(benchmark::State& state) {
    VEQDynRRMatrixmxn column(VEQDynRRSpatialVector({1, 2, 3}, {4, 5, 6}, VEQDynRRSpatialVector::eMotion));
    for (auto _ : state) {
        column.MultLeftBy(transform);
        benchmark::DoNotOptimize(column);
    }
}
void InvertSixBySix(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(transform.GetInverse());
}
void MoveSpatialVector(benchmark::State& state) {
    VEQDynRRSpatialVector motion({1, 2, 3}, {4, 5, 6}, VEQDynRRSpatialVector::eMotion);
    for (auto _ : state) {
        motion = VEQDynRRSpatialVector::ApplyPlacement(placement, motion);
        benchmark::DoNotOptimize(motion);
    }
}
void MoveArticulatedInertia(benchmark::State& state) {
    const VEQDynRRInertia inertia(2, {1, 0, 0}, {});
    // Converted ahead of the loop, so that only the move is timed.
    const VEQDynRRArticulatedInertia articulated = inertia.GetAsArticulatedInertia();
    for (auto _ : state)
        benchmark::DoNotOptimize(VEQDynRRArticulatedInertia::ApplyPlacement(placement, articulated));
}
BENCHMARK(MultiplySixBySix);
BENCHMARK(MultiplyMarkedTransforms);
BENCHMARK(MultiplySixByOne);
BENCHMARK(InvertSixBySix);
BENCHMARK(MoveSpatialVector);
BENCHMARK(MoveArticulatedInertia);

}  // namespace
