#pragma once

#include "Joint/Curves/VEQDynCurveJoint.h"

/// A point of body A stays on a curve of body B, and A turns freely about it: the last three degrees of freedom are
/// turns about the axes of frame A.
class VEQDynPointCurveJoint final : public VEQDynCurveJoint {
public:
    VEQDynPointCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPointCurveJoint"; }

    /// Its target is the rate of the curve's parameter. Whoever changes it wakes the bodies.
    VEQDynDofMotor& GetMotor() { return motor_; }
    bool ActsInBothModes() const override { return true; }
    bool IsDriving() const override { return motor_.isOn && motor_.target != 0.0; }

    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynPointCurveJoint() override = default;
    void AddTies(JointRows& rows) const override;
    void AddActions(JointRows& rows) const override { ActAlongCurve(rows, motor_); }

    VEQDynDofMotor motor_;
};

/// The same in the plane of x and y: A turns about z only. It works in joint coordinates alone.
class VEQDynPointCurveJoint2D final : public VEQDynCurveJoint {
public:
    VEQDynPointCurveJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPointCurveJoint2D"; }

private:
    ~VEQDynPointCurveJoint2D() override = default;
};
