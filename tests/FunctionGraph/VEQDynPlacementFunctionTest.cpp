/*
 * Checks functions whose value is a frame, a rotation with a translation. Two screws that depend
 * on one variable are composed, inverted and chosen between; derivatives are compared with
 * differences, and points and frames are moved between parent and child against plain
 * transformations.
 */
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"

#include "tests/Support/FunctionGraphFixture.h"

namespace {

using Frame = Ptr<VEQDynPlacementFunction>;

class VEQDynPlacementFunctionTest : public FunctionGraph {
protected:
    /// Turns about z and slides along a fixed axis.
    Frame Screw(const Real& q, const VEQTYV3Vector& axis) {
        const Real zero = Constant(factory, 0), one = Constant(factory, 1);
        return Placement(Matrix({{cos(q), -sin(q), zero}, {sin(q), cos(q), zero}, {zero, zero, one}}),
                         q * Constant(factory, axis));
    }
    void ExpectEqual(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
        // Twelve numbers describe a placement: nine for the rotation and three for the
        // translation.
        const auto numbersA = Numbers(a), numbersB = Numbers(b);
        for (std::size_t i = 0; i < 12; ++i)
            EXPECT_NEAR(numbersA[i], numbersB[i], 1e-12);
    }

    const RealVariable x = Variable(0.4);
    const Frame a = Screw(x, {1, 2, 3}), b = Screw(x * x + 1.0, {0, -1, 2});
};

TEST_F(VEQDynPlacementFunctionTest, DerivativesAgreeWithDifferences) {
    // Its rotation is constant, so the whole derivative lies in the translation.
    const Frame slider = Placement(Constant(factory, VEQTYV3x3Matrix()), x * Constant(factory, VEQTYV3Vector(0, 0, 1)));
    for (const Frame& f : {a, a * b, Inverse(a), Inverse(a * b) * a, slider * a, IfThenElse(x > 0.0, a, b), slider}) {
        for (const double at : {-1.0, 0.4, 2.0}) {
            x->SetResult(at);
            ExpectDerivative(f, x);
        }
    }
    EXPECT_FALSE(slider->Differentiate(x)->IsZero()) << "the frame slides without turning";
}

TEST_F(VEQDynPlacementFunctionTest, MovesBetweenChildAndParent) {
    const VEQTYVTransformation placement = a->GetCurrentResult();
    const VEQTYV3Point p(3, 4, 5);
    Vector point = Constant(factory, p);
    a.ChildToParent(point);
    // The plain product maps a point from child to parent, the direction that the function must
    // agree with.
    EXPECT_NEAR((point->GetCurrentResult() - VEQTYV3Vector(placement * p)).Norm(), 0, 1e-12);
    a.ParentToChild(point);
    EXPECT_NEAR((point->GetCurrentResult() - VEQTYV3Vector(p)).Norm(), 0, 1e-12);
    Frame frame = b;
    a.ChildToParent(frame);
    ExpectEqual(frame->GetCurrentResult(), placement * b->GetCurrentResult());
    a.ParentToChild(frame);
    // Not merely equal in value: the inverse of a cancels against a and leaves the function b
    // itself.
    EXPECT_TRUE(frame.Is(b));
    EXPECT_TRUE((Inverse(a) * a)->IsOne());
    EXPECT_TRUE(Placement(a.GetRotation(), a.GetTranslation()).Is(a));
}

}  // namespace
