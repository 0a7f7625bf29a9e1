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
    if (!(h > 0.0) || !body_.GetInertia()) return;
    body_.BeginStep();
    body_.ComputeResultantForce(h);
    const VEQDynWrench force = body_.GetAppliedForce(true);
    body_.SetStepForce(force);
    const double* f = force.values;
    const VEQDynBodyState state = body_.GetState();
    const VEQTYV3Vector linear = state.inverseMass * VEQTYV3Vector(f[0], f[1], f[2]);
    const VEQTYV3Vector angular = state.worldInverseInertia * VEQTYV3Vector(f[3], f[4], f[5]);

    double v[6];
    body_.GetVelocity(v);
    const VEQTYV3Vector linearVelocity(v[0], v[1], v[2]), angularVelocity(v[3], v[4], v[5]);
    const double share = GetShareOfNewVelocity(type_) * h;
    const VEQTYV3Vector meanAngular = angularVelocity + share * angular;
    VEQTYVQuaternion orientation =
        state.comOrientation +
        (0.5 * h) * (VEQTYVQuaternion(0, meanAngular.x, meanAngular.y, meanAngular.z) * state.comOrientation);
    orientation.Normalize();

    const VEQTYV3Vector newLinear = body_.GetLinearDampingFactor() * (linearVelocity + h * linear);
    const VEQTYV3Vector newAngular = body_.GetAngularDampingFactor() * (angularVelocity + h * angular);
    body_.SetVelocity(newLinear, newAngular);
    body_.ApplyCenterOfMassPlacement(state.comPosition + h * (linearVelocity + share * linear), orientation, h);
}
