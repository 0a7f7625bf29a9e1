#pragma once

#include <optional>
#include <vector>

#include <TYVDynamics/VEQKJExpression.h>

#include "Frame/VEQDynPublicRef.h"
#include "Model/Controllers/VEQDynStateController.h"

/// Table of states, transitions and what depends on the state. It builds controllers for a solver and has no part in
/// the steps itself.
class VEQDynSolver;
class VEQDynStateMachine final : public VEQDynImplClass {
public:
    explicit VEQDynStateMachine(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    int initialState = 0;
    std::optional<int> finalState;
    VEQKJVariable* stateVariable = nullptr;  // of the host's formulas

    /// Leaves a state when the expression becomes positive. Ignored unless the scale is positive.
    void AddTransition(int from, int to, VEQKJExpression* expression, double scale);
    void AddThresholdTransition(int from, int to, VEQKJExpression* expression, double threshold, double scale,
                                bool above);
    void AddStateParameter(int state, VEQDynImplClass* object, TYVDynOutputParamEnum parameter, VEQKJExpression* value);
    void AddOutput(VEQKJVariable* variable, VEQKJExpression* value) { outputs_.push_back({variable, value}); }

    /// 0, or 1 when something could not be bound.
    int BuildController(VEQDynSolver& solver);
    /// Of the last build; null when there were no transitions.
    VEQDynStateController* GetStateController() const { return stateController_.Get(); }

private:
    using Formula = VEQKJExpression*;
    struct Transition {
        int from, to;
        Formula condition;
    };
    struct StateParameter {
        int state;
        VEQDynPublicRef<VEQDynImplClass> object;
        TYVDynOutputParamEnum id;
        Formula value;

        bool HasTargetOf(const StateParameter& other) const { return object == other.object && id == other.id; }
    };
    struct Output {
        VEQKJVariable* variable;
        Formula value;
    };
    struct Change {
        Formula condition, nextState;
    };

    ~VEQDynStateMachine() override = default;
    bool BuildStates(VEQDynSolver& solver);
    std::vector<Transition> FindTransitions() const;
    Change FormulateChange(const std::vector<Transition>& transitions) const;
    bool BuildStateParameters(VEQDynSolver& solver);
    Formula FormulateParameter(const StateParameter& target) const;
    Formula IsInState(int state) const;
    bool Bind(VEQDynSolver& solver, VEQDynImplClass& object, TYVDynOutputParamEnum id, Formula formula);

    std::vector<Transition> transitions_;
    std::vector<StateParameter> stateParameters_;
    std::vector<Output> outputs_;
    VEQDynPublicRef<VEQDynStateController> stateController_;
};
