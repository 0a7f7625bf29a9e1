/*
 * Makes the public object of an expression and forwards its queries to the implementation. The
 * factory gets that implementation from its expression manager, and Publish puts the public object
 * over it.
 */
#include <TYVDynamics/TYVDynExpression.h>

#include "Frame/PublishObject.h"
#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynExpressionManager.h"

TYVDynExpression* TYVDynFactory::CreateExpression(VEQKJExpression* expression) {
    if (!expressionManager_) return nullptr;
    // Detach hands the reference over to Publish, which releases it if the public object cannot be
    // made. Null passes through both.
    return Publish<TYVDynExpression>(
        NullWithoutMemory([&] { return expressionManager_->CreateExpression(expression).Detach(); }));
}

TYVDynExpression::TYVDynExpression(VEQDynExpression& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQKJExpression* TYVDynExpression::GetKJExpression() const {
    return GetTYVDynExpressionImpl()->GetKJExpression();
}

// The cast holds because the constructor accepts no other kind of implementation.
VEQDynExpression* TYVDynExpression::GetTYVDynExpressionImpl() const {
    return static_cast<VEQDynExpression*>(GetImplementation());
}
