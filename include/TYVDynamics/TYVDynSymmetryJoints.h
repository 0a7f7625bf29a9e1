#pragma once

#include <TYVDynamics/TYVDynGeometricJoint.h>

class VEQDynAxisAxisSymmetryJoint;
class VEQDynCircleCircleSymmetryJoint2D;
class VEQDynLineLineSymmetryJoint;
class VEQDynLineLineSymmetryJoint2D;
class VEQDynPointPointSymmetryJoint;
class VEQDynPointPointSymmetryJoint2D;

// Points are those of body A and of body B, and so are the first and the second vector.

/// Keeps an element of body B the mirror image of one of body A. A third body, the reference, carries the plane of
/// symmetry, which lies midway between the points when the joint is set up. Without one the joint does nothing.
class TYVDynSymmetryJoint : public TYVDynTwoPointJoint {
public:
    /// The joint holds it alive.
    virtual void SetReferenceBody(TYVDynPhysical* body);
    virtual TYVDynPhysical* GetReferenceBody() const;

protected:
    using TYVDynTwoPointJoint::TYVDynTwoPointJoint;
};

/// Two axes. The third and the fourth vector are only remembered.
class TYVDynAxisAxisSymmetryJoint final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynAxisAxisSymmetryJoint;
    TYVDynAxisAxisSymmetryJoint(Implementation& implementation, TYVDynFactory& factory);

    virtual void SetFirstVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void SetThirdVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eSecondDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstVector(double& x, double& y, double& z) const { GetVector(eDirectionOfA, x, y, z); }
    virtual void GetThirdVector(double& x, double& y, double& z) const { GetVector(eSecondDirectionOfA, x, y, z); }
    virtual void SetSecondVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void SetFourthVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eSecondDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondVector(double& x, double& y, double& z) const { GetVector(eDirectionOfB, x, y, z); }
    virtual void GetFourthVector(double& x, double& y, double& z) const { GetVector(eSecondDirectionOfB, x, y, z); }
    /// The normal of the plane of symmetry.
    virtual void SetFifthVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, z, relativeTo);
    }
    virtual VEQDynAxisAxisSymmetryJoint& GetTYVDynAxisAxisSymmetryJointImpl() const;
};

/// Two lines: the bodies only tilt them towards the plane and away from it.
class TYVDynLineLineSymmetryJoint final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynLineLineSymmetryJoint;
    TYVDynLineLineSymmetryJoint(Implementation& implementation, TYVDynFactory& factory);

    virtual void SetFirstVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstVector(double& x, double& y, double& z) const { GetVector(eDirectionOfA, x, y, z); }
    virtual void SetSecondVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondVector(double& x, double& y, double& z) const { GetVector(eDirectionOfB, x, y, z); }
    /// The normal of the plane of symmetry.
    virtual void SetThirdVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, z, relativeTo);
    }
    virtual VEQDynLineLineSymmetryJoint& GetTYVDynLineLineSymmetryJointImpl() const;
};

/// Two points.
class TYVDynPointPointSymmetryJoint final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynPointPointSymmetryJoint;
    TYVDynPointPointSymmetryJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The normal of the plane of symmetry.
    virtual void SetFirstVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, z, relativeTo);
    }
    virtual VEQDynPointPointSymmetryJoint& GetTYVDynPointPointSymmetryJointImpl() const;
};

/// Two lines in the xy plane.
class TYVDynLineLineSymmetryJoint2D final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynLineLineSymmetryJoint2D;
    TYVDynLineLineSymmetryJoint2D(Implementation& implementation, TYVDynFactory& factory);

    virtual void SetFirstVector(double x, double y, double /*z*/, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, 0.0, relativeTo);
    }
    virtual void GetFirstVector(double& x, double& y, double& z) const { GetVector(eDirectionOfA, x, y, z); }
    virtual void SetSecondVector(double x, double y, double /*z*/, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, 0.0, relativeTo);
    }
    virtual void GetSecondVector(double& x, double& y, double& z) const { GetVector(eDirectionOfB, x, y, z); }
    /// Along the line of symmetry.
    virtual void SetThirdVector(double x, double y, double /*z*/, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, 0.0, relativeTo);
    }
    virtual VEQDynLineLineSymmetryJoint2D& GetTYVDynLineLineSymmetryJoint2DImpl() const;
};

/// Two points in the xy plane.
class TYVDynPointPointSymmetryJoint2D final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynPointPointSymmetryJoint2D;
    TYVDynPointPointSymmetryJoint2D(Implementation& implementation, TYVDynFactory& factory);

    void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfA, x, y, z, relativeTo);
    }
    void SetSecondPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfB, x, y, z, relativeTo);
    }
    /// Along the line of symmetry.
    virtual void SetFirstVector(double x, double y, double /*z*/, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, 0.0, relativeTo);
    }
    virtual VEQDynPointPointSymmetryJoint2D& GetTYVDynPointPointSymmetryJoint2DImpl() const;
};

/// Two circles in the xy plane, by their centres. Both bodies turn the same way.
class TYVDynCircleCircleSymmetryJoint2D final : public TYVDynSymmetryJoint {
public:
    using Implementation = VEQDynCircleCircleSymmetryJoint2D;
    TYVDynCircleCircleSymmetryJoint2D(Implementation& implementation, TYVDynFactory& factory);

    void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfA, x, y, z, relativeTo);
    }
    void SetSecondPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) override {
        SetPlanePoint(ePointOfB, x, y, z, relativeTo);
    }
    /// Along the line of symmetry.
    virtual void SetThirdVector(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfReference, x, y, z, relativeTo);
    }
    virtual VEQDynCircleCircleSymmetryJoint2D& GetTYVDynCircleCircleSymmetryJoint2DImpl() const;
};
