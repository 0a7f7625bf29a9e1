/*
 * Sets bodies into height fields at known depths and checks that the contacts lead them out again.
 * Each body carries points of its surface beside its shape, and FindSunk compares these with the
 * interpolated ground, so depths are known without asking the collision operator. The main test
 * uses that measure twice: to place a body, and to judge where it ends after following its deepest
 * contacts. The fixture's unit scales bodies, fields and positions alike while they are made, so
 * it has to be set first. The remaining tests look at holes, borders and side walls, with numbers
 * that can be worked out by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <string>

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

// Every kind of body on smooth and rough ground, held against a cloud of points on its surface.

namespace {

struct Body {
    std::string what;
    VEQDynRef<VEQDynShape> shape;
    // In the body's own frame and already scaled by unit.
    std::vector<VEQTYV3Vector> surface;  // many points
};

class HeightFieldPairs : public testing::Test {
protected:
    double Uniform(double from, double to) { return std::uniform_real_distribution<double>(from, to)(random); }

    template <class Shape, class... Arguments>
    Body MakeConvex(const char* what, Arguments... arguments) {
        Body body{what, VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, unit * arguments...)), {}};
        const double reach = body.shape->GetDiameter();
        for (int i = 0; i < 10000; ++i) {
            const VEQTYV3Vector any(Uniform(-reach, reach), Uniform(-reach, reach), Uniform(-reach, reach));
            // A random point near the shape is moved onto it along the normal. For a ball of
            // radius 0.5, a point 2 from the centre has a distance of 1.5 and ends at 0.5.
            const VEQDynClearance clearance = *body.shape->GetClearance(any, true);
            body.surface.push_back(any - clearance.distance * clearance.normal);
        }
        return body;
    }
    Body MakeMesh(const char* what, TestMesh mesh, bool isConvex) {
        for (VEQTYV3Vector& vertex : mesh.vertices)
            vertex *= unit;
        auto shape = mesh.Make(allocator);
        shape->SetConvex(isConvex);
        // The vertices go in first: the lowest point of a tilted block is one of them, and random
        // points would miss it.
        Body body{what, VEQDynRef<VEQDynShape>(shape), mesh.vertices};
        for (const auto& triangle : mesh.triangles) {
            const auto corner = [&](int k) { return mesh.vertices[static_cast<std::size_t>(triangle[k])]; };
            // The added 1 gives each triangle at least one point: 12 triangles get 501 each, 7000
            // would still get one each.
            for (int i = 0; i < 6000 / static_cast<int>(mesh.triangles.size()) + 1; ++i) {
                // Drawing t from what s leaves keeps all three weights from being negative while
                // they add up to 1, so the point lies in the triangle.
                const double s = Uniform(0, 1), t = Uniform(0, 1 - s);
                body.surface.push_back(s * corner(0) + t * corner(1) + (1 - s - t) * corner(2));
            }
        }
        return body;
    }
    std::vector<Body> MakeBodies() {
        std::vector<Body> bodies;
        bodies.push_back(MakeConvex<VEQDynSphere>("ball", 0.5));
        bodies.push_back(MakeConvex<VEQDynCapsule>("capsule", 0.5, 0.3, 0.3));
        bodies.push_back(MakeConvex<VEQDynCapsule>("tapered capsule", 0.5, 0.4, 0.1));
        bodies.push_back(MakeConvex<VEQDynCylinder>("cylinder", 0.5, 0.4));
        bodies.push_back(MakeConvex<VEQDynCylinder>("disc", 0.05, 0.6));
        bodies.push_back(MakeConvex<VEQDynBox>("box", 0.5, 0.4, 0.3));
        bodies.push_back(MakeConvex<VEQDynBox>("plate", 0.8, 0.8, 0.02));
        bodies.push_back(MakeMesh("block", TestMesh::Box(0.5, 0.4, 0.3), true));
        bodies.push_back(MakeMesh("ring", TestMesh::Torus(0.5, 0.15, 400), false));
        return bodies;
    }
    VEQDynRef<VEQDynHeightField> MakeField(int n, double size, const std::function<double(double, double)>& height) {
        std::vector<double> heights;
        // Row by row, with x running fastest. Index 0 falls on -size and n - 1 on +size, so n must
        // be at least 2; 31 samples for a size of 3 stand 0.2 apart. The height function sees
        // lengths that are not yet scaled by unit.
        for (int j = 0; j < n; ++j) {
            for (int i = 0; i < n; ++i)
                heights.push_back(unit * height(size * (2.0 * i / (n - 1) - 1), size * (2.0 * j / (n - 1) - 1)));
        }
        return VEQDynRef<VEQDynHeightField>::Adopt(
            new (allocator) VEQDynHeightField(allocator, n, n, unit * size, unit * size, heights.data()));
    }
    VEQTYVTransformation AnyPlacement(const VEQTYV3Vector& at) {
        VEQTYVTransformation placement(unit * at, {});
        placement.SetOrientation(Uniform(-1, 1), Uniform(-1, 1), Uniform(-1, 1), Uniform(-1, 1));
        return placement;
    }

    CountingAllocator allocator;
    std::mt19937 random{11};
    double unit = 1.0;  // of all lengths
};

/// How far the lowest point of the body lies below the ground, straight up; negative above it.
double FindSunk(const Body& body, const VEQTYVTransformation& placement, const VEQDynHeightField& field) {
    // Remains -1e9 if no point is over the field. As x and y stay the same when a body is raised,
    // lifting it by h lowers the result by h, as long as points are over the field.
    double sunk = -1e9;
    for (const VEQTYV3Vector& own : body.surface) {
        const VEQTYV3Point p = placement * VEQTYV3Point(own);
        if (field.IsPointOverField(p.x, p.y, 0.0)) sunk = std::max(sunk, field.InterpolateHeight(p.x, p.y, 0.0) - p.z);
    }
    return sunk;
}

}  // namespace

TEST_F(HeightFieldPairs, ContactsLeadEveryBodyOutOfTheGroundOnTheShortestWay) {
    struct Ground {
        const char* what;
        VEQDynRef<VEQDynHeightField> field;
    };
    for (const double size : {1.0, 1e-6, 1e4}) {
        // Has to come before the grounds and bodies are made, since both are scaled by it then.
        unit = size;
        const Ground grounds[] = {
            {"flat", MakeField(31, 3.0, [](double, double) { return 0.25; })},
            {"slope", MakeField(17, 3.0, [](double x, double y) { return 0.5 * x - 0.3 * y; })},
            {"hills", MakeField(41, 3.0, [](double x, double y) { return 0.4 * std::sin(2 * x) * std::cos(1.5 * y); })},
            {"rough", MakeField(31, 3.0, [&](double, double) { return Uniform(0.0, 0.1); })},
            {"coarse", MakeField(7, 3.0, [&](double, double) { return Uniform(0.0, 0.5); })},
        };
        for (const Body& body : MakeBodies()) {
            for (const Ground& ground : grounds) {
                auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body.shape, *ground.field);
                ASSERT_TRUE(op);
                for (int pose = 0; pose < (size == 1.0 ? 100 : 20); ++pose) {
                    SCOPED_TRACE(body.what + " on " + ground.what + ", pose " + std::to_string(pose));
                    VEQTYVTransformation placement = AnyPlacement({Uniform(-1.5, 1.5), Uniform(-1.5, 1.5), 0});
                    if (pose % 4 == 0) placement.SetMatrix(VEQTYV3x3Matrix());
                    const double above = FindSunk(body, placement, *ground.field);
                    // Three kinds of depth take turns while every fourth pose is upright, so
                    // twelve poses go through all combinations. A negative depth leaves the body
                    // above the ground.
                    const double depth = unit * (pose % 3 == 0   ? Uniform(-0.1, 0.0)
                                                 : pose % 3 == 1 ? 0.01
                                                                 : Uniform(0.0, 0.2));
                    // Sunk by above, the body is lifted by above - depth and is then sunk by
                    // depth: with 0.3 and 0.01 it rises by 0.29.
                    placement.SetVector(placement.GetVector() + VEQTYV3Vector(0, 0, above - depth));

                    op->SetPlacements(placement, {});
                    ASSERT_EQ(op->Run(), TYVDynSuccess);
                    // Nothing is demanded for other depths: the points may miss the body's lowest
                    // spot, which can touch even so.
                    if (depth > 0.0) {
                        ASSERT_TRUE(op->IsIntersecting());
                    }
                    VEQTYV3Vector way;
                    // Follows only the deepest contact, then asks again from the new place. The
                    // moves add up in way, which stays zero if nothing touches at the start.
                    for (int i = 0; i < 50 && op->IsIntersecting(); ++i) {
                        ASSERT_FALSE(op->GetContacts().empty());
                        const VEQDynCDContact* deepest = &op->GetContacts()[0];
                        for (const VEQDynCDContact& contact : op->GetContacts()) {
                            ASSERT_NEAR(contact.normal.Norm(), 1.0, 1e-9);
                            ASSERT_GT(contact.normal.z, 0.0);
                            ASSERT_GE(contact.depth, 0.0);
                            if (contact.depth > deepest->depth) deepest = &contact;
                        }
                        if (deepest->depth == 0.0) break;
                        way += deepest->depth * deepest->normal;
                        op->SetPlacements({placement.GetVector() + way, placement.GetMatrix()}, {});
                        op->Run();
                    }
                    const double left =
                        FindSunk(body, {placement.GetVector() + way, placement.GetMatrix()}, *ground.field);
                    // The surface points, not the operator, judge whether the way was long enough.
                    // The bound after this keeps it short: straight up, depth alone would do, so a
                    // depth of 0.01 allows less than 0.03.
                    ASSERT_LT(left, 1e-9 * unit) << "still in the ground";
                    ASSERT_LT(way.Norm(), std::max(depth, 0.0) + 0.02 * unit) << "further than straight up";
                }
            }
        }
    }
}

TEST_F(HeightFieldPairs, HolesLetEverythingThroughButBalls) {
    const auto field = MakeField(11, 5.0, [](double, double) { return 0.0; });
    // The samples are 1 apart from -5 to 5, so cells 3 to 6 leave a square hole from -2 to 2 in
    // both directions.
    for (int i = 3; i < 7; ++i) {
        for (int j = 3; j < 7; ++j)
            field->RemoveCell(i, j);
    }
    for (const Body& body : MakeBodies()) {
        SCOPED_TRACE(body.what);
        const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body.shape, *field);
        op->SetPlacements({{0, 0, -0.01}, {}}, {});
        op->Run();
        EXPECT_EQ(op->IsIntersecting(), body.what == "ball");
        op->SetPlacements({{2, 0, -0.01}, {}}, {});  // half over the border of the hole
        op->Run();
        EXPECT_TRUE(op->IsIntersecting());
    }
}

TEST_F(HeightFieldPairs, ABoxOverTheBorderRestsOnItsPartWithin) {
    const auto field = MakeField(11, 5.0, [](double, double) { return 0.0; });
    const auto box = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynBox(allocator, 1.0, 1.0, 1.0));
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *box, *field);
    // The underside is at 0.99 - 1 = -0.01. The box covers x from 3.75 to 5.75, but the ground
    // ends at 5.
    op->SetPlacements({{4.75, 0, 0.99}, {}}, {});
    op->Run();
    // With these starting values the checks after the loop fail if there are no contacts at all.
    double nearest = 10.0, farthest = -10.0;
    for (const VEQDynCDContact& contact : op->GetContacts()) {
        EXPECT_NEAR(contact.depth, 0.01, 1e-12);
        EXPECT_NEAR(std::abs(contact.point.y), 1.0, 1e-12);
        nearest = std::min(nearest, contact.point.x);
        farthest = std::max(farthest, contact.point.x);
    }
    EXPECT_NEAR(nearest, 3.75, 1e-12);
    EXPECT_NEAR(farthest, 5.0, 1e-12);
}

TEST_F(HeightFieldPairs, RoundBodiesLeaveTheGroundByItsWallWhenTheyAreBesideIt) {
    const auto field = MakeField(11, 5.0, [](double x, double) { return 0.1 * x; });
    const auto ball = MakeConvex<VEQDynSphere>("ball", 0.5),
               capsule = MakeConvex<VEQDynCapsule>("capsule", 2.0, 0.5, 0.5);
    VEQTYV3x3Matrix alongY, acrossCorner;
    // The capsule's own axis is z. The first turn lays it along y, the second along the diagonal
    // (1, 1, 0), level and at right angles to the way out of the corner.
    alongY.SetRotation({1, 0, 0}, std::numbers::pi / 2);
    acrossCorner.SetRotation({1, -1, 0}, std::numbers::pi / 2);
    // Moved out by 0.212 in both x and y, the capsule's axis is 0.212 * sqrt(2) = 0.3 away from
    // the upright edge at the corner.
    const double gap = 0.3 / std::sqrt(2.0);
    const struct {
        const Body& body;
        VEQTYVTransformation placement;
        VEQTYV3Vector normal;
    } cases[] = {
        {ball, {{5.3, 1.0, -2.0}, {}}, {1, 0, 0}},
        {capsule, {{1.0, -5.3, -2.0}, {}}, {0, -1, 0}},
        {capsule, {{-5.3, 1.0, -3.0}, alongY}, {-1, 0, 0}},
        {capsule, {{5 + gap, -5 - gap, -1.0}, acrossCorner}, {std::sqrt(0.5), -std::sqrt(0.5), 0}},
    };
    for (const auto& [body, placement, normal] : cases) {
        const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body.shape, *field);
        op->SetPlacements(placement, {});
        op->Run();
        ASSERT_FALSE(op->GetContacts().empty()) << placement.GetVector().x;
        const VEQDynCDContact& contact = op->GetContacts()[0];
        // The ball's centre and the capsules' axes are 0.3 outside the ground and the radius is
        // 0.5, so 0.2 reaches in. The way up would be far longer: the ball is at z = -2, and the
        // ground beside it is 0.5 high.
        EXPECT_NEAR(contact.depth, 0.2, 0.01);
        EXPECT_GT(Dot(contact.normal, normal), 0.99);
    }
}
