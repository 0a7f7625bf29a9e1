#pragma once

#include <TYVDynamics/TYVDynController.h>

class TYVDynJoint;
class VEQDynDofController;
class VEQDynDofLimitController;
class VEQDynDofMotorController;

/// Acts on one degree of freedom of a joint, from `TYVDynSolver::AddDofController` on, and in joint coordinates only
/// (`TYVDynSolver::EnableRRMode`).
///
/// The units of its values are those of the degree of freedom: lengths and forces along it, or radians and torques
/// about it. The numbers stay when the joint is set later, or another one. Formulas can read whatever is set here, and
/// whether the controller is enabled, in the same units.
class TYVDynDofController : public TYVDynController {
public:
    /// Null: none. The controller does not keep the joint alive.
    virtual void SetJoint(TYVDynJoint* joint, int dof);
    /// The joint is written only if there is one.
    virtual void GetJoint(TYVDynJoint** joint, int* dof) const;
    virtual void SetEnabled(bool enabled);
    virtual bool IsEnabled() const;
    /// Mean force or torque of the last step, on B along the degree of freedom.
    virtual double GetForceUsed() const;
    /// Where it acted; in the world.
    virtual void GetDofAxis(double point[3], double direction[3]) const;
    virtual VEQDynDofController& GetTYVDynDofControllerImpl() const;

protected:
    using TYVDynController::TYVDynController;
};

/// End stop of a degree of freedom.
class TYVDynDofLimitController final : public TYVDynDofController {
public:
    using Implementation = VEQDynDofLimitController;
    TYVDynDofLimitController(VEQDynDofLimitController& implementation, TYVDynFactory& factory);

    /// The stop lies below the degree of freedom, or above it. Its restitution is the share of the speed that comes
    /// back.
    virtual void SetLimit(double limit, double restitution, bool isLower);
    virtual void GetLimit(double* limit, double* restitution, bool* isLower) const;
    /// With a stiffness or a damping the stop gives way like a spring; without, as at first, it is hard.
    virtual void SetStiffness(double stiffness);
    virtual double GetStiffness() const;
    virtual void SetDamping(double damping);
    virtual double GetDamping() const;
    virtual VEQDynDofLimitController& GetTYVDynDofLimitControllerImpl() const;
};

/// Drives a degree of freedom to a speed, as at first, or to a value (`TYVDyn_PositionMotor`): there a motor that is
/// strong enough is when each call ends.
class TYVDynDofMotorController final : public TYVDynDofController {
public:
    using Implementation = VEQDynDofMotorController;
    TYVDynDofMotorController(VEQDynDofMotorController& implementation, TYVDynFactory& factory);

    /// The host hears when the motor begins to need all its strength (`TYVDynMessageID_SOLVER_MOTOR_MAXFORCE`).
    virtual void SetTargetAndMaxForce(double target, double maxForce);
    virtual void GetTargetAndMaxForce(double* target, double* maxForce) const;
    virtual void SetMotorType(TYVDynExpressionType type);
    virtual TYVDynExpressionType GetMotorType() const;
    virtual VEQDynDofMotorController& GetTYVDynDofMotorControllerImpl() const;
};
