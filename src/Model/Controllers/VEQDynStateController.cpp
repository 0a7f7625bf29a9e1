#include "Model/Controllers/VEQDynStateController.h"

#include "Model/Controllers/VEQDynParamController.h"
#include "Model/Simulation.h"

void VEQDynStateController::SetSolver(Simulation* solver) {
    if (GetSolver()) GetSolver()->RemoveStateEvent(*this);
    if (solver) solver->AddStateEvent(*this);
    VEQDynController::SetSolver(solver);
}

std::optional<VEQDynForceElement::Output> VEQDynStateController::ComputeOutput(TYVDynOutputParamEnum id) const {
    if (id != O_State) return std::nullopt;
    return Output{GetState()};
}

/// For the model as it stands; 0 when nothing drives the parameter.
double VEQDynStateController::ComputeFormula(TYVDynOutputParamEnum id) const {
    const VEQDynParameterForExpression* parameter = FindParameterForExpression(id);
    const auto* driver = parameter ? static_cast<VEQDynParamController*>(parameter->GetController()) : nullptr;
    return driver && driver->GetExpression() ? driver->GetExpression()->Evaluate() : 0.0;
}

double VEQDynStateController::Measure() {
    const double excess = ComputeFormula(P_Condition) - conditionThreshold;
    // Controllers that switch together all see the old states.
    if (excess >= -GetTolerance()) nextState_ = ComputeFormula(P_State);
    return excess;
}

StateEvent::Consequence VEQDynStateController::Happen() {
    state_ = nextState_;
    return finalState == state_ ? eStop : eGoOn;
}
