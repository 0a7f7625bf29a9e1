#pragma once

#include "Model/VEQDynPhysical.h"
#include "Solvers/BoundedForces.h"
#include "Solvers/VEQDynOptimizedMotionSolverImp.h"
#include "Solvers/VEQDynRRTree.h"

struct ModelObjects;

/// Motion solver of mechanisms in joint coordinates: each mechanism is a tree whose joints hold exactly, with equations
/// of motion in the function graph. Bodies that neither joints nor springs tie to others move as in the default mode.
class VEQDynMotionSolverImpSC final : public VEQDynOptimizedMotionSolverImp {
public:
    explicit VEQDynMotionSolverImpSC(VEQDynSolver& solver);
    ~VEQDynMotionSolverImpSC() override;

    VEQDynFunctionFactory& GetFunctionFactory() { return *functions_; }
    const std::vector<std::unique_ptr<VEQDynRRTree>>& GetTrees() const { return trees_; }

    void RemovePhysical(VEQDynPhysical* physical, bool removeJoints, bool markModified) override;

    int PreSolveVelocities() override { return Presolve(nullptr); }
    int RunInitialConditions(const VEQDynInitialConditions& conditions) override;
    double MeasureMissingPower() override;
    int UpdateMatrices() override;

    /// One attempt at a step. It has to be finished or taken back.
    int StepBodies() override;
    using VEQDynOptimizedMotionSolverImp::FinishStep;
    /// Remembers everything that a step changes, for `TakeBackStep`.
    void KeepMotion();
    void TakeBackStep();

    std::shared_ptr<VEQDynGraphDataModel> BuildGraphDataModel(bool inHostUnits) override;
    bool RebuildFromGraphDataModel(const VEQDynGraphDataModel& model) override;
    void MoveAside() override;
    void MoveBack() override { TakeBackStep(); }

    /// Builds the equations of what has changed, and follows what the host has done to bodies.
    void Prepare();

private:
    int Presolve(const VEQDynInitialConditions* conditions);
    template <class Visit>
    void ForEachPresolve(Visit visit);
    void BuildTrees();
    void ForgetTrees();
    /// Calls `visit` with each joint and spring and its bodies.
    template <class Visit>
    void ForEachTie(Visit visit) const;
    void CheckInertias() const;
    void TieBodies() override;
    bool UsesMeanSpeed() const override;
    int AdvanceIsland(VEQDynMSSimuIsland& island) override;

    // Snapshots (MechanismSnapshot.cpp)
    void StoreMotion(const ModelObjects& objects, VEQDynGraphDataModel& model) const;
    void ArrangeBodies(const ModelObjects& objects, const VEQDynGraphDataModel& model);
    void RestoreMotion(const ModelObjects& objects, const VEQDynGraphDataModel& model);
    void RestoreContacts(const ModelObjects& objects, const VEQDynGraphDataModel& model);

    VEQDynRef<VEQDynFunctionFactory> functions_;
    std::vector<std::unique_ptr<VEQDynRRTree>> trees_;
    std::vector<VEQDynRRTree*> treesOfIsland_;
    BoundedForces boundedForces_;
    std::vector<std::pair<VEQDynPhysical*, VEQDynPhysical::Motion>> keptMotions_;  // of all bodies
    VEQTYV3Vector gravity_;                                                        // that the trees were made for
    std::vector<DofRelation> relations_, newRelations_;                            // likewise
};
