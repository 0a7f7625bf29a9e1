#include "Collision/NearTriangles.h"

#include <algorithm>
#include <cmath>

bool BodyBox::Place(const VEQDynBoxTree::Triangle& triangle, const VEQTYVTransformation& toBody, double reach,
                    VEQTYV3Vector (&corners)[3]) const {
    for (int i = 0; i < 3; ++i) {  // most triangles are beside it on the first axis
        const VEQTYV3Vector row = toBody.GetMatrix().GetRow(i);
        const double origin = toBody.GetVector()[i];
        const double p = Dot(row, triangle.corners[0]) + origin, q = Dot(row, triangle.corners[1]) + origin,
                     r = Dot(row, triangle.corners[2]) + origin;
        if (std::min(std::min(p, q), r) > max[i] + reach || std::max(std::max(p, q), r) < min[i] - reach) return false;
        corners[0][i] = p, corners[1][i] = q, corners[2][i] = r;
    }
    return true;
}

std::vector<NearTriangles::Item>& NearTriangles::Find(const VEQDynBoxTree& tree, const BodyBox& box,
                                                      const VEQTYVTransformation& toBody, double reach) {
    constexpr double margin = 0.1;  // as a share of the body's size: few triangles more, for many steps
    if (Cover(tree, box, toBody, reach)) return items_;
    tree_ = tree.GetRevision();
    box_ = box;
    toBody_ = toBody;
    reach_ = reach + margin * box.GetHalfExtents().Norm();
    items_.clear();
    box.VisitTriangles(tree, toBody, reach_, [&](const VEQDynBoxTree::Triangle& triangle) {
        VEQTYV3Vector corners[3];
        if (box.Place(triangle, toBody, reach_, corners)) items_.push_back({triangle, {}});
        return true;
    });
    return items_;
}

/// Whether no point of the body's box has moved, against the mesh, farther than there was room.
bool NearTriangles::Cover(const VEQDynBoxTree& tree, const BodyBox& box, const VEQTYVTransformation& toBody,
                          double reach) const {
    if (reach_ < reach || tree_ != tree.GetRevision()) return false;
    VEQTYV3Vector farthest;
    for (int i = 0; i < 3; ++i) {
        if (box.min[i] < box_.min[i] || box.max[i] > box_.max[i]) return false;
        farthest[i] = std::max(std::abs(box.min[i]), std::abs(box.max[i]));
    }
    const VEQTYV3x3Matrix &before = toBody_.GetMatrix(), &now = toBody.GetMatrix();
    const VEQTYV3Vector shift = now.MultTranspose(toBody.GetVector()) - before.MultTranspose(toBody_.GetVector());
    double moved = shift.Norm();
    for (int i = 0; i < 3; ++i)
        moved += farthest[i] * (now.GetRow(i) - before.GetRow(i)).Norm();
    return moved <= reach_ - reach;
}
