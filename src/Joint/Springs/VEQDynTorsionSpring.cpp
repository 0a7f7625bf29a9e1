#include "Joint/Springs/VEQDynTorsionSpring.h"

#include <algorithm>
#include <cmath>

namespace {

VEQDynTorsionSpring::Side MakeSide(const VEQDynPhysical& body, const VEQTYV3Vector& axis,
                                   const VEQTYV3Vector* reference, const VEQDynPositionable* relativeTo) {
    const auto bring = [&](VEQTYV3Vector direction) {
        direction.NormalizeRobustly();
        if (relativeTo) direction = relativeTo->GetTransformation() * direction;
        return body.GetAxes().MultTranspose(direction);
    };
    return {bring(axis), reference ? bring(*reference) : VEQTYV3Vector()};
}

}  // namespace

void VEQDynTorsionSpring::SetSideA(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference,
                                   const VEQDynPositionable* relativeTo) {
    Change(*this, geometry_.a, MakeSide(GetBodyA(), axis, reference, relativeTo));
    Change(*this, geometry_.isBetweenAxes, !reference);
}

void VEQDynTorsionSpring::SetSideB(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference,
                                   const VEQDynPositionable* relativeTo) {
    Change(*this, geometry_.b, MakeSide(GetBodyB(), axis, reference, relativeTo));
    Change(*this, geometry_.isBetweenAxes, !reference);
}

VEQDynTorsionSpring::Angle VEQDynTorsionSpring::MeasureAngle() const {
    const VEQTYV3Vector a = GetBodyA().GetAxes() * geometry_.a.axis;
    const VEQTYV3Vector b = GetBodyB().GetAxes() * geometry_.b.axis;
    if (geometry_.isBetweenAxes) {
        VEQTYV3Vector normal = Cross(a, b);
        normal.Normalize();
        return {a.AngleTo(b), normal};
    }
    const VEQTYV3Vector reference = GetBodyA().GetAxes() * geometry_.a.reference;
    return {std::atan2(Dot(reference, b), Dot(a, b)), Cross(a, reference)};
}

VEQTYV3Vector VEQDynTorsionSpring::ComputeElasticTorque(double turn, const VEQTYV3Vector& axis) {
    const double stiffness = GetValue(parameters_[0]), damping = GetValue(parameters_[1]);
    const VEQTYV3Vector spin = GetBodyB().GetState().angularVelocity - GetBodyA().GetState().angularVelocity;
    if (!HoldsSoftBody()) return stiffness * turn * axis + damping * spin;
    const double rate = Dot(axis, spin);
    const double pull = ComputeSoftPull({turn, rate, stiffness, damping, MeasureResponse(axis, /*turns*/ true)});
    RememberSoftPull(pull + GetValue(parameters_[3]));
    VEQTYV3Vector aside = spin - rate * axis, direction = aside;
    direction.Normalize();
    return pull * axis +
           damping / (1.0 + GetStep() * std::max(damping, 0.0) * MeasureResponse(direction, true)) * aside;
}

void VEQDynTorsionSpring::ComputeForces() {
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const Angle angle = MeasureAngle();
    const double rest = GetValue(restAngle);
    VEQTYV3Vector torque;
    if (ActsAt(angle.value, rest)) {
        torque = GetValue(actuator) * angle.axis;
        if (!IsElastic()) torque += ComputeElasticTorque(angle.value - rest, angle.axis);
    } else {
        RememberSoftPull(std::nullopt);
    }
    GetForceA().SetForce({});
    GetForceB().SetForce({});
    GetForceA().SetTorque(torque);
    GetForceB().SetTorque(-torque);
}

VEQDynElasticLaw VEQDynTorsionSpring::ComputeLaw() const {
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const Angle angle = MeasureAngle();
    VEQDynElasticLaw law;
    if (!ActsAt(angle.value, GetValue(restAngle))) return law;
    law.point = GetForceB().GetApplicationPoint();
    if (angle.axis != VEQTYV3Vector()) {
        // Body A carries them through the step, so that its damping across the axis goes on as it has begun.
        const VEQTYV3Vector across = GetBodyA().GetAxes() * geometry_.a.axis;
        law.axes = VEQTYV3x3Matrix::FromColumns(angle.axis, across, Cross(angle.axis, across));
        law.displacement[3] = angle.value - GetValue(restAngle);
        law.stiffness[7 * 3] = GetValue(stiffness);
    }
    for (int i = 3; i < 6; ++i)
        law.damping[7 * i] = GetValue(damping);
    return law;
}

double VEQDynTorsionSpring::ComputePotentialEnergy() const {
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const double turn = MeasureAngle().value - GetValue(restAngle);
    return 0.5 * GetValue(stiffness) * turn * turn;
}

std::optional<VEQDynForceElement::Output> VEQDynTorsionSpring::ComputeOutput(TYVDynOutputParamEnum id) const {
    if (id == O_SpringForce) return Output{GetForceA().GetTorque().Norm(), 2, 1};
    if (id == O_SpringAngle) return Output{MeasureAngle().value};
    return std::nullopt;
}
