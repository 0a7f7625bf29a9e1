#pragma once

#include <span>
#include <vector>

#include "Shapes/Queries/VEQDynAABB.h"

/// Boxes around the parts of something, one inside the other, in its frame: who comes near asks only the parts there.
class PartBoxes {
public:
    /// A part with an empty box may be anywhere.
    explicit PartBoxes(std::span<const VEQDynAABB> parts);

    /// Around all parts; empty if some may be anywhere.
    const VEQDynAABB& GetWhole() const { return whole_; }
    /// Appends the parts whose boxes meet this one, in their order.
    void FindNear(const VEQDynAABB& box, std::vector<int>& parts) const;

private:
    struct Node {
        VEQDynAABB box;
        int next;  // node after the subtree
        int part;  // −1: it holds others
    };

    void Build(std::span<int> parts, std::span<const VEQDynAABB> boxes);

    std::vector<Node> nodes_;  // in depth-first order
    std::vector<int> anywhere_;
    VEQDynAABB whole_;
};
