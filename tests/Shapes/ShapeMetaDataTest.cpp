/*
 * Checks bounding shapes, rays, swept shapes, sub-meshes and quad meshes against values that can
 * be worked out by hand. Each test declares its own allocator first, so it outlives the shapes and
 * meshes built from it. Meta data is reached through a box, and what is set there is read back
 * through the box or the data itself. Broken input is expected to give null, zero or an invalid
 * mesh.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Shapes/Meshes/VEQDynQuadMesh.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynVirtualShape.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

TEST(ShapeMetaData, PlacesTheBoundingShape) {
    CountingAllocator allocator;
    const auto sphere = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynSphere(allocator, 1.0));
    VEQDynBox box(allocator, 1, 1, 1);
    VEQDynShapeMetaData& data = box.GetMetaData();
    data.SetBoundingShapeOrigin(1, 2, 3);  // nothing to place yet
    EXPECT_EQ(box.GetBoundingShapePlacement(), nullptr);

    data.SetBoundingShape(sphere.Get());
    data.SetBoundingShapeOrigin(1, 2, 3);
    data.SetBoundingShapeOrientation(0, 1, 0, 0);
    // The quaternion is a half turn that flips z: (0, 0, 1) becomes (0, 0, -1), and the origin (1,
    // 2, 3) brings it to (1, 2, 2).
    EXPECT_EQ(*box.GetBoundingShapePlacement() * VEQTYV3Point(0, 0, 1), VEQTYV3Vector(1, 2, 2));
    EXPECT_EQ(sphere->GetNbRef(), 2);
    data.SetBoundingShape(sphere.Get());  // again, in its first place
    EXPECT_EQ(sphere->GetNbRef(), 2);
    // Setting a shape, even the same one, resets the placement to identity, so origin and
    // orientation have to be set after it.
    EXPECT_EQ(*box.GetBoundingShapePlacement(), VEQTYVTransformation());
    data.SetBoundingShape(nullptr);
    EXPECT_EQ(sphere->GetNbRef(), 1);
    // A null shape gives up the reference but leaves a placement behind; it takes
    // RemoveBoundingShape to drop that.
    EXPECT_NE(box.GetBoundingShapePlacement(), nullptr);
    data.RemoveBoundingShape();
    EXPECT_EQ(box.GetBoundingShapePlacement(), nullptr);
}

TEST(ShapeMetaData, KeepsRaysAndMapsThemBetweenFrames) {
    CountingAllocator allocator;
    VEQDynBox box(allocator, 1, 1, 1);
    VEQDynRay ray{{1, 0, 0}, {0, 0, -1}, 2.0};
    EXPECT_EQ(box.GetMetaData().GetRay(0), nullptr);
    box.GetMetaData().AddRay(ray);
    VEQTYV3x3Matrix quarter;
    quarter.SetRotation({0, 1, 0}, std::numbers::pi / 2);
    const VEQTYVTransformation placement({0, 5, 0}, quarter);
    const VEQDynRay moved = ray.Transform(placement), back = moved.InverseTransform(placement);
    // The quarter turn about y takes (1, 0, 0) to (0, 0, -1), then (0, 5, 0) is added. The
    // direction is turned but not moved.
    EXPECT_LT((moved.origin - VEQTYV3Vector(0, 5, -1)).Norm(), 1e-15);
    EXPECT_LT((moved.direction - VEQTYV3Vector(-1, 0, 0)).Norm(), 1e-15);
    EXPECT_LT((back.origin - ray.origin).Norm() + (back.direction - ray.direction).Norm(), 1e-15);
    box.GetMetaData().SetRay(0, moved);
    box.GetMetaData().SetRay(1, moved);
    EXPECT_EQ(box.GetMetaData().GetNbRays(), 1);
    EXPECT_EQ(box.GetMetaData().GetRay(0)->origin, moved.origin);
}

TEST(VirtualShape, ReachesToBothEndsOfItsWay) {
    CountingAllocator allocator;
    VEQDynSphere sphere(allocator, 1);
    const VEQDynVirtualShape swept(allocator, sphere, {2, 0, 0});
    VEQTYV3x3Matrix quarter;
    quarter.SetRotation({0, 0, 1}, std::numbers::pi / 2);  // the way now leads along y
    VEQDynSupportMappingData support;
    // World y is the shape's own x here, and the answer is in the shape's frame: the end of the
    // way at 2 plus the radius 1 gives 3.
    swept.SupportMapping(quarter, {0, 1, 0}, support);
    EXPECT_LT((support.point - VEQTYV3Vector(3, 0, 0)).Norm(), 1e-15);
    swept.SupportMapping(quarter, {0, -1, 0}, support);
    EXPECT_LT((support.point - VEQTYV3Vector(-1, 0, 0)).Norm(), 1e-15);
}

TEST(SubMesh, NamesTrianglesOfAMesh) {
    CountingAllocator allocator;
    const auto mesh = TestMesh::Box(1, 2, 3).Make(allocator);
    const VEQDynSubMesh part(allocator, *mesh, {4, 7});
    EXPECT_EQ(part.GetTriangleIndex(1), 7);
    EXPECT_EQ(part.GetTriangleIndex(2), -1);
    mesh->GetPolyMesh().RemoveTriangle(0);
    mesh->GetPolyMesh().RemoveTriangle(1);
    // The sub-mesh keeps its original numbers; two triangles before number 7 are gone, so the mesh
    // now holds it at 5.
    EXPECT_EQ(part.GetMeshTriangle(1), 5);
    EXPECT_EQ(part.GetAnyPoint(), VEQTYV3Vector(-1, -2, -3));
    EXPECT_EQ(part.GetNbFeatures(), mesh->GetNbFeatures());
    for (const std::vector<int>& broken : {std::vector<int>{}, {-1}, {99}})
        EXPECT_EQ(VEQDynSubMesh(allocator, *mesh, broken).GetAnyPoint(), VEQTYV3Vector());
}

TEST(QuadMesh, TriangulatesItself) {
    CountingAllocator allocator;
    const double positions[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0, 3, 0, 0, 3, 2, 0};
    const int quads[] = {0, 1, 2, 3, 1, 4, 5, 2};
    const VEQDynQuadMesh mesh(allocator, 6, 2, positions, quads);
    ASSERT_TRUE(mesh.IsValid());
    // Normals are sums weighted by four times the quad's area, not unit vectors: the quads have
    // areas 1 and 3, and vertex 1 belongs to both.
    EXPECT_EQ(mesh.GetNormals()[0], VEQTYV3Vector(0, 0, 4));
    EXPECT_EQ(mesh.GetNormals()[1], VEQTYV3Vector(0, 0, 4 + 12));
    EXPECT_EQ(std::vector<int>(mesh.GetQuadsOfVertex(2).begin(), mesh.GetQuadsOfVertex(2).end()),
              (std::vector<int>{0, 1}));
    VEQTYV3Vector min, max;
    mesh.GetLocalAABB(min, max);
    EXPECT_EQ(max, VEQTYV3Vector(3, 2, 0));

    int nbVertices = 0, nbTriangles = 0;
    double *vertices = nullptr, *normals = nullptr;
    int* triangles = nullptr;
    // Without a place for the normals the call hands out nothing, and the counts stay 0.
    mesh.GetTriangulation(nbVertices, nbTriangles, &vertices, nullptr, &triangles);
    EXPECT_EQ(nbVertices, 0);
    mesh.GetTriangulation(nbVertices, nbTriangles, &vertices, &normals, &triangles);
    const std::unique_ptr<double[]> ownVertices(vertices), ownNormals(normals);
    const std::unique_ptr<int[]> ownTriangles(triangles);
    EXPECT_EQ(nbVertices, 6);
    // Indices are offsets into the coordinate array, three per vertex. Quad 0, 1, 2, 3 is cut from
    // its first corner into 0, 1, 2 and 0, 2, 3, written as 0, 3, 6 and 0, 6, 9.
    EXPECT_EQ(std::vector<int>(triangles, triangles + 3 * nbTriangles),
              (std::vector<int>{0, 3, 6, 0, 6, 9, 3, 12, 15, 3, 15, 6}));
    EXPECT_TRUE(std::equal(positions, positions + 18, vertices));
}

TEST(QuadMesh, RefusesVerticesThatDoNotExist) {
    CountingAllocator allocator;
    const double positions[] = {0, 0, 0, 1, 0, 0};
    for (const int wrong : {-1, 2}) {
        const int quads[] = {0, 1, wrong, 0};
        const VEQDynQuadMesh mesh(allocator, 2, 1, positions, quads);
        EXPECT_FALSE(mesh.IsValid());
        EXPECT_EQ(mesh.GetNbVertices(), 0);
    }
    EXPECT_FALSE(VEQDynQuadMesh(allocator, -1, 0, positions, nullptr).IsValid());
    EXPECT_TRUE(VEQDynQuadMesh(allocator, 2, 0, positions, nullptr).IsValid());
}

}  // namespace
