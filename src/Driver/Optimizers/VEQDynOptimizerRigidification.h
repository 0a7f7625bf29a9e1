#pragma once

#include "Driver/Optimizers/VEQDynOptimizer.h"

/// Replaces all joints between two bodies by one that leaves them the same motion, a rigid joint unless the host allows
/// further kinds.
class VEQDynOptimizerRigidification final : public VEQDynOptimizer {
public:
    VEQDynOptimizerRigidification(VEQMemAllocator& allocator, TYVDynFactory& factory)
        : VEQDynOptimizer(allocator, factory, {eRigid}) {}

    void Run(VEQDynSolver& solver) override;

private:
    ~VEQDynOptimizerRigidification() override = default;

    void Replace(VEQDynSolver& solver, Joints joints);
};
