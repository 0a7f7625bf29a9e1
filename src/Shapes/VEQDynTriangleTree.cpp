/*
 * Builds a binary tree of boxes over the triangles of a mesh. The constructor collects the usable
 * triangles and their common bounds, sorts them along a space-filling curve and cuts the sequence
 * into leaves of leafSize. BuildNode then fills boxes_ from the leaves up, in the node order that
 * the visits in the header follow. Positions are read only while building, so the boxes do not
 * follow a mesh that changes later.
 */
#include "Shapes/VEQDynTriangleTree.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "Shapes/VEQDynIPolyMesh.h"

namespace {

/// Spreads the lower 21 bits so that two free bits follow each.
std::uint64_t Spread(std::uint64_t x) {
    // Three values of 21 bits interleave into 63, which fits the result. The input 3, binary 11,
    // becomes 9, binary 1001.
    x &= 0x1fffff;
    x = (x | x << 32) & 0x1f00000000ffff;
    x = (x | x << 16) & 0x1f0000ff0000ff;
    x = (x | x << 8) & 0x100f00f00f00f00f;
    x = (x | x << 4) & 0x10c30c30c30c30c3;
    x = (x | x << 2) & 0x1249249249249249;
    return x;
}

VEQDynAABB GetBox(const VEQDynIPolyMesh& mesh, int t) {
    VEQDynAABB box;
    for (int k = 0; k < 3; ++k)
        box.Add(mesh.GetPosition(mesh.GetTriangles()[3 * static_cast<std::ptrdiff_t>(t) + k]));
    return box;
}

}  // namespace

VEQDynTriangleTree::VEQDynTriangleTree(const VEQDynIPolyMesh& mesh) {
    VEQDynAABB bounds;
    std::vector<std::pair<std::uint64_t, int>> order;
    order.reserve(static_cast<std::size_t>(mesh.GetNbTriangles()));
    for (VEQDynPolyMeshTriangleCursor t(mesh); !t.IsEnd(); t.Next()) {
        const int* v = mesh.GetTriangles() + 3 * static_cast<std::ptrdiff_t>(t.index);
        // One vertex that is not finite would spoil the bounds, and with them the codes of all
        // triangles.
        const bool isSound = std::all_of(
            v, v + 3, [&](int i) { return mesh.IsUsedVertex(i) && std::isfinite(mesh.GetPosition(i).SquareNorm()); });
        if (!isSound) continue;
        bounds.Add(GetBox(mesh, t.index));
        // The code stays 0 for now, as it needs the complete bounds.
        order.emplace_back(0, t.index);
    }
    // nbLeaves_ stays 0, which makes every visit return at once.
    if (order.empty()) return;

    // Neighbours on a Z-shaped curve through the box are neighbours in space.
    const VEQTYV3Vector size = bounds.max - bounds.min;
    // The longest side maps to the 21 bits that Spread keeps. The tiny lower limit prevents a
    // division by zero when all vertices coincide.
    const double scale = 0x1fffff / std::max({size.x, size.y, size.z, 1e-300});
    for (auto& [code, t] : order) {
        const VEQDynAABB box = GetBox(mesh, t);
        const VEQTYV3Vector place = ((box.min + box.max) * 0.5 - bounds.min) * scale;
        code = Spread(static_cast<std::uint64_t>(place.x)) << 2 | Spread(static_cast<std::uint64_t>(place.y)) << 1 |
               Spread(static_cast<std::uint64_t>(place.z));
    }
    // Equal codes fall back to the triangle index, so the order is always the same.
    std::sort(order.begin(), order.end());
    triangles_.reserve(order.size());
    for (const auto& [code, t] : order)
        triangles_.push_back(t);

    // Rounds up: 9 triangles give 3 leaves, the last with one triangle, and 2 * 3 - 1 = 5 boxes.
    nbLeaves_ = static_cast<int>((triangles_.size() + leafSize - 1) / leafSize);
    boxes_.resize(2 * static_cast<std::size_t>(nbLeaves_) - 1);
    BuildNode(mesh, {0, 0, nbLeaves_, 0.0});
}

VEQDynAABB VEQDynTriangleTree::BuildNode(const VEQDynIPolyMesh& mesh, const Range& range) {
    VEQDynAABB box;
    if (range.end - range.first == 1) {
        const int end = std::min(leafSize * range.end, static_cast<int>(triangles_.size()));
        for (int i = leafSize * range.first; i < end; ++i)
            box.Add(GetBox(mesh, triangles_[static_cast<std::size_t>(i)]));
    } else {
        const int middle = range.GetMiddle();
        box = BuildNode(mesh, {range.node + 1, range.first, middle, 0.0});
        // A left half of n leaves takes 2n - 1 nodes after its parent, so the right half starts at
        // node + 2n. With 3 leaves, the root's children are nodes 1 and 2, and node 2 has the
        // leaves 3 and 4.
        box.Add(BuildNode(mesh, {range.node + 2 * (middle - range.first), middle, range.end, 0.0}));
    }
    return boxes_[static_cast<std::size_t>(range.node)] = box;
}

double VEQDynTriangleTree::GetSquareDistance(const VEQDynAABB& box, const VEQTYV3Vector& p) {
    // The gap is zero between the two sides. For a box from 0 to 1 on each axis, the point (3,
    // 0.5, -1) has gaps 2, 0 and 1, so the result is 5. No triangle in the box can be nearer,
    // which lets a visit skip whole subtrees.
    const auto gap = [](double low, double high, double x) { return std::max({low - x, x - high, 0.0}); };
    return VEQTYV3Vector(gap(box.min.x, box.max.x, p.x), gap(box.min.y, box.max.y, p.y), gap(box.min.z, box.max.z, p.z))
        .SquareNorm();
}
