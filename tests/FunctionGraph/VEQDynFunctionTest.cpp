/*
 * Tests the core of the function graph: sharing of equal expressions, evaluation after changes,
 * derivatives, lifetime and lookup. Variables are set, and the results of functions built on them
 * are then read in two ways, by asking a function for its current result or by updating an
 * evaluation list and reading stored results. Several tests tell the two kinds of reading apart,
 * since GetResult returns what was stored last and can show whether something was computed at all.
 */
#include <limits>

#include "tests/CountingNew.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

class VEQDynFunctionTest : public FunctionGraph {};

TEST_F(VEQDynFunctionTest, EqualExpressionsAreOneFunction) {
    const RealVariable a = Variable(1), b = Variable(2);
    EXPECT_TRUE((a + b).Is(b + a));
    EXPECT_TRUE((a * b).Is(b * a));
    // Exchanging the sides turns > into <, so one comparison serves both spellings.
    EXPECT_TRUE((a > b).Is(b < a));
    EXPECT_TRUE(mod(a, 1.0).Is(mod(a, 1.0)));
    EXPECT_FALSE(mod(a, 1.0).Is(mod(a, 2.0)));
    EXPECT_FALSE(a.Is(b));
    // The ID counter reveals whether a function was created: building sin(a) twice may advance it
    // by one only. The first is held in a variable so that it still exists when the second is
    // requested.
    const int next = factory.GetUniqueID();
    const Real kept = sin(a);
    EXPECT_TRUE(sin(a).Is(kept));
    EXPECT_EQ(factory.GetUniqueID(), next + 1);
}

TEST_F(VEQDynFunctionTest, ConstantsOfEqualValueAreOneFunctionAlsoForNaN) {
    // NaN is unequal to itself, so a search by == would miss the existing constant and make
    // another one each time.
    const Real notANumber = Constant(factory, nan), two = Constant(factory, 2.0), zero = Constant(factory, 0.0);
    EXPECT_TRUE(Constant(factory, 2).Is(two));
    // The two zeros compare equal although their signs differ, and share one constant.
    EXPECT_TRUE(Constant(factory, -0.0).Is(zero));
    EXPECT_TRUE(Constant(factory, nan).Is(notANumber));
    EXPECT_FALSE(notANumber.Is(two));
    EXPECT_FALSE(notANumber->IsZero() || notANumber->IsOne());
    const VEQTYV3Vector v(nan, 1, 2);
    EXPECT_TRUE(Constant(factory, v).Is(Constant(factory, v)));
    EXPECT_TRUE(std::isnan(notANumber->GetCurrentResult()));
}

TEST_F(VEQDynFunctionTest, ComputesOnlyWhatDependsOnAChange) {
    const RealVariable a = Variable(1), b = Variable(2);
    const Real onA = sin(a), onB = cos(b), both = onA + onB;
    // Fills the stored results, so that only the change of b is left to be handled afterwards.
    both->GetCurrentResult();
    b->SetResult(3);
    // A value written past the rules stays where nothing is computed.
    struct Spy : VEQDynRealFunction {
        static double& ResultOf(const Real& f) { return static_cast<const Spy&>(*f).result_; }
    };
    // onA does not depend on b. If it were computed again, the planted 100 would be replaced by
    // sin(1) and the sum below would differ.
    Spy::ResultOf(onA) = 100;
    EXPECT_EQ(both->GetCurrentResult(), 100 + std::cos(3));
    EXPECT_EQ(onB->GetCurrentResult(), std::cos(3));
    // Now onA does depend on the change, and computing it overwrites the planted value.
    a->SetResult(2);
    EXPECT_EQ(both->GetCurrentResult(), std::sin(2) + std::cos(3));
}

TEST_F(VEQDynFunctionTest, AChoiceComputesItsChosenBranchAlone) {
    const RealVariable x = Variable(1);
    const Real positive = ln(x), negative = x * x;
    const Real choice = IfThenElse(x > 0.0, positive, negative);
    // The condition becomes false, so x * x gives 9 and the logarithm must be left alone.
    x->SetResult(-3);
    EXPECT_EQ(choice->GetCurrentResult(), 9);
    EXPECT_EQ(positive->GetResult(), 0) << "ln(1), not the NaN of ln(-3)";
    x->SetResult(std::exp(1));
    EXPECT_DOUBLE_EQ(choice->GetCurrentResult(), 1);
    // Still the 9 from x = -3; had this branch been computed again at x = e, it would hold about
    // 7.39.
    EXPECT_EQ(negative->GetResult(), 9);
}

TEST_F(VEQDynFunctionTest, AnEvaluationListReadsLikeTheFunctionsThemselves) {
    const RealVariable x = Variable(1), y = Variable(2), z = Variable(3);
    const Real f = x * sin(y), g = 1.0 + IfThenElse(x < y, f / x, sqrt(z) * f);
    VEQDynFunctionFactory::Functions roots;
    roots.Append(f);
    roots.Append(g);
    VEQDynEvaluationList list(roots);
    for (int i = 0; i < 64; ++i) {  // every choice of variables to change, in changing order
        // 5 and 8 have no common factor, so eight steps yield each number from 0 to 7 once: 0, 5,
        // 2, 7, 4, 1, 6, 3. Each bit stands for one variable; 5 changes x and z but not y.
        const int changes = 5 * i % 8;
        if (changes & 1) x->SetResult(Random());
        if (changes & 2) y->SetResult(Random());
        // z goes under a square root and is therefore drawn from a range without negative numbers.
        if (changes & 4) z->SetResult(Random(0, 2));
        list.Update();
        const double a = x->GetResult(), b = y->GetResult(), c = z->GetResult();
        EXPECT_DOUBLE_EQ(f->GetResult(), a * std::sin(b));
        // Repeats the operations of g in the same order, including the division by a that would
        // cancel, to keep the rounding alike.
        EXPECT_DOUBLE_EQ(g->GetResult(), 1 + (a < b ? a * std::sin(b) / a : std::sqrt(c) * (a * std::sin(b))));
    }
}

TEST_F(VEQDynFunctionTest, AnEvaluationListNoticesParametersThatHadRestedAtZero) {
    // Both factors start at zero, so their products rest at zero while x and y already change. The
    // list must notice when a factor wakes up and then use the present x and y.
    const RealVariable x = Variable(1), y = Variable(2), stiffness = Variable(0), damping = Variable(0);
    const Vector way = Vector3(x * y, x + y, sin(x)), load = stiffness * way + damping * Vector3(y, x, y);
    const Real f = load * Vector3(x, y, y) + x;
    VEQDynFunctionFactory::Functions roots{f};
    VEQDynEvaluationList list(roots);
    for (int i = 0; i < 1000; ++i) {
        x->SetResult(Random());
        if (i % 3 == 0) y->SetResult(Random());
        // Happens at 20, 90, 160 and so on, setting zero and a random number in turn. The damping
        // starts with a random number at 30, so each factor is at times active alone, and at times
        // both or neither are.
        if (i % 70 == 20) stiffness->SetResult(i % 4 == 0 ? 0.0 : Random());
        if (i % 90 == 30) damping->SetResult(i % 4 == 0 ? 0.0 : Random());
        list.Update();
        const double a = x->GetResult(), b = y->GetResult(), k = stiffness->GetResult(), d = damping->GetResult();
        // The scalar product written out: the first bracket is (ab, a + b, sin a) times (a, b, b),
        // the second (b, a, b) times the same vector.
        const double expected = k * (a * b * a + (a + b) * b + std::sin(a) * b) + d * (b * a + a * b + b * b) + a;
        ASSERT_NEAR(f->GetResult(), expected, 1e-12) << "update " << i;
    }
}

TEST_F(VEQDynFunctionTest, EvaluationAllocatesNothing) {
    const RealVariable x = Variable(1), y = Variable(2);
    const Vector u = Vector3(x, y, sin(x)), v = IfThenElse(x < y, S(u) * u, u ^ Vector3(y, x, x));
    const Real f = v * u + pow(y, x);
    VEQDynFunctionFactory::Functions roots{v, f, f->Differentiate(x)};
    VEQDynEvaluationList list(roots);
    int nbBefore = 0;
    for (int i = 0; i < 10; ++i) {
        x->SetResult(i);
        list.Update();
        // Changing y after the update leaves work for the direct call, so both ways of evaluating
        // are counted. As x rises and y falls, x < y turns false at i = 3, which brings the other
        // branch of v into the count.
        y->SetResult(5 - i);
        f->GetCurrentResult();
        if (i == 0) nbBefore = nbNews;  // the first walk may have made room for later ones
    }
    EXPECT_EQ(nbNews, nbBefore);
}

TEST_F(VEQDynFunctionTest, ASumOfManyVariablesNeedsNoDeepRecursion) {
    // Each addition takes the previous sum as an operand. A recursion with one call for each of
    // 100000 levels could exhaust the stack.
    constexpr int n = 100000;
    std::vector<RealVariable> variables;
    Real sum = Constant(factory, 0);
    for (int i = 0; i < n; ++i) {
        variables.push_back(Variable(i));
        sum += variables.back();
    }
    // The sum of 0 to n - 1 is 4999950000; whole numbers of this size are exact in a double, so
    // plain equality is justified.
    EXPECT_EQ(sum->GetCurrentResult(), 0.5 * n * (n - 1.0));
    // The variable was 0 before, so the sum grows by exactly 1.
    variables[0]->SetResult(1);
    EXPECT_EQ(sum->GetCurrentResult(), 0.5 * n * (n - 1.0) + 1);
    // Asks for the variable added first and for one from the middle, which lie at different depths
    // of the sum.
    EXPECT_TRUE(sum->Differentiate(variables[0])->IsOne());
    EXPECT_TRUE(sum->Differentiate(variables[n / 2])->IsOne());
}

TEST_F(VEQDynFunctionTest, DerivativesAreKeptAndNamed) {
    const RealVariable x = Variable(2), y = Variable(3);
    x->SetName("x");
    const Real f = x * x * y;
    f->SetName("f");
    // GetDerivative only looks up and gives null until Differentiate has been called for that
    // variable.
    EXPECT_TRUE(f->GetDerivative(x).IsNull());
    const auto df = static_cast<VEQDynFunction&>(*f).Differentiate(x);
    EXPECT_EQ(df->GetName(), "d(f)/d(x)");
    // A derivative by a second variable must not displace the one kept for x.
    f->Differentiate(y);
    EXPECT_TRUE(f->GetDerivative(x).Is(df));
    const RealVariable other = Variable(0);
    EXPECT_TRUE(f->Differentiate(other)->IsZero());
    EXPECT_TRUE(f->IsZeroDerivative(other));
    EXPECT_TRUE(x->Differentiate(x)->IsOne());
    EXPECT_TRUE(x->GetDerivative(x)->IsOne()) << "a residual can be a variable itself";
    EXPECT_TRUE(x->Differentiate(y)->IsZero());
}

TEST_F(VEQDynFunctionTest, ArgumentsAreGivenUpWithTheirLastUser) {
    const RealVariable x = Variable(2);
    {
        const Real f = sin(cos(x) * tan(x)) + x;
        // The six are x, cos, tan, their product, sin and the final sum; x is used three times but
        // counted once.
        EXPECT_EQ(factory.GetNbFunctions(), 6);
    }
    // With f gone its whole chain of arguments goes too, except x, which is still held here.
    EXPECT_EQ(factory.GetNbFunctions(), 1);
}

TEST_F(VEQDynFunctionTest, FindsDependenciesInTheOrderOfEvaluation) {
    const RealVariable x = Variable(2), y = Variable(3);
    const Real a = sin(x), b = cos(y), c = a * b, d = c + x;
    VEQDynFunctionFactory::Functions roots;
    roots.Append(d);
    const auto all = factory.ComputeDependencies(roots);
    ASSERT_EQ(all.Size(), 6);
    // Rising indices mean that arguments stand before their users, so one pass in this order can
    // compute everything.
    for (int i = 1; i < all.Size(); ++i)
        EXPECT_LT(all[i - 1]->GetIdx(), all[i]->GetIdx());
    // The search goes no further below c but includes c itself, which leaves d, c and x.
    EXPECT_EQ(factory.ComputeDependencies(roots, [&](const VEQDynFunction& f) { return &f == c.Get(); }).Size(), 3);
    VEQDynFunctionFactory::Functions seeds;
    seeds.Append(y);
    // Keeps what depends on y, with y itself first; x and sin(x) drop out.
    const auto onY = factory.FilterDependencies(all, factory.CreateReverseMapping(all), seeds);
    ASSERT_EQ(onY.Size(), 4);
    EXPECT_TRUE(onY[1].Is(b) && onY[2].Is(c) && onY[3].Is(d));
}

TEST_F(VEQDynFunctionTest, FindsFunctionsByName) {
    const RealVariable x = Variable(2);
    x->SetName("height");
    const Real f = sin(x);
    // The pattern may match any part of a name, here the middle of "height".
    EXPECT_EQ(factory.GetFunctionByName("eig").Size(), 1);
    // f was given no name and is still found.
    EXPECT_EQ(factory.GetFunctionByName("^Sin$").Size(), 1);
    EXPECT_EQ(factory.GetFunctionByName("(").Size(), 0) << "no regular expression";
    EXPECT_EQ(factory.GetFunctionByName(std::string(100000, 'x')).Size(), 0) << "no name";
    EXPECT_EQ(factory.GetRealVariableFunctions().Size(), 1);
    EXPECT_TRUE(factory.GetFunctionByIdx(f->GetIdx()).Is(f));
    EXPECT_TRUE(factory.GetFunctionByIdx(1000).IsNull());
}

TEST(VEQDynFunctionEnumerationsTest, NamesAndValuesBelongTogether) {
    // Turns each number into its name and back, so two values with the same name would fail.
    for (int i = 0; i < 100; ++i) {
        const auto value = static_cast<VEQDynOperationEnum>(i);
        EXPECT_EQ(VEQDynOperationEnumFromString(TYVDynGetStringVEQDynOperationEnum(value)), value);
    }
    EXPECT_EQ(VEQDynOperationEnumFromString("eTupleGet9"), 15);
    EXPECT_EQ(VEQDynFunctionTypeEnumFromString("eSkinParam"), 18);
    // Case matters, and an unknown name gives 0.
    EXPECT_EQ(VEQDynFunctionTypeEnumFromString("eskinparam"), 0);
    EXPECT_STREQ(TYVDynGetStringVEQDynFunctionTypeEnum(static_cast<VEQDynFunctionTypeEnum>(-1)),
                 "Bad value for enum VEQDynFunctionTypeEnum");
}

}  // namespace
