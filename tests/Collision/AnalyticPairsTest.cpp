/*
 * Runs the collision operators that the creator picks for pairs of shapes and compares them with
 * an independent answer: the general GJK operator, a known gap, or the lowest point from the
 * support mapping. The fixture draws shapes and placements from one random generator. Each
 * operator gets its placements before it runs, and only then are its distance and contacts read.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <string>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"

// Pairs with operators of their own, in thousands of poses.

namespace {

// Random source and shape factories for the tests. The seed is fixed, so a failing pose comes back
// when the same build runs again.
class AnalyticPairs : public testing::Test {
protected:
    using Shape = VEQDynRef<VEQDynShape>;

    double Uniform(double from, double to) { return std::uniform_real_distribution<double>(from, to)(random); }
    // The position lies in a cube that reaches `distance` to each side of the origin. The four
    // random numbers need no unit length, as SetOrientation normalises them.
    VEQTYVTransformation AnyPlacement(double distance) {
        const auto coordinate = [&] { return Uniform(-distance, distance); };
        VEQTYVTransformation placement({coordinate(), coordinate(), coordinate()}, {});
        placement.SetOrientation(Uniform(-1, 1), Uniform(-1, 1), Uniform(-1, 1), Uniform(-1, 1));
        return placement;
    }
    /// Some quarter turns, which put faces and edges against each other.
    VEQTYV3x3Matrix QuarterTurns() {
        const VEQTYV3x3Matrix axes;
        // Columns in cyclic order form a proper rotation, where swapping two would mirror the
        // shape; first = 1 gives y, z, x.
        const int first = std::uniform_int_distribution(0, 2)(random);
        return VEQTYV3x3Matrix::FromColumns(axes.GetColumn(first), axes.GetColumn((first + 1) % 3),
                                            axes.GetColumn((first + 2) % 3));
    }

    template <class T, class... Arguments>
    Shape Make(Arguments... arguments) {
        return Shape::Adopt(new (allocator) T(allocator, arguments...));
    }
    Shape AnySphere() { return Make<VEQDynSphere>(Uniform(0.1, 1)); }
    Shape AnyBox() { return Make<VEQDynBox>(Uniform(0.05, 1), Uniform(0.05, 1), Uniform(0.05, 1)); }
    Shape AnyCylinder() { return Make<VEQDynCylinder>(Uniform(0.05, 1), Uniform(0.05, 1)); }
    Shape AnyCapsule() {
        const double radius = Uniform(0.05, 0.5);
        return Make<VEQDynCapsule>(Uniform(0.3, 1), radius, radius * Uniform(0.5, 1));
    }

    static double GetDeepest(const VEQDynCollisionDetectionOp& op) {
        // Stays -1 without contacts, which passes as "not deeper than the precision" in the
        // comparisons below.
        double depth = -1.0;
        for (const VEQDynCDContact& contact : op.GetContacts())
            depth = std::max(depth, contact.depth);
        return depth;
    }

    // Handed to shapes and operators, which are locals of the tests and so are gone before it.
    CountingAllocator allocator;
    std::mt19937 random{7};
};

/// A tilted box above one that is a hundred thousand times as large.
TEST_F(AnalyticPairs, LargeBoxesKnowNarrowGapsToo) {
    const Shape small = Make<VEQDynBox>(0.1, 0.1, 0.1), large = Make<VEQDynBox>(1e4, 1e4, 1e4);
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *small, *large);
    op->proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
    for (int i = 0; i < 100; ++i) {
        VEQTYVTransformation placement = AnyPlacement(1.0);
        // Row 2 of the rotation is the world's z axis seen from the box, so this is how far the
        // tilted box reaches below its centre.
        const double low = -small->GetExtent(placement.GetMatrix().GetRow(2), 0.0).lower;
        double gap = 1e-3;
        for (const bool isNarrow : {false, true}) {
            if (isNarrow) gap = 1.5 * op->GetTolerance();  // below that there is none
            // The large box has its top at z = 1e4, so the lowest corner ends up exactly `gap`
            // above it. With x and y within 1 of the centre, the edges of that face are far away.
            placement.SetVector({placement.GetVector().x, placement.GetVector().y, 1e4 + low + gap});
            op->SetPlacements(placement, {});
            op->Run();
            EXPECT_FALSE(op->IsIntersecting());
            // Coordinates near 1e4 are rounded at about 2e-12, well below the 1e-9 allowed here.
            EXPECT_NEAR(op->GetDistance(), gap, 1e-9);
        }
    }
}

}  // namespace

TEST_F(AnalyticPairs, AgreeWithTheGeneralConvexPair) {
    struct Pair {
        const char* what;
        // Functions rather than shapes, so that each pose gets new sizes.
        std::function<Shape()> makeA, makeB;
    };
    const auto sphere = [&] { return AnySphere(); };
    const auto box = [&] { return AnyBox(); };
    for (const Pair& pair :
         {Pair{"spheres", sphere, sphere}, Pair{"sphere and box", sphere, box},
          Pair{"sphere and cylinder", sphere, [&] { return AnyCylinder(); }},
          Pair{"sphere and capsule", sphere, [&] { return AnyCapsule(); }}, Pair{"boxes", box, box}}) {
        int nbTouching = 0;
        for (int i = 0; i < 5000; ++i) {
            SCOPED_TRACE(std::string(pair.what) + ", pose " + std::to_string(i));
            const Shape a = pair.makeA(), b = pair.makeB();
            const VEQTYVTransformation placementB = AnyPlacement(1.0);
            VEQTYVTransformation placementA = AnyPlacement(1.0);
            // Poses 1, 5, 9 and so on line up the axes of both shapes, and poses 3, 53, 103 and so
            // on put their centres together; pose 53 does both.
            if (i % 4 == 1) placementA.SetMatrix(placementB.GetMatrix() * QuarterTurns());
            if (i % 50 == 3) placementA.SetVector(placementB.GetVector());
            const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *a, *b);
            // Built directly, past the creator, to serve as the reference for the same shapes and
            // placements.
            VEQDynCDOpGJK general(allocator, *a, *b);
            general.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
            for (VEQDynCollisionDetectionOp* each : {op.get(), static_cast<VEQDynCollisionDetectionOp*>(&general)}) {
                each->SetPlacements(placementA, placementB);
                ASSERT_EQ(each->Run(), TYVDynSuccess);
            }
            const double precision = 2e-5 * std::max(a->GetDiameter(), b->GetDiameter());
            if (!op->IsIntersecting()) {
                // Where the special operator sees no contact, the reference may still report one,
                // but only as shallow as the precision.
                ASSERT_LE(GetDeepest(general), precision);
                continue;
            }
            ++nbTouching;
            // The reverse case: if only the special operator sees contact, its depth must be 0 to
            // within the precision.
            ASSERT_NEAR(GetDeepest(*op), general.IsIntersecting() ? GetDeepest(general) : 0.0, precision);
            for (const VEQDynCDContact& contact : op->GetContacts()) {
                ASSERT_NEAR(contact.normal.Norm(), 1.0, 1e-9);
                // The contact point lies on B and the normal points towards A. With A sunk 0.1
                // into B along z, a point at z = 0 leads to z = -0.1 on A.
                const VEQTYV3Point onA = contact.point - contact.depth * contact.normal;
                EXPECT_NEAR(a->GetClearance(placementA.Inverse() * onA, true)->distance, 0.0, precision);
                EXPECT_NEAR(b->GetClearance(placementB.Inverse() * contact.point, true)->distance, 0.0, precision);
            }
            // The EXPECT checks let all contacts of a pose report; this then stops the test before
            // thousands of further poses do the same.
            if (HasFailure()) return;
        }
        // Guards against a test that passes because hardly any poses touch: over 1000 of the 5000
        // must.
        EXPECT_GT(nbTouching, 1000) << pair.what;
    }
}

TEST_F(AnalyticPairs, TouchAPlaneWithTheirLowestPoint) {
    const Shape plane = Make<VEQDynPlane>();
    for (int i = 0; i < 20000; ++i) {
        SCOPED_TRACE(i);
        // Shapes repeat every 4 poses and kinds of placement every 5, so each combination occurs
        // 1000 times in 20000.
        const Shape a = i % 4 == 0 ? AnySphere() : i % 4 == 1 ? AnyBox() : i % 4 == 2 ? AnyCylinder() : AnyCapsule();
        const VEQTYVTransformation placementB = AnyPlacement(1.0);
        VEQTYVTransformation placementA = AnyPlacement(1.0);
        if (i % 5 == 1) placementA.SetMatrix(placementB.GetMatrix() * QuarterTurns());
        const bool isNearlyStanding = i % 5 == 2;
        if (isNearlyStanding) {
            placementA.SetMatrix(placementB.GetMatrix() * QuarterTurns());
            // Tilts the aligned shape by about twice the second number, from 2e-9 to 0.2 radians;
            // drawing the exponent spreads the tilts over all these magnitudes.
            placementA.Rotate(1, std::pow(10.0, Uniform(-9, -1)), 0, 0);
        }
        const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *a, *plane);
        op->SetPlacements(placementA, placementB);
        op->Run();

        const VEQTYV3Vector normal = placementB.GetMatrix().GetColumn(2);
        VEQDynSupportMappingData lowest;
        a->SupportMapping(placementA.GetMatrix(), -normal, lowest);
        // The farthest point against the normal is given in the frame of A. Its signed height over
        // the plane is negative when A has sunk in, and the depth must then be its opposite.
        const double height = Dot(placementA * VEQTYV3Point(lowest.point) - placementB.GetVector(), normal);
        const double precision = (isNearlyStanding ? 5e-4 : 2e-5) * a->GetDiameter();
        // Within the precision of touching, either answer is accepted; beyond it, contact must
        // agree with the sign of the height.
        ASSERT_TRUE(std::abs(height) <= precision || op->IsIntersecting() == (height < 0.0));
        if (!op->IsIntersecting()) continue;
        ASSERT_NEAR(GetDeepest(*op), -height, precision);
        for (const VEQDynCDContact& contact : op->GetContacts()) {
            // Compared without tolerance: the normal must be exactly the third column of the
            // plane's rotation.
            ASSERT_EQ(contact.normal, normal);
            EXPECT_NEAR(Dot(contact.point - placementB.GetVector(), normal), 0.0, precision);
            const VEQTYV3Point onA = contact.point - contact.depth * normal;
            // Bounded only from above, so a negative distance passes here, unlike in the
            // comparison with the general operator.
            EXPECT_LE(a->GetClearance(placementA.Inverse() * onA, true)->distance, precision);
        }
        if (HasFailure()) return;
    }
}
