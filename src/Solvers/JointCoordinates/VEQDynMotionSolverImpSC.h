#pragma once

#include "Solvers/JointCoordinates/MechanismTrees.h"
#include "Solvers/JointCoordinates/StepChoice.h"
#include "Solvers/JointCoordinates/TreeSimulator.h"

class VEQDynDofLimitController;
class VEQDynInitialConditions;
struct EquilibriumSearch;
struct ModelObjects;
struct SimulationSnapshot;

/// Motion solver of mechanisms in joint coordinates. Bodies that neither joints nor springs tie to others move as in
/// the default mode.
class VEQDynMotionSolverImpSC final : public MechanismTrees {
public:
    explicit VEQDynMotionSolverImpSC(MotionOwner& solver);

    // Before the first step. 0: done; above: number of speeds that cannot be had

    /// Brings the bodies to where the joints can hold them, and the motors to their speeds.
    int PreSolveVelocities() { return Presolve(nullptr); }
    /// The same with what the host wants.
    int RunInitialConditions(const VEQDynInitialConditions& conditions);
    /// Brings the mechanisms to where they rest. False: one of them finds no such place; all of them stay where they
    /// are then. Loose bodies do not take part.
    bool PreSolvePositions(const EquilibriumSearch& search);
    /// How much the motors have still to do until they run at their speeds.
    double MeasureMissingPower();

    /// Finds the forces that would hold the locked degrees of freedom where they are; joints then know them.
    int UpdateMatrices();

    /// Moves every mechanism a little, as its joints allow, and back again: what fits in both places fits for good.
    void MoveAside();
    void MoveBack() { TakeBackStep(); }

    /// Where the simulation stands. Host units are for readers: only what describes joints is in them.
    std::shared_ptr<SimulationSnapshot> BuildGraphDataModel(bool inHostUnits);
    /// Whether a snapshot is of these bodies, joints and springs, whatever its units.
    bool Knows(const SimulationSnapshot& model) const;
    /// Whether it is, but in other units.
    bool KnowsInOtherUnits(const SimulationSnapshot& model) const;
    /// Goes on from a snapshot. False when it is one of another model; nothing has changed then.
    bool RebuildFromGraphDataModel(const SimulationSnapshot& model);
    /// Puts all bodies to where a snapshot has them that knows nothing else, and moves the first mechanism as it does.
    /// False as above.
    bool PlaceBodies(const SimulationSnapshot& model);

    // Steps

    /// Whether everything in the last step could be followed. What touches something, or has laws that are made for
    /// steps, cannot: its forces were constant throughout the step.
    bool HasFollowedAll() const { return hasFollowedAll_; }
    /// Lets bodies part that have just met at more than a given speed, between two steps.
    void Rebound(const VEQDynCollisionList& contacts, double leastSpeed);

    /// Whether the step has taken a joint much farther past the limit of a controller than it was before.
    bool IsLimitViolated() const;
    /// Whether a mechanism cannot be put together, and waits for the host to mend it.
    bool HasGivenUpAny() const;

private:
    void KeepMotion() override;
    void AddCollisionResponses(const VEQDynCollisionList& responses) override;
    bool StepBodies(const std::function<void()>& pushByFields) override;
    void TakeBackStep() override;
    void TieBodies() override;
    bool IsElastic(const VEQDynSpringBase& spring, double change) override;
    void TieSpringsTogether() override;
    void ReportCrowds();
    bool CanFollowBeams(const TreeParts& parts) const override { return choice_.CanFollowBeams(parts, GetStep()); }
    double FindLongestPartOfModes() const override;
    bool HasModes() const override {
        return std::ranges::any_of(trees_, [](const auto& tree) { return tree->HasModes(); });
    }
    bool MaySleep() const override { return !FollowsMotion(); }
    bool TakesTooLong() const override;
    TYVDynIntegratorType GetMethod() const override { return choice_.GetMethod(); }
    TreeSimulator& GetSimulator() const { return static_cast<TreeSimulator&>(*simulator_); }

    // Initial conditions (MechanismPresolve.cpp)
    int Presolve(const VEQDynInitialConditions* conditions);

    // Snapshots (MechanismSnapshot.cpp)
    void StoreMotion(const ModelObjects& objects, SimulationSnapshot& model) const;
    void Arrange(const ModelObjects& objects, const SimulationSnapshot& model);
    void RestoreMotion(const ModelObjects& objects, const SimulationSnapshot& model);
    void RestoreContacts(const ModelObjects& objects, const SimulationSnapshot& model);

    const StepChoice choice_;
    bool hasFollowedAll_ = true;
    bool hasToldOfCrowd_ = false;
    std::vector<std::pair<const VEQDynDofLimitController*, double>> keptExcesses_;
};
