/*
 * Evaluates a host-defined surface at places that move, using a small analytic surface whose
 * derivatives are known exactly. A start place and two step variables feed GetClosePoint, whose
 * result feeds EvalOnSkin, so a change to the start or a step has to show when the point is read
 * again. Sharing of equal functions, derivatives and steps that leave the surface are checked on
 * the same chain.
 */
#include "FunctionGraph/Values/VEQDynSkinParamFunction.h"

#include "Shapes/Curves/VEQDynSkin.h"
#include "tests/Support/FunctionGraphFixture.h"
#include "tests/Support/TestFactory.h"

namespace {

struct Place final : TYVDynSkinParam {
    Place(double a, double b) : u(a), v(b) {}
    std::unique_ptr<TYVDynSkinParam> Clone() const override { return std::make_unique<Place>(u, v); }
    double u, v;
};

/// The surface (u, v, sin(u) v²) for u ≤ 2, in the host's world.
struct Wave final : TYVDynSkinInterface {
    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double p[3]) override {
        return std::make_unique<Place>(p[0], p[1]);
    }
    // Callers may pass null for outputs they do not want, since write skips them. The cast holds
    // because the fixture and this surface create no other kind of place.
    void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                  double duv[3], double dvv[3]) override {
        const auto [u, v] = std::pair(static_cast<const Place&>(place).u, static_cast<const Place&>(place).v);
        const auto write = [](double* out, double x, double y, double z) {
            if (out) std::copy_n(std::array{x, y, z}.data(), 3, out);
        };
        write(point, u, v, std::sin(u) * v * v);
        write(du, 1, 0, std::cos(u) * v * v);
        write(dv, 0, 1, 2 * std::sin(u) * v);
        write(duu, 0, 0, -std::sin(u) * v * v);
        write(duv, 0, 0, 2 * std::cos(u) * v);
        write(dvv, 0, 0, 2 * std::sin(u));
    }
    // Adds the step in parameter space and returns null once u would pass 2. The stop command does
    // not affect the result.
    std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                   VEQCSStopCommand) override {
        const Place& s = static_cast<const Place&>(start);
        return s.u + du > 2 ? nullptr : std::make_unique<Place>(s.u + du, s.v + dv);
    }
};

class VEQDynSkinParamFunctionTest : public FunctionGraph {
protected:
    VEQDynSkinParamFunctionTest() { skin->SetUserSkin(&wave); }

    TestFactory owner;
    Wave wave;
    // Declared after wave, so this reference is released before the surface it points to is
    // destroyed.
    const VEQDynRef<VEQDynSkin> skin =
        VEQDynRef<VEQDynSkin>::Adopt(new (*owner->GetMemAllocator()) VEQDynSkin(*owner->GetMemAllocator(), owner));
    const RealVariable x = Variable(0.4), y = Variable(-0.7);
    const Ptr<VEQDynVariableFunction<VEQDynSkinParamFunction>> start =
        CreateSkinParamVariable(factory, VEQDynSkinPlace(std::make_unique<Place>(0.1, 0.5)));
};

TEST_F(VEQDynSkinParamFunctionTest, FollowsItsStartAndItsParameters) {
    const auto place = start->GetClosePoint(*skin, x, y, eStopAtBoundary);
    const Vector point = TupleGet<0>(place->EvalOnSkin(*skin));
    // u = 0.1 + 0.4 = 0.5 and v = 0.5 − 0.7 = −0.2, so z = sin(0.5) · 0.04.
    EXPECT_NEAR((point->GetResult() - VEQTYV3Vector(0.5, -0.2, std::sin(0.5) * 0.04)).Norm(), 0, 1e-12);
    start->SetResult(VEQDynSkinPlace(std::make_unique<Place>(1, 1)));
    x->SetResult(0);
    EXPECT_NEAR((point->GetCurrentResult() - VEQTYV3Vector(1, 0.3, std::sin(1) * 0.09)).Norm(), 0, 1e-12);
    // Equal arguments have to yield the same function object, while another stop command has to
    // yield a different one.
    EXPECT_TRUE(start->GetClosePoint(*skin, x, y, eStopAtBoundary).Is(place));
    EXPECT_FALSE(start->GetClosePoint(*skin, x, y, static_cast<VEQCSStopCommand>(0)).Is(place));
    EXPECT_TRUE(place->CreateConstant().Is(place) && place->CreateOne().Is(place) && place->CreateZero().Is(place));
}

TEST_F(VEQDynSkinParamFunctionTest, DerivativesAgreeWithDifferences) {
    const auto place = start->GetClosePoint(*skin, x * y, sin(x), eStopAtBoundary);
    const auto point = place->EvalOnSkin(*skin);
    // Moves on from a place that moves itself.
    const auto next = place->GetClosePoint(*skin, y, x, eStopAtBoundary)->EvalOnSkin(*skin);
    for (int i = 0; i < 20; ++i) {
        // This range keeps both places on the surface: u is at most 0.1 + 0.49 = 0.59 for the
        // first and 0.59 + 0.7 = 1.29 for the second, below the limit of 2.
        x->SetResult(Random(-0.7, 0.7));
        y->SetResult(Random(-0.7, 0.7));
        for (const RealVariable& v : {x, y}) {
            ExpectDerivative(point, v);
            ExpectDerivative(next, v);
            ExpectDerivative(TupleGet<1>(point)->Differentiate(x), v);
            ExpectDerivative(TupleGet<3>(point)->Differentiate(x), v, 1e-3);  // differences of differences
        }
    }
}

TEST_F(VEQDynSkinParamFunctionTest, AnUntypedDerivativeIsTheSameChangeOfTheParameters) {
    VEQDynFunctionFactory::Functions functions{start};
    factory.ComputeDerivatives(functions, x);
    // The start is a variable of its own, so its derivative by x is zero. That derivative is a
    // pair of parameter changes, not a place.
    EXPECT_TRUE(start->Differentiate(x)->IsZero());
    EXPECT_EQ(start->Differentiate(x)->GetType(), ePair);
}

TEST_F(VEQDynSkinParamFunctionTest, OffTheSurfaceThereIsNoPoint) {
    const auto point = start->GetClosePoint(*skin, x, y, eStopAtBoundary)->EvalOnSkin(*skin);
    // u = 0.1 + 5 exceeds 2, so the step returns null and the point becomes NaN. Setting x to 1
    // gives u = 1.1, and the point has to recover.
    x->SetResult(5);
    EXPECT_TRUE(std::isnan(std::get<0>(point->GetCurrentResult()).x));
    x->SetResult(1);
    EXPECT_NEAR(std::get<0>(point->GetCurrentResult()).x, 1.1, 1e-12);
}

}  // namespace
