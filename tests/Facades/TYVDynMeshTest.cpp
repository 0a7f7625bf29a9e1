/*
 * Checks meshes and real matrices through the objects that the factory hands out. Most mesh tests
 * start from one small tetrahedron, whose normals, box, border and area can be worked out by hand,
 * and compare the mesh's answers with those numbers. Bad input is expected to give an error code
 * or a null pointer, and out-of-range access to leave the stored data alone. What a test creates
 * it also releases, including objects that another one still holds.
 */
#include <TYVDynamics/TYVDynMesh.h>

#include <TYVDynamics/TYVDynamics.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/Support/TestFactory.h"

namespace {

using testing::DoubleEq;
using testing::ElementsAre;

// Tetrahedron with three legs of length 1 along the axes.
const std::vector<double> corner = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
// The corners run counterclockwise seen from outside, so the normals point outwards. The last
// triangle, 1-2-3, is the slope facing (1, 1, 1), and leaving it out opens the mesh.
const std::vector<int> faces = {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3};

TYVDynMesh* CreateTetrahedron(TYVDynFactory& factory) {
    return factory.CreateMesh(4, 4, corner.data(), faces.data());
}

TEST(TYVDynMesh, IsRefusedWhenItsArraysMakeNoMesh) {
    // Valid indices for four vertices are 0 to 3, so 4 is the first one too high and -1 the first
    // too low.
    const int beyond[] = {0, 1, 4};
    const int before[] = {0, -1, 2};
    struct Case {
        int nbVertices, nbTriangles;
        const double* vertices;
        const int* triangles;
        int error;
    };
    // Wrong counts give 2, an index without a vertex 3 and a missing array 4. The last case shows
    // that the triangle array may be null when there are no triangles.
    const Case cases[] = {
        {0, 0, corner.data(), nullptr, 2}, {4, -1, corner.data(), faces.data(), 2}, {4, 4, nullptr, faces.data(), 4},
        {4, 4, corner.data(), nullptr, 4}, {4, 1, corner.data(), beyond, 3},        {4, 1, corner.data(), before, 3},
        {4, 0, corner.data(), nullptr, 0},
    };
    for (const Case& c : cases) {
        TestFactory factory;
        // Starts at a value that no case expects, so a call that forgets to write the error is
        // noticed on success too.
        int error = -1;
        TYVDynMesh* mesh = factory->CreateMesh(c.nbVertices, c.nbTriangles, c.vertices, c.triangles, &error);
        EXPECT_EQ(error, c.error);
        EXPECT_EQ(mesh != nullptr, c.error == 0);
        factory->Release(mesh);
    }
    ExpectNoLeakWithoutMemory(CreateTetrahedron);
}

TEST(TYVDynMesh, TellsItsVerticesTrianglesAndNormals) {
    TestFactory factory;
    TYVDynMesh* mesh = CreateTetrahedron(factory);
    EXPECT_TRUE(mesh->IsConvex());
    std::vector<double> positions(12);
    std::vector<int> triangles(12);
    EXPECT_EQ(mesh->GetVertices(positions.data()), TYVDynSuccess);
    EXPECT_EQ(mesh->GetTriangles(triangles.data()), TYVDynSuccess);
    EXPECT_EQ(positions, corner);
    EXPECT_EQ(triangles, faces);

    double normal[3];
    // The same corners as the last face, begun at another one. Turning the order round in a circle
    // keeps the direction of the normal.
    const int slope[] = {3, 1, 2};
    const double third = 1.0 / std::sqrt(3.0);
    EXPECT_EQ(mesh->GetTriangleNormal(slope, normal), TYVDynSuccess);
    EXPECT_THAT(normal, ElementsAre(DoubleEq(third), DoubleEq(third), DoubleEq(third)));
    // Two equal corners span no area and so have no direction. The call reports this and
    // overwrites the earlier normal with zeros.
    const int none[] = {0, 1, 1};
    EXPECT_EQ(mesh->GetTriangleNormal(none, normal), TYVDynShape::outOfRange);
    EXPECT_THAT(normal, ElementsAre(0, 0, 0));
    EXPECT_EQ(mesh->GetVertex(4, normal), TYVDynShape::outOfRange);
    factory->Release(mesh);
}

TEST(TYVDynMesh, IsMadeAroundOtherShapes) {
    TestFactory factory;
    TYVDynMesh* tetrahedron = CreateTetrahedron(factory);
    // The copy is expected to carry this flag over, although the shape itself is convex.
    tetrahedron->SetConvex(false);
    const double height = 0;
    // A box takes half extents. Without an edge limit it gets 4 vertices on each of 6 sides, 24 in
    // all. With sides of 2 and edges of at most 1 there are 3 points along each edge, and 3 x 3 x
    // 3 less the one inside makes 26 shared vertices.
    const struct {
        TYVDynShape* shape;
        double tolerance, maxEdgeLength;
        int nbVertices;  // 0: no mesh
        bool isConvex;
    } cases[] = {
        {factory->CreateBox(1, 2, 3), 1e-14, 0, 24, true},
        {factory->CreateBox(1, 1, 1), 1e-14, 1, 26, true},
        {factory->CreateSphere(1), 0.2, 0, 21, true},
        {tetrahedron, 1e-14, 0, 4, false},
        {factory->CreatePlane(), 1e-14, 0, 0, false},
        {factory->CreateHeightField(1, 1, 1, 1, &height), 1, 0, 0, false},
    };
    for (const auto& c : cases) {
        TYVDynMesh* mesh = CreateTYVDynMeshFromTYVDynShape(factory, *c.shape, c.tolerance, c.maxEdgeLength);
        EXPECT_EQ(mesh ? mesh->GetNbVertices() : 0, c.nbVertices);
        EXPECT_EQ(mesh && mesh->IsConvex(), c.isConvex);
        factory->Release(mesh);
        factory->Release(c.shape);
    }
}

TEST(TYVDynMesh, FollowsItsVertices) {
    TestFactory factory;
    TYVDynMesh* mesh = CreateTetrahedron(factory);
    double min[3], max[3], normal[3];
    // Asked for once before the vertex moves, so that a box remembered from here would show up as
    // wrong below.
    mesh->GetAABB(min, max);
    const double top[] = {0, 0, 2};
    EXPECT_EQ(mesh->SetVertexPosition(3, top), TYVDynSuccess);
    EXPECT_EQ(mesh->SetVertexPosition(4, top), TYVDynShape::outOfRange);
    mesh->GetAABB(min, max);
    EXPECT_THAT(max, ElementsAre(1, 1, 2));
    EXPECT_EQ(mesh->GetTriangleNormalByIndex(3, normal), TYVDynSuccess);
    // The edges from vertex 1 are (-1, 1, 0) and (-1, 0, 2). Their cross product is (2, 2, 1) with
    // length 3.
    EXPECT_THAT(normal, ElementsAre(DoubleEq(2.0 / 3.0), DoubleEq(2.0 / 3.0), DoubleEq(1.0 / 3.0)));
    // A null position is accepted and brings the top down to z = 0.
    EXPECT_EQ(mesh->SetVertexPosition(3, nullptr), TYVDynSuccess);
    mesh->GetAABB(min, max);
    EXPECT_THAT(max, ElementsAre(1, 1, 0));
    factory->Release(mesh);
}

TEST(TYVDynMesh, KnowsItsBorderOnceItIsComputed) {
    TestFactory factory;
    TYVDynMesh* mesh = factory->CreateMesh(4, 3, corner.data(), faces.data());  // open on the slope
    // Before the loops are computed the answer is -1. Afterwards vertex 0, which touches no open
    // edge, gives 0.
    EXPECT_EQ(mesh->GetBorderLoopOfVertex(1), -1);
    mesh->ComputeBorderLoops();
    EXPECT_EQ(mesh->GetNbBorderLoops(), 1);
    EXPECT_EQ(mesh->GetBorderLoopOfVertex(0), 0);
    EXPECT_TRUE(mesh->IsOnFirstBorderLoop(1));
    // The border runs through 1, 2 and 3, with three edges of length sqrt(2). The area is that of
    // three right triangles of 0.5 each.
    EXPECT_DOUBLE_EQ(mesh->ComputeBorderLength(), 3.0 * std::sqrt(2.0));
    EXPECT_DOUBLE_EQ(mesh->ComputeArea(), 1.5);
    factory->Release(mesh);
}

TEST(TYVDynMesh, KeepsItsLinkedMatricesAlive) {
    TestFactory factory;
    TYVDynMesh* mesh = CreateTetrahedron(factory);
    TYVDynRealMatrix* matrix = factory->CreateRealMatrix(2, 3);
    mesh->SetLinkedObjects(matrix, nullptr);
    // The mesh has its own hold on the matrix, so it can still be read after the test gives up its
    // reference.
    factory->Release(matrix);
    EXPECT_EQ(mesh->GetFirstLinkedObject()->GetNbColumns(), 3);
    EXPECT_EQ(mesh->GetSecondLinkedObject(), nullptr);
    factory->Release(mesh);
}

TEST(TYVDynRealMatrix, HoldsValuesRowByRow) {
    TestFactory factory;
    const double values[] = {1, 2, 3, 4, 5, 6};
    TYVDynRealMatrix* matrix = factory->CreateRealMatrix(2, 3, values);
    // Row 1, column 0 is the value at 1 * 3 + 0 = 3, which is 4.
    EXPECT_EQ(matrix->GetValue(1, 0), 4);
    EXPECT_EQ(matrix->GetNbRows(), 2);
    matrix->SetValue(1, 2, 7);
    // Writing outside the matrix is ignored: (2, 0) would lie just behind the last value and (0,
    // -1) just before the first. Reading there gives 0.
    matrix->SetValue(2, 0, 8);
    matrix->SetValue(0, -1, 8);
    EXPECT_EQ(matrix->GetValue(1, 2), 7);
    EXPECT_EQ(matrix->GetValue(2, 0), 0);
    factory->Release(matrix);
    EXPECT_EQ(factory->CreateRealMatrix(-1, 3), nullptr);
    // 65536 * 65536 is 2 to the power of 32, more than an int can count, so the product must not
    // be formed in an int unchecked.
    EXPECT_EQ(factory->CreateRealMatrix(1 << 16, 1 << 16), nullptr);
    ExpectNoLeakWithoutMemory([&](TYVDynFactory& f) { return f.CreateRealMatrix(2, 3, values); });
}

}  // namespace
