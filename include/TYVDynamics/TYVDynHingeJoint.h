#pragma once

#include <TYVDynamics/TYVDynJoint.h>

/// B turns about an axis of A. Angles are in radians; the angle is 0 where the axis was set, and counts on over many
/// turns. Until the anchor point is set, the joint holds on to the origins of both bodies, and so draws B to that of A.
class TYVDynHingeJoint final : public TYVDynAxisJoint {
public:
    using Implementation = VEQDynHingeJoint;
    TYVDynHingeJoint(VEQDynHingeJoint& implementation, TYVDynFactory& factory);

    /// End stops; the restitution, between 0 and 1, is the share of the speed with which B comes back from one. Getters
    /// answer false when there is none.
    virtual void SetLowerLimit(double value, double restitution);
    virtual void RemoveLowerLimit();
    virtual void SetUpperLimit(double value, double restitution);
    virtual void RemoveUpperLimit();
    virtual bool GetLowerLimit(double& value, double& restitution) const;
    virtual bool GetUpperLimit(double& value, double& restitution) const;

    /// Turns B relative to A with this speed, as long as the torque suffices; with 0 it is a brake.
    virtual void SetMotor(double targetVelocity, double maxTorque);
    virtual void GetMotor(double& targetVelocity, double& maxTorque) const;
    virtual void RemoveMotor();

    /// Friction in the bearing, as a coefficient that goes from the static to the dynamic one between two speeds. It
    /// rubs by the load on the joint, which comes from the forces on its bodies, not from what other joints hang on
    /// them. False when a value had to be corrected.
    virtual bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed);
    virtual double GetFrictionCoefficient() const;

    /// Friction by what the joint carries, in joint coordinates only: the coefficient goes from the static to the
    /// dynamic one between two speeds, and grows with the speed up to the lower one. The bearing has two rings of this
    /// radius at this distance; the axial load rubs on an arm. The joint has to be in a solver.
    virtual void AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed, double bearingDistance, double bearingRadius,
                                       double axialRadius);

    /// Shape of the bearing: arm of the axial load, radius and length of the pin, torque of preload. At first the sizes
    /// are 2, 1 and 1 of the host's units, and there is no preload: friction rubs as on a pin of a metre, and means
    /// nothing until they are set.
    virtual void SetSpringParameters(const double values[4]);
    virtual double* GetSpringParameters(double values[4]) const;
    virtual void ComputeAngle(double& angle) const;
    virtual VEQDynHingeJoint& GetTYVDynHingeJointImpl() const;
};
