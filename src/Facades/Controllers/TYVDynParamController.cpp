/*
 * Passes a host's calls on a parameter controller through to its VEQDyn implementation,
 * translating pointers on the way. Setters swap the public object for its implementation and
 * getters swap the implementation back for its public object, with null going through as null in
 * both directions. These methods keep no state themselves, so a value read back comes from the
 * implementation.
 */
#include <TYVDynamics/TYVDynParamController.h>

#include <TYVDynamics/TYVDynExpression.h>
#include <TYVDynamics/TYVDynInputForExpression.h>

#include "Frame/PublishObject.h"
#include "Model/Controllers/VEQDynParamController.h"

TYVDynParamController* TYVDynFactory::CreateParamController() {
    return Create<TYVDynParamController>(allocator_);
}

TYVDynParamController::TYVDynParamController(VEQDynParamController& implementation, TYVDynFactory& factory)
    : TYVDynController(implementation, factory) {}

VEQDynParamController& TYVDynParamController::GetTYVDynParamControllerImpl() const {
    // The cast is unchecked; it holds because the constructor accepts nothing but a
    // VEQDynParamController as the implementation.
    return static_cast<VEQDynParamController&>(*GetImplementation());
}

void TYVDynParamController::SetParameter(TYVDynParameterForExpression* parameter) {
    GetTYVDynParamControllerImpl().SetParameter(parameter ? parameter->GetTYVDynParameterForExpressionImpl() : nullptr);
}

TYVDynParameterForExpression* TYVDynParamController::GetParameter() const {
    VEQDynParameterForExpression* parameter = GetTYVDynParamControllerImpl().GetParameter();
    return parameter ? parameter->GetHandle() : nullptr;
}

void TYVDynParamController::SetExpression(TYVDynExpression* expression) {
    GetTYVDynParamControllerImpl().SetExpression(expression ? expression->GetTYVDynExpressionImpl() : nullptr);
}

TYVDynExpression* TYVDynParamController::GetExpression() const {
    const VEQDynExpression* expression = GetTYVDynParamControllerImpl().GetExpression();
    // GetPublicObject returns a more general type, hence the downcast, which GetHandle does not
    // need in GetParameter.
    return expression ? static_cast<TYVDynExpression*>(expression->GetPublicObject()) : nullptr;
}

void TYVDynParamController::SetInternal(bool internal) {
    GetTYVDynParamControllerImpl().SetInternal(internal);
}

bool TYVDynParamController::IsInternal() const {
    return GetTYVDynParamControllerImpl().IsInternal();
}
