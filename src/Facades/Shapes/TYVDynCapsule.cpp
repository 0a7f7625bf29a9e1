/*
 * Offers capsules with two separate end radii to the host. Both setters check their input and then
 * go through Resize, since length and radii limit each other.
 */
#include <TYVDynamics/TYVDynCapsule.h>

#include <cmath>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynCapsule.h"

namespace {

/// Stricter than a new capsule: ends whose radii differ by the half-length or more already make it longer.
void Resize(VEQDynCapsule& capsule, double halfLength, double radius1, double radius2) {
    // With radii 3 and 1 and a half-length of 1, the difference 2 reaches 1, so the half-length
    // becomes (3 + 1) / 2 = 2. A half-length of 2.5 would be kept.
    const bool isTooShort = std::abs(radius1 - radius2) >= halfLength;
    capsule.SetDimensions(isTooShort ? (radius1 + radius2) / 2.0 : halfLength, radius1, radius2);
}

}  // namespace

TYVDynCapsule* TYVDynFactory::CreateCapsule(double halfLength, double radius1, double radius2, int* error) {
    if (Refuse(error, CheckDimensions({halfLength, radius1, radius2}))) return nullptr;
    return Create<TYVDynCapsule>(allocator_, halfLength, radius1, radius2);
}

TYVDynCapsule::TYVDynCapsule(VEQDynCapsule& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynCapsule::SetHalfLength(double halfLength) {
    if (!IsLargeEnough(halfLength)) return tooSmall;
    // The present radii are read back, so that the new length is judged against them.
    Resize(*GetTYVDynCapsuleImpl(), halfLength, GetRadius1(), GetRadius2());
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynCapsule::SetRadii(double radius1, double radius2) {
    if (!IsLargeEnough(radius1) || !IsLargeEnough(radius2)) return tooSmall;
    // New radii can change the half-length too. The earlier one is not remembered, so going back
    // to the old radii does not restore it.
    Resize(*GetTYVDynCapsuleImpl(), GetHalfLength(), radius1, radius2);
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
