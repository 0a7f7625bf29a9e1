#pragma once

#include <memory>

#include "Collision/VEQDynCollisionDetectionOp.h"

/// Knows which operator tests which pair of kinds. The order of the two matters: a sphere and a box have an operator, a
/// box and a sphere do not.
class VEQDynCollisionDetectionOpCreator {
public:
    static bool CanOperatorBeCreated(const VEQDynShape& a, const VEQDynShape& b);
    /// Whether the contacts of a pair, in any order, are searched for: then it helps to know where they were.
    static bool IsSearched(const VEQDynShape& a, const VEQDynShape& b);
    /// Null for a pair that nobody knows.
    static std::unique_ptr<VEQDynCollisionDetectionOp> CreateOperator(VEQMemAllocator& allocator, const VEQDynShape& a,
                                                                      const VEQDynShape& b);
    /// Makes an operator ready for two other shapes. Fails, and leaves it as it is, unless it is the one for such a
    /// pair.
    static TYVDynHRESULT ResetOperator(VEQDynCollisionDetectionOp* op, const VEQDynShape& a, const VEQDynShape& b);
};
