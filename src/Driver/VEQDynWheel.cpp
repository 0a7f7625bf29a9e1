#include "Driver/VEQDynWheel.h"

#include <algorithm>
#include <cmath>
#include <numbers>

VEQTYV3x3Matrix VEQDynWheel::GetAxes() const {
    VEQTYV3x3Matrix steering;
    steering.SetRotation(suspensionDirection, steeringAngle);
    const VEQTYV3Vector steered = steering * axle;
    return VEQTYV3x3Matrix::FromColumns(Cross(steered, suspensionDirection), steered, suspensionDirection);
}

VEQTYVTransformation VEQDynWheel::GetPlacement() const {
    const VEQTYV3x3Matrix axes = GetAxes();
    VEQTYV3x3Matrix spin;
    spin.SetRotation(axes.GetColumn(1), spinAngle);
    return VEQTYVTransformation(GetCentre(), spin * axes) * mount;
}

VEQTYV3Vector VEQDynWheel::GetForwardDirection(const VEQTYVTransformation& vehicle) const {
    VEQTYV3Vector forward = vehicle.GetMatrix() * GetAxes().GetColumn(0);
    forward.Normalize();
    return static_cast<double>(side) * forward;
}

void VEQDynWheel::TakeOverFooting() {
    isInContact = footing.isThere;
    if (!isInContact) return;
    suspensionPosition = footing.suspensionPosition;
    groundVelocity = footing.groundVelocity;
}

VEQTYV3Vector VEQDynWheel::ComputeTyreForce(const VEQTYVTransformation& vehicle, const VEQTYV3Vector& velocity,
                                            double metre) {
    if (slidingMode != NotSliding || !(radius > 0.0)) return {};
    const VEQTYV3Vector forward = GetForwardDirection(vehicle);
    const double speed = std::clamp(Dot(forward, velocity) / metre, -1.0, 1.0);
    const double force = (driveTorque - speed * brakeTorque) / radius;
    isForceLimited |= std::abs(force) > driveForceLimit;
    return std::clamp(force, -driveForceLimit, driveForceLimit) * forward;
}

void VEQDynWheel::Roll(const VEQDynPhysical& vehicle, double step) {
    if (!body_) return;
    const VEQTYVTransformation& placement = vehicle.GetTransformationRef();
    const VEQTYV3Vector velocity = vehicle.GetPointVelocity(placement * VEQTYV3Point(GetCentre()));
    if (isInContact && radius > 0.0 && step > 0.0) {
        angularSpeed = Dot(GetForwardDirection(placement), velocity - groundVelocity) / radius;
        spinAngle = std::fmod(side * step * angularSpeed + spinAngle, 2.0 * std::numbers::pi);
    }
    body_->SetTransformation(placement * GetPlacement());
    body_->SetVelocity(velocity, side * angularSpeed * (placement.GetMatrix() * GetAxes().GetColumn(1)));
}

void VEQDynWheel::UpdateSlidingState(const VEQDynPhysical& vehicle, double step) {
    constexpr double slowest = 0.001, mostAslant = 0.2;  // of the radius in a step; share of the speed across
    isSliding = false;
    if (!isInContact) return;
    const VEQTYVTransformation& placement = vehicle.GetTransformationRef();
    worldSuspensionDirection = placement.GetMatrix() * suspensionDirection;
    const VEQTYV3Vector velocity = vehicle.GetPointVelocity(placement * VEQTYV3Point(GetCentre())) - groundVelocity;
    const double speed = velocity.Norm(), across = Dot(placement.GetMatrix() * GetAxes().GetColumn(1), velocity);
    const bool isSkidding = speed * step > slowest * radius && std::abs(across) > mostAslant * speed;
    isSliding = std::exchange(isForceLimited, false) || isSkidding;
}

void VEQDynWheel::ConvertDistances(double factor) {
    attachmentPoint *= factor;
    auxiliaryLength *= factor;
    radius *= factor;
    driveForceLimit *= factor;
    driveTorque *= factor * factor;
    brakeTorque *= factor * factor;
    mount.SetVector(mount.GetVector() * factor);
    suspensionPosition *= factor;
    suspensionVelocity *= factor;
    if (ray) ray->origin = ray->origin * factor;
}

void VEQDynWheel::ConvertMasses(double factor) {
    driveTorque *= factor;
    brakeTorque *= factor;
    driveForceLimit *= factor;
}
