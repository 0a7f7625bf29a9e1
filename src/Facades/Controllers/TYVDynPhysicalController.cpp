/*
 * Lets a host steer one physical relative to another through a controller, and adds a motor
 * variant with a target and a force limit. Positions are converted between the host's units and
 * the implementation's on the way in and out, while directions pass unchanged. Vectors and motor
 * values are tested before they are stored, so a refused call leaves the earlier settings in
 * place. Objects go in as implementation references and come out as public pointers.
 */
#include <TYVDynamics/TYVDynPhysicalController.h>

#include <TYVDynamics/TYVDynPhysical.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/Controllers/VEQDynPhysicalController.h"

TYVDynPhysicalMotorController* TYVDynFactory::CreatePhysicalMotorController() {
    return Create<TYVDynPhysicalMotorController>(allocator_);
}

VEQDynPhysicalController& TYVDynPhysicalController::GetTYVDynPhysicalControllerImpl() const {
    return static_cast<VEQDynPhysicalController&>(*GetImplementation());
}

void TYVDynPhysicalController::ScaleDistance(double factor) {
    // Only the first factor varies; the 1.0 leaves the second unit as it was, so
    // ScaleDistance(1000.0) sends {1000.0, 1.0}.
    GetTYVDynPhysicalControllerImpl().ConvertUnits({factor, 1.0});
}

void TYVDynPhysicalController::TranslateOrigin(double x, double y, double z) {
    GetTYVDynPhysicalControllerImpl().TranslateOrigin({x, y, z});
}

void TYVDynPhysicalController::SetReferenceFrame(TYVDynPositionable* frame) {
    GetTYVDynPhysicalControllerImpl().SetReferenceFrame(frame ? &frame->GetTYVDynPositionableImpl() : nullptr);
}

TYVDynPositionable* TYVDynPhysicalController::GetReferenceFrame() const {
    const VEQDynPositionable* frame = GetTYVDynPhysicalControllerImpl().GetReferenceFrame();
    return frame ? static_cast<TYVDynPositionable*>(frame->GetPublicObject()) : nullptr;
}

void TYVDynPhysicalController::SetControlledPhysical(TYVDynPhysical* body, int motions, const double point[3],
                                                     const double direction[3], TYVDynPhysical* reference) {
    if (RefuseBadNumbers(*this, ReadVector(point), ReadVector(direction))) return;
    // A null physical becomes an empty reference, so either body may be left out; toPublic in
    // GetControlledPhysical turns an empty reference back into null.
    const auto hold = [](TYVDynPhysical* physical) {
        return VEQDynPublicRef<VEQDynPhysical>(physical ? &physical->GetTYVDynPhysicalImpl() : nullptr);
    };
    // The braces fill Control by position, with reference second, although it is the last
    // parameter of this method. Only the point is converted, since a direction has no origin or
    // length unit to adjust.
    GetTYVDynPhysicalControllerImpl().SetControl({hold(body), hold(reference), motions,
                                                  ToImplPosition(*GetTYVDynFactory(), ReadVector(point)),
                                                  ReadVector(direction)});
}

void TYVDynPhysicalController::GetControlledPhysical(TYVDynPhysical** body, int* motions, double point[3],
                                                     double direction[3], TYVDynPhysical** reference) const {
    // Control is taken by value, so the fields written out below belong to one snapshot.
    const VEQDynPhysicalController::Control control = GetTYVDynPhysicalControllerImpl().GetControl();
    const auto toPublic = [](const VEQDynPublicRef<VEQDynPhysical>& physical) {
        return physical ? static_cast<TYVDynPhysical*>(physical->GetPublicObject()) : nullptr;
    };
    *body = toPublic(control.body);
    *reference = toPublic(control.reference);
    *motions = control.motions;
    WriteVector(FromImplPosition(*GetTYVDynFactory(), control.point), point);
    WriteVector(control.direction, direction);
}

void TYVDynPhysicalController::SetOptionFlag(bool option) {
    GetTYVDynPhysicalControllerImpl().option = option;
}

bool TYVDynPhysicalController::GetOptionFlag() const {
    return GetTYVDynPhysicalControllerImpl().option;
}

double TYVDynPhysicalController::GetForceUsed() const {
    const VEQDynPhysicalController& controller = GetTYVDynPhysicalControllerImpl();
    // A torque carries one more factor of length than a force, so the two need different
    // conversions. From metres to millimetres, for example, a force of 2 N stays 2, but a torque
    // of 2 N m becomes 2000 N mm.
    return controller.GetDofKind() == DOF_ROTATE ? FromImplTorque(*GetTYVDynFactory(), controller.GetForce())
                                                 : FromImplForce(*GetTYVDynFactory(), controller.GetForce());
}

// Motors

TYVDynPhysicalMotorController::TYVDynPhysicalMotorController(VEQDynPhysicalMotorController& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynPhysicalController(implementation, factory) {}

VEQDynPhysicalMotorController& TYVDynPhysicalMotorController::GetTYVDynPhysicalMotorControllerImpl() const {
    return static_cast<VEQDynPhysicalMotorController&>(*GetImplementation());
}

void TYVDynPhysicalMotorController::SetTargetAndMaxForce(double target, double maxForce) {
    // Both numbers are tested before either is stored, so a bad maxForce cannot leave a new target
    // beside the old limit. OrInfinite lets the limit be infinite; the target gets no such
    // allowance.
    if (RefuseBadNumbers(*this, target, OrInfinite{maxForce})) return;
    SetParameter(P_Target, target);
    SetParameter(P_ForceMax, maxForce);
}

void TYVDynPhysicalMotorController::GetTargetAndMaxForce(double* target, double* maxForce) const {
    *target = GetParameter(P_Target);
    *maxForce = GetParameter(P_ForceMax);
}

void TYVDynPhysicalMotorController::SetMotorType(TYVDynExpressionType type) {
    GetTYVDynPhysicalMotorControllerImpl().SetMotorType(type);
}

TYVDynExpressionType TYVDynPhysicalMotorController::GetMotorType() const {
    return GetTYVDynPhysicalMotorControllerImpl().GetMotorType();
}
