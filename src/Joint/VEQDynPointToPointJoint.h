#pragma once

#include "Joint/VEQDynJoint.h"

/// Ball joint: B turns freely relative to A about the common origin of the frames.
class VEQDynPointToPointJoint final : public VEQDynJoint {
public:
    VEQDynPointToPointJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynPointToPointJoint"; }

    /// Turns both frames so that their z axes follow a world direction; one without length changes nothing.
    void SetFrameDirection(VEQTYV3Vector direction);
    /// The same with the line from one body's centre of mass to the other's; world axes where they coincide.
    void RefreshFrames();

    /// Over the speed of turning; false when a value had to be corrected.
    bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient, double highSpeed);
    double GetFrictionCoefficient() const { return friction_.staticCoefficient; }
    struct Bearing {
        double ballRadius = 1.0;
        double preload = 0.0;  // torque

        friend bool operator==(const Bearing&, const Bearing&) = default;
    };
    void SetFrictionGeometry(const Bearing& bearing);
    const Bearing& GetFrictionGeometry() const { return bearing_; }

    bool MayActAlong() const override { return HasFriction(friction_) || VEQDynJoint::MayActAlong(); }
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynPointToPointJoint() override = default;
    void AddActions(JointRows& rows) const override;

    FrictionLaw friction_;
    Bearing bearing_;
};
