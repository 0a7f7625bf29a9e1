/*
 * Checks that the operation leaves its box tree on the mesh itself, first over a chosen set of
 * triangles and then over the whole mesh with boxes turned into a given frame.
 */
#include "GeometryOps/Bounds/VEQDynBoundingTreeOp.h"

#include <gmock/gmock.h>

#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

TEST(BoundingTreeOp, BoundsAPartOfAMesh) {
    CountingAllocator allocator;
    const auto mesh = TestMesh::Sphere(1, 1000).Make(allocator);
    const auto part =
        VEQDynRef<VEQDynSubMesh>::Adopt(new (allocator) VEQDynSubMesh(allocator, *mesh, std::vector{7, 5, 800}));
    EXPECT_EQ(VEQDynBoundingTreeOp(allocator, *mesh, part.Get()).Run(), TYVDynSuccess);
    std::vector<int> triangles;
    for (const VEQDynBoxTree::Triangle& triangle : mesh->GetBoxTree()->GetTriangles())
        triangles.push_back(triangle.index);
    EXPECT_THAT(triangles, testing::UnorderedElementsAre(5, 7, 800));

    // Neither index stands for a triangle of the sphere, so the run has to fail, and the tree of
    // three triangles from the run before must still be on the mesh.
    const auto nothing =
        VEQDynRef<VEQDynSubMesh>::Adopt(new (allocator) VEQDynSubMesh(allocator, *mesh, std::vector{-1, 5000}));
    EXPECT_EQ(VEQDynBoundingTreeOp(allocator, *mesh, nothing.Get()).Run(), TYVDynFailure);
    EXPECT_EQ(mesh->GetBoxTree()->GetTriangles().size(), 3u);
}

TEST(BoundingTreeOp, AlignsAllBoxesWithAFrame) {
    VEQTYV3x3Matrix turn;
    turn.SetRotation({1, 1, 0}, 0.5);
    CountingAllocator allocator;
    const auto mesh = TestMesh::Torus(2, 1, 1000).Make(allocator);
    VEQDynBoundingTreeOp op(allocator, *mesh);
    op.SetTreeKind(VEQDynBoundingTreeOp::AlignedBoxes);
    op.SetPlacement({{1, 2, 3}, turn});
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    // The tree holds its axes in rows, the placement in columns. Row 0 is therefore compared with
    // column 0; row against row would ask for the opposite turn.
    EXPECT_LT((mesh->GetBoxTree()->GetAxes().GetRow(0) - turn.GetColumn(0)).Norm(), 1e-12);

    testing::internal::CaptureStdout();
    op.PrintInfo();
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::MatchesRegex("Info:\tDepth\t[0-9]+\tNbTNodes\t[0-9]+\tNbNodes\t[0-9]+\tEfficiency\t1\n"));
}

}  // namespace
