#pragma once

#include <array>
#include <cstdint>

#include "Frame/VEQDynAddRefClass.h"

/// Dense grid of unsigned numbers for the decomposition of shapes into spheres. Cell (i, j, k) is the unit cube centred
/// on the point (i, j, k) of grid coordinates. The largest number is found through the largest of each of 4×4×4 blocks,
/// of which only those that have changed are searched again.
class VEQDynMatrix3D final : public VEQDynAddRefClass {
public:
    /// All cells are 0. The grid has no cells when there is no memory for them.
    VEQDynMatrix3D(VEQMemAllocator& allocator, int nx, int ny, int nz);

    /// Number of cells along axis 0, 1 or 2.
    int GetSize(int axis) const { return size_[axis]; }
    std::uint32_t operator()(int i, int j, int k) const { return cells_[GetIndex(i, j, k)]; }
    /// After writing to cells, tell `InvalidateCoarseCells` where.
    std::uint32_t& operator()(int i, int j, int k) { return cells_[GetIndex(i, j, k)]; }

    /// Writes a value into every cell whose cube comes within the radius of a point. Returns how many cells changed;
    /// `reach` is the distance from the point to the farthest corner of these, at least the radius.
    int UpdateSphereCells(double x, double y, double z, double radius, std::uint32_t value, double* reach);

    /// The largest value and its cell, of equal ones the first in order of blocks and of cells within a block.
    std::uint32_t FindMaximumCell(int* i, int* j, int* k);

    /// Tells that cells from (i0, j0, k0) to (i1, j1, k1) have changed.
    void InvalidateCoarseCells(int i0, int i1, int j0, int j1, int k0, int k1);

private:
    static constexpr int blocksPerAxis = 4;
    struct Maximum {
        std::uint32_t value = 0;
        int cell[3] = {0, 0, 0};
        bool isCurrent = false;
    };

    ~VEQDynMatrix3D() override { GetMemAllocator().FreeMemory(cells_); }
    std::size_t GetIndex(int i, int j, int k) const {
        return (static_cast<std::size_t>(size_[1]) * i + j) * size_[2] + k;
    }
    /// First cell of a block along an axis; cell i belongs to block 4 i / n.
    int GetBlockStart(int axis, int block) const;
    Maximum SearchBlock(int bx, int by, int bz) const;

    int size_[3];
    std::uint32_t* cells_;
    std::array<Maximum, blocksPerAxis * blocksPerAxis * blocksPerAxis> maxima_;  // bz runs fastest
};
