#include "Collision/VEQDynContinuousCollisionDetectionOp.h"

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "tests/Collision/ConvexBodies.h"

namespace {

class SweptSphere : public ConvexBodies {
protected:
    VEQDynRef<VEQDynSphere> ball = VEQDynRef<VEQDynSphere>::Adopt(new (allocator) VEQDynSphere(allocator, 1.0));
};

TEST_F(SweptSphere, FallsOnAPlane) {
    struct Case {
        VEQTYV3Vector displacement;
        double start, travel, distance;  // travel −1: no contact
    };
    const Case cases[] = {
        {{0, 0, -5}, 3, 2, 0},  {{3, 0, -4}, 3, 2.5, 0}, {{0, 0, -1}, 3, -1, 1},
        {{5, 0, 0}, 3, -1, 2},  {{0, 0, 5}, 3, -1, 2},   {{0, 0, -5}, 1, 0, 0},
        {{0, 0, 5}, 0.5, 0, 0}, {{0, 0, 0}, 0.9, 0, 0},  {{0, 0, 0}, 1.5, -1, 0.5},
    };
    const auto plane = Make<VEQDynPlane>();
    for (const auto& [displacement, start, travel, distance] : cases) {
        SCOPED_TRACE(testing::Message() << "from " << start << " by " << displacement.x << ", " << displacement.z);
        VEQDynContinuousCollisionDetectionOp op(allocator, *ball, *plane);
        op.displacement = displacement;
        op.SetPlacements({{7, 0, start}, {}}, {});
        op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        EXPECT_EQ(op.Run(), TYVDynSuccess);
        EXPECT_NEAR(op.GetDistance(), distance, 1e-12);
        ASSERT_EQ(op.GetContacts().size(), travel >= 0.0);
        if (travel < 0.0) continue;
        const VEQDynCDContact& contact = op.GetContacts().front();
        EXPECT_NEAR(contact.depth, travel, 1e-12);
        EXPECT_EQ(contact.normal, VEQTYV3Vector(0, 0, 1));
        const double share = travel > 0.0 ? travel / displacement.Norm() : 0.0;
        EXPECT_LT((contact.point - VEQTYV3Vector(7 + share * displacement.x, 0, 0)).Norm(), 1e-12);
    }
}

/// Against the operator for a ball that stands still, at many places on the way.
TEST_F(SweptSphere, StopsAtTheFirstTouch) {
    std::vector<VEQDynRef<VEQDynShape>> obstacles;
    for (const int body : {Body::ball, box, plate, cylinder, capsule, cone, hull})
        obstacles.push_back(MakeBody(body, 4.0));
    obstacles.push_back(VEQDynRef<VEQDynShape>(TestMesh::Torus(2.0, 0.5, 600).Make(allocator)));
    std::vector<double> heights;
    for (int i = 0; i < 441; ++i)
        heights.push_back(std::sin(i % 21 * 0.9) * std::cos(i / 21 * 0.7));
    obstacles.push_back(Make<VEQDynHeightField>(21, 21, 5.0, 5.0, heights.data()));
    const auto grownBall = Make<VEQDynSphere>(0.3 + 1e-3);
    ball->SetRadius(0.3);

    Random random(1);
    int nbTouches = 0;
    for (const auto& obstacle : obstacles) {
        VEQDynContinuousCollisionDetectionOp op(allocator, *ball, *obstacle);
        const auto still = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *ball, *obstacle);
        const auto grown = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *grownBall, *obstacle);
        for (int i = 0; i < 200; ++i) {
            SCOPED_TRACE(testing::Message() << "kind " << obstacle->GetKind() << ", run " << i);
            const VEQTYVTransformation placement = AnyPlacement(random, 0.5);
            const VEQTYV3Vector start = 5.0 * (placement * AnyDirection(random));
            const VEQTYV3Vector end = 3.0 * AnyDirection(random);
            if (obstacle->GetKind() == eHeightField) {  // ground, which is solid below
                const VEQTYV3Vector up = placement * VEQTYV3Vector(0, 0, 1);
                if (Dot(start - placement.GetVector(), up) < 2.0) continue;
            }
            op.displacement = end - start;
            op.SetPlacements({start, {}}, placement);
            ASSERT_EQ(op.Run(), TYVDynSuccess);
            const double length = op.displacement.Norm();
            const VEQTYV3Vector direction = op.displacement / length;
            const double free = op.IsIntersecting() ? op.GetContacts().front().depth - 1e-3 : length - 1e-3;
            for (double travel = 0.0; travel < free; travel += 0.02) {
                still->SetPlacements({start + travel * direction, {}}, placement);
                still->Run();
                ASSERT_FALSE(still->IsIntersecting()) << "after " << travel << " of " << free;
            }
            if (!op.IsIntersecting()) continue;
            ++nbTouches;
            const VEQDynCDContact& contact = op.GetContacts().front();
            grown->SetPlacements({start + contact.depth * direction, {}}, placement);
            grown->Run();
            ASSERT_TRUE(grown->IsIntersecting());
            EXPECT_TRUE(contact.depth == 0.0 || Dot(contact.normal, direction) < 0.0);
        }
    }
    EXPECT_GT(nbTouches, 500);
}

TEST_F(SweptSphere, IsASphere) {
    const auto cube = MakeBody(box, 1.0), set = MakeBody(hull, 1.0);
    VEQDynContinuousCollisionDetectionOp op(allocator, *cube, *set);
    EXPECT_NE(op.Run(), TYVDynSuccess);
    EXPECT_FALSE(op.IsIntersecting());
}

}  // namespace
