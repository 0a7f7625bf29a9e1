/*
 * Turns two bodies against each other by the angle between an axis fixed in each. The setters
 * store these axes in body coordinates, so that they follow the bodies; MeasureAngle brings them
 * back to the world, and forces, energy and output all start from its result. The angle is either
 * the plain one between the axes or, with a reference direction, a signed one.
 */
#include "Model/Forces/VEQDynTorsionSpring.h"

#include <cmath>

namespace {

// Directions are normalized, taken to the world if they are given relative to something, and then
// into the body's frame by the transposed rotation. Without `relativeTo` they count as world
// directions.
VEQDynTorsionSpring::Side MakeSide(const VEQDynPhysical& body, const VEQTYV3Vector& axis,
                                   const VEQTYV3Vector* reference, const VEQDynPositionable* relativeTo) {
    const auto bring = [&](VEQTYV3Vector direction) {
        direction.NormalizeRobustly();
        if (relativeTo) direction = relativeTo->GetTransformation() * direction;
        return body.GetTransformationRef().GetMatrix().MultTranspose(direction);
    };
    return {bring(axis), reference ? bring(*reference) : VEQTYV3Vector()};
}

}  // namespace

void VEQDynTorsionSpring::SetSideA(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference,
                                   const VEQDynPositionable* relativeTo) {
    geometry_.a = MakeSide(GetBodyA(), axis, reference, relativeTo);
    // The flag is shared by both sides and the later setter wins, so both calls have to agree on
    // whether there is a reference.
    geometry_.isBetweenAxes = !reference;
}

void VEQDynTorsionSpring::SetSideB(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference,
                                   const VEQDynPositionable* relativeTo) {
    geometry_.b = MakeSide(GetBodyB(), axis, reference, relativeTo);
    geometry_.isBetweenAxes = !reference;
}

VEQDynTorsionSpring::Angle VEQDynTorsionSpring::MeasureAngle() const {
    const VEQTYV3Vector a = GetBodyA().GetTransformationRef() * geometry_.a.axis;
    const VEQTYV3Vector b = GetBodyB().GetTransformationRef() * geometry_.b.axis;
    if (geometry_.isBetweenAxes) {
        VEQTYV3Vector normal = Cross(a, b);
        normal.Normalize();
        // From 0 to π, without a sign; the normal is the direction that turns a towards b.
        return {a.AngleTo(b), normal};
    }
    const VEQTYV3Vector reference = GetBodyA().GetTransformationRef() * geometry_.a.reference;
    // From −π to π, positive towards the reference: b along a gives 0, b along the reference π/2,
    // b against it −π/2. Only the reference of side A is read.
    return {std::atan2(Dot(reference, b), Dot(a, b)), Cross(a, reference)};
}

void VEQDynTorsionSpring::ComputeForces() {
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const Angle angle = MeasureAngle();
    const double rest = GetValue(restAngle);
    VEQTYV3Vector torque;
    if (ActsAt(angle.value, rest)) {
        // On A this closes an angle wider than the rest: stiffness 10, angle 0.5 and rest 0.2 give
        // 3 about the axis, and B gets the opposite. Damping takes the whole relative angular
        // velocity, not just its part about that axis.
        torque = (GetValue(stiffness) * (angle.value - rest) + GetValue(actuator)) * angle.axis +
                 GetValue(damping) * (GetBodyB().GetState().angularVelocity - GetBodyA().GetState().angularVelocity);
    }
    GetForceA().SetTorque(torque);
    GetForceB().SetTorque(-torque);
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
