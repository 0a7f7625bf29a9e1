#pragma once

#include <Eigen/LU>
#include <array>
#include <complex>
#include <vector>

#include "Equations/TreeParts.h"
#include "Numerics/Integrators/VEQDynTimeIntegrator.h"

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
    using Vector = Eigen::VectorXd;
    using Matrix = Eigen::MatrixXd;

    void TakeSprings(const TreeParts& parts, const State& state);
    void Differentiate(const Accelerations& accelerationsOf, const State& state);
    void Factorize(double h);
    void Guess(double h, double former, const State& start);
    bool Solve(double h, const Accelerations& accelerationsOf, const State& start);
    double MeasureError(double h, const Accelerations& accelerationsOf, const State& start);
    Vector FindAccelerations(const Accelerations& accelerationsOf, const State& start, const Vector& way,
                             const Vector& change, double time);

    TreeDynamics& dynamics_;
    Matrix byPosition_, byVelocity_;  // derivatives of the accelerations by what the springs do
    Eigen::PartialPivLU<Matrix> real_;
    Eigen::PartialPivLU<Eigen::MatrixXcd> complex_;
    std::array<Vector, nbStages> ways_, changes_;  // of the velocities; since the part of the step has begun
    State stage_;
    Values values_;  // work space
};
