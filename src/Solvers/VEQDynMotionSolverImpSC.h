#pragma once

#include "Model/VEQDynPhysical.h"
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

    /// One attempt at a step. It has to be finished or taken back.
    int StepBodies() override;
    void FinishStep();
    void TakeBackStep();
    /// The host's forces so far are put back when the step is taken back.
    void KeepForces();

private:
    void Prepare();
    void BuildTrees();
    void CheckInertias() const;

    VEQDynRef<VEQDynFunctionFactory> functions_;
    std::vector<std::unique_ptr<VEQDynRRTree>> trees_;
    BoundedForces boundedForces_;
    std::vector<VEQDynPhysical::GatheredForces> keptForces_;  // of all bodies
    VEQTYV3Vector gravity_;                                   // that the trees were made for
};
