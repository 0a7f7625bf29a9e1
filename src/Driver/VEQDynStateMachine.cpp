/*
 * Turns a state machine, given as transitions and state-dependent parameter values, into formulas
 * that controllers of the solver evaluate. Transitions and values are first collected;
 * `BuildController` then merges the transitions into one condition and one next state, and the
 * values into one formula for each target parameter. The state variable links the two halves: the
 * state controller is mapped to it, and the formulas compare it with state numbers. States are
 * therefore built before parameters.
 */
#include "Driver/VEQDynStateMachine.h"

#include <TYVDynamics/TYVDynParamController.h>
#include <TYVDynamics/TYVDynStateController.h>
#include <TYVDynamics/VEQKJFactory.h>

#include <algorithm>

#include "Driver/VEQDynSolver.h"
#include "Frame/PublishObject.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Model/Controllers/VEQDynParamController.h"

void VEQDynStateMachine::AddTransition(int from, int to, VEQKJExpression* expression, double scale) {
    // Written as a negation so that NaN is turned away along with zero and negative scales; the
    // division below needs a positive one.
    if (!(scale > 0.0)) return;
    VEQKJFactory& formulas = expression->GetFactory();
    // With a scale of 0.01, an expression of 0.005 is stored as 0.5. Conditions of different units
    // thus become comparable, which the choice among rival transitions relies on.
    transitions_.push_back({from, to, formulas.CreateQuotient(expression, formulas.CreateRealConstant(scale))});
}

void VEQDynStateMachine::AddThresholdTransition(int from, int to, VEQKJExpression* expression, double threshold,
                                                double scale, bool above) {
    VEQKJFactory& formulas = expression->GetFactory();
    const Formula limit = formulas.CreateRealConstant(threshold);
    // Positive once the threshold is passed in the wanted direction: for a threshold of 5 and a
    // scale of 0.1, both 5.05 with `above` and 4.95 without it end up as 0.5.
    const Formula excess =
        above ? formulas.CreateDifference(expression, limit) : formulas.CreateDifference(limit, expression);
    AddTransition(from, to, excess, scale);
}

void VEQDynStateMachine::AddStateParameter(int state, VEQDynImplClass* object, TYVDynOutputParamEnum parameter,
                                           VEQKJExpression* value) {
    if (object == this) return;  // it has no parameters, and would hold itself
    stateParameters_.push_back({state, VEQDynPublicRef<VEQDynImplClass>(object), parameter, value});
}

namespace {

/// With a public object, so that hosts find it in the solver.
template <class Public, class Controller = typename Public::Implementation>
VEQDynPublicRef<Controller> NewController(const VEQDynImplClass& machine) {
    TYVDynFactory& factory = machine.GetExpressionManager()->GetFactory();
    Controller* controller = MakeObject<Controller>(machine.GetMemAllocator(), machine.GetMemAllocator());
    Public* object = factory.Publish<Public>(controller);
    // Callers get an empty reference and have to test for it.
    if (!object) return {};
    // Takes hold of the controller before the public object is released.
    VEQDynPublicRef<Controller> made(controller);
    factory.Release(object);
    return made;
}

VEQDynPublicRef<VEQDynStateController> AddStateController(const VEQDynImplClass& machine, VEQDynSolver& solver,
                                                          VEQKJVariable* variable) {
    auto controller = NewController<TYVDynStateController>(machine);
    if (!controller) return {};
    controller->conditionTolerance = 1.0;  // conditions have been divided by their scale
    controller->MapOuputParamValue(O_State, variable);
    solver.AddController(*controller);
    return controller;
}

}  // namespace

int VEQDynStateMachine::BuildController(VEQDynSolver& solver) {
    // Without transitions there is nothing to switch, which counts as success. The result is kept
    // rather than returned at once, so that parameters are still bound when the states fail.
    const bool hasStates = transitions_.empty() || BuildStates(solver);
    const bool hasParameters = BuildStateParameters(solver);
    return hasStates && hasParameters ? 0 : 1;
}

bool VEQDynStateMachine::BuildStates(VEQDynSolver& solver) {
    // A variable that is already there keeps its value; a new one starts in the initial state, so
    // that formulas can read it from the beginning.
    if (!stateVariable) {
        stateVariable = transitions_.front().condition->GetFactory().CreateVariable();
        stateVariable->SetValue(initialState);
    }
    stateController_ = AddStateController(*this, solver, stateVariable);
    if (!stateController_) return false;
    stateController_->initialState = initialState;
    if (finalState) stateController_->finalState = *finalState;

    // Each output is the state of a controller that switches together with the machine. Formulas may read it, so that
    // all of them are made before anything is bound.
    std::vector<VEQDynPublicRef<VEQDynStateController>> holders;
    // An output whose controller could not be made leaves an empty entry, which keeps the indices
    // of `holders` and `outputs_` in step.
    for (const Output& output : outputs_)
        holders.push_back(AddStateController(*this, solver, output.variable));

    const std::vector<Transition> transitions = FindTransitions();
    // `FormulateChange` takes its factory from the first transition, so it must not get an empty
    // list.
    if (transitions.empty()) return false;
    const Change change = FormulateChange(transitions);
    const bool isBound = Bind(solver, *stateController_, P_Condition, change.condition) &&
                         Bind(solver, *stateController_, P_State, change.nextState);
    for (std::size_t i = 0; i < holders.size(); ++i) {
        if (holders[i] && Bind(solver, *holders[i], P_Condition, change.condition))
            Bind(solver, *holders[i], P_State, outputs_[i].value);
    }
    // False also when some transitions were dropped, though the remaining ones are bound and work.
    return isBound && transitions.size() == transitions_.size();
}

/// By state and target. One with a formula that cannot be bound leaves the others working.
std::vector<VEQDynStateMachine::Transition> VEQDynStateMachine::FindTransitions() const {
    std::vector<Transition> found;
    std::ranges::copy_if(transitions_, std::back_inserter(found), [this](const Transition& transition) {
        return bool(GetExpressionManager()->CreateExpression(transition.condition));
    });
    // Grouping by state is what `FormulateChange` needs: a state split into two groups would have
    // its earlier group hidden by the later one. Stability keeps duplicates in the order they were
    // added.
    std::ranges::stable_sort(found, {}, [](const Transition& t) { return std::pair(t.from, t.to); });
    return found;
}

/// By state, when it changes and what it becomes. A state from which nothing leads away has the condition 1, which is
/// never below the threshold before.
VEQDynStateMachine::Change VEQDynStateMachine::FormulateChange(const std::vector<Transition>& transitions) const {
    VEQKJFactory& formulas = transitions.front().condition->GetFactory();
    const Formula zero = formulas.GetZero();

    Change all{formulas.GetOne(), nullptr};
    for (auto first = transitions.begin(), next = first; first != transitions.end(); first = next) {
        Change here{first->condition, formulas.CreateIntegerConstant(first->to)};
        for (++next; next != transitions.end() && next->from == first->from; ++next) {
            // A change may take place a little early, when no condition is positive yet: then the nearest counts.
            const Formula waits = formulas.CreateAnd(formulas.CreateLessEqual(next->condition, zero),
                                                     formulas.CreateLess(next->condition, here.condition));
            // Conditions of -0.2 for state 1 and -0.1 for state 2 lead to 2, the nearest. With 0.5
            // and 0.3 the result is 2 as well: among positive conditions the highest target number
            // wins, not the largest value.
            here.nextState = formulas.CreateIfThenElse(waits, here.nextState, formulas.CreateIntegerConstant(next->to));
            here.condition = formulas.CreateMax(here.condition, next->condition);
        }
        const Formula isHere = IsInState(first->from);
        all.condition = formulas.CreateIfThenElse(isHere, here.condition, all.condition);
        // The first group's target stays unguarded as the innermost alternative. A state without
        // transitions would read it too, but its constant condition triggers no change.
        all.nextState =
            all.nextState ? formulas.CreateIfThenElse(isHere, here.nextState, all.nextState) : here.nextState;
    }
    return all;
}

bool VEQDynStateMachine::BuildStateParameters(VEQDynSolver& solver) {
    bool isComplete = true;
    for (auto parameter = stateParameters_.begin(); parameter != stateParameters_.end(); ++parameter) {
        const auto hasItsTarget = [&](const StateParameter& other) { return other.HasTargetOf(*parameter); };
        // The first entry of a target has already gathered the values of the later ones; binding
        // again would put a second controller on the same parameter.
        if (std::any_of(stateParameters_.begin(), parameter, hasItsTarget)) continue;
        // No short circuit: a parameter that cannot be bound does not keep the rest from being
        // tried.
        isComplete &= Bind(solver, *parameter->object, parameter->id, FormulateParameter(*parameter));
    }
    return isComplete;
}

/// Of all values that the parameter has been given; the last one for a state counts.
VEQDynStateMachine::Formula VEQDynStateMachine::FormulateParameter(const StateParameter& target) const {
    VEQKJFactory& formulas = target.value->GetFactory();
    // What the parameter becomes in states for which no value was given.
    Formula value = formulas.GetZero();
    for (const StateParameter& parameter : stateParameters_) {
        if (!parameter.HasTargetOf(target)) continue;
        if (!transitions_.empty()) {
            // Later entries wrap earlier ones and are tested first. Given 10 for state 1, 20 for
            // state 2 and then 30 for state 1, state 1 yields 30, state 2 yields 20 and state 3
            // yields 0.
            value = formulas.CreateIfThenElse(IsInState(parameter.state), parameter.value, value);
        } else if (parameter.state == initialState) {
            // The state cannot change here, so the choice is made while building. `IsInState` is
            // avoided because `BuildStates`, which creates the state variable, has not run.
            value = parameter.value;
        }
    }
    return value;
}

VEQDynStateMachine::Formula VEQDynStateMachine::IsInState(int state) const {
    VEQKJFactory& formulas = stateVariable->GetFactory();
    return formulas.CreateEqual(stateVariable, formulas.CreateIntegerConstant(state));
}

/// Lets an object's parameter follow a formula.
bool VEQDynStateMachine::Bind(VEQDynSolver& solver, VEQDynImplClass& object, TYVDynOutputParamEnum id,
                              Formula formula) {
    const VEQDynRef<VEQDynExpression> expression = GetExpressionManager()->CreateExpression(formula);
    // Leaves before the object is touched.
    if (!expression) return false;
    // An object may lack the parameter until it is mapped; the second lookup shows whether mapping
    // has produced it.
    if (!object.FindParameterForExpression(id)) object.MapOuputParamValue(id, nullptr);
    VEQDynParameterForExpression* parameter = object.FindParameterForExpression(id);
    const auto controller = parameter ? NewController<TYVDynParamController>(*this) : nullptr;
    if (!controller) return false;
    controller->SetInternal(true);
    controller->SetParameter(parameter);
    controller->SetExpression(expression.Get());
    solver.AddController(*controller);
    return true;
}
