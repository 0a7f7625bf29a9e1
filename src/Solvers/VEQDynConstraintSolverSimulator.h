#pragma once

#include <functional>
#include <memory>
#include <span>

#include "Model/LastWay.h"

struct MotionSettings;
class VEQDynMSSimuIsland;
class VEQMemAllocator;

/// Advances one simulation island after the other, with the work space that it takes. Islands that are solved side by
/// side have a simulator for each thread.
class VEQDynConstraintSolverSimulator {
public:
    using Maker = std::function<std::unique_ptr<VEQDynConstraintSolverSimulator>(VEQMemAllocator& allocator)>;

    virtual ~VEQDynConstraintSolverSimulator() = default;

    /// One step. False: some of its bodies could not be moved.
    virtual bool Advance(VEQDynMSSimuIsland& island, double step) = 0;
    /// Once a step of this length holds: takes mechanisms back to where they have met others.
    virtual void GoBack(VEQDynMSSimuIsland&, std::span<const WayBack>, double) {}
    /// Likewise: takes bodies that joints hold out of those into whom it has taken them.
    virtual void GetApart(VEQDynMSSimuIsland&, std::span<const SunkPlace>, const LookAgain&, double) {}
    /// Whether that may call the host's code, which serves one thread at a time.
    virtual bool AsksHost(const VEQDynMSSimuIsland& island) const;
    /// Whether it lets all threads work on that island.
    virtual bool Divides(const VEQDynMSSimuIsland&) const { return false; }

protected:
    explicit VEQDynConstraintSolverSimulator(const MotionSettings& settings) : settings_(settings) {}

    const MotionSettings& settings_;
};
