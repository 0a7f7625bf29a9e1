#pragma once

#include "Joint/VEQDynJoint.h"

/// B turns about the x axis of frame A and slides along it by the pitch for each turn. Its one degree of freedom is the
/// turn; in joint coordinates the slide counts as a second one, which follows the first.
class VEQDynScrewJoint final : public VEQDynJoint {
public:
    VEQDynScrewJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eScrew, {JointStep::eTurnX, JointStep::eSlideX}) {
        MakeLaws();
        if (IsComplete()) HoldAsTheyStand();
    }
    const char* GetClassName() const override { return "VEQDynScrewJoint"; }

    /// Length for one turn.
    void SetRatio(double pitch);
    double GetRatio() const { return pitch_; }

    /// Motor: speed along the axis with its greatest force, or (mode 1) speed of turning with its greatest torque.
    void SetValuePair(double target, double maximum) { SetMotor(1, target, maximum); }
    void SetValuePairMode1(double target, double maximum) { SetMotor(0, target, maximum); }
    int ResetValuePair();

    int GetNbDof(bool freeOnly = false) const override;
    bool GetRelation(DofRelation& relation) override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynScrewJoint() override = default;
    void AddTies(JointRows& rows) const override;
    void SetMotor(int dof, double target, double maximum);
    /// Length for one radian.
    double GetLead() const;

    double pitch_ = 1.0;
};
