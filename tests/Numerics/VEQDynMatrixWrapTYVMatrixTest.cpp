/*
 * Solves small systems through one matrix wrapper while its entries change between the solves,
 * then writes through a second wrapper into a plain array. The first test keeps one matrix
 * throughout, so each expected value depends on the changes before it.
 */
#include "Numerics/VEQDynMatrixWrapTYVMatrix.h"

#include <gtest/gtest.h>

#include "Numerics/VEQDynMathDenseMatrix.h"
#include "Numerics/VEQDynWrapBufferMatrix.h"

namespace {

TEST(MatrixWrappers, SolveAnewAfterAChange) {
    VEQDynMatrixWrapTYVMatrix m;
    EXPECT_TRUE(m.Factorize());
    m.SetMatrix(VEQTYVMatrix(2, 2));
    m.SetValue(0, 1, 2);
    // The rows now read 2·x1 = 2 and 4·x0 = 8, so x is (2, 1). With zeros on the diagonal,
    // elimination cannot start without exchanging rows.
    m.SetValue(1, 0, 4);
    VEQDynMathDenseVector b(2), x;
    b[0] = 2;
    b[1] = 8;
    ASSERT_TRUE(m.DirectSolve(b, x));
    EXPECT_DOUBLE_EQ(x[0], 2);
    EXPECT_DOUBLE_EQ(x[1], 1);
    m.AddValue(1, 0, 4, VEQDynIMatrix::Add);
    ASSERT_TRUE(m.DirectSolve(b, x));
    EXPECT_DOUBLE_EQ(x[0], 1);

    VEQDynMathDenseMatrix columns(2, 2), solution;
    columns.SetColumn(1, b);
    ASSERT_TRUE(m.DirectSolve(columns, solution));
    EXPECT_DOUBLE_EQ(solution(0, 1), 1);

    m.SetValue(1, 0, 0);  // singular now
    const VEQDynMathDenseVector before = x;
    EXPECT_FALSE(m.Factorize());
    EXPECT_FALSE(m.DirectSolve(b, x));
    EXPECT_EQ(x, before);
    EXPECT_FALSE(m.DirectSolve(columns, solution));
    // A failed solve leaves a vector result as it was but a matrix result as zeros.
    EXPECT_EQ(solution, VEQDynMathDenseMatrix(2, 2));
}

TEST(MatrixWrappers, WriteThroughToTheBuffer) {
    double data[6] = {1, 2, 3, 4, 5, 6};
    // Three columns by two rows, row after row: entry (1, 0) is data[3], which becomes 4 + 10 =
    // 14.
    VEQDynWrapBufferMatrix m(data, 3, 2);
    m.AddValue(1, 0, 10, VEQDynIMatrix::Add);
    m.AddValue(0, 2, 7, VEQDynIMatrix::Append);  // replaces, as in any dense matrix
    EXPECT_EQ(data[3], 14);
    EXPECT_EQ(data[2], 7);
    m.SetZero();
    EXPECT_EQ(VEQDynMathDenseMatrix(m), VEQDynMathDenseMatrix(2, 3));
}

}  // namespace
