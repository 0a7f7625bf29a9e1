#pragma once

#include "Joint/VEQDynJoint.h"

/// B slides relative to A along the x axis of frame A, and does not turn.
class VEQDynSliderJoint final : public VEQDynJoint {
public:
    VEQDynSliderJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDynSliderJoint"; }

    /// Of frame B along the axis; 0 where the joint was made or anchored.
    double ComputeTranslation() const { return MeasureOwnValue(JointPose(*this), 0); }

    /// Shape of the guide: arm on which a torque about the axis rubs, length, and a force of preload.
    struct Guide {
        double torsionArm = 1.0;
        double length = 1.0;
        double preload = 0.0;

        friend bool operator==(const Guide&, const Guide&) = default;
    };
    void SetFrictionGeometry(const Guide& guide);
    const Guide& GetFrictionGeometry() const { return guide_; }

    /// Sets axes, end stops and motor at once, in the host's units. `data`: x axes of frames A and B, y and z axes of
    /// A, then of B, each in its body's axes; restitutions of the upper and the lower stop, which stay as they are, and
    /// their places; where B's centre of mass is from that of A, in A's axes, when the way is 0; speed and greatest
    /// force of the motor. `flags`: lower stop, upper stop, motor.
    void Debug_SetSliderJointData(double* const data, unsigned char* const flags);

    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynSliderJoint() override = default;
    double ComputeFriction(const JointPose& pose, int i) const override;

    Guide guide_;
};
