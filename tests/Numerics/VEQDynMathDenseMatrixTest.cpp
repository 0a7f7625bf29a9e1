/*
 * Checks dense matrices that factorize, solve, invert and decompose by way of LAPACK. Random
 * matrices of three kinds are built with fixed seeds, and the results are judged by residuals with
 * bounds relative to the norms. Other tests watch the state kept between calls: factors must go
 * when entries change, symmetric entries are stored once, and refused operations leave their
 * operands alone. The last two look at the process itself, at the error handler of LAPACK and at
 * the threads of the BLAS library.
 */
#include "Numerics/VEQDynMathDenseMatrix.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <limits>
#include <random>
#include <thread>

#include "Support/VEQTYVMatrix.h"
#include "tests/Support/TextFile.h"

namespace {

enum class Kind { General, Symmetric, PositiveDefinite };
void PrintTo(Kind kind, std::ostream* out) {
    *out << (kind == Kind::General ? "general" : kind == Kind::Symmetric ? "symmetric" : "positive definite");
}

/// Regular matrix of the kind with entries of order one. A symmetric one has zeros on its diagonal where it can.
VEQDynMathDenseMatrix RandomMatrix(int n, Kind kind, std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQDynMathDenseMatrix m(n, n, kind != Kind::General, kind == Kind::PositiveDefinite);
    for (int i = 0; i < n; ++i) {
        // The symmetric kinds are written from the diagonal on to the right only, since one entry
        // stands for both sides.
        for (int j = kind == Kind::General ? 0 : i; j < n; ++j)
            m(i, j) = normal(random);
        // Zeros on the diagonal rule out elimination with single pivots from it. A lone zero would
        // be singular, so size 1 gets a 1.
        if (kind == Kind::Symmetric) m(i, i) = n == 1 ? 1.0 : 0.0;
        // Entries beside the diagonal are about 0.8 in size on average, so 2n outweighs the rest
        // of its row and makes the matrix positive definite.
        if (kind == Kind::PositiveDefinite) m(i, i) = 2.0 * n;
    }
    return m;
}

VEQDynMathDenseMatrix RandomColumns(int rows, int columns, std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQDynMathDenseMatrix m(rows, columns);
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < columns; ++j)
            m(i, j) = normal(random);
    }
    return m;
}

double Norm(const VEQDynMathDenseMatrix& m) {
    return std::sqrt(m.GetFrobeniusNormSquare());
}

double Norm(const VEQDynMathDenseVector& v) {
    double sum = 0;
    for (int i = 0; i < v.GetSize(); ++i)
        sum += v[i] * v[i];
    return std::sqrt(sum);
}

class DenseMatrixKinds : public testing::TestWithParam<std::tuple<int, Kind>> {};

TEST_P(DenseMatrixKinds, SolvesAndInvertsToRounding) {
    const auto [n, kind] = GetParam();
    // Seeding with the size makes each case independent of the others and repeatable by itself.
    std::mt19937 random(static_cast<unsigned>(n));
    VEQDynMathDenseMatrix a = RandomMatrix(n, kind, random);
    // Inverse writes its result over a, so the checks need a copy of the matrix.
    const VEQDynMathDenseMatrix original = a;
    ASSERT_TRUE(a.Factorize());

    // Bounds the residual instead of the error: a stable solution keeps the residual at rounding
    // level even when the matrix is badly conditioned and x itself is less exact.
    const double rounding = 1e-15 * n * Norm(a);
    const VEQDynMathDenseMatrix b = RandomColumns(n, 5, random);
    VEQDynMathDenseMatrix x(n, 5);
    ASSERT_TRUE(a.DirectSolve(b, x));
    EXPECT_LE(Norm(original * x - b), rounding * Norm(x));

    VEQDynMathDenseVector column(n), y;
    // y is left without a size on purpose; DirectSolve has to give it one.
    b.CopyColumn(3, column);
    ASSERT_TRUE(a.DirectSolve(column, y));
    EXPECT_LE(Norm(original * y - column), rounding * Norm(y));
    ASSERT_TRUE(a.DirectSolve(column, column));  // in place
    // Solving in place must give the very same numbers, not just close ones.
    EXPECT_EQ(column, y);

    ASSERT_TRUE(a.Inverse());
    EXPECT_EQ(a.IsSymmetric(), kind != Kind::General);
    VEQDynMathDenseMatrix identity(n, n);
    for (int i = 0; i < n; ++i)
        identity(i, i) = 1;
    EXPECT_LE(Norm(original * a - identity), rounding * Norm(a));
}

INSTANTIATE_TEST_SUITE_P(Sizes, DenseMatrixKinds,
                         testing::Combine(testing::Values(1, 2, 3, 7, 8, 9, 17, 32, 61, 130, 530),
                                          testing::Values(Kind::General, Kind::Symmetric, Kind::PositiveDefinite)));

TEST(DenseMatrix, GivesTheLeastSolutionOfARedundantSystem) {
    std::mt19937 random(5);
    for (const int n : {2, 3, 6, 20, 90}) {
        for (const Kind kind : {Kind::General, Kind::Symmetric, Kind::PositiveDefinite}) {
            SCOPED_TRACE(testing::Message() << n << " rows of kind " << static_cast<int>(kind));
            // A = F D Fᵀ with one column less than rows: singular, as with one redundant constraint.
            const VEQDynMathDenseMatrix f = RandomColumns(n, n - 1, random);
            // Turning the sign of one column gives D an entry of −1, so the product has a negative
            // eigenvalue. The positive kind keeps D = 1 and is semidefinite.
            VEQDynMathDenseMatrix signs = f;
            for (int i = 0; i < n && kind != Kind::PositiveDefinite; ++i)
                signs(i, 0) = -signs(i, 0);
            const VEQDynMathDenseMatrix product = signs * f.GetTranspose();
            VEQDynMathDenseMatrix a(n, n, kind != Kind::General, kind == Kind::PositiveDefinite);
            // Both sides are written; for the symmetric kinds the second write meets the same
            // entry.
            for (int i = 0; i < n; ++i) {
                for (int j = 0; j < n; ++j)
                    a.SetValue(i, j, product(i, j));
            }
            // False reports the missing rank, yet DirectSolve must still work afterwards.
            EXPECT_FALSE(a.Factorize());
            // A solution without a part in the null space is the shortest one.
            const VEQDynMathDenseMatrix least = a * RandomColumns(n, 3, random), b = a * least;
            VEQDynMathDenseMatrix x;
            ASSERT_TRUE(a.DirectSolve(b, x));
            EXPECT_LE(Norm(x - least), 1e-8 * Norm(least));
        }
    }
}

TEST(DenseMatrix, TellsSmallPivotsFromRoundingErrors) {
    // A heavy body next to a tiny one: badly scaled, but far from singular.
    VEQDynMathDenseMatrix a(2, 2, true, true);
    // The second pivot is 2e-24 − 1e-24 = 1e-24. Against 1 it looks like rounding, but it is half
    // of its own diagonal entry, so a fixed threshold would wrongly call the matrix singular.
    a(0, 0) = 1;
    a(0, 1) = 1e-12;
    a(1, 1) = 2e-24;
    for (const bool positiveDefinite : {true, false}) {
        VEQDynMathDenseMatrix m(2, 2, true, positiveDefinite);
        // Adding to a zero matrix carries the entries over while m keeps its own kind.
        m += a;
        VEQDynMathDenseVector b(2), x;
        b[0] = 3;
        b[1] = 5e-12;
        // Factorize has not been called, so DirectSolve has to do it. The solution is (1, 2e12): 1
        // + 2 = 3 and 1e-12 + 4e-12 = 5e-12.
        ASSERT_TRUE(m.DirectSolve(b, x));
        EXPECT_NEAR(x[0], 1, 1e-14);
        EXPECT_NEAR(x[1], 2e12, 1e-2);
    }
    VEQDynMathDenseMatrix dependent(3, 3);
    for (int i = 0; i < 9; ++i)
        dependent(i / 3, i % 3) = 0.1 * (i + 1);
    EXPECT_FALSE(dependent.Factorize());
    dependent(0, 0) = std::numeric_limits<double>::quiet_NaN();
    EXPECT_FALSE(dependent.Factorize());
}

TEST(DenseMatrix, NeverSolvesWithOutdatedFactors) {
    // Each entry changes a matrix that already has factors, in a different way; the name
    // identifies it when a check fails.
    const std::pair<const char*, void (*)(VEQDynMathDenseMatrix&)> changes[] = {
        {"AddValue", [](auto& m) { m.AddValue(0, 0, 1, VEQDynIMatrix::Add); }},
        {"operator()", [](auto& m) { m(1, 0) = 3; }},
        {"Scale", [](auto& m) { m.Scale(2); }},
        {"operator+=", [](auto& m) { m += VEQDynMathDenseMatrix(m); }},
        {"operator*=", [](auto& m) { m *= VEQDynMathDenseMatrix(m); }},
        {"SetValues",
         [](auto& m) {
             m.SetValues(std::vector<double>{5, 6}.data(), 1);
         }},
        {"Inverse", [](auto& m) { m.Inverse(); }},
    };
    for (const auto& [name, change] : changes) {
        VEQDynMathDenseMatrix m(2, 2);
        m(0, 0) = 2;
        m(1, 1) = 4;
        ASSERT_TRUE(m.Factorize());
        change(m);
        VEQDynMathDenseVector b(2), x;
        b[0] = b[1] = 1;
        ASSERT_TRUE(m.DirectSolve(b, x));
        // The product uses the new entries. After Scale(2), old factors would give x = (0.5, 0.25)
        // and a product of (2, 2) instead of (1, 1).
        EXPECT_LT(Norm(m * x - b), 1e-14) << name;
    }
    VEQDynMathDenseMatrix wide(2, 3);
    wide(0, 0) = wide(1, 1) = 1;
    // A matrix of 2 by 3 has no factors to solve with. Cutting it to two columns leaves the
    // identity, and the earlier attempt must not stand in the way.
    wide.Factorize();
    wide.SetNbColumns(2);
    VEQDynMathDenseVector b(2), x;
    EXPECT_TRUE(wide.DirectSolve(b, x));
}

TEST(DenseMatrix, KeepsOneEntryForBothSidesOfTheDiagonal) {
    VEQDynMathDenseMatrix m(3, 3, true, false);
    m.AddValue(2, 1, 3, VEQDynIMatrix::Add);
    // (1, 2) and (2, 1) are the same entry, so 3 and 4 add up to 7. The norm still counts it
    // twice, as the full matrix would.
    m.AddValue(1, 2, 4, VEQDynIMatrix::Add);
    EXPECT_EQ(m.GetValue(2, 1), 7);
    EXPECT_EQ(m.GetFrobeniusNormSquare(), 2 * 49);
    EXPECT_EQ((m * 2.0).GetValue(2, 1), 14);
    EXPECT_EQ((-m).GetValue(1, 2), -7);

    // Together with a general matrix, on either side, it counts as the full matrix that it stands for.
    std::mt19937 random(1);
    const VEQDynMathDenseMatrix general = RandomColumns(3, 3, random);
    // The cast selects the constructor that takes the interface, which gives a general matrix; a
    // plain copy would not serve as a counterpart to m.
    VEQDynMathDenseMatrix full(static_cast<const VEQDynIMatrix&>(m));
    EXPECT_FALSE(full.IsSymmetric());
    EXPECT_EQ(full, m);
    EXPECT_EQ(m + general, full + general);
    EXPECT_EQ(general - m, general - full);
    EXPECT_EQ(m * general, full * general);
    EXPECT_EQ(general * m, general * full);
    full.SetNbColumns(2);
    // With 3 rows and 2 columns the matrix can no longer be symmetric, so the entries below the
    // diagonal have to be preserved from the shared ones.
    m.SetNbColumns(2);
    EXPECT_EQ(m, full);
}

TEST(DenseMatrix, FindsLeastSquaresAndSingularValuesOfAnyShape) {
    std::mt19937 random(2);
    for (const auto& [rows, columns] : {std::pair(1, 1), std::pair(5, 2), std::pair(3, 40), std::pair(100, 70)}) {
        const VEQDynMathDenseMatrix a = RandomColumns(rows, columns, random);
        for (const bool economy : {true, false}) {
            VEQDynMathDenseMatrix u, vt;
            VEQDynMathDenseVector s;
            ASSERT_TRUE(a.SVD(u, vt, s, economy));
            // The sizes come from u and vt, so that the product fits with the economy form as well
            // as with the full one.
            VEQDynMathDenseMatrix diagonal(u.GetNbColumns(), vt.GetNbRows());
            for (int i = 0; i < s.GetSize(); ++i) {
                diagonal(i, i) = s[i];
                // Singular values must not increase; the first is compared with itself.
                EXPECT_GE(i ? s[i - 1] : s[i], s[i]);
            }
            EXPECT_LT(Norm(u * diagonal * vt - a), 1e-13 * Norm(a));
        }
        if (rows < columns) continue;
        const VEQDynMathDenseMatrix b = RandomColumns(rows, 62, random);
        // x goes in as the right-hand sides and comes out as the solution, so its number of rows
        // changes from that of a to its columns, for example from 5 to 2.
        VEQDynMathDenseMatrix x = b;
        ASSERT_TRUE(a.LeastSquares(x));
        // At the least squares solution the residual is at right angles to all columns of a.
        EXPECT_LT(Norm(a.GetTranspose() * (a * x - b)), 1e-11 * Norm(b));
    }
}

TEST(DenseMatrix, RefusesWrongSizesAndChangesNothing) {
    std::mt19937 random(3);
    VEQDynMathDenseMatrix a = RandomColumns(3, 2, random), other = RandomColumns(4, 4, random);
    const VEQDynMathDenseMatrix a0 = a, other0 = other;
    VEQDynMathDenseVector v(7);
    EXPECT_FALSE(a.Init(-1, 2));
    // 10¹⁰ entries exceed the range of a 32-bit int.
    EXPECT_FALSE(a.Init(100000, 100000));
    // A symmetric matrix has to be square.
    EXPECT_FALSE(a.Init(2, 3, true));
    a += other;
    a *= other;
    a.SetColumn(0, v);
    a.SetValues(nullptr, 0);
    a.Transpose(other);
    EXPECT_FALSE(a.Multiply(a0, other, true));
    EXPECT_FALSE(a.Multiply(v, v, false));
    EXPECT_FALSE(a.DirectSolve(a0, other));
    EXPECT_FALSE(a.DirectSolve(v, v));
    EXPECT_FALSE(a.Inverse());
    EXPECT_FALSE(a.GetTranspose().LeastSquares(other));
    // This succeeds, so the two refusals after it are due to the sizes alone. It must not alter
    // the entries either, as the comparison with other0 shows.
    EXPECT_TRUE(other.Factorize());
    EXPECT_FALSE(other.DirectSolve(a0, a));
    EXPECT_FALSE(other.DirectSolve(v, v));
    EXPECT_EQ(a, a0);
    EXPECT_EQ(other, other0);
    EXPECT_EQ(v, VEQDynMathDenseVector(7));
    EXPECT_EQ(VEQDynMathDenseMatrix(-3, 3).GetNbRows(), 0);
}

TEST(DenseMatrix, HasATotalOrderAndExactEquality) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    VEQDynMathDenseMatrix one(1, 2), two(1, 2), undefined(1, 2);
    one(0, 1) = -0.0;
    two(0, 1) = 2;
    undefined(0, 1) = nan;
    // The sizes come first, rows before columns, then the entries, with NaN after all numbers.
    const VEQDynMathDenseMatrix ascending[] = {
        VEQDynMathDenseMatrix(), VEQDynMathDenseMatrix(1, 1), one, two, undefined, VEQDynMathDenseMatrix(2, 1)};
    for (int i = 0; i < 6; ++i) {
        for (int j = 0; j < 6; ++j) {
            // Gives −1, 0 or 1 from the positions in the list.
            EXPECT_EQ(Compare(ascending[i], ascending[j]), (i > j) - (i < j));
            // The matrix with NaN, number 4, is not equal to itself although Compare returns 0 for
            // it.
            EXPECT_EQ(ascending[i] == ascending[j], i == j && i != 4);
        }
    }
    EXPECT_EQ(one, VEQDynMathDenseMatrix(1, 2));
}

TEST(DenseMatrix, ReadsWhatItWroteAndRefusesDamagedFiles) {
    VEQDynMathDenseMatrix m(2, 2, true, false);
    m(0, 0) = 1.5;
    m(0, 1) = -2;
    // The file holds the full matrix, so the shared entry −2 appears in both rows. The symmetry
    // itself is not written, and the matrix comes back as a general one with equal entries.
    const std::string text = TextWrittenBy([&](std::FILE* file) { m.WriteMatrix("M", file); });
    EXPECT_EQ(text, "M := Matrix(2,2,[\n1.5,-2,\n-2,0,\n]);\n");
    VEQDynMathDenseMatrix read;
    EXPECT_TRUE(read.ReadMatrix(FileWith(text).get()));
    EXPECT_EQ(read, m);
    EXPECT_FALSE(read.IsSymmetric());

    // Empty and cut off texts, negative and enormous sizes, and a long run of foreign characters
    // in front. After each of them read must still hold the matrix from before.
    for (const std::string& damaged :
         {std::string(), text.substr(0, 10), text.substr(0, 25), text.substr(0, text.size() - 4),
          std::string("M := Matrix(-2,-2,[\n1,1,1,1,]);"), std::string("M := Matrix(2000000000,2000000000,[\n1,]);"),
          std::string(5000, 'x') + text}) {
        EXPECT_FALSE(read.ReadMatrix(FileWith(damaged).get())) << damaged;
        EXPECT_EQ(read, m);
    }
    EXPECT_FALSE(read.ReadMatrix(nullptr));
}

TEST(DenseMatrix, HandlesIllegalArgumentsOfTheHostsLapackAndGoesOn) {
    using Xerbla = void (*)(const char* routineName, const int* info, int nameLength);
    // Looks the handler up by name among the loaded libraries, as this is the symbol by which
    // LAPACK routines report an illegal argument.
    const auto xerbla = reinterpret_cast<Xerbla>(dlsym(RTLD_DEFAULT, "xerbla_"));
    ASSERT_TRUE(xerbla);
    const int argument = 4;
    testing::internal::CaptureStdout();
    // Fortran passes the length of a string as an additional argument, here 6. The reference
    // handler ends the program; this one has to return, or the check below is never reached.
    xerbla("DGETRF", &argument, 6);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::AllOf(testing::StartsWith("XERBLA_MSG_START\n\nTYVDyn xerbla is called :DGETRF"),
                               testing::HasSubstr(":4\n"), testing::EndsWith("XERBLA_MSG_END\n")));
}

/// How often the other threads of this process have been put to sleep or off the processor.
long CountSwitchesOfOtherThreads() {
    long count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        // The calling thread does the work and may be switched at any time, so it does not count.
        if (thread.path().filename() == std::to_string(gettid())) continue;
        std::ifstream status(thread.path() / "status");
        for (std::string word; status >> word;) {
            long switches = 0;
            // The text matches both counters in the status file, that of voluntary and that of
            // involuntary switches.
            if (word.find("ctxt_switches:") != std::string::npos && status >> switches) count += switches;
        }
    }
    return count;
}

TEST(DenseMatrix, LeavesTheThreadsOfTheBlasLibraryAsleep) {
    using namespace std::chrono_literals;
    // They begin by looking for work and give up after a while.
    long before = CountSwitchesOfOtherThreads();
    // Waits until the count has stood still for ten looks in a row, about 100 ms, and gives up
    // waiting after 1000 looks.
    for (int quiet = 0, patience = 0; quiet < 10 && patience < 1000; ++patience) {
        std::this_thread::sleep_for(10ms);
        const long now = CountSwitchesOfOtherThreads();
        quiet = now == before ? quiet + 1 : 0;
        before = now;
    }
    std::mt19937 random(4);
    // The sizes are small enough that the calling thread is expected to do all the work alone.
    for (const int n : {2, 6, 30, 100, 150}) {
        for (const Kind kind : {Kind::General, Kind::Symmetric, Kind::PositiveDefinite}) {
            VEQDynMathDenseMatrix a = RandomMatrix(n, kind, random), b = RandomColumns(n, n, random), x = b;
            a.Factorize();
            a.DirectSolve(b, x);
            a.LeastSquares(x);
            a.Inverse();
            x = a * b;
            b = b * a;
        }
    }
    // A thread that was woken has to go back to sleep or be displaced, which would raise the
    // count.
    EXPECT_EQ(CountSwitchesOfOtherThreads(), before);
}

}  // namespace
