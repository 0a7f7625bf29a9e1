#include "Solvers/VEQDynOptimizedMotionSolverImp.h"

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"

VEQDynOptimizedMotionSolverImp::VEQDynOptimizedMotionSolverImp(MotionOwner& solver)
    : VEQDynMotionSolverImp(solver, [&solver](VEQMemAllocator& allocator) {
          return std::make_unique<VEQDynMSOptimizedConstraintSolverSimulator>(allocator, solver);
      }) {}

/// A torsion spring pushes about an axis that turns with its bodies: as a plain force it would drive what tumbles.
bool VEQDynOptimizedMotionSolverImp::IsElastic(const VEQDynSpringBase& spring, double change) {
    return spring.IsAlwaysElastic() || spring.GetSpringType() == eTorsionSpring ||
           change > VEQDynSpringBase::mostChange;
}
