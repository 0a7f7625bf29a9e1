#include <TYVDynamics/TYVDynSphere.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynSphere.h"

TYVDynSphere* TYVDynFactory::CreateSphere(double radius, int* error) {
    if (Refuse(error, CheckDimensions({radius}))) return nullptr;
    return Create<TYVDynSphere>(allocator_, radius);
}

TYVDynSphere::TYVDynSphere(VEQDynSphere& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynSphere::SetRadius(double radius) {
    if (!IsLargeEnough(radius)) return tooSmall;
    GetTYVDynSphereImpl()->SetRadius(radius);
    return TYVDynSuccess;
}

double TYVDynSphere::GetRadius() const {
    return GetTYVDynSphereImpl()->GetRadius();
}

VEQDynSphere* TYVDynSphere::GetTYVDynSphereImpl() const {
    return static_cast<VEQDynSphere*>(GetImplementation());
}
