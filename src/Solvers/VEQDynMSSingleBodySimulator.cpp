#include "Solvers/VEQDynMSSingleBodySimulator.h"

#include "Model/VEQDynPhysical.h"

namespace {

/// The forces on a free body do not change within a step, so every method moves it by h (v + θ h a) and differs from
/// the others only in θ: the share of the new velocity in the mean one.
double GetShareOfNewVelocity(TYVDynIntegratorType type) {
    switch (type) {
        case TYVDyn_Euler:
            return 0.0;
        case TYVDyn_Symplectic_Euler:
        case TYVDyn_ImplicitEuler:
        case TYVDyn_BDF2Gear:  // a single step has no history: its first step is one of implicit Euler
            return 1.0;
        default:
            return 0.5;
    }
}

}  // namespace

void VEQDynMSSingleBodySimulator::Advance(double h) {
    if (!(h > 0.0)) return;
    body_.BeginStep();
    body_.ComputeResultantForce(h);
    body_.IntegrateStep(h, true, GetShareOfNewVelocity(type_));
}
