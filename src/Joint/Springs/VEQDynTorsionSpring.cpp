#include "Joint/Springs/VEQDynTorsionSpring.h"

#include <algorithm>
#include <cmath>

#include "Joint/JointPose.h"
#include "Joint/TurnStretch.h"
#include "Joint/VEQDynJoint.h"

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
        const double angle = a.AngleTo(b);
        return {angle, angle, normal};
    }
    const VEQTYV3Vector reference = GetBodyA().GetAxes() * geometry_.a.reference, axis = Cross(a, reference);
    const double x = Dot(a, b), y = Dot(reference, b), angle = std::atan2(y, x);
    // Nearly across the plane hardly anything is stored, but the axis may whirl about: there the spring unwinds.
    constexpr double slight = 1.0;  // of what the angle alone still tells
    const VEQTYV3Vector far = GetTurned() - turned_;
    const double rest = GetValue(parameters_[2]),
                 turned = ContinueAngle(angle, turn_ + (far.SquareNorm() > slight ? Dot(far, axis) : 0.0));
    const bool unwinds = x * x + y * y < 0.1 * TurnStretch::clear && std::abs(angle - rest) < std::abs(turned - rest);
    return {angle, unwinds ? angle : turned, axis};
}

void VEQDynTorsionSpring::SetCountedTurn(double turn) const {
    turn_ = turn;
    CountFromHere();
}

double VEQDynTorsionSpring::MeasureTurnRate() const {
    return Dot(GetBodyB().GetVelocity().angular - GetBodyA().GetVelocity().angular, MeasureAngle().axis);
}

bool VEQDynTorsionSpring::IsOnPartOfTurn() const {
    if (geometry_.isBetweenAxes) return false;
    constexpr double rounding = 1e-6;
    const VEQTYV3Vector b = GetBodyB().GetAxes() * geometry_.b.axis, across = MeasureAngle().axis,
                        spin = GetBodyB().GetState().angularVelocity - GetBodyA().GetState().angularVelocity;
    return std::abs(Dot(across, b)) > rounding || Cross(across, spin).Norm() > rounding * spin.Norm();
}

VEQDynTorsionSpring::Twist VEQDynTorsionSpring::MeasureTwist(const Angle& angle) const {
    const double way = angle.turned - GetValue(parameters_[2]);
    if (geometry_.isBetweenAxes) return {way, angle.axis, 1.0};
    const TurnStretch stretch =
        MeasureTurnStretch(GetBodyA().GetAxes() * geometry_.a.axis, GetBodyA().GetAxes() * geometry_.a.reference,
                           GetBodyB().GetAxes() * geometry_.b.axis, way);
    VEQTYV3Vector axis = stretch.slope;
    const double slope = axis.Normalize();
    if (!(slope > 0.0)) return {0.0, {}, 0.0};
    return {stretch.value / slope, axis, slope * slope};
}

VEQTYV3Vector VEQDynTorsionSpring::ComputeElasticTorque(const Twist& twist) {
    const auto& [turn, axis, share] = twist;
    const double stiffness = share * GetValue(parameters_[0]), damping = GetValue(parameters_[1]);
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
    CountOn();
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const Angle angle = MeasureAngle();
    const double rest = GetValue(restAngle);
    VEQTYV3Vector torque;
    if (ActsAt(angle.turned, rest)) {
        torque = GetValue(actuator) * angle.axis;
        if (!IsElastic()) torque += ComputeElasticTorque(MeasureTwist(angle));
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
    if (!ActsAt(angle.turned, GetValue(restAngle))) return law;
    law.point = GetForceB().GetApplicationPoint();
    if (const Twist twist = MeasureTwist(angle); twist.axis != VEQTYV3Vector()) {
        // Body A carries them through the step, so that its damping across the axis goes on as it has begun.
        const VEQTYV3Vector ofA = GetBodyA().GetAxes() * geometry_.a.axis;
        VEQTYV3Vector across = ofA - Dot(ofA, twist.axis) * twist.axis, other;
        if (!(across.Normalize() > 0.1)) VEQDynJoint::ComputeOrthonormalBasis(twist.axis, across, other);
        law.axes = VEQTYV3x3Matrix::FromColumns(twist.axis, across, Cross(twist.axis, across));
        law.displacement[3] = twist.angle;
        law.stiffness[7 * 3] = twist.share * GetValue(stiffness);
    }
    for (int i = 3; i < 6; ++i)
        law.damping[7 * i] = GetValue(damping);
    return law;
}

double VEQDynTorsionSpring::ComputePotentialEnergy() const {
    const auto& [stiffness, damping, restAngle, actuator] = parameters_;
    const Twist twist = MeasureTwist(MeasureAngle());
    return 0.5 * twist.share * GetValue(stiffness) * twist.angle * twist.angle;
}

std::optional<VEQDynForceElement::Output> VEQDynTorsionSpring::ComputeOutput(TYVDynOutputParamEnum id) const {
    if (id == O_SpringForce) return Output{GetForceA().GetTorque().Norm(), 2, 1};
    if (id == O_SpringAngle) return Output{MeasureAngle().value};
    return std::nullopt;
}
