#pragma once

#include "Joint/Curves/CurveFollower.h"
#include "Joint/VEQDynJoint.h"

/// A point of body A, the joint's anchor, stays on a curve that body B carries, and turns freely about itself. The
/// first degree of freedom is the curve's parameter, the others are turns about the axes of frame A.
class VEQDynPointCurveJoint final : public VEQDynJoint {
public:
    VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPointCurveJoint"; }

    /// The curve is told in the world as body B stands now; null removes it.
    void SetCurve(VEQDynCurve* curve);
    VEQDynCurve* GetCurve() const { return follower_.GetCurve(); }

    const PointGuide& GetGuide() const { return follower_; }

    /// Rate of the curve's parameter, and the largest force.
    void SetMotor(double target, double maximumForce);
    const VEQDynDofMotor& GetMotor() const { return motor_; }
    /// The values stay while the motor is off.
    void SetMotorActive(bool active);
    bool IsMotorActive() const { return motor_.isOn; }
    bool IsDriving() const override { return motor_.isOn && motor_.target != 0.0; }

    /// Only remembered; false when a value had to be corrected.
    bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient, double highSpeed);

    /// Where the point stood on the curve in the last step, and the unit tangent there; world.
    const VEQTYV3Point& GetFirstCurvePoint() const { return curvePoint_; }
    const VEQTYV3Vector& GetCurveTangent() const { return tangent_; }

    void UpdateDofValues(bool withPositions) override;
    /// How far the anchor is from the curve, in world axes.
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynPointCurveJoint() override = default;
    void AddRows(JointRows& rows) override;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;

    CurveFollower follower_;
    VEQDynDofMotor motor_;
    FrictionLaw friction_;
    VEQTYV3Point curvePoint_;
    VEQTYV3Vector tangent_;
};
