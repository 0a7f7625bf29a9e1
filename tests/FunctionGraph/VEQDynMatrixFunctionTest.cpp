/*
 * Checks the functions for vectors of up to six components and for matrices up to 6 by 6, with the
 * conversions between them, spatial vectors and placements. Operands come from two shared
 * variables; a test sets these and evaluates the same functions again, so stale results show up as
 * well as wrong formulas. Random expressions are compared with closures that repeat the formula in
 * plain values, while the tests with fixed operands compare the functions themselves, to see which
 * simplifications take place.
 */
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"

#include <functional>

#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

using Vectorn = Ptr<VEQDynVectorFunction>;
using Matrixmxn = Ptr<VEQDynMatrixFunction>;

/// The short vectors and matrices that the equations of motion are written in.
class VEQDynMatrixFunctionTest : public FunctionGraph {
protected:
    Real Number(double value) { return Constant(factory, value); }
    /// Depends on both variables.
    Real Entry(int i) { return sin(x + double(i)) * y + double(i % 3) * x; }
    Vectorn VectorOf(int n, int first) {
        VEQTYVArray<Real> components;
        for (int i = 0; i < n; ++i)
            components.Append(Entry(first + i));
        return ::Vector(factory, components);
    }
    // Entries are given row by row: in a 2 by 3 matrix the sixth one stands at (1, 2).
    Matrixmxn MatrixOf(int m, int n, int first) {
        VEQTYVArray<Real> entries;
        for (int i = 0; i < m * n; ++i)
            entries.Append(Entry(first + i));
        return Matrix(factory, m, n, entries);
    }
    // Mixes entries that are x or y themselves with computed ones. Blocks of different i share
    // functions, for instance Entry(5) in Block(0) and Block(4).
    Matrix3x3 Block(int i) {
        return Matrix(Vector3(Entry(i), x, Entry(i + 1)), Vector3(Entry(i + 5), y, x), Vector3(x, y, Entry(i + 3)));
    }
    /// Turns about z and slides.
    Ptr<VEQDynPlacementFunction> Frame() {
        const Real c = cos(x), s = sin(x), zero = Number(0), one = Number(1);
        return Placement(Matrix({{c, -s, zero}, {s, c, zero}, {zero, zero, one}}), Vector3(x, y, x * y));
    }
    // Yields 0 to n - 1. n must be positive, since the remainder by zero is undefined.
    int Choose(int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); }

    const RealVariable x = Variable(0.7), y = Variable(-1.2);
};

TEST_F(VEQDynMatrixFunctionTest, DerivativesAndRewritingAgreeWithTheValue) {
    const auto formulation = CreateDAEFormulationVariable(factory, TYVDynDAEFormulation_PositionCst);
    const Vectorn u = VectorOf(6, 0), v = VectorOf(6, 9);
    const Matrixmxn a = MatrixOf(6, 6, 1), b = MatrixOf(6, 3, 4),
                    blocks = Matrix(Block(0), Block(4), Block(5), Block(2));
    // The component in force is chosen by the formulation, which stays at the position value here
    // and so selects index 2.
    const std::vector<std::pair<const char*, Real>> reals{
        {"dot product", u * v},
        {"component", (u + v)[4]},
        {"component in force", (u + v)[formulation]},
        {"entry", (a + blocks)(2, 3)},
        {"entry of a product", (Transpose(a) * b)(1, 2)},
    };
    // Row 4 of the blocks runs through both lower ones, and the 2 by 3 matrix has just the six
    // entries that a vector can hold.
    const std::vector<std::pair<const char*, Vectorn>> vectors{
        {"components", u},
        {"two 3-vectors", ::Vector(Vector3(x, y, x), Vector3(y * y, x, y))},
        {"sum", u + v},
        {"difference", u - v},
        {"minus", -u},
        {"scaled", x * u},
        {"matrix times vector", a * (u + v)},
        {"row", blocks->GetRow(4)},
        {"matrix as vector", MatrixOf(2, 3, 8)->GetBuffer()},
        {"choice", IfThenElse(x < y, u, v)},
    };
    const std::vector<std::pair<const char*, Matrixmxn>> matrices{
        {"entries", b},
        {"columns", Matrix(factory, {u, v, u + v})},
        {"blocks", blocks},
        {"sum", a + blocks},
        {"difference", a - blocks},
        {"minus", -a},
        {"scaled", x * a},
        {"product", a * b},
        {"product with a transpose", Transpose(a) * b},
        {"transpose", Transpose(b)},
        {"vector as column", Matrix(u)},
        {"transform of a placement", Matrix(Frame())},
    };
    // Takes a list of functions of one type, and the trace names the entry that fails. Both
    // derivatives are checked at the values that x and y have at the time of the call.
    const auto expectAll = [&](const auto& functions) {
        for (const auto& [name, f] : functions) {
            SCOPED_TRACE(name);
            ExpectDerivative(f, x);
            ExpectDerivative(f, y);
            ExpectRewriting(f, y, x);
        }
    };
    // New values for the same functions, so a result kept from the previous point would be
    // noticed.
    for (int i = 0; i < 20; ++i) {
        x->SetResult(Random());
        y->SetResult(Random());
        expectAll(reals);
        expectAll(vectors);
        expectAll(matrices);
    }
}

/// A function beside the same formula in plain values.
template <class F, class V>
struct Term {
    F function;
    // A closure rather than a number, because x and y change after the expression has been built.
    // It holds copies of the closures of its operands, so a call works out the whole formula
    // again, down to the leaves.
    std::function<V()> plain;
};

TEST_F(VEQDynMatrixFunctionTest, SimplificationKeepsTheValueOfRandomExpressions) {
    using PlainVector = VEQDynRRVectorn;
    using PlainMatrix = VEQDynRRMatrixmxn;
    // Returns a copy. The terms picked from a list thus stay valid when the list grows and
    // reallocates.
    const auto pick = [this](const auto& terms) { return terms[static_cast<std::size_t>(Choose(int(terms.size())))]; };
    // Fills an m by 6 matrix with -1, 0 and 1, the numbers for which products simplify. An entry
    // is drawn with the probability density, and a third of the draws give 0 again: density 0.2
    // leaves about 36 * 0.2 * 2 / 3 = 4.8 nonzero entries of 36, and density 0 leaves none.
    const auto constant = [this](int m, double density) {
        PlainMatrix value(m, 6);
        for (int i = 0; i < m * 6; ++i)
            value.GetBuffer()[i] = Random(0, 1) < density ? Choose(3) - 1.0 : 0.0;
        return value;
    };
    for (int round = 0; round < 300; ++round) {
        std::vector<Term<Real, double>> reals{{x, [this] { return x->GetResult(); }}};
        std::vector<Term<Vectorn, PlainVector>> vectors;
        std::vector<Term<Matrixmxn, PlainMatrix>> matrices;
        // The leaves cover the ways to make a matrix: from entries, blocks, columns and constants,
        // among them a zero and a one. They are 6 by 6 throughout, so that any two can be
        // multiplied. A leaf is its own reference, which means that the operators are under test
        // here, not the leaves.
        for (const Matrixmxn& m :
             {MatrixOf(6, 6, 3), Matrix(Block(0), Block(4), Block(5), Block(2)),
              Matrix(factory,
                     {VectorOf(6, 1), VectorOf(6, 2), VectorOf(6, 3), VectorOf(6, 4), VectorOf(6, 5), VectorOf(6, 6)}),
              Constant(factory, constant(6, 0.2)), Constant(factory, constant(6, 0.2)),
              Constant(factory, constant(6, 0.0)), Constant(factory, constant(6, 1.0))->CreateOne()})
            matrices.push_back({m, [m] { return m->GetCurrentResult(); }});
        // The constant takes its six components from the buffer of a 1 by 6 matrix, about a third
        // of them nonzero.
        for (const Vectorn& v : {VectorOf(6, 0), ::Vector(Vector3(x, y, x), Vector3(y, x, y)),
                                 Constant(factory, PlainVector(6, constant(1, 0.5).GetBuffer()))})
            vectors.push_back({v, [v] { return v->GetCurrentResult(); }});

        for (int i = 0; i < 12; ++i) {
            // Drawn from the three lists in every step, whether or not the case needs them. The
            // results go back into the lists, so later steps nest earlier ones.
            const auto [s, r] = pick(reals);
            const auto [u, p] = pick(vectors);
            const auto [v, q] = pick(vectors);
            const auto [f, a] = pick(matrices);
            const auto [g, b] = pick(matrices);
            switch (Choose(4)) {
                case 0:
                    reals.push_back({u * v, [p, q] { return p() * q(); }});
                    break;
                case 1:
                    matrices.push_back({f * g, [a, b] { return a() * b(); }});
                    // Kept apart from the plain product, since a transposed left factor is a form
                    // of its own to simplify.
                    matrices.push_back({Transpose(f) * g, [a, b] { return a().GetTranspose() * b(); }});
                    break;
                case 2:
                    matrices.push_back({s * f - g, [r, a, b] { return a() * r() - b(); }});
                    break;
                case 3:
                    // The function has two products with the same left factor, which the plain
                    // side writes as one product with a sum.
                    vectors.push_back({f * u + f * v, [a, p, q] { return a() * (p() + q()); }});
                    vectors.push_back({-u - s * v, [p, r, q] { return -p() - q() * r(); }});
                    break;
            }
        }
        // The error allowed is relative for large numbers and absolute near zero: for 1000 it is
        // about 1e-6, for 0 it is 1e-9.
        const auto expectEqual = [](double value, double plain) {
            EXPECT_NEAR(value, plain, 1e-9 * (1 + std::abs(plain)));
        };
        // Compares first and changes the variables afterwards. The values drawn in the last pass
        // are those that the next round starts with.
        for (int change = 0; change < 3; ++change) {
            for (const auto& [f, plain] : reals)
                expectEqual(f->GetCurrentResult(), plain());
            for (const auto& [v, plain] : vectors) {
                for (int i = 0; i < 6; ++i) {
                    expectEqual(v->GetCurrentResult()[i], plain()[i]);
                    // The component as a function of its own has to agree with the component of
                    // the evaluated vector.
                    expectEqual(v[i]->GetCurrentResult(), plain()[i]);
                }
            }
            for (const auto& [m, plain] : matrices) {
                // One random entry for a matrix, because every call of plain evaluates the nested
                // formula anew.
                const int i = Choose(6), j = Choose(6);
                expectEqual(m->GetCurrentResult()(i, j), plain()(i, j));
                expectEqual(m(i, j)->GetCurrentResult(), plain()(i, j));
            }
            x->SetResult(Random());
            y->SetResult(Random());
        }
        // Ends the test after the first bad round; the expressions of one round can fail in many
        // places for one reason.
        if (HasFailure()) FAIL() << "in round " << round;
    }
}

TEST_F(VEQDynMatrixFunctionTest, EntriesAreTheFunctionsThatAMatrixWasMadeFrom) {
    const Vectorn u = ::Vector(x, y), v = ::Vector(y, x * y);
    // The list {u, v} gives columns, so (1, 1) is v[1] = x * y and the transpose has v[0] = y at
    // (1, 0). The six separate functions fill the other matrix by rows.
    const Matrixmxn columns = Matrix(factory, {u, v}), entries = Matrix(factory, 2, 3, {x, y, x, y, x, x * y});
    EXPECT_TRUE(u[1].Is(y) && (-u)[1].Is(-y));
    EXPECT_TRUE(columns(1, 1).Is(x * y) && Transpose(columns)(1, 0).Is(y) && (-columns)(0, 1).Is(-y));
    EXPECT_TRUE(entries(1, 2).Is(x * y) && Matrix(u)(1, 0).Is(y));
    const Matrix3x3 b = Block(1), c = Block(2);
    const Matrixmxn blocks = Matrix(Block(0), b, c, Block(3));
    // The four blocks are given as upper left, upper right, lower left and lower right. Column 4
    // is thus column 1 of b, and row 4 is row 1 of c.
    EXPECT_TRUE(blocks(1, 4).Is(b(1, 1)) && blocks(4, 1).Is(c(1, 1)));

    VEQDynRRMatrixmxn selection(2, 2);  // picks and scales the second row
    // With 3 at (0, 1), a * columns has 3 * columns(1, 0) = 3 y at (0, 0) and nothing in its
    // second row. Transposed, the 3 stands at (1, 0) and takes the first row instead, which gives
    // 3 x. From the right, a moves the first column into the second. The checks ask for these very
    // functions, without leftover terms that are multiplied by zero.
    selection(0, 1) = 3;
    const Matrixmxn a = Constant(factory, selection);
    EXPECT_TRUE((a * columns)(0, 0).Is(3.0 * y));
    EXPECT_TRUE((a * columns)(1, 0)->IsZero());
    EXPECT_TRUE((Transpose(a) * columns)(1, 0).Is(3.0 * x));
    EXPECT_TRUE((columns * a)(1, 1).Is(3.0 * y));
    EXPECT_TRUE((a * u).Is(::Vector(3.0 * y, Number(0))));
}

TEST_F(VEQDynMatrixFunctionTest, RefusesWhatAShortVectorCannotHold) {
    const Real components[] = {x, x, x, x, x, x, x};
    // Seven components and a negative count yield no vector, whereas zero components yield a valid
    // empty one. The 36 entries of a 6 by 6 matrix are too many for the same reason.
    EXPECT_FALSE(::Vector(factory, 7, components));
    EXPECT_FALSE(::Vector(factory, -1, components));
    EXPECT_EQ(::Vector(factory, 0, components)->GetN(), 0);
    EXPECT_FALSE(MatrixOf(6, 6, 0)->GetBuffer());
}

TEST_F(VEQDynMatrixFunctionTest, AForceStandsInAVectorWithItsLinearPartFirst) {
    const Vector w = Vector3(x, x, x), v = Vector3(y, y, y);
    const auto force = SpatialVector(w, v, VEQDynRRSpatialVector::eForce);
    const auto motion = SpatialVector(w, v, VEQDynRRSpatialVector::eMotion);
    // With false, a force swaps its halves so that v comes first; with true it keeps the order w,
    // v. A motion has that order already with false.
    EXPECT_TRUE(::Vector(force, false).Is(::Vector(v, w)));
    EXPECT_TRUE(::Vector(force, true).Is(::Vector(w, v)));
    EXPECT_TRUE(::Vector(motion, false).Is(::Vector(w, v)));
    // Reads three components from index 3 on, the second half, and the scaling carries over to the
    // part.
    EXPECT_TRUE(Vector3(x * ::Vector(w, v), 3).Is(x * v));
}

TEST_F(VEQDynMatrixFunctionTest, ASelectorPicksTheAlternativeInForce) {
    const auto formulation = CreateDAEFormulationVariable(factory, TYVDynDAEFormulation_VelocityCst);
    // The velocity formulation selects index 1, which is x, and the position formulation index 2,
    // which is y. The 10 in front shows that the choice does not start at index 0.
    const Vectorn alternatives = ::Vector(Number(10), x, y, x * y);
    const Real inForce = alternatives[formulation];
    const Boolean isPosition = formulation == Constant(factory, TYVDynDAEFormulation_PositionCst);
    EXPECT_EQ(inForce->GetCurrentResult(), x->GetResult());
    EXPECT_FALSE(isPosition->GetCurrentResult());
    formulation->SetResult(TYVDynDAEFormulation_PositionCst);
    EXPECT_EQ(inForce->GetCurrentResult(), y->GetResult());
    EXPECT_TRUE(isPosition->GetCurrentResult());
    // A constant selector leaves no choice to make at run time, so the result is the alternative
    // itself.
    EXPECT_TRUE(alternatives[formulation->CreateConstant()].Is(y));
    // The derivative is that of the chosen alternative y, hence 1; the selector contributes
    // nothing.
    EXPECT_TRUE(inForce->Differentiate(y)->GetCurrentResult() == 1.0) << "the selector is no number";
}

TEST_F(VEQDynMatrixFunctionTest, ATransformTurnsMotionsAndTellsItsPlacement) {
    const auto frame = Frame();
    const Matrixmxn transform = Matrix(frame);
    const VEQTYVTransformation placement = frame->GetCurrentResult();
    for (const double d : Numbers(transform->GetCurrentResult() - VEQDynRRMatrixmxn(placement)))
        EXPECT_NEAR(d, 0, 1e-12);
    Vector translation;
    Matrix3x3 rotation;
    // Fills both arguments. The rotation is that of the placement, but the translation is that of
    // its inverse: at x = 0.7 and y = -1.2 the frame slides by x * y = -0.84 along z, and 0.84
    // comes back as the third component.
    transform->ToTransformation(translation, rotation);
    const VEQTYVTransformation inverse = placement.Inverse();
    for (const double d : Numbers(rotation->GetCurrentResult() - placement.GetMatrix()))
        EXPECT_NEAR(d, 0, 1e-12);
    EXPECT_NEAR((translation->GetCurrentResult() - inverse.GetVector()).Norm(), 0, 1e-12);
}

}  // namespace
