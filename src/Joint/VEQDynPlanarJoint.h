#pragma once

#include "Joint/VEQDynJoint.h"

/// B moves in a plane of A, the one through frame A's origin across its x axis: it slides along the frame's y and z
/// axes and turns about x.
class VEQDynPlanarJoint final : public VEQDynJoint {
public:
    VEQDynPlanarJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, ePlanar, 3) {}

    const char* GetClassName() const override { return "VEQDynPlanarJoint"; }
    void SetNormal(const VEQTYV3Vector& normal, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(normal, relativeTo);
    }

    void GetRelativePosition(double (&position)[6]) const override {
        VEQDynJoint::GetRelativePosition(position);
        position[1] = position[2] = position[3] = 0.0;
    }

private:
    ~VEQDynPlanarJoint() override = default;
    void AddRows(JointRows& rows) const override {
        rows.HoldPoint(rows.GetPose().GetAxisA(0));
        rows.HoldMainAxis();
    }
    VEQDynDofInfo GetOwnDofInfo(int i) const override {
        return i == 2 ? DofAlongFrameA(0, DOF_ROTATE) : DofAlongFrameA(1 + i, DOF_TRANSLATE);
    }
};
