/*
 * Asks only the first collidable for the solver, never the second.
 */
#include "Model/VEQDynConstraint.h"

#include "Model/VEQDynCollidable.h"

Simulation* VEQDynCollidableRelation::GetSolver() const {
    return a_ ? a_->GetSolver() : nullptr;
}
