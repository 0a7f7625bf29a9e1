#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynCVJoint;

/// Double Cardan joint: two universal joints in a row, with a body between them, the reference body. It is made and
/// added to the solver by the host, like A and B.
///
/// An axis is given by the direction of a shaft and, perpendicular to it, the arm about which that shaft turns in its
/// universal joint. The first axis belongs to A and the second one to B; the third one, paired with the first, and the
/// fourth one, paired with the second, belong to the reference body.
class TYVDynCVJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynCVJoint;
    TYVDynCVJoint(VEQDynCVJoint& implementation, TYVDynFactory& factory);

    /// Centres of both universal joints.
    virtual void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstPoint(double& x, double& y, double& z) const;
    virtual void GetSecondPoint(double& x, double& y, double& z) const;

    virtual void SetFirstAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                              TYVDynPhysical* relativeTo = nullptr);
    virtual void SetThirdAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                              TYVDynPhysical* relativeTo = nullptr);
    virtual void SetFourthAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                               TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondAxis(double x1, double y1, double z1, double x2, double y2, double z2,
                               TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const;
    virtual void GetSecondAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const;
    virtual void GetThirdAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const;
    virtual void GetFourthAxis(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2) const;

    virtual void SetReferenceBody(TYVDynPhysical* body);
    /// As last set, or null.
    virtual TYVDynPhysical* GetReferenceBody() const;
    virtual VEQDynCVJoint& GetTYVDynCVJointImpl() const;

private:
    TYVDynPhysical* referenceBody_ = nullptr;  // kept alive by the implementation
};
