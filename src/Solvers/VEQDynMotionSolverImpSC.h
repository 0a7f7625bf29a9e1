#pragma once

#include "Solvers/BoundedForces.h"
#include "Solvers/VEQDynMotionSolverImp.h"
#include "Solvers/VEQDynRRTree.h"

/// Motion solver of mechanisms in joint coordinates: each island is a tree whose joints hold exactly, with equations of
/// motion in the function graph.
class VEQDynMotionSolverImpSC final : public VEQDynMotionSolverImp {
public:
    explicit VEQDynMotionSolverImpSC(VEQDynSolver& solver);
    ~VEQDynMotionSolverImpSC() override;

    VEQDynFunctionFactory& GetFunctionFactory() { return *functions_; }
    const std::vector<std::unique_ptr<VEQDynRRTree>>& GetTrees() const { return trees_; }

    int StepBodies() override;

private:
    void Prepare();
    void BuildTrees();
    void CheckInertias() const;

    VEQDynRef<VEQDynFunctionFactory> functions_;
    std::vector<std::unique_ptr<VEQDynRRTree>> trees_;
    BoundedForces boundedForces_;
    VEQTYV3Vector gravity_;  // that the trees were made for
};
