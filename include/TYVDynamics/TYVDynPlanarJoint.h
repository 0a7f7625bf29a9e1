#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynPlanarJoint;

/// B moves in a plane of A: it slides in two directions and turns about the normal.
class TYVDynPlanarJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynPlanarJoint;
    TYVDynPlanarJoint(VEQDynPlanarJoint& implementation, TYVDynFactory& factory);

    /// A point of the plane.
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

    /// A normal without length is ignored. 0, or −1 for numbers that are none.
    virtual int SetNormal(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetNormal(double& x, double& y, double& z) const;
    virtual VEQDynPlanarJoint& GetTYVDynPlanarJointImpl() const;
};
