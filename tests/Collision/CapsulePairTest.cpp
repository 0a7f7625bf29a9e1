/*
 * Runs the operator for two capsules beside the GJK operator on the same random pairs, compares
 * what they report, and then checks the contacts of two capsules lying side by side. GJK serves as
 * the reference for whether they touch and how deep. The contact points are also measured against
 * the capsules' own surfaces, which does not depend on GJK. Sizes span six orders of magnitude, so
 * the tolerances scale with the larger capsule.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "Collision/AnalyticPairs.h"
#include "Collision/VEQDynCDOpGJK.h"
#include "Shapes/VEQDynCapsule.h"
#include "tests/CountingAllocator.h"

namespace {

// Gives -1 when there are no contacts, which passes any upper bound on the depth.
double GetDeepest(const VEQDynCollisionDetectionOp& op) {
    double depth = -1.0;
    for (const VEQDynCDContact& contact : op.GetContacts())
        depth = std::max(depth, contact.depth);
    return depth;
}

}  // namespace

TEST(CapsulePair, AgreesWithTheGeneralConvexPairInAnyPose) {
    CountingAllocator allocator;
    std::mt19937 random(3);
    const auto uniform = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(random);
    };
    const auto anyPlacement = [&](double distance) {
        VEQTYVTransformation placement(
            {uniform(-distance, distance), uniform(-distance, distance), uniform(-distance, distance)}, {});
        placement.SetOrientation(uniform(-1, 1), uniform(-1, 1), uniform(-1, 1), uniform(-1, 1));
        return placement;
    };
    int nbTouching = 0;
    for (int i = 0; i < 20000; ++i) {
        // The cycles of 3 (size), 2 (taper) and 5 (orientation) share no factor, so 30 poses in a
        // row combine them all.
        const double size = i % 3 == 0 ? 1e-3 : i % 3 == 1 ? 1.0 : 1e3;
        const auto makeCapsule = [&](double taper) {
            const double r = size * uniform(0.05, 0.5);
            return VEQDynRef<VEQDynCapsule>::Adopt(new (allocator) VEQDynCapsule(
                allocator, size * uniform(0.3, 1.0), r, i % 2 ? r : std::max(r * taper, 0.01 * size)));
        };
        const auto a = makeCapsule(uniform(0.2, 1.5)), b = makeCapsule(uniform(0.2, 1.5));
        const VEQTYVTransformation placementB = anyPlacement(size);
        VEQTYVTransformation placementA = anyPlacement(size);
        if (i % 5 == 1) placementA.SetMatrix(placementB.GetMatrix());
        if (i % 5 == 2) {  // nearly parallel
            placementA.SetMatrix(placementB.GetMatrix());
            placementA.Rotate(1, std::pow(10.0, uniform(-9, -2)), 0, 0);
        }
        // Here i % 5 is 3, so coinciding centres never fall together with the parallel cases
        // above.
        if (i % 25 == 3) placementA.SetVector(placementB.GetVector());
        VEQDynCDOpCapsuleCapsule op(allocator, *a, *b);
        VEQDynCDOpGJK general(allocator, *a, *b);
        general.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        for (VEQDynCollisionDetectionOp* each : std::initializer_list<VEQDynCollisionDetectionOp*>{&op, &general}) {
            each->SetPlacements(placementA, placementB);
            ASSERT_EQ(each->Run(), TYVDynSuccess);
        }
        SCOPED_TRACE(i);
        // Here depths include the gap that counts as touching; there an end may stand for the deepest place.
        const double precision = 2.1e-5 * std::max(a->GetDiameter(), b->GetDiameter());
        // Near touching the two may disagree, so GJK may still report contacts here as long as
        // they are no deeper than the precision.
        if (!op.IsIntersecting()) {
            ASSERT_LE(GetDeepest(general), precision);
            continue;
        }
        ++nbTouching;
        ASSERT_TRUE(general.IsIntersecting());
        ASSERT_NEAR(GetDeepest(op), GetDeepest(general), precision);
        for (const VEQDynCDContact& contact : op.GetContacts()) {
            ASSERT_NEAR(contact.normal.Norm(), 1.0, 1e-9);
            const double leaning = 1e-4 * std::max(a->GetDiameter(), b->GetDiameter());
            // The contact point lies on b; going back along the normal by the depth gives the
            // matching point on a.
            const VEQTYV3Point onA = contact.point - contact.depth * contact.normal;
            ASSERT_NEAR(a->GetClearance(placementA.Inverse() * onA, true)->distance, 0.0, leaning);
            ASSERT_NEAR(b->GetClearance(placementB.Inverse() * contact.point, true)->distance, 0.0, leaning);
        }
    }
    // Separated pairs skip the contact checks, so this makes sure that enough pairs got that far.
    EXPECT_GT(nbTouching, 5000);
}

TEST(CapsulePair, LyingAlongEachOtherTouchesAtBothEndsOfTheStretch) {
    CountingAllocator allocator;
    const auto a = VEQDynRef<VEQDynCapsule>::Adopt(new (allocator) VEQDynCapsule(allocator, 1.0, 0.2, 0.2));
    VEQDynCDOpCapsuleCapsule op(allocator, *a, *a);
    // The first spans z from -0.5 to 1.5 and the second from -1 to 1, so they share -0.5 to 1. The
    // axes are 0.39 apart with radii that add up to 0.4.
    op.SetPlacements({{0.39, 0, 0.5}, {}}, {});
    op.Run();
    ASSERT_EQ(op.GetContacts().size(), 2u);
    double heights[] = {op.GetContacts()[0].point.z, op.GetContacts()[1].point.z};
    std::sort(heights, heights + 2);
    EXPECT_NEAR(heights[0], -0.5, 1e-12);
    EXPECT_NEAR(heights[1], 1.0, 1e-12);
    op.SetPlacements({{0.4 + 1e-7, 0, 0.5}, {}}, {});
    op.Run();
    EXPECT_EQ(op.GetContacts().size(), 2u) << "a gap that is rounding";
}
