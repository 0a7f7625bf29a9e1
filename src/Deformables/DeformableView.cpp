#include "Deformables/DeformableView.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynObject.h>

#include "Shapes/Meshes/VEQDynMesh.h"

DeformableView::DeformableView(const VEQDynPhysical& body)
    : placement(body.GetTransformationRef()), scale(body.GetScaleDistance()), massScale(1.0) {
    if (const TYVDynObject* object = body.GetPublicObject()) massScale = object->GetTYVDynFactory()->GetScaleMass();
}

VEQTYVTransformation DeformableView::See(const VEQDynPositionable& other) const {
    VEQTYVTransformation seen = placement.Inverse() * other.GetTransformation();
    seen.SetVector(1.0 / scale * seen.GetVector());
    return seen;
}

void DeformableView::Place(VEQDynPositionable& other, const VEQTYVTransformation& seen) const {
    const VEQTYVTransformation world = placement * VEQTYVTransformation(scale * seen.GetVector(), seen.GetMatrix());
    const VEQTYV3Vector position = world.GetVector();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(world.GetMatrix());
    other.SetPosition(position.x, position.y, position.z);
    other.SetOrientation(orientation);
}

std::optional<DeformableView::Touch> DeformableView::FindTouch(const VEQDynCollidable& other, const VEQTYV3Vector& x,
                                                               double radius, double deepest, bool outside) const {
    const VEQTYV3Point at = ToWorld(x);
    const VEQDynShape* shape = other.GetShape();
    VEQTYV3Vector normal;
    double depth;
    if (!shape || shape->GetKind() != eMesh || shape->GetDistanceField()) {
        if (!other.ComputeSphereContact(at, scale * radius, normal, depth, outside)) return std::nullopt;
        return Touch{TurnFromWorld(normal), depth / scale};
    }
    const double unit = other.GetScaleDistance();
    const VEQTYV3Vector local = other.GetTransformationRef().Inverse() * at / unit;
    VEQTYV3Vector closest;
    const double front = unit / scale * static_cast<const VEQDynMesh*>(shape)->ComputeClosestPoint(local, &closest);
    const double distance = outside ? front : -front;
    if (!(distance < radius && distance > -deepest)) return std::nullopt;
    normal = distance > 0.0 ? local - closest : closest - local;
    if (!(normal.Normalize() > 0.0)) return std::nullopt;
    return Touch{TurnFromWorld(other.GetTransformationRef() * normal), radius - distance};
}

VEQTYV3Vector DeformableView::SeeVelocity(const VEQDynPhysical* other, const VEQTYV3Vector& x) const {
    if (!other || other->IsFixed()) return {};
    return 1.0 / scale * TurnFromWorld(other->GetPointVelocity(ToWorld(x)));
}

VEQTYV3x3Matrix DeformableView::GetInertia(const VEQDynPhysical& other) const {
    const VEQTYV3x3Matrix& axes = placement.GetMatrix();
    VEQTYV3x3Matrix inertia = axes.Transpose() * other.GetState().worldInverseInertia.Inverse() * axes;
    inertia *= 1.0 / (massScale * scale * scale);
    return inertia;
}

void DeformableView::Push(VEQDynPhysical& other, const VEQTYV3Vector& x, const VEQTYV3Vector& impulse) const {
    other.AddImpulseAtPoint(ToWorld(x), massScale * scale * (placement.GetMatrix() * impulse), /*wake*/ true);
}

void DeformableView::Push(VEQDynPhysical& other, const VEQDynWrench& impulse, double step) const {
    const VEQTYV3x3Matrix& axes = placement.GetMatrix();
    other.AddImpulseAtPoint(other.GetState().comPosition, massScale * scale * (axes * impulse.force), /*wake*/ true);
    other.AddTorque(massScale * scale * scale / step * (axes * impulse.torque));
}
