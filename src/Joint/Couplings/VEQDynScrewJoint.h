#pragma once

#include "Joint/VEQDynJoint.h"

/// B turns about the x axis of frame A and slides along it by the pitch for each turn. Its one degree of freedom is the
/// turn; in joint coordinates the slide counts as a second one, which follows the first.
class VEQDynScrewJoint final : public VEQDynJoint {
public:
    VEQDynScrewJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eScrew, 2) {
        if (IsComplete()) HoldAsTheyStand();
    }
    const char* GetClassName() const override { return "VEQDynScrewJoint"; }

    /// Length for one turn.
    void SetRatio(double pitch);
    double GetRatio() const { return pitch_; }

    /// Motor: speed along the axis with its greatest force, or (mode 1) speed of turning with its greatest torque.
    void SetValuePair(double target, double maximum) { SetMotor(DOF_TRANSLATE, target, maximum); }
    void SetValuePairMode1(double target, double maximum) { SetMotor(DOF_ROTATE, target, maximum); }
    int ResetValuePair();
    bool IsDriving() const override { return motor_.IsDriving(); }

    int GetNbDof(bool /*freeOnly*/ = false) const override { return isHeldByTree ? 2 : 1; }
    bool GetRelation(DofRelation& relation) override;
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynScrewJoint() override = default;
    void AddRows(JointRows& rows) const override;
    void Remember(const JointPose& pose, double /*h*/) override { RememberAngle(pose, 0, 0); }
    VEQDynDofInfo GetOwnDofInfo(int i) const override { return DofAlongFrameA(0, i == 0 ? DOF_ROTATE : DOF_TRANSLATE); }
    void SetMotor(VEQDynDofKind kind, double target, double maximum);
    /// Length for one radian.
    double GetLead() const;

    double pitch_ = 1.0;
    VEQDynDofMotor motor_;
    VEQDynDofKind motorKind_ = DOF_UNKNOW;
};
