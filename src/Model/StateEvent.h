#pragma once

/// Something that happens as soon as a function of the state rises through 0, such as a change of state in a machine.
///
/// Whoever wants one adds it to the solver (`VEQDynSolver::AddStateEvent`), which works in joint coordinates only. The
/// solver measures it after every step. A step in which the function passes 0 is done again, shorter, until it ends
/// within the event's tolerance; then the event happens, and the motion goes on from there. Where steps cannot be
/// shortened it happens at the end of the step.
class StateEvent {
public:
    virtual ~StateEvent() = default;

    /// Of the model as it stands; the inputs of all formulas are up to date. The event waits while this is below 0, and
    /// does not wait after it has happened until it has been below 0 again.
    virtual double Measure() = 0;
    /// How far from 0 the function may be, on either side, when the event happens.
    virtual double GetTolerance() const = 0;

    enum Consequence { eGoOn, eStop };
    /// Does what follows from the event; it may change anything in the model. `eStop` ends the host's step here.
    virtual Consequence Happen() = 0;
};
