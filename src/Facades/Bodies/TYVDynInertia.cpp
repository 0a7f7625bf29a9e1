/*
 * Keeps a body's mass, centre of gravity and principal moments for the host, in the implementation
 * object rather than in the facade. Setters refuse bad numbers, convert host units with the
 * factory and store; getters convert back. ScaleMass and ScaleDistance instead multiply the stored
 * values directly, because those are in implementation units already.
 */
#include <TYVDynamics/TYVDynInertia.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/VEQDynInertia.h"

TYVDynInertia* TYVDynFactory::CreateInertia(int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynInertia>(allocator_);
}

TYVDynInertia::TYVDynInertia(VEQDynInertia& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {
    static constexpr double moments[] = {1.0, 1.0, 1.0}, axes[] = {1.0, 0.0, 0.0, 0.0};
    // The defaults pass through the public setters, so a new inertia reads back as mass 1 in host
    // units whatever the factory's scale.
    SetMass(1.0);
    SetPrincipalInertia(moments, axes);
}

VEQDynInertia& TYVDynInertia::GetTYVDynInertiaImpl() const {
    return static_cast<VEQDynInertia&>(*GetImplementation());
}

void TYVDynInertia::ScaleMass(double factor) {
    VEQDynInertia& inertia = GetTYVDynInertiaImpl();
    inertia.SetMass(inertia.GetMass() * factor);
    // Moments are proportional to mass, and the axes do not depend on it.
    inertia.SetPrincipalInertia(inertia.GetPrincipalMoments() * factor, inertia.GetPrincipalAxes());
}

void TYVDynInertia::ScaleDistance(double factor) {
    VEQDynInertia& inertia = GetTYVDynInertiaImpl();
    inertia.SetCenterOfGravity(inertia.GetCenterOfGravity() * factor);
    // Moments grow with the square of length: factor 10 turns a moment of 2 into 200, while the
    // mass stays.
    inertia.SetPrincipalInertia(inertia.GetPrincipalMoments() * (factor * factor), inertia.GetPrincipalAxes());
}

void TYVDynInertia::SetMass(double mass) {
    if (RefuseBadNumbers(*this, mass)) return;
    GetTYVDynInertiaImpl().SetMass(ToImplMass(*GetTYVDynFactory(), mass));
}

double TYVDynInertia::GetMass() const {
    return FromImplMass(*GetTYVDynFactory(), GetTYVDynInertiaImpl().GetMass());
}

void TYVDynInertia::SetCenterOfGravity(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynInertiaImpl().SetCenterOfGravity(ToImplDistanceVector(*GetTYVDynFactory(), {x, y, z}));
}

void TYVDynInertia::GetCenterOfGravity(double* x, double* y, double* z) const {
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), GetTYVDynInertiaImpl().GetCenterOfGravity()), *x, *y, *z);
}

TYVDynHRESULT TYVDynInertia::SetPrincipalInertia(const double moments[3], const double axes[4]) {
    if (RefuseBadNumbers(*this, ReadVector(moments))) return TYVDynBadValue;
    VEQTYVQuaternion orientation;
    // Checked before anything is stored, so a refused quaternion also leaves the former moments in
    // place.
    if (!ReadQuaternion(axes, orientation)) return noOrientation;
    // A moment of inertia scales like a torque, by mass times length squared, as long as time is
    // not scaled.
    GetTYVDynInertiaImpl().SetPrincipalInertia(ToImplTorque(*GetTYVDynFactory(), ReadVector(moments)), orientation);
    return TYVDynSuccess;
}

void TYVDynInertia::GetPrincipalInertia(double moments[3], double axes[4]) const {
    WriteVector(FromImplTorque(*GetTYVDynFactory(), GetTYVDynInertiaImpl().GetPrincipalMoments()), moments);
    WriteQuaternion(GetTYVDynInertiaImpl().GetPrincipalAxes(), axes);
}
