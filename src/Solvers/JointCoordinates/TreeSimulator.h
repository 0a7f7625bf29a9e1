#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <vector>

#include "Solvers/JointCoordinates/BoundedForces.h"
#include "Solvers/JointCoordinates/StepChoice.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Solvers/Mechanisms/EnergyBalance.h"
#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"

class MotionOwner;

/// Moves islands with mechanisms in joint coordinates, and all others as in the default mode.
class TreeSimulator final : public VEQDynConstraintSolverSimulator {
public:
    TreeSimulator(VEQMemAllocator& allocator, MotionOwner& solver);

    bool Advance(VEQDynMSSimuIsland& island, double step) override;
    void GoBack(VEQDynMSSimuIsland& island, std::span<const WayBack> ways, double step) override;
    void GetApart(VEQDynMSSimuIsland& island, std::span<const SunkPlace> places, const LookAgain& lookAgain,
                  double step) override;
    bool AsksHost(const VEQDynMSSimuIsland& island) const override;
    /// The same for a mechanism that belongs to no island, because it only bends.
    bool Advance(VEQDynRRTree& tree, double step);
    /// Lets bodies part that have just met, as `BoundedForces` does.
    void Rebound(const VEQDynMSSimuIsland& island, double leastSpeed);

    /// That an exact integration may take.
    double GetLongestStep() const;

    // What the host hears (MechanismMessages.cpp)

    void ReportFailure(const VEQDynRRTree& tree) const;

private:
    /// What the host would hear of the way that an island takes. It does once no other way is tried.
    struct Troubles {
        bool outcomes[BoundedImpulses::eUnsolved + 1] = {};  // of `BoundedForces`
        std::vector<const VEQDynRRTree*> failed;
    };

    bool FollowsMotion() const;
    bool AdvanceAsChosen(VEQDynMSSimuIsland& island, double step);
    template <class Move>
    bool MoveInWorld(VEQDynMSSimuIsland& island, const Move& move);
    bool MayGetApart(const VEQDynMSSimuIsland& island);
    void GatherTrees(const VEQDynMSSimuIsland& island);
    void BeginSteps(TYVDynIntegratorType method, double h, double timeLeft);
    void LetGo(const VEQDynMSSimuIsland& island, double lag);
    /// As in the default mode.
    bool AdvanceInWorld(VEQDynMSSimuIsland& island, double h);
    bool AdvanceInBalance(VEQDynMSSimuIsland& island, double step);
    /// By a step or a part of it. What has to get somewhere has the time that is left.
    bool AdvanceMechanisms(VEQDynMSSimuIsland& island, double h, double timeLeft);
    bool AdvanceTrees();
    bool FollowTrees(VEQDynMSSimuIsland& island, double step);
    double GetTolerance(const VEQDynRRTree& tree) const;

    bool IsHarmless(BoundedImpulses::Outcome outcome, double h) const;
    void ReportTroubles(const VEQDynMSSimuIsland* island);
    void Report(BoundedImpulses::Outcome outcome, const VEQDynMSSimuIsland& island) const;
    void ReportSingularity(VEQDynRRTree& tree) const;

    MotionOwner& solver_;
    const StepChoice choice_;
    VEQDynMSOptimizedConstraintSolverSimulator loose_;  // of the default mode, for whatever goes on as there
    std::vector<VEQDynRRTree*> trees_;                  // of the island
    std::vector<TreeStep*> steps_;                      // that have begun
    Troubles troubles_;
    BoundedForces boundedForces_;
    EnergyBalance balance_{0.0};
    std::vector<double> forces_;  // along the coordinates of a tree; work space
};
