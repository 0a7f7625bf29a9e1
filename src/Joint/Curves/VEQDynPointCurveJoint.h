#pragma once

#include "Joint/Curves/VEQDynCurveJoint.h"

/// A point of body A stays on a curve of body B, and A turns freely about it: the last three degrees of freedom are
/// turns about the axes of frame A.
class VEQDynPointCurveJoint final : public VEQDynCurveJoint {
public:
    VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPointCurveJoint"; }

    /// Rate of the curve's parameter, and the largest force.
    void SetMotor(double target, double maximumForce);
    const VEQDynDofMotor& GetMotor() const { return motor_; }
    /// The values stay while the motor is off.
    void SetMotorActive(bool active);
    bool IsMotorActive() const { return motor_.isOn; }
    bool IsDriving() const override { return motor_.isOn && motor_.target != 0.0; }

    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynPointCurveJoint() override = default;
    void AddRows(JointRows& rows) override;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;

    VEQDynDofMotor motor_;
};

/// The same in the plane of x and y: A turns about z only. It works in joint coordinates alone.
class VEQDynPointCurveJoint2D final : public VEQDynCurveJoint {
public:
    VEQDynPointCurveJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPointCurveJoint2D"; }

private:
    ~VEQDynPointCurveJoint2D() override = default;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;
};
