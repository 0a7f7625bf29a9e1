#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

class VEQDynPhysical;

/// The forces on a free body do not change within a step, so every method moves it by h (v + θ h a) and differs from
/// the others only in θ: the share of the new velocity in the mean one.
double GetShareOfNewVelocity(TYVDynIntegratorType type);

/// Advances one free rigid body by one step with a plain time integrator.
class VEQDynMSSingleBodySimulator {
public:
    VEQDynMSSingleBodySimulator(VEQDynPhysical& body, TYVDynIntegratorType type) : body_(body), type_(type) {}

    void Advance(double h);

private:
    void AdvanceExactly(double h);

    VEQDynPhysical& body_;
    TYVDynIntegratorType type_;
};
