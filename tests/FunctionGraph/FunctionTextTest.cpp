#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <unistd.h>

#include "FunctionGraph/FunctionDumps.h"
#include "FunctionGraph/Rewriters/VEQDynExpandSimplifyFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynHighLevelFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynTryFactoriseFunctionRewriter.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "Support/VEQTYVStream.h"
#include "tests/Support/FunctionGraphFixture.h"
#include "tests/Support/TextFile.h"

namespace {

using testing::HasSubstr;

class FunctionTextTest : public FunctionGraph {
protected:
    FunctionTextTest() {
        a->SetName("a");
        b->SetName("b");
        c->SetName("c");
    }
    template <class Write>
    static std::string Text(Write&& write) {
        return TextWrittenBy([&write](std::FILE* file) {
            VEQTYVStream stream(file);
            write(stream);
        });
    }
    static std::string Infix(const Ptr<VEQDynFunction>& f) {
        return Text([&f](VEQTYVStream& stream) { f->Write(stream, false); });
    }
    static std::string Terms(const Ptr<VEQDynFunction>& f) {
        return Text([&f](VEQTYVStream& stream) { stream << *f; });
    }
    static std::string Value(const Ptr<VEQDynFunction>& f) {
        return Text([&f](VEQTYVStream& stream) { f->StreamResultOnly(stream); });
    }
    static std::string Drawing(const Ptr<VEQDynFunction>& f) {
        return Text([&f](VEQTYVStream& stream) { f->StreamGraph(stream); });
    }

    const RealVariable a = Variable(1), b = Variable(2), c = Variable(3);
};

TEST_F(FunctionTextTest, ExpressionsReadAsTyped) {
    EXPECT_EQ(Infix(a + (b - c)), "a + b - c");
    EXPECT_EQ(Infix(a - (b + c)), "a - (b + c)");
    EXPECT_EQ(Infix((a + b) * c), "c * (a + b)");
    EXPECT_EQ(Infix(-pow(a, b) / 2.5), "(-(pow(a, b)) / 2.5)");
    EXPECT_EQ(Infix(IfThenElse(a < b && !(a == c), sqrt(a), atan2(a, b))),
              "if(a < b && !(a = c), sqrt(a), atan2(a, b))");
    EXPECT_EQ(Infix(tan(a)), "");
}

TEST_F(FunctionTextTest, TermsOfNestedSumsAndProductsStandInOneList) {
    EXPECT_EQ(Terms(a + (b - c)), "Sum(a(1), b(2) Opposite(c(3)))");
    EXPECT_EQ(Terms(a - (b - c)), "Sum(a(1), c(3) Opposite(b(2)))");
    const Matrix3x3 r = S(Vector3(a, b, c)), one = Constant(factory, VEQTYV3x3Matrix());
    EXPECT_EQ(Terms(one), "ONE");
    EXPECT_EQ(Terms(Inverse(r)), "Inverse(S(CompositeVector3(a(1), b(2), c(3))))");
}

TEST_F(FunctionTextTest, ValuesAreShort) {
    EXPECT_EQ(Value(a), "a(1)");
    EXPECT_EQ(Value(a < b), "1");
    EXPECT_EQ(Value(Vector3(a, b, c)), "(1, 2, 3)");
    EXPECT_EQ(Value(Constant(factory, VEQTYV3Vector())), "ZERO");
    EXPECT_EQ(Value(Constant(factory, VEQTYV3x3Matrix())), "ONE");
    EXPECT_EQ(Value(Constant(factory, VEQTYVTransformation())), "ONE");
    const auto q = Constant(factory, VEQTYVQuaternion());
    EXPECT_EQ(Value(q), "c" + std::to_string(q->GetIdx()));
}

TEST_F(FunctionTextTest, LongAndSharedExpressionsEnd) {
    Real chain = a, shared = a;
    for (int i = 0; i < 100000; ++i)
        chain = chain + b;
    for (int i = 0; i < 100; ++i)
        shared = shared * shared;
    EXPECT_EQ(Infix(chain).size(), 1 + 100000 * 4u);
    EXPECT_THAT(Infix(shared), testing::EndsWith("..."));
    EXPECT_THAT(Drawing(shared), HasSubstr("-> f"));
}

TEST_F(FunctionTextTest, VariablesAreListed) {
    const std::string index = std::to_string(a->GetIdx());
    EXPECT_THAT(Text([this](VEQTYVStream& stream) { factory.PrintFunctions(stream); }),
                testing::StartsWith("VARIABLE a( eReal:" + index + ") = 1\nVARIABLE b( "));
}

TEST_F(FunctionTextTest, DrawingsNameEveryFunctionOnceAndItsArguments) {
    a->SetName("\"a\"");
    const std::string drawing =
        R"~(digraph G {
f0[label="\"a\"(1)",fillcolor=lightgreen,color="black",style="filled",shape=ellipse,)~"
        R"~(VEQDynFunctionType=eReal,VEQDynOperationEnum=eVariable,VEQDynValue="\"a\"(1)",VEQDynUserName="\"a\""]
f3[label="eReal\neConstant[Idx=3]\nConstant(2)",fillcolor=cyan,color=cyan,style="dashed",shape="box",)~"
        R"~(VEQDynFunctionType=eReal,VEQDynOperationEnum=eConstant,VEQDynValue="Constant(2)"]
f4[label="eReal\neProduct[Idx=4]\nProduct(2)",fillcolor=grey,color="black",style="dashed",shape=diamond,)~"
        R"~(VEQDynFunctionType=eReal,VEQDynOperationEnum=eProduct,VEQDynValue="Product(2)"]
f4 -> f0[label="0"]
f4 -> f3[label="1"]
}
)~";
    EXPECT_EQ(Drawing(2.0 * a), drawing);
}

class FunctionDumpsTest : public FunctionTextTest {
protected:
    FunctionDumpsTest() {
        std::filesystem::create_directories(folder);
        std::filesystem::current_path(folder);
        switches.formulation = CreateDAEFormulationVariable(factory, TYVDynDAEFormulation_VelocityCst);
        switches.useAccelerations = CreateVariableBool(factory, false);
        switches.controllers.Append(CreateVariableBool(factory, true));
    }
    ~FunctionDumpsTest() override {
        std::filesystem::current_path(before);
        std::filesystem::remove_all(folder);
    }

    const std::filesystem::path before = std::filesystem::current_path();
    // Other tests of this kind may run at the same time.
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("FunctionDumpsTest" + std::to_string(getpid()));
    VEQDynEquationSwitches switches;
};

TEST_F(FunctionDumpsTest, FormulasAreWrittenForOneFormulation) {
    const Real chosen = IfThenElse(switches.formulation == Constant(factory, TYVDynDAEFormulation_PositionCst), a, b);
    const Real f = IfThenElse(switches.useAccelerations, chosen, c) +
                   IfThenElse(switches.controllers[0], Vector3(a, b, c) * Vector3(c, b, a), a);
    const auto text = [&](TYVDynDAEFormulationEnum formulation, const Ptr<VEQDynFunction>& function) {
        return SimplifiedFunctionText(switches, formulation, function).GetText();
    };
    EXPECT_EQ(text(TYVDynDAEFormulation_PositionCst, f), "a + a * c + a * c + b ^ 2");
    EXPECT_EQ(text(TYVDynDAEFormulation_VelocityCst, f), "b + a * c + a * c + b ^ 2");
    EXPECT_EQ(text(TYVDynDAEFormulation_VelocityCst, Vector3(a, b, c)), "NotRealFunction");
}

TEST_F(FunctionDumpsTest, StructuredFunctionsAreTakenApart) {
    const Vector v = Vector3(a, a + b, c);
    v->SetName("A B/C*D");
    testing::internal::CaptureStdout();
    DumpAndGraph(switches, TYVDynDAEFormulation_VelocityCst, v, "now");
    const std::string page = testing::internal::GetCapturedStdout();
    EXPECT_THAT(page, testing::StartsWith("<div style='border: black solid 3px' class='StartDumpAndGraph' > \n"
                                          "DumpDot:AB_CxD_"));
    EXPECT_THAT(page, HasSubstr(" Name A B/C*D\nCurrentVal:(1, 3, 3)\n"));
    EXPECT_THAT(page, HasSubstr("CurrentVal:3\nnow>A B/C*D>Sum[Sum ]KjSimplify:a + b\n</div> \n"));

    std::vector<std::filesystem::path> drawings(std::filesystem::directory_iterator(folder), {});
    ASSERT_EQ(drawings.size(), 1u);
    std::ifstream drawing(drawings[0]);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(drawing), {}), Drawing(v));
}

TEST_F(FunctionDumpsTest, RewritersTellWhatTheyDo) {
    const Vector u = Vector3(a, b, c), v = Vector3(c, a, b);
    testing::internal::CaptureStdout();
    VEQDynHighLevelFunctionRewriter(true).LinearDo(a);
    VEQDynTryFactoriseFunctionRewriter(true).LinearDo(a);
    const std::string trace = testing::internal::GetCapturedStdout();
    EXPECT_THAT(trace, testing::StartsWith("Before Rewrite\nDumpDot:a_"));
    EXPECT_THAT(trace, HasSubstr("After Rewrite\nDumpDot:a_"));
    EXPECT_THAT(trace, HasSubstr("Do a F0\nBefore my rewrite\nDumpDot:a_"));
    EXPECT_THAT(trace, HasSubstr("EndDo a F0\nAfter Rewrite\nDumpDot:a_"));

    // M (u × v) is M u × M v for rotations alone.
    const Vector image = Constant(factory, VEQTYV3x3Matrix::Diagonal(1, 2, 3)) * (u ^ v);
    testing::internal::CaptureStdout();
    EXPECT_TRUE(VEQDynExpandSimplifyFunctionRewriter().LinearDo(image).Is(image));
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("Productwarning left matrix  is Constant\n"));
}

}  // namespace
