#include "Collision/VEQDynCollisionDetectionOpProxy.h"

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynPlane.h"
#include "tests/Collision/ConvexBodies.h"

namespace {

using Op = VEQDynCollisionDetectionOp;

class CollisionProxy : public ConvexBodies {
protected:
    VEQDynCollisionDetectionOpProxy proxy{allocator, 100, VEQDynHashKeyCallBack_Default, Op::eAllContacts,
                                          Op::eTouchOnly};
    static constexpr double tolerance = 1e-5;  // of shapes with a diameter of about 1
};

VEQTYVTransformation At(double x, double y, double z, double angle = 0.0) {
    VEQTYVTransformation placement({x, y, z}, {});
    placement.SetOrientation(std::cos(angle / 2), 0, std::sin(angle / 2), 0);  // about y
    return placement;
}

/// Two bodies creep, pause, jump and part; every answer is as good as a new one.
TEST_F(CollisionProxy, AnswersLikeTheOperator) {
    Random random(3);
    const int bodies[] = {box, cylinder, capsule, hull, brick};
    for (const int a : bodies) {
        for (const int b : bodies) {
            const auto shapeA = MakeBody(a, 1.0), shapeB = MakeBody(b, 1.0);
            const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *shapeA, *shapeB);
            if (!op) continue;
            VEQTYVTransformation placement = AnyPlacement(random, 0.6);
            for (int step = 0; step < 300; ++step) {
                SCOPED_TRACE(testing::Message() << names[a] << " on " << names[b] << ", step " << step);
                const double stride = step % 50 == 0 ? 0.2 : 3e-6 * (step % 7);
                placement.SetVector(placement.GetVector() + stride * AnyDirection(random));
                placement.Rotate(1.0, stride, -stride, 0.5 * stride);
                ASSERT_EQ(proxy.SetShapes(shapeA.Get(), shapeB.Get()), TYVDynSuccess);
                proxy.SetPlacements(placement, {});
                ASSERT_EQ(proxy.Run(), TYVDynSuccess);
                op->SetPlacements(placement, {});
                op->Run();
                const auto deepest = [](const auto& contacts) {
                    double depth = 0.0;
                    for (const VEQDynCDContact& contact : contacts)
                        depth = std::max(depth, contact.depth);
                    return depth;
                };
                // Contacts are kept while the bodies move by up to ten tolerances.
                ASSERT_NEAR(deepest(proxy.GetDescription().contacts), deepest(op->GetContacts()), 50 * tolerance);
            }
        }
    }
}

TEST_F(CollisionProxy, CarriesContactsAlongForTenTolerances) {
    const auto lower = Make<VEQDynBox>(0.3, 0.3, 0.3), upper = Make<VEQDynBox>(0.3, 0.3, 0.3);
    const auto run = [&](const VEQTYVTransformation& placement) {
        EXPECT_EQ(proxy.SetShapes(upper.Get(), lower.Get()), TYVDynSuccess);
        proxy.SetPlacements(placement, {});
        EXPECT_EQ(proxy.Run(), TYVDynSuccess);
        return proxy.GetDescription();
    };
    const auto first = run(At(0.1, 0, 0.599));
    ASSERT_EQ(first.contacts.Size(), 4);
    // The operator puts the contacts on the edges of the upper box; carried along, those of the lower one stay.
    const auto carried = run(At(0.1 + 5 * tolerance, 0, 0.599));
    EXPECT_EQ(carried.contacts[0].point, first.contacts[0].point);
    const auto found = run(At(0.1 + 20 * tolerance, 0, 0.599));
    double shift = 0.0;
    for (int i = 0; i < 4; ++i)
        shift += found.contacts[i].point.x - first.contacts[i].point.x;
    EXPECT_NEAR(shift, 2 * 20 * tolerance, 1e-9);
    // Tipping about the first contact moves the others.
    const VEQTYV3Vector pivot = found.contacts[0].point;
    VEQTYVTransformation tipped = At(0, 0, 0, 0.01);
    tipped.SetVector(pivot + tipped * (VEQTYV3Vector(0.1 + 20 * tolerance, 0, 0.599) - pivot));
    EXPECT_NE(run(tipped).contacts.Size(), 4);
}

TEST_F(CollisionProxy, TellsANewShapeFromTheOneThatWasThere) {
    const auto floor = Make<VEQDynBox>(5.0, 5.0, 0.5);
    for (int i = 0; i < 100; ++i) {
        VEQDynBox body(allocator, 0.5, 0.5, i % 2 ? 0.5 : 0.2);  // on the stack, always in the same place
        ASSERT_EQ(proxy.SetShapes(&body, floor.Get()), TYVDynSuccess);
        proxy.SetPlacements(At(0, 0, 0.9), {});
        ASSERT_EQ(proxy.Run(), TYVDynSuccess);
        ASSERT_EQ(proxy.GetDescription().intersecting, i % 2 == 1) << i;
    }
    EXPECT_EQ(proxy.GetNbRecords(), 1);
}

TEST_F(CollisionProxy, AsksAgainWhenTheQuestionChanges) {
    const auto body = Make<VEQDynBox>(0.5, 0.5, 0.5), plane = Make<VEQDynPlane>();
    const auto countContacts = [&](double range) {
        EXPECT_EQ(proxy.SetShapes(body.Get(), plane.Get()), TYVDynSuccess);
        proxy.manifoldDepthRange = range;
        proxy.SetPlacements(At(0, 0, 0.45, 0.02), {});
        EXPECT_EQ(proxy.Run(), TYVDynSuccess);
        return proxy.GetDescription().contacts.Size();
    };
    EXPECT_EQ(countContacts(-1.0), 4);
    EXPECT_EQ(countContacts(0.01), 2) << "the lower edge";
    EXPECT_EQ(countContacts(-1.0), 4);
}

TEST_F(CollisionProxy, RunsOnlyPairsThatAnOperatorKnows) {
    const auto plane = Make<VEQDynPlane>(), body = MakeBody(box, 1.0);
    EXPECT_NE(proxy.SetShapes(plane.Get(), plane.Get()), TYVDynSuccess);
    EXPECT_NE(proxy.Run(), TYVDynSuccess);
    EXPECT_NE(proxy.SetShapes(body.Get(), nullptr), TYVDynSuccess);
    EXPECT_NE(proxy.Run(), TYVDynSuccess);
}

}  // namespace
