/*
 * Gives a host access to the tolerance, threshold, and start and end states held by a state
 * controller's implementation. Each setter tests its number first and returns without storing a
 * refused one, so the previous value stays. The end state is optional, which is why it has a query
 * of its own.
 */
#include <TYVDynamics/TYVDynStateController.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/Controllers/VEQDynStateController.h"

TYVDynStateController* TYVDynFactory::CreateStateController() {
    return Create<TYVDynStateController>(allocator_);
}

TYVDynStateController::TYVDynStateController(VEQDynStateController& implementation, TYVDynFactory& factory)
    : TYVDynController(implementation, factory) {}

VEQDynStateController& TYVDynStateController::GetTYVDynStateControllerImpl() const {
    return static_cast<VEQDynStateController&>(*GetImplementation());
}

void TYVDynStateController::SetConditionTolerance(double tolerance) {
    // OrInfinite lets an infinite tolerance through; the threshold and the states are tested
    // without that allowance.
    if (RefuseBadNumbers(*this, OrInfinite{tolerance})) return;
    GetTYVDynStateControllerImpl().conditionTolerance = tolerance;
}

double TYVDynStateController::GetConditionTolerance() const {
    return GetTYVDynStateControllerImpl().conditionTolerance;
}

void TYVDynStateController::SetConditionThreshold(double threshold) {
    if (RefuseBadNumbers(*this, threshold)) return;
    GetTYVDynStateControllerImpl().conditionThreshold = threshold;
}

double TYVDynStateController::GetConditionThreshold() const {
    return GetTYVDynStateControllerImpl().conditionThreshold;
}

void TYVDynStateController::SetInitialState(double state) {
    if (RefuseBadNumbers(*this, state)) return;
    GetTYVDynStateControllerImpl().initialState = state;
}

double TYVDynStateController::GetInitialState() const {
    return GetTYVDynStateControllerImpl().initialState;
}

void TYVDynStateController::SetFinalState(double state) {
    if (RefuseBadNumbers(*this, state)) return;
    GetTYVDynStateControllerImpl().finalState = state;
}

bool TYVDynStateController::HasFinalState() const {
    return GetTYVDynStateControllerImpl().finalState.has_value();
}

double TYVDynStateController::GetFinalState() const {
    // An unset final state reads as 0.0, the same as one that was set to 0.0, so ask HasFinalState
    // to tell them apart.
    return GetTYVDynStateControllerImpl().finalState.value_or(0.0);
}
