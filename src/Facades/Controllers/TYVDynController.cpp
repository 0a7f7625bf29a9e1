/*
 * Common base of public controllers that forwards to the wrapped VEQDynController. Parameters are
 * handed over and read back as host values, without conversion at this level.
 */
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

void TYVDynController::ScaleMass(double factor) {
    // The distance factor comes first and the mass factor second; 1.0 leaves that unit unchanged.
    // ScaleDistance passes them the other way round.
    GetTYVDynControllerImpl().ConvertParameters(1.0, factor);
}

void TYVDynController::ScaleDistance(double factor) {
    GetTYVDynControllerImpl().ConvertParameters(factor, 1.0);
}

void TYVDynController::SetParameter(TYVDynOutputParamEnum id, double value) {
    GetTYVDynControllerImpl().SetHostValue(id, value);
}

double TYVDynController::GetParameter(TYVDynOutputParamEnum id) const {
    return GetTYVDynControllerImpl().GetHostValue(id);
}
