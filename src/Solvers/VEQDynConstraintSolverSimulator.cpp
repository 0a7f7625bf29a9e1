#include "Solvers/VEQDynConstraintSolverSimulator.h"

#include <cstdlib>

namespace {

/// The first character of VEQDYN_NEW_INTEGRATOR, when it is a digit from 1 to 9.
TYVDynIntegratorType ReadDefaultIntegrator() {
    const char* value = std::getenv("VEQDYN_NEW_INTEGRATOR");
    return value && *value >= '1' && *value <= '9' ? static_cast<TYVDynIntegratorType>(*value - '0')
                                                   : TYVDyn_Symplectic_Euler;
}

}  // namespace

VEQDynConstraintSolverSimulator::VEQDynConstraintSolverSimulator() {
    static const TYVDynIntegratorType defaultIntegrator = ReadDefaultIntegrator();
    integratorType = defaultIntegrator;
}
