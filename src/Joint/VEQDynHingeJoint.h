#pragma once

#include "Joint/VEQDynJoint.h"

/// B turns relative to A about the common x axis of the frames.
class VEQDynHingeJoint final : public VEQDynJoint {
public:
    VEQDynHingeJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eHinge, {JointStep::eTurnX}) {
        MakeLaws();
    }

    const char* GetClassName() const override { return "VEQDynHingeJoint"; }

    /// From frame A's y axis to frame B's, about x. It counts on past a half turn.
    double ComputeAngle() const { return MeasureOwnValue(JointPose(*this), 0); }

    /// Shape of the bearing: arm on which the axial load rubs, radius and length of the pin, and a torque of preload.
    struct Bearing {
        double axialArm = 2.0;
        double pinRadius = 1.0;
        double pinLength = 1.0;
        double preload = 0.0;

        /// Torque that friction can hold against, under a load whose x axis is the pin's.
        double ComputeFriction(const FrictionLaw& law, const BearingLoad& load) const;
        void ConvertUnits(const UnitChange& units);
        friend bool operator==(const Bearing&, const Bearing&) = default;
    };
    void SetFrictionGeometry(const Bearing& bearing);
    const Bearing& GetFrictionGeometry() const { return bearing_; }

    /// Sets axes, end stops and motor at once, in the solver's units. `data`: y and reversed z axis of frame A, y axis
    /// of frame B, x axes of A and B, each in its body's axes; restitutions of the upper and the lower stop, which stay
    /// as they are, and their angles; speed and greatest torque of the motor. `flags`: lower stop, upper stop, motor.
    void Debug_SetHingeJointData(double* const data, unsigned char* const flags);

    /// The hinge takes the origin and the x axis of frame A; its angle starts from 0.
    void SetFramePlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynHingeJoint() override = default;
    double ComputeFriction(const JointPose& pose, int i) const override;

    Bearing bearing_;
};
