#pragma once

#include "Solvers/VEQDynMotionSolverImp.h"

/// Motion solver of the default mode: an iterative constraint solver for bodies that touch or have joints.
class VEQDynOptimizedMotionSolverImp final : public VEQDynMotionSolverImp {
public:
    explicit VEQDynOptimizedMotionSolverImp(MotionOwner& solver);

private:
    bool IsElastic(const VEQDynSpringBase& spring, double change) override;
};
