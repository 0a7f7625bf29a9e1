#include "GeometryOps/VEQDynMeshOcTreeMapper.h"

#include <algorithm>
#include <optional>

#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Cells from `first` up to, not including, `last`. Cell i lies between i and i + 1.
struct Block {
    int first[3], last[3];
};

/// Triangle in grid coordinates, with the directions that can separate it from a box along the axes: its normal and the
/// products of edges (T. Akenine-Möller, Fast 3D triangle-box overlap testing, 2001).
class GridTriangle {
public:
    explicit GridTriangle(const VEQTYV3Vector (&p)[3]) : corners_(p) {
        const VEQTYV3Vector edges[] = {p[1] - p[0], p[2] - p[1], p[0] - p[2]};
        AddDirection(Cross(edges[0], edges[1]));
        for (const VEQTYV3Vector& e : edges) {
            AddDirection({0, -e.z, e.y});
            AddDirection({e.z, 0, -e.x});
            AddDirection({-e.y, e.x, 0});
        }
    }

    /// For blocks within the triangle's own box.
    bool Touches(const Block& block) const {
        const VEQTYV3Vector low(block.first[0], block.first[1], block.first[2]);
        const VEQTYV3Vector high(block.last[0], block.last[1], block.last[2]);
        const VEQTYV3Vector centre = (low + high) / 2.0, half = (high - low) / 2.0;
        return std::ranges::all_of(directions_, [&](const Direction& d) {
            const double reach =
                std::abs(d.axis.x) * half.x + std::abs(d.axis.y) * half.y + std::abs(d.axis.z) * half.z;
            const double middle = Dot(d.axis, centre);
            return middle - reach <= d.max && middle + reach >= d.min;
        });
    }

private:
    struct Direction {
        VEQTYV3Vector axis;
        double min, max;  // of the triangle
    };
    void AddDirection(const VEQTYV3Vector& axis) {
        const auto [min, max] = std::minmax({Dot(axis, corners_[0]), Dot(axis, corners_[1]), Dot(axis, corners_[2])});
        const double margin = 1e-9 * axis.Norm();  // a triangle between two cells touches both
        directions_[nbDirections_++] = {axis, min - margin, max + margin};
    }

    const VEQTYV3Vector (&corners_)[3];
    Direction directions_[10];
    int nbDirections_ = 0;
};

/// Halves the block along its longest side until the parts that the triangle touches are single cells.
void Mark(const GridTriangle& triangle, const Block& block, VEQDynMatrix3D& cells) {
    if (!triangle.Touches(block)) return;
    const auto getLength = [&](int axis) { return block.last[axis] - block.first[axis]; };
    const int axis = std::max({0, 1, 2}, [&](int a, int b) { return getLength(a) < getLength(b); });
    if (getLength(axis) == 1) {
        cells(block.first[0], block.first[1], block.first[2]) = 1;
        return;
    }
    Block lower = block, upper = block;
    lower.last[axis] = upper.first[axis] = block.first[axis] + getLength(axis) / 2;
    Mark(triangle, lower, cells);
    Mark(triangle, upper, cells);
}

/// Cells that the box of a triangle touches; nothing outside the grid.
std::optional<Block> FindBlock(const VEQTYV3Vector (&corners)[3], int size) {
    Block block;
    for (int axis = 0; axis < 3; ++axis) {
        const auto [min, max] = std::minmax({corners[0][axis], corners[1][axis], corners[2][axis]});
        if (!(max >= 0.0 && min <= size)) return {};
        block.first[axis] = static_cast<int>(std::clamp(std::ceil(min - 1e-9) - 1.0, 0.0, size - 1.0));
        block.last[axis] = static_cast<int>(std::clamp(std::floor(max + 1e-9) + 1.0, 1.0, 1.0 * size));
    }
    return block;
}

}  // namespace

VEQDynRef<VEQDynMatrix3D> VEQDynMeshOcTreeMapper::Build(VEQMemAllocator& allocator) const {
    auto cells = VEQDynRef<VEQDynMatrix3D>::Adopt(new (allocator) VEQDynMatrix3D(allocator, size_, size_, size_));
    if (!cells || cells->GetSize(0) == 0) return {};
    const double scale = size_ / (2.0 * halfSize_);
    for (VEQDynPolyMeshTriangleCursor t(mesh_.GetPolyMesh()); !t.IsEnd(); t.Next()) {
        VEQTYV3Vector corners[3];
        if (mesh_.GetTriangleCorners(t.index, corners) != TYVDynSuccess) continue;
        for (VEQTYV3Vector& corner : corners)
            corner = (toCube_ * VEQTYV3Point(corner) + VEQTYV3Vector(halfSize_, halfSize_, halfSize_)) * scale;
        if (const auto block = FindBlock(corners, size_)) Mark(GridTriangle(corners), *block, *cells);
    }
    return cells;
}
