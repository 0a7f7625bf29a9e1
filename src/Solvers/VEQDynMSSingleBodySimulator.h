#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

class VEQDynPhysical;

/// Advances one free rigid body by one step with a plain time integrator.
class VEQDynMSSingleBodySimulator {
public:
    explicit VEQDynMSSingleBodySimulator(VEQDynPhysical& body) : body_(body) {}

    void SetIntegratorType(TYVDynIntegratorType type) { type_ = type; }
    void Advance(double h);

private:
    void AdvanceExactly(double h);

    VEQDynPhysical& body_;
    TYVDynIntegratorType type_ = TYVDyn_Symplectic_Euler;
};
