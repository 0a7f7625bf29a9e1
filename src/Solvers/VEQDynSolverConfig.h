#pragma once

#include "Frame/VEQDynImplClass.h"

/// Tolerances of a solver, in implementation units. The public object sets the defaults that hosts see.
class VEQDynSolverConfig final : public VEQDynImplClass {
public:
    explicit VEQDynSolverConfig(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    double linearTolerance = 0.0;   // of joints
    double angularTolerance = 0.0;  // radians
    double maxPenetrationDepth = 0.0;

private:
    ~VEQDynSolverConfig() override = default;
};
