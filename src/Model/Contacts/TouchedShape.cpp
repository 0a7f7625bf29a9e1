#include "Model/Contacts/TouchedShape.h"

#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/Meshes/MeshWheel.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Whether a free body is fast enough to get over its next corner; on an axle others turn it.
bool RollsOn(const VEQDynPhysical& body, const MeshWheel& wheel) {
    if (body.tree || !body.constraints.empty()) return true;
    const VEQTYV3Vector axis = body.GetTransformationRef() * wheel.GetPlacement().GetMatrix().GetColumn(2);
    const double unit = body.GetScaleDistance(),
                 speed = unit * wheel.GetCylinder()->GetRadius() * Dot(body.GetVelocity().angular, axis),
                 weight = body.GetWorld() ? body.GetWorld()->GetGravity().Norm() : 0.0;
    return speed * speed > 2.0 * weight * unit * wheel.GetHeightOfCorners();
}

/// Null for all others.
const MeshWheel* FindWheel(const VEQDynCollidable& collidable, const VEQDynShape& shape) {
    const VEQDynPhysical* body = collidable.AsPhysical();
    if (!shape.IsConvex() || !body || body->IsFixed()) return nullptr;
    if (shape.GetMetaData().GetNbRays() > 0) return nullptr;  // these touch instead
    const MeshWheel& wheel = static_cast<const VEQDynMesh&>(shape).GetWheel();
    return wheel.GetCylinder() && RollsOn(*body, wheel) ? &wheel : nullptr;
}

}  // namespace

TouchedShape::TouchedShape(const VEQDynCollidable& collidable)
    : collidable_(collidable), shape_(collidable.GetShape()) {
    if (!shape_ || shape_->GetKind() != eMesh) return;
    wheel_ = FindWheel(collidable, *shape_);
    if (wheel_) shape_ = wheel_->GetCylinder();
}

VEQTYVTransformation TouchedShape::GetPlacement() const {
    return GetPlacement(collidable_.GetTransformationRef(), collidable_.GetScaleDistance());
}

VEQTYVTransformation TouchedShape::GetPlacement(const VEQTYVTransformation& ofBody, double unit) const {
    if (!wheel_) return ofBody;
    const VEQTYVTransformation& own = wheel_->GetPlacement();
    return ofBody * VEQTYVTransformation(unit * own.GetVector(), own.GetMatrix());
}
