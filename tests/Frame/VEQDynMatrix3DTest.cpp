/*
 * Checks a grid of unit cells into which spheres write a value and which reports its largest value
 * and the cell holding it. An update returns the number of cells it changed and a reach around the
 * centre. Results are compared with a plain search over every cell, for grids of various shapes.
 */
#include "Frame/VEQDynMatrix3D.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "Frame/VEQDynRef.h"
#include "tests/CountingAllocator.h"

namespace {

VEQDynRef<VEQDynMatrix3D> MakeGrid(VEQMemAllocator& allocator, int nx, int ny, int nz) {
    return VEQDynRef<VEQDynMatrix3D>::Adopt(new (allocator) VEQDynMatrix3D(allocator, nx, ny, nz));
}

TEST(Grid, ASmallSphereTouchesOneCell) {
    CountingAllocator allocator;
    const auto grid = MakeGrid(allocator, 8, 8, 8);
    double reach;
    EXPECT_EQ(grid->UpdateSphereCells(2, 2, 2, 0.4, 5, &reach), 1);
    EXPECT_EQ((*grid)(2, 2, 2), 5u);
    // Cell (2, 2, 2) extends half a unit to each side of the centre, so its farthest corner lies
    // at √(3 * 0.25) = √0.75.
    EXPECT_DOUBLE_EQ(reach, std::sqrt(0.75));
    // The cell already holds 5, so nothing changes and the reach is just the radius.
    EXPECT_EQ(grid->UpdateSphereCells(2, 2, 2, 0.4, 5, &reach), 0);
    EXPECT_EQ(reach, 0.4);
    EXPECT_EQ(grid->UpdateSphereCells(-20, 2, 2, 3, 5, &reach), 0);
}

TEST(Grid, AgreesWithASearchOfEveryCell) {
    CountingAllocator allocator;
    std::mt19937 random(3);
    const int sizes[][3] = {{8, 8, 8}, {2, 2, 2}, {1, 3, 5}, {7, 4, 10}, {16, 5, 4}};
    for (const auto& [nx, ny, nz] : sizes) {
        const auto grid = MakeGrid(allocator, nx, ny, nz);
        for (int round = 0; round < 200; ++round) {
            const auto along = [&](int n) { return std::uniform_real_distribution<double>(-2, n + 1)(random); };
            // Centres range from 2 below the grid to 1 beyond its size, so spheres also overlap
            // the border. The radius lies between 0 and 7.
            const double x = along(nx), y = along(ny), z = along(nz), radius = along(4) + 2;
            // With only four values, many cells already hold the new one, which tests that
            // unchanged cells are not counted.
            const std::uint32_t value = random() % 4;
            // Distance along one axis from the centre to the nearest point of a cell: 1.2 gives
            // 0.7, and 0.3 gives 0 because the centre is within the cell's extent.
            const auto near = [](double d) { return std::max(std::abs(d) - 0.5, 0.0); };
            int nbChanged = 0;
            for (int i = 0; i < nx; ++i) {
                for (int j = 0; j < ny; ++j) {
                    for (int k = 0; k < nz; ++k) {
                        // The expected count must be taken before the update, since it compares
                        // the old contents with the new value.
                        nbChanged +=
                            std::hypot(near(x - i), near(y - j), near(z - k)) < radius && (*grid)(i, j, k) != value;
                    }
                }
            }
            double reach;
            ASSERT_EQ(grid->UpdateSphereCells(x, y, z, radius, value, &reach), nbChanged);
            std::uint32_t largest = 0;
            for (int i = 0; i < nx; ++i) {
                for (int j = 0; j < ny; ++j) {
                    for (int k = 0; k < nz; ++k)
                        largest = std::max(largest, (*grid)(i, j, k));
                }
            }
            int i, j, k;
            ASSERT_EQ(grid->FindMaximumCell(&i, &j, &k), largest);
            // Several cells may share the maximum, so the test asks only that the reported cell
            // holds it, not which one it is.
            ASSERT_EQ((*grid)(i, j, k), largest);
        }
    }
}

TEST(Grid, OfEqualMaximaTheFirstBlockWins) {
    CountingAllocator allocator;
    const auto grid = MakeGrid(allocator, 8, 8, 8);
    double reach;
    grid->UpdateSphereCells(5, 1, 7, 0.4, 9, &reach);
    grid->UpdateSphereCells(5, 6, 0, 0.4, 9, &reach);
    int i, j, k;
    EXPECT_EQ(grid->FindMaximumCell(&i, &j, &k), 9u);
    // Both cells have i = 5. The winner comes first along the second index, although the other is
    // first along the third.
    EXPECT_EQ((std::array{i, j, k}), (std::array{5, 1, 7}));
}

TEST(Grid, HasNoCellsWithoutMemoryForThem) {
    CountingAllocator allocator;
    // One allocation succeeds, for the grid object itself, and the one for its cells fails. The
    // grid then has size 0 and a maximum of 0.
    allocator.FailAfter(1);
    const auto grid = MakeGrid(allocator, 8, 8, 8);
    int i, j, k;
    EXPECT_EQ(grid->GetSize(0), 0);
    EXPECT_EQ(grid->FindMaximumCell(&i, &j, &k), 0u);
    allocator.FailAfter(-1);
    // The product 2^90 does not fit into 64 bits. It must end in an empty grid rather than wrap
    // round to a small block.
    const auto huge = MakeGrid(allocator, 1 << 30, 1 << 30, 1 << 30);
    EXPECT_EQ(huge->GetSize(0), 0);
}

}  // namespace
