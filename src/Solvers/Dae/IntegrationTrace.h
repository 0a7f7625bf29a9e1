#pragma once

#include <vector>

#include "Numerics/Integrators/VEQDynDAEFunctionInterface.h"

// Files in which somebody who looks into an integration finds what it worked with.

/// Of all integrations in this process; written to the file that the environment variable TYVDynEvaluationStream names,
/// if it is on.
class IntegrationTrace {
public:
    using Values = std::vector<double>;

    static bool IsOn();
    static void WriteResidual(int number, const VEQDynDAEStateVectors& state, const Values& residual);
    /// ∂F/∂y + c ∂F/∂y', column by column; numbered by itself.
    static void WriteJacobian(const VEQDynDAEStateVectors& state, const Values& jacobian);
};

/// What an integration is asked for, written to the file that the environment variable TYVDynDAEToFile names.
struct IntegrationProblem {
    std::vector<double> absolute, relative;  // tolerances of the variables
    double minStep = 0.0, maxStep = 0.0;
    double duration = 0.0, samplingStep = 0.0;

    void WriteToFile() const;
};
