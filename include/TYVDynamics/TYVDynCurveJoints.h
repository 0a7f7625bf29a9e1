#pragma once

#include <TYVDynamics/TYVDynCurveInterface.h>
#include <TYVDynamics/TYVDynJoint.h>

class VEQDynPointCurveJoint;

/// Joint that follows a curve of the host.
///
/// The curve is told in the world as body B stands when it is set, and moves with B from then on. The host keeps it
/// alive while it is set, and may take it away by setting null. Where it gives no finite numbers, the joint holds
/// nothing.
class TYVDynCurveJoint : public TYVDynJoint {
public:
    /// The point of A that follows the curve.
    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;

protected:
    using TYVDynJoint::TYVDynJoint;
};

/// A point of A stays on a curve of B, and A turns freely about it. The first degree of freedom is the curve's
/// parameter. An open curve has an end stop on either side.
class TYVDynPointCurveJoint final : public TYVDynCurveJoint {
public:
    using Implementation = VEQDynPointCurveJoint;
    TYVDynPointCurveJoint(VEQDynPointCurveJoint& implementation, TYVDynFactory& factory);

    virtual void SetCurve(TYVDynUserCurve* curve);
    virtual TYVDynUserCurve* GetCurve() const;
    virtual VEQDynPointCurveJoint& GetTYVDynPointCurveJointImpl() const;

    /// Moves the point along the curve with this rate of its parameter, as long as the force suffices. The joint has to
    /// be in a solver.
    virtual void SetMotor(double targetRate, double maxForce);
    virtual void GetMotor(double& targetRate, double& maxForce) const;
    virtual void RemoveMotor();

    /// Where the point stood on the curve in the last step, and the unit tangent there.
    virtual void GetFirstCurvePoint(double& x, double& y, double& z) const;
    virtual void GetSecondCurvePoint(double& x, double& y, double& z) const;
};
