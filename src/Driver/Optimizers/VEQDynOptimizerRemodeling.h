#pragma once

#include "Driver/Optimizers/VEQDynOptimizerRedundantConstraints.h"
#include "Frame/VEQDynRef.h"

/// Joins bodies directly that hang together over others, by rigid joints or sliders, and takes out what has become
/// redundant.
class VEQDynOptimizerRemodeling final : public VEQDynOptimizer {
public:
    VEQDynOptimizerRemodeling(VEQMemAllocator& allocator, TYVDynFactory& factory);
    bool IsComplete() const { return static_cast<bool>(redundancies_); }

    void Run(VEQDynSolver& solver) override;

    bool onlyProposes = false;  // and leaves the model alone

private:
    ~VEQDynOptimizerRemodeling() override = default;

    /// Joints with less than two degrees of freedom for movable bodies that no joint connects.
    void ProposeJoints(VEQDynSolver& solver);
    /// Tries the proposed joints one after the other, and keeps those that make others redundant.
    void TryJoints(VEQDynSolver& solver);
    void RemoveRedundantJoints(VEQDynSolver& solver);
    void WriteDownRemovedJoints();

    bool WasInModel(const JointRef& joint) const;

    VEQDynRef<VEQDynOptimizerRedundantConstraints> redundancies_;
    Joints initialJoints_;  // of the model, when the run began
};
