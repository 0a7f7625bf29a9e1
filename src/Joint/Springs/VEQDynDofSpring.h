#pragma once

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"

/// Spring, damper and actuator along or about one degree of freedom of a joint. All of them pull the degree of freedom
/// back for positive values: towards the rest value, against its rate, and at any time.
class VEQDynDofSpring final : public VEQDynSpringBase {
public:
    VEQDynDofSpring(VEQMemAllocator& allocator, VEQDynJoint& joint, int dof);

    VEQDynJoint& GetJoint() const { return *joint_; }
    int GetDofIndex() const { return dof_; }
    /// Unknown while the joint does not have the degree of freedom.
    VEQDynDofKind GetDofKind() const { return HasDof() ? joint_->GetDofKind(dof_) : DOF_UNKNOW; }

    /// Adds what it does to its turn.
    void Hold(TurnHold& hold) const;

    TYVDynSpringTypeEnum GetSpringType() const override { return eDofSpring; }
    VEQDynPhysical* GetReferenceBody() const override { return joint_->GetReferenceBody(); }
    bool PushesOthers() const override { return joint_->PushesOthers(dof_); }
    void WakeBodies() override { joint_->WakeBodies(); }
    void ComputeForces() override;
    VEQDynElasticLaw ComputeLaw() const override;
    void SetActing(bool acts) override;
    void CountOn() const override { joint_->UpdateDofValues(true); }
    double GetCountedTurn() const override;
    void SetCountedTurn(double turn) const override;
    bool IsOnPartOfTurn() const override;
    double ComputePotentialEnergy() const override;
    /// Their units follow the kind of the degree of freedom.
    std::span<VEQDynElementParameter> GetParameters() override;

private:
    ~VEQDynDofSpring() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;

    bool HasDof() const { return dof_ >= 0 && dof_ < joint_->GetNbDof(); }
    bool IsTurning() const { return GetDofKind() == DOF_ROTATE; }
    VEQDynDofValues MeasureDof() const;
    /// How far the degree of freedom is from the rest value, and the motion along which the element acts.
    struct Stretch {
        double value = 0.0, rate = 0.0;
        VEQDynDofMotion motion;  // unknown while the joint does not act, as when it has been removed
    };
    Stretch MeasureStretch() const;

    VEQDynPublicRef<VEQDynJoint> joint_;
    int dof_;
    std::array<VEQDynElementParameter, 4> parameters_{
        {{P_Stiffness, 0, 1}, {P_Damping, 0, 1}, {P_RestLength, 1, 0}, {P_Actuator, 1, 1}}};
};
