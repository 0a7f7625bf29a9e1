#pragma once

#include <algorithm>
#include <functional>
#include <memory>

struct MotionSettings;
class VEQDynMSSimuIsland;
class VEQMemAllocator;

/// Advances one simulation island after the other, with the work space that it takes. Islands that are solved side by
/// side have a simulator for each thread.
class VEQDynConstraintSolverSimulator {
public:
    using Maker = std::function<std::unique_ptr<VEQDynConstraintSolverSimulator>(VEQMemAllocator& allocator)>;

    virtual ~VEQDynConstraintSolverSimulator() = default;

    /// One step. 0: success; −1: hard failure; 1: the step should be repeated with a shorter one.
    virtual int Advance(VEQDynMSSimuIsland& island, double step) = 0;
    /// Whether that may call the host's code, which serves one thread at a time.
    virtual bool AsksHost(const VEQDynMSSimuIsland& island) const;

    /// Of two answers, the one that counts for both.
    static int GetGraver(int a, int b) { return a == -1 || b == -1 ? -1 : std::max(a, b); }

protected:
    explicit VEQDynConstraintSolverSimulator(const MotionSettings& settings) : settings_(settings) {}

    const MotionSettings& settings_;
};
