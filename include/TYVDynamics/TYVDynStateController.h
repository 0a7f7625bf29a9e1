#pragma once

#include <TYVDynamics/TYVDynController.h>

class VEQDynStateController;

/// A number that changes when a formula of the host's rises through a threshold. It works in joint coordinates
/// (`TYVDynSolver::EnableRRMode`) while it is in a solver.
///
/// Formulas drive its parameters: `P_Condition` says when the state changes, `P_State` what it becomes then. Others can
/// read it as `O_State`. `TYVDynStateMachine` makes such controllers for a whole table of states.
///
/// The condition has to lie below the threshold before it can rise through it. Steps are shortened until they end where
/// it does so, within half the tolerance, provided that the solver may choose its steps.
class TYVDynStateController final : public TYVDynController {
public:
    using Implementation = VEQDynStateController;
    TYVDynStateController(VEQDynStateController& implementation, TYVDynFactory& factory);

    virtual void SetConditionTolerance(double tolerance);
    virtual double GetConditionTolerance() const;
    virtual void SetConditionThreshold(double threshold);
    virtual double GetConditionThreshold() const;

    /// The state until the first change.
    virtual void SetInitialState(double state);
    virtual double GetInitialState() const;
    /// The simulation stops as soon as it is reached; without one it never does so.
    virtual void SetFinalState(double state);
    virtual bool HasFinalState() const;
    virtual double GetFinalState() const;
    virtual VEQDynStateController& GetTYVDynStateControllerImpl() const;
};
