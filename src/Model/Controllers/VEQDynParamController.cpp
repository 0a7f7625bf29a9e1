#include "Model/Controllers/VEQDynParamController.h"

#include <cmath>

#include "Model/Simulation.h"

VEQDynParamController::~VEQDynParamController() {
    SetParameter(nullptr);
}

void VEQDynParamController::SetParameter(VEQDynParameterForExpression* parameter) {
    if (parameter_ == parameter && (!parameter || parameter->GetController() == this)) return;
    if (parameter_ && parameter_->GetController() == this) {
        parameter_->UpdateOwner(nullptr);
        parameter_->SetController(nullptr);
    }
    parameter_ = VEQDynPublicRef<VEQDynParameterForExpression>(parameter);
    if (!parameter) return;
    parameter->SetController(this);
    Attach();
}

void VEQDynParamController::SetExpression(VEQDynExpression* expression) {
    if (expression_ == expression) return;
    const VEQDynPublicRef<VEQDynExpression> former = expression_;  // the owner still knows it
    expression_ = VEQDynPublicRef<VEQDynExpression>(expression);
    Attach();
}

void VEQDynParamController::SetInternal(bool internal) {
    if (isInternal_ == internal) return;
    isInternal_ = internal;
    Attach();
}

/// The target of a motor is where it is to be at the end of the step.
void VEQDynParamController::Evaluate() {
    const bool looksAhead = parameter_->GetOutputParam() == P_Target && GetSolver();
    const double value = expression_->Evaluate(looksAhead ? GetSolver()->GetStep() : 0.0);
    if (std::isfinite(value)) parameter_->SetValue(value);
}

void VEQDynParamController::Attach() {
    if (!HasParameter()) return;
    if (expression_) Evaluate();
    TellOwner();
}

void VEQDynParamController::TellOwner() {
    toldValue_ = parameter_->GetValue();
    parameter_->UpdateOwner(expression_.Get());
}

/// The owner wakes its bodies when it hears of a value; rounding errors wake nobody.
void VEQDynParamController::BeginStep() {
    if (!HasParameter() || !expression_) return;
    Evaluate();
    constexpr double rounding = 1e-9;
    if (std::abs(parameter_->GetValue() - toldValue_) > rounding * std::abs(toldValue_)) TellOwner();
}
