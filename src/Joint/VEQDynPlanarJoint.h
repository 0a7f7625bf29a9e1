#pragma once

#include "Joint/VEQDynJoint.h"

/// B moves in a plane of A, the one through frame A's origin across its x axis: it slides along the frame's y and z
/// axes and turns about x.
class VEQDynPlanarJoint final : public VEQDynJoint {
public:
    VEQDynPlanarJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, ePlanar, {JointStep::eSlideY, JointStep::eSlideZ, JointStep::eTurnX}) {}

    const char* GetClassName() const override { return "VEQDynPlanarJoint"; }
    void SetNormal(const VEQTYV3Vector& normal, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(normal, relativeTo);
    }

private:
    ~VEQDynPlanarJoint() override = default;
};
