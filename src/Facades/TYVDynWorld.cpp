/*
 * Keeps a world's gravity, box and length unit, taking host values in and storing them in the
 * solver's units. The constructor derives the defaults from metres and sends gravity and box
 * through the public setters, so they are converted like a host's own values. ScaleDistance and
 * TranslateOrigin instead change the stored values directly.
 */
#include <TYVDynamics/TYVDynWorld.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/VEQDynWorld.h"

namespace {

// In metres.
constexpr double standardGravity = 9.81f;  // single precision, as it has always been
constexpr double standardSize = 200.0;

}  // namespace

TYVDynWorld* TYVDynFactory::CreateWorld(int* error, double lengthUnit) {
    // NaN fails the comparison and infinity the second test, so the constructor can divide by the
    // unit.
    const bool isLength = lengthUnit > 0.0 && std::isfinite(lengthUnit);
    if (Refuse(error, isLength ? TYVDynCreateError_None : TYVDynCreateError_BadCount)) return nullptr;
    return Create<TYVDynWorld>(allocator_, lengthUnit);
}

TYVDynWorld::TYVDynWorld(VEQDynWorld& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {
    // The length unit is the number of metres in one host unit. With 0.01, a metre is 100 host
    // units, gravity about -981 along z and the box 20000 on each side, before conversion to the
    // solver's units.
    implementation.SetMetre(ToImplDistance(factory, 1.0 / implementation.GetLengthUnit()));
    const double size = standardSize / implementation.GetLengthUnit();
    SetGravity(0.0, 0.0, -standardGravity / implementation.GetLengthUnit());
    SetBoxCenter(0.0, 0.0, 0.0);
    SetBoxSize(size, size, size);
}

VEQDynWorld& TYVDynWorld::GetTYVDynWorldImpl() const {
    return static_cast<VEQDynWorld&>(*GetImplementation());
}

void TYVDynWorld::ScaleDistance(double factor) {
    VEQDynWorld& world = GetTYVDynWorldImpl();
    // These go straight to the implementation because the stored values are already converted; the
    // public setters would apply the factory's scale again.
    world.SetMetre(world.GetMetre() * factor);
    world.SetGravity(world.GetGravity() * factor);
    world.SetBoxCenter(world.GetBoxCenter() * factor);
    world.SetBoxSize(world.GetBoxSize() * factor);
}

void TYVDynWorld::TranslateOrigin(double x, double y, double z) {
    // Gravity and box size do not depend on the origin, so only the centre moves. The offset is
    // added unconverted and must be in the solver's units.
    GetTYVDynWorldImpl().SetBoxCenter(GetTYVDynWorldImpl().GetBoxCenter() + VEQTYV3Vector(x, y, z));
}

void TYVDynWorld::SetGravity(double gx, double gy, double gz) {
    if (RefuseBadNumbers(*this, gx, gy, gz)) return;
    GetTYVDynWorldImpl().SetGravity(ToImplDistanceVector(*GetTYVDynFactory(), {gx, gy, gz}));
}

void TYVDynWorld::GetGravity(double* gx, double* gy, double* gz) const {
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), GetTYVDynWorldImpl().GetGravity()), *gx, *gy, *gz);
}

void TYVDynWorld::SetBoxCenter(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    GetTYVDynWorldImpl().SetBoxCenter(ToImplPosition(*GetTYVDynFactory(), {x, y, z}));
}

void TYVDynWorld::GetBoxCenter(double* x, double* y, double* z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynWorldImpl().GetBoxCenter()), *x, *y, *z);
}

TYVDynHRESULT TYVDynWorld::SetBoxSize(double sx, double sy, double sz) {
    const VEQTYV3Vector size = ToImplDistanceVector(*GetTYVDynFactory(), {sx, sy, sz});
    const double minimum = GetTYVDynFactory()->GetMinimumDimension();
    // The negated comparison refuses NaN as well as small sizes. The minimum is compared with the
    // converted size, and a refusal keeps the old box.
    if (!(size.x >= minimum && size.y >= minimum && size.z >= minimum)) return tooSmall;
    GetTYVDynWorldImpl().SetBoxSize(size);
    return TYVDynSuccess;
}

void TYVDynWorld::GetBoxSize(double* sx, double* sy, double* sz) const {
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), GetTYVDynWorldImpl().GetBoxSize()), *sx, *sy, *sz);
}
