/*
 * Checks that functions keep their value and take the expected form when they are simplified on
 * construction or rewritten. Two tests build random graphs side by side with plain values: real
 * expressions carry a bound of their rounding error, which decides whether and how closely to
 * compare, and chains of rotations use plain matrices with fixed tolerances. The other tests pin
 * down single simplifications and the behaviour of rewriting: what is shared, what is rebuilt, and
 * that a very long sum is handled.
 */
#include <functional>

#include "tests/Support/FunctionGraphFixture.h"

namespace {

/// A number with a bound of its rounding error, so that a simplified expression may round differently.
struct Plain {
    double value = 0.0;
    // An absolute bound. It is zero for variables and constants and grows with each operation.
    double error = 0.0;
    bool isSafe = true;  // no division by zero and no undecided comparison on the way
};

Plain Rounded(double value, double error, bool isSafe) {
    // Adds a few units of rounding relative to the result, 2e-15 for a value of 2. Overflow and
    // NaN make the result unusable for comparison.
    return {value, error + 1e-15 * std::abs(value), isSafe && std::isfinite(value)};
}
Plain operator+(const Plain& a, const Plain& b) {
    return Rounded(a.value + b.value, a.error + b.error, a.isSafe && b.isSafe);
}
// Changing the sign is exact, so no error is added.
Plain operator-(const Plain& a) {
    return {-a.value, a.error, a.isSafe};
}
Plain operator*(const Plain& a, const Plain& b) {
    // The error of a product: for 3 ± 0.01 times 2 ± 0.02 it is 3 * 0.02 + 2 * 0.01 + 0.0002 =
    // 0.0802.
    return Rounded(a.value * b.value, std::abs(a.value) * b.error + std::abs(b.value) * a.error + a.error * b.error,
                   a.isSafe && b.isSafe);
}
Plain operator/(const Plain& a, const Plain& b) {
    const double quotient = a.value / b.value;
    // For 6 ± 0.1 divided by 2 ± 0.01 this gives (0.1 + 3 * 0.01) / 2 = 0.065. The bound ignores
    // that the divisor itself may be smaller by its error; the condition below limits that to
    // about a tenth. A divisor of exactly zero fails the condition, as 0 > 0 is false.
    return Rounded(quotient, (a.error + std::abs(quotient) * b.error) / std::abs(b.value),
                   a.isSafe && b.isSafe && std::abs(b.value) > 10 * b.error);
}

class SimplificationTest : public FunctionGraph {
protected:
    // Gives a number from 0 to n - 1, so n must be positive.
    int Choose(int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); }
};

TEST_F(SimplificationTest, KeepsTheValueOfRandomRealExpressions) {
    struct Expression {
        Real function;
        // Recomputes the whole expression from the present results of the variables, so it needs
        // no update after they change.
        std::function<Plain()> plain;
    };
    int nbCompared = 0;
    for (int round = 0; round < 300; ++round) {
        factory.SetAutoFactoriseSum(round % 2);
        std::vector<Expression> pool;
        std::vector<RealVariable> variables;
        for (int i = 0; i < 3; ++i) {
            const RealVariable x = Variable(Random());
            variables.push_back(x);
            pool.push_back({x, [x] { return Plain{x->GetResult()}; }});
        }
        // NaN is marked from the start, so nothing computed from it is compared: a simplification
        // may remove it where plain arithmetic would not.
        for (const double c : {0.0, 1.0, -1.0, 2.5, std::nan("")})
            pool.push_back({Constant(factory, c), [c] { return Plain{c, 0, !std::isnan(c)}; }});
        for (int i = 0; i < 30; ++i) {
            // Copies, not references, because the push_back below may move the elements of the
            // vector.
            const auto [f, a] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            const auto [g, b] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            switch (Choose(6)) {
                case 0:
                    pool.push_back({f + g, [a, b] { return a() + b(); }});
                    break;
                case 1:
                    // Subtraction as adding the negative gives the same number and the same bound,
                    // as the negative is exact.
                    pool.push_back({f - g, [a, b] { return a() + -b(); }});
                    break;
                case 2:
                    pool.push_back({f * g, [a, b] { return a() * b(); }});
                    break;
                case 3:
                    pool.push_back({f / g, [a, b] { return a() / b(); }});
                    break;
                case 4:
                    pool.push_back({-f, [a] { return -a(); }});
                    break;
                case 5:
                    // With f = 1 and g = 3 the condition is false and the result is -3, as on the
                    // plain side, where 1 < 3 selects -q.
                    pool.push_back({IfThenElse(!(f < g), f, -g), [a, b] {
                                        const Plain p = a(), q = b();
                                        Plain result = p.value < q.value ? -q : p;
                                        // Both operands must be usable, even the one not returned,
                                        // because both decide the comparison. Equal operands are
                                        // excluded too, since their distance of 0 is never greater
                                        // than the bound.
                                        result.isSafe = p.isSafe && q.isSafe &&
                                                        std::abs(p.value - q.value) > 10 * (p.error + q.error);
                                        return result;
                                    }});
                    break;
            }
        }
        // The first pass compares at the values the graph was built with, the later ones after a
        // change, so results kept from before would show.
        for (int change = 0; change < 3; ++change) {
            for (const Expression& e : pool) {
                const Plain plain = e.plain();
                if (!plain.isSafe || plain.error > 1e-3) continue;
                ++nbCompared;
                // The tolerance follows the bound, so a plain variable, with an error of 0, has to
                // match exactly.
                ASSERT_NEAR(e.function->GetCurrentResult(), plain.value, 10 * plain.error) << "in round " << round;
            }
            for (const RealVariable& x : variables)
                x->SetResult(Random());
        }
    }
    // Guards against a test that skips nearly everything. Each round has 3 + 5 + 30 = 38
    // expressions, which makes 34200 candidates in 300 rounds of three passes.
    EXPECT_GT(nbCompared, 10000);
}

TEST_F(SimplificationTest, KeepsTheValueOfRandomChainsOfRotations) {
    const RealVariable angle = Variable(0.3);
    const Real c = cos(angle), s = sin(angle), zero = Constant(factory, 0), one = Constant(factory, 1);
    const auto about = [](double x, double y, double z, double a) {
        VEQTYV3x3Matrix m;
        m.SetRotation(VEQTYV3Vector(x, y, z), a);
        return m;
    };
    const VEQTYV3x3Matrix fixed = about(1, 2, 3, 0.7), other = about(-1, 0, 2, 2.0);
    // Every entry pairs a rotation with its plain value. Only rotations may be added, because the
    // plain inverse below is the transpose.
    std::vector<std::pair<Matrix3x3, VEQTYV3x3Matrix>> matrices{
        {Matrix({{c, -s, zero}, {s, c, zero}, {zero, zero, one}}), about(0, 0, 1, 0.3)},
        {Matrix({{one, zero, zero}, {zero, c, -s}, {zero, s, c}}), about(1, 0, 0, 0.3)},
        {Constant(factory, fixed), fixed},
        {Constant(factory, other), other},
        {Constant(factory, VEQTYV3x3Matrix()), VEQTYV3x3Matrix()},
    };
    const VEQTYV3Vector v(1, -2, 0.5);
    std::vector<std::pair<Vector, VEQTYV3Vector>> vectors{{Constant(factory, v), v},
                                                          {Constant(factory, VEQTYV3Vector()), {}},
                                                          {Vector3(c, s, angle), {std::cos(0.3), std::sin(0.3), 0.3}}};
    for (int i = 0; i < 3000; ++i) {
        // Copied, since emplace_back may move the elements that these names would otherwise refer
        // to.
        const auto [f, a] = matrices[static_cast<std::size_t>(Choose(static_cast<int>(matrices.size())))];
        const auto [g, b] = matrices[static_cast<std::size_t>(Choose(static_cast<int>(matrices.size())))];
        const auto [u, p] = vectors[static_cast<std::size_t>(Choose(static_cast<int>(vectors.size())))];
        const auto [w, q] = vectors[static_cast<std::size_t>(Choose(static_cast<int>(vectors.size())))];
        switch (Choose(8)) {
            case 0:
            case 1:
                matrices.emplace_back(f * g, a * b);
                break;
            case 2:
                matrices.emplace_back(Inverse(f), a.Transpose());
                break;
            case 3:
                matrices.emplace_back(Transpose(f), a.Transpose());
                break;
            case 4:
                vectors.emplace_back(f * u, a * p);
                break;
            case 5:
                // Both terms end in the same vector, which gives the simplification a common
                // factor on the right.
                vectors.emplace_back(f * u - g * u, a * p - b * p);
                break;
            case 6:
                vectors.emplace_back(0.5 * (-u ^ w), 0.5 * Cross(-p, q));
                break;
            case 7:
                // The plain side already uses the factored form, which equals the sum of the two
                // products up to rounding.
                vectors.emplace_back(f * u + f * w, a * (p + q));
                break;
        }
        for (const double& d : Numbers(matrices.back().first->GetCurrentResult() - matrices.back().second))
            ASSERT_NEAR(d, 0, 1e-10);
        // Sums let the vectors grow, so their tolerance grows too. Entries of a rotation never
        // exceed 1, and a fixed one will do above.
        const double size = 1 + vectors.back().second.Norm();
        for (const double& d : Numbers(vectors.back().first->GetCurrentResult() - vectors.back().second))
            ASSERT_NEAR(d, 0, 1e-10 * size);
        // Falls back to the five initial matrices, and below to the three initial vectors, which
        // bounds the depth of the chains and the rounding they gather.
        if (matrices.size() > 60) matrices.resize(5);
        if (vectors.size() > 60) vectors.resize(3);
    }
}

TEST_F(SimplificationTest, ReturnsOperandsAndSharedPartsWhereItCan) {
    const RealVariable x = Variable(2), y = Variable(3), z = Variable(4);
    EXPECT_TRUE((0.0 + x).Is(x) && (1.0 * x).Is(x) && (x - 0.0).Is(x) && (x / 1.0).Is(x));
    EXPECT_TRUE((x - x)->IsZero());
    EXPECT_TRUE((-(-x)).Is(x));
    EXPECT_TRUE((-x * -y).Is(x * y));
    EXPECT_TRUE((x * y + x * z).Is(x * (y + z)));
    const Real two = Constant(factory, 2), three = Constant(factory, 3);
    EXPECT_TRUE((x * two * three).Is(x * (two * three))) << "constants that meet are multiplied once";
    // At x = 2 the logarithm is minus infinity, and multiplying the numbers would give NaN, so the
    // zero has to come from the simplification.
    EXPECT_TRUE((0.0 * ln(x - 2.0))->IsZero()) << "not 0 times infinity";
    const Vector u = Vector3(x, y, z), v = Vector3(y, z, x);
    EXPECT_TRUE(u.GetY().Is(y));
    EXPECT_TRUE((u ^ u)->IsZero());
    EXPECT_TRUE((-u ^ v).Is(-(u ^ v)));
    const Matrix3x3 a = S(u), b = S(v);
    EXPECT_TRUE((Inverse(a) * a)->IsOne());
    // The inverse meets its matrix only after regrouping, as a is the left factor inside the
    // second product.
    EXPECT_TRUE((b * Inverse(a) * (a * b)).Is(b * b));
    EXPECT_TRUE((Inverse(a) * (a * u)).Is(u));
    // The product a * u * v is a number, so a is no left factor of the scaled vector, and the
    // inverse has nothing to cancel.
    const Vector scaled = (a * u * v) * v;
    EXPECT_TRUE((Inverse(a) * scaled)->GetArgument(1).Is(scaled)) << "a inside of a number cancels nothing";
    EXPECT_TRUE(Transpose(a * b).Is(Transpose(b) * Transpose(a)));
    EXPECT_FALSE(((x * a) * Inverse(a))->GetType() == eReal) << "the factor of a scaled matrix is no matrix";
    EXPECT_TRUE(IfThenElse(!(x < y), u, v).Is(IfThenElse(x < y, v, u)));
}

TEST_F(SimplificationTest, RewritingRebuildsWhatLiesAbove) {
    const RealVariable x = Variable(2), y = Variable(3);
    const Real f = sin(x * y) + mod(x, 2.0), shared = cos(f);
    shared->SetName("shared");
    ReplaceFunction unchanged(nullptr, nullptr);
    EXPECT_TRUE(unchanged.RewriteArgument(shared).Is(shared));
    const int nbCalls = unchanged.nbCalls;
    // Part of the function rewritten before, so its result must come from memory and the number of
    // calls must not change.
    EXPECT_TRUE(unchanged.RewriteArgument(f).Is(f));
    EXPECT_EQ(unchanged.nbCalls, nbCalls) << "every function is rewritten once";

    ReplaceFunction zeroForY(y, Constant(factory, 0));
    const Real rewritten = zeroForY.RewriteArgument(shared);
    // The product x * y collapses to zero when it is rebuilt, the untouched mod term is reused,
    // and everything above is built anew.
    EXPECT_TRUE(rewritten.Is(cos(sin(Constant(factory, 0)) + mod(x, 2.0))));
    EXPECT_EQ(rewritten->GetName(), "shared");
}

TEST_F(SimplificationTest, RewritesALongSumWithoutDeepRecursion) {
    const RealVariable x = Variable(1), y = Variable(2);
    Real sum = x;
    for (int i = 0; i < 20000; ++i)
        sum += Variable(1);
    ReplaceFunction replace(x, y);
    // Replacing x by y turns 1 + 20000 into 2 + 20000.
    EXPECT_EQ(replace.RewriteArgument(sum)->GetCurrentResult(), 20002);
}

}  // namespace
