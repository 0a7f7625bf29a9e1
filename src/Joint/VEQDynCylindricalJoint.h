#pragma once

#include "Joint/VEQDynJoint.h"

/// B turns about the x axis of frame A and slides along it: degrees of freedom 0 and 1.
class VEQDynCylindricalJoint final : public VEQDynJoint {
public:
    VEQDynCylindricalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynCylindricalJoint"; }

    /// Shape of the bearing: radius and length of the pin, force and torque of preload.
    struct Bearing {
        double pinRadius = 1.0;
        double length = 1.0;
        double preloadForce = 0.0;
        double preloadTorque = 0.0;

        friend bool operator==(const Bearing&, const Bearing&) = default;
    };
    void SetFrictionGeometry(const Bearing& bearing);
    const Bearing& GetFrictionGeometry() const { return bearing_; }

    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynCylindricalJoint() override = default;
    double ComputeFriction(const JointPose& pose, int i) const override;

    Bearing bearing_;
};
