#include <functional>

#include "tests/Support/FunctionGraphFixture.h"

namespace {

class DerivativesTest : public FunctionGraph {
protected:
    /// Vectors and rotations that depend on both variables in every component.
    Vector U() { return Vector3(x * y, sin(x) + y, 1.5 + cos(y) * x); }
    Vector V() { return Vector3(y - 0.3 * x, exp2(x), x * x + 2.0); }
    Matrix3x3 M() { return Matrix(U(), V(), Vector3(cos(x), y, x)); }
    static Real exp2(const Real& x) { return pow(Constant(x->GetFactory(), 2.0), x); }

    const RealVariable x = Variable(0), y = Variable(0);
};

TEST_F(DerivativesTest, OfRealFunctionsAgreeWithDifferences) {
    const Real a = 0.4 * sin(x + y), b = 1.2 + x * x;  // |a| < 1, b > 1
    const std::vector<std::pair<const char*, Real>> functions{
        {"sum", a + b},
        {"difference", a - b},
        {"product", a * b},
        {"quotient", a / b},
        {"minus", -a},
        {"inverse", Inverse(b)},
        {"power", pow(b, a)},
        {"square", pow(a, 2)},
        {"sqrt", sqrt(b)},
        {"ln", ln(b)},
        {"cos", cos(a)},
        {"sin", sin(a)},
        {"tan", tan(a)},
        {"acos", acos(a)},
        {"asin", asin(a)},
        {"atan2", atan2(a, b - 3.0)},
        {"abs", abs(a)},
        {"mod", mod(5.0 * b, 2.0)},
        {"max", max(a, y)},
        {"min", min(a, y)},
        {"choice", IfThenElse((a > 0.0 && !(b < 2.0)) || x == y, a * b, b / a)},
        {"second derivative", (sin(a) * b)->Differentiate(x)},
    };
    for (const auto& [name, f] : functions) {
        SCOPED_TRACE(name);
        for (int i = 0; i < 20; ++i) {
            x->SetResult(Random());
            y->SetResult(Random());
            ExpectDerivative(f, x);
            ExpectDerivative(f, y);
        }
    }
}

TEST_F(DerivativesTest, OfVectorsAndMatricesAgreeWithDifferences) {
    const Vector u = U(), v = V();
    const Matrix3x3 m = M(), n = Transpose(S(u)) * m;
    const Real s = x * y + 3.0;
    const std::vector<std::pair<const char*, Real>> reals{
        {"dot product", u * v},    {"norm", u->GetNorm()},   {"square norm", u.SquareNorm()},
        {"component", (u ^ v)[2]}, {"entry", (m * n)(1, 2)},
    };
    const std::vector<std::pair<const char*, Vector>> vectors{
        {"sum", u + v},
        {"difference", u - v},
        {"minus", -u},
        {"cross product", u ^ v},
        {"scaled", s * u},
        {"quotient", u / s},
        {"matrix times vector", m * v},
        {"row", (m * n)->GetLine(1)},
        {"unit vector", Normalized(u)},
        {"choice", IfThenElse(x < y, u, v)},
    };
    const std::vector<std::pair<const char*, Matrix3x3>> matrices{
        {"sum", m + n},
        {"difference", m - n},
        {"minus", -m},
        {"product", m * n},
        {"scaled", s * m},
        {"inverse", Inverse(m + n)},
        {"transpose", Transpose(m + n)},
        {"cross product matrix", S(u)},
        {"choice", IfThenElse(x < y, m, n)},
    };
    const auto expectAll = [&](const auto& functions) {
        for (const auto& [name, f] : functions) {
            SCOPED_TRACE(name);
            ExpectDerivative(f, x);
            ExpectDerivative(f, y);
        }
    };
    for (int i = 0; i < 20; ++i) {
        x->SetResult(Random());
        y->SetResult(Random());
        expectAll(reals);
        expectAll(vectors);
        expectAll(matrices);
    }
}

TEST_F(DerivativesTest, StayFiniteWhereAFactorIsZero) {
    x->SetResult(0);  // ln(0) stands in the derivative of the power, with the factor 0
    const Real derivative = pow(x, 2)->Differentiate(x);
    EXPECT_EQ(derivative->GetCurrentResult(), 0);
    x->SetResult(3);
    EXPECT_DOUBLE_EQ(derivative->GetCurrentResult(), 6);
}

}  // namespace
