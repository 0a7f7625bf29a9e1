/*
 * Builds function graphs of placements, six-vectors, inertias and forces over one variable x and
 * holds them against two yardsticks. Derivatives are checked at several values of x, and randomly
 * grown expressions are compared with the same operations done on plain values. For the comparison
 * each graph function sits in a pool beside a callable that recomputes it, so an operation extends
 * both together. The remaining tests ask whether parts are the same functions, whether a force is
 * zero and which body it acts on.
 */
#include <functional>

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"
#include "FunctionGraph/Values/VEQDynArticulatedInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynForceFunction.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "Model/VEQDynPositionable.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

using Frame = Ptr<VEQDynPlacementFunction>;
using SixVector = Ptr<VEQDynSpatialVectorFunction>;
using Body = Ptr<VEQDynInertiaFunction>;
using ArticulatedBody = Ptr<VEQDynArticulatedInertiaFunction>;
using Force = Ptr<VEQDynForceFunction>;
constexpr auto eMotion = VEQDynRRSpatialVector::eMotion, eForceKind = VEQDynRRSpatialVector::eForce;

class SpatialFunctionsTest : public FunctionGraph {
protected:
    // n is the divisor and must be above zero; the result lies in 0 to n - 1, so Choose(8) is a
    // valid index into eight frames.
    int Choose(int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); }
    VEQTYV3Vector RandomVector() { return {Random(), Random(), Random()}; }
    VEQDynRRSpatialVector RandomSixVector(VEQDynRRSpatialVector::Type type) {
        return {RandomVector(), RandomVector(), type};
    }
    // Nine independent numbers, so the matrix is in general neither symmetric nor a rotation, and
    // a formula that relies on either shows up as a difference.
    VEQTYV3x3Matrix RandomMatrix() {
        const VEQTYV3Vector a = RandomVector(), b = RandomVector(), c = RandomVector();
        return {a.x, a.y, a.z, b.x, b.y, b.z, c.x, c.y, c.z};
    }
    Real Number(double value) { return Constant(factory, value); }

    /// Turns about z and moves along a curve.
    Frame Screw(const Real& q) {
        const Real zero = Number(0);
        // At q = 0 the rotation is the identity and the translation is (0, 0, 1), yet both still
        // change with q there, so a lost derivative term is noticed.
        return Placement(Matrix(cos(q), -sin(q), zero, sin(q), cos(q), zero, zero, zero, Number(1)),
                         Vector3(q, q * q, Number(1)));
    }
    // The components have the derivatives cos(q), 1 and 2q, so the curve stands still nowhere; at
    // q = 0 it is (0, 1, 0).
    Vector Curve(const Real& q) { return Vector3(sin(q), q + 1.0, q * q); }
    // Each call draws a new random matrix, so two calls with the same q give different functions.
    // At q = 0 the random part has no value but still a derivative.
    Matrix3x3 CurvedMatrix(const Real& q) { return S(Curve(q)) + q * Constant(factory, RandomMatrix()); }

    // T has to be named by the caller, because it cannot be deduced from a braced list. On return
    // x is left at 0.7.
    template <class T>
    void ExpectDerivatives(const std::vector<std::pair<const char*, Ptr<T>>>& functions) {
        for (const auto& [name, f] : functions) {
            SCOPED_TRACE(name);
            // The points lie on both sides of the choices x > 0.5 used below: 0.7 takes the first
            // branch, -1.3 and 0 the second.
            for (const double at : {-1.3, 0.0, 0.7}) {
                x->SetResult(at);
                ExpectDerivative(f, x);
            }
        }
    }

    // Members are initialised in the order of their declaration, so x must stay ahead of the
    // functions built from it.
    const RealVariable x = Variable(0.4);
    const Frame frame = Screw(x);
    // A quarter turn about z, the matrix of Screw with cosine 0 and sine 1. It does not depend on
    // x, so products with it mix constant and changing factors.
    const Frame turned = Constant(factory, VEQTYVTransformation({1, 2, 3}, {0, -1, 0, 1, 0, 0, 0, 0, 1}));
    // Its rotation is constant and its translation is (0, 0, x), which covers a placement that
    // moves without turning.
    const Frame slider = Placement(Constant(factory, VEQTYV3x3Matrix()), Constant(factory, VEQTYV3Vector(0, 0, 1)) * x);
    const SixVector motion = SpatialVector(Curve(x), Curve(2.0 * x), eMotion);
    const SixVector wrench = SpatialVector(Curve(x * x), Curve(-x), eForceKind);
    // The mass 2 + sin(x) stays between 1 and 3, so it is positive for any x.
    const Body body = Inertia(2.0 + sin(x), Curve(x), CurvedMatrix(x));
};

TEST_F(SpatialFunctionsTest, DerivativesAgreeWithDifferences) {
    const SixVector fixed = Constant(factory, RandomSixVector(eMotion));
    // The entries nest placements and mix constant with changing operands, so product rules are
    // checked with either factor at rest. The last entry is itself a derivative and is
    // differentiated once more.
    ExpectDerivatives<VEQDynSpatialVectorFunction>({
        {"sum", motion + frame * motion},
        {"difference", motion - frame * motion},
        {"minus", -(frame * motion)},
        {"scaled", x * (frame * motion)},
        {"turned", frame.GetRotation() * motion},
        {"moved motion", frame * motion},
        {"moved force", frame * wrench},
        {"moved there and on", frame * (turned * (slider * (frame * wrench)))},
        {"fixed motion on a slider", slider * fixed},
        {"momentum", body * motion},
        {"momentum of a fixed body", Constant(factory, VEQDynRRInertia(2, {1, 2, 3}, RandomMatrix())) * motion},
        {"cross product of motions", Cross(motion, frame * motion)},
        {"cross product with a force", Cross(frame * motion, wrench)},
        {"choice", IfThenElse(x > 0.5, motion, frame * motion)},
        {"column", SpatialVector(Matrix(::Vector(frame * wrench, false)), eForceKind)},
        {"second derivative", (frame * (body * motion))->Differentiate(x)},
    });
    const ArticulatedBody a = ArticulatedInertia(CurvedMatrix(x), CurvedMatrix(x * x), CurvedMatrix(-x));
    const ArticulatedBody moved = frame * a;
    ExpectDerivatives<VEQDynArticulatedInertiaFunction>({
        {"sum", a + moved},
        {"difference", a - moved},
        {"minus", -moved},
        {"moved", moved},
        {"moved by a slider", slider * a},
        {"of a body", turned * (frame * ArticulatedInertia(body))},
    });
    // The parts are differentiated one by one as well, since reading a part of a moved inertia
    // builds its own expression.
    ExpectDerivatives<VEQDynMatrix3x3Function>({{"H", moved->GetH()}, {"I", moved->GetI()}, {"M", moved->GetM()}});
    ExpectDerivatives<VEQDynMatrixFunction>(
        {{"matrix", moved->AsMatrix()}, {"matrix of blocks", a->AsMatrix()}, {"matrix of a body", body->AsMatrix()}});
    // The second argument of CreateForce is the force and the third the torque. The choice below
    // therefore switches from a pure torque to a pure force of -9 along z once x exceeds 0.5.
    const Vector none = Constant(factory, VEQTYV3Vector()), weight = Constant(factory, VEQTYV3Vector(0, 0, -9));
    ExpectDerivatives<VEQDynForceFunction>({
        {"force", CreateForce(frame, Curve(x), Curve(-x), nullptr)},
        {"weight on a slider",
         IfThenElse(x > 0.5, CreateForce(slider, weight, none, nullptr), CreateForce(slider, none, weight, nullptr))},
    });
}

/// A function and the same computed with plain values.
template <class T>
struct Expression {
    Ptr<T> function;
    // Called anew for each value of x, so it must read its leaves at the time of the call and not
    // store numbers.
    std::function<typename T::ValueType()> plain;
};

// Both sides are evaluated at the current x. The tolerance is relative to the largest plain number
// met so far, at least 1: after a 5000 it is 5e-7. Operands stand before their results in the
// list, so a small difference of large numbers is granted the rounding of its operands.
template <class T>
void ExpectPlainValues(const std::vector<Expression<T>>& expressions) {
    double size = 1.0;  // of the largest number that can have been rounded on the way
    for (const auto& e : expressions) {
        const auto plain = e.plain();
        const std::vector<double> numbers = Numbers(plain), simplified = Numbers(e.function->GetCurrentResult());
        for (const double number : numbers)
            size = std::max(size, std::abs(number));
        for (std::size_t i = 0; i < numbers.size(); ++i)
            ASSERT_NEAR(simplified[i], numbers[i], 1e-10 * size) << e.function->GetOperationName().GetText();
        // The kind, motion or force, is compared separately from the numbers. GetResult suffices
        // here because GetCurrentResult was called above.
        if constexpr (std::same_as<T, VEQDynSpatialVectorFunction>) {
            ASSERT_EQ(e.function->GetResult().GetType(), plain.GetType());
        }
    }
}

TEST_F(SpatialFunctionsTest, SimplifiedSixVectorsKeepTheirValue) {
    // Eight placements, matching Choose(8) below. Inverses and a default transformation are
    // included so that products can meet their counterparts and simplify.
    const std::vector<Frame> frames{
        frame,           Inverse(frame), turned,         slider,
        Inverse(turned), frame * turned, turned * frame, Constant(factory, VEQTYVTransformation())};
    // Five factors, matching Choose(5) below; 0 and 1 are the ones for which a product can
    // collapse.
    const std::vector<Real> numbers{x, sin(x), Number(0), Number(1), Number(-0.5)};
    for (int round = 0; round < 200; ++round) {
        // Odd rounds run with automatic factorising of sums and even rounds without, so both ways
        // of building are compared.
        factory.SetAutoFactoriseSum(round % 2);
        std::vector<Expression<VEQDynSpatialVectorFunction>> pool;
        const auto add = [&pool](const SixVector& f, auto plain) { pool.push_back({f, plain}); };
        for (const SixVector& f :
             {motion, wrench, Constant(factory, RandomSixVector(eMotion)),
              Constant(factory, RandomSixVector(eForceKind)), motion->CreateZero(), wrench->CreateZero()}) {
            // A leaf is its own yardstick: its plain value is read from the graph, and differences
            // can only arise from the operations added later.
            add(f, [f] { return f->GetCurrentResult(); });
        }
        for (int i = 0; i < 25; ++i) {
            // The pair is copied, not referenced, because adding to the pool may move its
            // elements. The copied callables also keep working when their operand is dropped from
            // the pool.
            const auto [f, a] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            const auto [g, b] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            const Frame p = frames[static_cast<std::size_t>(Choose(8))];
            const Real s = numbers[static_cast<std::size_t>(Choose(5))];
            // Sums and differences need operands of one kind; a step that draws unlike ones adds
            // nothing.
            const bool areAlike = a().GetType() == b().GetType();
            const bool isMotion = a().GetType() == eMotion;
            switch (Choose(10)) {
                case 0:
                    if (areAlike) add(f + g, [a, b] { return a() + b(); });
                    break;
                case 1:
                    if (areAlike) add(f - g, [a, b] { return a() - b(); });
                    break;
                case 2:
                    add(-f, [a] { return -a(); });
                    break;
                case 3:
                    // The factor may depend on x, so its function is captured and read when the
                    // plain value is asked for.
                    add(s * f, [a, s] { return a() * s->GetCurrentResult(); });
                    break;
                case 4:
                    add(p.GetRotation() * f, [a, p] {
                        return VEQDynRRSpatialVector::ApplyRotation(p->GetCurrentResult().GetMatrix(), a());
                    });
                    break;
                // Two of the ten numbers lead here, so placements are drawn twice as often as any
                // other operation.
                case 5:
                case 6:
                    add(p * f, [a, p] { return VEQDynRRSpatialVector::ApplyPlacement(p->GetCurrentResult(), a()); });
                    break;
                case 7:
                    // The first operand must be a motion, while the second may be of either kind.
                    if (isMotion) add(Cross(f, g), [a, b] { return a().Cross(b()); });
                    break;
                case 8:
                    if (isMotion) add(body * f, [a, j = body] { return j->GetCurrentResult() * a(); });
                    break;
                case 9:
                    // Takes W from one operand and V from the other and labels the result a
                    // motion, whatever the kinds of the two were.
                    add(SpatialVector(f->GetW(), g->GetV(), eMotion),
                        [a, b] { return VEQDynRRSpatialVector(a().GetW(), b().GetV(), eMotion); });
                    break;
            }
            // Keeps repeated products from growing without bound. If the step added nothing, the
            // last entry is an older one that has passed this test at the same x, or a zero leaf,
            // so the six leaves always remain.
            if (pool.back().plain().GetNorm() > 1e4) pool.pop_back();
        }
        // The same graphs are evaluated three times, which also checks that a change of x reaches
        // every simplified form.
        for (const double at : {-1.2, 0.0, 0.9}) {
            x->SetResult(at);
            ExpectPlainValues(pool);
        }
    }
}

TEST_F(SpatialFunctionsTest, SimplifiedInertiasKeepTheirValue) {
    const std::vector<Frame> frames{frame, Inverse(frame), turned, Inverse(turned), slider};
    for (int round = 0; round < 100; ++round) {
        std::vector<Expression<VEQDynArticulatedInertiaFunction>> pool;
        const VEQDynRRArticulatedInertia fixed(RandomMatrix(), RandomMatrix(), RandomMatrix());
        for (const ArticulatedBody& f :
             {ArticulatedInertia(body), Constant(factory, fixed), Constant(factory, VEQDynRRArticulatedInertia())}) {
            pool.push_back({f, [f] { return f->GetCurrentResult(); }});
        }
        for (int i = 0; i < 12; ++i) {
            const auto [f, a] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            const auto [g, b] = pool[static_cast<std::size_t>(Choose(static_cast<int>(pool.size())))];
            const Frame p = frames[static_cast<std::size_t>(Choose(5))];
            // Both 2 and 3 fall to the default, so half of the steps on average are placements.
            switch (Choose(4)) {
                case 0:
                    pool.push_back({f + g, [a, b] { return a() + b(); }});
                    break;
                case 1:
                    // The plain side adds the negated operand, whereas the graph has a difference
                    // of its own.
                    pool.push_back({f - g, [a, b] { return a() + -b(); }});
                    break;
                default:
                    pool.push_back({p * f, [a, p] {
                                        return VEQDynRRArticulatedInertia::ApplyPlacement(p->GetCurrentResult(), a());
                                    }});
                    break;
            }
        }
        x->SetResult(Random());
        ExpectPlainValues(pool);
    }
}

TEST_F(SpatialFunctionsTest, PartsAreReadWithoutNewFunctions) {
    const Vector u = Curve(x), v = Curve(-x);
    const Matrix3x3 h = S(u), i = S(v), m = h * i;
    const SixVector moved = frame * motion;
    EXPECT_TRUE(SpatialVector(u, v, eMotion)->GetV().Is(v));
    // Taking a six-vector apart and joining its parts gives back the same function, but only if
    // the kind is kept, as the next line shows.
    EXPECT_TRUE(SpatialVector(moved->GetW(), moved->GetV(), eMotion).Is(moved));
    EXPECT_FALSE(SpatialVector(moved->GetW(), moved->GetV(), eForceKind).Is(moved));
    EXPECT_FALSE(SpatialVector(u, v, eMotion).Is(SpatialVector(u, v, eForceKind)));
    EXPECT_TRUE(Cross(moved, moved)->IsZero());
    EXPECT_TRUE(Inertia(x, u, h)->GetM().Is(x));
    EXPECT_TRUE(Inertia(x, u, h)->GetCoG().Is(u));
    EXPECT_TRUE(Inertia(x, u, h)->GetI().Is(h));
    EXPECT_TRUE(ArticulatedInertia(h, i, m)->GetI().Is(i));
    EXPECT_EQ(ArticulatedInertia(h, i, m)->AsMatrix()->GetOperation(), eMatrixFromBlocks);
    EXPECT_TRUE(CreateForce(frame, u, v, nullptr)->GetTorqueComponent().Is(v));
    EXPECT_TRUE(CreateForce(frame, u, v, nullptr)->GetApplicationPoint().Is(frame.GetTranslation()));
    // For a constant the parts are compared by value with those of the plain inertia.
    const VEQDynRRInertia fixed(2, {1, 0, 0}, VEQTYV3x3Matrix());
    EXPECT_EQ(Constant(factory, fixed)->GetCoG()->GetResult(), fixed.GetCoG());
    EXPECT_EQ(Matrix(Constant(factory, fixed))->GetResult(), fixed.AsMatrix());
    EXPECT_EQ(ArticulatedInertia(Constant(factory, fixed))->GetResult(), fixed.GetAsArticulatedInertia());
}

// Swaps one function for another: Do returns the substitute when it meets the function sought and
// otherwise lets the function rewrite itself with this rewriter, which carries the search down to
// the arguments.
struct Copy final : VEQDynFunctionRewriter {
    explicit Copy(const Real& f, const Real& g) : from(f), to(g) {}
    Ptr<VEQDynFunction> Do(Ptr<VEQDynFunction> f) override {
        return f.Is(from) ? Ptr<VEQDynFunction>(to) : f->Rewrite(*this);
    }
    Real from, to;
};

TEST_F(SpatialFunctionsTest, ForcesKeepTheBodyThatTheyActOn) {
    const auto a = VEQDynRef<VEQDynPositionableNode>::Adopt(new (static_cast<VEQMemAllocator&>(allocator))
                                                                VEQDynPositionableNode(allocator));
    const Vector u = Curve(x);
    // The two forces differ in nothing but the node, so sharing equal functions must take the node
    // into account.
    const Force onA = CreateForce(frame, u, u, a.Get()), onNothing = CreateForce(frame, u, u, nullptr);
    EXPECT_EQ(onA->GetNode(), a.Get());
    EXPECT_EQ(onNothing->GetNode(), nullptr) << "equal forces on two bodies are two";
    EXPECT_EQ(onA->Differentiate(x)->GetNode(), a.Get());
    // Replacing x changes the frame and both vectors, so the force has to be built anew and the
    // node handed on.
    Copy copy(x, Variable(0));
    EXPECT_EQ(copy.RewriteArgument(onA)->GetNode(), a.Get());
}

// Zero is decided by force and torque alone; the place of action is non-zero in all three cases.
TEST_F(SpatialFunctionsTest, AForceOfNothingIsZeroWhereverItActs) {
    const VEQTYVTransformation somewhere({1, 2, 3}, VEQTYV3x3Matrix());
    EXPECT_TRUE(Constant(factory, VEQDynForceData{somewhere, {}, {}})->IsZero());
    EXPECT_FALSE(Constant(factory, VEQDynForceData{somewhere, {0, 0, 1}, {}})->IsZero());
    EXPECT_TRUE(CreateForce(turned, Curve(x)->CreateZero(), Curve(x)->CreateZero(), nullptr)->IsZero());
}

}  // namespace
