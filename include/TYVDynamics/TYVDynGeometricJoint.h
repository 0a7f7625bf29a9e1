#pragma once

#include <TYVDynamics/TYVDynGeometricElement.h>
#include <TYVDynamics/TYVDynJoint.h>

class VEQDynGeometricJoint;

/// Keeps a relation between an element of body A (a point, a line, a plane...) and one of body B. The bodies carry
/// their elements along. Sizes such as a radius, a distance or an angle are not told: the joint keeps those that the
/// elements have when the last one is set.
///
/// These joints act in joint coordinates only, after `TYVDynSolver::EnableRRMode`.
class TYVDynGeometricJoint : public TYVDynJoint {
protected:
    using enum TYVDynGeometricElement;
    using TYVDynJoint::TYVDynJoint;

    // Values are in the frame of a body, or in the world without one.
    void SetPoint(TYVDynGeometricElement element, double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    void SetDirection(TYVDynGeometricElement element, double x, double y, double z,
                      TYVDynPhysical* relativeTo = nullptr);
    /// The point in the xy plane below or above: its z does not count.
    void SetPlanePoint(TYVDynGeometricElement element, double x, double y, double z,
                       TYVDynPhysical* relativeTo = nullptr);
    // In the world.
    void GetPoint(TYVDynGeometricElement element, double& x, double& y, double& z) const;
    void GetDirection(TYVDynGeometricElement element, double& x, double& y, double& z) const;
    /// With the length that it was given.
    void GetVector(TYVDynGeometricElement element, double& x, double& y, double& z) const;
    /// The values as they were set.
    void GetGivenDirection(TYVDynGeometricElement element, double* x, double* y, double* z) const;

private:
    VEQDynGeometricJoint& GetGeometry() const;
};

/// One that knows a point of body A.
class TYVDynPointJoint : public TYVDynGeometricJoint {
public:
    virtual void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetPoint(ePointOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstPoint(double& x, double& y, double& z) const { GetPoint(ePointOfA, x, y, z); }

protected:
    using TYVDynGeometricJoint::TYVDynGeometricJoint;
};

/// One that knows a point of either body: the first is that of A.
class TYVDynTwoPointJoint : public TYVDynPointJoint {
public:
    virtual void SetSecondPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetPoint(ePointOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondPoint(double& x, double& y, double& z) const { GetPoint(ePointOfB, x, y, z); }

protected:
    using TYVDynPointJoint::TYVDynPointJoint;
};

/// One that knows a line of either body, by the points of its base and these directions.
template <class Base>
class TYVDynTwoLineJoint : public Base {
public:
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        this->SetDirection(TYVDynGeometricElement::eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const {
        this->GetDirection(TYVDynGeometricElement::eDirectionOfA, x, y, z);
    }
    virtual void SetSecondDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        this->SetDirection(TYVDynGeometricElement::eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondDirection(double& x, double& y, double& z) const {
        this->GetDirection(TYVDynGeometricElement::eDirectionOfB, x, y, z);
    }

protected:
    using Base::Base;
};
