#pragma once

#include "Joint/Geometric/VEQDynGeometricJoint.h"

// A point of body A stays on an element of body B, and A turns freely about it. The element passes through the point
// where it is when the joint is set up: that gives a circle, a sphere and a cone their size.

/// On a plane with the direction of B as its normal.
class VEQDynPointPlaneCoincidenceJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPointPlaneCoincidenceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointPlaneCoincidence) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointPlaneCoincidenceJoint"; }

private:
    ~VEQDynPointPlaneCoincidenceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// On a line along the direction of B.
class VEQDynPointLineCoincidenceJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPointLineCoincidenceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointLineCoincidence) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointLineCoincidenceJoint"; }

private:
    ~VEQDynPointLineCoincidenceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// On a circle about the point of B, in a plane across the direction of B.
class VEQDynPointCircleCoincidenceJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPointCircleCoincidenceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointCircleCoincidence) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointCircleCoincidenceJoint"; }

private:
    ~VEQDynPointCircleCoincidenceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// On a sphere about the point of B.
class VEQDynPointSphereCoincidenceJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPointSphereCoincidenceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointSphereCoincidence) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointSphereCoincidenceJoint"; }

private:
    ~VEQDynPointSphereCoincidenceJoint() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// On a cone with the point of B as its apex and the direction of B as its axis. It stops short of the apex.
class VEQDynPointConeCoincidenceJoint final : public VEQDynGeometricJoint {
public:
    VEQDynPointConeCoincidenceJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointConeCoincidence) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointConeCoincidenceJoint"; }
    /// Unit vector from the apex to the point, in the world.
    VEQTYV3Vector GetGeneratrix() const { return MakeAxesAlong(GetPoint(ePointOfA) - GetPoint(ePointOfB)).along; }

private:
    ~VEQDynPointConeCoincidenceJoint() override = default;
    JointChain PlanChain() const override;
};

// In the xy plane, in which A turns about the point.

/// On a line along the direction of B.
class VEQDynPointLineCoincidenceJoint2D final : public VEQDynGeometricJoint {
public:
    VEQDynPointLineCoincidenceJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointLineCoincidence2D) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointLineCoincidenceJoint2D"; }

private:
    ~VEQDynPointLineCoincidenceJoint2D() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};

/// On a circle about the point of B.
class VEQDynPointCircleCoincidenceJoint2D final : public VEQDynGeometricJoint {
public:
    VEQDynPointCircleCoincidenceJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynGeometricJoint(allocator, a, b, ePointCircleCoincidence2D) {
        UpdateInternalJoints();
    }
    const char* GetClassName() const override { return "VEQDynPointCircleCoincidenceJoint2D"; }

private:
    ~VEQDynPointCircleCoincidenceJoint2D() override = default;
    JointChain PlanChain() const override;
    Measures Measure() const override;
};
