#pragma once

#include <TYVDynamics/TYVDynController.h>

class TYVDynPhysical;
class TYVDynPositionable;
class VEQDynPhysicalController;
class VEQDynPhysicalMotorController;

/// Acts on how a body moves relative to another one, in either mode, from `TYVDynSolver::AddPhysicalController` on.
class TYVDynPhysicalController : public TYVDynController {
public:
    void ScaleDistance(double factor) override;
    void TranslateOrigin(double x, double y, double z) override;

    /// The direction turns with the frame, such as a body; null, as at first: it stays as it is in the world. A motor
    /// between two links of an arm needs it: its axis turns with the links before it, so give the reference body.
    virtual void SetReferenceFrame(TYVDynPositionable* frame);
    virtual TYVDynPositionable* GetReferenceFrame() const;

    /// `motions` says by `TYVDynDofTypeEnum` whether the body is to move along the direction (any translation) or to
    /// turn about it (any rotation); the controller does nothing for both or none, nor without a reference body. Point
    /// and direction are given in the world, as the bodies stand now; the point belongs to the body.
    virtual void SetControlledPhysical(TYVDynPhysical* body, int motions, const double point[3],
                                       const double direction[3], TYVDynPhysical* reference);
    /// Point and direction are told in the world, as the bodies stand now.
    virtual void GetControlledPhysical(TYVDynPhysical** body, int* motions, double point[3], double direction[3],
                                       TYVDynPhysical** reference) const;
    /// A switch of the host's; on at first. The library does not read it.
    virtual void SetOptionFlag(bool option);
    virtual bool GetOptionFlag() const;
    /// Mean force or torque of the last step, on the body along the direction.
    virtual double GetForceUsed() const;
    virtual VEQDynPhysicalController& GetTYVDynPhysicalControllerImpl() const;

protected:
    using TYVDynController::TYVDynController;
};

/// Drives a body to a speed relative to the reference body, as at first, or to a place (`TYVDyn_PositionMotor`): the
/// way or the angle from where it was when it was given to the controller. A motor without strength, as at first, does
/// nothing.
class TYVDynPhysicalMotorController final : public TYVDynPhysicalController {
public:
    using Implementation = VEQDynPhysicalMotorController;
    TYVDynPhysicalMotorController(VEQDynPhysicalMotorController& implementation, TYVDynFactory& factory);

    /// Lengths and a force, or radians and a torque, as the motion is that the controller acts on.
    virtual void SetTargetAndMaxForce(double target, double maxForce);
    virtual void GetTargetAndMaxForce(double* target, double* maxForce) const;
    virtual void SetMotorType(TYVDynExpressionType type);
    virtual TYVDynExpressionType GetMotorType() const;
    virtual VEQDynPhysicalMotorController& GetTYVDynPhysicalMotorControllerImpl() const;
};
