#include "Joint/Controllers/VEQDynDofController.h"

#include <algorithm>
#include <cmath>

#include "Frame/VEQDynInputForExpression.h"

// What they have in common

VEQDynDofController::~VEQDynDofController() {
    if (joint_) std::erase(joint_->dofControllers, this);
}

void VEQDynDofController::SetJoint(VEQDynJoint* joint, int dof) {
    WakeBodies();
    if (joint_) std::erase(joint_->dofControllers, this);
    joint_ = joint;
    dof_ = dof;
    if (joint_) joint_->dofControllers.push_back(this);
    WakeBodies();
}

void VEQDynDofController::WakeBodies() {
    if (joint_) joint_->WakeBodies();
}

VEQDynDofKind VEQDynDofController::GetDofKind() const {
    return joint_ && dof_ >= 0 && dof_ < joint_->GetNbDof() ? joint_->GetDofKind(dof_) : DOF_UNKNOW;
}

VEQDynDofValues VEQDynDofController::GetValues() const {
    VEQDynDofValues values;
    if (GetDofKind() == DOF_UNKNOW || !joint_->GetSolver()) return values;
    joint_->GetDofValues(dof_, values);
    return values;
}

void VEQDynDofController::SetEnabled(bool enabled) {
    enabled_.SetValue(enabled);
    WakeBodies();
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
        enabled_.SetExpressionParameter(parameter, expression);
    } else {
        VEQDynController::UpdateInnerParameter(parameter, expression);
    }
}

std::optional<VEQDynForceElement::Output> VEQDynDofController::ComputeOutput(TYVDynOutputParamEnum id) const {
    switch (id) {
        case O_DeltaTarget:
            return Output{GetDeltaTarget(), GetDofKind() == DOF_TRANSLATE};
        case O_ForceUsed:
            return Output{action_.force, IsTurning() ? 2 : 1, 1};
        default:
            return std::nullopt;
    }
}

void VEQDynDofController::AddRows(VEQDynJoint& owner, int dof, JointRows& rows) {
    firstRow_ = endRow_ = rows.GetNbRows();
    const VEQDynDofInfo info = owner.GetDofInfo(dof);
    const VEQTYVTransformation& body = owner.GetBodyA().GetTransformationRef();
    action_ = {0.0, body * info.origin, body * info.axis, info.kind};
    constexpr int mostRows = 1;
    if (!IsEnabled() || info.kind == DOF_UNKNOW || rows.GetNbRows() + mostRows > VEQDynJoint::maxRows) return;
    VEQDynDofValues values;
    owner.UpdateDofValues(true);
    owner.GetDofValues(dof, values);
    AddRows(values, info.kind, action_.direction, rows);
    endRow_ = rows.GetNbRows();
}

// Limits

std::span<VEQDynElementParameter> VEQDynDofLimitController::GetParameters() {
    auto& [limit, stiffness, damping] = parameters_;
    limit.distancePower = GetDofKind() == DOF_TRANSLATE;
    stiffness.distancePower = damping.distancePower = IsTurning() ? 2 : 0;
    return parameters_;
}

void VEQDynDofLimitController::SetSide(bool isLower, double restitution) {
    restitution_ = restitution;
    isLower_ = isLower;
    WakeBodies();
}

double VEQDynDofLimitController::GetDeltaTarget() const {
    return GetDofKind() == DOF_UNKNOW ? 0.0 : GetValues().value - GetLimit();
}

/// A stop that gives way has the load that belongs to the end of the step: K (x + h v) + D v.
void VEQDynDofLimitController::AddRows(const VEQDynDofValues& values, VEQDynDofKind kind, const VEQTYV3Vector& axis,
                                       JointRows& rows) {
    const double stiffness = parameters_[1].holder.GetValue(), damping = parameters_[2].holder.GetValue();
    if (stiffness == 0.0 && damping == 0.0) {
        VEQDynDofLimits limits;
        (isLower_ ? limits.lower : limits.upper).Set(GetLimit(), restitution_);
        return rows.Limit(kind, axis, values.value, limits);
    }
    const double beyond = values.value - GetLimit(), whole = rows.GetStep() * stiffness + damping;
    if ((isLower_ ? beyond > 0.0 : beyond < 0.0) || !(whole > 0.0)) return;
    VEQDynConstraintRow& row = rows.Add(kind, axis);
    row.softness = 1.0 / whole;
    row.bias = stiffness * beyond / whole;
    row.upperForce = 0.1 * VEQDynConstraint::unboundedForce;  // not one of those that the joint holds by itself
    row.lowerForce = -row.upperForce;
}

// Motors

std::span<VEQDynElementParameter> VEQDynDofMotorController::GetParameters() {
    auto& [target, maximum] = parameters_;
    target.distancePower = GetDofKind() == DOF_TRANSLATE;
    maximum.distancePower = IsTurning() ? 2 : 1;
    return parameters_;
}

void VEQDynDofMotorController::SetTargetAndMaxForce(double target, double maximum) {
    parameters_[0].holder.SetValue(target);
    parameters_[1].holder.SetValue(maximum);
    WakeBodies();
}

void VEQDynDofMotorController::SetMotorType(TYVDynExpressionType type) {
    motorType_ = type;
    WakeBodies();
}

double VEQDynDofMotorController::GetDeltaTarget() const {
    if (!GetJoint() || !GetJoint()->GetSolver()) return 0.0;
    const VEQDynDofValues values = GetValues();
    return GetTarget() - (motorType_ == TYVDyn_VelocityMotor ? values.rate : values.value);
}

bool VEQDynDofMotorController::IsDriving() const {
    constexpr double there = 1e-4;
    return IsEnabled() &&
           (motorType_ == TYVDyn_VelocityMotor ? GetTarget() != 0.0 : std::abs(GetDeltaTarget()) > there);
}

void VEQDynDofMotorController::AddRows(const VEQDynDofValues& values, VEQDynDofKind kind, const VEQTYV3Vector& axis,
                                       JointRows& rows) {
    way_ = motorType_ == TYVDyn_VelocityMotor ? 0.0 : GetTarget() - values.value;
    const double speed = motorType_ == TYVDyn_VelocityMotor ? GetTarget() : way_ / rows.GetStep();
    rows.Drive(kind, axis, {true, speed, GetMaxForce()}, 0.0);
}

/// A position motor comes no faster than it can brake with half its force; the other half is for what else pushes.
double VEQDynDofMotorController::CorrectSpeed(double response, double h) const {
    const double speed = std::abs(way_) / h;
    const double bearable = std::sqrt(std::abs(GetMaxForce()) * response * std::abs(way_));
    return speed > bearable ? std::copysign(speed - bearable, way_) : 0.0;
}

void VEQDynDofMotorController::StoreForce(double force) {
    VEQDynDofController::StoreForce(force);
    const double maximum = GetMaxForce();
    if (maximum > 0.0 && force >= maximum * (1.0 - 1e-9)) {
        SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_MOTOR_MAXFORCE,
                    "DofMotorController used the max force specify.");
    }
}
