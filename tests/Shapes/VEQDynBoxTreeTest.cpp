/*
 * Checks the tree of boxes that a mesh builds over its triangles. One helper walks all nodes and
 * verifies containment, the layout of the nodes and that each triangle sits in exactly one leaf;
 * tests run it on ordinary, tiny, distant and degenerate meshes. Others look at depth, tightness,
 * unusable triangles and rebuilding after an edit.
 */
#include "Shapes/Queries/VEQDynBoxTree.h"

#include <gtest/gtest.h>

#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

/// Whether every box holds its triangles, and every node its children's triangles and no others.
void ExpectSound(const VEQDynBoxTree& tree, int nbTriangles) {
    ASSERT_FALSE(tree.IsEmpty());
    EXPECT_EQ(tree.GetTriangles(0).size(), static_cast<std::size_t>(nbTriangles));
    EXPECT_EQ(tree.GetNext(0), tree.GetNbNodes());

    std::vector<int> isHeld(static_cast<std::size_t>(nbTriangles));
    for (std::size_t i = 0; i < tree.GetNbNodes(); ++i) {
        const VEQDynBoxTree::Box box = tree.GetBox(i);
        const VEQTYVTransformation toBox = box.placement.Inverse();
        const auto triangles = tree.GetTriangles(i);
        for (const VEQDynBoxTree::Triangle& triangle : triangles) {
            // Corners are compared in the box's own frame and without tolerance, so the boxes
            // themselves have to allow for rounding.
            for (const VEQTYV3Vector& corner : triangle.corners) {
                const VEQTYV3Vector p = toBox * VEQTYV3Point(corner);
                for (int axis = 0; axis < 3; ++axis)
                    ASSERT_LE(std::abs(p[axis]), box.halfExtents[axis]);
            }
            if (tree.IsLeaf(i)) ++isHeld[static_cast<std::size_t>(triangle.index)];
        }
        if (tree.IsLeaf(i)) {
            EXPECT_LE(triangles.size(), static_cast<std::size_t>(VEQDynBoxTree::leafSize));
            continue;
        }
        // Nodes lie in depth-first order: the first child follows its parent, and GetNext skips a
        // whole subtree to reach the second. The children's triangles split the parent's range in
        // two, without gap or overlap.
        const auto first = tree.GetTriangles(i + 1), second = tree.GetTriangles(tree.GetNext(i + 1));
        EXPECT_EQ(first.begin(), triangles.begin());
        EXPECT_EQ(second.begin(), first.end());
        EXPECT_EQ(first.size() + second.size(), triangles.size());
        EXPECT_EQ(tree.GetNext(tree.GetNext(i + 1)), tree.GetNext(i));
    }
    for (const int count : isHeld)
        ASSERT_EQ(count, 1);
}

TEST(BoxTree, HoldsEveryTriangleInsideItsBoxes) {
    CountingAllocator allocator;
    TestMesh farAway = TestMesh::Torus(2, 1, 5000);
    for (VEQTYV3Vector& vertex : farAway.vertices)
        vertex += VEQTYV3Vector(1e5, -2e5, 3e5);
    for (const TestMesh& source : {TestMesh::Box(1, 2, 3), TestMesh::Sphere(1, 3000), TestMesh::Comb(50),
                                   TestMesh::Terrain(1e-6, 1e-9, 2000), farAway}) {
        const auto mesh = source.Make(allocator);
        ExpectSound(*mesh->GetBoxTree(), mesh->GetNbTriangles());
    }
}

TEST(BoxTree, StaysShallowWhateverTheMesh) {
    // Each triangle is half as large as the one before, and lies half as far away.
    TestMesh spiral;
    double size = 1;
    // Cutting such a row at the middle of its length would split off about one triangle at a time
    // and go hundreds of levels deep. The last size, 2 to the power -899, is still a normal
    // double, but its square underflows to 0.
    for (int i = 0; i < 900; ++i, size /= 2)
        spiral.Append({{{size, 0, 0}, {1.5 * size, 0, 0}, {size, size / 2, 0}}, {{0, 1, 2}}});
    TestMesh pile;
    // Identical triangles cannot be parted by position, so they have to be divided by number;
    // halving 5000 takes about 13 levels.
    for (int i = 0; i < 5000; ++i)
        pile.Append({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}});
    CountingAllocator allocator;
    for (const TestMesh& source : {spiral, pile}) {
        const auto mesh = source.Make(allocator);
        ExpectSound(*mesh->GetBoxTree(), mesh->GetNbTriangles());
        EXPECT_LT(mesh->GetBoxTree()->FindDepth(), 30);
    }
}

TEST(BoxTree, FitsAThinBlockHoweverItIsTurned) {
    VEQTYV3x3Matrix turn;
    turn.SetRotation({1, 2, 3}, 0.9);
    TestMesh block = TestMesh::Box(10, 1, 0.1);
    for (VEQTYV3Vector& vertex : block.vertices)
        vertex = turn * vertex;
    CountingAllocator allocator;
    const auto mesh = block.Make(allocator);
    const VEQTYV3Vector h = mesh->GetBoxTree()->GetBox(0).halfExtents;
    // The half extents 10, 1 and 0.1 multiply to 1 in whatever order the axes come, so a box that
    // did not turn with the block would be far too large.
    EXPECT_NEAR(h.x * h.y * h.z, 1, 0.01);
}

TEST(BoxTree, LeavesOutWhatHasNoPlace) {
    TestMesh broken = TestMesh::Box(1, 1, 1);
    broken.vertices.push_back({std::numeric_limits<double>::quiet_NaN(), 0, 0});
    broken.triangles.push_back({0, 1, 8});
    broken.triangles.push_back({0, 1, 99});
    broken.triangles.push_back({3, 3, 3});
    CountingAllocator allocator;
    const auto mesh = broken.Make(allocator);
    // The box has 12 triangles on vertices 0 to 7. Those using the NaN vertex 8 or the absent 99
    // are dropped, while 3, 3, 3 has a place, though no area, and makes 13.
    EXPECT_EQ(mesh->GetBoxTree()->GetTriangles().size(), 13u);
    EXPECT_TRUE(TestMesh({{{0, 0, 0}}, {}}).Make(allocator)->GetBoxTree()->IsEmpty());
}

TEST(BoxTree, FollowsAnEdit) {
    CountingAllocator allocator;
    const auto mesh = TestMesh::Box(1, 1, 1).Make(allocator);
    // Asking before the edit makes sure a tree of the old triangles exists, so a stale one would
    // show up below.
    EXPECT_EQ(mesh->GetBoxTree()->GetTriangles().size(), 12u);
    mesh->GetPolyMesh().RemoveTriangle(4);
    mesh->BuildAdjacencyMaps();
    EXPECT_EQ(mesh->GetBoxTree()->GetTriangles().size(), 11u);
}

}  // namespace
