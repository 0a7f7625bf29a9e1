#include "Shapes/VEQDynHeightField.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>
#include <random>

#include "tests/CountingAllocator.h"

namespace {

using Node = VEQDynHeightField::Node;

TEST(HeightField, NumbersItsFeatures) {
    CountingAllocator allocator;
    const VEQDynHeightField field(allocator, 3, 3, 1, 1, nullptr);
    struct Case {
        int id;
        std::vector<Node> nodes;
    };
    const Case cases[] = {{9, {{2, 2}}},
                          {10, {{0, 0}, {0, 1}}},
                          {11, {{0, 0}, {1, 1}}},
                          {12, {{0, 0}, {1, 0}}},
                          {24, {{0, 2}, {1, 2}}},
                          {26, {{0, 0}, {1, 1}, {0, 1}}},
                          {34, {}},
                          {27, {{0, 0}, {1, 1}, {1, 0}}}};
    EXPECT_EQ(field.GetNbFeatures(), 33);
    for (const Case& c : cases) {
        Node nodes[3];
        ASSERT_EQ(field.GetVerticesById(c.id, nodes), static_cast<int>(c.nodes.size()));
        EXPECT_TRUE(std::equal(c.nodes.begin(), c.nodes.end(), nodes));
    }
}

TEST(HeightField, FindsEveryFeatureByItsNodes) {
    CountingAllocator allocator;
    const VEQDynHeightField field(allocator, 4, 6, 1, 1, nullptr);
    for (int id = 1; id <= field.GetNbFeatures(); ++id) {
        Node nodes[3];
        const int n = field.GetVerticesById(id, nodes);
        ASSERT_GT(n, 0);
        if (n == 2) {
            EXPECT_EQ(field.GetEdgeId(nodes[0], nodes[1]), id);
            EXPECT_EQ(field.GetEdgeId(nodes[1], nodes[0]), id);
        }
        if (n == 3) {
            EXPECT_EQ(field.GetTriangleId({nodes[2], nodes[0], nodes[1]}), id);
            // A point in the middle of the triangle finds it, too.
            VEQTYV3Point middle;
            for (const Node& node : nodes)
                middle = middle + field.GetNode(node.i, node.j) / 3.0;
            int i, j, iOfId, jOfId;
            bool upper, upperOfId;
            ASSERT_TRUE(field.GetCellIndex(middle.x, middle.y, i, j, upper, 0));
            ASSERT_TRUE(field.GetCellIndex(id, iOfId, jOfId, upperOfId));
            EXPECT_EQ(i, iOfId);
            EXPECT_EQ(j, jOfId);
            EXPECT_EQ(upper, upperOfId);
        }
    }
    EXPECT_EQ(field.GetEdgeId({0, 0}, {2, 0}), 0);
    EXPECT_EQ(field.GetEdgeId({0, 0}, {0, -1}), 0);
    EXPECT_EQ(field.GetEdgeId({1, 0}, {0, 1}), field.GetEdgeId({0, 0}, {1, 1}));
    EXPECT_EQ(field.GetTriangleId({{1, 0}, {0, 1}, {1, 1}}), 0);  // split the other way
    EXPECT_EQ(field.GetTriangleId({{3, 0}, {4, 0}, {4, 1}}), 0);
}

TEST(HeightField, InterpolatesOverItsTriangles) {
    CountingAllocator allocator;
    const double heights[] = {1, 2, 3, 4};
    const VEQDynHeightField field(allocator, 2, 2, 1, 1, heights);
    EXPECT_DOUBLE_EQ(field.InterpolateHeight(0, 0, 0), 2.5);
    EXPECT_DOUBLE_EQ(field.InterpolateHeight(0.5, -0.5, 0), 2.25);
    EXPECT_DOUBLE_EQ(field.InterpolateHeight(-0.5, 0.5, 0), 2.75);
    EXPECT_EQ(field.InterpolateHeight(1.1, 0, 0), 0);
    EXPECT_EQ(field.GetMinHeight(), 0);
    EXPECT_EQ(field.GetMaxHeight(), 4);
    EXPECT_TRUE(field.IsPointInside(0, 0, 2.3, 0.1));
    EXPECT_FALSE(field.IsPointInside(0, 0, 2.45, 0.1));

    // The surface is continuous, and the normal is that of the plane under the point.
    const double hills[] = {0, 1, 0, 2, -1, 3, 1, 0, 2, 5, 0, 1};
    const VEQDynHeightField terrain(allocator, 4, 3, 2, 3, hills);
    std::mt19937 random(3);
    std::uniform_real_distribution<double> x(-1.99, 1.99), y(-2.99, 2.99);
    for (int k = 0; k < 1000; ++k) {
        const double px = x(random), py = y(random), step = 1e-7;
        const double h = terrain.InterpolateHeight(px, py, 0);
        const VEQTYV3Vector normal = terrain.InterpolateNormal(px, py);
        EXPECT_NEAR(normal.Norm(), 1, 1e-14);
        EXPECT_GT(normal.z, 0);
        const double dx = terrain.InterpolateHeight(px + step, py, 0) - h,
                     dy = terrain.InterpolateHeight(px, py + step, 0) - h;
        EXPECT_LT(std::abs(dx) + std::abs(dy), 20 * step);
        int i, j, k0, k1;
        bool upper, upperThere;
        terrain.GetCellIndex(px, py, i, j, upper, 0);
        terrain.GetCellIndex(px + step, py + step, k0, k1, upperThere, 0);
        if (i == k0 && j == k1 && upper == upperThere) {
            EXPECT_NEAR(dx / step, -normal.x / normal.z, 1e-5);
        }
    }
}

TEST(HeightField, HolesLetPointsThrough) {
    CountingAllocator allocator;
    VEQDynHeightField field(allocator, 3, 3, 1, 1, nullptr);
    EXPECT_TRUE(field.IsCellDefined(5, 5));
    EXPECT_FALSE(field.RemoveCell(2, 0));
    EXPECT_TRUE(field.RemoveCell(0, 0));
    EXPECT_TRUE(field.RemoveCell(0, 0));
    EXPECT_EQ(field.GetNbRemovedCells(), 1);
    EXPECT_FALSE(field.IsCellDefined(5, 5));
    EXPECT_FALSE(field.IsPointOverField(-0.5, -0.5, 0.1));
    EXPECT_TRUE(field.IsPointOverField(-0.05, -0.5, 0.1));
    EXPECT_FALSE(field.IsPointOverField(-0.09, -0.09, 0.05));
    EXPECT_TRUE(field.IsPointOverField(-0.03, -0.03, 0.05));
    EXPECT_TRUE(field.IsPointOverField(1, 1, 0));  // on the far corner
    EXPECT_FALSE(field.IsPointOverField(-1, -1, 0));
}

TEST(HeightField, TakesThinGridsAndFarPoints) {
    CountingAllocator allocator;
    // Exactly as many heights as the counts say, so that a sanitizer sees a read behind them.
    const std::unique_ptr<double[]> column(new double[5]{1, 2, 3, 4, 5});
    const VEQDynHeightField field(allocator, 1, 5, 0, 2, column.get());
    EXPECT_EQ(field.GetNbNodesX(), 2);
    EXPECT_EQ(field.GetHalfSizeX(), 1);
    EXPECT_EQ(field.GetCellSizeY(), 1);
    EXPECT_EQ(field.GetHeight(1, 4), 5);
    EXPECT_DOUBLE_EQ(field.InterpolateHeight(0.3, 0.5, 0), 3.5);
    EXPECT_EQ(VEQDynHeightField(allocator, -3, 0, 1, 1, column.get()).GetHeight(1, 1), 0);

    const double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();
    for (const double x : {-1e300, -50.0, 1.0, 50.0, 1e300, infinity, nan}) {
        for (const double y : {-1e300, 2.0, 7.0, nan}) {
            for (const double tolerance : {0.0, 60.0, infinity}) {
                int i, j, i0, i1, j0, j1;
                bool upper;
                const double height = field.InterpolateHeight(x, y, tolerance);
                EXPECT_TRUE(height >= 0 && height <= 5);
                if (field.GetCellIndex(x, y, i, j, upper, tolerance)) {
                    EXPECT_TRUE(field.HasCell(i, j));
                }
                field.GetIndexRange(x, x, y, y, i0, i1, j0, j1);
                EXPECT_TRUE(i0 >= 0 && i1 < 2 && j0 >= 0 && j1 < 5);
                field.GetMaxHeight(i0, i1, j0, j1);
            }
        }
    }
    int i0, i1, j0, j1;
    field.GetIndexRange(30, 40, -40, -30, i0, i1, j0, j1);
    EXPECT_GT(i0, i1);
    EXPECT_GT(j0, j1);
}

TEST(HeightField, FollowsChangedHeights) {
    CountingAllocator allocator;
    VEQDynHeightField field(allocator, 2, 2, 1, 1, nullptr);
    field.SetHeight(1, 1, 7);
    VEQTYV3Vector min, max;
    field.GetLocalAABB(min, max);
    EXPECT_EQ(max, VEQTYV3Vector(1, 1, 7));
    field.SetHeight(1, 1, -2);
    field.GetLocalAABB(min, max);
    EXPECT_EQ(min, VEQTYV3Vector(-1, -1, -2));
    EXPECT_EQ(max, VEQTYV3Vector(1, 1, 0));
}

}  // namespace
