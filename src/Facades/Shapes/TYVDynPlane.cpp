#include <TYVDynamics/TYVDynPlane.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynPlane.h"

TYVDynPlane* TYVDynFactory::CreatePlane(int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynPlane>(allocator_);
}

TYVDynPlane::TYVDynPlane(VEQDynPlane& implementation, TYVDynFactory& factory) : TYVDynShape(implementation, factory) {}

VEQDynPlane* TYVDynPlane::GetTYVDynPlaneImpl() const {
    return static_cast<VEQDynPlane*>(GetImplementation());
}
