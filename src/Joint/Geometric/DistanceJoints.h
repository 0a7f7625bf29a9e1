#pragma once

#include "Joint/Geometric/VEQDynGeometricJoint.h"

// A distance or an angle between an element of body A and one of body B stays what it is when the joint is set up.

class VEQDynDistanceJoint : public VEQDynGeometricJoint {
public:
    /// Between the elements as they are now.
    double ComputeDistance() const { return Measure().length; }

protected:
    using VEQDynGeometricJoint::VEQDynGeometricJoint;
    ~VEQDynDistanceJoint() override = default;
};

/// Two points.
class VEQDynPointPointDistanceJoint final : public VEQDynDistanceJoint {
public:
    VEQDynPointPointDistanceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynDistanceJoint(allocator, a, b, ePointPointDistance) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointPointDistanceJoint"; }
    /// The distance itself.
    void GetRelativePosition(double (&position)[6]) const override;

private:
    ~VEQDynPointPointDistanceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// A point of A and a line of B.
class VEQDynPointLineDistanceJoint final : public VEQDynDistanceJoint {
public:
    VEQDynPointLineDistanceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynDistanceJoint(allocator, a, b, ePointLineDistance) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointLineDistanceJoint"; }
    /// The distance itself.
    void GetRelativePosition(double (&position)[6]) const override;

private:
    ~VEQDynPointLineDistanceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// A plane of A, with the direction of A as its normal, and a line of B that stays parallel to it.
class VEQDynPlaneLineDistanceJoint final : public VEQDynDistanceJoint {
public:
    VEQDynPlaneLineDistanceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynDistanceJoint(allocator, a, b, ePlaneLineDistance) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPlaneLineDistanceJoint"; }

private:
    ~VEQDynPlaneLineDistanceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// Two lines. They may turn about their common normal, unless they are parallel and would gape.
class VEQDynLineLineDistanceJoint final : public VEQDynDistanceJoint {
public:
    VEQDynLineLineDistanceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynDistanceJoint(allocator, a, b, eLineLineDistance) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynLineLineDistanceJoint"; }

private:
    ~VEQDynLineLineDistanceJoint() override = default;
    JointChain PlanChain() const override { return PlanLineDistance(); }
    JointChain PlanBentChain() const override { return PlanBentLines(); }
    Measures Measure() const override { return {.length = MeasureLineDistance()}; }
};

/// The angle between two lines.
class VEQDynLineLineAngleJoint final : public VEQDynGeometricJoint {
public:
    VEQDynLineLineAngleJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, eLineLineAngle) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynLineLineAngleJoint"; }

private:
    ~VEQDynLineLineAngleJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override { return {.angle = MeasureAxisAngle()}; }
};

/// The angle between two lines in the xy plane, in which both bodies keep their orientation.
class VEQDynLineLineAngleJoint2D final : public VEQDynGeometricJoint {
public:
    VEQDynLineLineAngleJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, eLineLineAngle2D) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynLineLineAngleJoint2D"; }
    double ComputeAngle() const { return MeasureAxisAngle(); }
    /// Only compared: the joint keeps the angle that it finds.
    void SetAngle(double angle) { angle_ = angle; }
    /// Unit vector across the line of A, in the plane.
    VEQTYV3Vector GetAcross() const;
    /// Fourth: how far the angle is from the one that was set.
    void GetRelativePosition(double (&position)[6]) const override;

private:
    ~VEQDynLineLineAngleJoint2D() override = default;
    JointChain PlanChain() const override;

    double angle_ = 0.0;
};
