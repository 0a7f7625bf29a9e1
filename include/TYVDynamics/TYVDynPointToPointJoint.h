#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynPointToPointJoint;

/// Ball joint: B turns freely about a point of A. Its degrees of freedom are the turns of three hinges in a row, about
/// x, y and z: that about z is fixed to A, and that about x to B. Until the anchor point is set, the joint holds
/// on to the origins of both bodies, and so draws B to that of A.
class TYVDynPointToPointJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynPointToPointJoint;
    TYVDynPointToPointJoint(VEQDynPointToPointJoint& implementation, TYVDynFactory& factory);

    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

    /// Friction in the bearing, as a coefficient that goes from the static to the dynamic one between two angular
    /// speeds. False when a value had to be corrected.
    virtual bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed);
    virtual double GetFrictionCoefficient() const;

    /// Friction by what the joint carries, in joint coordinates only: the coefficient goes from the static to the
    /// dynamic one between two speeds, and grows with the speed up to the lower one. The joint has to be in a solver.
    virtual void AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed, double radius);

    /// Shape of the bearing: radius of the ball, torque of preload. At first the radius is 1 of the host's units, and
    /// there is no preload: friction means nothing until they are set.
    virtual void SetSpringParameters(const double values[2]);
    virtual double* GetSpringParameters(double values[2]) const;
    virtual VEQDynPointToPointJoint& GetTYVDynPointToPointJointImpl() const;
};
