#pragma once

#include <vector>

#include "Shapes/Queries/VEQDynBoxTree.h"

/// Box around a body, in its own frame.
struct BodyBox {
    VEQTYV3Vector min, max;

    VEQTYV3Vector GetCentre() const { return (min + max) * 0.5; }
    VEQTYV3Vector GetHalfExtents() const { return (max - min) * 0.5; }

    /// Places a triangle into the body's frame, until one axis shows that it lies beside the box by more than the
    /// reach.
    bool Place(const VEQDynBoxTree::Triangle& triangle, const VEQTYVTransformation& toBody, double reach,
               VEQTYV3Vector (&corners)[3]) const;
    /// Calls `visit(triangle)` for those in leaves that come near the box, until it returns false.
    template <class Visit>
    void VisitTriangles(const VEQDynBoxTree& tree, const VEQTYVTransformation& toBody, const double& reach,
                        Visit visit) const {
        const VEQTYV3Vector centre = GetCentre() - toBody.GetVector(), half = GetHalfExtents();
        VEQTYV3Vector from, to;
        for (int i = 0; i < 3; ++i) {
            const VEQTYV3Vector axis = toBody * tree.GetAxes().GetColumn(i);
            const double extent = std::abs(axis.x) * half.x + std::abs(axis.y) * half.y + std::abs(axis.z) * half.z;
            from[i] = Dot(centre, axis) - extent;
            to[i] = Dot(centre, axis) + extent;
        }
        tree.VisitAround(from, to, reach, visit);
    }
};

/// The triangles of a mesh around a body, a little farther than it reaches. They serve until it has moved that far.
class NearTriangles {
public:
    struct Item {
        VEQDynBoxTree::Triangle triangle;
        VEQTYV3Vector apart;  // frame of the body: unit direction along which it was beyond the triangle; zero for none
    };
    /// In the tree's order. Some of them may lie beyond the reach.
    std::vector<Item>& Find(const VEQDynBoxTree& tree, const BodyBox& box, const VEQTYVTransformation& toBody,
                            double reach);

private:
    bool Cover(const VEQDynBoxTree& tree, const BodyBox& box, const VEQTYVTransformation& toBody, double reach) const;

    Revision tree_;
    BodyBox box_;
    VEQTYVTransformation toBody_;
    double reach_ = -1.0;
    std::vector<Item> items_;
};
