#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

class TYVDynMessageReceiverInterface;
class VEQDynInitialConditions;
class VEQDynMSSimuIsland;

/// Advances one simulation island after the other. A motion solver owns one and hands it every island in turn.
class VEQDynConstraintSolverSimulator {
public:
    /// Answer of a simulator that does not offer an operation.
    static constexpr int notSupported = -2;

    virtual ~VEQDynConstraintSolverSimulator() = default;

    /// The island to work on; null to let go of it.
    virtual void SetIsland(VEQDynMSSimuIsland* island) = 0;
    /// Largest relative change of an impulse that still counts as converged.
    virtual void SetTolerance(double tolerance) = 0;
    virtual double GetTolerance() const = 0;
    virtual void SetMaxIterations(int iterations) = 0;
    virtual int GetMaxIterations() const = 0;

    /// One step, or several up to the target time for integrators that choose their own. 0: success; −1: hard failure;
    /// 1: the step should be repeated with a shorter one.
    virtual int Advance(double targetTime) = 0;

    virtual int RunPreSolveVelocityController() { return notSupported; }
    virtual int RunInitialConditions(VEQDynInitialConditions* /*conditions*/) { return notSupported; }
    virtual int PreSolveInitialVelocities() { return notSupported; }

    double step = 0.01;
    /// `TYVDyn_Symplectic_Euler` unless the environment says otherwise.
    TYVDynIntegratorType integratorType;
    double newmarkBeta = 0.25;
    double newmarkGamma = 0.5;
    TYVDynMessageReceiverInterface* messageReceiver = nullptr;  // the host's

protected:
    VEQDynConstraintSolverSimulator();
};
