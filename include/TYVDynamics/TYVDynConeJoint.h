#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynConeJoint;

/// Ball joint like a shoulder: the axis of B swings within a cone around that of A, and B twists about it between two
/// stops. Angles are in radians.
class TYVDynConeJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynConeJoint;
    TYVDynConeJoint(VEQDynConeJoint& implementation, TYVDynFactory& factory);

    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

    virtual void SetConeAxis(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetConeAxis(double& x, double& y, double& z) const;
    /// Present swings about the two axes across the cone, and the twist.
    virtual void ComputeConeAxisPoint(double& first, double& second, double& twist) const;

    /// How far B may swing about either of the two axes; an angle of 0 locks it there.
    virtual void SetConeAngles(double first, double second);
    virtual void GetConeAngles(double& first, double& second) const;

    /// Stops of the twist: the first one is the smaller angle. The restitution, between 0 and 1, is the share of the
    /// speed with which B comes back. Getters answer false when there is none.
    virtual void RemoveFirstLimit();
    virtual void RemoveSecondLimit();
    virtual void SetFirstLimit(double value, double restitution);
    virtual void SetSecondLimit(double value, double restitution);
    virtual bool GetFirstLimit(double& value, double& restitution) const;
    virtual bool GetSecondLimit(double& value, double& restitution) const;

    /// They swing B about the two axes, and twist it, with this speed as long as the torque suffices. Getters answer
    /// false when the motor is off.
    virtual void RemoveFirstMotor();
    virtual void RemoveSecondMotor();
    virtual void RemoveThirdMotor();
    virtual void SetFirstMotor(double target, double maxTorque);
    virtual void SetSecondMotor(double target, double maxTorque);
    virtual void SetThirdMotor(double target, double maxTorque);
    virtual bool GetFirstMotor(double& target, double& maxTorque) const;
    virtual bool GetSecondMotor(double& target, double& maxTorque) const;
    virtual bool GetThirdMotor(double& target, double& maxTorque) const;

    /// Friction, whose coefficients are torques here: the first law is for all turns, the second one for gliding along
    /// the edge of the cone. False when a value had to be corrected.
    virtual bool SetFirstFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                            double highSpeed);
    virtual double GetFirstFrictionCoefficient() const;
    virtual bool SetSecondFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                             double highSpeed);
    virtual double GetSecondFrictionCoefficient() const;
    virtual VEQDynConeJoint& GetTYVDynConeJointImpl() const;
};
