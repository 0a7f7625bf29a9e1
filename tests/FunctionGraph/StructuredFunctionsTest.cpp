/*
 * Checks functions whose value is a pair, tuple or array, as opposed to a single number or vector.
 * Three small rules compute such a structure in one step from a real argument and state their
 * derivative through elements of the structure itself. The tests build structures from these rules
 * or from separate elements, then check derivatives, element access, constants, rewriting and
 * printing. Most expectations compare functions by identity, so they rely on equal expressions
 * being one function in the factory.
 */
#include "FunctionGraph/VEQDynOperatorNode.h"
#include "FunctionGraph/Values/VEQDynArrayFunction.h"
#include "FunctionGraph/Values/VEQDynForceFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

using RealPair = VEQDynPairFunction<VEQDynRealFunction, VEQDynRealFunction>;
using RealArray = VEQDynArrayFunction<VEQDynRealFunction>;
using CurvePoint =
    VEQDynTupleFunction<VEQDynVector3Function, VEQDynVector3Function, VEQDynVector3Function, VEQDynVector3Function>;

// Operations that compute a whole structure at once, as a curve or the collisions of a mechanism do.

struct SineAndCosine : Operation::Rule<eMod, RealPair, VEQDynRealFunction> {
    static VEQDynPair<double, double> Value(double x) { return {std::sin(x), std::cos(x)}; }
    // Reuses what is already computed: sin' is the second element and cos' the negated first, each
    // times dx. With x = 0 and dx = 1 the result is {1, 0}.
    static Ptr<RealPair> Derivative(const Ptr<RealPair>& self, const Real&, const Real& dx) {
        return MakePair(dx * Second(self), -dx * First(self));
    }
};

struct Powers : Operation::Rule<ePow, RealArray, VEQDynRealFunction> {
    static VEQTYVArray<double> Value(double x) { return {1, x, x * x}; }
    // Element 1 is x itself, so 2 * dx * element 1 is the derivative of x * x. For x = 3 and dx =
    // 1, {1, 3, 9} gives {0, 1, 6}.
    static Ptr<RealArray> Derivative(const Ptr<RealArray>& self, const Real&, const Real& dx) {
        return CreateArray<VEQDynRealFunction>(dx->GetFactory(), {0.0 * dx, dx, 2.0 * dx * ArrayGet(self, 1)});
    }
};

// Holds the point (u, u * u, 0) followed by its first three derivatives, the last of which is
// zero.
struct Parabola : Operation::Rule<eCurveEvaluator, CurvePoint, VEQDynRealFunction> {
    static CurvePoint::ValueType Value(double u) {
        return {VEQTYV3Vector(u, u * u, 0), VEQTYV3Vector(1, 2 * u, 0), VEQTYV3Vector(0, 2, 0), VEQTYV3Vector()};
    }
    // Each element is the derivative of the one before it, so differentiating shifts the tuple by
    // one place. This holds only while Value keeps that order. The last element has no successor
    // and becomes a zero vector function.
    static Ptr<CurvePoint> Derivative(const Ptr<CurvePoint>& self, const Real&, const Real& du) {
        return MakeTuple(du * TupleGet<1>(self), du * TupleGet<2>(self), du * TupleGet<3>(self),
                         0.0 * TupleGet<3>(self));
    }
};

class StructuredFunctionsTest : public FunctionGraph {
protected:
    const RealVariable x = Variable(0.4), y = Variable(-0.7);
};

TEST_F(StructuredFunctionsTest, DerivativesAgreeWithDifferences) {
    // The rules get a product and not a bare variable, so the dx they receive is y or x and a
    // forgotten factor is noticed.
    const Real s = x * y;
    const auto pair = CreateOperatorNode(SineAndCosine(), s);
    const auto array = CreateOperatorNode(Powers(), s);
    const auto tuple = CreateOperatorNode(Parabola(), s);
    for (int i = 0; i < 20; ++i) {
        x->SetResult(Random());
        y->SetResult(Random());
        // Each function is differentiated by both variables at the same point.
        for (const RealVariable& v : {x, y}) {
            ExpectDerivative(pair, v);
            ExpectDerivative(First(pair) * Second(pair), v);
            ExpectDerivative(MakePair(sin(x), s), v);
            ExpectDerivative(array, v);
            ExpectDerivative(ArrayGet(array, 2) + ArrayGet(array, 1), v);
            ExpectDerivative(CreateArray<VEQDynRealFunction>(factory, {s, x, Constant(factory, 1)}), v);
            ExpectDerivative(tuple, v);
            ExpectDerivative(TupleGet<0>(tuple) ^ TupleGet<1>(tuple), v);
            // The elements are put together in a new order, so the derivative has to follow the
            // position in the new tuple.
            ExpectDerivative(
                MakeTuple(TupleGet<1>(tuple), s * TupleGet<0>(tuple), TupleGet<2>(tuple), TupleGet<0>(tuple)), v);
        }
    }
}

TEST_F(StructuredFunctionsTest, HoldVectorsAndMatricesOfAnySize) {
    // The two vectors have three and two elements, so no fixed size can be assumed for the parts.
    // The leading :: picks the function that builds a vector, since plain Vector names a type in
    // this class.
    const auto pair = MakePair(::Vector(x, y, x), ::Vector(x * y, y));
    const auto matrix = Matrix(::Vector(x, y));
    const auto tuple = MakeTuple(matrix, x * matrix, Matrix(::Vector(y, y, x)));
    ExpectDerivative(pair, x);
    ExpectDerivative(tuple, y);
    // Nothing depends on the new variable, so the derivative is zero, yet its parts must keep the
    // sizes 3 and 2.
    const auto zeros = pair->Differentiate(Variable(0));
    EXPECT_TRUE(zeros->IsZero());
    EXPECT_EQ(First(zeros)->GetN(), 3);
    EXPECT_EQ(Second(zeros)->GetN(), 2);
    EXPECT_EQ(TupleGet<2>(tuple->CreateZero())->GetM(), 3);
}

TEST_F(StructuredFunctionsTest, HoldActionAndReaction) {
    const Vector u = Vector3(x, y, x * y), v = Vector3(y, x, y);
    const auto wrench = SpatialVector(u, v, VEQDynRRSpatialVector::eForce);
    const auto pair = MakePair(wrench, -wrench);
    // Element 0 follows x and y; element 1 is a constant taken now, with x = 0.4 and y = -0.7.
    const auto array = CreateArray(factory, VEQTYVArray{pair, pair->CreateConstant()});
    EXPECT_TRUE(ArrayGet(array, 0).Is(pair));
    EXPECT_TRUE((First(pair) + Second(pair))->GetV()->GetCurrentResult() == VEQTYV3Vector());
    const auto derivative = array->Differentiate(x);
    EXPECT_TRUE(Second(ArrayGet(derivative, 0)).Is(-wrench->Differentiate(x)));
    // The derivative of the constant element is a zero that is still labelled a force.
    EXPECT_EQ(First(ArrayGet(derivative, 1))->GetResult(), VEQDynRRSpatialVector(VEQDynRRSpatialVector::eForce));

    // Must come before x is changed, because the constant takes the values of this moment.
    const auto constants = array->CreateConstant();
    x->SetResult(2);
    // V is (y, x, y): both constants keep x = 0.4, while the live element below reads the new 2.
    EXPECT_EQ(First(ArrayGet(constants, 1))->GetV()->GetResult(), VEQTYV3Vector(-0.7, 0.4, -0.7));
    EXPECT_EQ(First(ArrayGet(array, 1))->GetV()->GetCurrentResult(), VEQTYV3Vector(-0.7, 0.4, -0.7));
    EXPECT_EQ(First(ArrayGet(array, 0))->GetV()->GetCurrentResult(), VEQTYV3Vector(-0.7, 2, -0.7));

    const auto frame = Constant(factory, VEQTYVTransformation());
    const auto forces = MakePair(CreateForce(frame, u, v, nullptr), CreateForce(frame, -u, -v, nullptr));
    // The derivative of a pair of forces is again a pair of forces, whose second force component
    // is the derivative of -u.
    EXPECT_TRUE(Second(forces->Differentiate(x))->GetForceComponent().Is((-u)->Differentiate(x)));
    EXPECT_TRUE(forces->CreateZero()->IsZero());
}

TEST_F(StructuredFunctionsTest, ElementsAreThoseItWasMadeFrom) {
    const Real s = sin(x), one = Constant(factory, 1);
    const auto pair = MakePair(x, s);
    EXPECT_TRUE(First(pair).Is(x) && Second(pair).Is(s));
    EXPECT_TRUE(MakePair(x, s).Is(pair));
    EXPECT_FALSE(MakePair(s, x).Is(pair));
    // The expected pair is built from 1 and cos(x), so this also requires the derivative to be
    // simplified to just these functions.
    EXPECT_TRUE(pair->Differentiate(x).Is(MakePair(one, cos(x))));

    const Vector u = Vector3(x, s, one), v = Vector3(s, x, one);
    const auto tuple = MakeTuple(u, v, u, v);
    EXPECT_TRUE(TupleGet<0>(tuple).Is(u) && TupleGet<3>(tuple).Is(v));

    const auto array = CreateArray<VEQDynRealFunction>(factory, {x, s, one});
    EXPECT_TRUE(ArrayGet(array, 1).Is(s));
    EXPECT_TRUE(array->Differentiate(y)->IsZero());
    // A zero array keeps its length, as an element by element sum with it would need.
    EXPECT_EQ(array->Differentiate(y)->GetResult().Size(), 3);
}

TEST_F(StructuredFunctionsTest, ConstantsOfEqualValueAreOneFunction) {
    const Real zero = Constant(factory, 0), one = Constant(factory, 1), two = Constant(factory, 2);
    const auto pair = MakePair(one, two)->CreateConstant();
    // Equal values must lead to the same constant even though it is requested twice; the order of
    // the elements counts, as the next line shows.
    EXPECT_TRUE(MakePair(one, two)->CreateConstant().Is(pair));
    EXPECT_FALSE(MakePair(two, one)->CreateConstant().Is(pair));
    EXPECT_TRUE(First(pair)->IsOne());
    EXPECT_FALSE(pair->IsZero());
    // For a pair, one and zero are the same function.
    EXPECT_TRUE(pair->CreateZero().Is(pair->CreateOne()) && pair->CreateZero()->IsZero());
    EXPECT_TRUE(MakePair(zero, zero)->IsZero());

    const auto constants = [&](const VEQTYVArray<Real>& elements) {
        return CreateArray(factory, elements)->CreateConstant();
    };
    EXPECT_TRUE(constants({one, two}).Is(constants({one, two})));
    // The array that is a beginning of the other comes first; with equal lengths the first element
    // decides here, 1 before 2.
    EXPECT_TRUE(*constants({one, two}) < *constants({one, two, zero}));
    EXPECT_TRUE(*constants({one, two}) < *constants({two, one}));
    // An array without elements counts as zero.
    EXPECT_TRUE(constants({})->IsZero());

    const Vector v = Constant(factory, VEQTYV3Vector(1, 2, 3)), w = Constant(factory, VEQTYV3Vector());
    const auto tuple = MakeTuple(w, w, w, v)->CreateConstant();
    EXPECT_TRUE(MakeTuple(w, w, w, v)->CreateConstant().Is(tuple));
    // One non-zero element is enough to make the whole tuple non-zero, even in the last place.
    EXPECT_FALSE(tuple->IsZero());
    EXPECT_TRUE(tuple->CreateZero()->IsZero());
    EXPECT_EQ(TupleGet<3>(tuple)->GetResult(), v->GetResult());
    // Both elements are zero vectors, yet reading them at two places gives two functions.
    EXPECT_FALSE(TupleGet<0>(tuple).Is(TupleGet<1>(tuple)));
}

TEST_F(StructuredFunctionsTest, RewritingTakesTheElementOfTheNewStructure) {
    const auto pair = CreateOperatorNode(SineAndCosine(), Real(x));
    // The rewriter replaces the whole pair, and Second must then be taken from the replacement:
    // Second(pair) + 1 becomes y + 1, with no access to a pair left over.
    EXPECT_TRUE(ReplaceFunction(pair, MakePair(x, y)).RewriteArgument(Second(pair) + 1.0).Is(y + 1.0));
    const auto array = CreateOperatorNode(Powers(), Real(x));
    const auto elements = CreateArray<VEQDynRealFunction>(factory, {x, y, x});
    EXPECT_TRUE(ReplaceFunction(array, elements).RewriteArgument(ArrayGet(array, 1)).Is(y));
    // Here an element is replaced and not the array, so {x, y, x} is rebuilt as {y, y, y}.
    EXPECT_TRUE(
        ReplaceFunction(x, y).RewriteArgument(elements).Is(CreateArray<VEQDynRealFunction>(factory, {y, y, y})));
}

TEST_F(StructuredFunctionsTest, PrintTheirElements) {
    std::FILE* file = std::tmpfile();
    {
        // The stream lives in a block of its own, so it is destroyed before the file is rewound
        // and read.
        VEQTYVStream stream(file);
        MakePair(x, y)->PrintResult(stream);
        CreateArray<VEQDynRealFunction>(factory, {x, y})->PrintResult(stream);
        CreateArray<VEQDynRealFunction>(factory, {})->PrintResult(stream);
    }
    std::rewind(file);
    // The expected text has 24 characters and no line break, so a single fgets gets all of it.
    char text[100] = {};
    ASSERT_TRUE(std::fgets(text, sizeof text, file));
    std::fclose(file);
    EXPECT_STREQ(text, "{0.4, -0.7}[0.4, -0.7][]");
}

TEST_F(StructuredFunctionsTest, EqualConstantsAreOne) {
    const VEQDynPair<double, double> pair{1, 2};
    const auto constant = Constant(factory, pair);
    EXPECT_EQ(constant->GetOperation(), eConstant);
    EXPECT_TRUE(Constant(factory, pair).Is(constant));
    // A constant made from a plain pair and one taken from a pair of functions are the same
    // function.
    EXPECT_TRUE(MakePair(Constant(factory, 1), Constant(factory, 2))->CreateConstant().Is(constant));
    EXPECT_EQ(First(constant)->GetResult(), 1);
    const VEQTYV3Vector v(1, 2, 3);
    // The last element differs from the other three, so reading a wrong place is noticed.
    EXPECT_EQ(TupleGet<3>(Constant(factory, std::tuple(v, v, v, -v)))->GetResult(), -v);
    EXPECT_EQ(ArrayGet(Constant(factory, VEQTYVArray{1.0, 2.0}), 1)->GetResult(), 2);
    EXPECT_TRUE(Constant(factory, VEQTYVArray<double>())->IsConstant());
}

}  // namespace
