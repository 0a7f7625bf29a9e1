/*
 * Checks functions whose values are dense matrices and vectors against plain arithmetic on the
 * same numbers. The fixture builds the operands from two variables, so a function can be
 * differentiated, rewritten and evaluated again after x or y has changed. One test compares
 * derivatives and rewriting with the value, one grows random expressions beside their plain
 * results, and the last looks at which functions come back out of a matrix.
 */
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"

#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

using DenseVector = Ptr<VEQDynMathDenseVectorFunction>;
using DenseMatrix = Ptr<VEQDynMathDenseMatrixFunction>;

/// Vectors and matrices of any size, here 8 by 8.
class VEQDynMathDenseMatrixFunctionTest : public FunctionGraph {
protected:
    static constexpr int n = 8;

    // Different i give different functions of both variables. Where i is a multiple of 3 the
    // second term has the factor 0, so simplification has something to work on.
    Real Entry(int i) { return sin(x + double(i)) * y + double(i % 3) * x; }
    VEQTYVArray<Real> Entries(int count, int first) {
        VEQTYVArray<Real> entries;
        for (int i = 0; i < count; ++i)
            entries.Append(Entry(first + i));
        return entries;
    }
    // Uses the entries from first to first + 63, so MatrixOf(1) and MatrixOf(4) overlap and share
    // functions such as Entry(4).
    DenseMatrix MatrixOf(int first) { return MathDenseMatrix(factory, n, n, Entries(n * n, first)); }
    DenseMatrix ConstantMatrix() {
        VEQDynMathDenseMatrix value(n, n);
        // Writes one random number to two places of the row, the diagonal and three columns
        // further on, wrapping round: row 6 gets columns 6 and (6 + 3) % 8 = 1.
        for (int i = 0; i < n; ++i)
            value(i, (i + 3) % n) = value(i, i) = Random();
        return Constant(factory, value);
    }

    const RealVariable x = Variable(0.7), y = Variable(-1.2);
};

TEST_F(VEQDynMathDenseMatrixFunctionTest, DerivativesAndRewritingAgreeWithTheValue) {
    const auto formulation = CreateDAEFormulationVariable(factory, TYVDynDAEFormulation_PositionCst);
    const DenseMatrix a = MatrixOf(1), b = MatrixOf(4);
    const DenseVector u = MathDenseVector(Entries(n, 2)), v = MathDenseVector(Entries(n, 5));
    // Generic, since the three lists below hold functions of different types.
    const auto expectAll = [this](const auto& functions) {
        for (const auto& [name, f] : functions) {
            SCOPED_TRACE(name);
            ExpectDerivative(f, x);
            ExpectDerivative(f, y);
            ExpectRewriting(f, y, x);
        }
    };
    const std::vector<std::pair<const char*, Real>> reals{
        {"entry", (a + b)(7, 2)}, {"component", (u + v)[6]}, {"component in force", u[formulation]}};
    const std::vector<std::pair<const char*, DenseVector>> vectors{
        {"components", u}, {"sum", u + v}, {"difference", u - v}, {"minus", -u}, {"matrix times vector", a * u}};
    const std::vector<std::pair<const char*, DenseMatrix>> matrices{
        {"entries", a},    {"sum", a + b},     {"difference", a - b},       {"minus", -a},
        {"scaled", x * a}, {"product", a * b}, {"transpose", Transpose(a)}, {"constant factor", ConstantMatrix() * a}};
    // The functions are built once and evaluated at five points, so their results have to follow
    // the variables.
    for (int i = 0; i < 5; ++i) {
        x->SetResult(Random());
        y->SetResult(Random());
        expectAll(reals);
        expectAll(vectors);
        expectAll(matrices);
    }
}

TEST_F(VEQDynMathDenseMatrixFunctionTest, SimplificationKeepsTheValueOfRandomExpressions) {
    struct Term {
        DenseMatrix function;
        VEQDynMathDenseMatrix plain;
    };
    const auto add = [](std::vector<Term>& terms, const DenseMatrix& function, const VEQDynMathDenseMatrix& plain) {
        terms.push_back({function, plain});
    };
    for (int round = 0; round < 200; ++round) {
        std::vector<Term> terms;
        // The pool starts with two matrices of variables, two constants, a one and a zero. Nothing
        // sets x or y in this test, so the plain results can be stored as numbers.
        for (const DenseMatrix& m : {MatrixOf(1), MatrixOf(2), ConstantMatrix(), ConstantMatrix(),
                                     ConstantMatrix()->CreateOne(), ConstantMatrix()->CreateZero()})
            add(terms, m, m->GetResult());
        const DenseVector v = MathDenseVector(Entries(n, 3));
        const double s = x->GetResult();
        for (int i = 0; i < 8; ++i) {
            // Copies, because add may reallocate the vector that the terms came from.
            const auto [f, a] = terms[random() % terms.size()];
            const auto [g, b] = terms[random() % terms.size()];
            switch (random() % 4) {
                case 0:
                    add(terms, f * g, a * b);
                    break;
                case 1:
                    add(terms, x * f - g, a * s - b);
                    break;
                case 2:
                    add(terms, -Transpose(f) * g, -(a.GetTranspose() * b));
                    break;
                case 3:
                    // The plain side is factored, a * (b + a), while the function is written as a
                    // sum of two products.
                    add(terms, f * g + f * f, a * (b + a));
                    break;
            }
            const auto& [h, c] = terms.back();
            const VEQDynMathDenseVector product = c * v->GetResult();
            // One random row per step keeps the test quick; its 8 columns are compared in full.
            const int row = static_cast<int>(random() % n);
            for (int j = 0; j < n; ++j) {
                // Grows with the size of the matrix, because repeated products enlarge the entries
                // and their rounding errors alike.
                const double tolerance = 1e-10 * (1 + std::sqrt(c.GetFrobeniusNormSquare()));
                ASSERT_NEAR(h->GetResult()(row, j), c(row, j), tolerance);
                // Asks for the function of a single entry, where the line before evaluates the
                // whole matrix and then reads from it.
                ASSERT_NEAR(h(row, j)->GetResult(), c(row, j), tolerance);
                ASSERT_NEAR((h * v)[j]->GetResult(), product[j], 10 * tolerance);
            }
        }
    }
}

TEST_F(VEQDynMathDenseMatrixFunctionTest, EntriesAreTheFunctionsThatAMatrixWasMadeFrom) {
    const DenseMatrix m = MathDenseMatrix(factory, 2, 3, {x, y, x, y, x, x * y});
    EXPECT_TRUE(m(1, 2).Is(x * y) && Transpose(m)(2, 1).Is(x * y) && (-m)(0, 1).Is(-y));
    EXPECT_TRUE(MathDenseVector(x, y, x * y)[1].Is(y));

    VEQDynMathDenseMatrix symmetric(3, 3, true), general(3, 3);
    // The symmetric matrix is written at (1, 2) alone and the general one at both places, yet they
    // have the same entries. The last check reads the mirrored place (2, 1).
    general(1, 2) = general(2, 1) = symmetric(1, 2) = 5;
    EXPECT_TRUE(Constant(factory, symmetric).Is(Constant(factory, general))) << "however the values are stored";
    EXPECT_EQ(Constant(factory, symmetric)(2, 1)->GetResult(), 5);
}

}  // namespace
