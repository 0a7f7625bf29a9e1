#pragma once

#include <memory>
#include <utility>
#include <vector>

#include <TYVDynamics/VEQMemAllocator.h>

#include "Solvers/VEQDynConstraintSolverSimulator.h"
#include "Support/ThreadTeam.h"

/// Whether a load applies at a frame on another body that moves: what it does depends on who goes first.
bool LooksAtOthers(const VEQDynPhysical& body);

/// Solves islands side by side, on as many threads as the host allows. What becomes of an island depends on itself
/// alone, so the digits are the same whatever their number.
///
/// The host's code and memory serve one thread at a time: each helper has a simulator with memory of its own, and
/// islands that ask the host for something are left to the caller. What they have to tell the host waits in them.
class IslandTeam {
public:
    explicit IslandTeam(VEQDynConstraintSolverSimulator::Maker makeSimulator)
        : makeSimulator_(std::move(makeSimulator)) {}

    /// Advances those of the islands for which that is worth while and takes them from the list.
    void Advance(std::vector<VEQDynMSSimuIsland*>& islands, double step, ThreadTeam& threads,
                 VEQDynConstraintSolverSimulator& ofCaller);

private:
    struct Releaser {
        void operator()(VEQMemAllocator* allocator) const { allocator->Release(); }
    };
    struct Helper {
        std::unique_ptr<VEQMemAllocator, Releaser> memory;
        std::unique_ptr<VEQDynConstraintSolverSimulator> simulator;
    };

    const VEQDynConstraintSolverSimulator::Maker makeSimulator_;
    std::vector<Helper> helpers_;
    struct Shared {
        std::size_t work;
        VEQDynMSSimuIsland* island;
    };
    std::vector<Shared> shared_;  // work space, and so is the next one
    std::vector<VEQDynMSSimuIsland*> dealt_;
};
