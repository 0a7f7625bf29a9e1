#pragma once

#include "Model/VEQDynWrench.h"
#include "Solvers/Dae/VEQDynDAEIntegrator.h"
#include "Solvers/VEQDynRRDataForIntegrator.h"

class TreeDynamics;
class TreeEquations;
class VEQDynSolverConfig;
struct VEQDynDAEDataModel;

/// Moves a mechanism as exactly as the host has asked. The variables are its velocities and then its positions. The
/// solution goes on from step to step as long as nobody else changes the state or the loads.
///
/// A mechanism that is not stiff needs no matrix: its accelerations already hold the masses and the loops.
class MechanismIntegration final : private VEQDynDAEFunctionInterface {
public:
    MechanismIntegration(TreeDynamics& dynamics, const TreeEquations& equations);

    /// Null: the settings of a new configuration.
    void Configure(const VEQDynSolverConfig* configuration);
    /// Moves the state by a time h under constant loads on the bodies, besides those in the equations.
    TYVDynDAEFlagEnum Advance(double h, const std::vector<VEQDynWrench>& loads, VEQDynRRDataForIntegrator& state);
    /// The state has been tidied up since, but is still the one that was reached.
    void Accept(const VEQDynRRDataForIntegrator& state);

    const VEQDynDAEIntegratorData& GetData() const { return integrator_.GetData(); }

    /// What a step leaves for the next one, besides the integrator's data.
    struct Memory {
        std::vector<VEQDynWrench> loads;
        VEQDynRRDataForIntegrator left;
        bool isStarted = false;
        bool isStiff = false;
        std::vector<double> byVelocity, byPosition, matrix;
    };
    Memory GetMemory() const { return {loads_, left_, isStarted_, isStiff_, byVelocity_, byPosition_, matrix_}; }
    void Store(VEQDynDAEDataModel& model) const;
    /// Once it has been configured.
    void SetMemory(const Memory& memory, const VEQDynDAEDataModel& model);

private:
    using Values = std::vector<double>;

    int GetSize() const override;
    DAEOutcome ComputeResidual(double t, const State& state, Values& residual) override;
    DAEOutcome Factorize(double t, const State& state, double c, const Values& errors, bool hasFailed) override;
    bool IsBestFactorization() const override { return hasNewDerivatives_; }
    void Solve(double c, Values& residual) override;

    void Restart(const std::vector<VEQDynWrench>& loads, const VEQDynRRDataForIntegrator& state);
    void Load(const State& state);
    void ComputeDerivatives();

    TreeDynamics& dynamics_;
    const TreeEquations& equations_;
    VEQDynDAEIntegrator integrator_;
    bool closesPositions_ = true, closesVelocities_ = true;
    bool hasLoops_;

    std::vector<VEQDynWrench> loads_;
    VEQDynRRDataForIntegrator left_;  // as the last step left it
    bool isStarted_ = false;

    VEQDynRRDataForIntegrator at_;  // where the equations were evaluated
    State start_;
    Values lengths_;  // of its quaternions, before they were made unit ones
    Values accelerations_, rates_, velocities_, way_, turn_;

    // For stiff mechanisms: derivatives of the accelerations, column by column
    bool isStiff_ = false;
    bool hasNewDerivatives_ = false;
    Values byVelocity_, byPosition_, matrix_, moved_;
    VEQDynRRDataForIntegrator probe_;
    Dense::Factorisation factors_;
};
