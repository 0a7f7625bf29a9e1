#pragma once

#include <vector>

#include "Collision/VEQDynCollisionDetectionOp.h"

/// Keeps of many contacts of one pair the deepest and those that span the contact area: at most five for each side that
/// the shape is touched from, so that a body in a corner keeps its walls.
class VEQDynCollisionReduction {
public:
    /// Looks at the contacts from the first one given on. Where those of one side span less than the tolerance in a
    /// direction, none is kept for their extent along it.
    static void Run(std::vector<VEQDynCDContact>& contacts, std::size_t first, double tolerance = 0.0);
};
