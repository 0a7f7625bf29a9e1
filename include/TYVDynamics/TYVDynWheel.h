#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynRigidBody;
class VEQDynWheel;

/// One wheel of a `TYVDynVehicle`. Points and directions are in the vehicle's frame.
///
/// The wheel's centre stands at the attachment point and moves along the suspension direction, which points up, as the
/// spring is pressed in. It finds the ground by its ray, or by the shape of its body when it has none.
///
/// The tyre holds as well as its own limits say, on ice as on tarmac: materials do not count. At first it never slips;
/// on a road with a coefficient of 0.8 a car of 1 t slips at some 2,000 N a wheel (`SetForceLimits`,
/// `SetLateralFrictionLimit`).
class TYVDynWheel final : public TYVDynObject {
public:
    using Implementation = VEQDynWheel;
    TYVDynWheel(VEQDynWheel& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    virtual void SetAttachmentPoint(double x, double y, double z);
    /// Of unit length; (0, 0, 1) at first.
    virtual void SetSuspensionDirection(double x, double y, double z);
    /// The wheel rolls forward along side · (axle × suspension direction). The axle has unit length; (1, 0, 0) with
    /// side 1 at first.
    virtual void SetAxle(double x, double y, double z, int side);
    /// Of the body in the wheel's frame; `TYVDynVehicle::Initialize` takes it from where the body stands.
    virtual void SetMountPosition(double x, double y, double z);
    /// World axes.
    virtual void GetWorldSuspensionDirection(double* x, double* y, double* z) const;
    /// Always zero, like the second one.
    virtual void GetVectorA(double* x, double* y, double* z) const;
    virtual void GetVectorB(double* x, double* y, double* z) const;

    virtual void SetDriveTorque(double torque);
    /// The brake holds with all of it from 1 m/s on, and with less the slower the wheel rolls: on a slope a parked car
    /// creeps down.
    virtual void SetBrakeTorque(double torque);
    /// Radians about the suspension direction.
    virtual void SetSteeringAngle(double angle);
    /// Stiffness and damping act on a unit of mass: the vehicle sinks in by 50 times the gravity over the stiffness.
    /// 4000 and 20 at first.
    virtual void SetSuspensionStiffness(double stiffness);
    virtual void SetSuspensionDamping(double damping);
    /// A length of the host's; 0.3 at first.
    virtual void SetAuxiliaryLength(double length);
    virtual double GetSuspensionStiffness() const;
    virtual double GetSuspensionDamping() const;
    virtual double GetAuxiliaryLength() const;

    /// Radians a second, positive forward; a wheel in the air keeps it.
    virtual double GetAngularSpeed() const;
    /// Radians, less than a turn.
    virtual double GetSpinAngle() const;
    /// 0.1 at first.
    virtual void SetRadius(double radius);
    virtual double GetRadius() const;
    /// From the wheel's centre towards the ground. It reaches as far as the radius and sees planes, height fields and
    /// meshes. On anything else, as a kerb of boxes, the shape of its body carries the wheel: make it as large. Null
    /// counts as zero.
    virtual void SetRay(const double origin[3], const double direction[3]);
    /// By which the tyre may sink in before it touches.
    virtual void SetContactOffset(double offset);
    virtual double GetContactOffset() const;

    virtual bool IsSliding() const;
    virtual void SetSlidingMode(TYVDynWheelSlidingMode mode);
    virtual int ReturnsOne() const { return 1; }
    /// Always zero, like the second one.
    virtual double GetValueF() const { return 0.0; }
    virtual double GetValueG() const { return 0.0; }

    /// Most that drive and brake do together, and most that the ground holds a sliding wheel with along its way.
    virtual void SetForceLimits(double driveForce, double longitudinalFriction);
    /// Most that the ground holds the wheel with sideways.
    virtual void SetLateralFrictionLimit(double limit);
    virtual double GetLongitudinalFrictionLimit() const;
    virtual double GetLateralFrictionLimit() const;

    virtual bool IsInContact() const;
    virtual TYVDynRigidBody* GetBody() const;
    virtual VEQDynWheel& GetTYVDynWheelImpl() const;
};
