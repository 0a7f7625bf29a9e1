#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynSolver;
class TYVDynStateController;
class VEQDynStateMachine;
class VEQKJExpression;
class VEQKJVariable;

/// Lets a machine go through numbered states: a press that closes until the force is reached, waits, and opens again.
///
///     machine->AddThresholdTransition(closing, waiting, force, 2000.0, 1.0, true);
///     machine->AddThresholdTransition(waiting, opening, time, 3.0, 1e-3, true);
///     machine->AddStateParameter(closing, motor, P_Target, formulas.CreateRealConstant(0.1));
///     machine->AddStateParameter(opening, motor, P_Target, formulas.CreateRealConstant(-0.2));
///     machine->BuildController(solver);
///
/// It works in joint coordinates (`TYVDynSolver::EnableRRMode`). Describe it first and build it then; afterwards the
/// solver runs by itself what has been built, and changes to the machine count for its next build. Formulas are in the
/// host's units; their variables are bound to quantities of the model by `TYVDynObject::MapOuputParamValue`, and their
/// factory has to outlive the solver.
class TYVDynStateMachine final : public TYVDynObject {
public:
    using Implementation = VEQDynStateMachine;
    TYVDynStateMachine(VEQDynStateMachine& implementation, TYVDynFactory& factory);

    virtual void SetInitialState(int state);
    virtual int GetInitialState() const;
    /// The call of `Simulate` in which it is reached ends there, with the message "Stop event". The host's loop goes on
    /// unless it asks for the state; the machine's parameters are 0 then, like those of any state that sets none.
    virtual void SetFinalState(int state);
    virtual bool HasFinalState() const;
    virtual int GetFinalState() const;

    /// Variable by which formulas read the state. The first build makes one if the host has not given any.
    virtual void SetStateVariable(VEQKJVariable* variable);
    virtual VEQKJVariable* GetStateVariable() const;

    /// Leaves a state when the formula rises above the threshold, or falls below it. The place where it does so is
    /// found to half the scale, which must be positive; a transition without such a scale is ignored.
    virtual void AddThresholdTransition(int from, int to, VEQKJExpression* expression, double threshold, double scale,
                                        bool above);
    /// Leaves a state when the formula becomes positive; one that is so already when the state begins has to fall below
    /// 0 first. Among several at once the one with the highest target wins.
    virtual void AddTransition(int from, int to, VEQKJExpression* expression, double scale);

    /// Value of an object's parameter in one state. It is 0 in the states that are given none.
    virtual void AddStateParameter(int state, TYVDynObject* object, TYVDynOutputParamEnum parameter,
                                   VEQKJExpression* value);
    /// Lets a variable have the value that the formula had when the state changed last; 0 before the first change.
    virtual void AddOutput(VEQKJVariable* variable, VEQKJExpression* value);

    /// Holds the state. Null before a build, and for a machine without transitions.
    virtual TYVDynStateController* GetStateController() const;
    /// 0, or 1 when something could not be bound: a formula with a variable that stands for nothing, or an object
    /// without that parameter. The rest has been built all the same. 4 without a solver: then nothing has.
    virtual int BuildController(TYVDynSolver* solver);
    virtual VEQDynStateMachine& GetTYVDynStateMachineImpl() const;
};
