#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <functional>

#include "Solvers/VEQDynRRDataForIntegrator.h"

/// Advances a state by one step of fixed length. Its work space lives on from step to step.
class VEQDynTimeIntegrator {
public:
    using State = VEQDynRRDataForIntegrator;
    using Accelerations = std::function<void(const State& state, std::vector<double>& accelerations)>;

    void Integrate(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state);

private:
    void StepRungeKutta(double h, const Accelerations& accelerationsOf, State& state);

    State stage_;
    std::vector<double> a_, sumOfAccelerations_;
    std::vector<double> rates_, sumOfRates_;
};
