#include "Collision/CollisionOperators.h"

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Kind of a shape, and one more for meshes that are not convex: they need other operators.
int GetSlot(const VEQDynShape& shape) {
    const bool isSurface = shape.GetKind() == eMesh && !static_cast<const VEQDynMesh&>(shape).IsConvex();
    return isSurface ? eShapeThreshold : shape.GetKind();
}

/// Of several vertices equally far out a mesh gives another one once it has its map for support points. So it gets the
/// map before its first pair: results must not depend on what was tested earlier.
void PrepareSupportPoints(const VEQDynShape& shape, const VEQDynShape& other) {
    if (shape.GetKind() != eMesh || other.GetKind() == ePlane || other.GetKind() == eHeightField) return;
    static_cast<const VEQDynMesh&>(shape).OptimizeSupportMapping();
}

}  // namespace

VEQDynCollisionDetectionOp* CollisionOperators::Get(const VEQDynShape& a, const VEQDynShape& b) {
    auto& op = operators_[GetSlot(a)][GetSlot(b)];
    if (!op || op->Reset(a, b) != TYVDynSuccess)
        op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator_, a, b);
    PrepareSupportPoints(a, b);
    PrepareSupportPoints(b, a);
    return op.get();
}
