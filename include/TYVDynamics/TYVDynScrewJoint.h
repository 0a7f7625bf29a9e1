#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynScrewJoint;

/// B turns about an axis of A and slides along it at the same time.
class TYVDynScrewJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynScrewJoint;
    TYVDynScrewJoint(VEQDynScrewJoint& implementation, TYVDynFactory& factory);

    virtual void SetAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAxisDirection(double& x, double& y, double& z) const;
    virtual void SetAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAxisPoint(double& x, double& y, double& z) const;

    /// Length that B slides in one turn.
    virtual void SetPitch(double pitch);
    virtual double GetPitch() const;

    /// Friction by what the joint carries, in joint coordinates only: the coefficient goes from the static to the
    /// dynamic one between two speeds, and grows with the speed up to the lower one. The thread has this length and
    /// radius. The joint has to be in a solver.
    virtual void AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed, double length, double radius);
    virtual VEQDynScrewJoint& GetTYVDynScrewJointImpl() const;
};
