/*
 * Triangulates spheres, boxes, cylinders and capsules and measures the meshes against the exact
 * shapes. Each test makes shapes through the fixture, sets tolerance and edge length on an op
 * before Run, and then reads the result mesh. Topology is checked by counting directed edges,
 * accuracy by the clearance between the shape and points of the mesh. Further tests cover requests
 * that must fail, a mesh as input, and the mesh that a shape keeps until it changes.
 */
#include "GeometryOps/VEQDynTriangulationOp.h"

#include <gtest/gtest.h>

#include <map>
#include <utility>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"

namespace {

class Triangulation : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<VEQDynShape> Make(Arguments... arguments) {
        // The allocator serves twice: it supplies the memory for new and is the first argument of
        // the constructor.
        return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, arguments...));
    }

    CountingAllocator allocator;
    // Has to stay below the allocator, since members are set up in order of declaration and this
    // one is made from it.
    VEQIPolyMeshCreator creator{allocator.Get()};
};

TEST_F(Triangulation, IsClosedConvexAndOnTheSurface) {
    const VEQDynRef<VEQDynShape> shapes[] = {Make<VEQDynSphere>(1.0),
                                             Make<VEQDynBox>(1.0, 2.0, 3.0),
                                             Make<VEQDynCylinder>(2.0, 0.5),
                                             Make<VEQDynCylinder>(0.01, 1.0),
                                             Make<VEQDynCapsule>(1.0, 0.5, 0.5),
                                             Make<VEQDynCapsule>(1.0, 0.3, 0.8),
                                             Make<VEQDynCapsule>(0.5, 1.0, 0.01),
                                             Make<VEQDynCapsule>(1.0, 0.01, 1.95)};
    for (const VEQDynRef<VEQDynShape>& shape : shapes) {
        for (const double tolerance : {2.0, 0.3, 0.1, 0.01, 0.002}) {
            for (const double edgeLength : {0.0, 0.3, 100.0}) {
                SCOPED_TRACE(testing::Message() << "kind " << shape->GetKind() << ", diameter " << shape->GetDiameter()
                                                << ", tolerance " << tolerance << ", edges " << edgeLength);
                VEQDynTriangulationOp op(allocator, creator, *shape);
                op.SetTolerance(tolerance);
                op.SetMaxEdgeLength(edgeLength);
                // Asked before Run, so the estimate can't just read the vertices off the finished
                // mesh. It must be exact, not merely close.
                const int nbExpected = op.EstimateNumberOfVertices();
                ASSERT_EQ(op.Run(), TYVDynSuccess);
                const VEQDynMesh& mesh = *op.GetResultMesh();
                const VEQDynIPolyMesh& polyMesh = mesh.GetPolyMesh();
                EXPECT_TRUE(mesh.IsConvex());
                EXPECT_EQ(mesh.GetNbVertices(), nbExpected);
                // Each triangle has three edges and shares each with one other, so E = 3F / 2, and
                // V - E + F = 2 gives F = 2V - 4. A box with 8 vertices has 12 triangles.
                EXPECT_EQ(mesh.GetNbTriangles(), 2 * mesh.GetNbVertices() - 4);  // Euler, for a ball

                // Counts edges by direction. In a closed mesh with one sense of turning, each edge
                // occurs once, and once more in reverse from the neighbour.
                std::map<std::pair<int, int>, int> edges;
                double steepest = -1;  // how far a neighbour rises over the plane of a triangle
                for (VEQDynPolyMeshTriangleCursor t(polyMesh); !t.IsEnd(); t.Next()) {
                    int v[3];
                    polyMesh.GetTriangle(t.index, v);
                    VEQTYV3Vector normal = Cross(polyMesh.GetPosition(v[1]) - polyMesh.GetPosition(v[0]),
                                                 polyMesh.GetPosition(v[2]) - polyMesh.GetPosition(v[0]));
                    // Normalize also changes the vector: the heights below are true distances only
                    // because the normal has length one afterwards. The length it had before is
                    // zero for a triangle without area.
                    EXPECT_GT(normal.Normalize(), 0);
                    for (int i = 0; i < 3; ++i)
                        ++edges[{v[i], v[(i + 1) % 3]}];
                    // The loop below compares each triangle with all vertices, about 8 million
                    // pairs for 2000 vertices. Larger meshes skip it, and steepest stays at -1,
                    // which passes.
                    if (mesh.GetNbVertices() > 2000) continue;
                    for (int i = 0; i < mesh.GetNbVertices(); ++i)
                        steepest =
                            std::max(steepest, Dot(normal, polyMesh.GetPosition(i) - polyMesh.GetPosition(v[0])));
                }
                // No vertex may rise over the plane of a triangle, so the mesh is convex and its
                // normals point outwards.
                EXPECT_LT(steepest, 1e-9);
                for (const auto& [edge, count] : edges) {
                    EXPECT_EQ(count, 1);
                    EXPECT_EQ(edges.count({edge.second, edge.first}), 1u);
                }
                for (int i = 0; i < mesh.GetNbVertices(); ++i) {
                    const VEQTYV3Point p = polyMesh.GetPosition(i);
                    // Only the vertices have to lie on the surface. The flat triangles between
                    // them may sink below a curved one.
                    EXPECT_NEAR(shape->GetClearance(p, true)->distance, 0, 1e-12);
                }
            }
        }
    }
}

TEST_F(Triangulation, MeetsTheToleranceWithoutWaste) {
    const auto ball = Make<VEQDynSphere>(1.0);
    VEQDynTriangulationOp sphere(allocator, creator, *ball);
    sphere.SetTolerance(0.01);
    sphere.Run();
    EXPECT_NEAR(sphere.GetTolerance(), 0.01, 1e-15);
    EXPECT_GT(sphere.GetResultMesh()->GetNbVertices(), 100);
    EXPECT_LT(sphere.GetResultMesh()->GetNbVertices(), 400);

    const auto box = Make<VEQDynBox>(1.0, 2.0, 3.0);
    VEQDynTriangulationOp boxOp(allocator, creator, *box);
    // The sides are 2, 4 and 6, so there are 1, 2 and 3 cells along them and 2 * 3 * 4 = 24 grid
    // points, none of them inside. With edges of up to 100 only the 8 corners remain.
    EXPECT_EQ(boxOp.EstimateNumberOfVertices(), 24);  // cells of 2, the shortest side
    boxOp.SetMaxEdgeLength(100);
    EXPECT_EQ(boxOp.EstimateNumberOfVertices(), 8);

    const auto cylinder = Make<VEQDynCylinder>(1.0, 1.0);
    VEQDynTriangulationOp finest(allocator, creator, *cylinder);
    finest.SetMaxEdgeLength(100);
    // Two rims of 720 points and one point in the middle of each end, 1442 in all. No tolerance is
    // set here, and edges of 100 don't ask for more.
    EXPECT_EQ(finest.EstimateNumberOfVertices(), 2 * 720 + 2);
}

/// Places on the triangles are looked at on a fine grid.
TEST_F(Triangulation, KeepsToleranceAndEdgeLengthEverywhereWhenItIsStrict) {
    // A box doesn't fit in this list: its triangles lie in its faces, so the depth would be zero
    // and fail the check for needless fineness.
    const VEQDynRef<VEQDynShape> shapes[] = {Make<VEQDynSphere>(1.0), Make<VEQDynCylinder>(2.0, 0.5),
                                             Make<VEQDynCapsule>(1.0, 0.3, 0.8), Make<VEQDynCapsule>(1.0, 0.01, 1.95)};
    for (const VEQDynRef<VEQDynShape>& shape : shapes) {
        for (const double tolerance : {0.1, 0.01, 0.002}) {
            for (const double edgeLength : {0.0, 0.25}) {
                SCOPED_TRACE(testing::Message() << "kind " << shape->GetKind() << ", diameter " << shape->GetDiameter()
                                                << ", tolerance " << tolerance << ", edges " << edgeLength);
                VEQDynTriangulationOp op(allocator, creator, *shape);
                op.SetTolerance(tolerance);
                op.SetMaxEdgeLength(edgeLength);
                op.SetStrict(true);
                ASSERT_EQ(op.Run(), TYVDynSuccess);
                EXPECT_EQ(op.GetTolerance(), tolerance);
                double deepest = 0.0, longest = 0.0;
                for (int t = 0; t < op.GetResultMesh()->GetNbTriangles(); ++t) {
                    VEQTYV3Vector p[3];
                    op.GetResultMesh()->GetTriangleCorners(t, p);
                    constexpr int n = 8;
                    for (int i = 0; i <= n; ++i) {
                        // Keeps i + j within n, which gives 45 places per triangle, the corners
                        // and edges included.
                        for (int j = 0; i + j <= n; ++j) {
                            const VEQTYV3Vector place =
                                p[0] + (double(i) / n) * (p[1] - p[0]) + (double(j) / n) * (p[2] - p[0]);
                            // The clearance is negative inside the shape, so the sign is turned to
                            // get a depth.
                            deepest = std::max(deepest, -shape->GetClearance(place, true)->distance);
                        }
                    }
                    for (int i = 0; i < 3; ++i)
                        longest = std::max(longest, (p[i] - p[(i + 1) % 3]).Norm());
                }
                EXPECT_LE(deepest, 1.01 * tolerance);
                EXPECT_LE(longest, edgeLength > 0.0 ? 1.0001 * edgeLength : shape->GetDiameter());
                // Without an edge limit the worst place must use at least 0.3 of the tolerance,
                // for example 0.003 of 0.01. A limit may force smaller triangles, so the check is
                // then dropped.
                EXPECT_TRUE(deepest > 0.3 * tolerance || edgeLength > 0.0) << "finer than needed";
            }
        }
    }
}

/// The finest circles keep this tolerance, but the triangles between them don't.
TEST_F(Triangulation, EndsWithTheFinestCircles) {
    // The 720 chords of a circle of radius 1 sink by 1 - cos(pi / 720), about 9.5e-6, just under
    // the tolerance asked for. They are about 0.0087 long, so the limit of 0.02 asks for nothing
    // finer.
    for (const double edgeLength : {0.0, 0.02}) {
        const auto sphere = Make<VEQDynSphere>(1.0);
        VEQDynTriangulationOp op(allocator, creator, *sphere);
        op.SetTolerance(1e-5);
        op.SetMaxEdgeLength(edgeLength);
        op.SetStrict(true);
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        // Run succeeds although the tolerance can't be kept, and the op then reports the larger
        // one. Callers who need the exact value have to read it back.
        EXPECT_GT(op.GetTolerance(), 1e-5);
        EXPECT_LT(op.GetTolerance(), 5e-5);
    }
}

/// Without a limit for the edges, wires and sheets get no more vertices than a ball.
TEST_F(Triangulation, OfWiresAndSheetsIsSmall) {
    // Cells as long as the shortest side, 0.2, would cut the wire of length 2e5 into a million
    // layers, far beyond the number allowed below.
    const auto wire = Make<VEQDynBox>(0.1, 1e5, 0.1), sheet = Make<VEQDynBox>(1e3, 1e3, 0.01),
               rod = Make<VEQDynCylinder>(1e5, 1.0), rope = Make<VEQDynCapsule>(1e7, 5.0, 5.0);
    for (const VEQDynRef<VEQDynShape>& shape : {wire, sheet, rod, rope}) {
        VEQDynTriangulationOp op(allocator, creator, *shape);
        op.SetTolerance(1.0);
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        EXPECT_LT(op.GetResultMesh()->GetNbVertices(), 100000);
    }
}

TEST_F(Triangulation, RefusesWhatCannotBeDone) {
    const auto plane = Make<VEQDynPlane>(), cylinder = Make<VEQDynCylinder>(1.0, 1.0),
               box = Make<VEQDynBox>(1., 1., 1.), capsule = Make<VEQDynCapsule>(1.0, 1.0, 1.0),
               sphere = Make<VEQDynSphere>(1.0);
    // A plane has no end, so no finite mesh can cover it.
    EXPECT_EQ(VEQDynTriangulationOp(allocator, creator, *plane).Run(), TYVDynFailure);
    for (const VEQDynRef<VEQDynShape>& shape : {cylinder, box, capsule, sphere}) {
        // On a length of 1 these limits ask for 1e9 and 1e300 steps. The second number is far too
        // large for an int.
        for (const double edgeLength : {1e-9, 1e-300}) {
            VEQDynTriangulationOp tooFine(allocator, creator, *shape);
            tooFine.SetMaxEdgeLength(edgeLength);
            EXPECT_EQ(tooFine.Run(), TYVDynFailure);
            EXPECT_EQ(tooFine.GetResultMesh(), nullptr);
        }
    }
}

TEST_F(Triangulation, OfAMeshIsTheMesh) {
    const auto box = Make<VEQDynBox>(1.0, 1.0, 1.0);
    VEQDynTriangulationOp first(allocator, creator, *box);
    first.Run();
    VEQDynTriangulationOp second(allocator, creator, *first.GetResultMesh());
    EXPECT_EQ(second.Run(), TYVDynSuccess);
    // Compares pointers: a mesh is handed on as it is, not copied.
    EXPECT_EQ(second.GetResultMesh(), first.GetResultMesh());
}

TEST_F(Triangulation, StaysWithTheShapeUntilItChanges) {
    // Made without the helper, which returns a reference to the base type, while SetRadius below
    // needs the sphere itself.
    const auto sphere = VEQDynRef<VEQDynSphere>::Adopt(new (allocator) VEQDynSphere(allocator, 2.0));
    VEQDynMesh* coarse = sphere->ComputeTriangulation(0.1, &creator);
    ASSERT_TRUE(coarse);
    EXPECT_EQ(sphere->GetMetaData().GetMesh(), coarse);
    // Read now, because the next call may replace the mesh that this pointer refers to.
    const int nbCoarse = coarse->GetNbVertices();
    // A negative tolerance leaves the choice to the shape, which here takes a much finer mesh than
    // 0.1 gives.
    EXPECT_GT(sphere->ComputeTriangulation(-1.0)->GetNbVertices(), 2 * nbCoarse);
    sphere->SetRadius(1.0);
    // The kept mesh would no longer match the new radius, so the change has to drop it.
    EXPECT_EQ(sphere->GetMetaData().GetMesh(), nullptr);

    const auto box = Make<VEQDynBox>(1.0, 2.0, 3.0);
    // Just the corners, unlike the 24 vertices that the op estimates by default for the same box.
    EXPECT_EQ(box->ComputeTriangulation(-1.0)->GetNbVertices(), 8);
    EXPECT_EQ(Make<VEQDynPlane>()->ComputeTriangulation(-1.0), nullptr);
}

}  // namespace
