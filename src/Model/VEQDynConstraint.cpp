#include "Model/VEQDynConstraint.h"

#include "Model/VEQDynCollidable.h"

VEQDynSolver* VEQDynCollidableRelation::GetSolver() const {
    return a_ ? a_->GetSolver() : nullptr;
}
