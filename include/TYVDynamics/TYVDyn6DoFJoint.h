#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDyn6DoFJoint;

/// Any combination of six degrees of freedom: slides of B along the x, y and z axes of a frame of A (0 to 2) and turns
/// (3 to 5). These are hinges in a row: the first one, about x, is fixed to A, the last one, about z, to B. All are
/// free at first. Operations answer −1 for a wrong number.
class TYVDyn6DoFJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDyn6DoFJoint;
    TYVDyn6DoFJoint(VEQDyn6DoFJoint& implementation, TYVDynFactory& factory);

    virtual int ConstrainDof(int i);
    virtual int ReleaseDof(int i);
    virtual int IsDofConstrained(int i) const;
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

    /// The first two axes of the frame. −1, and the joint is invalid, unless they are perpendicular.
    virtual int SetOrientation(double x1, double y1, double z1, double x2, double y2, double z2,
                               TYVDynPhysical* relativeTo = nullptr);

    /// The first axis alone.
    virtual int SetAxis(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);

    /// All three axes in the world.
    virtual void GetFrameAOrientation(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2,
                                      double& x3, double& y3, double& z3) const;
    virtual void GetFrameBOrientation(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2,
                                      double& x3, double& y3, double& z3) const;

    virtual int ComputeDofValue(int i, double& value) const;

    /// False when a value had to be corrected or there is no such degree of freedom.
    virtual bool SetDofFrictionParameters(int i, double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                          double highSpeed);
    virtual double GetDofFrictionCoefficient(int i) const;
    virtual VEQDyn6DoFJoint& GetTYVDyn6DoFJointImpl() const;
};
