/*
 * Gives the host public objects over the inputs and parameters of expressions. Both kinds share
 * the implementation pointer kept by TYVDynObject and cast it back to the type that their
 * constructor received; values, variables and controllers are then read from there.
 */
#include <TYVDynamics/TYVDynInputForExpression.h>

#include <TYVDynamics/TYVDynParamController.h>

#include "Frame/VEQDynInputForExpression.h"

TYVDynInputForExpression::TYVDynInputForExpression(VEQDynInputForExpression& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

double TYVDynInputForExpression::GetValue() const {
    return GetTYVDynInputForExpressionImpl()->GetValue();
}

VEQKJVariable* TYVDynInputForExpression::GetKJVariable() const {
    return GetTYVDynInputForExpressionImpl()->GetVariable();
}

VEQDynInputForExpression* TYVDynInputForExpression::GetTYVDynInputForExpressionImpl() const {
    return static_cast<VEQDynInputForExpression*>(GetImplementation());
}

TYVDynParameterForExpression::TYVDynParameterForExpression(VEQDynParameterForExpression& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynInputForExpression(implementation, factory) {}

// Null without a controller, and also when the controller has no public object at the moment.
TYVDynParamController* TYVDynParameterForExpression::GetParamController() const {
    const VEQDynImplClass* controller = GetTYVDynParameterForExpressionImpl()->GetController();
    return controller ? static_cast<TYVDynParamController*>(controller->GetPublicObject()) : nullptr;
}

// Holds because the constructor of this class takes only parameter implementations, though the
// base class would accept any input.
VEQDynParameterForExpression* TYVDynParameterForExpression::GetTYVDynParameterForExpressionImpl() const {
    return static_cast<VEQDynParameterForExpression*>(GetImplementation());
}
