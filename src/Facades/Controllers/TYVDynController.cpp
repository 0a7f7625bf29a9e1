#include <TYVDynamics/TYVDynController.h>

#include <TYVDynamics/TYVDynFactory.h>

#include <cmath>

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
    GetTYVDynControllerImpl().ConvertParameters(1.0, factor);
}

void TYVDynController::ScaleDistance(double factor) {
    GetTYVDynControllerImpl().ConvertParameters(factor, 1.0);
}

namespace {

/// Implementation units for one of the host's.
double GetUnit(const VEQDynElementParameter& parameter, const TYVDynFactory& factory) {
    return std::pow(factory.GetScaleDistance(), parameter.distancePower) *
           std::pow(factory.GetScaleMass(), parameter.massPower);
}

}  // namespace

void TYVDynController::SetParameter(TYVDynOutputParamEnum id, double value) {
    VEQDynElementParameter& parameter = *GetTYVDynControllerImpl().FindParameter(id);
    parameter.holder.SetValue(value * GetUnit(parameter, *GetTYVDynFactory()));
    GetTYVDynControllerImpl().WakeBodies();
}

double TYVDynController::GetParameter(TYVDynOutputParamEnum id) const {
    const VEQDynElementParameter& parameter = *GetTYVDynControllerImpl().FindParameter(id);
    return parameter.holder.GetValue() / GetUnit(parameter, *GetTYVDynFactory());
}
