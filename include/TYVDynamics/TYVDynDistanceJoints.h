#pragma once

#include <TYVDynamics/TYVDynGeometricJoint.h>

class VEQDynLineLineAngleJoint;
class VEQDynLineLineAngleJoint2D;
class VEQDynLineLineDistanceJoint;
class VEQDynPlaneLineDistanceJoint;
class VEQDynPointLineDistanceJoint;
class VEQDynPointPointDistanceJoint;

// A distance or an angle between an element of body A and one of body B stays what it is when the joint is set up.

class TYVDynDistanceJoint : public TYVDynTwoPointJoint {
public:
    /// Between the elements as they are now.
    virtual double ComputeDistance() const;
    /// They always keep the distance that they have: this changes nothing.
    virtual void UseCurrentDistance() {}

protected:
    using TYVDynTwoPointJoint::TYVDynTwoPointJoint;
};

/// A point of A and a point of B keep their distance.
class TYVDynPointPointDistanceJoint final : public TYVDynDistanceJoint {
public:
    using Implementation = VEQDynPointPointDistanceJoint;
    TYVDynPointPointDistanceJoint(Implementation& implementation, TYVDynFactory& factory);

    virtual VEQDynPointPointDistanceJoint& GetTYVDynPointPointDistanceJointImpl() const;
};

/// A point of A keeps its distance from a line of B, on which the second point lies.
class TYVDynPointLineDistanceJoint final : public TYVDynDistanceJoint {
public:
    using Implementation = VEQDynPointLineDistanceJoint;
    TYVDynPointLineDistanceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// Of the line.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    virtual VEQDynPointLineDistanceJoint& GetTYVDynPointLineDistanceJointImpl() const;
};

/// A line of B stays parallel to a plane of A, at the same distance. Each point lies on the element of its body.
class TYVDynPlaneLineDistanceJoint final : public TYVDynDistanceJoint {
public:
    using Implementation = VEQDynPlaneLineDistanceJoint;
    TYVDynPlaneLineDistanceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The plane's normal in the world; the getter tells what was set.
    virtual void SetPlaneParameters(double x, double y, double z) { SetDirection(eDirectionOfA, x, y, z); }
    virtual void GetPlaneParameters(double* x, double* y, double* z) const {
        GetGivenDirection(eDirectionOfA, x, y, z);
    }
    /// Of the line.
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfB, x, y, z); }
    virtual VEQDynPlaneLineDistanceJoint& GetTYVDynPlaneLineDistanceJointImpl() const;
};

/// A line of A and a line of B keep their distance. They turn and slide along the first, turn about what is common to
/// both, and turn and slide along the second; while they are nearly parallel, the last slide goes across the first
/// line. Lines that are parallel when they are set do without that slide: they turn about their common normal, too.
class TYVDynLineLineDistanceJoint final : public TYVDynTwoLineJoint<TYVDynDistanceJoint> {
public:
    using Implementation = VEQDynLineLineDistanceJoint;
    TYVDynLineLineDistanceJoint(Implementation& implementation, TYVDynFactory& factory);

    /// The lines keep the distance that they have: this changes nothing.
    virtual void SetDistance(double /*distance*/) {}
    virtual VEQDynLineLineDistanceJoint& GetTYVDynLineLineDistanceJointImpl() const;
};

/// A line of A and a line of B keep their angle.
class TYVDynLineLineAngleJoint final : public TYVDynTwoLineJoint<TYVDynTwoPointJoint> {
public:
    using Implementation = VEQDynLineLineAngleJoint;
    TYVDynLineLineAngleJoint(Implementation& implementation, TYVDynFactory& factory);

    virtual VEQDynLineLineAngleJoint& GetTYVDynLineLineAngleJointImpl() const;
};

/// Two lines in the xy plane keep their angle, and both bodies their orientation.
class TYVDynLineLineAngleJoint2D final : public TYVDynTwoPointJoint {
public:
    using Implementation = VEQDynLineLineAngleJoint2D;
    TYVDynLineLineAngleJoint2D(Implementation& implementation, TYVDynFactory& factory);

    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfA, x, y, z, relativeTo);
    }
    virtual void GetFirstDirection(double& x, double& y, double& z) const { GetDirection(eDirectionOfA, x, y, z); }
    /// From which the angle counts.
    virtual void SetSecondDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr) {
        SetDirection(eDirectionOfB, x, y, z, relativeTo);
    }
    /// Across the first direction, in the plane.
    virtual void GetSecondDirection(double& x, double& y, double& z) const;
    /// Between the first direction and the second one that was set.
    virtual void ComputeAngle(double* angle) const;
    /// Only compared in `GetRelativePosition`: the joint keeps the angle that it finds.
    virtual void SetAngle(double angle);
    virtual VEQDynLineLineAngleJoint2D& GetTYVDynLineLineAngleJoint2DImpl() const;
};
