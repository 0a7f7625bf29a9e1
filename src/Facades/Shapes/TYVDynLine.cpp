#include <TYVDynamics/TYVDynLine.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynLine.h"

TYVDynLine* TYVDynFactory::CreateLine(int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynLine>(allocator_);
}

TYVDynLine::TYVDynLine(VEQDynLine& implementation, TYVDynFactory& factory) : TYVDynShape(implementation, factory) {}

VEQDynLine* TYVDynLine::GetTYVDynLineImpl() const {
    return static_cast<VEQDynLine*>(GetImplementation());
}
