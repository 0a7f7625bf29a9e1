#pragma once

#include "Solvers/VEQDynMSProximityIsland.h"
#include "Solvers/VEQDynMotionSolverImp.h"

/// Motion solver of the default mode: an iterative constraint solver for bodies that touch, a plain time integrator for
/// free ones. Contacts start from the impulses of the step before. Bodies that come to rest together sleep together.
class VEQDynOptimizedMotionSolverImp final : public VEQDynMotionSolverImp {
public:
    explicit VEQDynOptimizedMotionSolverImp(VEQDynSolver& solver);
    ~VEQDynOptimizedMotionSolverImp() override;

    void SetTimeStep(double step) override;
    void RemovePhysical(VEQDynPhysical* physical, bool removeJoints, bool markModified) override;
    void AddCollisionResponses(const VEQDynCollisionList& responses) override;
    void UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& changed) override;
    void ResetBodyImpulses(VEQDynPhysical& body) override;
    int UpdateFrozenIslands() override;
    int StepIslands() override;

private:
    void WakeHitIslands();
    void WakeDisturbedIslands();
    void Wake(VEQDynMSProximityIsland& island);
    void RememberContacts();
    void BuildIslands();
    void FillIsland(VEQDynPhysical& seed, int index);
    void StepFreeBodies();
    void FreezeRestingGroups();
    void MergeTouchingSleepers();

    std::vector<std::unique_ptr<VEQDynMSProximityIsland>> asleep_;
    bool recomputeDamping_ = true;

    // Work space that lives across steps
    std::vector<VEQDynPhysical*> stack_;
    std::vector<int> groupOf_;  // forest over the bodies: parent of each
};
