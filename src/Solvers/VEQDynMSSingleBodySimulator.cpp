#include "Solvers/VEQDynMSSingleBodySimulator.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"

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

namespace {

/// How a damping that is proportional to the speed changes a motion under a constant acceleration a, for a time h:
/// v(h) = kept · v + h · mean · a, and the mean velocity is mean · v + h · gain · a.
struct DampedMotion {
    explicit DampedMotion(double factor) : kept(std::max(factor, 1e-300)) {
        const double decay = -std::log(kept);
        if (decay < 1e-9) return;  // nothing but rounding errors would be left
        mean = (1.0 - kept) / decay;
        gain = (1.0 - mean) / decay;
    }
    double kept, mean = 1.0, gain = 0.5;
};

}  // namespace

void VEQDynMSSingleBodySimulator::Advance(double h) {
    if (!(h > 0.0)) return;
    body_.BeginStep();
    body_.ComputeResultantForce(h);
    if (type_ == TYVDyn_DASSL && body_.GetInertia()) return AdvanceExactly(h);
    body_.IntegrateStep(h, true, GetShareOfNewVelocity(type_));
}

void VEQDynMSSingleBodySimulator::AdvanceExactly(double h) {
    body_.SetStepForce(body_.GetAppliedForce(true));
    const VEQDynTwist v = body_.GetVelocity(), a = body_.ComputeAcceleration(true);
    const DampedMotion slide(body_.GetLinearDampingFactor()), turn(body_.GetAngularDampingFactor());
    body_.SetVelocity(slide.kept * v.linear + h * slide.mean * a.linear,
                      turn.kept * v.angular + h * turn.mean * a.angular);
    body_.ApplyCenterOfMassPlacement(
        {slide.mean * v.linear + h * slide.gain * a.linear, turn.mean * v.angular + h * turn.gain * a.angular}, h);
}
