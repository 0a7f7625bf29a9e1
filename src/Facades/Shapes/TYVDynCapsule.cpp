#include <TYVDynamics/TYVDynCapsule.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynCapsule.h"

TYVDynCapsule* TYVDynFactory::CreateCapsule(double halfLength, double radius1, double radius2, int* error) {
    if (Refuse(error, CheckDimensions({halfLength, radius1, radius2}))) return nullptr;
    return Create<TYVDynCapsule>(allocator_, halfLength, radius1, radius2);
}

TYVDynCapsule::TYVDynCapsule(VEQDynCapsule& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynCapsule::SetHalfLength(double halfLength) {
    if (!IsLargeEnough(halfLength)) return tooSmall;
    GetTYVDynCapsuleImpl()->SetDimensions(halfLength, GetRadius1(), GetRadius2());
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynCapsule::SetRadii(double radius1, double radius2) {
    if (!IsLargeEnough(radius1) || !IsLargeEnough(radius2)) return tooSmall;
    GetTYVDynCapsuleImpl()->SetDimensions(GetHalfLength(), radius1, radius2);
    return TYVDynSuccess;
}

double TYVDynCapsule::GetHalfLength() const {
    return GetTYVDynCapsuleImpl()->GetHalfLength();
}

double TYVDynCapsule::GetRadius1() const {
    return GetTYVDynCapsuleImpl()->GetRadius1();
}

double TYVDynCapsule::GetRadius2() const {
    return GetTYVDynCapsuleImpl()->GetRadius2();
}

VEQDynCapsule* TYVDynCapsule::GetTYVDynCapsuleImpl() const {
    return static_cast<VEQDynCapsule*>(GetImplementation());
}
