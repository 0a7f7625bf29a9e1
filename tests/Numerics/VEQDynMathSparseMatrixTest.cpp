/*
 * Runs the sparse matrix through its life: filling, multiplying, factorizing, solving, changing,
 * writing and reading. Solutions are compared with those of the dense matrix or multiplied back to
 * the right side. The tests fill a matrix first, factorize it and then call the direct solver, and
 * after a change of values they factorize again. Generated grids, spring chains and tied bodies
 * supply regular, badly scaled and singular cases from fixed seeds.
 */
#include "Numerics/VEQDynMathSparseMatrix.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <random>
#include <thread>

#include "Numerics/VEQDynMathDenseMatrix.h"
#include "tests/Support/TextFile.h"

namespace {

enum class Kind { General, Symmetric, PositiveDefinite };
// GoogleTest finds this function by argument-dependent lookup when it prints a parameter, so it
// has to stay in the namespace of Kind.
void PrintTo(Kind kind, std::ostream* out) {
    *out << (kind == Kind::General ? "general" : kind == Kind::Symmetric ? "symmetric" : "positive definite");
}

/// Springs between the neighbours of an n × n grid; the symmetric kind holds a constraint on every third node in place
/// of its stiffness, hence zeros on the diagonal.
VEQDynMathSparseMatrix GridMatrix(int n, Kind kind, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> stiffness(0.5, 1.5);
    // Five entries per node are enough: the diagonal and, for the general kind, two entries for
    // each of at most two forward neighbours. The symmetric kinds need three at most.
    VEQDynMathSparseMatrix m(n * n, n * n, 5 * n * n, kind != Kind::General, kind == Kind::PositiveDefinite);
    for (int i = 0; i < n * n; ++i) {
        // A node has at most four neighbours with a stiffness below 1.5 each, so the other entries
        // of a row sum to less than 6 in size. A diagonal of 7 outweighs them, which makes the
        // symmetric matrix positive definite. Lowering it could break that.
        m.AddValue(i, i, kind == Kind::Symmetric && i % 3 == 2 ? 0.0 : 7.0, VEQDynIMatrix::Append);
        for (const int j : {i + 1, i + n}) {
            // Skips neighbours below the last grid row and the false link from the end of one row
            // to the start of the next. With n = 5, node 4 is not tied to node 5.
            if (j >= n * n || (j == i + 1 && j % n == 0)) continue;
            // As j > i, this fills the lower triangle, and for the symmetric kinds the one entry
            // stands for both places. The general kind gets a second entry of opposite sign, so it
            // differs from its transpose. No place comes up twice, so appending leaves no
            // duplicates.
            m.AddValue(j, i, -stiffness(random), VEQDynIMatrix::Append);
            if (kind == Kind::General) m.AddValue(i, j, stiffness(random), VEQDynIMatrix::Append);
        }
    }
    return m;
}

VEQDynMathDenseVector RandomVector(int n) {
    // The fixed seed gives equal vectors for equal sizes, so separate calls can be compared.
    std::mt19937 random(7);
    std::normal_distribution<double> normal;
    VEQDynMathDenseVector v(n);
    for (int i = 0; i < n; ++i)
        v[i] = normal(random);
    return v;
}

double Distance(const VEQDynMathDenseVector& a, const VEQDynMathDenseVector& b) {
    double largest = a.GetSize() == b.GetSize() ? 0 : 1e300;
    for (int i = 0; i < a.GetSize(); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

class SparseMatrixKinds : public testing::TestWithParam<std::tuple<int, Kind>> {};

TEST_P(SparseMatrixKinds, MultipliesAndSolvesLikeTheDenseMatrix) {
    const auto [n, kind] = GetParam();
    VEQDynMathSparseMatrix sparse = GridMatrix(n, kind);
    VEQDynMathDenseMatrix dense(static_cast<const VEQDynIMatrix&>(sparse));
    EXPECT_EQ(VEQDynMathDenseMatrix(sparse), dense);
    const int size = n * n;
    const VEQDynMathDenseVector b = RandomVector(size);
    VEQDynMathDenseVector x(size), expected(size);
    // Compressing lasts, so the plain form has to be multiplied first. The factorization below
    // then starts from the compressed form.
    for (const bool compressed : {false, true}) {
        if (compressed) sparse.Compress();
        for (const bool transpose : {false, true}) {
            ASSERT_TRUE(sparse.Multiply(b, x, transpose));
            ASSERT_TRUE(dense.Multiply(b, expected, transpose));
            EXPECT_LT(Distance(x, expected), 1e-13);
        }
    }
    ASSERT_TRUE(dense.DirectSolve(b, expected));
    EXPECT_GT(sparse.Factorize(nullptr), 0);
    ASSERT_TRUE(sparse.DirectSolve(b, x, 2));
    EXPECT_LT(Distance(x, expected), 1e-12);

    VEQDynMathDenseMatrix columns(size, 2), solution(size, 2);
    columns.SetColumn(0, b);
    // The solution of the first system serves as a second right side, so that the columns differ
    // and a mix-up would show in column 0.
    columns.SetColumn(1, expected);
    ASSERT_TRUE(sparse.DirectSolve(columns, solution));
    solution.CopyColumn(0, x);
    EXPECT_LT(Distance(x, expected), 1e-12);
    if (kind == Kind::General) return;

    // The order receives one index for each row, so the buffer needs room for all of them.
    std::vector<int> order(static_cast<std::size_t>(size));
    sparse.Reorder(order.data());
    VEQDynMathSparseMatrix copy = sparse;
    // A copy takes over the entries but does not count as factorized, even though its source is.
    // It has to be factorized before it can solve.
    EXPECT_FALSE(copy.IsFactorized());
    EXPECT_GT(copy.Factorize(order.data()), 0);
    ASSERT_TRUE(copy.DirectSolve(b, x));
    EXPECT_LT(Distance(x, expected), 1e-12);
}

// Four sizes and three kinds make twelve runs. Side 1 leaves a single diagonal entry without
// neighbours, and side 16 gives 256 unknowns.
INSTANTIATE_TEST_SUITE_P(Sizes, SparseMatrixKinds,
                         testing::Combine(testing::Values(1, 2, 5, 16),
                                          testing::Values(Kind::General, Kind::Symmetric, Kind::PositiveDefinite)));

TEST(SparseMatrix, FillReducingOrderKeepsTheFactorsSparse) {
    VEQDynMathSparseMatrix m = GridMatrix(30, Kind::PositiveDefinite), copy = m;
    std::vector<int> asGiven(900);
    for (int i = 0; i < 900; ++i)
        asGiven[static_cast<std::size_t>(i)] = i;
    // The identity order keeps the rows as given, whereas null leaves the choice to the matrix.
    // Both hold the same entries, so the returned figures differ by the order alone.
    EXPECT_LT(m.Factorize(nullptr), 0.6 * copy.Factorize(asGiven.data()));
}

TEST(SparseMatrix, RefillsTenThousandTimesInFlatMemory) {
    for (const Kind kind : {Kind::General, Kind::Symmetric, Kind::PositiveDefinite}) {
        VEQDynMathSparseMatrix m = GridMatrix(4, kind);
        const VEQDynMathSparseMatrix original = m;
        VEQDynMathDenseVector b = RandomVector(16), x(16);
        std::size_t before = 0;
        for (int round = 0; round < 10000; ++round) {
            // Odd rounds set the matrix up anew and even rounds only empty it, so both ways of
            // reuse are measured. The capacity of 80 is that of the 4 × 4 grid, 5 · 16.
            if (round % 2) m.Init(16, 16, 80, kind != Kind::General, kind == Kind::PositiveDefinite);
            m.Empty(false);
            for (int k = 0; k < original.GetNbEntries(); ++k) {
                int i, j;
                double value;
                original.GetValue(k, i, j, value);
                // Values are added to what is there, so the emptying above must leave nothing
                // behind. The factor runs from 1 to 5 and changes the values from round to round
                // without making the matrix singular.
                m.AddValue(i, j, value * (1 + round % 5), VEQDynIMatrix::Add);
            }
            ASSERT_TRUE(m.Factorize());
            ASSERT_TRUE(m.DirectSolve(b, x));
            // Measured after a hundred rounds, so that buffers kept from the first ones don't
            // count as growth. A leak of 16 bytes in each later round would come to about 158,000
            // bytes, far above the 10,000 allowed.
            if (round == 100) before = mallinfo2().uordblks;
        }
        EXPECT_LT(mallinfo2().uordblks, before + 10000);
    }
}

TEST(SparseMatrix, SolvesOnSeveralThreadsAtOnce) {
    const VEQDynMathDenseVector b = RandomVector(400);
    std::vector<VEQDynMathDenseVector> solutions(4, b);
    std::vector<std::thread> threads;
    for (VEQDynMathDenseVector& x : solutions) {
        // Each thread writes to its own vector and builds its own matrices; b is shared but only
        // read. The vector of solutions must not grow while threads run, as that would invalidate
        // their references.
        threads.emplace_back([&x, &b] {
            for (int round = 0; round < 20; ++round) {
                VEQDynMathSparseMatrix m = GridMatrix(20, round % 2 ? Kind::Symmetric : Kind::PositiveDefinite);
                m.Factorize();
                m.DirectSolve(b, x);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    for (const VEQDynMathDenseVector& x : solutions)
        EXPECT_EQ(x, solutions[0]);
}

TEST(SparseMatrix, RefusesASingularMatrixAndRecovers) {
    for (const Kind kind : {Kind::General, Kind::Symmetric, Kind::PositiveDefinite}) {
        VEQDynMathSparseMatrix m(2, 2, 4, kind != Kind::General, kind == Kind::PositiveDefinite);
        // Row 1 stays empty, hence singular. With 3 added at (1,1) later, the system reads 3 ·
        // x[1] = 3.
        m.AddValue(0, 0, 1, VEQDynIMatrix::Add);
        VEQDynMathDenseVector b(2), x(2);
        b[0] = b[1] = 3;
        // With an order argument, failure is reported as −1, and without one as false.
        EXPECT_EQ(m.Factorize(nullptr), -1);
        EXPECT_FALSE(m.Factorize());
        EXPECT_FALSE(m.DirectSolve(b, x));
        EXPECT_EQ(x, VEQDynMathDenseVector(2));
        m.AddValue(1, 1, 3, VEQDynIMatrix::Add);
        ASSERT_TRUE(m.Factorize());
        ASSERT_TRUE(m.DirectSolve(b, x));
        EXPECT_DOUBLE_EQ(x[1], 1);
    }
}

/// Bodies from heavy to tiny, tied by two constraints. The second repeats the first but for a share of its own.
VEQDynMathSparseMatrix TiedBodies(double ownShare, Kind kind) {
    std::mt19937 random(2);
    std::normal_distribution<double> normal;
    const int n = 40;
    VEQDynMathSparseMatrix m(n + 2, n + 2, 10 * n, kind == Kind::Symmetric, false);
    for (int i = 0; i < n; ++i) {
        // With a share of 0 the second constraint is a multiple of the first and the matrix is
        // singular. The determinant goes with the square of the share, so 1e-5 leaves only 1e-10
        // of it, which must still pass as regular.
        const double first = normal(random), second = 0.3 * first + ownShare * normal(random);
        // The integer division groups the bodies by four: the exponent falls from 3 for i = 0 to
        // −6 for i = 39.
        m.SetValue(i, i, std::pow(10.0, 3 - i / 4));
        for (const auto& [row, entry] : {std::pair(n, first), std::pair(n + 1, second)}) {
            m.SetValue(i, row, entry);
            m.SetValue(row, i, entry);
        }
    }
    return m;
}

/// Springs of all strengths in a row, held at one end.
VEQDynMathSparseMatrix HeldSprings(double hold) {
    const int n = 40;
    VEQDynMathSparseMatrix m(n, n, 2 * n, true, true);
    // Without this hold each row sums to zero, so shifting all nodes together costs nothing and
    // the matrix is singular.
    m.AddValue(0, 0, hold, VEQDynIMatrix::Add);
    for (int i = 1; i < n; ++i) {
        const double stiffness = std::exp(3 * std::sin(i));
        // Inner nodes collect the stiffness of two springs, so the diagonal has to be added up and
        // not set.
        m.AddValue(i - 1, i - 1, stiffness, VEQDynIMatrix::Add);
        m.AddValue(i, i, stiffness, VEQDynIMatrix::Add);
        m.SetValue(i, i - 1, -stiffness);
    }
    return m;
}

TEST(SparseMatrix, TellsSmallPivotsFromRoundingErrors) {
    for (const double own : {1.0, 1e-5, 0.0}) {
        EXPECT_EQ(TiedBodies(own, Kind::General).Factorize(), own > 0) << own;
        EXPECT_EQ(TiedBodies(own, Kind::Symmetric).Factorize(), own > 0) << own;
        EXPECT_EQ(HeldSprings(own).Factorize(), own > 0) << own;
    }
}

TEST(SparseMatrix, KeepsOneEntryForEachPlace) {
    VEQDynMathSparseMatrix m(4, 4, 2, true, false);
    m.AddValue(3, 1, 5, VEQDynIMatrix::Add);
    // In a symmetric matrix (1,3) and (3,1) are one place, so 5 and 2 add up to 7 in a single
    // entry.
    m.AddValue(1, 3, 2, VEQDynIMatrix::Add);
    EXPECT_EQ(m.GetValue(1, 3), 7);
    EXPECT_EQ(m.GetValue(3, 1), 7);
    m.SetValue(3, 1, 4);
    EXPECT_EQ(m.GetValue(1, 3), 4);
    EXPECT_EQ(m.GetNbEntries(), 1);
    m.AddValue(0, 0, 1, VEQDynIMatrix::Add);
    m.AddValue(2, 2, 1, VEQDynIMatrix::Add);  // no room left
    EXPECT_EQ(m.GetNbEntries(), 2);
    EXPECT_EQ(m.GetValue(2, 2), 0);
    m.Transpose();
    EXPECT_EQ(m.GetValue(1, 3), 4);
    m.Empty(true);
    EXPECT_EQ(m.GetNbEntries(), 2);
    // Emptying with true puts ones on the diagonal, as far as there is room: with a capacity of 2,
    // only the first two of four fit.
    EXPECT_EQ(m.GetValue(1, 1), 1);
    EXPECT_FALSE(m.Init(-1, 2, 3, false, false));
    EXPECT_FALSE(m.Init(2, 2, -3, false, false));
    EXPECT_FALSE(m.Init(2, 3, 3, true, false));
    // A refused set-up leaves the matrix with the entries it had.
    EXPECT_EQ(m.GetNbEntries(), 2);
}

TEST(SparseMatrix, UsesNewValuesAfterEveryChange) {
    VEQDynMathSparseMatrix m(2, 2, 4, false, false);
    m.AddValue(0, 0, 1, VEQDynIMatrix::Add);
    m.AddValue(1, 0, 1, VEQDynIMatrix::Add);
    m.AddValue(1, 1, 2, VEQDynIMatrix::Add);
    // The changes build on each other: [1 0; 1 2] becomes [2 0; 2 4], then [2 2; 0 4], then [2 2;
    // 5 4] and at last the identity. Each stage is regular, so both factorizations have to
    // succeed.
    const std::pair<const char*, void (*)(VEQDynMathSparseMatrix&)> changes[] = {
        {"Scale", [](auto& a) { a.Scale(2); }},
        {"Transpose", [](auto& a) { a.Transpose(); }},
        {"AddValue", [](auto& a) { a.AddValue(1, 0, 5, VEQDynIMatrix::Add); }},
        {"Empty", [](auto& a) { a.Empty(true); }},
    };
    for (const auto& [name, change] : changes) {
        ASSERT_TRUE(m.Factorize());
        change(m);
        ASSERT_TRUE(m.Factorize());
        const VEQDynMathDenseVector b = RandomVector(2);
        VEQDynMathDenseVector x(2), back(2);
        ASSERT_TRUE(m.DirectSolve(b, x));
        VEQDynMathDenseMatrix(static_cast<const VEQDynIMatrix&>(m)).Multiply(x, back, false);
        EXPECT_LT(Distance(back, b), 1e-14) << name;
    }
}

TEST(SparseMatrix, SolvesWithItsTriangles) {
    // The plain symmetric kind is left out, as its zeros on the diagonal leave triangles that
    // can't be solved.
    for (const Kind kind : {Kind::General, Kind::PositiveDefinite}) {
        VEQDynMathSparseMatrix m = GridMatrix(4, kind);
        const VEQDynMathDenseVector b = RandomVector(16);
        for (const bool lower : {false, true}) {
            VEQDynMathSparseMatrix triangle(16, 16, 256, false, false);
            for (int i = 0; i < 16; ++i) {
                // The lower triangle takes columns 0 to i and the upper one columns i to 15; the
                // diagonal belongs to both.
                for (int j = lower ? 0 : i; j <= (lower ? i : 15); ++j) {
                    if (m.GetValue(i, j) != 0) triangle.SetValue(i, j, m.GetValue(i, j));
                }
            }
            for (const bool transpose : {false, true}) {
                VEQDynMathDenseVector x(16), back(16);
                ASSERT_TRUE(m.TriangularSolve(b, x, lower, transpose));
                triangle.Multiply(x, back, transpose);
                EXPECT_LT(Distance(back, b), 1e-14);
            }
            triangle.Compress();
            VEQDynMathDenseVector x(16), back(16);
            // Forward substitution suits the lower triangle and backward substitution the upper.
            // Both get raw buffers, so x must have its full size beforehand.
            if (lower)
                triangle.ForwardSubstitution(x.GetBuffer(), b.GetBuffer());
            else
                triangle.BackwardSubstitution(x.GetBuffer(), b.GetBuffer());
            triangle.Multiply(x, back, false);
            EXPECT_LT(Distance(back, b), 1e-14);
        }
    }
    VEQDynMathSparseMatrix gap(2, 2, 2, false, false);
    gap.SetValue(0, 0, 1);
    VEQDynMathDenseVector b(2), x;
    EXPECT_FALSE(gap.TriangularSolve(b, x, true, false));
}

TEST(SparseMatrix, ReadsWhatItWroteAndRefusesDamagedFiles) {
    VEQDynMathSparseMatrix m(3, 3, 4, true, false);
    for (int i = 0; i < 3; ++i)
        m.SetValue(i, i, i + 1);
    // The one stored entry is written as two, (1,3) and (3,1), with indices counted from 1. Four
    // entries thus become five in the file and in the matrix read back.
    m.SetValue(0, 2, -0.5);
    EXPECT_EQ(TextWrittenBy([&](std::FILE* file) { m.WriteMatrix("M", file, 1); }),
              "%%MatrixMarket matrix coordinate real general\n3 3 5\n1 1 1.000000\n2 2 2.000000\n3 3 3.000000\n"
              "1 3 -0.500000\n3 1 -0.500000\n");
    const std::string text = TextWrittenBy([&](std::FILE* file) { m.WriteMatrix("M", file, 0); });
    EXPECT_EQ(text, "M := Matrix(3,3,{(1,1)=1,(2,2)=2,(3,3)=3,(1,3)=-0.5,(3,1)=-0.5,},storage=sparse);\n");
    VEQDynMathSparseMatrix read;
    EXPECT_TRUE(read.ReadMatrix(FileWith(text).get()));
    EXPECT_EQ(VEQDynMathDenseMatrix(read), VEQDynMathDenseMatrix(m));

    // The cuts fall before the sizes, after the place of the second entry and before the closing
    // brace. A refused file must leave the five entries read earlier.
    for (const std::string& damaged :
         {std::string(), text.substr(0, 12), text.substr(0, 30), text.substr(0, text.find('}')),
          std::string("M := Matrix(-1,3,{},storage=sparse);")}) {
        EXPECT_FALSE(read.ReadMatrix(FileWith(damaged).get())) << damaged;
        EXPECT_EQ(read.GetNbEntries(), 5);
    }
    // Indices in the file start at 1, so 0 and 100000 lie outside and both entries are skipped.
    // The size would ask for 1e10 values in dense form.
    EXPECT_TRUE(read.ReadMatrix(FileWith("M := Matrix(99999,99999,{(1,1)=1,(0,5)=1,(5,100000)=1,},").get()));
    EXPECT_EQ(read.GetNbEntries(), 1);
    read.SetValue(99998, 99998, 2);
    EXPECT_EQ(read.GetValue(99998, 99998), 2);
}

}  // namespace
