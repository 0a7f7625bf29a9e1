/*
 * Checks matrix factorisation, kernel, linear solving, inversion and the handling of sizes that do
 * not fit. Inputs are mostly random with fixed seeds, so each run of a test sees the same numbers.
 * Results are judged by multiplying them back together and looking at the largest entry of what
 * remains, not by comparing them with stored answers.
 */
#include "Support/VEQTYVMatrix.h"

#include <gtest/gtest.h>

#include <random>

namespace {

VEQTYVMatrix RandomMatrix(int rows, int columns, std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQTYVMatrix m(rows, columns);
    for (int i = 0; i < rows * columns; ++i)
        m.GetBuffer()[i] = normal(random);
    return m;
}

// Gives 0 for a matrix without entries, which the shape with no rows relies on.
double Largest(const VEQTYVMatrix& m) {
    double largest = 0;
    for (int i = 0; i < m.GetNbRows() * m.GetNbColumns(); ++i)
        largest = std::max(largest, std::abs(m.GetBuffer()[i]));
    return largest;
}

VEQTYVMatrix Diagonal(const std::vector<double>& entries) {
    const int n = static_cast<int>(entries.size());
    VEQTYVMatrix m(n, n);
    for (int i = 0; i < n; ++i)
        m(i, i) = entries[static_cast<std::size_t>(i)];
    return m;
}

TEST(Matrix, SingularValuesAndKernelOfEveryShape) {
    std::mt19937 random(1);
    for (const auto& [rows, columns] :
         {std::pair(1, 1), std::pair(7, 3), std::pair(3, 7), std::pair(0, 2), std::pair(80, 70), std::pair(5, 90)}) {
        const VEQTYVMatrix a = RandomMatrix(rows, columns, random);
        VEQTYVMatrix u, v;
        std::vector<double> s;
        ASSERT_TRUE(a.FactorisationSVD(u, s, v));
        // Read backwards the values must ascend, so they are expected largest first.
        EXPECT_TRUE(std::is_sorted(s.rbegin(), s.rend()));
        EXPECT_LT(Largest(u * Diagonal(s) * v.Transpose() - a), 1e-13);
        EXPECT_LT(Largest(v.Transpose() * v - Diagonal(std::vector<double>(s.size(), 1.0))), 1e-13);
        const VEQTYVMatrix kernel = a.KernelSVD();
        // A random matrix has full rank in practice, so only wide ones have a kernel: 5 by 90
        // leaves 85 directions, 7 by 3 none.
        EXPECT_EQ(kernel.GetNbColumns(), std::max(0, columns - rows));
        EXPECT_LT(Largest(a * kernel), 1e-13);
    }
}

TEST(Matrix, SolvesWhatHasASolutionWhateverTheUnits) {
    std::mt19937 random(2);
    for (const auto& [rows, columns, rank] : {std::tuple(4, 4, 4), std::tuple(6, 4, 4), std::tuple(4, 6, 4),
                                              std::tuple(6, 6, 3), std::tuple(9, 5, 2), std::tuple(3, 3, 0)}) {
        // Forces next to lengths: rows and columns differ by many powers of ten.
        std::vector<double> rowUnits, columnUnits;
        for (int i = 0; i < rows; ++i)
            rowUnits.push_back(std::pow(10.0, 4 * (i % 4)));
        for (int j = 0; j < columns; ++j)
            columnUnits.push_back(std::pow(10.0, -5 * (j % 3)));
        // The inner size of the product caps the rank: 6 by 3 times 3 by 6 gives a 6 by 6 matrix
        // of rank 3.
        const VEQTYVMatrix a = Diagonal(rowUnits) * RandomMatrix(rows, rank, random) *
                               RandomMatrix(rank, columns, random) * Diagonal(columnUnits);
        // Made from a known solution, so the system can be solved even with more rows than
        // unknowns or with dependent rows.
        const VEQTYVMatrix b = a * RandomMatrix(columns, 2, random);
        VEQTYVMatrix x;
        ASSERT_TRUE(a.SolveGaussJordan(b, x, 1e-10));
        VEQTYVMatrix residual = a * x - b;
        // Each row is measured in its own unit; one limit for all would be too strict for the rows
        // scaled by 1e12 or too lax for those scaled by 1.
        for (int i = 0; i < rows; ++i)
            EXPECT_LT(Largest(residual.GetRows({i})), 1e-10 * rowUnits[static_cast<std::size_t>(i)]);
        int nbFree = 0;
        // Unknowns that the equations leave open are expected to be exactly 0, one for each
        // missing rank.
        for (int j = 0; j < columns; ++j)
            nbFree += x(j, 0) == 0;
        EXPECT_EQ(nbFree, columns - rank);
    }
    // The two rows demand x = 3 and x = 4. The call must report failure, yet x still holds the
    // answer to the first row.
    VEQTYVMatrix twice(2, 1), b(2, 1), x;
    twice(0, 0) = twice(1, 0) = 1;
    b(0, 0) = 3;
    b(1, 0) = 4;
    EXPECT_FALSE(twice.SolveGaussJordan(b, x));
    EXPECT_EQ(x(0, 0), 3);
}

TEST(Matrix, InvertsRegularMatricesOnly) {
    std::mt19937 random(3);
    VEQTYVMatrix a = RandomMatrix(9, 9, random), inverse;
    ASSERT_TRUE(a.InverseQR(inverse));
    EXPECT_LT(Largest(a * inverse - Diagonal(std::vector<double>(9, 1.0))), 1e-12);
    const VEQTYVMatrix before = inverse;
    // Row 4 becomes the sum of two others, which makes the matrix singular. Failed calls must
    // leave the earlier inverse as it was.
    a.SetSubMatrix(4, 0, a.GetRows({1}) + a.GetRows({2}));
    EXPECT_FALSE(a.InverseQR(inverse));
    EXPECT_FALSE(VEQTYVMatrix(2, 3).InverseQR(inverse));
    EXPECT_EQ(inverse, before);
}

TEST(Matrix, RefusesSizesThatDoNotFit) {
    std::mt19937 random(4);
    VEQTYVMatrix a = RandomMatrix(2, 3, random), x;
    const VEQTYVMatrix before = a;
    a += VEQTYVMatrix(3, 2);
    // Three columns starting at column 1 would run past the last one, so nothing may be written.
    a.SetSubMatrix(1, 1, VEQTYVMatrix(1, 3));
    EXPECT_EQ(a, before);
    EXPECT_EQ(a.GetSubMatrix(0, 2, 2, 2), VEQTYVMatrix());
    EXPECT_EQ(a * a, VEQTYVMatrix());
    EXPECT_FALSE(a.SolveGaussJordan(VEQTYVMatrix(3, 1), x));
    EXPECT_EQ(VEQTYVMatrix(-1, 2), VEQTYVMatrix());
    // 2^40 entries are more than a 32-bit int can count.
    EXPECT_EQ(VEQTYVMatrix(1 << 20, 1 << 20), VEQTYVMatrix());
    // Columns 1 and 2 come first and column 0 is joined on their right, so it is found again at
    // column 2.
    EXPECT_EQ(a.GetSubMatrix(0, 1, 2, 2).MergeMatrix(a.GetSubMatrix(0, 0, 2, 1)).GetSubMatrix(0, 2, 2, 1),
              a.GetSubMatrix(0, 0, 2, 1));
}

}  // namespace
