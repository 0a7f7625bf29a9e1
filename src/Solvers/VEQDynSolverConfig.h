#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <cmath>
#include <cstdlib>

#include "Frame/VEQDynImplClass.h"
#include "Support/EnvironmentVariables.h"

/// Settings of a solver: a plain record in implementation units. The public object sets the tolerances that hosts see.
class VEQDynSolverConfig final : public VEQDynImplClass {
public:
    explicit VEQDynSolverConfig(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    double linearTolerance = 0.0;   // of joints
    double angularTolerance = 0.0;  // radians
    double maxPenetrationDepth = 0.0;

    // Of the variables of the integrator for differential-algebraic equations (DAE).
    struct Tolerance {
        double absolute = 0.0;
        double relative = 0.0;
    };
    Tolerance translationPosition;
    Tolerance translationVelocity;
    Tolerance translationAcceleration;
    Tolerance constraint;
    Tolerance rotationPosition;
    Tolerance rotationVelocity;
    Tolerance rotationAcceleration;
    Tolerance translationMultiplier;
    Tolerance rotationMultiplier;
    Tolerance linearMultiplier;

    int daeMaxOrder = 5;
    TYVDynDAEFormulationEnum daeFormulation = TYVDynDAEFormulation_PositionVelocityCst;
    double daeParameterA = 0.1;  // kept for the host
    static constexpr double usualLongestStep = 0.01;
    double daeParameterB = usualLongestStep;  // see `GetLongestStep`
    bool daeOptionFlag = false;               // joint tolerances are checked after every step
    int samplingMode = 2;
    double samplingStep = 0.0;  // 0: none
    double duration = 0.0;
    /// Of the integrator, and of what it cannot follow; infinite: no bound. A sampling step takes its place.
    double GetLongestStep() const { return samplingStep > 0.0 || !(daeParameterB > 0.0) ? HUGE_VAL : daeParameterB; }
    bool forceMKL = std::getenv(Listed("VEQDynForceMKL")) != nullptr;

private:
    ~VEQDynSolverConfig() override = default;
};
