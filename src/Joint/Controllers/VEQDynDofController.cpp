/*
 * Ties a controller to one degree of freedom of a joint, as an end stop or a motor, and turns it
 * into constraint rows. Joint and controller point at each other: `SetJoint` enters the controller
 * in the joint's list, and the destructor takes it out. `BeginStep` resets the recorded action, so
 * a force has to be stored after it to be reported for that step. The shared `AddRows` measures
 * the degree of freedom and hands it to the overload of the stop or the motor. Parameters follow
 * the kind of motion, which can change with the joint.
 */
#include "Joint/Controllers/VEQDynDofController.h"

#include <algorithm>
#include <cmath>

#include "Frame/HostMessages.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Joint/Gimbal.h"
#include "Model/Simulation.h"

// What they have in common

VEQDynDofController::~VEQDynDofController() {
    // `LoseJoint` nulls the pointer when the joint goes first, so its list is not touched here
    // after its destruction.
    if (joint_) std::erase(joint_->dofControllers, this);
}

void VEQDynDofController::SetJoint(VEQDynJoint* joint, int dof) {
    if (joint == joint_ && dof == dof_) return;
    // Wakes the bodies of the old joint; the call at the end wakes those of the new one.
    WakeBodies();
    if (joint_) std::erase(joint_->dofControllers, this);
    joint_ = joint;
    dof_ = dof;
    // Has to come after both assignments, because the kind is read from the new joint and index.
    FollowKind();
    if (joint_) joint_->dofControllers.push_back(this);
    WakeBodies();
}

VEQDynDofKind VEQDynDofController::FollowKind() {
    const VEQDynDofKind kind = GetDofKind();
    // `GetParameters` calls this method too. If that happens during a conversion, the flag stops
    // the recursion and the nested call gets the kind stored at that moment.
    if (kind == kindOfUnits_ || isConverting_) return kindOfUnits_;
    isConverting_ = true;
    KeepHostValues([&] { kindOfUnits_ = kind; });
    isConverting_ = false;
    return kind;
}

void VEQDynDofController::SetSolver(Simulation* solver) {
    // Another solver may again lack joint coordinates, so the warning in `BeginStep` may be given
    // once more.
    hasToldIdleness_ = false;
    VEQDynController::SetSolver(solver);
}

void VEQDynDofController::WakeBodies() {
    if (joint_) joint_->WakeBodies();
}

bool VEQDynDofController::CheckMembers(const Simulation& solver) const {
    const bool isMember = joint_ && joint_->motionIndex >= 0 && joint_->GetSolver() == &solver;
    if (!isMember) {
        const std::string joint = joint_ ? GetNameOr(joint_->GetClassName(), *joint_) : "nullptr";
        const char* kind = GetControllerType() == eTYVDynDofMotorController ? "motor" : "limit";
        Complain(*this, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE,
                 "ERROR: TYVDynamics: Dof Controller  " + GetNameOr(kind, *this) + " [" + joint +
                     "] references a joint outside the solver.");
    }
    return isMember;
}

VEQDynDofValues VEQDynDofController::GetValues() const {
    VEQDynDofValues values;
    if (!HasDof() || !joint_->GetSolver()) return values;
    joint_->GetDofValues(dof_, values);
    return values;
}

void VEQDynDofController::SetEnabled(bool enabled) {
    const bool wasEnabled = IsEnabled();
    enabled_.SetValue(enabled);
    // Setting the value it already has wakes nobody.
    if (enabled != wasEnabled) WakeBodies();
}

void VEQDynDofController::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (id == P_Enabled && GetExpressionManager()) {
        MapParameterForExpression(id, variable);
    } else {
        VEQDynController::MapOuputParamValue(id, variable);
    }
}

void VEQDynDofController::UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression) {
    if (parameter->GetOwner() == this && parameter->GetOutputParam() == P_Enabled) {
        if (enabled_.SetExpressionParameter(parameter, expression)) WakeBodies();
    } else {
        VEQDynController::UpdateInnerParameter(parameter, expression);
    }
}

std::optional<VEQDynForceElement::Output> VEQDynDofController::ComputeOutput(TYVDynOutputParamEnum id) const {
    switch (id) {
        case P_Enabled:
            return Output{IsEnabled() ? 1.0 : 0.0};
        case O_DeltaTarget:
            return Output{GetDeltaTarget(), GetDofKind() == DOF_TRANSLATE};
        case O_ForceUsed:
            // The unit of a torque contains length squared, that of a force length once, hence 2
            // or 1.
            return Output{action_.force, IsTurning() ? 2 : 1, 1};
        default:
            return std::nullopt;
    }
}

/// A controller that is off still tells what it did last.
void VEQDynDofController::BeginStep() {
    FollowKind();
    // The flag is exchanged only while joint coordinates are off, so the warning comes in the
    // first such step and not in those after it.
    if (!GetSolver()->IsInJointCoordinates() && !std::exchange(hasToldIdleness_, true)) {
        Complain(
            *this, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
            AddName("This controller acts in joint coordinates only, and does nothing before `EnableRRMode`", *this));
    }
    if (!IsEnabled() || (joint_ && HoldsOn(*joint_))) return;
    // From here on an early return leaves no force and an unknown kind, not the result of an
    // earlier step.
    action_ = {};
    if (!HasDof() || joint_->GetSolver() != GetSolver() || !GetSolver()->IsInJointCoordinates()) return;
    const VEQDynDofInfo info = joint_->GetDofInfo(dof_);
    const VEQTYVTransformation& body = joint_->GetBodyA().GetTransformationRef();
    // Origin and axis are given in the frame of body A and are carried into the world; the force
    // stays 0 until `StoreForce`.
    action_ = {0.0, body * info.origin, body * info.axis, info.kind};
}

void VEQDynDofController::AddRows(const VEQDynJoint& owner, int dof, JointRows& rows) const {
    if (!IsEnabled()) return;
    constexpr int mostRows = 1;
    // Without room for its one row the controller is left out for this step, rather than exceed
    // the joint's maximum.
    if (rows.GetNbRows() + mostRows > VEQDynJoint::maxRows) return;
    VEQDynDofMotion motion;
    const VEQDynDofKind kind = owner.FindKindOfRows(dof, motion);
    // Written as a negation so that NaN is turned away along with zero and negative units.
    if (!(motion.unit > 0.0)) return;
    if (kind == DOF_UNKNOW) rows.SetOtherMotion(motion.jacobian);
    // A motor that holds a speed does not ask for the value, which saves measuring it.
    const double value = AsksForValue() ? owner.MeasureDofValues(rows.GetPoseOfJoint(), dof).value : 0.0;
    AddRows({value, kind, owner.GetOwnDofPath(rows.GetPose(), dof).direction, motion.unit}, rows);
}

// Limits

std::span<VEQDynElementParameter> VEQDynDofLimitController::GetParameters() {
    auto& [limit, stiffness, damping] = parameters_;
    const VEQDynDofKind kind = FollowKind();
    // A limit is a length only for a translation. Stiffness is force per length there, in which
    // length cancels out, but torque per angle for a turn, which keeps length squared.
    limit.distancePower = kind == DOF_TRANSLATE;
    stiffness.distancePower = damping.distancePower = kind == DOF_ROTATE ? 2 : 0;
    return parameters_;
}

void VEQDynDofLimitController::SetSide(bool isLower, double restitution) {
    Change(*this, restitution_, restitution);
    Change(*this, isLower_, isLower);
}

double VEQDynDofLimitController::GetDeltaTarget() const {
    // Positive above the limit whichever side the stop is on: value 5 with limit 3 gives 2. An
    // upper stop is passed when this is positive, a lower one when it is negative.
    return HasDof() && GetJoint()->GetSolver() ? GetValues().value - GetLimit() : 0.0;
}

// Sets its own side alone, so a lower and an upper stop can both add to the same hold.
void VEQDynDofLimitController::Hold(TurnHold& hold) const {
    (isLower_ ? hold.limits.lower : hold.limits.upper).Set(GetLimit(), restitution_);
}

/// A stop that gives way is there before it is reached, so that what arrives within a step already feels its spring.
void VEQDynDofLimitController::AddRows(const Dof& dof, JointRows& rows) const {
    const double stiffness = parameters_[1].holder.GetValue(), damping = parameters_[2].holder.GetValue();
    // Either of the two is enough to make the stop soft; it is hard only when both are exactly
    // zero.
    if (stiffness == 0.0 && damping == 0.0) {
        VEQDynDofLimits limits;
        (isLower_ ? limits.lower : limits.upper).Set(dof.unit * GetLimit(), restitution_);
        return rows.Limit(dof.kind, dof.axis, dof.unit * dof.value, limits);
    }
    const int side = isLower_ ? -1 : 1;
    // The distance left is positive before the stop on both sides. For a lower stop at 2 with unit
    // 1, value 5 gives -1 * (2 - 5) = 3, and value 1 gives -1, which is past it.
    rows.StopSoftly(dof.kind, dof.axis, side, side * dof.unit * (GetLimit() - dof.value), stiffness, damping);
}

// Motors

void VEQDynDofMotorController::SetTargetAndMaxForce(double target, double maximum) {
    const bool isNew = target != GetTarget() || maximum != GetMaxForce();
    // A new maximum is a new event, so reaching it is told even if the former one was reached in
    // the last step.
    if (maximum != GetMaxForce()) isAtMaximum_ = wasAtMaximum_ = false;
    motor_.Set(target, maximum);
    if (isNew) WakeBodies();
}

void VEQDynDofMotorController::SetMotorType(TYVDynExpressionType type) {
    if (type != GetMotorType()) WakeBodies();
    motor_.SetType(type);
}

double VEQDynDofMotorController::GetDeltaTarget() const {
    if (!GetJoint() || !GetJoint()->GetSolver()) return 0.0;
    const VEQDynDofValues values = GetValues();
    return motor_.GetDeltaTarget(values.value, values.rate);
}

void VEQDynDofMotorController::Hold(TurnHold& hold) const {
    hold.strength = GetMaxForce();
}

/// As the bodies move now: the host may have stopped them since the last step.
double VEQDynDofMotorController::GetPower() const {
    if (!IsEnabled() || !HasDof() || !GetJoint()->GetSolver()) return 0.0;
    const VEQDynDofValues now = GetJoint()->MeasureDofValues(GetDofIndex());
    return GetMaxForce() * motor_.GetDeltaTarget(now.value, now.rate);
}

void VEQDynDofMotorController::NoteResponse(double response) {
    // NaN counts as stuck, too. The message comes on the change to stuck, and can come again once
    // the motor has moved something in between.
    const bool isStuck = !(response > 0.0);
    if (isStuck && !isStuck_) {
        Tell(TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_RANK_WARNING,
             "Motor equation are removed due to too small numerical value.");
    }
    isStuck_ = isStuck;
}

double VEQDynDofMotorController::MeasureUnit() const {
    // Needs a joint. The unit comes from `FindKindOfRows` as in `AddRows`, so chosen speeds and
    // rows have the same scale.
    int dof = GetDofIndex();
    const VEQDynJoint& owner = GetJoint()->GetElementaryJointOfDof(dof);
    VEQDynDofMotion motion;
    owner.FindKindOfRows(dof, motion);
    return motion.unit;
}

double VEQDynDofMotorController::ChooseSpeed(const VEQDynConstraintRow& drive, double response, double timeLeft) {
    return motor_.ChooseSpeed(drive, response, timeLeft, MeasureUnit());
}

void VEQDynDofMotorController::BeginStep() {
    // Goes first, since it brings the parameters into the units of the present kind before the
    // motor begins its step.
    VEQDynDofController::BeginStep();
    if (GetSolver() && HasDof()) motor_.BeginStep(*GetSolver(), AsksForValue() ? GetValues().value : 0.0);
    // Moves the flag of the last step into `wasAtMaximum_` and clears it for this one, which
    // `StoreForce` relies on.
    wasAtMaximum_ = std::exchange(isAtMaximum_, false);
}

void VEQDynDofMotorController::ShortenStep() {
    if (GetSolver() && HasDof()) motor_.ShortenStep(*GetSolver());
}

void VEQDynDofMotorController::StoreForce(double force) {
    VEQDynDofController::StoreForce(force);
    const double maximum = GetMaxForce();
    // Who follows the motion meets this as an event.
    const bool isFollowed = GetSolver()->GetMotionSettings().integratorType == TYVDyn_DASSL;
    // The tolerance absorbs rounding: with a maximum of 100, a force from 99.9999999 on counts as
    // reaching it.
    if (isOfJoint || isFollowed || !(maximum > 0.0) || !(force >= maximum * (1.0 - 1e-9))) return;
    // At the maximum in steps 1, 2 and 4, it is told in 1 and 4: in step 2 `wasAtMaximum_` is
    // still set, and step 3 has cleared it. Further calls within a step tell nothing.
    const bool isNew = !std::exchange(isAtMaximum_, true) && !wasAtMaximum_;
    if (isNew) {
        Tell(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_MOTOR_MAXFORCE,
             "DofMotorController used the max force specify.");
    }
}

/// With the name of the joint that it moves.
void VEQDynDofMotorController::Tell(TYVDynMessageLevel level, TYVDynMessageID id, const char* text) const {
    // The level is checked first, so that the text with the name is not built for nothing.
    if (IsMessageLevelActive(level)) SendMessage(level, id, AddName(text, *GetJoint()).c_str());
}
