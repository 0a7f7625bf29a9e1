#pragma once

#include <TYVDynamics/TYVDynGeometricJoint.h>

class VEQDynConeCircleTangencyJoint;
class VEQDynConeConeTangencyJoint;
class VEQDynCylinderCylinderTangencyJoint;
class VEQDynPlaneCylinderTangencyJoint;

// Round surfaces of body A and body B stay tangent: they roll on each other, and slide along the line of contact. Radii
// and angles of cones follow from how the bodies stand when the joint is set up.

/// A circle of B rolls in a cone of A.
class TYVDynConeCircleTangencyJoint final : public TYVDynGeometricJoint {
public:
    using Implementation = VEQDynConeCircleTangencyJoint;
    TYVDynConeCircleTangencyJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The circle's centre.
    virtual void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetPoint(ePointOfB, x, y, z, relativeTo);
    }
    /// The circle's axis.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstVector(double* x, double* y, double* z) const { GetVector(eDirectionOfB, *x, *y, *z); }
    /// The cone's apex in the world.
    virtual void SetConeParameters(double x, double y, double z) { SetPoint(ePointOfA, x, y, z); }
    /// The cone's axis, which is what the first getter tells.
    virtual void SetSecondDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfA, x, y, z); }
    /// Along the line of contact. It follows from the apex and the point of contact, and so does what the getter tells.
    virtual void SetThirdDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eSecondDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetSecondDirection(double& x, double& y, double& z) const;
    /// Where they touch, in the world.
    virtual void SetCircleParameters(double x, double y, double z) { SetPoint(eSecondPointOfA, x, y, z); }
    virtual VEQDynConeCircleTangencyJoint& GetTYVDynConeCircleTangencyJointImpl() const;
};

/// Two cones roll on each other. They stop short of where their apexes would meet.
class TYVDynConeConeTangencyJoint final : public TYVDynGeometricJoint {
public:
    using Implementation = VEQDynConeConeTangencyJoint;
    TYVDynConeConeTangencyJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The apex of the cone of A, in the world.
    virtual void SetFirstPoint(double x, double y, double z) { SetPoint(ePointOfA, x, y, z); }
    /// Its axis.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfA, x, y, z); }
    /// The apex of the cone of B, in the world.
    virtual void SetSecondPoint(double x, double y, double z) { SetPoint(ePointOfB, x, y, z); }
    /// Its axis.
    virtual void SetSecondDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    /// One cone inside the other: they only turn. There is no way back.
    virtual void SetInternalTangency(bool internal);
    /// Direction in which cones slide whose apexes are one point; world axes.
    virtual void SetConeParameters(double x, double y, double z) { SetDirection(eSecondDirectionOfA, x, y, z); }
    virtual VEQDynConeConeTangencyJoint& GetTYVDynConeConeTangencyJointImpl() const;
};

/// Two cylinders, told by a point and the direction of their axes, roll and slide on each other.
class TYVDynCylinderCylinderTangencyJoint final : public TYVDynTwoLineJoint<TYVDynTwoPointJoint> {
public:
    using Implementation = VEQDynCylinderCylinderTangencyJoint;
    TYVDynCylinderCylinderTangencyJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The axes keep their angle, too.
    virtual void SetAxisAngleConstraint(bool on);
    virtual VEQDynCylinderCylinderTangencyJoint& GetTYVDynCylinderCylinderTangencyJointImpl() const;
};

/// A cylinder of B rolls and slides on a plane of A. The second point lies on the cylinder's axis.
class TYVDynPlaneCylinderTangencyJoint final : public TYVDynTwoPointJoint {
public:
    using Implementation = VEQDynPlaneCylinderTangencyJoint;
    TYVDynPlaneCylinderTangencyJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The plane's normal in the world; the getter tells what was set.
    virtual void SetPlaneParameters(double x, double y, double z) { SetDirection(eDirectionOfA, x, y, z); }
    virtual void GetFirstVector(double* x, double* y, double* z) const { GetGivenDirection(eDirectionOfA, x, y, z); }
    /// Of the cylinder's axis; the getter tells the values that were set.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetSecondVector(double* x, double* y, double* z) const { GetGivenDirection(eDirectionOfB, x, y, z); }
    virtual VEQDynPlaneCylinderTangencyJoint& GetTYVDynPlaneCylinderTangencyJointImpl() const;
};
