// What the matrices cost against the same work done directly with Eigen.
#include <benchmark/benchmark.h>

#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <Eigen/SparseLU>
#include <random>
#include <vector>

#include "Numerics/VEQDynMathDenseMatrix.h"
#include "Numerics/VEQDynMathSparseMatrix.h"

namespace {

// The values travel as the second benchmark argument, so results show them as 0, 1 and 2.
enum Kind { General, Symmetric, PositiveDefinite };

// The seed is fixed, so DenseMatrix and DenseEigen get the same numbers for the same size and
// kind.
VEQDynMathDenseMatrix RandomDense(int n, int kind) {
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    VEQDynMathDenseMatrix m(n, n, kind != General, kind == PositiveDefinite);
    for (int i = 0; i < n; ++i) {
        // The symmetric kinds are written only on and above the diagonal: 6 entries instead of 9
        // for n = 3.
        for (int j = kind == General ? 0 : i; j < n; ++j)
            m(i, j) = normal(random);
        // The entries beside the diagonal have a mean size of about 0.8, so a row of them adds up
        // to roughly 0.8 n. A diagonal of 2 n outweighs that: for n = 6 it is 12 against about 4.
        if (kind == PositiveDefinite) m(i, i) = 2.0 * n;
    }
    return m;
}

void DenseMatrix(benchmark::State& state) {
    const int n = static_cast<int>(state.range(0));
    VEQDynMathDenseMatrix m = RandomDense(n, static_cast<int>(state.range(1)));
    VEQDynMathDenseVector b(n), x(n);
    b[0] = 1;
    for (auto _ : state) {
        // Adding 0.0 leaves the numbers as they were, so every pass factorizes the same matrix.
        m.AddValue(0, 0, 0.0, VEQDynIMatrix::Add);  // a new matrix, as far as it knows
        m.Factorize();
        m.DirectSolve(b, x);
        benchmark::DoNotOptimize(x[0]);
    }
}

template <class Solver>
void SolveWithEigen(benchmark::State& state, const Eigen::MatrixXd& matrix) {
    const Eigen::VectorXd b = Eigen::VectorXd::Unit(matrix.rows(), 0);
    Eigen::VectorXd x;
    // The size is given here so that the solver can allocate its storage before the timed loop.
    Solver solver(matrix.rows());
    for (auto _ : state) {
        solver.compute(matrix);
        x = solver.solve(b);
        benchmark::DoNotOptimize(x[0]);
    }
}

void DenseEigen(benchmark::State& state) {
    const int n = static_cast<int>(state.range(0)), kind = static_cast<int>(state.range(1));
    const VEQDynMathDenseMatrix m = RandomDense(n, kind);
    Eigen::MatrixXd matrix(n, n);
    for (int i = 0; i < n; ++i) {
        // Eigen's LDLT and LLT read the lower triangle by default, which RandomDense does not
        // write for the symmetric kinds. The copy therefore asks GetValue for every pair instead
        // of only the written half.
        for (int j = 0; j < n; ++j)
            matrix(i, j) = m.GetValue(i, j);
    }
    if (kind == General) return SolveWithEigen<Eigen::PartialPivLU<Eigen::MatrixXd>>(state, matrix);
    if (kind == Symmetric) return SolveWithEigen<Eigen::LDLT<Eigen::MatrixXd>>(state, matrix);
    SolveWithEigen<Eigen::LLT<Eigen::MatrixXd>>(state, matrix);
}

void DenseSizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgNames({"rows", "kind"})->Unit(benchmark::kMicrosecond);
    for (const int kind : {General, Symmetric, PositiveDefinite}) {
        for (const int rows : {6, 12, 30, 100, 300, 1000})
            benchmark->Args({rows, kind});
    }
}
BENCHMARK(DenseMatrix)->Apply(DenseSizes);
BENCHMARK(DenseEigen)->Apply(DenseSizes);

/// Springs between the neighbours of a square grid.
VEQDynMathSparseMatrix Grid(int side, int kind) {
    const int n = side * side;
    // Room for 5 n entries is enough for the general kind, which stores the diagonal and up to
    // four neighbours a row. With side 5 that is 25 + 2 * 40 = 105 entries of 125.
    VEQDynMathSparseMatrix m(n, n, 5 * n, kind != General, kind == PositiveDefinite);
    for (int i = 0; i < n; ++i) {
        // A row has at most four neighbours of size 1 or less, so 4.5 dominates it and the matrix
        // can be factorized in each of the kinds.
        m.AddValue(i, i, 4.5, VEQDynIMatrix::Append);
        for (const int j : {i + 1, i + side}) {
            // Drops neighbours beyond the grid. With side 5, cell 4 ends its row, so 5 is no
            // neighbour of it, and cell 20 has none at 25.
            if (j >= n || (j == i + 1 && j % side == 0)) continue;
            m.AddValue(i, j, -1, VEQDynIMatrix::Append);
            // The mirrored entry differs from -1, which makes the matrix unsymmetric in its values
            // though not in its pattern.
            if (kind == General) m.AddValue(j, i, -0.9, VEQDynIMatrix::Append);
        }
    }
    return m;
}

void SparseMatrix(benchmark::State& state) {
    VEQDynMathSparseMatrix m = Grid(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    VEQDynMathDenseVector b(m.GetNbRows()), x(m.GetNbRows());
    b[0] = 1;
    m.Factorize();  // the pattern is analysed once
    for (auto _ : state) {
        // Writes the value that Grid has put there, so that neither pattern nor numbers change.
        m.SetValue(0, 0, 4.5);  // a new matrix, as far as it knows
        m.Factorize();
        m.DirectSolve(b, x);
        benchmark::DoNotOptimize(x[0]);
    }
}

template <class Solver>
void SolveWithEigen(benchmark::State& state, const Eigen::SparseMatrix<double>& matrix) {
    Eigen::VectorXd b = Eigen::VectorXd::Unit(matrix.rows(), 0), x;
    Solver solver;
    // The pattern is analysed ahead of the loop, as in SparseMatrix, so that both time the numeric
    // factorization and the solve.
    solver.analyzePattern(matrix);
    for (auto _ : state) {
        solver.factorize(matrix);
        x = solver.solve(b);
        benchmark::DoNotOptimize(x[0]);
    }
}

void SparseEigen(benchmark::State& state) {
    const VEQDynMathSparseMatrix m = Grid(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    std::vector<Eigen::Triplet<double>> entries;
    for (int k = 0; k < m.GetNbEntries(); ++k) {
        int i, j;
        double value;
        m.GetValue(k, i, j, value);
        entries.emplace_back(i, j, value);
        // Symmetric matrices hold one half only, and Eigen needs the other too. The diagonal must
        // not be mirrored, because setFromTriplets adds up duplicates and 4.5 would become 9.
        if (m.IsSymmetric() && i != j) entries.emplace_back(j, i, value);
    }
    Eigen::SparseMatrix<double> matrix(m.GetNbRows(), m.GetNbRows());
    matrix.setFromTriplets(entries.begin(), entries.end());
    if (m.IsPositiveDefinite())
        SolveWithEigen<Eigen::SimplicialLLT<Eigen::SparseMatrix<double>>>(state, matrix);
    else
        SolveWithEigen<Eigen::SparseLU<Eigen::SparseMatrix<double>>>(state, matrix);
}

void SparseSizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgNames({"side", "kind"})->Unit(benchmark::kMicrosecond);
    for (const int kind : {General, Symmetric, PositiveDefinite}) {
        // The matrices have the square of this as rows: 25, 400 and 6,400.
        for (const int side : {5, 20, 80})
            benchmark->Args({side, kind});
    }
}
BENCHMARK(SparseMatrix)->Apply(SparseSizes);
BENCHMARK(SparseEigen)->Apply(SparseSizes);

}  // namespace
