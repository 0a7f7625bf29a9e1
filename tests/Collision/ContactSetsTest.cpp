/*
 * Checks how many contacts the operators produce, where they lie and how deep they are, for bodies
 * resting on floors, planes, fields and each other. Most tests build two shapes, get an operator
 * from the creator, set a pose with Lean, run it and compare the contacts with values worked out
 * from the geometry. Several repeat this over small changes of the pose, because the contact set
 * must not jump when a body hardly moves. The last two tests bypass the operators and feed
 * contacts straight to the reduction step.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Collision/VEQDynCollisionReduction.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"

// Which contacts a pair gets: as many as hold the body, where it is held.

namespace {

class ContactSets : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<Shape> Make(Arguments... arguments) {
        // Adopt takes over the new object without a further reference, and the result keeps the
        // concrete type so tests can call members of that shape.
        return VEQDynRef<Shape>::Adopt(new (allocator) Shape(allocator, arguments...));
    }
    std::unique_ptr<VEQDynCollisionDetectionOp> MakeOperator(const VEQDynShape& a, const VEQDynShape& b) {
        return VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, a, b);
    }
    static VEQTYVTransformation Lean(const VEQTYV3Vector& place, double angle) {  // about y
        VEQTYVTransformation placement(place, {});
        // A quaternion takes half the angle. Leaning by pi / 2 turns the z axis into the x axis,
        // which lays a capsule or cylinder on its side.
        placement.SetOrientation(std::cos(angle / 2), 0, std::sin(angle / 2), 0);
        return placement;
    }

    CountingAllocator allocator;
};

TEST_F(ContactSets, ACapsuleDeepInAFloorIsHeldAtBothEnds) {
    const auto capsule = Make<VEQDynCapsule>(0.5, 0.2, 0.2);
    const auto floor = Make<VEQDynBox>(5.0, 5.0, 1.0);
    const auto op = MakeOperator(*capsule, *floor);
    ASSERT_TRUE(op);
    for (const double lean : {0.01, 0.1, 0.3}) {
        // The floor's top is at z = 1 and the capsule's centre at 0.7. At a lean of 0.3 the ends
        // of its axis lie at about 0.55 and 0.85, so the whole axis is inside the floor and
        // surface distance between the shapes cannot tell the contacts.
        op->SetPlacements(Lean({0, 0, 0.7}, std::numbers::pi / 2 + lean), {});
        op->Run();
        ASSERT_EQ(op->GetContacts().size(), 2u) << lean;
        for (const VEQDynCDContact& contact : op->GetContacts())
            EXPECT_GT(contact.normal.z, 0.999);
        EXPECT_GT((op->GetContacts()[0].point - op->GetContacts()[1].point).Norm(), 0.8);
    }
}

/// One that lies on another one would seesaw on a single contact.
TEST_F(ContactSets, RodsThatCrossALittleAreHeldOnBothSidesOfTheirCrossing) {
    const auto rod = Make<VEQDynCylinder>(0.5, 0.04);
    const auto op = MakeOperator(*rod, *rod);
    ASSERT_TRUE(op);
    for (const double turn : {0.0, 0.01, 0.05}) {
        // The radii add up to 0.08, so the rods overlap by 0.0001. They still do where their axes
        // are up to 0.004 apart sideways, which at a turn of 0.05 is about 0.08 to either side of
        // the crossing. The bound of 0.05 below lies within that.
        VEQTYVTransformation crossing({0, 0.0799, 0}, {});
        crossing.SetOrientation(std::cos(turn / 2), 0, std::sin(turn / 2), 0);
        op->SetPlacements(crossing, {});
        op->Run();
        double lowest = 0.0, highest = 0.0;
        for (const VEQDynCDContact& contact : op->GetContacts()) {
            lowest = std::min(lowest, contact.point.z);
            highest = std::max(highest, contact.point.z);
        }
        EXPECT_LT(lowest, -0.05) << turn;
        EXPECT_GT(highest, 0.05) << turn;
    }
}

TEST_F(ContactSets, ALeaningCylinderKeepsItsThreeContactsHoweverItIsTurned) {
    const auto cylinder = Make<VEQDynCylinder>(0.5, 1.0);
    const auto plane = Make<VEQDynPlane>();
    const auto op = MakeOperator(*cylinder, *plane);
    ASSERT_TRUE(op);
    // Tilted by 0.01 with a radius of 1, the rim sinks to about -0.02 on one side and stays just
    // above the plane on the other.
    const double height = cylinder->GetHalfHeight() - 0.01;
    for (int i = 0; i < 500; ++i) {
        VEQTYVTransformation turn({0.1 * i, -0.3 * i, 0.7 * i}, {});
        turn.SetOrientation(std::cos(i), std::sin(i) * 0.6, std::sin(i) * 0.48, std::sin(i) * 0.64);
        // The same turn is applied to both shapes, so their relative pose never changes and just
        // rounding and orientation differ, at places up to several hundred units away.
        op->SetPlacements(turn * Lean({0, 0, height}, 0.01), turn);
        op->Run();
        ASSERT_EQ(op->GetContacts().size(), 3u) << i;
    }
}

/// Else a coin at rest would rock: what it stands on would be elsewhere in each step.
TEST_F(ContactSets, ADiscThatHardlyLeansIsHeldInTheSamePlacesWhicheverWayItDoes) {
    const auto disc = Make<VEQDynCylinder>(0.1, 1.0), table = Make<VEQDynCylinder>(0.1, 1.1);
    const auto plane = Make<VEQDynPlane>();
    // The height is where the disc would rest exactly: 0.1 + 0.1 on the table, and 0.1 on the
    // plane.
    for (const auto& [below, height] : {std::pair<const VEQDynShape*, double>(table.Get(), 0.2), {plane.Get(), 0.1}}) {
        const auto op = MakeOperator(*disc, *below);
        ASSERT_TRUE(op);
        std::vector<VEQDynCDContact> level;
        for (int i = 0; i <= 12; ++i) {
            // The full angle is 2e-5, which moves the rim by 2e-5. The disc is pressed in by 1e-4,
            // so its whole lower face stays below the surface whichever way it leans.
            const double lean = i == 0 ? 0.0 : 1e-5, way = i;  // half angle, direction
            VEQTYVTransformation placement({0, 0, height - 1e-4}, {});
            placement.SetOrientation(std::cos(lean), std::cos(way) * std::sin(lean), std::sin(way) * std::sin(lean), 0);
            op->SetPlacements(placement, {});
            op->Run();
            // The level pose comes first because the leaning ones are compared with it, contact by
            // contact, so the order of contacts must hold as well.
            if (i == 0) level = op->GetContacts();
            ASSERT_EQ(op->GetContacts().size(), level.size()) << i;
            for (std::size_t k = 0; k < level.size(); ++k)
                EXPECT_LT((op->GetContacts()[k].point - level[k].point).Norm(), 0.001) << i << ", " << k;
        }
    }
}

/// A tube of rings on its side: whoever lies below the plane touches it, once, whatever the number of vertices.
TEST_F(ContactSets, AMeshTouchesAPlaneWithEachVertexBelow) {
    constexpr int perRing = 8;
    const auto plane = Make<VEQDynPlane>();
    for (const int nbRings : {2, 30}) {
        const auto surface = VEQDynRef<VEQDynIPolyMesh>::Adopt(new (allocator) VEQDynIPolyMesh(allocator, 0, 0));
        // Wraps around within a ring: for i = 7 the neighbour of vertex 7 is number(0, 8) = 0, and
        // for i = 15 it is number(1, 16) = 8.
        const auto number = [](int ring, int i) { return perRing * ring + i % perRing; };
        for (int i = 0; i < perRing * nbRings; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / perRing;
            surface->AddVertex({0.1 * (i / perRing), std::cos(angle), std::sin(angle)});
        }
        // The last ring has no next one to connect to, so it starts no triangles.
        for (int i = 0; i < perRing * (nbRings - 1); ++i) {
            const int ring = i / perRing;
            surface->AddTriangle(i, number(ring, i + 1), number(ring + 1, i + 1));
            surface->AddTriangle(i, number(ring + 1, i + 1), number(ring + 1, i));
        }
        const auto tube = VEQDynRef<VEQDynMesh>::Adopt(new (allocator) VEQDynMesh(allocator, *surface, true));
        const auto op = MakeOperator(*tube, *plane);
        ASSERT_TRUE(op);
        for (const double lean : {0.0, 0.02, -0.3}) {
            const VEQTYVTransformation placement = Lean({0, 0, 0.8}, lean);
            op->SetPlacements(placement, {});
            op->Run();
            std::vector<VEQTYV3Vector> below;
            for (int i = 0; i < perRing * nbRings; ++i) {
                // The expected contacts come from placing the vertices directly. The tube's radius
                // is 1 and its centre line starts at 0.8, so without a lean one vertex per ring is
                // below, at -0.2.
                const VEQTYV3Vector p = placement * VEQTYV3Point(surface->GetPosition(i));
                if (p.z < 0.0) below.push_back(p);
            }
            ASSERT_EQ(op->GetContacts().size(), below.size()) << nbRings << " rings, " << lean;
            for (const VEQTYV3Vector& p : below) {
                EXPECT_EQ(1, std::ranges::count_if(op->GetContacts(), [&](const VEQDynCDContact& contact) {
                              // Going back from the plane by the depth gives the vertex itself.
                              // Equal counts and exactly one match for each vertex rule out both
                              // duplicates and strays.
                              const VEQTYV3Vector deepest = contact.point - contact.depth * contact.normal;
                              return (deepest - p).Norm() < 1e-12;
                          }));
            }
        }
    }
}

TEST_F(ContactSets, OnlyTheDeepestAreKeptOnDemand) {
    const auto capsule = Make<VEQDynCapsule>(0.5, 0.2, 0.2);
    const auto floor = Make<VEQDynBox>(5.0, 5.0, 1.0);
    const auto op = MakeOperator(*capsule, *floor);
    op->collisionMode = VEQDynCollisionDetectionOp::eDeepestContacts;
    op->SetPlacements(Lean({0, 0, 0.9}, std::numbers::pi / 2 + 0.1), {});
    op->Run();
    ASSERT_EQ(op->GetContacts().size(), 1u);
    // The lower end of the axis is at 0.9 - 0.5 * sin(0.1), which is 0.1 plus that sine term below
    // the top, and the radius adds 0.2.
    EXPECT_NEAR(op->GetContacts()[0].depth, 0.3 + 0.5 * std::sin(0.1), 1e-6);
}

TEST_F(ContactSets, BallsMeetSteepFieldsAndTheirBorders) {
    const double heights[] = {1, .5, 0, 0, .25, 1, .25, .25, 1, .75, 0, .5, .75, 0, .5, 0};
    const auto steep = Make<VEQDynHeightField>(4, 4, 1.5, 1.5, heights);
    const auto flat = Make<VEQDynHeightField>(4, 4, 1.5, 1.5, nullptr);
    const auto ball = Make<VEQDynSphere>(0.5);
    // The flat field ends at x = 1.5. A ball at 1.9 is 0.4 from the border, so 0.5 - 0.4 = 0.1
    // deep; at 1.8 and 0.3 up it is 0.4243 away, which leaves 0.0757.
    const struct {
        const VEQDynHeightField& field;
        VEQTYV3Vector place;
        double depth;
    } cases[] = {{*steep, {-0.9, -0.5, 1.2}, 0.157}, {*flat, {1.9, 0.2, 0.0}, 0.1}, {*flat, {1.8, 0.2, 0.3}, 0.0757}};
    for (const auto& [field, place, depth] : cases) {
        const auto op = MakeOperator(*ball, field);
        op->SetPlacements({place, {}}, {});
        op->Run();
        ASSERT_TRUE(op->IsIntersecting()) << place.x;
        double deepest = 0.0;
        for (const VEQDynCDContact& contact : op->GetContacts())
            deepest = std::max(deepest, contact.depth);
        EXPECT_NEAR(deepest, depth, 1e-3) << place.x;
    }
}

TEST_F(ContactSets, DistancesToFieldsAreMeasured) {
    const auto field = Make<VEQDynHeightField>(9, 9, 4.0, 4.0, nullptr);
    const auto ball = Make<VEQDynSphere>(0.5);
    const auto box = Make<VEQDynBox>(0.5, 0.5, 0.5);
    for (const VEQDynShape* shape :
         {static_cast<const VEQDynShape*>(ball.Get()), static_cast<const VEQDynShape*>(box.Get())}) {
        const auto op = MakeOperator(*shape, *field);
        for (const double limit : {1.0, 2.0}) {
            op->proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
            // The gap is 2 - 0.5 = 1.5. It is measured in full even with a limit of 1, which
            // decides just whether the pair counts as near.
            op->proximityTolerance = limit;
            op->SetPlacements({{0.3, 0.4, 2.0}, {}}, {});
            op->Run();
            EXPECT_FALSE(op->IsIntersecting());
            EXPECT_NEAR(op->GetDistance(), 1.5, 1e-6);
            EXPECT_EQ(op->IsInProximity(), limit > 1.5);
            EXPECT_NEAR(op->GetSeparationNormal().z, 1.0, 1e-6);
        }
    }
}

TEST_F(ContactSets, ThinningOutNeedsNoCornersAcrossANarrowStrip) {
    std::vector<VEQDynCDContact> strip(20);
    // Two rows of ten points, 0.9 long and 0.005 wide, with the deepest at (0.4, 0.005). A
    // tolerance of 0.01 is wider than the strip, and one of 10 exceeds its length too, which
    // leaves a single contact.
    for (std::size_t i = 0; i < strip.size(); ++i) {
        strip[i].point = VEQTYV3Point(0.1 * static_cast<double>(i / 2), 0.005 * static_cast<double>(i % 2), 0);
        strip[i].normal = {0, 0, 1};
        strip[i].depth = i == 9 ? 0.01 : 0.001;
    }
    for (const auto& [tolerance, nbKept] : {std::pair(0.0, 5U), {0.01, 3U}, {10.0, 1U}}) {
        std::vector<VEQDynCDContact> contacts = strip;
        VEQDynCollisionReduction::Run(contacts, 0, tolerance);
        EXPECT_EQ(contacts.size(), nbKept) << tolerance;
    }
}

TEST_F(ContactSets, ThinningOutEndsForNormalsThatAreNoNumbers) {
    std::vector<VEQDynCDContact> contacts(20);
    // Comparisons with NaN are false, so a loop that waits for one to hold might not end. The
    // contacts between keep a finite normal.
    for (std::size_t i = 0; i < contacts.size(); i += 2)
        contacts[i].normal.x = std::numeric_limits<double>::quiet_NaN();
    VEQDynCollisionReduction::Run(contacts, 0);
    EXPECT_FALSE(contacts.empty());
}

}  // namespace
