#pragma once

#include "Driver/Optimizers/VEQDynOptimizer.h"

/// Takes joints out of a model that hold only what others hold as well.
class VEQDynOptimizerRedundantConstraints final : public VEQDynOptimizer {
public:
    VEQDynOptimizerRedundantConstraints(VEQMemAllocator& allocator, TYVDynFactory& factory)
        : VEQDynOptimizer(allocator, factory, {}) {}

    /// Tries the candidates in their order; without any, all joints, those with the most degrees of freedom first.
    /// Those that move stay in the list.
    void Run(VEQDynSolver& solver) override;

    void AddCandidateJoint(VEQDynJoint& joint) { candidates_.emplace_back(&joint); }
    /// Returns how many are left.
    int RemoveCandidateJoint(const VEQDynJoint& joint);
    void SetCandidateJoints(Joints joints) { candidates_ = std::move(joints); }
    const Joints& GetCandidateJoints() const { return candidates_; }
    /// Forgets that the joint has been taken out.
    void RemoveAddedJoint(const VEQDynJoint& joint);

private:
    ~VEQDynOptimizerRedundantConstraints() override = default;

    Joints candidates_;
};
