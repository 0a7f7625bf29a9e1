#include <TYVDynamics/TYVDynShape.h>

#include <TYVDynamics/TYVDynBox.h>
#include <TYVDynamics/TYVDynCapsule.h>
#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynSphere.h>

#include <algorithm>
#include <cmath>

#include "Facades/HostValues.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynSphere.h"

TYVDynShape::TYVDynShape(VEQDynShape& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {}

bool TYVDynShape::IsLargeEnough(double dimension) const {
    return std::isfinite(dimension) && dimension >= GetTYVDynFactory()->GetMinimumDimension();
}

TYVDynShapeEnum TYVDynShape::GetShapeType() const {
    return GetTYVDynShapeImpl()->GetKind();
}

void TYVDynShape::SetBoundingShape(TYVDynShape* shape) {
    if (shape && shape->GetTYVDynShapeImpl()->KeepsAlive(*GetTYVDynShapeImpl())) return;
    GetTYVDynShapeImpl()->GetMetaData().SetBoundingShape(shape ? shape->GetTYVDynShapeImpl() : nullptr);
}

void TYVDynShape::SetBoundingShapeOrigin(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynShapeImpl()->GetMetaData().SetBoundingShapeOrigin(x, y, z);
}

void TYVDynShape::SetBoundingShapeOrientation(double w, double x, double y, double z) {
    if (RefuseBadNumbers(*this, w, x, y, z)) return;
    GetTYVDynShapeImpl()->GetMetaData().SetBoundingShapeOrientation(w, x, y, z);
}

void TYVDynShape::RemoveBoundingShape() {
    GetTYVDynShapeImpl()->GetMetaData().RemoveBoundingShape();
}

bool TYVDynShape::HasBoundingShape() const {
    return GetTYVDynShapeImpl()->GetBoundingShape() != nullptr;
}

void TYVDynShape::GetBoundingShape(TYVDynShape*& shape, double origin[3], double quaternion[4]) const {
    shape = nullptr;
    const VEQDynShape* bounding = GetTYVDynShapeImpl()->GetBoundingShape();
    if (!bounding) return;
    shape = static_cast<TYVDynShape*>(bounding->GetPublicObject());
    const VEQTYVTransformation* stored = GetTYVDynShapeImpl()->GetBoundingShapePlacement();
    const VEQTYVTransformation placement = stored ? *stored : VEQTYVTransformation();
    std::copy_n(&placement.GetVector().x, 3, origin);
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(placement.GetMatrix());
    double values[4];
    orientation.Get(values, /*scalarLast*/ true);
    std::copy_n(values, 4, quaternion);
}

void TYVDynShape::SetApproximatedShape(TYVDynShape* shape) {
    if (shape && shape->GetTYVDynShapeImpl()->KeepsAlive(*GetTYVDynShapeImpl())) return;
    GetTYVDynShapeImpl()->GetMetaData().SetApproximatedShape(shape ? shape->GetTYVDynShapeImpl() : nullptr);
}

VEQDynShape* TYVDynShape::GetTYVDynShapeImpl() const {
    return static_cast<VEQDynShape*>(GetImplementation());
}

TYVDynShape* VEQDynCreateTYVDynShapeFromVEQDynShape(TYVDynFactory& factory, const VEQDynShape& shape, double factor) {
    switch (shape.GetKind()) {
        case eSphere:
            return factory.CreateSphere(static_cast<const VEQDynSphere&>(shape).GetRadius() * factor);
        case eBox: {
            const VEQTYV3Vector halfExtents = static_cast<const VEQDynBox&>(shape).GetHalfExtents() * factor;
            return factory.CreateBox(halfExtents.x, halfExtents.y, halfExtents.z);
        }
        case eCapsule: {
            const auto& capsule = static_cast<const VEQDynCapsule&>(shape);
            constexpr double share = 0.9f;  // single precision, as it has always been
            const double radius = capsule.GetRadius1() * factor;
            return factory.CreateCapsule(capsule.GetHalfLength() * factor + 2.0 * radius * (1.0 - share),
                                         radius * share, radius * share);
        }
        default:
            return nullptr;
    }
}
