/*
 * Tests the curve and skin classes that stand between a host's geometry and the bodies of the
 * model. Circle and Saddle play the host's objects and calculate in host units; the fixture's
 * scale, origin and placement make every conversion visible in the expected numbers. A query goes
 * from model units to the host's, is answered there, and comes back scaled and seen from the body.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Frame/VEQDynRef.h"
#include "Shapes/Curves/VEQDynCurve.h"
#include "Shapes/Curves/VEQDynSkin.h"
#include "tests/Support/TestFactory.h"

namespace {

void Write(double out[3], double x, double y, double z) {
    // A caller passes null for derivatives it does not want.
    if (!out) return;
    out[0] = x;
    out[1] = y;
    out[2] = z;
}

/// A circle of radius 2 about (1, 0, 0), once round for t from 0 to 1.
class Circle final : public TYVDynCurveInterface {
public:
    void Evaluate(double t, double point[3], double d1[3], double d2[3], double d3[3]) override {
        ++nbEvaluations;
        // The angle is w·t, so each further derivative gains a factor w = 2π.
        const double w = 2.0 * M_PI, c = 2.0 * std::cos(w * t), s = 2.0 * std::sin(w * t);
        Write(point, 1.0 + c, s, 0.0);
        Write(d1, -w * s, w * c, 0.0);
        Write(d2, -w * w * c, -w * w * s, 0.0);
        Write(d3, w * w * w * s, -w * w * w * c, 0.0);
    }
    void GetParameterRange(double& tMin, double& tMax) override {
        tMin = 0.0;
        tMax = end;
    }
    bool IsClosed() override { return true; }
    bool ProjectPoint(const double point[3], double& t) override {
        // The arc tangent gives t between -0.5 and 0.5, so the lower half of the circle gets
        // negative values although the range starts at 0.
        t = std::atan2(point[1], point[0] - 1.0) / (2.0 * M_PI);
        return true;
    }

    // Can be changed by a test to give the curve a different range.
    double end = 1.0;
    int nbEvaluations = 0;
};

/// The surface z = u v over x = u, y = v.
class Saddle final : public TYVDynSkinInterface {
public:
    struct Place final : TYVDynSkinParam {
        Place(double u, double v) : u(u), v(v) {}
        std::unique_ptr<TYVDynSkinParam> Clone() const override { return std::make_unique<Place>(*this); }
        double u, v;
    };

    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double point[3]) override {
        return std::make_unique<Place>(point[0], point[1]);
    }
    void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                  double duv[3], double dvv[3]) override {
        // The cast is unchecked, so a place handed in must be a Saddle::Place.
        const auto& [u, v] = static_cast<const Place&>(place);
        Write(point, u, v, u * v);
        Write(du, 1.0, 0.0, v);
        Write(dv, 0.0, 1.0, u);
        Write(duu, 0.0, 0.0, 0.0);
        Write(duv, 0.0, 0.0, 1.0);
        Write(dvv, 0.0, 0.0, 0.0);
    }
    std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                   VEQCSStopCommand) override {
        const auto& place = static_cast<const Place&>(start);
        // Takes the whole step and ignores the stop command, since this surface has no boundary.
        return std::make_unique<Place>(place.u + du, place.v + dv);
    }
};

void ExpectNear(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
    EXPECT_NEAR((a - b).Norm(), 0.0, 1e-9) << a.x << " " << a.y << " " << a.z;
}

// One host unit is ten model units, and the host's origin lies at (0, 0, 5).
struct CurvesAndSkins : testing::Test {
    // Declared first and so destroyed last: the curve and the skin live in memory from its
    // allocator.
    TestFactory factory;
    VEQDynRef<VEQDynCurve> curve;
    VEQDynRef<VEQDynSkin> skin;
    // A quarter turn about z, in the host's world at (1, 0, 0).
    VEQTYVTransformation placement{{10.0, 0.0, 5.0}, VEQTYV3x3Matrix({{0, -1, 0}, {1, 0, 0}, {0, 0, 1}})};

    CurvesAndSkins() {
        factory->SetScaleDistance(10.0);
        // The shift is in host units and is scaled with the rest: 0.5 · 10 puts the host's origin
        // at z = 5.
        factory->SetTranslateOrigin(0.0, 0.0, 0.5);
        VEQMemAllocator& allocator = *factory->GetMemAllocator();
        curve = VEQDynRef<VEQDynCurve>::Adopt(new (allocator) VEQDynCurve(allocator, factory));
        skin = VEQDynRef<VEQDynSkin>::Adopt(new (allocator) VEQDynSkin(allocator, factory));
    }
};

TEST_F(CurvesAndSkins, ACurveIsSeenFromItsBodyInModelUnits) {
    Circle circle;
    curve->SetUserCurve(&circle);
    // Without a placement the body sits at the host's origin, so the shift in z does not show: (3,
    // 0, 0) becomes (30, 0, 0).
    ExpectNear(curve->Evaluate(0.0).point, {30.0, 0.0, -0.0});
    curve->SetPlacement(placement);
    const auto p = curve->Evaluate(0.0, 3);
    const double w = 2.0 * M_PI;
    // The point is (30, 0, 5) in the model and (20, 0, 0) from the body's position; turning back
    // by a quarter gives (0, -20, 0). Derivatives are scaled and turned but not shifted.
    ExpectNear(p.point, {0.0, -20.0, 0.0});
    ExpectNear(p.d1, {20.0 * w, 0.0, 0.0});
    ExpectNear(p.d2, {0.0, 20.0 * w * w, 0.0});
    ExpectNear(p.d3, {-20.0 * w * w * w, 0.0, 0.0});

    double t = 0.0;
    // This point is in the model's world, and (10, 70, 5) is (1, 7, 0) for the host, straight
    // above the centre. The points given to FindClosestParameter below are seen from the body
    // instead.
    EXPECT_TRUE(curve->ProjectPoint({10.0, 70.0, 5.0}, t));
    EXPECT_NEAR(t, 0.25, 1e-12);
    // Four steps try multiples of 0.25, and the answer is the best of these, not a refined value:
    // the true closest parameter is slightly below 0.25. With no steps the start of the range
    // comes back.
    EXPECT_EQ(curve->FindClosestParameter(0.0, 1.0, {30.0, -1.0, 0.0}, 4), 0.25);
    EXPECT_EQ(curve->FindClosestParameter(0.5, 1.0, {30.0, -1.0, 0.0}, 0), 0.5);
}

TEST_F(CurvesAndSkins, AClosedCurveBeginsAnewWhereItEnds) {
    Circle circle;
    curve->SetUserCurve(&circle);
    // Parameters outside the range are moved by whole periods, while the end itself stays the end.
    // -1e-20 plus 1 rounds to exactly 1.
    for (const auto& [t, same] : {std::pair(2.25, 0.25), {-0.5, 0.5}, {1.0, 1.0}, {-1e-20, 1.0}})
        ExpectNear(curve->Evaluate(t).point, curve->Evaluate(same).point);
    // There is no period to move by, so the parameter must reach the host unchanged.
    circle.end = 0.0;  // a range without length
    ExpectNear(curve->Evaluate(0.25).point, {10.0, 20.0, 0.0});
}

TEST_F(CurvesAndSkins, ACurveIsAskedOnceForOnePlace) {
    Circle circle;
    curve->SetUserCurve(&circle);
    const auto asks = [&](double t, int order) {
        const int before = circle.nbEvaluations;
        curve->Evaluate(t, order);
        return circle.nbEvaluations - before;
    };
    EXPECT_EQ(asks(0.3, 0), 1);
    EXPECT_EQ(asks(0.3, 0), 0);
    // A higher order needs a new call, but its result then also answers lower orders. A new
    // placement or setting the curve again, even the same one, discards it.
    EXPECT_EQ(asks(0.3, 2), 1);
    EXPECT_EQ(asks(0.3, 1), 0);
    curve->SetPlacement(placement);
    EXPECT_EQ(asks(0.3, 0), 1);
    curve->SetUserCurve(&circle);
    EXPECT_EQ(asks(0.3, 0), 1);
}

TEST_F(CurvesAndSkins, ASkinIsSeenFromItsBodyInModelUnits) {
    Saddle saddle;
    skin->SetUserSkin(&saddle);
    skin->SetPlacement(placement);
    // The host sees (2, 3, 0), so u = 2 and v = 3 and the surface point is (2, 3, 6). That is (20,
    // 30, 65) in the model and (30, -10, 60) from the body.
    const auto place = skin->ProjectPoint({20.0, 30.0, 5.0});
    const auto p = skin->Evaluate(*place, 2);
    ExpectNear(p.point, {30.0, -10.0, 60.0});
    ExpectNear(p.du, {0.0, -10.0, 30.0});
    ExpectNear(p.dv, {10.0, 0.0, 20.0});
    ExpectNear(p.duv, {0.0, 0.0, 10.0});
    // Without an order only the point is calculated, and the derivatives stay zero.
    EXPECT_EQ(skin->Evaluate(*place).du, VEQTYV3Vector());
    ExpectNear(skin->Evaluate(*skin->GetClosePoint(*place, -1.0, 0.0, eStopAtBoundary)).point, {30.0, 0.0, 30.0});
}

TEST_F(CurvesAndSkins, WithoutAHostObjectThereIsOnlyTheOrigin) {
    double t = 7.0, tMax = 8.0;
    EXPECT_FALSE(curve->IsClosed());
    EXPECT_FALSE(curve->ProjectPoint({1.0, 2.0, 3.0}, t));
    curve->GetParameterRange(t, tMax);
    // The range is left untouched, so a caller has to set its variables beforehand.
    EXPECT_EQ(t, 7.0);
    ExpectNear(curve->Evaluate(1.0, 3).point, {});
    EXPECT_EQ(skin->ProjectPoint({1.0, 2.0, 3.0}), nullptr);
    ExpectNear(skin->Evaluate(Saddle::Place(1.0, 2.0)).point, {});
}

}  // namespace
