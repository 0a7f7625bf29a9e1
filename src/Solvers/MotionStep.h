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
    /// From now on it holds.
    void Accept() && { solver_.get().FinishStep(); }
    /// Everything is as it was when the step began, which had to know that it might go back.
    void TakeBack() && { solver_.get().TakeBackStep(); }

private:
    friend class BegunStep;
    TakenStep(VEQDynMotionSolverImp& solver, int status) : solver_(solver), status_(status) {}

    std::reference_wrapper<VEQDynMotionSolverImp> solver_;
    int status_;
};

class [[nodiscard]] BegunStep {
public:
    BegunStep(VEQDynMotionSolverImp& solver, double h, bool mayGoBack) : solver_(solver) {
        if (mayGoBack) solver.KeepMotion();
        solver.SetTimeStep(h);
    }
    TakenStep Solve() && {
        const int status = solver_.StepBodies();
        solver_.TellLoads();
        return {solver_, status};
    }

private:
    VEQDynMotionSolverImp& solver_;
};
