#pragma once

#include "Driver/Steps/MechanismStep.h"

/// A step in joint coordinates that is done again, shorter, when its result is too rough. Where the host has fixed its
/// length, it stays as it is.
class ShortenedStep final : public MechanismStep {
public:
    ShortenedStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms) : MechanismStep(solver, mechanisms) {}

    bool Take() override;

private:
    double FindShare(const TakenStep& step);
    bool IsSunkTooDeep() const;
    bool HaveForcesJumped() const;
};
