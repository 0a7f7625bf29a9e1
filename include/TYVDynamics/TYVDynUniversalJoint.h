#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynUniversalJoint;

/// Joins two bodies by a cross: each turns about one of its arms, which stay at right angles.
class TYVDynUniversalJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynUniversalJoint;
    TYVDynUniversalJoint(VEQDynUniversalJoint& implementation, TYVDynFactory& factory);

    /// The arms in body A and in body B. The joint acts once it has both; one without length takes them away.
    virtual void SetFirstAxis(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondAxis(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstAxis(double& x, double& y, double& z) const;
    virtual void GetSecondAxis(double& x, double& y, double& z) const;
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

    /// Friction in the bearings of the arms, in joint coordinates only: a coefficient that goes from the static to the
    /// dynamic one between two angular speeds. False when a value had to be corrected.
    virtual bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed);
    virtual double GetFrictionCoefficient() const;
    /// Of both bearings: arm of the axial load, radius and length of the pin, torque of preload. 2, 1, 1, 0 at first.
    virtual void SetSpringParameters(const double values[8]);
    virtual double* GetSpringParameters(double values[8]) const;
    virtual VEQDynUniversalJoint& GetTYVDynUniversalJointImpl() const;
};

/// Joins two shafts at a point so that both turn equally fast, however far the joint is bent.
class TYVDynConstantVelocityJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynUniversalJoint;
    TYVDynConstantVelocityJoint(VEQDynUniversalJoint& implementation, TYVDynFactory& factory);

    /// The shafts of body A and of body B.
    virtual void SetFirstAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstAxisDirection(double& x, double& y, double& z) const;
    virtual void GetSecondAxisDirection(double& x, double& y, double& z) const;
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;
    virtual VEQDynUniversalJoint& GetTYVDynConstantVelocityJointImpl() const;
};
