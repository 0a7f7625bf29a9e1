#pragma once

#include "Joint/VEQDynJoint.h"

/// B turns about the x axis of frame A and slides along it: degrees of freedom 0 and 1.
class VEQDynCylindricalJoint final : public VEQDynJoint {
public:
    VEQDynCylindricalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynCylindricalJoint"; }

    /// End stops, motor and friction of the turn (0) and of the slide (1). Whoever changes them wakes the bodies.
    VEQDynDofLaw& GetLaw(int dof) { return laws_[dof]; }
    const VEQDynDofLaw& GetLaw(int dof) const { return laws_[dof]; }
    bool IsDriving() const override { return laws_[0].motor.IsDriving() || laws_[1].motor.IsDriving(); }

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

    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynCylindricalJoint() override = default;
    void AddRows(JointRows& rows) const override;
    const VEQDynDofLimits* GetOwnLimits(int i) const override { return &laws_[i].limits; }
    /// Hosts may ask for the angle after many turns.
    void Remember(const JointPose& pose, double /*h*/) override { RememberAngle(pose, 0, 0); }
    VEQDynDofInfo GetOwnDofInfo(int i) const override { return DofAlongFrameA(0, i == 0 ? DOF_ROTATE : DOF_TRANSLATE); }

    VEQDynDofLaw laws_[2];
    Bearing bearing_;
};
