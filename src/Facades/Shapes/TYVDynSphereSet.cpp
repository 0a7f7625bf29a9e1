#include <TYVDynamics/TYVDynSphereSet.h>

#include <algorithm>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Shapes/VEQDynSphereSet.h"

TYVDynSphereSet* TYVDynFactory::CreateSphereSet(int n, const double* x, const double* y, const double* z,
                                                const double* radii, int* error) {
    TYVDynCreateError reason = TYVDynCreateError_None;
    if (n <= 0) {
        reason = TYVDynCreateError_BadCount;
    } else if (!x || !y || !z || !radii) {
        reason = TYVDynCreateError_Missing;
    } else if (!std::all_of(radii, radii + n, [&](double radius) { return radius > GetMinimumDimension(); })) {
        reason = TYVDynCreateError_TooSmall;
    } else if (!AreSound(HostArray{x, n}, HostArray{y, n}, HostArray{z, n}, HostArray{radii, n})) {
        reason = TYVDynCreateError_NotBuilt;
    }
    if (Refuse(error, reason)) return nullptr;
    return Create<TYVDynSphereSet>(allocator_, n, x, y, z, radii);
}

TYVDynSphereSet::TYVDynSphereSet(VEQDynSphereSet& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynSphereSet::AddSphere(double x, double y, double z, double radius) {
    if (!IsLargeEnough(radius)) return tooSmall;
    if (RefuseBadNumbers(*this, x, y, z)) return TYVDynBadValue;
    GetTYVDynSphereSetImpl()->AddSphere({x, y, z}, radius);
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynSphereSet::RemoveSphere(int i) {
    return GetTYVDynSphereSetImpl()->RemoveSphere(i) ? TYVDynSuccess : outOfRange;
}

TYVDynHRESULT TYVDynSphereSet::SetSphere(int i, double x, double y, double z, double radius) {
    if (!IsLargeEnough(radius)) return tooSmall;
    if (RefuseBadNumbers(*this, x, y, z)) return TYVDynBadValue;
    return GetTYVDynSphereSetImpl()->SetSphere(i, {x, y, z}, radius) ? TYVDynSuccess : outOfRange;
}

int TYVDynSphereSet::GetNbSpheres() const {
    return GetTYVDynSphereSetImpl()->GetNbSpheres();
}

TYVDynHRESULT TYVDynSphereSet::GetSphere(int i, double& x, double& y, double& z, double& radius) const {
    if (i < 0 || i >= GetNbSpheres()) return outOfRange;
    const VEQDynSphereSet::Sphere& sphere = GetTYVDynSphereSetImpl()->GetSpheres()[i];
    x = sphere.centre.x;
    y = sphere.centre.y;
    z = sphere.centre.z;
    radius = sphere.radius;
    return TYVDynSuccess;
}

VEQDynSphereSet* TYVDynSphereSet::GetTYVDynSphereSetImpl() const {
    return static_cast<VEQDynSphereSet*>(GetImplementation());
}
