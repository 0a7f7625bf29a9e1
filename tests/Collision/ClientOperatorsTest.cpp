/*
 * Drives collision operators directly, as a caller would, and checks the parts of their interface
 * beyond a plain run: custom directions, element numbers, resetting to other shapes, starting
 * data, single stages, recording and leaf pairs. Shapes come from the shared fixture, and
 * operators come either from the creator or from a constructor when a test needs the concrete
 * type. The usual order is to set placements and options, run, and then read the results. Several
 * tests run one operator again, so they also pin down what survives a reset or a second run.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "Collision/VEQDynCDOpCanonicHeightField.h"
#include "Collision/VEQDynCDOpCompoundCompound.h"
#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCDOpShapeMesh.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynPoint.h"
#include "tests/Collision/ConvexBodies.h"

// What clients ask of operators that they make and run themselves.

namespace {

class ClientOperators : public ConvexBodies {
protected:
    static VEQTYV3Vector Direction(double x, double y, double z) {
        VEQTYV3Vector direction(x, y, z);
        direction.Normalize();
        return direction;
    }
    // The result can be empty for some pairs of shapes, so code that goes through arbitrary pairs
    // has to check it before use.
    std::unique_ptr<VEQDynCollisionDetectionOp> MakeOperator(const VEQDynShape& a, const VEQDynShape& b) {
        return VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, a, b);
    }
};

TEST_F(ClientOperators, PushConvexShapesAlongTheDirectionUntilTheyJustTouch) {
    Random random(7);
    for (int i = 0; i < 200; ++i) {
        // The remainder and the quotient by sweptBox, which is 10, walk through all 100 ordered
        // pairs of the bodies listed before it, twice in 200 rounds. For i = 37 a is body 7, the
        // hull, and b is body 3, the cylinder.
        const auto a = MakeBody(i % sweptBox, 1.0), b = MakeBody(i / sweptBox % sweptBox, 1.5);
        const VEQTYVTransformation placement = AnyPlacement(random, 0.3), placementB = AnyPlacement(random, 0.1);
        const VEQTYV3Vector direction = AnyDirection(random);
        VEQDynCDOpGJK op(allocator, *a, *b);
        op.SetPlacements(placement, placementB);
        // The factor 3 shows that the direction need not have unit length: normals and depths are
        // still checked against the unit vector.
        op.SetCustomDirection(3.0 * direction);
        op.Run();
        // Some random pairs do not overlap, and then there is no depth to push out by.
        if (op.GetContacts().empty()) continue;
        double depth = 0.0;
        for (const VEQDynCDContact& contact : op.GetContacts()) {
            EXPECT_GT(Dot(contact.normal, direction), 1.0 - 1e-9);
            depth = std::max(depth, contact.depth);
        }

        op.Reset(*a, *b);
        op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        // Moves a out by the reported depth and 0.001 more. If the depth was too small they still
        // overlap, and if it was too large the gap exceeds 0.0011. The gap may be less than 0.001
        // where the surfaces are slanted to the direction.
        op.SetPlacements({placement.GetVector() + (depth + 1e-3) * direction, placement.GetMatrix()}, placementB);
        op.Run();
        EXPECT_FALSE(op.IsIntersecting()) << names[i % sweptBox] << " " << names[i / sweptBox % sweptBox];
        EXPECT_LT(op.GetDistance(), 1.1e-3) << names[i % sweptBox] << " " << names[i / sweptBox % sweptBox];
    }
}

TEST_F(ClientOperators, FollowTheDirectionAsFarAsThePairAllows) {
    const VEQTYV3Vector leaning = Direction(0.6, 0, 0.8), down(0, 0, -1), up(0, 0, 1);
    const auto point = Make<VEQDynPoint>(), capsule = Make<VEQDynCapsule>(0.5, 0.2, 0.2),
               ball = Make<VEQDynSphere>(0.2), box = Make<VEQDynBox>(1, 1, 1);
    const auto cube = MakeHull(TestMesh::Box(1, 1, 1));
    const auto field = Make<VEQDynHeightField>(9, 9, 4.0, 4.0, nullptr);
    // Each case has a vertical overlap of 0.1. Leaving along the leaning direction, whose z is
    // 0.8, takes 0.1 / 0.8 = 0.125. In the second pair of boxes the overlap along y is just 0.01,
    // so a normal pointing up shows that the asked direction wins over the shortest way out.
    // Normal and direction are listed apart because they differ where the direction is not
    // followed, as for the ball on the field, which is still expected to be pushed straight up by
    // 0.1.
    const struct {
        const VEQDynShape &a, &b;
        VEQTYV3Vector place, direction, normal;
        double depth;
    } cases[] = {
        {*point, *cube, {0, 0, 0.9}, leaning, leaning, 0.1 / 0.8},  // the top face looks that way
        {*point, *cube, {0, 0, 0.9}, down, up, 0.1},
        {*box, *box, {0.3, 0.2, 1.9}, leaning, leaning, 0.1 / 0.8},
        {*box, *box, {0.3, 1.99, 1.9}, up, up, 0.1},
        {*capsule, *field, {0.3, 0.2, 0.6}, leaning, leaning, 0.1 / 0.8},
        {*ball, *field, {0.3, 0.2, 0.1}, leaning, up, 0.1},
    };
    for (const auto& [a, b, place, direction, normal, depth] : cases) {
        const auto op = MakeOperator(a, b);
        op->SetCustomDirection(direction);
        op->SetPlacements({place, {}}, {});
        op->Run();
        ASSERT_FALSE(op->GetContacts().empty());
        EXPECT_GT(Dot(op->GetContacts()[0].normal, normal), 1.0 - 1e-9) << a.GetKind() << " " << b.GetKind();
        EXPECT_NEAR(op->GetContacts()[0].depth, depth, 1e-5) << a.GetKind() << " " << b.GetKind();
    }
}

TEST_F(ClientOperators, NameWhatASphereTouches) {
    // Ground that is level but for one peak
    double heights[25] = {};
    heights[3 * 5 + 1] = 0.3;  // at (−1, 1)
    const auto ball = Make<VEQDynSphere>(0.25), field = Make<VEQDynHeightField>(5, 5, 2.0, 2.0, heights);
    VEQDynCDOpSphereHeightField op(allocator, static_cast<const VEQDynSphere&>(*ball),
                                   static_cast<const VEQDynHeightField&>(*field));
    // Each node owns six numbers, starting at 6 * (row * 5 + column). The places below show their
    // order: the node itself, the edge along x, the diagonal, the edge along y, and the two
    // triangles of the cell. Nodes are 1 apart and begin at -2, so row 1 and column 2 lie at (0,
    // -1).
    const int node = 6 * (1 * 5 + 2), peak = 6 * (3 * 5 + 1);
    const struct {
        double x, y, z, depth;
        int element;
    } places[] = {
        {0, -1, 0.24, 0.01, node},       {0.5, -1, 0.24, 0.01, node + 1},   {0.5, -0.5, 0.24, 0.01, node + 2},
        {0, -0.5, 0.24, 0.01, node + 3}, {0.7, -0.7, 0.24, 0.01, node + 4}, {0.3, -0.3, 0.24, 0.01, node + 5},
        {0.3, -0.3, -1, 1.25, node + 5},  // sunk in
        {2, 2, 0.24, 0.01, 6 * 24},      {-1, 1, 0.54, 0.01, peak},         {-1, 1, 0.2, 0.35, peak},
    };
    for (const auto& place : places) {
        // The depth is the radius plus the ground height minus z where the ball sits over level
        // ground or the peak: 0.25 - 0.24 = 0.01, 0.25 + 1 = 1.25 when sunk in, and 0.3 + 0.25 -
        // 0.2 = 0.35 on the peak.
        op.SetPlacements({{place.x, place.y, place.z}, {}}, {});
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        ASSERT_EQ(op.GetContacts().size(), 1u) << place.x << " " << place.y << " " << place.z;
        EXPECT_EQ(op.GetContacts()[0].elementB, static_cast<unsigned>(place.element));
        EXPECT_NEAR(op.GetContacts()[0].depth, place.depth, 1e-9);
    }

    const auto surface = TestMesh::Box(1, 1, 1).Make(allocator);
    VEQDynCDOpSphereMesh onMesh(allocator, static_cast<const VEQDynSphere&>(*ball), *surface);
    onMesh.SetPlacements({{0.3, 0.2, 1.24}, {}}, {});
    ASSERT_EQ(onMesh.Run(), TYVDynSuccess);
    ASSERT_EQ(onMesh.GetContacts().size(), 1u);
    // On a mesh the touched element is read from elementA although the ball was passed first,
    // whereas the height field reports it in elementB.
    EXPECT_EQ(onMesh.GetContacts()[0].elementA, 1u);
}

TEST_F(ClientOperators, TakeOtherShapesOfTheSameKindsOnly) {
    const auto solid = MakeBody(hull, 1.0), box = Make<VEQDynBox>(1, 1, 1), large = Make<VEQDynBox>(2, 2, 2),
               ball = Make<VEQDynSphere>(1.0);
    const VEQDynRef<VEQDynShape> surface(TestMesh::Box(1, 1, 1).Make(allocator));
    // Goes through the creator's reset, which gets the bare operator pointer and may therefore be
    // handed null.
    const auto reset = [](const auto& op, const VEQDynRef<VEQDynShape>& a, const VEQDynRef<VEQDynShape>& b) {
        return VEQDynCollisionDetectionOpCreator::ResetOperator(op.get(), *a, *b);
    };
    const auto boxes = MakeOperator(*box, *box), meshes = MakeOperator(*solid, *surface);
    EXPECT_EQ(reset(boxes, large, box), TYVDynSuccess);
    // Half heights of 2 and 1 reach 3, so a distance of 2.9 touches only if the large box has
    // really replaced the first one.
    boxes->SetPlacements({{0, 0, 2.9}, {}}, {});
    boxes->Run();
    EXPECT_TRUE(boxes->IsIntersecting());
    EXPECT_EQ(reset(boxes, ball, box), TYVDynFailure);
    EXPECT_TRUE(boxes->IsIntersecting()) << "it stays as it is";
    EXPECT_EQ(reset(boxes, box, box), TYVDynSuccess);
    EXPECT_FALSE(boxes->IsIntersecting() || boxes->GetNbContacts() > 0) << "nobody has run it";
    EXPECT_EQ(reset(boxes, solid, solid), TYVDynFailure);
    // This operator was made for a hull, yet takes a box in its place: for it any of the two
    // convex shapes will do, while the mesh must stay a mesh and stay second.
    EXPECT_EQ(reset(meshes, box, surface), TYVDynSuccess);
    EXPECT_EQ(reset(meshes, solid, solid), TYVDynFailure);
    EXPECT_EQ(reset(meshes, surface, solid), TYVDynFailure) << "no operator tests these";
    EXPECT_EQ(reset(std::unique_ptr<VEQDynCollisionDetectionOp>(), box, box), TYVDynFailure);

    // Made by constructor to get the sphere's own mesh operator, which is stricter about its first
    // shape than the one above.
    const std::unique_ptr<VEQDynCollisionDetectionOp> onSurface = std::make_unique<VEQDynCDOpSphereMesh>(
        allocator, static_cast<const VEQDynSphere&>(*ball), static_cast<const VEQDynMesh&>(*surface));
    EXPECT_EQ(reset(onSurface, ball, surface), TYVDynSuccess);
    EXPECT_EQ(reset(onSurface, box, surface), TYVDynFailure) << "it names what a sphere touches";
}

TEST_F(ClientOperators, BeginWhereTheyAreTold) {
    const auto a = MakeBody(hull, 1.0), b = MakeBody(hull, 1.5);
    VEQDynCDOpGJK op(allocator, *a, *b);
    int tag = 0;
    EXPECT_EQ(op.GetOperandShapeType(1, &tag), eMesh);
    EXPECT_EQ(tag, b->GetTag());
    // Starting data for both operands. The first round passes them as constructed, the second
    // passes what the first one ended with.
    VEQDynSupportMappingData ends[2];
    // Operands are numbered 0 and 1, so 2 is refused.
    EXPECT_EQ(op.SetOperandSupportMappingData(2, ends[0]), TYVDynFailure);
    EXPECT_EQ(op.GetOperandSupportMappingData(0, ends[0]), TYVDynFailure) << "none has been set";
    op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
    double distance = 0.0;
    for (int run = 0; run < 2; ++run) {
        const VEQTYVTransformation placement({3.0 + 0.01 * run, 0.3, 0.2}, {});
        op.SetPlacements(placement, {});
        for (int operand = 0; operand < 2; ++operand)
            EXPECT_EQ(op.SetOperandSupportMappingData(operand, ends[operand]), TYVDynSuccess);
        // Where the search begins must not change its result, so the distance found here is
        // compared with a run that was given no starting data.
        op.Run();
        distance = op.GetDistance();
        for (int operand = 0; operand < 2; ++operand) {
            EXPECT_EQ(op.GetOperandSupportMappingData(operand, ends[operand]), TYVDynSuccess);
            EXPECT_GT(ends[operand].featureId, 0);
        }
        op.Reset(*a, *b);
        op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        // No placements are set after the reset, so equal distances also show that a reset keeps
        // them. The mode is set again before running.
        op.Run();
        EXPECT_NEAR(op.GetDistance(), distance, 1e-12);
    }
}

TEST_F(ClientOperators, RunStageByStage) {
    const auto cube = Make<VEQDynBox>(1.0, 1.0, 1.0), floor = Make<VEQDynBox>(5.0, 5.0, 1.0);
    const auto op = MakeOperator(*cube, *floor);
    op->SetPlacements({{0, 0, 1.9}, {}}, {});
    // The first stage settles whether the shapes touch and leaves the contacts empty; the second
    // fills them in, so the stages must run in this order. The cube sinks in by 0.1 and rests on
    // its four lower corners.
    EXPECT_EQ(op->RunStage(0), TYVDynSuccess);
    EXPECT_TRUE(op->IsIntersecting());
    EXPECT_TRUE(op->GetContacts().empty());
    EXPECT_EQ(op->RunStage(1), TYVDynSuccess);
    EXPECT_EQ(op->GetContacts().size(), 4u);
}

TEST_F(ClientOperators, GiveNoContactsThatAreNoNumbers) {
    const double infinity = std::numeric_limits<double>::infinity(), none = std::nan("");
    const VEQDynRef<VEQDynShape> shapes[] = {MakeBody(ball, 1.0),
                                             MakeBody(box, 1.0),
                                             MakeBody(cylinder, 1.0),
                                             MakeBody(capsule, 1.0),
                                             MakeBody(hull, 1.0),
                                             Make<VEQDynPlane>(),
                                             Make<VEQDynHeightField>(9, 9, 4.0, 4.0, nullptr)};
    // Besides infinities and NaN there is a finite place whose square overflows a double, since
    // 1e200 squared is beyond its range.
    const VEQTYV3Vector places[] = {{infinity, 0, 0}, {0, 0, -infinity}, {none, none, none}, {1e200, 0, -1e200}};
    for (const auto& a : shapes) {
        for (const auto& b : shapes) {
            const auto op = MakeOperator(*a, *b);
            for (std::size_t i = 0; op && i < std::size(places); ++i) {
                op->SetPlacements({places[i], {}}, {});
                // The result is ignored: a run may fail on such input or find nothing, as long as
                // it leaves no unsound contact.
                op->Run();
                for (const VEQDynCDContact& contact : op->GetContacts())
                    EXPECT_TRUE(contact.IsSound()) << a->GetKind() << " " << b->GetKind() << " " << i;
            }
        }
    }
}

/// Counts what it is told, and keeps the last number.
struct Writer final : VEQDynOperatorRecordWriter {
    using VEQDynOperatorRecordWriter::Write;
    void Write(int value) override { last = value; }
    // Adds up lengths and drops the values, so tests can check how much was recorded but not what.
    void Write(std::span<const double> values) override { nbValues += values.size(); }
    void Write(const VEQDynShape* shape) override { shapes.push_back(shape); }

    int last = 0;
    std::size_t nbValues = 0;
    std::vector<const VEQDynShape*> shapes;
};

TEST_F(ClientOperators, TellTheRecorderWhatGoesInAndOut) {
    const auto cube = Make<VEQDynBox>(1.0, 1.0, 1.0), floor = Make<VEQDynPlane>();
    const auto op = MakeOperator(*cube, *floor);
    op->SetPlacements({{0, 0, 0.9}, {}}, {});
    op->Run();
    Writer inputs, outputs;
    op->RecordInputs(inputs);
    op->RecordOutputs(outputs);
    EXPECT_EQ(inputs.shapes, (std::vector<const VEQDynShape*>{cube.Get(), floor.Get()}));
    EXPECT_EQ(inputs.nbValues, 3u + 2u * 12u);
    // The writer keeps just the last integer, so the number of contacts has to be the last one
    // recorded.
    EXPECT_EQ(outputs.last, 4);
    EXPECT_EQ(outputs.nbValues, 1u + 4u * 7u);
}

TEST_F(ClientOperators, ListThePartsOfCompoundsThatMayTouch) {
    const auto cube = Make<VEQDynBox>(0.5, 0.5, 0.5);
    const auto makeRow = [&](int nbParts) {
        auto row = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
        for (int i = 0; i < nbParts; ++i)
            row->AddPart(cube.Get(), {{2.0 * i, 0, 0}, {}}, nullptr);
        return row;
    };
    // The nest holds a cube at 0 and the row of two at 10, which gives leaves at x = 0, 10 and 12.
    // The other row has them at 0, 2 and 4.
    const auto two = makeRow(2), three = makeRow(3), nest = makeRow(1);
    nest->AddPart(two.Get(), {{10, 0, 0}, {}}, nullptr);
    VEQDynCDOpCompoundCompound op(allocator, *nest, *three);
    op.SetPlacements({{0, 1, 0}, {}}, {});
    op.Run();
    ASSERT_EQ(op.GetLeafPairs().size(), 9u);
    // With three leaves on either side, pair 7 is leaf 7 / 3 = 2 of the nest, at 10 + 2 = 12, and
    // leaf 7 % 3 = 1 of the row. The part number counts within the innermost compound, hence 1 and
    // not 2.
    const auto& [a, b] = op.GetLeafPairs()[7];
    EXPECT_EQ(std::tuple(a.part, b.part), std::tuple(1, 1)) << "within the inner compound";
    EXPECT_NEAR(a.placement.GetVector().x, 12.0, 1e-12);
    EXPECT_NEAR(a.placement.GetVector().y, 1.0, 1e-12);

    const auto hood = Make<VEQDynBox>(1.5, 0.5, 0.5), shed = Make<VEQDynBox>(2.5, 0.5, 0.5);
    // The bounds are added after the first run, when none existed and all 9 pairs were listed. The
    // hood covers x from -0.5 to 2.5 within its row, so from 9.5 to 12.5 in the nest, while the
    // shed ends at 4.5. That drops 2 * 3 pairs. The nest's own cube keeps all 3, even with the
    // cube at 4, as single parts are not sorted out.
    two->GetMetaData().SetBoundingShape(hood.Get());
    two->GetMetaData().SetBoundingShapeOrigin(1, 0, 0);
    three->GetMetaData().SetBoundingShape(shed.Get());
    three->GetMetaData().SetBoundingShapeOrigin(2, 0, 0);
    op.Run();
    EXPECT_EQ(op.GetLeafPairs().size(), 3u) << "the inner compound is far away";
}

}  // namespace
