/*
 * Turns triangle meshes into trees of spheres and compares these with the signed distance to the
 * mesh. MakeTurned moves a mesh away from the origin and the axes, the op builds a tree from it,
 * and CollectSpheres flattens the tree while it checks the bounding shapes. The octree mapper is
 * also tested by itself, cell by cell. Random numbers come from one generator in the fixture, so
 * one more draw changes those that follow in the same test.
 */
#include "GeometryOps/Decomposition/VEQDynSphereSetDecompositionOp.h"

#include <gtest/gtest.h>

#include <random>

#include "GeometryOps/VEQDynMeshOcTreeMapper.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphereSet.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

// The quaternion has length one: 0.25 + 0.01 + 0.49 + 0.25 = 1. Other numbers here must keep that,
// or the matrix may no longer be a pure rotation.
const VEQTYVTransformation turned({3, -20, 7}, VEQTYVQuaternion(0.5, 0.1, -0.7, 0.5).GetMatrix());

class SphereSetDecomposition : public testing::Test {
protected:
    // The scale acts before the turn, so the shift of (3, -20, 7) stays the same at each scale.
    // The source comes by value, which leaves the caller's mesh as it was.
    VEQDynRef<VEQDynMesh> MakeTurned(TestMesh source, double scale = 1.0) {
        for (VEQTYV3Vector& vertex : source.vertices)
            vertex = turned * VEQTYV3Point(scale * vertex);
        return source.Make(allocator);
    }
    // Gives 0 to count - 1; count must be positive because of the division.
    int Pick(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
    double Pick(double from, double to) { return std::uniform_real_distribution(from, to)(random); }

    /// Checks that the bounding shape of every node holds its spheres and that leaves are small.
    static void CollectSpheres(const VEQDynShape& node, std::vector<VEQDynSphereSet::Sphere>& spheres) {
        // Spheres of this subtree are kept apart from those of its siblings, which the caller's
        // vector may already hold and which this bounding shape need not contain.
        std::vector<VEQDynSphereSet::Sphere> own;
        if (node.GetKind() == eSphereSet) {
            const auto& inNode = static_cast<const VEQDynSphereSet&>(node).GetSpheres();
            own.assign(inNode.begin(), inNode.end());
            EXPECT_LE(own.size(), 10U);
        } else {
            for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(node).GetParts())
                CollectSpheres(*part.shape, own);
        }
        // A failed ASSERT leaves only this call. The callers go on without the spheres of this
        // subtree.
        ASSERT_TRUE(node.GetBoundingShape());
        const VEQTYVTransformation toBounding = node.GetBoundingShapePlacement()->Inverse();
        for (const VEQDynSphereSet::Sphere& sphere : own) {
            const VEQTYV3Point p = toBounding * sphere.centre;
            // A negative tolerance shrinks the shape, so the centre must lie at least a radius
            // deep. For a radius of 2 it is 1e-9 - 2, where 1e-9 allows for rounding.
            EXPECT_TRUE(node.GetBoundingShape()->IsPointInside(p.x, p.y, p.z, 1e-9 - sphere.radius));
            spheres.push_back(sphere);
        }
    }

    CountingAllocator allocator;
    std::mt19937 random{2};
};

TEST_F(SphereSetDecomposition, MapperMarksTheCellsThatTheSurfaceTouches) {
    // The size has to follow the depth: 2^(5 - 1) = 16 cells along a side, each 2.4 / 16 = 0.15
    // long.
    constexpr int depth = 5, size = 16;
    constexpr double halfSize = 1.2, cellSize = 2.0 * halfSize / size;
    for (const TestMesh& source : {TestMesh::Box(0.9, 0.6, 0.3), TestMesh::Torus(0.8, 0.3, 400)}) {
        const auto mesh = MakeTurned(source);
        // The second turn and the shift keep the grid out of line with the mesh, so that faces cut
        // the cells at a slant.
        const VEQTYVTransformation placement = turned * VEQTYVTransformation({0.1, 0, 0}, turned.GetMatrix());
        const auto cells = VEQDynMeshOcTreeMapper(*mesh, halfSize, placement, depth).Build(allocator);
        const auto getCentre = [&](int i, int j, int k) {
            return placement * VEQTYV3Point((i + 0.5) * cellSize - halfSize, (j + 0.5) * cellSize - halfSize,
                                            (k + 0.5) * cellSize - halfSize);
        };
        for (int cell = 0; cell < size * size * size; ++cell) {
            // The last index runs fastest: cell 1000 is i = 3, j = 14, k = 8, as 3 * 256 + 14 * 16
            // + 8 = 1000.
            const int i = cell / size / size, j = cell / size % size, k = cell % size;
            const double distance = std::abs(mesh->ComputeClosestPoint(getCentre(i, j, k))) / cellSize;
            if ((*cells)(i, j, k) != 0) {
                // A touched cell has a surface point no farther from its centre than a corner,
                // which is sqrt(3) / 2 = 0.866 cells. An untouched one keeps the surface out of
                // its inner ball of 0.5 cells. Between the two limits both answers pass here.
                EXPECT_LE(distance, std::sqrt(0.75) + 1e-6);
            } else {
                EXPECT_GE(distance, 0.5 - 1e-6);
            }
        }
        for (int i = 0; i < 20000; ++i) {
            VEQTYV3Vector p[3];
            mesh->GetTriangleCorners(Pick(mesh->GetNbTriangles()), p);
            // Since t ends at 1 - s, the place stays within the triangle.
            const double s = Pick(0, 1), t = Pick(0, 1 - s);
            const VEQTYV3Point place = placement.Inverse() * VEQTYV3Point(p[0] + s * (p[1] - p[0]) + t * (p[2] - p[0]));
            const auto getCell = [&](double x) { return static_cast<int>(std::floor((x + halfSize) / cellSize)); };
            // Closes the gap left by the distance limits: a cell with a known surface point must
            // be marked.
            EXPECT_EQ((*cells)(getCell(place.x), getCell(place.y), getCell(place.z)), 1U);
        }
    }
}

TEST_F(SphereSetDecomposition, FillsASolidThatLacksATriangle) {
    TestMesh damaged = TestMesh::Box(1, 1, 1);
    damaged.triangles.pop_back();
    const auto mesh = MakeTurned(damaged);
    VEQDynSphereSetDecompositionOp op(allocator, *mesh);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    std::vector<VEQDynSphereSet::Sphere> spheres;
    CollectSpheres(*op.GetResult(), spheres);
    const VEQTYV3Vector middle = turned.GetVector();
    // Balls along the walls alone would leave the middle of the box empty.
    EXPECT_TRUE(std::ranges::any_of(spheres, [&](const auto& s) { return (s.centre - middle).Norm() < s.radius; }));
}

TEST_F(SphereSetDecomposition, HoldsTheSolidWithTheSpheresAskedFor) {
    struct Case {
        TestMesh mesh;
        double scale;
        int count;
        double slack;  // farthest that a ball may stick out, as a part of the diameter
    };
    const Case cases[] = {{TestMesh::Box(1, 1, 1), 1, 50, 0.08},
                          {TestMesh::Box(1, 1, 0.1), 1e3, 200, 0.04},
                          {TestMesh::Torus(1, 0.3, 1000), 1e-3, 50, 0.05},
                          {TestMesh::Comb(5), 1, 1000, 0.04},
                          {TestMesh::Torus(1, 0.3, 1000), 1, 0, 0.05}};
    for (const Case& c : cases) {
        const auto mesh = MakeTurned(c.mesh, c.scale);
        VEQDynSphereSetDecompositionOp op(allocator, *mesh);
        EXPECT_EQ(op.GetNbSpheres(), -1);
        op.SetNbSpheres(c.count);
        // True for counts of 200, 1000 and 0, so both the default bounding kind and spheres get
        // tested.
        if (c.count % 200 == 0) op.SetBoundingKind(op.sphere);
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        std::vector<VEQDynSphereSet::Sphere> spheres;
        CollectSpheres(*op.GetResult(), spheres);
        EXPECT_EQ(op.GetNbSpheres(), static_cast<int>(spheres.size()));
        if (c.count > 0) {
            EXPECT_LE(op.GetNbSpheres(), c.count);
            EXPECT_GE(op.GetNbSpheres(), 0.8 * c.count);
        }
        VEQTYV3Vector min, max;
        mesh->GetLocalAABB(min, max);
        for (int i = 0; i < 10000; ++i) {
            const VEQTYV3Vector p(Pick(min.x, max.x), Pick(min.y, max.y), Pick(min.z, max.z));
            const double distance = mesh->ComputeClosestPoint(p);
            // In this thin layer outside the surface a ball may or may not stick out. Elsewhere
            // the answer is fixed: places inside must be held and those farther out must be free.
            if (distance > 0.0 && distance < c.slack * mesh->GetDiameter()) continue;
            const bool isHeld = std::ranges::any_of(spheres, [&](const VEQDynSphereSet::Sphere& sphere) {
                return (VEQTYV3Point(p) - sphere.centre).Norm() <= sphere.radius;
            });
            EXPECT_EQ(isHeld, distance <= 0.0) << "at distance " << distance;
        }
    }
}

TEST_F(SphereSetDecomposition, BallComesBackFromItsMesh) {
    const auto mesh = MakeTurned(TestMesh::Sphere(2, 5000));
    VEQDynSphereSetDecompositionOp op(allocator, *mesh);
    op.SetNbSpheres(1);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    std::vector<VEQDynSphereSet::Sphere> spheres;
    CollectSpheres(*op.GetResult(), spheres);
    ASSERT_EQ(spheres.size(), 1U);
    EXPECT_NEAR(spheres[0].radius, 2, 0.07);
    EXPECT_LT((spheres[0].centre - VEQTYV3Point(turned.GetVector())).Norm(), 0.05);
}

TEST_F(SphereSetDecomposition, SurvivesBrokenMeshes) {
    const double numbers[] = {0, 1, -1, 2, 1e-300, 1e200, std::numeric_limits<double>::quiet_NaN()};
    for (int i = 0; i < 500; ++i) {
        // Odd rounds draw from 0, 1, -1 and 2 only, which often gives coinciding vertices and flat
        // triangles. Even rounds add the extreme numbers and NaN.
        const int nbNumbers = i % 2 ? 4 : 7;
        TestMesh source;
        for (int v = 0; v < 8; ++v)
            source.vertices.push_back({numbers[Pick(nbNumbers)], numbers[Pick(nbNumbers)], numbers[Pick(nbNumbers)]});
        // May draw 0, which leaves a mesh without triangles. In every fifth round the third index
        // can be 8, one past the last vertex.
        for (int t = Pick(20); t > 0; --t)
            source.triangles.push_back({Pick(8), Pick(8), Pick(8 + (i % 5 == 0))});
        const auto mesh = source.Make(allocator);
        VEQDynSphereSetDecompositionOp op(allocator, *mesh);
        op.SetDepth(2 + i % 4);
        const bool isFound = op.Run() == TYVDynSuccess;
        // Either outcome is fine for such a mesh, but the number of spheres must agree with it.
        EXPECT_EQ(op.GetNbSpheres() > 0, isFound);
    }
}

}  // namespace
