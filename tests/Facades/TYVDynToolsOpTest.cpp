/*
 * Runs the tools that work on shapes: computing inertia, filling a mesh with spheres, wrapping it
 * in a hull and cutting it into convex parts. A tool is created for a shape, set up, run and then
 * asked for its result, which is null for the shape tools before a successful run. Results belong
 * to the caller, who must release them and may use them after the tool is removed. Two solids with
 * known volumes, a block and a step, let the inertia computer judge what the other tools produce.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numbers>

#include "tests/Support/TestFactory.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;

/// Block with the sides 2, 4 and 6, its lowest corner at the origin.
TYVDynMesh* CreateBlock(TYVDynFactory& factory) {
    // The bits of a vertex number tell its place: 1 adds the side along x, 2 the one along y and 4
    // the one along z. Vertex 5 is therefore (2, 0, 6).
    const double vertices[] = {0, 0, 0, 2, 0, 0, 0, 4, 0, 2, 4, 0, 0, 0, 6, 2, 0, 6, 0, 4, 6, 2, 4, 6};
    // Two triangles for each side, with corners counterclockwise seen from outside.
    const int triangles[] = {0, 2, 3, 0, 3, 1, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                             2, 6, 7, 2, 7, 3, 0, 4, 6, 0, 6, 2, 1, 3, 7, 1, 7, 5};
    return factory.CreateMesh(8, 12, vertices, triangles);
}

/// Lists what it is told.
struct Writer : TYVDynInertiaWriter {
    // Records just whether there is a shape, as a number, so that the whole report fits into one
    // list in the order of the calls.
    void WriteShape(const VEQDynShape* shape, VEQMemAllocator&) override { values.push_back(shape != nullptr); }
    void WriteVolumicMass(double density) override { values.push_back(density); }
    void WriteMass(double mass) override { values.push_back(mass); }
    void WriteVolume(double volume) override { values.push_back(volume); }
    void WriteCoG(const double centre[3]) override { values.insert(values.end(), centre, centre + 3); }
    void WritePrincipalInertia(const double moments[3], const double quaternion[4]) override {
        values.insert(values.end(), moments, moments + 3);
        values.insert(values.end(), quaternion, quaternion + 4);
    }

    std::vector<double> values;
};

TEST(TYVDynInertiaComputer, WeighsABlockForABody) {
    TestFactory factory;
    // Scales other than 1 would show up in the results if they were applied, but the numbers below
    // are expected in the units of the mesh.
    factory->SetScaleMass(10.0);
    factory->SetScaleDistance(100.0);
    int isPlain = 0;
    TYVDynInertiaComputer* computer = TYVDynCreateInertiaComputer(factory.allocator, &isPlain, nullptr, 1.0);
    EXPECT_EQ(isPlain, 1);
    // There is no shape to weigh yet, so the run has to fail without spoiling the later one.
    EXPECT_FALSE(computer->Run());
    TYVDynMesh* block = CreateBlock(factory);
    computer->SetShape(block);
    factory->Release(block);  // the computer keeps it
    computer->SetVolumicMass(0.5);
    ASSERT_TRUE(computer->Run());
    Writer writer;
    computer->WriteInput(writer);
    computer->WriteOutput(writer);
    // The volume is 2 * 4 * 6 = 48 and the mass 0.5 * 48 = 24. The moments are 24 / 12 times the
    // sums of two squared sides: 2 * (16 + 36) = 104, 2 * (4 + 36) = 80 and 2 * (4 + 16) = 40. The
    // block lies along the axes, so the quaternion is the one without rotation, scalar last.
    EXPECT_THAT(writer.values, testing::Pointwise(testing::DoubleNear(1e-9), {1.0, 0.5, 24.0, 48.0, 1.0, 2.0, 3.0,
                                                                              104.0, 80.0, 40.0, 0.0, 0.0, 0.0, 1.0}));

    TYVDynInertia* inertia = factory->CreateInertia();
    // Null is accepted and must not disturb the call that follows.
    computer->ApplyToInertiaObject(nullptr);
    computer->ApplyToInertiaObject(inertia);
    double centre[3], moments[3], quaternion[4];
    inertia->GetCenterOfGravity(&centre[0], &centre[1], &centre[2]);
    inertia->GetPrincipalInertia(moments, quaternion);
    EXPECT_DOUBLE_EQ(inertia->GetMass(), 24.0);
    EXPECT_THAT(centre, ElementsAre(DoubleNear(1, 1e-9), DoubleNear(2, 1e-9), DoubleNear(3, 1e-9)));
    EXPECT_THAT(moments, ElementsAre(DoubleNear(104, 1e-9), DoubleNear(80, 1e-9), DoubleNear(40, 1e-9)));
    factory->Release(inertia);
    TYVDynRemoveToolOp(computer);
}

// Adds up the spheres of a tree of compounds whose leaves are sphere sets, and expects a bounding
// shape at every level. What is not a sphere set is taken for a compound without a check, so other
// shapes must not be passed in.
int CountSpheres(const TYVDynShape& shape) {
    EXPECT_TRUE(shape.HasBoundingShape());
    if (shape.GetShapeType() == eSphereSet) return static_cast<const TYVDynSphereSet&>(shape).GetNbSpheres();
    const auto& compound = static_cast<const TYVDynCompound&>(shape);
    int count = 0;
    for (int i = 0; i < compound.GetNbParts(); ++i) {
        TYVDynShape* part;
        double position[3], quaternion[4];
        // The material is not wanted, and null says so.
        compound.GetPart(i, part, position, quaternion, nullptr);
        count += CountSpheres(*part);
    }
    return count;
}

TEST(TYVDynSphereSetDecompOp, GivesABodyOfBalls) {
    TestFactory factory;
    TYVDynMesh* block = CreateBlock(factory);
    TYVDynSphereSetDecompOp* tool = TYVDynCreateSphereSetDecompOp(factory.allocator, factory, *block);
    EXPECT_EQ(tool->GetResultShape(), nullptr);
    tool->SetNbSpheres(40);
    tool->SetDepth(1);  // means nothing
    ASSERT_EQ(tool->Run(), TYVDynSuccess);
    TYVDynShape* balls = tool->GetResultShape();
    // The number asked for is an upper limit. The tool may stay below it, but not by more than a
    // quarter here.
    EXPECT_LE(tool->GetNbSpheres(), 40);
    EXPECT_GE(tool->GetNbSpheres(), 30);
    EXPECT_EQ(CountSpheres(*balls), tool->GetNbSpheres());
    // The tool goes before its result is used, which shows that the balls do not depend on it.
    TYVDynRemoveToolOp(tool);

    TYVDynInertiaComputer* computer = TYVDynCreateInertiaComputer(factory.allocator, nullptr, balls, 1.0);
    ASSERT_TRUE(computer->Run());
    double centre[3];
    computer->GetCoG(centre);
    // Balls fill the block just roughly, so its centre (1, 2, 3) is met within 0.1 and not
    // exactly.
    EXPECT_THAT(centre, ElementsAre(DoubleNear(1, 0.1), DoubleNear(2, 0.1), DoubleNear(3, 0.1)));
    TYVDynRemoveToolOp(computer);
    factory->Release(balls);
    factory->Release(block);
}

TEST(TYVDynSphereSetDecompOp, HasNothingToGiveForAMeshWithoutTriangles) {
    TestFactory factory;
    const double vertex[3] = {};
    // A single vertex is a valid mesh but encloses nothing, so the run must fail and leave no
    // spheres or shape.
    TYVDynMesh* point = factory->CreateMesh(1, 0, vertex, nullptr);
    TYVDynSphereSetDecompOp* tool = TYVDynCreateSphereSetDecompOp(factory.allocator, factory, *point);
    tool->SetDepth(3);
    tool->SetNbSpheres(3);
    EXPECT_EQ(tool->Run(), TYVDynFailure);
    EXPECT_EQ(tool->GetNbSpheres(), 0);
    EXPECT_EQ(tool->GetResultShape(), nullptr);
    TYVDynRemoveToolOp(tool);
    TYVDynRemoveToolOp(nullptr);
    factory->Release(point);
}

/// Block with the sides 2, 4 and 6 from which a smaller one is missing at the corner (2, 4, 6).
TYVDynMesh* CreateStep(TYVDynFactory& factory) {
    // An outline of six corners in x and z, given at y = 0 as vertices 0 to 5 and at y = 4 as 6 to
    // 11. Its area is 2 * 3 + 1 * 3 = 9, which gives a volume of 36.
    const double vertices[] = {0, 0, 0, 2, 0, 0, 2, 0, 3, 1, 0, 3, 1, 0, 6, 0, 0, 6,
                               0, 4, 0, 2, 4, 0, 2, 4, 3, 1, 4, 3, 1, 4, 6, 0, 4, 6};
    const int triangles[] = {0, 1, 2,  0,  2, 3, 0, 3,  4, 0,  4, 5, 6,  8,  7, 6, 9, 8, 6,  10,
                             9, 6, 11, 10, 0, 7, 1, 0,  6, 7,  1, 8, 2,  1,  7, 8, 2, 9, 3,  2,
                             8, 9, 3,  10, 4, 3, 9, 10, 4, 11, 5, 4, 10, 11, 5, 6, 0, 5, 11, 6};
    return factory.CreateMesh(12, 20, vertices, triangles);
}

// Takes over the caller's reference and releases the shape, so a result can be passed in directly
// but not used afterwards unless something else holds it. No density is set, and the masses
// expected from it equal the volumes.
double Weigh(TYVDynFactory& factory, TYVDynShape* shape) {
    TYVDynInertiaComputer* computer = TYVDynCreateInertiaComputer(*factory.GetMemAllocator(), nullptr, shape, 1.0);
    EXPECT_TRUE(computer->Run());
    const double mass = computer->GetMass();
    TYVDynRemoveToolOp(computer);
    factory.Release(shape);
    return mass;
}

TEST(TYVDynConvexHullOp, WrapsAMesh) {
    TestFactory factory;
    TYVDynMesh* step = CreateStep(factory);
    for (const TYVDynConvexHullMode mode : {TYVDynConvexHullMode_Exact, TYVDynConvexHullMode_Approximated}) {
        TYVDynConvexHullOp* tool = TYVDynCreateConvexHullOp(factory.allocator, factory, *step, mode);
        EXPECT_EQ(tool->GetResultMesh(), nullptr);
        // Far more than the 12 vertices of the step, so the limit does not make the hull coarser.
        tool->SetTargetVertexCount(500);
        ASSERT_EQ(tool->Run(), TYVDynSuccess);
        TYVDynMesh* hull = tool->GetResultMesh();
        EXPECT_TRUE(hull->IsConvex());
        // The hull closes the notch with a slope. That adds a triangle of 1 * 3 / 2 = 1.5 to the
        // outline of 9, and 10.5 * 4 = 42. The approximated hull may be off by 2.
        EXPECT_NEAR(Weigh(factory, hull), 42, mode == TYVDynConvexHullMode_Exact ? 1e-9 : 2);
        TYVDynRemoveToolOp(tool);
    }
    factory->Release(step);
}

TEST(TYVDynApproxConvexDecompOp, GivesConvexPartsAndBodiesOfThem) {
    TestFactory factory;
    TYVDynMesh* step = CreateStep(factory);
    TYVDynApproxConvexDecompOp* tool = TYVDynCreateApproxConvexDecompOp(factory.allocator, factory, *step);
    factory->Release(step);  // the tool keeps it
    EXPECT_EQ(tool->GetNbParts(), 0);
    EXPECT_EQ(tool->GetResultShape(true), nullptr);
    ASSERT_EQ(tool->Run(), TYVDynSuccess);
    ASSERT_EQ(tool->GetNbParts(), 2);
    // The volumes add up to that of the step, so the two parts neither fill the notch nor lose
    // anything.
    EXPECT_NEAR(Weigh(factory, tool->GetPart(0)) + Weigh(factory, tool->GetPart(1)), 36, 1e-9);
    EXPECT_EQ(tool->GetPart(2), nullptr);
    EXPECT_EQ(tool->GetPart(-1), nullptr);
    // Both ways of building the body must give a compound of the same volume with a bounding shape
    // around it.
    for (const bool byCuts : {true, false}) {
        TYVDynShape* body = tool->GetResultShape(byCuts);
        EXPECT_EQ(body->GetShapeType(), eCompound);
        EXPECT_TRUE(body->HasBoundingShape());
        EXPECT_NEAR(Weigh(factory, body), 36, 1e-9);
    }

    tool->SetMinimumSize(3);  // more than is missing
    tool->SetMode(0);
    tool->SetThreshold(1);
    // The same tool runs again with new settings, and its single part replaces the two from
    // before.
    ASSERT_EQ(tool->Run(), TYVDynSuccess);
    EXPECT_EQ(tool->GetNbParts(), 1);
    TYVDynShape* hull = tool->GetResultShape(true);
    // One part needs no compound, so the hull itself comes back as a mesh. It weighs 42 and not
    // 36, because the notch is now filled up to the slope.
    EXPECT_EQ(hull->GetShapeType(), eMesh);
    EXPECT_NEAR(Weigh(factory, hull), 42, 1e-9);
    TYVDynRemoveToolOp(tool);
}

}  // namespace
