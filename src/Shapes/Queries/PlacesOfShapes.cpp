/*
 * Answers two questions for a shape of any kind: whether it comes within a reach of a point, and
 * which of its points lies farthest along a direction. Compounds are taken apart recursively, with
 * the question moved into the frame of each part; single shapes answer through their own methods,
 * and meshes through their box tree if they have one.
 */
#include "Shapes/Queries/PlacesOfShapes.h"

#include <algorithm>

#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Shapes/VEQDynCompound.h"

bool IsNear(const VEQDynShape& shape, const VEQTYV3Vector& point, double reach) {
    if (shape.GetKind() == eCompound) {
        const auto& parts = static_cast<const VEQDynCompound&>(shape).GetParts();
        return std::any_of(parts.begin(), parts.end(), [&](const VEQDynCompound::Part& part) {
            // The reach is passed on unscaled, which holds for placements that only turn and
            // shift.
            return part.shape && IsNear(*part.shape, part.placement.Inverse() * VEQTYV3Point(point), reach);
        });
    }
    if (shape.GetKind() == eMesh) {  // knows its clearance only with a distance field
        const auto& mesh = static_cast<const VEQDynMesh&>(shape);
        const VEQDynBoxTree* tree = mesh.GetBoxTree();
        if (!tree) return mesh.FindNearestPlace(point, reach).has_value();
        ClosestPlace place(point, reach);
        tree->VisitNear(point, reach, [&](const VEQDynBoxTree::Triangle& triangle) {
            // Once a place is found, the reach of zero rules out the remaining boxes except those
            // that contain the point.
            const double left = place.Try(triangle.corners);
            return place.IsFound() ? 0.0 : left;  // any will do
        });
        return place.IsFound();
    }
    const std::optional<VEQDynClearance> clearance = shape.GetClearance(point, /*outside*/ true);
    // A shape that cannot tell its clearance counts as not near.
    return clearance && clearance->distance < reach;
}

std::optional<VEQTYV3Vector> FindFarthestPoint(const VEQDynShape& shape, const VEQTYV3Vector& direction) {
    if (shape.GetKind() != eCompound) {
        VEQDynSupportMappingData record;
        if (shape.GetSupportPoint(direction, record) != TYVDynSuccess) return {};
        return record.point;
    }
    std::optional<VEQTYV3Vector> farthest;
    for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(shape).GetParts()) {
        if (!part.shape) continue;
        // The transpose undoes the part's rotation; a shift does not matter to a direction.
        const auto own = FindFarthestPoint(*part.shape, part.placement.GetMatrix().MultTranspose(direction));
        if (!own) continue;
        const VEQTYV3Vector point = part.placement * VEQTYV3Point(*own);
        // Compared in the compound's frame, where shifts count: along x, a part shifted by 10
        // whose own farthest point is at 1 beats an unshifted one that reaches 5. On a tie the
        // earlier part stays.
        if (!farthest || Dot(point, direction) > Dot(*farthest, direction)) farthest = point;
    }
    return farthest;
}
