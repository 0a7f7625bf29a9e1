#pragma once

class TYVDynSolver;

/// What an object looks like that follows the steps which the integrator TYVDyn_DASSL takes inside a step of the host.
/// A host derives its own from this class, gives it to `TYVDynSolver::SetUserPointer` and sets the environment variable
/// TYVDynTStopInternalFrames to "1" or "true", in any letter case, before it makes the first step. Without the variable
/// that pointer may be anything.
///
/// All bodies take a step together: up to the end of the host's step, or to where bodies meet or something else
/// happens. Between its beginning and its end, mechanisms that are followed show the steps that they take by
/// themselves, one mechanism after the other. The first twenty operations belong to the host.
class TYVDynInternalFrameObserver {
public:
    virtual void Operation1() {}
    virtual void Operation2() {}
    virtual void Operation3() {}
    virtual void Operation4() {}
    virtual void Operation5() {}
    virtual void Operation6() {}
    virtual void Operation7() {}
    virtual void Operation8() {}
    virtual void Operation9() {}
    virtual void Operation10() {}
    virtual void Operation11() {}
    virtual void Operation12() {}
    virtual void Operation13() {}
    virtual void Operation14() {}
    virtual void Operation15() {}
    virtual void Operation16() {}
    virtual void Operation17() {}
    virtual void Operation18() {}
    virtual void Operation19() {}
    virtual void Operation20() {}

    /// A step begins.
    virtual void BeginInternalFrame(double time, TYVDynSolver* solver) = 0;
    /// A step has led to this time. Its bodies stand and move as they do then, its joints and motors tell what they
    /// carry and give then, and the solver's events are the contacts of that moment. Nothing may be changed.
    virtual void EndInternalFrame(double time, TYVDynSolver* solver) = 0;

protected:
    ~TYVDynInternalFrameObserver() = default;
};
