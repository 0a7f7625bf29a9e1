#include "FunctionGraph/HostFormulas.h"

#include "Driver/VEQDynSolver.h"
#include "tests/Support/FunctionGraphFixture.h"
#include "tests/Support/TestPart.h"

namespace {

struct HostFormulas : FunctionGraph {
    VEQKJFactory formulas;
    VEQKJVariable* a = formulas.CreateVariable();
    VEQKJVariable* b = formulas.CreateVariable();
    RealVariable x = Variable(0.3), y = Variable(0.7);

    HostFormulas() {
        a->SetName("a");
        b->SetName("b");
        x->SetName("x");
        y->SetName("y");
        factory.MapVariable(*a, x);
    }

    std::string Print(const VEQKJExpression* formula) {
        VEQTYVString text;
        if (formula) VEQKJEquationPrinter::Print(text, *formula);
        return text.GetText();
    }
};

TEST_F(HostFormulas, AreFunctionsOfTheGraph) {
    VEQKJExpression* formula = formulas.CreateProduct(formulas.CreateSin(a), formulas.CreateProduct(b, a));
    const Real f = CreateKJxEvaluator(factory, formula);
    EXPECT_TRUE(f.Is(CreateKJxEvaluator(factory, formula)));
    EXPECT_STREQ(f->GetName().str(), "KJx: sin(a) * b * a");

    // The graph had no function for b.
    const RealVariable madeForB = RealVariable::Cast(factory.GetOutputExprVariable(*b));
    EXPECT_STREQ(madeForB->GetName().str(), "b");
    madeForB->SetResult(2.0);
    x->SetResult(0.5);
    EXPECT_DOUBLE_EQ(f->GetCurrentResult(), std::sin(0.5));
    EXPECT_EQ(a->GetValue(), 0.5);
    EXPECT_EQ(b->GetValue(), 2.0);
    ExpectDerivative(f, x);
    ExpectDerivative(f, madeForB);
    ExpectDerivative(f->Differentiate(x), x);
    EXPECT_TRUE(f->Differentiate(y)->IsZero());

    EXPECT_TRUE(CreateKJxEvaluator(factory, formulas.CreateRealConstant(3.0))->IsConstant());
}

TEST_F(HostFormulas, FollowWhatStandsForTheirVariables) {
    factory.MapVariable(*a, x * y);
    factory.MapVariable(*b, Constant(factory, 4.0));
    const Real f = CreateKJxEvaluator(factory, formulas.CreateSum(formulas.CreateProduct(a, a), b));
    EXPECT_DOUBLE_EQ(f->GetCurrentResult(), 0.21 * 0.21 + 4.0);
    ExpectDerivative(f, x);
}

TEST(HostFormulasOfASolver, TellWhichQuantitiesTheirVariablesStandFor) {
    VEQKJFactory formulas;
    VEQKJVariable *length = formulas.CreateVariable(), *stiffness = formulas.CreateVariable();
    TestFactory factory;
    VEQMemAllocator& allocator = *factory->GetMemAllocator();
    PublicPart* spring = PublicPart::Create(factory);
    spring->MapOuputParamValue(O_SpringLength, length);
    spring->MapOuputParamValue(P_Stiffness, stiffness);
    const auto solver = VEQDynRef<VEQDynSolver>::Adopt(new (allocator) VEQDynSolver(allocator, factory));
    solver->SetExpressionManager(factory->GetExpressionManager());

    const auto graph =
        VEQDynRef<VEQDynFunctionFactory>::Adopt(new (allocator) VEQDynFunctionFactory(allocator, *solver));
    graph->GetOutputExprVariable(*formulas.CreateVariable());  // stands for no quantity
    graph->MapVariable(*stiffness, Constant(*graph, 2.0));     // is no variable of the graph
    const Real inGraph = graph->GetOutputExprVariable(*length);
    const auto variables = graph->GetOutputExpressionVariables();
    ASSERT_EQ(variables.size(), 1u);
    EXPECT_TRUE(variables[0].first.Is(inGraph));
    EXPECT_EQ(variables[0].second, spring->GetPart()->FindInputForExpression(O_SpringLength));
    graph->ClearCache();
    factory->Release(spring);
}

TEST_F(HostFormulas, CanBeMadeOfFunctions) {
    const Real s = x * y + 1.5;
    const std::vector<std::pair<Real, const char*>> functions{
        {s / (x - y), "(x * y + 1.5) / (x - y)"},
        {pow(s, x) - sqrt(y) + ln(s), ""},
        {sin(x) * cos(y) + tan(x) * acos(x) - asin(y), ""},
        {atan2(x, -y) + abs(x - y) + mod(s, 7.0), ""},
        {IfThenElse((x < y && !(x == y)) || y <= x * x, max(x, s), min(y, s)), ""},
        {CreateKJxEvaluator(factory, formulas.CreateAtan2(a, b)) * s, ""},
    };
    VEQKJFactory own;
    VEQDynFormulaMemo memo;
    auto* formulaX = static_cast<VEQKJVariable*>(CreateKJExpression(*x, own, memo));
    auto* formulaY = static_cast<VEQKJVariable*>(CreateKJExpression(*y, own, memo));
    EXPECT_STREQ(formulaX->GetName().str(), "x");
    for (const auto& [function, text] : functions) {
        const VEQKJExpression* formula = CreateKJExpression(*function, own, memo);
        ASSERT_TRUE(formula);
        EXPECT_EQ(formula, CreateKJExpression(*function, own, memo));
        if (*text) {
            EXPECT_EQ(Print(formula), text);
        }
        for (int i = 0; i < 5; ++i) {
            x->SetResult(Random(0.1, 0.9));
            y->SetResult(Random(0.1, 0.9));
            formulaX->SetValue(x->GetResult());
            formulaY->SetValue(y->GetResult());
            EXPECT_NEAR(formula->Eval(), function->GetCurrentResult(), 1e-14) << Print(formula);
        }
    }
    // Vectors are read like numbers, but what formulas do not know leaves none.
    const Vector v = Vector3(x, y, s);
    EXPECT_EQ(CreateKJExpression(*v, own, memo), nullptr);
    EXPECT_EQ(CreateKJExpression(*(v ^ v), own, memo), nullptr);
    EXPECT_EQ(CreateKJExpression(*(x * v.GetNorm()), own, memo), nullptr);
}

}  // namespace
