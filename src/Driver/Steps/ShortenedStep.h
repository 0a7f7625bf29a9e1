#pragma once

#include "Driver/Steps/MechanismStep.h"

/// A step in joint coordinates that is done again, shorter, when its result is too rough. Where the host has fixed its
/// length, it stays as it is.
class ShortenedStep : private MechanismStep {
public:
    ShortenedStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms) : MechanismStep(solver, mechanisms) {}

    /// False when something could not be moved.
    bool Take();

private:
    double FindShare(int status);
    bool IsSunkTooDeep() const;
    bool HaveForcesJumped() const;
};
