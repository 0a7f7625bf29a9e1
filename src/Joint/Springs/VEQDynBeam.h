#pragma once

#include "Joint/Springs/VEQDynSpringBase.h"

/// Elastic beam from frame A to frame B. At rest frame B lies at the beam's length along the x axis of frame A, with
/// the same orientation. What B is displaced from there, times the stiffness, is the load that pulls A; damping
/// likewise. Both are matrices, row by row: along x, y and z of frame A, then about them. Where the line from A to B
/// has turned, so have these axes (`BeamLine`).
class VEQDynBeam final : public VEQDynSpringBase {
public:
    VEQDynBeam(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSpringBase(allocator, a, b, true) {}

    TYVDynSpringTypeEnum GetSpringType() const override { return eBeam; }
    void ComputeForces() override;
    VEQDynElasticLaw ComputeLaw() const override;
    std::span<VEQDynElementParameter> GetParameters() override { return {}; }

    double length = 0.0;
    double stiffness[36] = {};
    double damping[36] = {};

    /// Diagonal of the spatial inertia of the heavier body: its mass three times, then its moments of inertia in body
    /// axes about its origin. Zeros without inertia.
    void GetReferenceBodyInertia(double (&values)[6]) const;

private:
    ~VEQDynBeam() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;
};
