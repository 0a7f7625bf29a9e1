/*
 * Checks the shapes that the factory creates: which dimensions and arrays they refuse, how they
 * number their nodes, spheres and corners, and how they hold on to other shapes. Refused calls
 * must report a code and change nothing, whether they create a shape or alter one. Shapes are
 * counted references, so several tests release an object right after handing it over and then find
 * it again through its holder. Links that would close a ring are turned down, since such shapes
 * could never be freed.
 */
#include <TYVDynamics/TYVDynBox.h>
#include <TYVDynamics/TYVDynCapsule.h>
#include <TYVDynamics/TYVDynCompound.h>
#include <TYVDynamics/TYVDynCustomShape.h>
#include <TYVDynamics/TYVDynCylinder.h>
#include <TYVDynamics/TYVDynHeightField.h>
#include <TYVDynamics/TYVDynLine.h>
#include <TYVDynamics/TYVDynMaterial.h>
#include <TYVDynamics/TYVDynPlane.h>
#include <TYVDynamics/TYVDynQuadMesh.h>
#include <TYVDynamics/TYVDynSphere.h>
#include <TYVDynamics/TYVDynSphereSet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "Shapes/VEQDynShape.h"
#include "tests/Support/TestFactory.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using CreateShape = std::function<TYVDynShape*(TYVDynFactory&, int* error)>;

const double ones[] = {1.0, 1.0, 1.0, 1.0};
// As radii, these make the second sphere the faulty one, so checking just the first would not be
// enough.
const double withZero[] = {1.0, 0.0};
// The unit square in the plane z = 0, with its corners counterclockwise seen from above.
const double square[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
const int quad[] = {0, 1, 2, 3};

TEST(TYVDynShape, RefusesWhatIsTooSmallOrMissing) {
    struct Case {
        const char* what;
        int error;
        CreateShape create;
    };
    // Code 1 stands for a dimension that is too small or not finite, 2 for a count or size that
    // cannot be used and 4 for a missing array. "no rows" has zero widths as well and still gives
    // 2, so counts are judged before widths. 100000 * 50000 nodes are 5000 million, beyond the
    // range of an int. Fifteen halvings would cut a side into 32768 cells and need over a thousand
    // million vertices.
    const Case cases[] = {
        {"smallest box", 0, [](auto& f, int* e) { return f.CreateBox(1e-6, 1, 1, e); }},
        {"thin box", 1, [](auto& f, int* e) { return f.CreateBox(1, 1, 9e-7, e); }},
        {"no number", 1, [](auto& f, int* e) { return f.CreateSphere(std::nan(""), e); }},
        {"endless cylinder", 1, [](auto& f, int* e) { return f.CreateCylinder(HUGE_VAL, 1, e); }},
        {"flat cylinder", 1, [](auto& f, int* e) { return f.CreateCylinder(0, 1, e); }},
        {"capsule without end", 1, [](auto& f, int* e) { return f.CreateCapsule(1, 1, 0, e); }},
        {"line", 0, [](auto& f, int* e) { return f.CreateLine(e); }},
        {"plane", 0, [](auto& f, int* e) { return f.CreatePlane(e); }},
        {"no spheres", 2, [](auto& f, int* e) { return f.CreateSphereSet(0, nullptr, nullptr, nullptr, nullptr, e); }},
        {"no centres", 4, [](auto& f, int* e) { return f.CreateSphereSet(2, ones, nullptr, ones, ones, e); }},
        {"zero radius", 1, [](auto& f, int* e) { return f.CreateSphereSet(2, ones, ones, ones, withZero, e); }},
        {"no rows", 2, [](auto& f, int* e) { return f.CreateHeightField(0, 5, 0, 0, nullptr, e); }},
        {"no width", 1, [](auto& f, int* e) { return f.CreateHeightField(5, 5, 0, 1, nullptr, e); }},
        {"too many nodes", 2, [](auto& f, int* e) { return f.CreateHeightField(100000, 50000, 1, 1, nullptr, e); }},
        {"flat field", 0, [](auto& f, int* e) { return f.CreateHeightField(5, 5, 1, 1, nullptr, e); }},
        {"no quads", 2, [](auto& f, int* e) { return f.CreateQuadMesh(4, 0, square, quad, e); }},
        {"no vertices", 4, [](auto& f, int* e) { return f.CreateQuadMesh(4, 1, nullptr, quad, e); }},
        {"quad", 0, [](auto& f, int* e) { return f.CreateQuadMesh(4, 1, square, quad, e); }},
        {"no size", 2, [](auto& f, int* e) { return f.CreateSquareQuadMesh(0, 1, e); }},
        {"negative halvings", 2, [](auto& f, int* e) { return f.CreateSquareQuadMesh(1, -1, e); }},
        {"too many halvings", 2, [](auto& f, int* e) { return f.CreateSquareQuadMesh(1, 15, e); }},
    };
    for (const Case& c : cases) {
        TestFactory factory;
        // Taken after the factory exists, so that the comparison below covers just the call under
        // test.
        const int nbAllocations = factory.allocator.GetNbAllocations();
        int error = -1;
        TYVDynShape* shape = c.create(factory, &error);
        EXPECT_EQ(error, c.error) << c.what;
        EXPECT_EQ(shape != nullptr, c.error == 0) << c.what;
        // A refused shape must not keep memory. The count is compared only when no shape came
        // back, as a real one is expected to use some.
        EXPECT_TRUE(shape || factory.allocator.GetNbAllocations() == nbAllocations) << c.what;
        factory->Release(shape);
    }
}

TEST(TYVDynShape, LeavesNothingBehindWithoutMemory) {
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateSphere(1.0); });
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateSphereSet(4, ones, ones, ones, ones); });
    // No host shape is needed to create a custom shape, so null reaches the allocations as well.
    ExpectNoLeakWithoutMemory([](TYVDynFactory& f) { return f.CreateCustomShape(nullptr); });
}

TEST(TYVDynShape, DimensionsBelowTheMinimumChangeNothing) {
    TestFactory factory;
    TYVDynBox* box = factory->CreateBox(1, 2, 3);
    // The first two values are good, but the third is below 1e-6. Nothing may be stored until the
    // three have been checked, or the box would become 4, 5, 3.
    EXPECT_EQ(box->SetHalfExtents(4, 5, 1e-7), TYVDynShape::tooSmall);
    double halfExtents[3];
    box->GetHalfExtents(halfExtents);
    EXPECT_THAT(halfExtents, ElementsAre(1, 2, 3));
    EXPECT_EQ(box->SetHalfExtents(4, 5, 1e-6), TYVDynSuccess);

    TYVDynCapsule* capsule = factory->CreateCapsule(0.1, 0.01, 0.01);
    // The half-length of 0.1 is too short for these radii and is raised to their mean, (0.5 + 0.3)
    // / 2 = 0.4.
    EXPECT_EQ(capsule->SetRadii(0.5, 0.3), TYVDynSuccess);
    EXPECT_DOUBLE_EQ(capsule->GetHalfLength(), 0.4) << "one ball would swallow the other";
    // Now the radii differ by 0.5, more than the 0.4 set before, and the mean gives (0.8 + 0.3) /
    // 2 = 0.55.
    EXPECT_EQ(capsule->SetRadii(0.8, 0.3), TYVDynSuccess);
    EXPECT_DOUBLE_EQ(capsule->GetHalfLength(), 0.55) << "the radii differ by more than the half-length";
    factory->Release(capsule);
    factory->Release(box);
}

TEST(TYVDynShape, NeverKeepsItselfAlive) {
    TestFactory factory;  // wants everything back at its end
    TYVDynShape *a = factory->CreateSphere(1.0), *b = factory->CreateSphere(2.0);
    TYVDynCompound* compound = factory->CreateCompound(1);
    const double at[] = {0, 0, 0}, straight[] = {0, 0, 0, 1};
    // The shortest ring: a shape that would hold itself, as its bounding or as its approximated
    // shape.
    a->SetBoundingShape(a);
    a->SetApproximatedShape(a);
    EXPECT_FALSE(a->HasBoundingShape());
    a->SetBoundingShape(b);
    // The shape a already holds b, so this link would close a ring made of two different kinds of
    // link.
    b->SetApproximatedShape(a);
    EXPECT_EQ(compound->AddPart(a, at, straight, nullptr), TYVDynSuccess);
    b->SetBoundingShape(compound);
    EXPECT_FALSE(b->HasBoundingShape()) << "the compound holds a, which holds b";
    TYVDynShape* box = factory->CreateBox(1, 1, 1);
    // This link is allowed, as the compound does not hold the box yet. It makes the box unfit as a
    // part, so AddPart has to follow the links of the part too.
    box->SetBoundingShape(compound);
    EXPECT_EQ(compound->AddPart(box, at, straight, nullptr), TYVDynCompound::wouldHoldItself);
    // The order does not matter, because a shape that is still held outlives its own release here.
    for (TYVDynShape* shape : {a, b, box, static_cast<TYVDynShape*>(compound)})
        factory->Release(shape);
}

TEST(TYVDynShape, KeepsItsBoundingShapeAlive) {
    TestFactory factory;
    TYVDynShape* shape = factory->CreatePlane();
    // Begins as a real pointer, so that the null found below must have been written by the call.
    // The origin is left as it was in that case.
    TYVDynShape* found = shape;
    double origin[] = {9, 9, 9};
    double quaternion[4] = {9};
    shape->GetBoundingShape(found, origin, quaternion);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(origin[0], 9);

    TYVDynBox* bounding = factory->CreateBox(1, 1, 1);
    shape->SetBoundingShape(bounding);
    // From here on the plane alone keeps the box alive.
    factory->Release(bounding);
    shape->SetBoundingShapeOrigin(1, 2, 3);
    // The setter takes the scalar first and the getter gives it last: 0.8, 0.6, 0, 0 comes back as
    // 0.6, 0, 0, 0.8.
    shape->SetBoundingShapeOrientation(0.8, 0.6, 0, 0);
    shape->GetBoundingShape(found, origin, quaternion);
    EXPECT_EQ(found, bounding);
    EXPECT_THAT(origin, ElementsAre(1, 2, 3));
    EXPECT_THAT(quaternion, ElementsAre(DoubleNear(0.6, 1e-15), 0, 0, DoubleNear(0.8, 1e-15)));
    shape->RemoveBoundingShape();
    EXPECT_FALSE(shape->HasBoundingShape());
    factory->Release(shape);
}

TEST(TYVDynShape, HeightFieldKnowsItsNodesOnly) {
    TestFactory factory;
    const double heights[] = {1, 2, 3, 4, 5, 6};
    // The lengths are half widths around the centre: three nodes lie at x = -2, 0 and 2, and two
    // at y = -5 and 5. Heights run along x first, so node (1, 1) has the one at 1 + 1 * 3 = 4,
    // which is 5.
    TYVDynHeightField* field = factory->CreateHeightField(3, 2, 2.0, 5.0, heights);
    double x, y, z;
    EXPECT_EQ(field->GetNodePosition(0, 0, x, y, z), TYVDynSuccess);
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(-2, -5, 1));
    EXPECT_EQ(field->GetNodePosition(1, 1, x, y, z), TYVDynSuccess);
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(0, 5, 5));
    // One step over each edge. Both indices need their own check: (3, 0) would give 3 + 0 * 3 = 3,
    // which is the place of node (0, 1).
    for (const auto& [i, j] : {std::pair{3, 0}, {0, 2}, {-1, 0}, {0, -1}}) {
        EXPECT_EQ(field->SetHeight(i, j, 7), TYVDynShape::outOfRange);
        EXPECT_EQ(field->GetNodePosition(i, j, x, y, z), TYVDynShape::outOfRange);
        // A failed query clears the coordinates and does not leave those of the node before.
        EXPECT_THAT((std::vector{x, y, z}), ElementsAre(0, 0, 0));
    }
    factory->Release(field);
}

TEST(TYVDynShape, TheLastSphereTakesThePlaceOfARemovedOne) {
    TestFactory factory;
    const double x[] = {1, 2, 3};
    TYVDynSphereSet* set = factory->CreateSphereSet(3, x, x, x, x);
    // Indices are not stable: the sphere at x = 3 moves from 2 to 0, and index 2 is free
    // afterwards. Code that removes spheres in a loop must look at the same index again.
    EXPECT_EQ(set->RemoveSphere(0), TYVDynSuccess);
    EXPECT_EQ(set->GetNbSpheres(), 2);
    double cx, cy, cz, radius;
    EXPECT_EQ(set->GetSphere(0, cx, cy, cz, radius), TYVDynSuccess);
    EXPECT_EQ(cx, 3);
    EXPECT_EQ(set->GetSphere(2, cx, cy, cz, radius), TYVDynShape::outOfRange);
    EXPECT_EQ(set->SetSphere(-1, 0, 0, 0, 1), TYVDynShape::outOfRange);
    factory->Release(set);
}

TEST(TYVDynShape, QuadsOfVerticesThatDoNotExistAreRefused) {
    TestFactory factory;
    // The nearest wrong indices on both sides of the valid range 0 to 3.
    for (const int vertex : {-1, 4}) {
        const int wrong[] = {0, 1, 2, vertex};
        int error = -1;
        EXPECT_EQ(factory->CreateQuadMesh(4, 1, square, wrong, &error), nullptr);
        EXPECT_EQ(error, 3);
    }
}

TEST(TYVDynShape, SquareIsCutIntoCells) {
    TestFactory factory;
    // One halving gives 2 x 2 cells and 3 x 3 vertices, numbered along x first. Vertex 5 is in
    // column 2 of row 1, at (2, 1), since the square begins at the origin and its side is 2.
    TYVDynQuadMesh* mesh = factory->CreateSquareQuadMesh(2.0, 1);
    EXPECT_EQ(mesh->GetNbVertices(), 9);
    EXPECT_EQ(mesh->GetNbQuads(), 4);
    double position[3];
    mesh->GetVertexPosition(5, position);
    EXPECT_THAT(position, ElementsAre(2, 1, 0));
    int corners[4];
    mesh->GetQuad(3, corners);
    // Quad 3 is the upper right cell. Its corners go round counterclockwise, which makes the
    // normal point up.
    EXPECT_THAT(corners, ElementsAre(4, 5, 8, 7));
    double normal[3];
    mesh->GetVertexNormal(4, normal);
    EXPECT_GT(normal[2], 0.0);
    factory->Release(mesh);
}

TEST(TYVDynShape, CompoundKeepsItsPartsInTheirPlaces) {
    TestFactory factory;
    TYVDynCompound* compound = factory->CreateCompound(2);
    TYVDynShape* ball = factory->CreateSphere(1.0);
    TYVDynMaterial* rubber = factory->CreateMaterial(0.9, 0.9);
    const double position[] = {1, 2, 3};
    const double quaternion[] = {0, 0, 0.6, 0.8};  // scalar last
    // A quaternion of length zero describes no rotation and cannot be scaled to length one.
    const double none[] = {0, 0, 0, 0};
    EXPECT_EQ(compound->AddPart(ball, position, none, rubber), TYVDynShape::noOrientation);
    EXPECT_EQ(compound->AddPart(compound, position, quaternion, rubber), TYVDynCompound::wouldHoldItself);
    // Neither refused part may leave an entry behind.
    EXPECT_EQ(compound->GetNbParts(), 0);
    EXPECT_EQ(compound->AddPart(ball, position, quaternion, rubber), TYVDynSuccess);
    // The compound holds both objects now. The pointers serve below for comparison while it lives.
    factory->Release(ball);
    factory->Release(rubber);

    TYVDynShape* shape = nullptr;
    TYVDynMaterial* material = nullptr;
    double foundPosition[3], foundQuaternion[4];
    EXPECT_EQ(compound->GetPart(0, shape, foundPosition, foundQuaternion, &material), TYVDynSuccess);
    EXPECT_EQ(shape, ball);
    EXPECT_EQ(material, rubber);
    EXPECT_THAT(foundPosition, ElementsAre(1, 2, 3));
    EXPECT_THAT(foundQuaternion, ElementsAre(0, 0, DoubleNear(0.6, 1e-15), DoubleNear(0.8, 1e-15)));
    // Index 1 is just past the single part. The pointers found before are reset, so that a caller
    // who ignores the result does not go on with the old part.
    EXPECT_EQ(compound->GetPart(1, shape, foundPosition, foundQuaternion, &material), TYVDynShape::outOfRange);
    EXPECT_EQ(shape, nullptr);
    EXPECT_EQ(material, nullptr);
    factory->Release(compound);
}

TEST(TYVDynShape, CustomShapeTakesTheToleranceOfTheHostsShape) {
    // Lives on the stack and therefore just counts, with the test's own reference as the first.
    // The custom shape raises the count to 2 and must bring it back to 1.
    struct HostShape : VEQTYVExternalShape {
        void AddRef() override { ++count; }
        void Release() override { --count; }
        const char* GetName() const override { return "cam"; }
        double GetContactTolerance() const override { return 0.25; }
        int count = 1;
    } cam;
    // Declared after cam, so the factory is destroyed first and the host's shape is still there.
    TestFactory factory;
    int error = 77;
    TYVDynCustomShape* shape = factory->CreateCustomShape(&cam, &error);
    // Unlike the other creating calls, this one leaves the error untouched on success.
    EXPECT_EQ(error, 77);
    EXPECT_EQ(shape->GetTYVDynShapeImpl()->GetContactTolerance(), 0.25);
    EXPECT_EQ(shape->GetExternalShape("cam"), &cam);
    EXPECT_EQ(cam.count, 2);
    factory->Release(shape);
    EXPECT_EQ(cam.count, 1);
}

TEST(TYVDynShape, IsMadeFromAnImplementation) {
    TestFactory factory;
    // Builds a new shape from the implementation behind a given one, scaled by the factor, and
    // then releases the source. The result must therefore stand by itself. It may be null.
    const auto copy = [&](TYVDynShape* shape, double factor) {
        TYVDynShape* result = VEQDynCreateTYVDynShapeFromVEQDynShape(factory, *shape->GetTYVDynShapeImpl(), factor);
        factory->Release(shape);
        return result;
    };
    // The cast relies on a sphere giving a sphere again. Its radius is 2.0 * 0.5 = 1.0.
    auto* sphere = static_cast<TYVDynSphere*>(copy(factory->CreateSphere(2.0), 0.5));
    EXPECT_EQ(sphere->GetRadius(), 1.0);
    auto* capsule = static_cast<TYVDynCapsule*>(copy(factory->CreateCapsule(3.0, 1.0, 0.5), 1.0));
    EXPECT_NEAR(capsule->GetHalfLength(), 3.2, 1e-7);
    EXPECT_NEAR(capsule->GetRadius2(), 0.9, 1e-7);
    // The scaled radius of 1e-7 is below the minimum of 1e-6, so the size is checked after
    // scaling. A cylinder gives no shape even at its own size.
    EXPECT_EQ(copy(factory->CreateSphere(1.0), 1e-7), nullptr);
    EXPECT_EQ(copy(factory->CreateCylinder(1.0, 1.0), 1.0), nullptr);
    factory->Release(sphere);
    factory->Release(capsule);
}

}  // namespace
