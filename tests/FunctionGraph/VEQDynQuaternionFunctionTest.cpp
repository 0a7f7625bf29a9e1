/*
 * Checks quaternion functions: their arithmetic, their simplification, and the conversions from
 * matrices and frames and to angles. The variables x and y feed both true rotations and
 * quaternions of other lengths, so that a rule which holds for rotations alone is noticed when it
 * is applied too widely. Random products are compared with plain quaternions, whereas the shorter
 * tests ask for the exact function that a simplification should leave.
 */
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"

#include <numbers>

#include "tests/Support/FunctionGraphFixture.h"

namespace {

using Rotation = Ptr<VEQDynQuaternionFunction>;
using Frame = Ptr<VEQDynPlacementFunction>;

constexpr double pi = std::numbers::pi;
// Has length 1, as 4 * 0.25 = 1, and turns by 120 degrees, which maps the coordinate axes onto
// each other up to sign.
const VEQTYVQuaternion half(0.5, -0.5, 0.5, 0.5);

class VEQDynQuaternionFunctionTest : public FunctionGraph {
protected:
    Real Number(double c) { return Constant(factory, c); }
    /// The turn about axis 1, 2 or 3 (x, y, z) whose half angle has this cosine and sine.
    Rotation About(int axis, const Real& cosine, const Real& sine) {
        Real q[4] = {cosine, Number(0), Number(0), Number(0)};
        // The axis must be 1 to 3, since index 0 holds the cosine.
        q[axis] = sine;
        return Quaternion(q);
    }
    Rotation About(int axis, const Real& halfAngle) { return About(axis, cos(halfAngle), sin(halfAngle)); }
    // In general not of length 1, hence no rotation.
    Rotation Any() { return Quaternion(x * y, x - 1.0, sin(y), y * y); }
    // Takes the full angle, unlike About, which takes half of it: TurnAboutZ(q) belongs to
    // About(3, q / 2).
    Matrix3x3 TurnAboutZ(const Real& q) {
        return Matrix({{cos(q), -sin(q), Number(0)}, {sin(q), cos(q), Number(0)}, {Number(0), Number(0), Number(1)}});
    }
    Matrix3x3 TurnAboutX(const Real& q) {
        return Matrix({{Number(1), Number(0), Number(0)}, {Number(0), cos(q), -sin(q)}, {Number(0), sin(q), cos(q)}});
    }
    VEQTYVQuaternion RandomRotation() {
        VEQTYVQuaternion q(Random(), Random(), Random(), Random());
        q.Normalize();
        return q;
    }
    void ExpectNear(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b, double tolerance = 1e-9) {
        // Relative to the length of b, since products of quaternions that are no rotations can
        // become long.
        EXPECT_LE((a - b).Norm(), tolerance * (1 + b.Norm()));
    }
    void ExpectNear(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
        for (const double d : Numbers(a - b))
            EXPECT_NEAR(d, 0, 1e-9);
    }

    const RealVariable x = Variable(0.4), y = Variable(-0.7);
};

TEST_F(VEQDynQuaternionFunctionTest, DerivativesAgreeWithDifferences) {
    // p and q have arbitrary lengths, z is a rotation about one axis, and the constant permutes
    // axes. The list below combines them so that different rules for products come into play.
    const Rotation p = Any(), q = Quaternion(y, cos(x), x, Number(2)), z = About(3, x),
                   constant = Constant(factory, half);
    const std::vector<std::pair<const char*, Rotation>> quaternions{
        {"sum", p + q},
        {"difference", p - q},
        {"minus", -(p * q)},
        {"product", p * q},
        {"conjugate", Transpose(p * q)},
        {"turns about one axis", z * About(3, y * y)},
        {"turns about two axes", z * About(2, x * y)},
        // The derivative of the first factor is a constant that is no rotation.
        {"product with a scaled axis", Quaternion(2.0 * x, Number(0), Number(0), Number(1)) * z},
        {"constants that permute the axes", constant * (p * Constant(factory, VEQTYVQuaternion(1, 2, 3, 4)))},
        {"turned matrix", ExportToQuaternion(TurnAboutX(x * y) * TurnAboutZ(x))},
    };
    for (const auto& [name, f] : quaternions) {
        SCOPED_TRACE(name);
        for (int i = 0; i < 20; ++i) {
            x->SetResult(Random());
            y->SetResult(Random());
            ExpectDerivative(f, x);
            ExpectDerivative(f, y);
            // Multiplying by p and taking one component also tests the derivative of a quaternion
            // inside a larger expression.
            ExpectDerivative((f * p)[2], x);
            ExpectDerivative(Matrix(f), y, 1e-5);
        }
    }
}

TEST_F(VEQDynQuaternionFunctionTest, SimplifyingKeepsTheValueOfRandomProducts) {
    struct Expression {
        Rotation function;
        std::function<VEQTYVQuaternion()> plain;
    };
    // Returns a copy, so the chosen expressions survive when the pool grows.
    const auto choose = [&](auto& from) { return from[random() % from.size()]; };
    for (int round = 0; round < 200; ++round) {
        std::vector<Expression> pool;
        // Besides rotations there are the zero quaternion and one of length 2 along the third
        // axis, for which rules about unit quaternions do not hold.
        for (const VEQTYVQuaternion& c :
             {half, half.Conjugate(), VEQTYVQuaternion(), VEQTYVQuaternion(0, 0, 0, 0), VEQTYVQuaternion(0, 0, 0, 2),
              VEQTYVQuaternion(std::cos(1), 0, std::sin(1), 0), RandomRotation()})
            pool.push_back({Constant(factory, c), [c] { return c; }});
        // Gives each of the three axes one turn by x and one by y, so that products about a common
        // axis occur as well as products about different ones.
        for (int i = 0; i < 6; ++i) {
            const Real& angle = i < 3 ? x : y;
            const int axis = 1 + i % 3;
            Real c = cos(angle), s = sin(angle);
            // Swapping and changing signs still describes a turn, by another half angle: sin a and
            // cos a are the cosine and sine of pi / 2 - a, and -cos a and sin a those of pi - a.
            // The simplification has to find the right angle in every such form.
            if (random() % 2) std::swap(c, s);
            if (random() % 2) c = -c;
            if (random() % 2) s = -s;
            pool.push_back({About(axis, c, s), [=] {
                                VEQTYVQuaternion q(c->GetCurrentResult(), 0, 0, 0);
                                q[axis] = s->GetCurrentResult();
                                return q;
                            }});
        }
        pool.push_back({Any(), [this] {
                            // Repeats the formula of Any in plain numbers, so a change there has
                            // to be made here too.
                            const double a = x->GetResult(), b = y->GetResult();
                            return VEQTYVQuaternion(a * b, a - 1, std::sin(b), b * b);
                        }});
        for (int i = 0; i < 30; ++i) {
            const auto [f, a] = choose(pool);
            const auto [g, b] = choose(pool);
            // Four of the eight numbers fall to the default, which makes half of the new
            // expressions products.
            switch (random() % 8) {
                case 0:
                    pool.push_back({f + g, [a, b] { return a() + b(); }});
                    break;
                case 1:
                    pool.push_back({f - g, [a, b] { return a() - b(); }});
                    break;
                case 2:
                    pool.push_back({Transpose(f), [a] { return a().Conjugate(); }});
                    break;
                case 3:
                    pool.push_back({-f, [a] { return -a(); }});
                    break;
                default:
                    pool.push_back({f * g, [a, b] { return a() * b(); }});
            }
        }
        // The first pass uses the values present while the pool was built, the other two use new
        // ones.
        for (int change = 0; change < 3; ++change) {
            for (const Expression& e : pool)
                ExpectNear(e.function->GetCurrentResult(), e.plain(), 1e-8);
            x->SetResult(Random());
            y->SetResult(Random());
        }
        if (HasFailure()) break;
    }
}

TEST_F(VEQDynQuaternionFunctionTest, TurnsAboutOneAxisAddTheirAngles) {
    for (int axis = 1; axis <= 3; ++axis) {
        EXPECT_TRUE((About(axis, x) * About(axis, y)).Is(About(axis, x + y)));
        // The pair -cos x, sin x belongs to the half angle pi - x, and that is the angle which
        // must be added to y.
        EXPECT_TRUE((About(axis, -cos(x), sin(x)) * About(axis, y)).Is(About(axis, (pi - x) + y)));
    }
    // A constant turn joins in as well: 0.6 and 0.8 are the cosine and sine of about 0.927, which
    // is added to x.
    const Rotation constant = Constant(factory, VEQTYVQuaternion(0.6, 0, 0, 0.8));
    EXPECT_TRUE((About(3, x) * constant).Is(About(3, x + std::atan2(0.8, 0.6))));
    // Turns about different axes have no common angle, so the product remains.
    EXPECT_EQ((About(3, x) * About(2, x))->GetOperation(), eProduct);
}

TEST_F(VEQDynQuaternionFunctionTest, HalfQuaternionsPermuteTheComponents) {
    const Rotation h = Constant(factory, half), q = Any() * About(1, x);
    // Turning q by h leaves the first component alone and moves the others. By Hamilton's rule the
    // components 1, 2, 3 become -q[2], q[3], -q[1], so no multiplication is left and the result is
    // made from coefficients.
    const Rotation permuted = h * (q * Transpose(h));
    ASSERT_EQ(permuted->GetOperation(), eQuaternionFromCoefficients);
    EXPECT_TRUE(permuted[0].Is(q[0]));
    ExpectNear(permuted->GetCurrentResult(), half * q->GetCurrentResult() * half.Conjugate());
}

TEST_F(VEQDynQuaternionFunctionTest, ComponentsAreThoseItWasMadeFrom) {
    const Rotation q = Any();
    EXPECT_TRUE(q[2].Is(sin(y)));
    // For quaternions Transpose is the conjugate: it changes the sign of the last three
    // components, and twice applied it gives the same function back.
    EXPECT_TRUE(Transpose(Transpose(q * q)).Is(q * q));
    EXPECT_TRUE(Transpose(q).Is(Quaternion(q[0], -q[1], -q[2], -q[3])));
    // A component of a product is a function of its own that refers to the product by index.
    EXPECT_EQ((q * q)[3]->GetName(), "QuaternionCoefficient 3");
    EXPECT_TRUE(q->CreateOne()->IsOne() && q->CreateZero()->IsZero());
    // A zero cosine means a half turn, here about x, which reverses y and z.
    ExpectNear(Matrix(Constant(factory, VEQTYVQuaternion(0, 1, 0, 0)))->GetResult(),
               VEQTYV3x3Matrix(1, 0, 0, 0, -1, 0, 0, 0, -1));
}

TEST_F(VEQDynQuaternionFunctionTest, ARotationOfAnyFormBecomesItsQuaternion) {
    // Entries that tell nothing, so that the largest component decides: each of the four is the largest somewhere.
    std::vector<RealVariable> m;
    // The zeros are placeholders. They form no rotation, and the loop below sets the entries
    // before anything is evaluated.
    for (int i = 0; i < 9; ++i)
        m.push_back(Variable(0));
    const Matrix3x3 any = Matrix({{m[0], m[1], m[2]}, {m[3], m[4], m[5]}, {m[6], m[7], m[8]}});
    const VEQTYV3Vector t(1, 2, 3);
    const Frame frame = Placement(TurnAboutZ(x), Constant(factory, t)), turned = Placement(any, Constant(factory, t));
    const Frame fixed = Constant(factory, VEQTYVTransformation(t, half.GetMatrix()));
    const std::vector<std::pair<const char*, Matrix3x3>> rotations{
        {"entries", any},
        {"turn about x", TurnAboutX(x)},
        {"product", any * TurnAboutX(x)},
        {"inverse", Inverse(any) * TurnAboutZ(y)},
        {"transpose", Transpose(TurnAboutX(x))},
        {"of a chain of frames", (frame * Inverse(turned) * fixed).GetRotation()},
        {"of a choice of frames", IfThenElse(x > y, frame, turned).GetRotation()},
        {"constant", Constant(factory, half.GetMatrix())},
    };
    // Converted once, before the entries have their values, so the choice of the largest component
    // has to be made at evaluation.
    std::vector<Rotation> quaternions;
    for (const auto& [name, r] : rotations)
        quaternions.push_back(ExportToQuaternion(r));
    for (int i = 0; i < 200; ++i) {
        const VEQTYV3x3Matrix r = RandomRotation().GetMatrix();
        // Row by row: k = 5 is row 5 / 3 = 1 and column 5 % 3 = 2, the place of m[5] in the
        // matrix.
        for (int k = 0; k < 9; ++k)
            m[static_cast<std::size_t>(k)]->SetResult(r(k / 3, k % 3));
        x->SetResult(Random());
        y->SetResult(Random());
        for (std::size_t k = 0; k < rotations.size(); ++k) {
            SCOPED_TRACE(rotations[k].first);
            // Compares matrices, because a quaternion and its negative stand for the same rotation
            // and either may come back.
            ExpectNear(quaternions[k]->GetCurrentResult().GetMatrix(), rotations[k].second->GetCurrentResult());
        }
    }
    // Entries made of cos x and sin x are recognised as a turn, whose quaternion has half the
    // angle.
    EXPECT_TRUE(quaternions[1].Is(About(1, x / 2.0)));
    // The factor has the value 1, so the matrix is still a rotation and its quaternion must have
    // length 1.
    const Rotation scaled = ExportToQuaternion(Number(1) * (x / x) * any);
    EXPECT_NEAR(scaled->GetCurrentResult().Norm(), 1, 1e-9) << "a scaled matrix is no product of rotations";
}

TEST_F(VEQDynQuaternionFunctionTest, AnglesRebuildTheRotation) {
    const auto turn = [](const VEQTYV3Vector& axis, const Real& angle) {
        VEQTYV3x3Matrix m;
        m.SetRotation(axis, angle->GetCurrentResult());
        return m;
    };
    const std::vector<Matrix3x3> rotations{TurnAboutX(x), TurnAboutX(y) * TurnAboutZ(x) * TurnAboutX(x),
                                           Constant(factory, RandomRotation().GetMatrix())};
    for (const Matrix3x3& r : rotations) {
        Real angles[3];
        ExportAngles(Placement(r, Constant(factory, VEQTYV3Vector())), angles);
        for (int i = 0; i < 50; ++i) {
            // The range goes beyond a full turn of about 6.28 both ways, so angles that wrap round
            // are met too.
            x->SetResult(Random(-7, 7));
            y->SetResult(Random(-7, 7));
            // The angles turn about x first, then y, then z. The rebuilt rotation is compared and
            // not the angles, because different triples can describe one rotation.
            ExpectNear(turn({0, 0, 1}, angles[2]) * turn({0, 1, 0}, angles[1]) * turn({1, 0, 0}, angles[0]),
                       r->GetCurrentResult());
        }
        if (&r == &rotations[0]) {
            // A turn about x alone gives its angle back, reduced to one full turn, and the other
            // two angles vanish as functions.
            EXPECT_TRUE(angles[0].Is(mod(x, 2 * pi))) << "twice the half angle";
            EXPECT_TRUE(angles[1]->IsZero() && angles[2]->IsZero());
        }
    }
}

TEST_F(VEQDynQuaternionFunctionTest, RoundingDoesNotMakeARightAngleNoNumber) {
    // The sine of the middle angle is 2 h h, which rounding lifts just above 1, where the arc sine
    // is undefined. The result has to be pi / 2.
    const double h = 0.7071067811865476;  // 2 h h > 1
    Real angles[3];
    ExportAngles(Constant(factory, VEQTYVQuaternion(h, 0, h, 0)), angles);
    EXPECT_DOUBLE_EQ(angles[1]->GetResult(), pi / 2);
    // A component that is no number must still show in the angle, so limiting the sine to 1 may
    // not hide it.
    ExportAngles(Constant(factory, VEQTYVQuaternion(std::nan(""), 0, h, 0)), angles);
    EXPECT_TRUE(std::isnan(angles[1]->GetResult()));
}

TEST_F(VEQDynQuaternionFunctionTest, AFactorIsDistributedOverTheTermsOfASum) {
    // Switched off so that z * x + z * y is not gathered into a product again, which would undo
    // what is being checked.
    factory.SetAutoFactoriseSum(false);
    const RealVariable z = Variable(3);
    EXPECT_TRUE(DistributeProduct(z, (x + y) - z).Is((z * x + z * y) + -(z * z)));
    // The factor also cancels against the divisors: 2 * (x / 2) is x itself.
    EXPECT_TRUE(DistributeProduct(Number(2), x / 2.0 - y / 2.0).Is(x - y));
}

}  // namespace
