#include "Frame/VEQDynMatrix3D.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

/// Range of cells that a sphere can touch along one axis.
struct CellRange {
    int first;
    int last;
    CellRange(double centre, double radius, int size)
        : first(static_cast<int>(std::clamp<double>(centre - radius, 0, size))),
          last(static_cast<int>(std::clamp<double>(std::ceil(centre + radius), -1, size - 1))) {}
};

}  // namespace

VEQDynMatrix3D::VEQDynMatrix3D(VEQMemAllocator& allocator, int nx, int ny, int nz)
    : VEQDynAddRefClass(allocator), size_{std::max(nx, 0), std::max(ny, 0), std::max(nz, 0)}, cells_(nullptr) {
    constexpr std::size_t most = std::numeric_limits<std::ptrdiff_t>::max() / sizeof(std::uint32_t);
    const std::size_t plane = static_cast<std::size_t>(size_[1]) * size_[2];
    const std::size_t length = size_[0];
    if (plane > 0 && length > 0 && length <= most / plane) {
        const std::size_t bytes = length * plane * sizeof(std::uint32_t);
        cells_ = static_cast<std::uint32_t*>(allocator.TryAllocateMemory(bytes));
        if (cells_) std::memset(cells_, 0, bytes);
    }
    if (!cells_) std::fill(size_, size_ + 3, 0);
}

int VEQDynMatrix3D::GetBlockStart(int axis, int block) const {
    return static_cast<int>((static_cast<long long>(block) * size_[axis] + blocksPerAxis - 1) / blocksPerAxis);
}

int VEQDynMatrix3D::UpdateSphereCells(double x, double y, double z, double radius, std::uint32_t value, double* reach) {
    const CellRange rows(x, radius, size_[0]), columns(y, radius, size_[1]), layers(z, radius, size_[2]);
    // Squared distances along one axis from the centre to the near and to the far side of a cell.
    const auto near = [](double centre, int i) { return std::pow(std::max(std::abs(centre - i) - 0.5, 0.0), 2); };
    const auto far = [](double centre, int i) { return std::pow(std::abs(centre - i) + 0.5, 2); };

    int nbChanged = 0;
    double farthest = radius * radius;
    for (int i = rows.first; i <= rows.last; ++i) {
        for (int j = columns.first; j <= columns.last; ++j) {
            const double nearXY = near(x, i) + near(y, j), farXY = far(x, i) + far(y, j);
            for (int k = layers.first; k <= layers.last; ++k) {
                std::uint32_t& cell = (*this)(i, j, k);
                if (cell == value || !(nearXY + near(z, k) < radius * radius)) continue;
                cell = value;
                ++nbChanged;
                farthest = std::max(farthest, farXY + far(z, k));
            }
        }
    }
    InvalidateCoarseCells(rows.first, rows.last, columns.first, columns.last, layers.first, layers.last);
    *reach = nbChanged > 0 ? std::sqrt(farthest) : radius;
    return nbChanged;
}

void VEQDynMatrix3D::InvalidateCoarseCells(int i0, int i1, int j0, int j1, int k0, int k1) {
    const int first[3] = {i0, j0, k0}, last[3] = {i1, j1, k1};
    int from[3], to[3];
    for (int axis = 0; axis < 3; ++axis) {
        const int lowest = std::max(first[axis], 0), highest = std::min(last[axis], size_[axis] - 1);
        if (lowest > highest) return;
        const auto blockOf = [&](int i) {
            return static_cast<int>(static_cast<long long>(blocksPerAxis) * i / size_[axis]);
        };
        from[axis] = blockOf(lowest);
        to[axis] = blockOf(highest);
    }
    for (int bx = from[0]; bx <= to[0]; ++bx) {
        for (int by = from[1]; by <= to[1]; ++by) {
            for (int bz = from[2]; bz <= to[2]; ++bz)
                maxima_[(bx * blocksPerAxis + by) * blocksPerAxis + bz].isCurrent = false;
        }
    }
}

VEQDynMatrix3D::Maximum VEQDynMatrix3D::SearchBlock(int bx, int by, int bz) const {
    Maximum maximum;
    maximum.isCurrent = true;
    for (int i = GetBlockStart(0, bx); i < GetBlockStart(0, bx + 1); ++i) {
        for (int j = GetBlockStart(1, by); j < GetBlockStart(1, by + 1); ++j) {
            for (int k = GetBlockStart(2, bz); k < GetBlockStart(2, bz + 1); ++k) {
                const std::uint32_t value = (*this)(i, j, k);
                if (value > maximum.value) maximum = {value, {i, j, k}, true};
            }
        }
    }
    return maximum;
}

std::uint32_t VEQDynMatrix3D::FindMaximumCell(int* i, int* j, int* k) {
    Maximum largest;  // all cells 0: the first one
    std::size_t block = 0;
    for (int bx = 0; bx < blocksPerAxis; ++bx) {
        for (int by = 0; by < blocksPerAxis; ++by) {
            for (int bz = 0; bz < blocksPerAxis; ++bz, ++block) {
                if (!maxima_[block].isCurrent) maxima_[block] = SearchBlock(bx, by, bz);
                if (maxima_[block].value > largest.value) largest = maxima_[block];
            }
        }
    }
    *i = largest.cell[0];
    *j = largest.cell[1];
    *k = largest.cell[2];
    return largest.value;
}
