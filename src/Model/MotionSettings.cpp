/*
 * Gives new settings their first values from two environment variables. The integrator is read
 * once and then shared by all settings, while the limit of iterations is read anew for each.
 */
#include "Model/MotionSettings.h"

#include <algorithm>
#include <cstdlib>

#include "Support/EnvironmentVariables.h"

namespace {

/// The first character of VEQDYN_NEW_INTEGRATOR, when it is a digit from 1 to 9. Read once.
TYVDynIntegratorType GetFirstIntegrator() {
    static const TYVDynIntegratorType first = [] {
        const char* value = std::getenv(Listed("VEQDYN_NEW_INTEGRATOR"));
        return value && *value >= '1' && *value <= '9' ? static_cast<TYVDynIntegratorType>(*value - '0')
                                                       : TYVDyn_Symplectic_Euler;
    }();
    return first;
}

int ReadMaxIterations() {
    constexpr long usual = 25, most = 1'000'000;
    const char* value = std::getenv(Listed("VEQDYN_OPTIMIZED_CONSTRAINT_SOLVER_ITER_MAX"));
    // Unset or empty gives 25. Text that does not start with a number gives 0, as negative numbers
    // do.
    return static_cast<int>(std::clamp(value && *value ? std::strtol(value, nullptr, 10) : usual, 0L, most));
}

}  // namespace

MotionSettings::MotionSettings() : integratorType(GetFirstIntegrator()), firstMaxIterations_(ReadMaxIterations()) {}
