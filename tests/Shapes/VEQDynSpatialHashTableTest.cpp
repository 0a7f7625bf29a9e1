#include "Shapes/Queries/VEQDynSpatialHashTable.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <random>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<int> Find(const VEQDynSpatialHashTable& table, const VEQTYV3Vector& point) {
    VEQTYVArray<int> items;
    table.Query(point, items);
    return {items.begin(), items.end()};
}

TEST(SpatialHash, FindsExactlyTheItemsOfTheCell) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> coordinate(-4, 4);
    const auto point = [&] { return VEQTYV3Vector(coordinate(random), coordinate(random), coordinate(random)); };
    VEQDynSpatialHashTable table(17);  // so few that every bucket serves many cells
    table.SetInverseCellSize(2.0);
    constexpr double margin = 0.3;
    for (int stamp = -1; stamp < 3; ++stamp) {
        std::vector<std::array<VEQTYV3Vector, 3>> triangles;
        for (int i = 0; i < 100; ++i) {
            const VEQTYV3Vector a = point();
            triangles.push_back({a, a + point() * 0.2, a + point() * 0.2});
            table.Insert(i, triangles.back(), margin, stamp);
        }
        for (int i = 0; i < 300; ++i) {
            const VEQTYV3Vector p = point();
            std::vector<int> expected;
            for (int t = 0; t < 100; ++t) {
                bool overlaps = true;
                for (int axis = 0; axis < 3; ++axis) {
                    const auto& [a, b, c] = triangles[static_cast<std::size_t>(t)];
                    const double low = std::min({a[axis], b[axis], c[axis]}) - margin;
                    const double high = std::max({a[axis], b[axis], c[axis]}) + margin;
                    const double cell = std::floor(2 * p[axis]);
                    overlaps = overlaps && std::floor(2 * low) <= cell && cell <= std::floor(2 * high);
                }
                if (overlaps) expected.push_back(t);
            }
            ASSERT_THAT(Find(table, p), testing::ElementsAreArray(expected));
        }
    }
}

TEST(SpatialHash, ForgetsLargeItemsWithTheirStamp) {
    VEQDynSpatialHashTable table(10);
    table.Insert(1, std::array{VEQTYV3Vector(0, 0, 0), VEQTYV3Vector(100, 100, 100)}, 0.0, 1);
    EXPECT_THAT(Find(table, {5, 5, 5}), ElementsAre(1));
    table.Insert(2, {0, 0, 0}, 0.0, 2);
    EXPECT_THAT(Find(table, {5, 5, 5}), IsEmpty());
}

TEST(SpatialHash, CellsBelowZeroAreNotMirrored) {
    VEQDynSpatialHashTable table(1);
    table.Insert(1, {-0.5, 0, 0}, 0.0, 0);
    table.Insert(2, {1.0, 0, 0}, 0.0, 0);
    EXPECT_THAT(Find(table, {0.5, 0, 0}), IsEmpty());
    EXPECT_THAT(Find(table, {-0.1, 0, 0}), ElementsAre(1));
    EXPECT_THAT(Find(table, {1.9, 0, 0}), ElementsAre(2));
}

TEST(SpatialHash, ANewStampForgetsWhatTheBucketHeld) {
    VEQDynSpatialHashTable table(1);
    for (int step = 0; step < 3; ++step) {
        table.Insert(10 * step, {0, 0, 0}, 0.0, step);
        table.Insert(10 * step + 1, {0, 0, 0}, 0.0, step);
        EXPECT_THAT(Find(table, {0, 0, 0}), ElementsAre(10 * step, 10 * step + 1));
    }
    table.RemoveAll();
    EXPECT_THAT(Find(table, {0, 0, 0}), IsEmpty());
}

TEST(SpatialHash, HugeItemsAreFoundEverywhereAndBadOnesNowhere) {
    VEQDynSpatialHashTable table(10);
    table.Insert(1, {0, 0, 0}, 1e12, 0);
    table.Insert(2, {std::numeric_limits<double>::quiet_NaN(), 0, 0}, 1.0, 0);
    table.Insert(3, {1e300, 0, 0}, 0.0, 0);
    EXPECT_THAT(Find(table, {5e11, -7, 3}), ElementsAre(1));
    EXPECT_THAT(Find(table, {1e299, 0, 0}), ElementsAre(3, 1));
    EXPECT_EQ(VEQDynSpatialHashTable(0).GetMaxCellCount(), -1);
    EXPECT_EQ(table.GetMaxCellCount(), 1);
}

}  // namespace
