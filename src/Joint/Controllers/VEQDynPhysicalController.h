#pragma once

#include "Joint/Controllers/ControllerMotor.h"
#include "Joint/Controllers/DriveOwner.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynController.h"

class PhysicalGrip;

/// Acts on how a body moves relative to another one: along a direction, at a point of the body, or about it. It does
/// nothing while one of the bodies is missing or in another solver.
class VEQDynPhysicalController : public VEQDynController, public DriveOwner {
public:
    struct Control {
        VEQDynPublicRef<VEQDynPhysical> body, reference;
        int motions = 0;  // of `TYVDynDofTypeEnum`, as the host names them
        VEQTYV3Point point;
        VEQTYV3Vector direction{1.0, 0.0, 0.0};
    };
    /// Point and direction are given in the world, as the bodies stand now. Places count from here on.
    void SetControl(const Control& control);
    Control GetControl() const;
    /// Along the direction or about it; unknown: neither.
    VEQDynDofKind GetDofKind() const;

    /// The direction turns with this frame, or stays as it is in the world (null).
    void SetReferenceFrame(VEQDynPositionable* frame);
    VEQDynPositionable* GetReferenceFrame() const { return frame_.Get(); }
    /// A switch of the host's.
    bool option = true;

    /// How far the body has turned by the last step, over many turns; snapshots hold it.
    double GetTurn() const;
    void SetTurn(double turn);

    /// Force or torque of the last step, on the body.
    double GetForce() const override { return forceUsed_; }

    void SetSolver(Simulation* solver) override;
    void BeginStep() override;
    void WakeBodies() override;
    void ConvertUnits(const UnitChange& units);
    void TranslateOrigin(const VEQTYV3Vector& shift);

    // What the drive asks that acts for the controller

    /// The value is how far the body has moved, or turned, since it was given to the controller.
    virtual void AddRows(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& direction, double value) const = 0;
    virtual bool IsDriving() const = 0;
    void StoreForce(double force) override { forceUsed_ = force; }

protected:
    VEQDynPhysicalController(VEQMemAllocator& allocator, TYVDynControllerType type);
    ~VEQDynPhysicalController() override;

    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;
    double MeasureValue() const;

private:
    VEQTYV3Vector GetDirection() const;
    void ReleaseGrip();

    Control control_;  // the point in the frame of the body, the direction in the reference frame
    VEQDynPublicRef<VEQDynPositionable> frame_;
    VEQDynRef<PhysicalGrip> grip_;
    double forceUsed_ = 0.0;
};

/// Drives the motion to a speed or a place, with limited strength.
class VEQDynPhysicalMotorController final : public VEQDynPhysicalController {
public:
    explicit VEQDynPhysicalMotorController(VEQMemAllocator& allocator)
        : VEQDynPhysicalController(allocator, eTYVDynPhysicalMotorController) {}

    TYVDynExpressionType GetMotorType() const { return motor_.GetType(); }
    void SetMotorType(TYVDynExpressionType type);

    std::span<VEQDynElementParameter> GetParameters() override { return motor_.GetParameters(GetDofKind()); }
    bool IsDriving() const override { return motor_.IsDriving(MeasureValue()); }
    void BeginStep() override;
    void ShortenStep() override { motor_.ShortenStep(*GetSolver()); }
    double GetLag() const override { return motor_.GetLag(); }
    void VisitAim(const std::function<void(double&)>& visit) override { motor_.VisitAim(visit); }
    double ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft) override {
        return motor_.ChooseSpeed(drive, response, timeLeft, 1.0);
    }

private:
    ~VEQDynPhysicalMotorController() override = default;
    void AddRows(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& direction, double value) const override {
        motor_.AddRow(rows, kind, direction, value);
    }

    ControllerMotor motor_;
};
