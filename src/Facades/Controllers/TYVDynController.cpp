#include <TYVDynamics/TYVDynController.h>

#include "Model/Controllers/VEQDynController.h"

TYVDynController::TYVDynController(VEQDynController& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynController& TYVDynController::GetTYVDynControllerImpl() const {
    return static_cast<VEQDynController&>(*GetImplementation());
}

TYVDynControllerType TYVDynController::GetControllerType() const {
    return GetTYVDynControllerImpl().GetControllerType();
}
