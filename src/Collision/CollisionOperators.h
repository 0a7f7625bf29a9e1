#pragma once

#include <memory>

#include "Collision/VEQDynCollisionDetectionOp.h"

/// One operator for each pair of kinds that has been asked for. They live on from pair to pair.
class CollisionOperators {
public:
    explicit CollisionOperators(VEQMemAllocator& allocator) : allocator_(allocator) {}

    /// Operator set to the two shapes, with default modes and tolerances; null for a pair that nobody knows.
    VEQDynCollisionDetectionOp* Get(const VEQDynShape& a, const VEQDynShape& b);

private:
    VEQMemAllocator& allocator_;
    std::unique_ptr<VEQDynCollisionDetectionOp> operators_[eShapeThreshold + 1][eShapeThreshold + 1];
};
