/*
 * Lets a host describe a state machine and then build its controller with a solver. States are
 * plain integers; transitions, state parameters and outputs are added to the implementation one at
 * a time, and BuildController hands over the solver and returns an integer code. The Add methods
 * return nothing, so an entry dropped for a null pointer or a bad number gives the caller no
 * result to test.
 */
#include <TYVDynamics/TYVDynStateMachine.h>

#include <TYVDynamics/TYVDynSolver.h>
#include <TYVDynamics/TYVDynStateController.h>

#include "Driver/VEQDynStateMachine.h"
#include "Facades/MemoryGuard.h"
#include "Frame/PublishObject.h"

TYVDynStateMachine* TYVDynFactory::CreateStateMachine() {
    return Create<TYVDynStateMachine>(allocator_);
}

TYVDynStateMachine::TYVDynStateMachine(VEQDynStateMachine& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynStateMachine& TYVDynStateMachine::GetTYVDynStateMachineImpl() const {
    return static_cast<VEQDynStateMachine&>(*GetImplementation());
}

void TYVDynStateMachine::SetInitialState(int state) {
    GetTYVDynStateMachineImpl().initialState = state;
}

int TYVDynStateMachine::GetInitialState() const {
    return GetTYVDynStateMachineImpl().initialState;
}

void TYVDynStateMachine::SetFinalState(int state) {
    GetTYVDynStateMachineImpl().finalState = state;
}

bool TYVDynStateMachine::HasFinalState() const {
    return GetTYVDynStateMachineImpl().finalState.has_value();
}

int TYVDynStateMachine::GetFinalState() const {
    // An unset final state also reads as 0, which may be a real state number; HasFinalState
    // separates the two cases.
    return GetTYVDynStateMachineImpl().finalState.value_or(0);
}

void TYVDynStateMachine::SetStateVariable(VEQKJVariable* variable) {
    GetTYVDynStateMachineImpl().stateVariable = variable;
}

VEQKJVariable* TYVDynStateMachine::GetStateVariable() const {
    return GetTYVDynStateMachineImpl().stateVariable;
}

void TYVDynStateMachine::AddThresholdTransition(int from, int to, VEQKJExpression* expression, double threshold,
                                                double scale, bool above) {
    // The scale must pass the plain number test, while the threshold may be infinite. A refusal
    // here adds no transition at all.
    if (!expression || RefuseBadNumbers(*this, OrInfinite{threshold}, scale)) return;
    GetTYVDynStateMachineImpl().AddThresholdTransition(from, to, expression, threshold, scale, above);
}

void TYVDynStateMachine::AddTransition(int from, int to, VEQKJExpression* expression, double scale) {
    if (!expression || RefuseBadNumbers(*this, scale)) return;
    GetTYVDynStateMachineImpl().AddTransition(from, to, expression, scale);
}

void TYVDynStateMachine::AddStateParameter(int state, TYVDynObject* object, TYVDynOutputParamEnum parameter,
                                           VEQKJExpression* value) {
    if (!object || !value) return;
    // Naming the member through this class is allowed even where it is protected in the base, and
    // the resulting pointer can be applied to another kind of TYVDynObject. A direct
    // object->GetImplementation() would not compile for a protected member.
    constexpr auto getImplementation = &TYVDynStateMachine::GetImplementation;  // of any object
    GetTYVDynStateMachineImpl().AddStateParameter(state, (object->*getImplementation)(), parameter, value);
}

void TYVDynStateMachine::AddOutput(VEQKJVariable* variable, VEQKJExpression* value) {
    if (variable && value) GetTYVDynStateMachineImpl().AddOutput(variable, value);
}

TYVDynStateController* TYVDynStateMachine::GetStateController() const {
    const VEQDynStateController* controller = GetTYVDynStateMachineImpl().GetStateController();
    return controller ? static_cast<TYVDynStateController*>(controller->GetPublicObject()) : nullptr;
}

int TYVDynStateMachine::BuildController(TYVDynSolver* solver) {
    // The solver is tested before the lambda runs, because the lambda dereferences it.
    if (!solver) return TYVDynCreateError_Missing;
    return SpeakAfterwards(
        [&]() -> int { return GetTYVDynStateMachineImpl().BuildController(solver->GetTYVDynSolverImpl()); });
}
