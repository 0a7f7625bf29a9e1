#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynCylindricalJoint;

/// B turns about an axis of A and slides along it: degrees of freedom 0 and 1.
class TYVDynCylindricalJoint final : public TYVDynAxisJoint {
public:
    using Implementation = VEQDynCylindricalJoint;
    TYVDynCylindricalJoint(VEQDynCylindricalJoint& implementation, TYVDynFactory& factory);

    /// End stops of the slide, then of the turn, each with a restitution between 0 and 1. They count from where the
    /// bodies stood when the joint got its anchor.
    virtual void SetLowerLimit(double value, double restitution);
    virtual void RemoveLowerLimit();
    virtual void SetUpperLimit(double value, double restitution);
    virtual void RemoveUpperLimit();
    virtual void SetLowerRotationLimit(double value, double restitution);
    virtual void RemoveLowerRotationLimit();
    virtual void SetUpperRotationLimit(double value, double restitution);
    virtual void RemoveUpperRotationLimit();

    /// They move B relative to A with this speed, as long as their strength suffices; with 0 they are brakes.
    virtual void SetTranslationMotor(double targetVelocity, double maxForce);
    virtual void GetTranslationMotor(double& targetVelocity, double& maxForce) const;
    virtual void RemoveTranslationMotor();
    virtual void SetRotationMotor(double targetVelocity, double maxTorque);
    virtual void GetRotationMotor(double& targetVelocity, double& maxTorque) const;
    virtual void RemoveRotationMotor();

    /// Friction in the bearing, as a coefficient that goes from the static to the dynamic one between two speeds. It
    /// rubs by the load on the joint, which comes from the forces on its bodies, not from what other joints hang on
    /// them. False when a value had to be corrected.
    virtual bool SetTranslationFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                  double highSpeed);
    virtual double GetTranslationFrictionCoefficient() const;
    virtual bool SetRotationFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                               double highSpeed);
    virtual double GetRotationFrictionCoefficient() const;

    /// Friction by what the joint carries, in joint coordinates only: the coefficient goes from the static to the
    /// dynamic one between two speeds, and grows with the speed up to the lower one. The bearing has this length and
    /// radius. The joint has to be in a solver.
    virtual void AddFrictionController(double rotationStaticCoefficient, double rotationLowSpeed,
                                       double rotationDynamicCoefficient, double rotationHighSpeed,
                                       double translationStaticCoefficient, double translationLowSpeed,
                                       double translationDynamicCoefficient, double translationHighSpeed, double length,
                                       double radius);

    /// Shape of the bearing: radius and length of the pin, force and torque of preload. At first the sizes are 1 of the
    /// host's units, and there is no preload: friction means nothing until they are set.
    virtual void SetSpringParameters(const double values[4]);
    virtual double* GetSpringParameters(double values[4]) const;
    virtual VEQDynCylindricalJoint& GetTYVDynCylindricalJointImpl() const;
};
