/*
 * Lets the host move bodies to target positions and orientations through a list of actions. The
 * Add methods share one path: check the numbers, then the body and any quaternion, convert to
 * implementation units, and turn the implementation's answer into a result code. GetAction goes
 * the other way and builds host values from the stored action and the body's present placement.
 * Actions are addressed by index, both for reading and for changing their force and torque limits.
 */
#include <TYVDynamics/TYVDynKeyframedController.h>

#include <TYVDynamics/TYVDynPhysical.h>

#include "Facades/HostValues.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"

namespace {

// One code stands for every failure, so the caller cannot tell a bad number from a null body or
// from an action the implementation did not add.
constexpr int refused = 10;

int ToResult(bool added) {
    return added ? TYVDynSuccess : refused;
}

}  // namespace

TYVDynKeyframedController::TYVDynKeyframedController(VEQDynKeyframedController& implementation, TYVDynFactory& factory)
    : TYVDynController(implementation, factory) {}

VEQDynKeyframedController& TYVDynKeyframedController::GetTYVDynKeyframedControllerImpl() const {
    return static_cast<VEQDynKeyframedController&>(*GetImplementation());
}

int TYVDynKeyframedController::AddCoGToPointMove(TYVDynPhysical* body, const double target[3], bool start,
                                                 double maxForce, double maxTorque) {
    // The force and torque limits may be infinite, but the target coordinates may not.
    if (RefuseBadNumbers(*this, ReadVector(target), OrInfinite{maxForce}, OrInfinite{maxTorque})) return refused;
    TYVDynFactory& factory = *GetTYVDynFactory();
    if (!body) return refused;
    return ToResult(GetTYVDynKeyframedControllerImpl().AddCoGToPointMove(
        body->GetTYVDynPhysicalImpl(), ToImplPosition(factory, ReadVector(target)), start,
        ToImplForce(factory, maxForce), ToImplTorque(factory, maxTorque)));
}

int TYVDynKeyframedController::AddPointToPointMove(TYVDynPhysical* body, const double point[3], const double target[3],
                                                   bool start, double maxForce, double maxTorque) {
    if (RefuseBadNumbers(*this, ReadVector(point), ReadVector(target), OrInfinite{maxForce}, OrInfinite{maxTorque}))
        return refused;
    TYVDynFactory& factory = *GetTYVDynFactory();
    if (!body) return refused;
    // Point and target are both converted as positions, not as offsets from the body.
    return ToResult(GetTYVDynKeyframedControllerImpl().AddPointToPointMove(
        body->GetTYVDynPhysicalImpl(), ToImplPosition(factory, ReadVector(point)),
        ToImplPosition(factory, ReadVector(target)), start, ToImplForce(factory, maxForce),
        ToImplTorque(factory, maxTorque)));
}

int TYVDynKeyframedController::AddOrientationMove(TYVDynPhysical* body, const double quaternion[4], bool start,
                                                  double maxForce, double maxTorque) {
    if (RefuseBadNumbers(*this, OrInfinite{maxForce}, OrInfinite{maxTorque})) return refused;
    TYVDynFactory& factory = *GetTYVDynFactory();
    VEQTYVQuaternion target;
    // The quaternion is missing from the number check above because ReadQuaternion does its own
    // reading and reports failure. With a null body it is not read at all. The result has no unit,
    // so it goes on unconverted.
    if (!body || !ReadQuaternion(quaternion, target)) return refused;
    return ToResult(GetTYVDynKeyframedControllerImpl().AddOrientationMove(body->GetTYVDynPhysicalImpl(), target, start,
                                                                          ToImplForce(factory, maxForce),
                                                                          ToImplTorque(factory, maxTorque)));
}

int TYVDynKeyframedController::AddPositionAndOrientationMove(TYVDynPhysical* body, const double position[3],
                                                             const double quaternion[4], bool start, double maxForce,
                                                             double maxTorque) {
    if (RefuseBadNumbers(*this, ReadVector(position), OrInfinite{maxForce}, OrInfinite{maxTorque})) return refused;
    TYVDynFactory& factory = *GetTYVDynFactory();
    VEQTYVQuaternion orientation;
    // A bad position has already returned above and a bad quaternion returns here, so the move is
    // never added with only one of its two targets.
    if (!body || !ReadQuaternion(quaternion, orientation)) return refused;
    return ToResult(GetTYVDynKeyframedControllerImpl().AddPositionAndOrientationMove(
        body->GetTYVDynPhysicalImpl(), ToImplPosition(factory, ReadVector(position)), orientation, start,
        ToImplForce(factory, maxForce), ToImplTorque(factory, maxTorque)));
}

void TYVDynKeyframedController::SetFreeDirection(const double direction[3]) {
    if (RefuseBadNumbers(*this, ReadVector(direction))) return;
    // A direction has no unit, so it is not converted. The vector is a local, so a pointer to it
    // holds only for the duration of the call below.
    const VEQTYV3Vector free = ReadVector(direction);
    GetTYVDynKeyframedControllerImpl().SetFreeDirection(direction ? &free : nullptr);
}

int TYVDynKeyframedController::GetNbActions() const {
    return GetTYVDynKeyframedControllerImpl().GetNbActions();
}

void TYVDynKeyframedController::GetAction(int i, TYVDynPhysical** body, double target[3], double quaternion[4],
                                          double point[3]) const {
    const VEQDynKeyframedControlAction* action = GetTYVDynKeyframedControllerImpl().GetAction(i);
    *body = action ? static_cast<TYVDynPhysical*>(action->body->GetPublicObject()) : nullptr;
    // Without an action only body is written, as null. The three arrays keep what they held, so
    // the caller has to look at body first.
    if (!action) return;
    TYVDynFactory& factory = *GetTYVDynFactory();
    const VEQTYVTransformation& placement = action->body->GetTransformationRef();
    // The action's point is fixed in the body's frame, and the placement carries it to where it is
    // at present. The reported point therefore moves with the body.
    const VEQTYV3Point now = placement * action->point;
    // An orientation move has no target position, so the point's present place is reported as its
    // target, and target and point come out equal.
    const bool staysThere = action->kind == VEQDynKeyframedControlAction::eOrientation;
    WriteVector(FromImplPosition(factory, staysThere ? now : action->position), target);
    WriteVector(FromImplPosition(factory, now), point);
    // A point-to-point move has no target orientation, so the body's present one is reported. The
    // other kinds report the orientation stored in the action.
    if (action->kind == VEQDynKeyframedControlAction::ePointToPoint) {
        WriteOrientation(placement.GetMatrix(), quaternion);
    } else {
        WriteQuaternion(action->orientation, quaternion);
    }
}

void TYVDynKeyframedController::SetActionMaxForceAndTorque(int i, double maxForce, double maxTorque) {
    // Both limits are checked before either is written, so a refusal leaves the action as it was.
    if (RefuseBadNumbers(*this, OrInfinite{maxForce}, OrInfinite{maxTorque})) return;
    VEQDynKeyframedControlAction* action = GetTYVDynKeyframedControllerImpl().GetAction(i);
    // An index without an action is ignored.
    if (!action) return;
    // Converted in the same way as in the Add methods, so a limit means the same whether it was
    // given with the move or changed later.
    action->maximumForce = ToImplForce(*GetTYVDynFactory(), maxForce);
    action->maximumTorque = ToImplTorque(*GetTYVDynFactory(), maxTorque);
}

void TYVDynKeyframedController::SetUseConstraint(bool use) {
    GetTYVDynKeyframedControllerImpl().SetUseConstraint(use);
}

bool TYVDynKeyframedController::GetUseConstraint() const {
    return GetTYVDynKeyframedControllerImpl().GetUseConstraint();
}
