#pragma once

#include "Joint/Couplings/VEQDynDualAxisJoint.h"
#include "Joint/VEQDynHingeJoint.h"

/// Joins two shafts, the axes of both bodies, at a point: they may bend there, but one turns the other along.
///
/// The universal joint has a cross between them with one arm on either body, the second vectors of the axes, which stay
/// at right angles: the bodies turn about one arm each. The constant-velocity joint keeps turns about the shafts equal
/// at any bend.
class VEQDynUniversalJoint final : public VEQDynDualAxisJoint {
public:
    /// `eUniversal` or `eConstantVelocity`.
    VEQDynUniversalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type);
    const char* GetClassName() const override { return "VEQDynUniversalJoint"; }

    // Friction in the bearings of the arms; it acts in joint coordinates only

    /// Over the speed of turning; false when a value had to be corrected.
    bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient, double highSpeed);
    double GetFrictionCoefficient() const { return friction_.staticCoefficient; }
    void SetFrictionGeometry(int arm, const VEQDynHingeJoint::Bearing& bearing);
    const VEQDynHingeJoint::Bearing& GetFrictionGeometry(int arm) const { return bearings_[arm]; }

    /// B has its arm where it is nearest to the former one, square to that of A.
    void HoldAnew() override;
    std::optional<JointKind> Describe() const override;
    /// The last angle is that by which the arms have left the square, or the shafts have turned apart.
    void GetRelativePosition(double (&position)[6]) const override;
    bool MayActAlong() const override { return HasFriction(friction_) || VEQDynJoint::MayActAlong(); }
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynUniversalJoint() override = default;
    bool HasCross() const { return GetJointType() == eUniversal; }
    void TurnFrames(const VEQTYV3x3Matrix& world) override;
    void AddTies(JointRows& rows) const override;
    void AddActions(JointRows& rows) const override;
    void Remember(const JointPose& pose, double h) override;
    double MeasureTwist() const;

    FrictionLaw friction_;
    VEQDynHingeJoint::Bearing bearings_[2];
    bool wasValid_ = true;  // in the step before; the host is told once
};
