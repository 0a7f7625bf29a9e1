/*
 * Checks the matrix helper on inputs whose rank is known beforehand, among them products of random
 * matrices with a small inner dimension. Pseudo-inverses are held against algebraic identities
 * instead of stored numbers, with the largest difference between entries as the measure. The row
 * order that the full-pivot elimination returns is in turn checked by the row echelon rank. Random
 * input comes from fixed seeds, so a failure can be repeated.
 */
#include "Numerics/VEQDynMathMatrixHelper.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

namespace {

double Difference(const VEQTYVMatrix& a, const VEQTYVMatrix& b) {
    // Matrices of different shape get 1e300, which fails the tolerances used here and also keeps
    // the loop from reading b outside its bounds.
    double largest = a.GetNbRows() == b.GetNbRows() && a.GetNbColumns() == b.GetNbColumns() ? 0 : 1e300;
    for (int i = 0; i < a.GetNbRows() && largest < 1e300; ++i) {
        for (int j = 0; j < a.GetNbColumns(); ++j)
            largest = std::max(largest, std::abs(a(i, j) - b(i, j)));
    }
    return largest;
}

VEQTYVMatrix RandomMatrix(int rows, int columns, std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQTYVMatrix m(rows, columns);
    for (int i = 0; i < rows * columns; ++i)
        m.GetBuffer()[i] = normal(random);
    return m;
}

TEST(MatrixHelper, PseudoInverseSatisfiesPenrosesConditions) {
    std::mt19937 random(1);
    for (const auto& [rows, columns, rank] :
         {std::tuple(3, 2, 2), std::tuple(2, 3, 2), std::tuple(6, 6, 4), std::tuple(9, 70, 5), std::tuple(1, 1, 1)}) {
        // The inner dimension caps the rank of the product, and random factors reach that cap: 9 ×
        // 5 times 5 × 70 gives rank 5.
        const VEQTYVMatrix a = RandomMatrix(rows, rank, random) * RandomMatrix(rank, columns, random);
        int found = 0;
        const VEQTYVMatrix inverse = VEQDynMathMatrixHelper::ComputePseudoInverse(a, 1e-10, found);
        EXPECT_EQ(found, rank);
        EXPECT_LT(Difference(a * inverse * a, a), 1e-11);
        EXPECT_LT(Difference(inverse * a * inverse, inverse), 1e-11);
        EXPECT_LT(Difference(a * inverse, (a * inverse).Transpose()), 1e-11);
        EXPECT_LT(Difference(inverse * a, (inverse * a).Transpose()), 1e-11);
    }
    for (const auto& [rows, columns] : {std::pair(0, 0), std::pair(0, 3), std::pair(3, 0), std::pair(3, 2)}) {
        // Starting from 7 shows that the rank is written even for an empty matrix. The
        // pseudo-inverse of a zero matrix is zero in the transposed shape, so 3 × 2 gives 2 × 3.
        int rank = 7;
        EXPECT_EQ(VEQDynMathMatrixHelper::ComputePseudoInverse(VEQTYVMatrix(rows, columns), 1e-10, rank),
                  VEQTYVMatrix(columns, rows));
        EXPECT_EQ(rank, 0);
    }
    // 1e-5 is held against 1, and 1e-12 against the mean of both.
    VEQTYVMatrix scales(3, 3);
    scales(0, 0) = 1e-5;
    scales(1, 1) = 1e-12;
    scales(2, 2) = 1;
    int rank = 0;
    VEQDynMathMatrixHelper::ComputePseudoInverse(scales, 1e-10, rank);
    EXPECT_EQ(rank, 2);
}

TEST(MatrixHelper, FindsIndependentRowsOfLargeEntries) {
    // Row 2 is redundant; its rest after the elimination must not pass for a pivot.
    const double values[] = {0, 3e9, 1e9, 0, 7e9, 2e9, 0, 1.3e9, 0.4e9, 0, 1, 5};
    VEQTYVMatrix m(4, 3, values);
    // This replaces the third row of the table by (0, 10e9, 3e9). The first column is zero
    // throughout, so the rank can't exceed 2 although there are four rows.
    for (int j = 0; j < 3; ++j)
        m(2, j) = m(0, j) + m(1, j);
    VEQTYVArray<int> order{0, 1, 2, 3};
    EXPECT_EQ(VEQDynMathMatrixHelper::RowEchelonRank(m, order, 1e-6), 2);
    EXPECT_EQ(m(0, 0), 0);

    VEQTYVMatrix twice(2, 2, std::array{1.0, 2.0, 1.0, 2.0}.data());
    VEQTYVArray<int> pair{0, 1};
    EXPECT_EQ(VEQDynMathMatrixHelper::RowEchelonRank(twice, pair, 1e-10), 1);
}

TEST(MatrixHelper, EliminatesWithTheLargestPivots) {
    std::mt19937 random(2);
    const VEQTYVMatrix original = RandomMatrix(5, 3, random) * RandomMatrix(3, 5, random);
    VEQTYVMatrix m = original;
    VEQTYVArray<int> order{0, 1, 2, 3, 4};
    int rank = 0;
    VEQDynMathMatrixHelper::GaussJordanFullPivot(order, m, rank, 0);
    EXPECT_EQ(rank, 3);
    for (int i = 0; i < 5; ++i) {
        // Eliminated entries have to be exactly zero, also in rows 3 and 4, which lie beyond the
        // rank.
        for (int j = 0; j < 3; ++j)
            EXPECT_EQ(m(i, j) != 0, i == j);
    }
    // The rows that the order names first are independent.
    VEQTYVMatrix rows = original.GetRows({order[0], order[1], order[2]});
    VEQTYVArray<int> rest{0, 1, 2};
    EXPECT_EQ(VEQDynMathMatrixHelper::RowEchelonRank(rows, rest, 1e-9), 3);

    m = original;
    VEQDynMathMatrixHelper::GaussJordanFullPivot(order, m, rank, 1);
    EXPECT_EQ(rank, 1);
}

TEST(MatrixHelper, ExtractsRowsAndColumnsAlike) {
    const double values[] = {0, 1, 2, 10, 11, 12, 20, 21, 22};
    const double expected[] = {22, 20, 2, 0};
    // The list picks rows and columns alike and in its own order: (2,2), (2,0), (0,2), (0,0) give
    // 22, 20, 2, 0.
    EXPECT_EQ(VEQDynMathMatrixHelper::ExtractSubMatrix(VEQTYVMatrix(3, 3, values), {2, 0}),
              VEQTYVMatrix(2, 2, expected));
}

}  // namespace
