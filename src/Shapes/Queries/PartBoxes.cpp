/*
 * Builds a binary tree of boxes with one part in each leaf and finds the parts whose boxes meet a
 * given one. Nodes stand before their subtrees, and each knows the node after its subtree, so a
 * search runs through the array by index and jumps over what it misses. Parts without a usable box
 * stay outside the tree and are reported to every search.
 */
#include "Shapes/Queries/PartBoxes.h"

#include <algorithm>
#include <cmath>

namespace {

// Boxes that only touch meet as well.
bool Meet(const VEQDynAABB& a, const VEQDynAABB& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

}  // namespace

PartBoxes::PartBoxes(std::span<const VEQDynAABB> parts) {
    std::vector<int> placed;
    for (int i = 0; i < std::ssize(parts); ++i) {
        // An infinite box, or one whose squared size overflows, joins the empty ones.
        const bool hasPlace = !parts[i].IsEmpty() && std::isfinite((parts[i].max - parts[i].min).SquareNorm());
        (hasPlace ? placed : anywhere_).push_back(i);
    }
    // A tree with n leaves of one part has 2n − 1 nodes.
    nodes_.reserve(2 * placed.size());
    if (!placed.empty()) Build(placed, parts);
    if (!nodes_.empty() && anywhere_.empty()) whole_ = nodes_.front().box;
}

/// Halves their number along the axis on which they are spread out most.
void PartBoxes::Build(std::span<int> parts, std::span<const VEQDynAABB> boxes) {
    const std::size_t node = nodes_.size();
    VEQDynAABB box, middles;
    for (const int part : parts) {
        box.Add(boxes[part]);
        // Twice the middle; the factor does not change any comparison.
        middles.Add(boxes[part].min + boxes[part].max);
    }
    nodes_.push_back({box, 0, parts.size() == 1 ? parts.front() : -1});
    if (parts.size() > 1) {
        const VEQTYV3Vector size = middles.max - middles.min;
        const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        // Five parts become two and three. From two parts on neither side is empty, so the
        // recursion ends.
        const std::size_t half = parts.size() / 2;
        std::ranges::nth_element(parts, parts.begin() + static_cast<std::ptrdiff_t>(half), {},
                                 [&](int part) { return boxes[part].min[axis] + boxes[part].max[axis]; });
        Build(parts.first(half), boxes);
        Build(parts.subspan(half), boxes);
    }
    nodes_[node].next = nodes_.size();
}

void PartBoxes::FindNear(const VEQDynAABB& box, std::vector<int>& parts) const {
    const auto first = std::ssize(parts);
    parts.insert(parts.end(), anywhere_.begin(), anywhere_.end());
    for (std::size_t i = 0; i < nodes_.size();) {
        const bool isNear = Meet(nodes_[i].box, box);
        if (isNear && nodes_[i].part >= 0) parts.push_back(nodes_[i].part);
        i = isNear ? i + 1 : static_cast<std::size_t>(nodes_[i].next);
    }
    // The tree's order is spatial, hence the sorting; entries that the caller already had stay in
    // front, untouched.
    std::sort(parts.begin() + first, parts.end());
}
