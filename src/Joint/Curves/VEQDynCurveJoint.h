#pragma once

#include "Joint/Curves/CurveFollower.h"
#include "Joint/VEQDynJoint.h"

/// Base of the joints with a point of body A, the anchor, on a curve that body B carries. The first degree of freedom
/// is the curve's parameter.
class VEQDynCurveJoint : public VEQDynJoint {
public:
    /// The curve is told in the world as body B stands now; null removes it.
    virtual void SetCurve(VEQDynCurve* curve);
    VEQDynCurve* GetCurve() const { return follower_.GetCurve(); }
    const CurveFollower& GetFollower() const { return follower_; }

    /// Only remembered; false when a value had to be corrected.
    bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient, double highSpeed);

    /// Where the point stood on the curve in the last step, and the unit tangent there; world.
    const VEQTYV3Point& GetFirstCurvePoint() const { return curvePoint_; }
    const VEQTYV3Vector& GetCurveTangent() const { return tangent_; }

    /// The parameter grows as A goes forwards.
    VEQDynDofPath GetOwnDofPath(const JointPose& pose, int i) const override;
    /// How far the anchor is from the curve, in world axes.
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;
    std::optional<JointKind> Describe() const override;
    bool AsksHost() const override { return true; }
    void VisitReferences(const ReferenceVisitor& visit) override { follower_.VisitPlace(visit); }

protected:
    using VEQDynJoint::VEQDynJoint;
    /// End stops of an open curve, and a motor for the parameter.
    void ActAlongCurve(JointRows& rows, const VEQDynDofMotor& motor) const;
    void AddActions(JointRows& rows) const override;
    void Remember(const JointPose& pose, double h) override;
    VEQDynDofValues MeasureOwnDof(const JointPose& pose, int i) const override;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;

    CurveFollower follower_;

private:
    FrictionLaw friction_;
    VEQTYV3Point curvePoint_;
    VEQTYV3Vector tangent_;
};
