/*
 * Lets the host limit or drive one degree of freedom of a joint. Numeric settings of limits and
 * motors go through SetParameter and GetParameter, while the side of a limit, its restitution and
 * the type of a motor go straight to the implementation of that kind. GetForceUsed and GetDofAxis
 * report the last action the implementation recorded, not the current settings.
 */
#include <TYVDynamics/TYVDynDofController.h>

#include <TYVDynamics/TYVDynJoint.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/Controllers/VEQDynDofController.h"

TYVDynDofLimitController* TYVDynFactory::CreateDofLimitController() {
    return Create<TYVDynDofLimitController>(allocator_);
}

TYVDynDofMotorController* TYVDynFactory::CreateDofMotorController() {
    return Create<TYVDynDofMotorController>(allocator_);
}

// What they have in common

VEQDynDofController& TYVDynDofController::GetTYVDynDofControllerImpl() const {
    return static_cast<VEQDynDofController&>(*GetImplementation());
}

void TYVDynDofController::SetJoint(TYVDynJoint* joint, int dof) {
    // A null joint is passed on as null instead of being ignored, so the call reaches the
    // implementation either way.
    GetTYVDynDofControllerImpl().SetJoint(joint ? &joint->GetTYVDynJointImpl() : nullptr, dof);
}

void TYVDynDofController::GetJoint(TYVDynJoint** joint, int* dof) const {
    const VEQDynDofController& controller = GetTYVDynDofControllerImpl();
    *dof = controller.GetDofIndex();
    if (controller.GetJoint()) *joint = static_cast<TYVDynJoint*>(controller.GetJoint()->GetPublicObject());
}

void TYVDynDofController::SetEnabled(bool enabled) {
    GetTYVDynDofControllerImpl().SetEnabled(enabled);
}

bool TYVDynDofController::IsEnabled() const {
    return GetTYVDynDofControllerImpl().IsEnabled();
}

double TYVDynDofController::GetForceUsed() const {
    const VEQDynDofController::Action& action = GetTYVDynDofControllerImpl().GetLastAction();
    // A rotating degree of freedom is driven by a torque, which contains one more length than a
    // force and so converts differently. The kind comes from the same action as the number, so the
    // two belong together.
    return action.kind == DOF_ROTATE ? FromImplTorque(*GetTYVDynFactory(), action.force)
                                     : FromImplForce(*GetTYVDynFactory(), action.force);
}

void TYVDynDofController::GetDofAxis(double point[3], double direction[3]) const {
    const VEQDynDofController::Action& action = GetTYVDynDofControllerImpl().GetLastAction();
    const bool hasActed = action.kind != DOF_UNKNOW;
    // Until an action has been recorded there is no point to convert, and a default point is
    // written instead. The direction has no unit and is written as stored.
    WriteVector(hasActed ? FromImplPosition(*GetTYVDynFactory(), action.point) : VEQTYV3Point(), point);
    WriteVector(action.direction, direction);
}

// Limits

TYVDynDofLimitController::TYVDynDofLimitController(VEQDynDofLimitController& implementation, TYVDynFactory& factory)
    : TYVDynDofController(implementation, factory) {}

VEQDynDofLimitController& TYVDynDofLimitController::GetTYVDynDofLimitControllerImpl() const {
    return static_cast<VEQDynDofLimitController&>(*GetImplementation());
}

void TYVDynDofLimitController::SetLimit(double limit, double restitution, bool isLower) {
    // Both numbers are checked before anything is stored, so a bad limit cannot leave a new side
    // and restitution next to the old limit. The limit itself may be infinite.
    if (RefuseBadNumbers(*this, OrInfinite{limit}, restitution)) return;
    GetTYVDynDofLimitControllerImpl().SetSide(isLower, restitution);
    // The limit is kept as P_Target, the parameter that holds the target in a motor; GetLimit
    // reads it from there.
    SetParameter(P_Target, limit);
}

void TYVDynDofLimitController::GetLimit(double* limit, double* restitution, bool* isLower) const {
    *limit = GetParameter(P_Target);
    *restitution = GetTYVDynDofLimitControllerImpl().GetRestitution();
    *isLower = GetTYVDynDofLimitControllerImpl().IsLower();
}

void TYVDynDofLimitController::SetStiffness(double stiffness) {
    // SetParameter hands its value straight on to the implementation, so the check has to come
    // first.
    if (RefuseBadNumbers(*this, stiffness)) return;
    SetParameter(P_Stiffness, stiffness);
}

double TYVDynDofLimitController::GetStiffness() const {
    return GetParameter(P_Stiffness);
}

void TYVDynDofLimitController::SetDamping(double damping) {
    if (RefuseBadNumbers(*this, damping)) return;
    SetParameter(P_Damping, damping);
}

double TYVDynDofLimitController::GetDamping() const {
    return GetParameter(P_Damping);
}

// Motors

TYVDynDofMotorController::TYVDynDofMotorController(VEQDynDofMotorController& implementation, TYVDynFactory& factory)
    : TYVDynDofController(implementation, factory) {}

VEQDynDofMotorController& TYVDynDofMotorController::GetTYVDynDofMotorControllerImpl() const {
    return static_cast<VEQDynDofMotorController&>(*GetImplementation());
}

void TYVDynDofMotorController::SetTargetAndMaxForce(double target, double maxForce) {
    // The maximum force may be infinite, the target may not. One bad number refuses both, so the
    // pair never changes by half.
    if (RefuseBadNumbers(*this, target, OrInfinite{maxForce})) return;
    SetParameter(P_Target, target);
    SetParameter(P_ForceMax, maxForce);
}

void TYVDynDofMotorController::GetTargetAndMaxForce(double* target, double* maxForce) const {
    *target = GetParameter(P_Target);
    *maxForce = GetParameter(P_ForceMax);
}

void TYVDynDofMotorController::SetMotorType(TYVDynExpressionType type) {
    GetTYVDynDofMotorControllerImpl().SetMotorType(type);
}

TYVDynExpressionType TYVDynDofMotorController::GetMotorType() const {
    return GetTYVDynDofMotorControllerImpl().GetMotorType();
}
