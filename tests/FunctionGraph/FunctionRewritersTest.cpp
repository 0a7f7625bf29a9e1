#include "FunctionGraph/Rewriters/VEQDynExpandSimplifyFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynFunctionExpander.h"
#include "FunctionGraph/Rewriters/VEQDynHighLevelFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynSubstituteFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynTryFactoriseFunctionRewriter.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

using Function = Ptr<VEQDynFunction>;

class FunctionRewritersTest : public FunctionGraph {
protected:
    Vector V(double x, double y, double z) { return CreateVector3Variable(factory, {x, y, z}); }

    const RealVariable x = Variable(2), y = Variable(3), z = Variable(5);
    const Vector a = V(1, 2, 3), b = V(-1, 0, 2), c = V(0, 4, 1), d = V(2, 2, -3);
    const Matrix3x3 r = CreateMatrix3x3Variable(factory, {0, -1, 0, 1, 0, 0, 0, 0, 1});
};

TEST_F(FunctionRewritersTest, SubstitutionHappensOnce) {
    const RealVariable u = Variable(7);
    const auto substitute = [&](const Function& forX, const Function& forY, const Function& f) {
        VEQDynSubstituteFunctionRewriter rewriter;
        EXPECT_TRUE(rewriter.AddSubstitution(x, forX));
        EXPECT_TRUE(rewriter.AddSubstitution(y, forY));
        EXPECT_FALSE(rewriter.AddSubstitution(x, z));
        return rewriter.LinearDo(f);
    };
    EXPECT_TRUE(substitute(Constant(factory, 2), u, x * y + z).Is(2.0 * u + z));
    EXPECT_TRUE(substitute(x + 1.0, y * y, x * x * y).Is((x + 1.0) * (x + 1.0) * (y * y)));
    EXPECT_TRUE(substitute(u, x / z, z * y).Is(x)) << "the x that came in for y stays";
    EXPECT_TRUE(substitute(u, z, x).Is(u));
}

TEST_F(FunctionRewritersTest, VectorSumsGiveOutWhatTheyShare) {
    const Vector m = r * a;
    factory.SetAutoFactoriseSum(false);
    const std::vector<std::pair<Vector, Vector>> cases{
        {-a + -b, -(a + b)},
        {(a ^ b) + (a ^ c), a ^ (b + c)},
        {(a ^ c) + (b ^ c), (a + b) ^ c},
        {(a ^ b) + -(c ^ a), a ^ (b + c)},
        {(a ^ b) + -(c ^ b), (a - c) ^ b},
        {(a ^ b) + -(a ^ c), a ^ (b - c)},
        {(a ^ b) + -(b ^ c), (a + c) ^ b},
        {-(r * c) + r * b, r * (b - c)},
        {r * b + r * c, r * b + r * c},
        {a + (b ^ c), a + (b ^ c)},
    };
    for (std::size_t i = 0; i < cases.size(); ++i) {
        const auto& [sum, product] = cases[i];
        EXPECT_TRUE(VEQDynTryFactoriseFunctionRewriter().LinearDo(sum).Is(product)) << "case " << i;
        EXPECT_EQ(sum->GetCurrentResult(), product->GetCurrentResult()) << "case " << i;
    }
}

TEST_F(FunctionRewritersTest, ProductsGoIntoVectorSumsAndOppositeTermsCancel) {
    const Vector zero = Constant(factory, VEQTYV3Vector());
    factory.SetAutoFactoriseSum(false);
    const Matrix3x3 inertia = CreateMatrix3x3Variable(factory, VEQTYV3x3Matrix::Diagonal(1, 2, 3));
    inertia->SetName("Inertia of the wheel");
    const std::vector<std::pair<Vector, Vector>> cases{
        {r * (a + b), r * a + r * b},
        {r * (a + (b + c)), r * a + (r * b + r * c)},
        {r * (a ^ b), (r * a) ^ (r * b)},
        {inertia * (a ^ b), inertia * (a ^ b)},
        {r * (r * a), (r * r) * a},
        {a ^ (b + c), (a ^ b) + (a ^ c)},
        {(b + c) ^ a, (b ^ a) + (c ^ a)},
        {(a + b) - a, b},
        {(a - b) + (b - a), zero},
        {a + b, a + b},
        {(a + (b + c)) + (d - a), d + c + b},
    };
    for (std::size_t i = 0; i < cases.size(); ++i) {
        const auto& [product, sum] = cases[i];
        EXPECT_TRUE(VEQDynExpandSimplifyFunctionRewriter().LinearDo(product).Is(sum)) << "case " << i;
        EXPECT_EQ(sum->GetCurrentResult(), product->GetCurrentResult()) << "case " << i;
    }
    EXPECT_FALSE(factory.GetAutoFactoriseSum());
}

TEST_F(FunctionRewritersTest, PlacementsBecomeRotationsAndTranslations) {
    const auto p = Placement(r, a), q = Placement(r * r, b);
    VEQDynHighLevelFunctionRewriter rewriter;
    EXPECT_TRUE(rewriter.LinearDo(p * q).Is(Placement(r * (r * r), a + r * b)));
    EXPECT_TRUE(rewriter.LinearDo(Inverse(p)).Is(Placement(Inverse(r), -(Inverse(r) * a))));
    const auto motion = SpatialVector(c, d, VEQDynRRSpatialVector::eMotion);
    const auto force = SpatialVector(c, d, VEQDynRRSpatialVector::eForce);
    EXPECT_TRUE(
        rewriter.LinearDo(p * motion).Is(SpatialVector(r * c, r * d + (a ^ (r * c)), VEQDynRRSpatialVector::eMotion)));
    EXPECT_TRUE(
        rewriter.LinearDo(p * force).Is(SpatialVector(r * c + (a ^ (r * d)), r * d, VEQDynRRSpatialVector::eForce)));
}

TEST_F(FunctionRewritersTest, ExpandedVariablesBecomeNumbers) {
    VEQDynFunctionExpander expander;
    a->SetName("a");
    r->SetName("R");
    const Vector image = Vector::Cast(expander.LinearDo(r * a));
    EXPECT_TRUE(expander.LinearDo(r * a).Is(image));
    const Vector va = Vector::Cast(expander.LinearDo(a));
    const Matrix3x3 vr = Matrix3x3::Cast(expander.LinearDo(r));
    EXPECT_STREQ(va[2]->GetName().str(), "a_3");
    EXPECT_STREQ(vr(1, 2)->GetName().str(), "R_2_3");
    EXPECT_TRUE(image[1].Is(vr(1, 0) * va[0] + vr(1, 1) * va[1] + vr(1, 2) * va[2]));
}

TEST_F(FunctionRewritersTest, LongAndSharedGraphsAreWalkedOnce) {
    Real chain = x, shared = x;
    Vector path = Vector3(x, y, z), doubled = path;
    for (int i = 0; i < 100000; ++i)
        chain = sin(chain) + y;
    for (int i = 0; i < 1000; ++i)
        path = path + Vector3(x, chain, Constant(factory, 1.0 / (i + 1)));
    for (int i = 0; i < 60; ++i) {
        shared = sin(shared) * shared;
        doubled = doubled + r * doubled;
    }
    const Real all = chain + shared + r * (path + 1e-15 * doubled) * path;
    VEQDynSubstituteFunctionRewriter substitute;
    substitute.AddSubstitution(z, z + 0.0);
    VEQDynHighLevelFunctionRewriter highLevel;
    VEQDynFunctionExpander expander;
    VEQDynTryFactoriseFunctionRewriter factorise;
    VEQDynExpandSimplifyFunctionRewriter expand;
    for (VEQDynFunctionRewriter* rewriter :
         std::initializer_list<VEQDynFunctionRewriter*>{&substitute, &highLevel, &factorise, &expand, &expander}) {
        const Real rewritten = Real::Cast(rewriter->LinearDo(all));
        if (rewriter == &expander) continue;  // the components of r are new variables
        EXPECT_NEAR(rewritten->GetCurrentResult() / all->GetCurrentResult(), 1.0, 1e-9);
    }
}

}  // namespace
