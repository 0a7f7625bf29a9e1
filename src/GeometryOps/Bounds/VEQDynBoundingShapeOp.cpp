#include "GeometryOps/Bounds/VEQDynBoundingShapeOp.h"

#include <algorithm>
#include <numbers>
#include <vector>

#include "GeometryOps/Bounds/BoundingBall.h"
#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

/// Calls visit(position) for the corners of the triangles that exist.
template <class Visit>
void ForEachCorner(const VEQDynSubMesh& subMesh, Visit visit) {
    const VEQDynIPolyMesh& polyMesh = subMesh.GetMesh().GetPolyMesh();
    for (const int t : subMesh.GetTriangles()) {
        int corners[3];
        if (polyMesh.GetTriangle(t, corners) != TYVDynSuccess) continue;
        for (const int corner : corners) {
            if (polyMesh.IsUsedVertex(corner)) visit(polyMesh.GetPosition(corner));
        }
    }
}

/// Extent that holds all of the shape: empty or infinite when there is none. (A sub-mesh answers for its whole mesh, a
/// compound leaves out the parts without size.)
VEQDynInterval GetFullExtent(const VEQDynShape& shape, const VEQTYV3Vector& axis) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    if (shape.GetKind() == eSubMesh) {
        VEQDynInterval extent;
        ForEachCorner(static_cast<const VEQDynSubMesh&>(shape), [&](const VEQTYV3Point& corner) {
            extent.Add({Dot(axis, corner), Dot(axis, corner)});
        });
        return extent;
    }
    if (shape.GetKind() == eCompound) {
        VEQDynInterval extent;
        for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(shape).GetParts()) {
            if (!part.shape) continue;
            const VEQDynInterval itsExtent = GetFullExtent(*part.shape, part.placement.GetMatrix().MultTranspose(axis));
            if (itsExtent.IsEmpty()) return {};
            extent.Add(itsExtent + Dot(axis, part.placement.GetVector()));
        }
        return extent;
    }
    return shape.GetExtent(axis, infinity);
}

std::optional<BoundingBall> FindBoundingBall(const VEQDynSphereSet& set) {
    VEQTYV3Point centre;
    double weights = 0.0;
    for (const VEQDynSphereSet::Sphere& sphere : set.GetSpheres()) {
        const double weight = sphere.radius * sphere.radius * sphere.radius;
        weights += weight;
        centre = centre + sphere.centre * weight;
    }
    if (!(weights > 0.0)) return {};
    BoundingBall ball{centre / weights, 0.0};
    for (const VEQDynSphereSet::Sphere& sphere : set.GetSpheres())
        ball.radius = std::max(ball.radius, (sphere.centre - ball.centre).Norm() + sphere.radius);
    return ball;
}

VEQDynRef<VEQDynShape> MakeSphere(VEQMemAllocator& allocator, double radius) {
    return VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynSphere(allocator, radius));
}

std::vector<VEQTYV3Point> GetVertices(const VEQDynMesh& mesh) {
    std::vector<VEQTYV3Point> points;
    for (VEQDynPolySurfaceVertexCursor v(mesh.GetPolyMesh()); !v.IsEnd(); v.Next())
        points.push_back(v.surface->GetPosition(v.index));
    return points;
}

}  // namespace

TYVDynHRESULT VEQDynBoundingShapeOp::SetResult(const VEQDynRef<VEQDynShape>& newShape,
                                               const VEQTYVTransformation& placement) {
    if (!newShape) return TYVDynFailure;
    resultShape_ = VEQDynPublicRef<VEQDynShape>(newShape.Get());
    resultPlacement_ = placement;
    return TYVDynSuccess;
}

void VEQDynBoundingShapeOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(static_cast<int>(GetBoundingKind()));
    writer.Write(&shape_);
}

void VEQDynBoundingShapeOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    if (!resultShape_) return;
    writer.Write(resultShape_.Get());
    writer.Write(std::span<const double>(resultPlacement_.GetMatrix().GetBuffer(), 9));
    writer.Write(std::span<const double>(&resultPlacement_.GetVector().x, 3));
}

VEQTYV3x3Matrix VEQDynBoundingBoxOp::FindPrincipalFrame() const {
    const bool isSubMesh = shape_.GetKind() == eSubMesh;
    const VEQDynShape& solid = isSubMesh ? static_cast<const VEQDynSubMesh&>(shape_).GetMesh() : shape_;
    VEQDynMassPropertiesOp massProperties(allocator_, &solid, 1.0);
    if (isSubMesh) massProperties.SetVirtualShape(&shape_);
    if (massProperties.Run() != TYVDynSuccess) return {};
    VEQTYV3Vector moments;
    VEQTYVQuaternion axes;
    massProperties.GetInertia(moments, axes);
    return axes.GetMatrix();
}

TYVDynHRESULT VEQDynBoundingBoxOp::Compute() {
    VEQTYV3x3Matrix frame = frame_ ? *frame_ : FindPrincipalFrame();
    if (frame.Determinant() < 0.0)
        frame = VEQTYV3x3Matrix::FromColumns(-frame.GetColumn(0), frame.GetColumn(1), frame.GetColumn(2));

    VEQTYV3Vector centre, halfExtents;
    for (int axis = 0; axis < 3; ++axis) {
        const VEQDynInterval extent = GetFullExtent(shape_, frame.GetColumn(axis));
        centre[axis] = (extent.lower + extent.upper) / 2.0;
        halfExtents[axis] = (extent.upper - extent.lower) / 2.0;
        if (!std::isfinite(centre[axis]) || !(halfExtents[axis] >= 0.0)) return TYVDynFailure;
    }
    if (shape_.GetKind() == eCompound) tolerance_ = 2e-5 * halfExtents.Norm();  // it has no diameter of its own
    halfExtents += VEQTYV3Vector(tolerance_, tolerance_, tolerance_);
    return SetResult(VEQDynRef<VEQDynShape>::Adopt(
                         new (allocator_) VEQDynBox(allocator_, halfExtents.x, halfExtents.y, halfExtents.z)),
                     {frame * centre, frame});
}

TYVDynHRESULT VEQDynBoundingSphereOp::Compute() {
    std::optional<BoundingBall> ball;
    if (shape_.GetKind() == eMesh) ball = FindBoundingBall(GetVertices(static_cast<const VEQDynMesh&>(shape_)));
    if (shape_.GetKind() == eSphereSet) ball = FindBoundingBall(static_cast<const VEQDynSphereSet&>(shape_));
    if (!ball || !std::isfinite(ball->radius)) return TYVDynFailure;
    return SetResult(MakeSphere(allocator_, ball->radius), {ball->centre, {}});
}

TYVDynHRESULT VEQDynBoundingVolumeOp::Compute() {
    if (shape_.GetKind() == eSphere) {
        const double radius = static_cast<const VEQDynSphere&>(shape_).GetRadius() + tolerance_;
        return SetResult(MakeSphere(allocator_, radius), {});
    }
    VEQDynBoundingBoxOp boxOp(allocator_, shape_);
    VEQDynBoundingSphereOp sphereOp(allocator_, shape_);
    if (boxOp.Run() != TYVDynSuccess) return TYVDynFailure;
    const VEQDynBoundingShapeOp* best = &boxOp;
    if (shape_.GetKind() == eMesh) {
        if (sphereOp.Run() != TYVDynSuccess) return TYVDynFailure;
        const VEQTYV3Vector& h = static_cast<const VEQDynBox*>(boxOp.GetResultShape())->GetHalfExtents();
        const double r = static_cast<const VEQDynSphere*>(sphereOp.GetResultShape())->GetRadius();
        if (8.0 * h.x * h.y * h.z >= 4.0 / 3.0 * std::numbers::pi * r * r * r) best = &sphereOp;
    }
    return SetResult(VEQDynRef<VEQDynShape>(best->GetResultShape()), best->GetResultPlacement());
}
