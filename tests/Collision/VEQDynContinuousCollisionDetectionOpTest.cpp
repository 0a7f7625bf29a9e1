#include "Collision/VEQDynContinuousCollisionDetectionOp.h"

#include <gtest/gtest.h>

#include "Shapes/VEQDynPlane.h"
#include "tests/Collision/ConvexBodies.h"

namespace {

class FlyingBall : public ConvexBodies {};

TEST_F(FlyingBall, StopsAtAPlane) {
    const auto shape = Make<VEQDynSphere>(1.0), plane = Make<VEQDynPlane>();
    VEQDynContinuousCollisionDetectionOp op(allocator, static_cast<VEQDynSphere&>(*shape), *plane);
    op.SetPlacements({{0.5, 0, 3}, {}}, {});
    op.displacement = {0, 0, -1.9};
    EXPECT_EQ(TYVDynSuccess, op.Run());
    EXPECT_FALSE(op.IsIntersecting());

    op.displacement = {3, 0, -4};
    EXPECT_EQ(TYVDynSuccess, op.Run());
    ASSERT_EQ(1, op.GetContacts().size());
    EXPECT_NEAR(2.5, op.GetContacts()[0].depth, 1e-4);
    EXPECT_LT((op.GetContacts()[0].point - VEQTYV3Point(2, 0, 0)).Norm(), 1e-4);
    EXPECT_LT((op.GetContacts()[0].normal - VEQTYV3Vector(0, 0, 1)).Norm(), 1e-12);

    op.SetPlacements({{0, 0, 0.999}, {}}, {});
    op.displacement = {};
    EXPECT_EQ(TYVDynSuccess, op.Run());
    ASSERT_EQ(1, op.GetContacts().size());
    EXPECT_EQ(0.0, op.GetContacts()[0].depth);
}

TEST_F(FlyingBall, TouchesWhereItGetsNoFurther) {
    Random random(8);
    const auto shape = Make<VEQDynSphere>(0.1);
    const auto& flying = static_cast<const VEQDynSphere&>(*shape);
    int nbHits = 0;
    for (int i = 0; i < nbBodies; ++i) {
        const auto body = MakeBody(i, 1.0);
        VEQDynContinuousCollisionDetectionOp op(allocator, flying, *body);
        op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        VEQDynNarrowPhase here(allocator);
        for (int k = 0; k < 100; ++k) {
            SCOPED_TRACE(std::string(names[i]) + ", flight " + std::to_string(k));
            const VEQTYVTransformation placement = AnyPlacement(random, 0.1), start = AnyPlacement(random, 2.0);
            const VEQTYV3Vector target = 0.5 * AnyDirection(random);
            op.displacement = 2.0 * (target - start.GetVector());
            op.SetPlacements(start, placement);
            EXPECT_EQ(TYVDynSuccess, op.Run());
            const auto touchesAt = [&](double way) {
                const VEQTYV3Vector there = start.GetVector() + way / op.displacement.Norm() * op.displacement;
                return here.ComputePair({&flying, {there, {}}}, {body.Get(), placement}, nullptr);
            };
            if (op.IsIntersecting()) {
                ++nbHits;
                const double way = op.GetContacts().at(0).depth;
                EXPECT_TRUE(touchesAt(way + 1e-3));
                for (double before = 1e-3; before < way; before += 0.05)
                    EXPECT_FALSE(touchesAt(way - before));
            } else {
                EXPECT_GT(op.GetDistance(), 0.0);
                for (double way = 0.0; way < op.displacement.Norm(); way += 0.05)
                    EXPECT_FALSE(touchesAt(way));
            }
            if (HasFailure()) return;
        }
    }
    EXPECT_GT(nbHits, 300);
}

}  // namespace
