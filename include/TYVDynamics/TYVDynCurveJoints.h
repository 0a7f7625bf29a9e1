#pragma once

#include <TYVDynamics/TYVDynCurveInterface.h>
#include <TYVDynamics/TYVDynJoint.h>

class VEQDynCurveJoint;
class VEQDynPointCurveJoint;
class VEQDynPointCurveJoint2D;
class VEQDynSlideCurveJoint;
class VEQDynSlideCurveJoint2D;
class VEQDynSlideCurveOnCurveJoint;
class VEQDynSlideJoint;

/// Joint that holds a point, its anchor.
class TYVDynAnchoredJoint : public TYVDynJoint {
public:
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

protected:
    using TYVDynJoint::TYVDynJoint;
};

/// Joint that holds a point of A, its anchor, on a curve of B. The first degree of freedom is the curve's parameter. An
/// open curve has an end stop on either side.
///
/// The curve is told in the world as body B stands when it is set, and moves with B from then on. The host keeps it
/// alive while it is set, and may take it away by setting null. Where it gives no finite numbers, the joint holds
/// nothing.
class TYVDynCurveJoint : public TYVDynAnchoredJoint {
public:
    virtual void SetCurve(TYVDynUserCurve* curve);
    virtual TYVDynUserCurve* GetCurve() const;

protected:
    using TYVDynAnchoredJoint::TYVDynAnchoredJoint;
    VEQDynCurveJoint& GetCurveJoint() const;
};

/// A turns freely about the point.
class TYVDynPointCurveJoint final : public TYVDynCurveJoint {
public:
    using Implementation = VEQDynPointCurveJoint;
    TYVDynPointCurveJoint(VEQDynPointCurveJoint& implementation, TYVDynFactory& factory);

    virtual VEQDynPointCurveJoint& GetTYVDynPointCurveJointImpl() const;

    /// Moves the point along the curve with this rate of its parameter, as long as the force suffices. It may be set
    /// before the joint is in a solver.
    virtual void SetMotor(double targetRate, double maxForce);
    virtual void GetMotor(double& targetRate, double& maxForce) const;
    virtual void RemoveMotor();

    /// Where the point stood on the curve in the last step, and the unit tangent there.
    virtual void GetFirstCurvePoint(double& x, double& y, double& z) const;
    virtual void GetSecondCurvePoint(double& x, double& y, double& z) const;
};

/// The same in the plane of x and y: A turns about z only. It works in joint coordinates alone.
class TYVDynPointCurveJoint2D final : public TYVDynCurveJoint {
public:
    using Implementation = VEQDynPointCurveJoint2D;
    TYVDynPointCurveJoint2D(VEQDynPointCurveJoint2D& implementation, TYVDynFactory& factory);

    virtual VEQDynPointCurveJoint2D& GetTYVDynPointCurveJoint2DImpl() const;

    /// Where the point stood on the curve in the last step, and the unit tangent there.
    virtual void GetFirstCurvePoint(double& x, double& y, double& z) const;
    virtual void GetCurveParameters(double& a, double& b, double& c) const;
};

/// A turns with the curve's tangent, like a car on a roller coaster: what points along the curve when the joint is set
/// up keeps doing so. It works in joint coordinates alone.
class TYVDynSlideJoint : public TYVDynCurveJoint {
public:
    /// The side of the curve, in the world, to which A keeps turning the same side: for a curve in a plane the normal
    /// of that plane, which is also taken when no direction is set.
    virtual void SetCurveDirection(double x, double y, double z);
    virtual void GetCurveDirection(double& x, double& y, double& z) const;

protected:
    using TYVDynCurveJoint::TYVDynCurveJoint;

private:
    VEQDynSlideJoint& GetSlideJoint() const;
};

class TYVDynSlideCurveJoint final : public TYVDynSlideJoint {
public:
    using Implementation = VEQDynSlideCurveJoint;
    TYVDynSlideCurveJoint(VEQDynSlideCurveJoint& implementation, TYVDynFactory& factory);
    virtual VEQDynSlideCurveJoint& GetTYVDynSlideCurveJointImpl() const;
};

/// For a curve in the plane of x and y.
class TYVDynSlideCurveJoint2D final : public TYVDynSlideJoint {
public:
    using Implementation = VEQDynSlideCurveJoint2D;
    TYVDynSlideCurveJoint2D(VEQDynSlideCurveJoint2D& implementation, TYVDynFactory& factory);
    virtual VEQDynSlideCurveJoint2D& GetTYVDynSlideCurveJoint2DImpl() const;
};

/// A curve of A slides on a curve of B, like a cam on its follower: they touch where both have the same tangent, first
/// near the anchor, and B may turn about it. The degrees of freedom are the parameters of the two curves. Curves and
/// their directions are told as for the joints above. It works in joint coordinates alone.
class TYVDynSlideCurveOnCurveJoint final : public TYVDynAnchoredJoint {
public:
    using Implementation = VEQDynSlideCurveOnCurveJoint;
    TYVDynSlideCurveOnCurveJoint(VEQDynSlideCurveOnCurveJoint& implementation, TYVDynFactory& factory);

    /// Of A.
    virtual void SetFirstCurve(TYVDynUserCurve* curve);
    /// Of B.
    virtual void SetSecondCurve(TYVDynUserCurve* curve);
    virtual TYVDynUserCurve* GetFirstCurve() const;
    virtual TYVDynUserCurve* GetSecondCurve() const;
    virtual void SetFirstCurveDirection(double x, double y, double z);
    virtual void GetFirstCurveDirection(double& x, double& y, double& z) const;
    virtual void SetSecondCurveDirection(double x, double y, double z);
    virtual void GetSecondCurveDirection(double& x, double& y, double& z) const;
    virtual VEQDynSlideCurveOnCurveJoint& GetTYVDynSlideCurveOnCurveJointImpl() const;

    /// Whether the second curve's parameter grows by a multiple of the first one's, the curve value. For curves told by
    /// their length, a value of 1 or −1 lets one roll on the other.
    virtual void SetCurveOption(bool coupled);
    virtual bool GetCurveOption() const;
    virtual void SetCurveValue(double ratio);
    virtual void GetCurveValue(double& ratio) const;
};
