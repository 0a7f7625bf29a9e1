#pragma once

#include <functional>
#include <utility>

#include "Solvers/VEQDynMotionSolverImp.h"

// A step of all bodies, from its beginning until it holds. What must not be done in another order does not compile:
//
//     BegunStep begun(solver, h, mayGoBack);  // then come the contacts of the step
//     TakenStep taken = std::move(begun).Solve();
//     std::move(taken).Accept();              // or TakeBack(), and another one begins

/// A step that the bodies have taken, as a trial.
class [[nodiscard]] TakenStep {
public:
    /// 0: success; −1: some bodies could not be moved; 1: the step should be repeated with a shorter one.
    int GetStatus() const { return status_; }
    /// Whether it has begun as a step that may be taken back.
    bool MayGoBack() const { return mayGoBack_; }
    /// From now on it holds.
    void Accept() && { solver_.get().FinishStep(); }
    /// Everything is as it was when the step began.
    void TakeBack() && { solver_.get().TakeBackStep(); }

private:
    friend class BegunStep;
    TakenStep(VEQDynMotionSolverImp& solver, int status, bool mayGoBack)
        : solver_(solver), status_(status), mayGoBack_(mayGoBack) {}

    std::reference_wrapper<VEQDynMotionSolverImp> solver_;
    int status_;
    bool mayGoBack_;
};

class [[nodiscard]] BegunStep {
public:
    BegunStep(VEQDynMotionSolverImp& solver, double h, bool mayGoBack) : solver_(solver), mayGoBack_(mayGoBack) {
        if (mayGoBack) solver.KeepMotion();
        solver.SetTimeStep(h);
    }
    TakenStep Solve() && {
        const int status = solver_.StepBodies();
        solver_.MeasureLongestPart();
        solver_.TellLoads();
        return {solver_, status, mayGoBack_};
    }

private:
    VEQDynMotionSolverImp& solver_;
    bool mayGoBack_;
};
