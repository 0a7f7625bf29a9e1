#pragma once

#include <optional>

#include "Frame/VEQDynPublicRef.h"
#include "Model/VEQDynPhysical.h"
#include "Model/WheelState.h"
#include "Shapes/Queries/VEQDynRay.h"

/// Wheel of a vehicle: where it hangs, what drives it, and how far its spring is pressed in.
///
/// Vectors are in the vehicle's frame, values in implementation units unless said otherwise. The vehicle's placement is
/// given where it is needed.
class VEQDynWheel final : public VEQDynImplClass, public WheelState {
public:
    explicit VEQDynWheel(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, false) {}

    VEQDynPhysical* GetBody() const { return body_.Get(); }
    void SetBody(VEQDynPhysical& body) { body_ = VEQDynPublicRef<VEQDynPhysical>(&body); }

    // Set by the host

    VEQTYV3Vector attachmentPoint;               // of the wheel's centre when the spring is at rest
    VEQTYV3Vector suspensionDirection{0, 0, 1};  // the wheel moves along it when the spring is pressed in
    VEQTYV3Vector axle{1, 0, 0};                 // before steering
    int side = 1;                                // sign of rolling forward
    double steeringAngle = 0.0;                  // about the suspension direction
    double stiffness = 0.0, damping = 0.0;       // of the spring, for a unit of mass
    double auxiliaryLength = 0.0;                // kept for the host
    double radius = 0.0;
    double contactOffset = 0.0;  // by which the tyre touches later; the host's unit
    double driveTorque = 0.0, brakeTorque = 0.0;
    double driveForceLimit = 1e13;
    double longitudinalFrictionLimit = 0.0, lateralFrictionLimit = 1e13;  // forces in the host's units
    TYVDynWheelSlidingMode slidingMode = NotSliding;
    std::optional<VEQDynRay> ray;  // looks for the ground; from the wheel's centre
    VEQTYVTransformation mount;    // of the body in the wheel's frame

    /// Where it stands by the last search for contacts. A step begins with that, but not every search leads to one.
    struct Footing {
        bool isThere = false;
        double suspensionPosition = 0.0;
        VEQDynPublicRef<VEQDynPhysical> ground = {};  // null when that cannot move; held until the wheel has pushed it
        VEQTYV3Vector groundVelocity;                 // where they touch, world axes
    };
    Footing footing;
    VEQTYV3Vector groundVelocity;  // in this step
    void TakeOverFooting();

    /// Axes of the wheel: forward, the steered axle, and the suspension direction.
    VEQTYV3x3Matrix GetAxes() const;
    VEQTYV3Vector GetCentre() const { return attachmentPoint + suspensionPosition * suspensionDirection; }
    /// Of the wheel's body, turned as far as it has rolled.
    VEQTYVTransformation GetPlacement() const;
    /// In which the wheel rolls; world axes.
    VEQTYV3Vector GetForwardDirection(const VEQTYVTransformation& vehicle) const;

    /// How fast the spring is pressed in after a step in which a load changes that by so much. Counts with the spring's
    /// force at the end of the step, or stiff springs would throw the vehicle.
    double ComputeSuspensionVelocity(double step, double change) const {
        return (suspensionVelocity - step * stiffness * suspensionPosition + change) /
               (1.0 + step * (damping + step * stiffness));
    }
    /// What drive and brake do at the wheel's centre, world axes, for its velocity over the ground. Below 1 m/s the
    /// brake holds the less the slower the wheel rolls, so that it does not throw it back.
    VEQTYV3Vector ComputeTyreForce(const VEQTYVTransformation& vehicle, const VEQTYV3Vector& velocity, double metre);

    /// Turns the body by how far the vehicle has rolled in a step.
    void Roll(const VEQDynPhysical& vehicle, double step);
    void UpdateSlidingState(const VEQDynPhysical& vehicle, double step);

    void ConvertDistances(double factor);
    void ConvertMasses(double factor);

private:
    ~VEQDynWheel() override = default;

    VEQDynPublicRef<VEQDynPhysical> body_;
};
