#include "Joint/Controllers/VEQDynPhysicalController.h"

#include <cmath>

#include "Model/Simulation.h"

/// Stands between the two bodies for a controller: B is the controlled one, so that the motions have its sign.
class PhysicalGrip final : public VEQDynJoint {
public:
    PhysicalGrip(VEQMemAllocator& allocator, VEQDynPhysical& reference, VEQDynPhysical& body,
                 VEQDynPhysicalController& controller, const VEQTYV3Point& point)
        : VEQDynJoint(allocator, reference, body, eKeyFramed), controller_(controller) {
        if (!IsComplete()) return;
        SetAnchorPoint(point);
        SetFrameOrientation(VEQTYV3x3Matrix());
    }
    const char* GetClassName() const override { return "VEQDynPhysicalController"; }
    bool IsDriving() const override { return controller_.GetDofKind() != DOF_UNKNOW && controller_.IsDriving(); }

    /// How far B has gone along the controller's direction, or turned about it, over many turns.
    double MeasureValue(const JointPose& pose) const {
        const VEQDynDofKind kind = controller_.GetDofKind();
        VEQTYV3Vector direction = controller_.GetControl().direction;
        direction.Normalize();
        if (kind == DOF_TRANSLATE) return Dot(pose.GetOffset(), direction);
        return ContinueAngle(::MeasureTwist(pose, direction), turn_ + Dot(direction, GetFarTurn()));
    }
    void VisitRowOwners(const std::function<void(VEQDynRowOwner&)>& visit) const override { visit(controller_); }
    double GetTurn() const { return turn_; }
    void SetTurn(double turn) {
        turn_ = turn;
        VEQDynJoint::Remember(JointPose(*this), 0.0);
    }

private:
    ~PhysicalGrip() override = default;
    void AddActions(JointRows& rows) const override {
        const VEQDynDofKind kind = controller_.GetDofKind();
        VEQTYV3Vector direction = controller_.GetControl().direction;
        if (kind == DOF_UNKNOW || !(direction.Normalize() > 0.0)) return;
        controller_.AddRows(rows, kind, direction, MeasureValue(rows.GetPose()));
        for (VEQDynConstraintRow& row : rows.GetRowsFrom(0))
            row.owner = &controller_;
    }
    void Remember(const JointPose& pose, double h) override {
        if (controller_.GetDofKind() == DOF_ROTATE) turn_ = MeasureValue(pose);
        VEQDynJoint::Remember(pose, h);
    }

    double turn_ = 0.0;                     // of the last step
    VEQDynPhysicalController& controller_;  // owns the drive, and takes it out of the solver
};

VEQDynPhysicalController::VEQDynPhysicalController(VEQMemAllocator& allocator, TYVDynControllerType type)
    : VEQDynController(allocator, type) {}

VEQDynPhysicalController::~VEQDynPhysicalController() {
    ReleaseGrip();
}

void VEQDynPhysicalController::ReleaseGrip() {
    if (grip_ && GetSolver()) GetSolver()->RemoveGrip(*grip_);
    grip_.Reset();
    forceUsed_ = 0.0;
}

// What it acts on

void VEQDynPhysicalController::SetControl(const Control& control) {
    WakeBodies();
    ReleaseGrip();
    KeepHostValues([&] { control_ = control; });
    if (control.body) control_.point = control.body->GetTransformationRef().Inverse() * control.point;
    if (frame_) control_.direction = frame_->GetTransformation().GetMatrix().MultTranspose(control_.direction);
    if (control.body && control.reference && control.body != control.reference) {
        const ShortageGuard guard(ShortageGuard::eGoOn);
        grip_ = VEQDynRef<PhysicalGrip>::Adopt(MakeObject<PhysicalGrip>(
            GetMemAllocator(), GetMemAllocator(), *control.reference, *control.body, *this, control.point));
    }
    WakeBodies();
}

VEQTYV3Vector VEQDynPhysicalController::GetDirection() const {
    return frame_ ? frame_->GetTransformation() * control_.direction : control_.direction;
}

VEQDynPhysicalController::Control VEQDynPhysicalController::GetControl() const {
    Control control = control_;
    if (control.body) control.point = control.body->GetTransformationRef() * control.point;
    control.direction = GetDirection();
    return control;
}

VEQDynDofKind VEQDynPhysicalController::GetDofKind() const {
    const bool slides = (control_.motions & eDofType_AllTranslation) != 0;
    const bool turns = (control_.motions & eDofType_AllRotation) != 0;
    if (slides == turns) return DOF_UNKNOW;
    return slides ? DOF_TRANSLATE : DOF_ROTATE;
}

void VEQDynPhysicalController::SetReferenceFrame(VEQDynPositionable* frame) {
    if (frame_ == frame) return;
    const VEQTYV3Vector direction = GetDirection();
    frame_ = VEQDynPublicRef<VEQDynPositionable>(frame);
    control_.direction = frame ? frame->GetTransformation().GetMatrix().MultTranspose(direction) : direction;
    WakeBodies();
}

void VEQDynPhysicalController::WakeBodies() {
    if (grip_) grip_->WakeBodies();
}

double VEQDynPhysicalController::MeasureValue() const {
    const VEQDynDofKind kind = GetDofKind();
    return grip_ && kind != DOF_UNKNOW ? grip_->MeasureValue(JointPose(*grip_)) : 0.0;
}

double VEQDynPhysicalController::GetTurn() const {
    return grip_ ? grip_->GetTurn() : 0.0;
}

void VEQDynPhysicalController::SetTurn(double turn) {
    if (grip_) grip_->SetTurn(turn);
}

std::optional<VEQDynForceElement::Output> VEQDynPhysicalController::ComputeOutput(TYVDynOutputParamEnum id) const {
    if (id != O_ForceUsed) return std::nullopt;
    return Output{forceUsed_, GetDofKind() == DOF_ROTATE ? 2 : 1, 1};
}

// In a solver

void VEQDynPhysicalController::SetSolver(Simulation* solver) {
    if (!solver && grip_) GetSolver()->RemoveGrip(*grip_);
    VEQDynController::SetSolver(solver);
}

/// The bodies may come and go.
void VEQDynPhysicalController::BeginStep() {
    if (!grip_ || !HoldsOn(*grip_)) forceUsed_ = 0.0;
    const auto isMember = [&](const VEQDynPhysical& body) { return body.GetSolver() == GetSolver(); };
    if (grip_ && isMember(grip_->GetBodyA()) && isMember(grip_->GetBodyB())) GetSolver()->AddGrip(*grip_);
}

// Units

void VEQDynPhysicalController::ConvertUnits(const UnitChange& units) {
    ConvertParameters(units.distance, units.mass);
    control_.point = control_.point * units.distance;
    if (grip_) grip_->ConvertUnits(units);
}

void VEQDynPhysicalController::TranslateOrigin(const VEQTYV3Vector& shift) {
    if (!control_.body) control_.point = control_.point + shift;
}

// Motors

void VEQDynPhysicalMotorController::SetMotorType(TYVDynExpressionType type) {
    if (type != GetMotorType()) WakeBodies();
    motor_.SetType(type);
}

void VEQDynPhysicalMotorController::BeginStep() {
    VEQDynPhysicalController::BeginStep();
    motor_.BeginStep(*GetSolver(), MeasureValue());
}
