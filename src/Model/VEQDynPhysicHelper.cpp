/*
 * Moves loads and velocities of rigid bodies from point to point and builds on that what contacts
 * and joints ask for: relative velocity and load at a common point, the friction coefficient that
 * belongs to it, and bounds for friction impulses. The helpers at the top give zero for a fixed
 * body, so the ground can be passed like any other body. Bodies are only read here; the one
 * argument written to is the friction law that `ValidateFrictionLaw` corrects.
 */
#include "Model/VEQDynPhysicHelper.h"

#include <algorithm>
#include <cmath>

#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"

namespace {

/// Load about the centre of mass, weight included. Springs that are solved with the joints count as in the last step.
VEQDynWrench LoadOf(const VEQDynPhysical& body) {
    if (body.IsFixed()) return {};
    VEQDynWrench load = body.GetAppliedForce(true);
    // An element's force acts at its own point of application, so it has to be carried to the
    // centre of mass before it can be added to the rest.
    for (const auto& force : body.GetForceElements())
        load += VEQDynPhysicHelper::MoveForce(force->GetApplicationPoint(), force->found, body.GetState().comPosition);
    return load;
}

VEQDynTwist VelocityAt(const VEQDynPhysical& body, const VEQTYV3Point& p) {
    if (body.IsFixed()) return {};
    return VEQDynPhysicHelper::MoveVelocity(body.GetState().comPosition, body.GetVelocity(), p);
}

VEQTYV3Vector SurfaceVelocityAt(const VEQDynPhysical& body, const VEQTYV3Point& p) {
    const VEQDynMotor* motor = body.GetMaterial() ? body.GetMaterial()->GetMotor() : nullptr;
    return motor ? motor->ComputeSurfaceVelocity(p, body.GetTransformationRef()) : VEQTYV3Vector();
}

}  // namespace

VEQDynWrench VEQDynPhysicHelper::MoveForce(const VEQTYV3Point& from, const VEQDynWrench& wrench,
                                           const VEQTYV3Point& to) {
    // A force (0, 0, 10) without torque at the origin, taken at (1, 0, 0), has the torque (0, 10,
    // 0) there; the force itself stays.
    return {wrench.force, wrench.torque - Cross(to - from, wrench.force)};
}

VEQDynTwist VEQDynPhysicHelper::MoveVelocity(const VEQTYV3Point& from, const VEQDynTwist& velocity,
                                             const VEQTYV3Point& to) {
    // Turning at (0, 0, 2) adds (0, 2, 0) to the linear velocity at an arm of (1, 0, 0).
    return {velocity.linear + Cross(velocity.angular, to - from), velocity.angular};
}

VEQDynTwist VEQDynPhysicHelper::MoveAcceleration(const VEQTYV3Point& from, const VEQDynTwist& acceleration,
                                                 const VEQTYV3Point& to, const VEQTYV3Vector& angularVelocity) {
    // Besides the angular acceleration the turning itself counts, as the pull towards the axis: at
    // (0, 0, 2) and an arm of (1, 0, 0) it is (-4, 0, 0).
    const VEQTYV3Vector arm = to - from;
    return {
        acceleration.linear + Cross(acceleration.angular, arm) + Cross(angularVelocity, Cross(angularVelocity, arm)),
        acceleration.angular};
}

VEQDynWrench VEQDynPhysicHelper::TransformForce(const VEQTYVTransformation& a, const VEQDynWrench& wrench,
                                                const VEQTYVTransformation& b) {
    return RotateForce(a.GetMatrix().MultTranspose(b.GetMatrix()), MoveForce(a.GetVector(), wrench, b.GetVector()));
}

VEQDynWrench RotateForce(const VEQTYV3x3Matrix& rotation, const VEQDynWrench& wrench) {
    return {rotation * wrench.force, rotation * wrench.torque};
}

VEQDynWrench RotateForceTransposed(const VEQTYV3x3Matrix& rotation, const VEQDynWrench& wrench) {
    return {rotation.MultTranspose(wrench.force), rotation.MultTranspose(wrench.torque)};
}

VEQDynTwist ComputeRelativeContactVelocity(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& p,
                                           bool withMotors) {
    VEQDynTwist relative = VelocityAt(a, p) - VelocityAt(b, p);
    if (withMotors) relative.linear += SurfaceVelocityAt(a, p) - SurfaceVelocityAt(b, p);
    return relative;
}

VEQDynWrench ComputeRelativeContactForce(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& p,
                                         bool useStepForceOfB) {
    // The force of the last step is only taken from a body that can move; a fixed B falls through
    // to `LoadOf`, which gives zero.
    const VEQDynWrench onB = useStepForceOfB && !b.IsFixed() ? b.GetStepForce() : LoadOf(b);
    return VEQDynPhysicHelper::MoveForce(a.GetState().comPosition, LoadOf(a), p) -
           VEQDynPhysicHelper::MoveForce(b.GetState().comPosition, onB, p);
}

bool ValidateFrictionLaw(FrictionLaw& law) {
    FrictionLaw valid;
    // The high speed comes first, because it is the upper bound for the low one and `std::clamp`
    // needs a range that is not reversed. A low speed of 5 with a high one of 2 becomes 2, and the
    // result is false.
    valid.highSpeed = std::max(law.highSpeed, 0.0);
    valid.lowSpeed = std::clamp(law.lowSpeed, 0.0, valid.highSpeed);
    valid.staticCoefficient = std::max(law.staticCoefficient, 0.0);
    valid.dynamicCoefficient = std::max(law.dynamicCoefficient, 0.0);
    const bool wasValid = valid.highSpeed == law.highSpeed && valid.lowSpeed == law.lowSpeed &&
                          valid.staticCoefficient == law.staticCoefficient &&
                          valid.dynamicCoefficient == law.dynamicCoefficient;
    law = valid;
    return wasValid;
}

double FrictionLaw::GetCoefficient(double speed) const {
    constexpr double margin = 1e-5;
    // The margins also guard the division below: it is reached only when the two speeds lie at
    // least twice the margin apart, so equal speeds make a plain jump from one coefficient to the
    // other.
    if (highSpeed == speedIndependent || speed < lowSpeed + margin) return staticCoefficient;
    if (speed + margin > highSpeed) return dynamicCoefficient;
    // With 0.6 up to speed 1 and 0.4 from speed 3 on, speed 2 gives 0.5.
    return std::lerp(staticCoefficient, dynamicCoefficient, (speed - lowSpeed) / (highSpeed - lowSpeed));
}

double ComputeSpeedDependentFriction(const VEQDynPhysical& a, const VEQDynPhysical& b, const FrictionLaw& law,
                                     const VEQTYV3Point& p, VEQDynSlidingKind kind, const VEQTYV3Vector* normal) {
    if (law.highSpeed == FrictionLaw::speedIndependent) return law.staticCoefficient;
    // Surface motors are left out: the coefficient follows the motion of the bodies alone.
    const VEQDynTwist relative = ComputeRelativeContactVelocity(a, b, p, false);
    VEQTYV3Vector v = kind == eTurning ? relative.angular : relative.linear;
    if (normal) v -= Dot(*normal, v) * *normal;
    return law.GetCoefficient(v.Norm());
}

double ComputeTangentialMomentBound(const VEQDynPhysical& a, const VEQDynPhysical& b, double step,
                                    const VEQTYV3Vector& n, const VEQTYV3Point& p) {
    const auto bound = [&](const VEQDynPhysical& body) {
        const VEQTYV3Vector arm = p - VEQTYV3Point(body.GetState().comPosition);
        return std::abs(Dot(arm - Dot(n, arm) * n, LoadOf(body).force)) * step;
    };
    // The larger of the two counts, so a fixed body, whose load is zero, leaves the bound to the
    // other one.
    return std::max(bound(a), bound(b));
}

double ComputeTangentialForceBound(const VEQDynPhysical& a, const VEQDynPhysical& b, double step,
                                   const VEQTYV3x3Matrix& frame) {
    const VEQTYV3Vector difference = LoadOf(a).force - LoadOf(b).force;
    // The larger component is taken, not the length of both: 3 and 4 along the two rows give 4,
    // times the step.
    return std::max(std::abs(Dot(difference, frame.GetRow(1))), std::abs(Dot(difference, frame.GetRow(2)))) * step;
}
