#pragma once

#include "Joint/Geometric/VEQDynGeometricJoint.h"

// Round surfaces of body A and body B stay tangent: they roll on each other, and slide along the line of contact. Radii
// and angles of cones follow from how the bodies stand when the joint is set up.

/// A plane of A, with the direction of A as its normal, and a cylinder of B.
class VEQDynPlaneCylinderTangencyJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPlaneCylinderTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePlaneCylinderTangency) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPlaneCylinderTangencyJoint"; }

private:
    ~VEQDynPlaneCylinderTangencyJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// Two cylinders: their axes keep their distance and, when told so, their angle.
class VEQDynCylinderCylinderTangencyJoint final : public VEQDynGeometricJoint {
public:
    VEQDynCylinderCylinderTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, eCylinderCylinderTangency) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynCylinderCylinderTangencyJoint"; }
    void KeepAxisAngle(bool keep);

private:
    ~VEQDynCylinderCylinderTangencyJoint() override = default;
    JointChain PlanChain() const override;
    JointChain PlanBentChain() const override { return PlanBentLines(); }
    Measures Measure() const override;

    bool keepsAngle_ = false;
};

/// A circle of B, about its point and direction, in a cone of A with the first point as its apex. The second point lies
/// where they touch.
class VEQDynConeCircleTangencyJoint final : public VEQDynGeometricJoint {
public:
    VEQDynConeCircleTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, eConeCircleTangency) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynConeCircleTangencyJoint"; }
    /// Unit vector from the apex to where they touch, in the world.
    VEQTYV3Vector GetGeneratrix() const;

private:
    ~VEQDynConeCircleTangencyJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override { return {.angle = MeasureAxisAngle()}; }
};

/// Two cones, with the bodies' points as apexes. They slide along the line between these, which never meet.
class VEQDynConeConeTangencyJoint final : public VEQDynGeometricJoint {
public:
    VEQDynConeConeTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, eConeConeTangency) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynConeConeTangencyJoint"; }
    /// One cone inside the other: they do not slide. There is no way back.
    void SetInternalTangency();

private:
    ~VEQDynConeConeTangencyJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;

    bool isInternal_ = false;
};
