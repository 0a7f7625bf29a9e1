#pragma once

#include <array>
#include <vector>

#include "Equations/TreeParts.h"
#include "Numerics/Integrators/VEQDynTimeIntegrator.h"
#include "Support/DenseAlgebra.h"

class TreeDynamics;

/// Takes steps of a mechanism on stiff springs, by the implicit Radau method of fifth order (IIA; E. Hairer and
/// G. Wanner, Solving Ordinary Differential Equations II, 1996, IV.8). What the step can show keeps its energy, however
/// the mechanism whirls; vibration that is far too fast for it dies away.
class StiffSteps {
public:
    using State = VEQDynRRDataForIntegrator;
    using Values = std::vector<double>;
    using Accelerations = VEQDynTimeIntegrator::Accelerations;

    explicit StiffSteps(TreeDynamics& dynamics) : dynamics_(dynamics) {}

    /// Change of a spring's load in a step from which on they are better than an explicit method.
    static constexpr double leastChange = 20.0;
    /// Whether the mechanism has no loops, which they would open. They take a time that grows with the third power of
    /// its size, so large ones are left to the default mode, unless that does not know all their joints and loads.
    static bool CanFollow(const TreeParts& parts, bool isOnlyWay);

    /// The bodies stand as the state tells. False: the solution does not settle, and the state has not changed.
    bool Advance(double h, const TreeParts& parts, const Accelerations& accelerationsOf, State& state);

private:
    static constexpr int nbStages = 3;
    using Stages = std::array<Values, nbStages>;

    void TakeSprings(const TreeParts& parts, const State& state);
    void Differentiate(const Accelerations& accelerationsOf, const State& state);
    void Factorize(double h, int nbVelocities);
    void Guess(double h, double former, const State& start);
    bool Solve(double h, const Accelerations& accelerationsOf, const State& start);
    double MeasureError(double h, const Accelerations& accelerationsOf, const State& start);
    Values FindAccelerations(const Accelerations& accelerationsOf, const State& start, const Values& way,
                             const Values& change, double time);

    TreeDynamics& dynamics_;
    // Derivatives of the accelerations by what the springs do, column by column
    Values byPosition_, byVelocity_;
    Dense::Factorisation real_, complex_;  // the latter with the imaginary part of each vector below the real one
    Stages ways_, changes_;                // of the velocities; since the part of the step has begun
    State stage_;
};
