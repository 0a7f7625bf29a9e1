#pragma once

#include <array>

#include "Joint/Controllers/ControllerMotor.h"
#include "Joint/Controllers/DriveOwner.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynController.h"

/// Acts on one degree of freedom of a joint, in joint coordinates, while both are in a solver.
class VEQDynDofController : public VEQDynController, public DriveOwner {
public:
    /// Null: none. The joint lets go of its controllers when it is destroyed.
    void SetJoint(VEQDynJoint* joint, int dof);
    /// The joint is being destroyed, and no longer knows what its degrees of freedom are.
    void LoseJoint() { joint_ = nullptr; }
    VEQDynJoint* GetJoint() const { return joint_; }
    int GetDofIndex() const { return dof_; }
    /// Unknown without a joint that has the degree of freedom, and for the parameter of a curve.
    VEQDynDofKind GetDofKind() const { return HasDof() ? joint_->GetDofKind(dof_) : DOF_UNKNOW; }

    void SetEnabled(bool enabled);
    bool IsEnabled() const { return enabled_.GetValue(); }

    /// What the controller did in the last step, and where.
    struct Action {
        double force = 0.0;  // or a torque
        VEQTYV3Point point;  // on the axis, in the world
        VEQTYV3Vector direction;
        VEQDynDofKind kind = DOF_UNKNOW;
    };
    const Action& GetLastAction() const { return action_; }

    /// Distance from the target or the limit, as formulas read it; 0 without a joint in a solver.
    virtual double GetDeltaTarget() const = 0;
    /// Power with which a motor still has to work to get where it is wanted: its strength times what is missing.
    virtual double GetPower() const { return 0.0; }
    /// Whether it sets its bodies in motion by itself, so that they must not sleep.
    virtual bool IsDriving() const { return false; }
    /// Adds what it does to a turn on which springs pull, too.
    virtual void Hold(TurnHold& hold) const = 0;

    void SetSolver(Simulation* solver) override;
    void BeginStep() override;
    void WakeBodies() override;
    bool CheckMembers(const Simulation& solver) const override;
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression) override;

    // What the joint asks that owns the degree of freedom

    /// Adds what the controller asks of the degree of freedom, as far as there is room.
    void AddRows(const VEQDynJoint& owner, int dof, JointRows& rows) const;
    void StoreForce(double force) override { action_.force = force; }
    double GetForce() const override { return action_.force; }

protected:
    VEQDynDofController(VEQMemAllocator& allocator, TYVDynControllerType type) : VEQDynController(allocator, type) {}
    ~VEQDynDofController() override;

    /// The degree of freedom at the beginning of the step.
    struct Dof {
        double value;  // 0 for who does not ask for it
        VEQDynDofKind kind;
        VEQTYV3Vector axis;  // in the world
        double unit;         // speed of a row for it where its rate is 1
    };
    virtual void AddRows(const Dof& dof, JointRows& rows) const = 0;
    virtual bool AsksForValue() const { return true; }
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;
    bool HasDof() const { return joint_ && dof_ >= 0 && dof_ < joint_->GetNbDof(); }
    VEQDynDofValues GetValues() const;
    bool IsTurning() const { return GetDofKind() == DOF_ROTATE; }
    /// The kind of motion, in whose units the parameters stand from now on. It changes with the joint, and when that
    /// gets its parts; the host means the same numbers.
    VEQDynDofKind FollowKind();

private:
    VEQDynJoint* joint_ = nullptr;  // lists the controller
    int dof_ = 0;
    VEQDynDofKind kindOfUnits_ = DOF_UNKNOW;
    bool isConverting_ = false;
    bool hasToldIdleness_ = false;
    VEQDynExpressionParameterHolder<bool> enabled_{true};
    Action action_;
};

/// End stop of a degree of freedom, below it or above it: hard, with restitution, unless it has a stiffness or a
/// damping. It never holds back what leaves it.
class VEQDynDofLimitController final : public VEQDynDofController {
public:
    explicit VEQDynDofLimitController(VEQMemAllocator& allocator)
        : VEQDynDofController(allocator, eTYVDynDofLimitController) {}

    double GetLimit() const { return parameters_[0].holder.GetValue(); }
    double GetRestitution() const { return restitution_; }
    bool IsLower() const { return isLower_; }
    void SetSide(bool isLower, double restitution);

    double GetDeltaTarget() const override;
    void Hold(TurnHold& hold) const override;
    std::span<VEQDynElementParameter> GetParameters() override;

private:
    ~VEQDynDofLimitController() override = default;
    void AddRows(const Dof& dof, JointRows& rows) const override;

    std::array<VEQDynElementParameter, 3> parameters_{{{P_Target, 1, 0}, {P_Stiffness, 0, 1}, {P_Damping, 0, 1}}};
    double restitution_ = 0.0;
    bool isLower_ = true;
};

/// Drives a degree of freedom to a speed or a value, with limited strength.
class VEQDynDofMotorController final : public VEQDynDofController {
public:
    explicit VEQDynDofMotorController(VEQMemAllocator& allocator)
        : VEQDynDofController(allocator, eTYVDynDofMotorController) {}

    /// The joint's own motor (`SetMotor`): its strength says how hard it speeds up, so to use it is nothing to tell.
    bool isOfJoint = false;

    double GetTarget() const { return motor_.GetTarget(); }
    double GetMaxForce() const { return motor_.GetMaximum(); }
    void SetTargetAndMaxForce(double target, double maximum);
    TYVDynExpressionType GetMotorType() const { return motor_.GetType(); }
    void SetMotorType(TYVDynExpressionType type);

    double GetDeltaTarget() const override;
    void Hold(TurnHold& hold) const override;
    double GetPower() const override;
    bool IsDriving() const override { return IsEnabled() && motor_.IsDriving(GetValues().value); }
    std::span<VEQDynElementParameter> GetParameters() override { return motor_.GetParameters(FollowKind()); }
    /// Tells the host when the mechanism no longer lets the motor move anything, as in a dead centre.
    void NoteResponse(double response) override;
    double ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft) override;
    double GetLag() const override { return motor_.GetLag() == 0.0 ? 0.0 : MeasureUnit() * motor_.GetLag(); }
    void VisitAim(const std::function<void(double&)>& visit) override { motor_.VisitAim(visit); }
    void StoreForce(double force) override;
    void BeginStep() override;
    void ShortenStep() override;

private:
    ~VEQDynDofMotorController() override = default;
    void Tell(TYVDynMessageLevel level, TYVDynMessageID id, const char* text) const;
    /// See `Dof`.
    double MeasureUnit() const;
    void AddRows(const Dof& dof, JointRows& rows) const override {
        motor_.AddRow(rows, dof.kind, dof.axis, dof.value, dof.unit);
    }
    bool AsksForValue() const override { return !motor_.HoldsSpeed(); }

    ControllerMotor motor_;
    bool isStuck_ = false;
    bool isAtMaximum_ = false, wasAtMaximum_ = false;  // in this step and in the one before: the host is told once
};
