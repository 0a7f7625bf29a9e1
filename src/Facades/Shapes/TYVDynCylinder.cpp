/*
 * Offers cylinders to the host, given by half-height and radius, with each size checked before it
 * reaches the engine.
 */
#include <TYVDynamics/TYVDynCylinder.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynCylinder.h"

TYVDynCylinder* TYVDynFactory::CreateCylinder(double halfHeight, double radius, int* error) {
    if (Refuse(error, CheckDimensions({halfHeight, radius}))) return nullptr;
    return Create<TYVDynCylinder>(allocator_, halfHeight, radius);
}

TYVDynCylinder::TYVDynCylinder(VEQDynCylinder& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynCylinder::SetHalfHeight(double halfHeight) {
    // A refused value returns before the engine is called, so the old height stays.
    if (!IsLargeEnough(halfHeight)) return tooSmall;
    GetTYVDynCylinderImpl()->SetHalfHeight(halfHeight);
    return TYVDynSuccess;
}

// Radius and half-height are independent, so unlike a capsule's sizes they can be set one by one
// in any order.
TYVDynHRESULT TYVDynCylinder::SetRadius(double radius) {
    if (!IsLargeEnough(radius)) return tooSmall;
    GetTYVDynCylinderImpl()->SetRadius(radius);
    return TYVDynSuccess;
}

double TYVDynCylinder::GetHalfHeight() const {
    return GetTYVDynCylinderImpl()->GetHalfHeight();
}

double TYVDynCylinder::GetRadius() const {
    return GetTYVDynCylinderImpl()->GetRadius();
}

// The unchecked cast relies on the constructor, which accepts nothing but a VEQDynCylinder.
VEQDynCylinder* TYVDynCylinder::GetTYVDynCylinderImpl() const {
    return static_cast<VEQDynCylinder*>(GetImplementation());
}
