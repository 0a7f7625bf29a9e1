#pragma once

#include <TYVDynamics/TYVDynGeometricJoint.h>

class VEQDynPointCircleCoincidenceJoint;
class VEQDynPointCircleCoincidenceJoint2D;
class VEQDynPointConeCoincidenceJoint;
class VEQDynPointLineCoincidenceJoint;
class VEQDynPointLineCoincidenceJoint2D;
class VEQDynPointPlaneCoincidenceJoint;
class VEQDynPointSphereCoincidenceJoint;

// Body A keeps a point on an element of body B. The element passes through the point where it is when the joint is set
// up.

/// A point of A stays on a line of B.
class TYVDynPointLineCoincidenceJoint final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointLineCoincidenceJoint;
    TYVDynPointLineCoincidenceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// Of the line.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    virtual VEQDynPointLineCoincidenceJoint& GetTYVDynPointLineCoincidenceJointImpl() const;
};

/// A point of A stays on a plane of B.
class TYVDynPointPlaneCoincidenceJoint final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointPlaneCoincidenceJoint;
    TYVDynPointPlaneCoincidenceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The plane's normal in the world; the getter tells what was set.
    virtual void SetPlaneParameters(double nx, double ny, double nz) { SetDirection(eDirectionOfB, nx, ny, nz); }
    virtual void GetFirstVector(double* nx, double* ny, double* nz) const {
        GetGivenDirection(eDirectionOfB, nx, ny, nz);
    }
    virtual VEQDynPointPlaneCoincidenceJoint& GetTYVDynPointPlaneCoincidenceJointImpl() const;
};

/// A point of A stays on a circle of B.
class TYVDynPointCircleCoincidenceJoint final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointCircleCoincidenceJoint;
    TYVDynPointCircleCoincidenceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The circle's centre in the world.
    virtual void SetCircle(double x, double y, double z) { SetPoint(ePointOfB, x, y, z); }
    /// The circle's axis; the getter tells it with the length that was set.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetVector(eDirectionOfB, x, y, z); }
    virtual VEQDynPointCircleCoincidenceJoint& GetTYVDynPointCircleCoincidenceJointImpl() const;
};

/// A point of A stays on a sphere of B.
class TYVDynPointSphereCoincidenceJoint final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointSphereCoincidenceJoint;
    TYVDynPointSphereCoincidenceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The sphere's centre in the world.
    virtual void SetSphere(double x, double y, double z) { SetPoint(ePointOfB, x, y, z); }
    virtual VEQDynPointSphereCoincidenceJoint& GetTYVDynPointSphereCoincidenceJointImpl() const;
};

/// A point of A stays on a cone of B. It stops 0.1 of the host's units short of the apex.
class TYVDynPointConeCoincidenceJoint final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointConeCoincidenceJoint;
    TYVDynPointConeCoincidenceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The cone's apex in the world.
    virtual void SetConeParameters(double x, double y, double z) { SetPoint(ePointOfB, x, y, z); }
    /// The cone's axis.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    /// From the apex to the point. It follows from them: setting it changes nothing.
    virtual void SetSecondDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetSecondDirection(double& x, double& y, double& z) const;
    virtual VEQDynPointConeCoincidenceJoint& GetTYVDynPointConeCoincidenceJointImpl() const;
};

/// A point of A stays on a line of B in the xy plane; the z of points does not count.
class TYVDynPointLineCoincidenceJoint2D final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointLineCoincidenceJoint2D;
    TYVDynPointLineCoincidenceJoint2D(Implementation& implementation, TYVDynFactory& factory);

    void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfA, x, y, z, relativeTo);
    }
    /// Of the line.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    virtual VEQDynPointLineCoincidenceJoint2D& GetTYVDynPointLineCoincidenceJoint2DImpl() const;
};

/// A point of A stays on a circle of B in the xy plane; the z of points does not count.
class TYVDynPointCircleCoincidenceJoint2D final : public TYVDynPointJoint {
public:
    using Implementation = VEQDynPointCircleCoincidenceJoint2D;
    TYVDynPointCircleCoincidenceJoint2D(Implementation& implementation, TYVDynFactory& factory);

    void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfA, x, y, z, relativeTo);
    }
    /// The circle's centre in the world.
    virtual void SetCircle(double x, double y, double z) { SetPlanePoint(ePointOfB, x, y, z); }
    virtual VEQDynPointCircleCoincidenceJoint2D& GetTYVDynPointCircleCoincidenceJoint2DImpl() const;
};
