/*
 * Leads bodies to targets that a host sets, either by a constraint that holds the body or by
 * impulses worked out directly. The requests end up in AddAction, which lets a body that is led on
 * by the same kind of move keep its history. Before a step NoteThrows looks for speeds set from
 * outside, then ApplyActions passes on the share of the way for the coming part of the step. After
 * it RemoveFinishedActions keeps a finished action for one more round, so that a new target can go
 * on from the old one with its constraint, lag and usual way.
 */
#include "Joint/Controllers/VEQDynKeyframedController.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Frame/HostMessages.h"
#include "Model/Simulation.h"
#include "Numerics/Integrators/FreeRotation.h"

VEQDynKeyframedController::VEQDynKeyframedController(VEQMemAllocator& allocator, Simulation& solver)
    : VEQDynController(allocator, eTYVDynKeyframedController) {
    SetSolver(&solver);
}

VEQDynKeyframedController::~VEQDynKeyframedController() {
    LeaveSolver();
}

void VEQDynKeyframedController::LeaveSolver() {
    // The actions go first: LetGo needs the solver to take their grips out of it.
    ForgetActions();
    SetSolver(nullptr);
}

void VEQDynKeyframedController::ForgetActions() {
    for (VEQDynKeyframedControlAction& action : actions_)
        LetGo(action);
    actions_.clear();
}

std::optional<VEQDynKeyframedController::Hold> VEQDynKeyframedController::GetHold(
    const VEQDynKeyframedControlAction& action) {
    if (!action.constraint) return std::nullopt;
    const VEQDynKeyframeConstraint& constraint = *action.constraint;
    return Hold{constraint.GetTarget(), constraint.maximumForce, constraint.maximumTorque, constraint.GetMemory()};
}

// Takes up an action again, with a constraint like the one that GetHold has described. It does not
// look whether the body is in the list already, so the caller must see to it that it is not.
void VEQDynKeyframedController::ResumeAction(VEQDynKeyframedControlAction action, const std::optional<Hold>& hold) {
    if (hold) HoldBody(action, hold->target);
    // HoldBody may have failed to make the constraint. Limits and memory come after it, because it
    // sets the limits from the action, while those of the hold are to count.
    if (action.constraint) {
        action.constraint->maximumForce = hold->maximumForce;
        action.constraint->maximumTorque = hold->maximumTorque;
        action.constraint->SetMemory(hold->memory);
    }
    // NoteThrows compares with this speed; an older one would look like a throw.
    action.velocity = action.body->GetVelocity();
    action.course.lag = MeasureLag(action);
    actions_.push_back(std::move(action));
}

// Moves

bool VEQDynKeyframedController::AddAction(VEQDynKeyframedControlAction action, bool start) {
    const auto known = std::ranges::find(actions_, action.body.Get(), [](const auto& a) { return a.body.Get(); });
    // Without start, a move only gives a new target to a body that is led already. A finished
    // action that still waits for its removal counts, too.
    if (known == actions_.end() && (!start || !GetSolver())) return false;
    const bool goesOn = known != actions_.end() && known->kind == action.kind;
    // Has to come before the former action is overwritten below, since it reads the course and
    // target from there.
    FollowCourse(goesOn ? &*known : nullptr, action);
    action.freeDirection = freeDirection_;
    action.velocity = action.body->GetVelocity();
    if (known == actions_.end()) {
        actions_.push_back(std::move(action));
    } else {
        if (goesOn) {
            // With the constraint its memory goes on as well; ApplyActions then only gives it the
            // next target.
            action.constraint = known->constraint;
        } else {
            LetGo(*known);
            action.velocity = action.body->GetVelocity();  // it may have been thrown
        }
        *known = std::move(action);
    }
    return true;
}

/// Whoever leads a body along a path goes on about as far in each step; a new place may be anywhere.
void VEQDynKeyframedController::FollowCourse(const VEQDynKeyframedControlAction* former,
                                             VEQDynKeyframedControlAction& action) {
    constexpr double kept = 0.8;        // of what was farthest: a host may have no news in some steps
    constexpr double mostGrowth = 2.0;  // from there: hands speed up, too
    VEQDynKeyframedControlAction::Course& course = action.course;
    if (former) {
        course = former->course;
        // Tells ApplyActions that the first part of a new interval is to come.
        course.time = 0.0;
    } else {
        const VEQTYVTransformation& body = action.body->GetTransformationRef();
        course.position = body * action.point;
        course.orientation.ImportMatrix(body.GetMatrix());
    }
    // A former target that no step has finished was just replaced: start and usual way stay, and
    // the new way is measured from the same start. Otherwise the usual way follows the last one,
    // but shrinks slowly: after 0.2, a way of 0.1 gives max(0.1, 0.16) = 0.16.
    if (former && former->isFinished) {
        course.way = std::max((former->position - course.position).Norm(), kept * course.way);
        course.turn = std::max(MeasureTurn(course.orientation, former->orientation).Norm(), kept * course.turn);
        course.position = former->position;
        course.orientation = former->orientation;
    }
    // Gives the part of a way beyond the usual length. With a usual way of 0.16, doubled to 0.32,
    // a new way of 0.5 leaves 1 - 0.32 / 0.5 = 0.36 of it, a leap of 0.18. A way of length 0 is
    // not longer than usual, so nothing is divided by it.
    const auto getRest = [](const VEQTYV3Vector& way, double usual) {
        const double length = way.Norm();
        return length > usual ? (1.0 - usual / length) * way : VEQTYV3Vector();
    };
    course.leap = {};
    if (action.kind != VEQDynKeyframedControlAction::eOrientation)
        course.leap.linear = getRest(action.position - course.position, mostGrowth * course.way);
    if (action.kind != VEQDynKeyframedControlAction::ePointToPoint)
        course.leap.angular = getRest(MeasureTurn(course.orientation, action.orientation), mostGrowth * course.turn);
}

bool VEQDynKeyframedController::AddCoGToPointMove(VEQDynPhysical& body, const VEQTYV3Point& target, bool start,
                                                  double maximumForce, double maximumTorque) {
    const VEQDynInertia* inertia = body.GetInertia();
    if (!inertia) return false;
    return AddAction({VEQDynKeyframedControlAction::ePointToPoint,
                      VEQDynPublicRef<VEQDynPhysical>(&body),
                      inertia->GetCenterOfGravity(),
                      target,
                      {},
                      maximumForce,
                      maximumTorque,
                      {},
                      {}},
                     start);
}

bool VEQDynKeyframedController::AddPointToPointMove(VEQDynPhysical& body, const VEQTYV3Point& point,
                                                    const VEQTYV3Point& target, bool start, double maximumForce,
                                                    double maximumTorque) {
    // The point comes in world coordinates and is kept in the frame of the body as it stands at
    // this call, so it goes along with the body afterwards.
    return AddAction({VEQDynKeyframedControlAction::ePointToPoint,
                      VEQDynPublicRef<VEQDynPhysical>(&body),
                      body.GetTransformationRef().Inverse() * point,
                      target,
                      {},
                      maximumForce,
                      maximumTorque,
                      {},
                      {}},
                     start);
}

bool VEQDynKeyframedController::AddOrientationMove(VEQDynPhysical& body, const VEQTYVQuaternion& target, bool start,
                                                   double maximumForce, double maximumTorque) {
    return AddAction({VEQDynKeyframedControlAction::eOrientation,
                      VEQDynPublicRef<VEQDynPhysical>(&body),
                      {},
                      {},
                      target,
                      maximumForce,
                      maximumTorque,
                      {},
                      {}},
                     start);
}

bool VEQDynKeyframedController::AddPositionAndOrientationMove(VEQDynPhysical& body, const VEQTYV3Point& position,
                                                              const VEQTYVQuaternion& orientation, bool start,
                                                              double maximumForce, double maximumTorque) {
    // The point stays empty: it is the origin of the body's frame that goes to the position, not
    // the centre of mass.
    return AddAction({VEQDynKeyframedControlAction::ePositionAndOrientation,
                      VEQDynPublicRef<VEQDynPhysical>(&body),
                      {},
                      position,
                      orientation,
                      maximumForce,
                      maximumTorque,
                      {},
                      {}},
                     start);
}

// Index and pointer do not outlast RemoveFinishedActions, which may put the last action into a
// place that has become free.
VEQDynKeyframedControlAction* VEQDynKeyframedController::GetAction(int i) {
    return i >= 0 && i < GetNbActions() ? &actions_[i] : nullptr;
}

// Counts for moves added from now on, as AddAction copies it; null or a direction of length 0
// clears it. It must have unit length, for Push takes away Dot(force, d) * d: with a length of 2
// that would be four times the part along it.
void VEQDynKeyframedController::SetFreeDirection(const VEQTYV3Vector* direction) {
    freeDirection_.reset();
    if (!direction) return;
    VEQTYV3Vector unit = *direction;
    if (unit.Normalize() > 0.0) freeDirection_ = unit;
}

// Steps

void VEQDynKeyframedController::NoteThrows() {
    // The speeds were noted when the action was added, resumed or finished, so this has to run
    // before a step changes them. The comparison is exact, as any difference means that somebody
    // else has set the speed.
    for (VEQDynKeyframedControlAction& action : actions_) {
        const VEQDynTwist now = action.body->GetVelocity();
        if (now.linear != action.velocity.linear || now.angular != action.velocity.angular) action.thrown = now;
    }
}

VEQDynTwist VEQDynKeyframedController::MeasureLag(const VEQDynKeyframedControlAction& action) {
    return action.constraint ? action.constraint->MeasureLag() : VEQDynTwist();
}

/// The target goes on from where it was, not from the body: whoever lags behind makes up for it as in steps that the
/// host takes, and not all at once in the last part of this one.
void VEQDynKeyframedController::ApplyActions(double h, double share) {
    // The share is of the way that is still left, so the last part needs 1. From 0 to 1 in two
    // halves, the shares are 0.5 and 1: the first target is 0.5, and if the body only gets to 0.4,
    // its lag of 0.1 lets the second part start from 0.5 again.
    for (VEQDynKeyframedControlAction& action : actions_) {
        VEQDynPhysical& body = *action.body;
        // A finished action gets no new target, but its constraint holds on until it is removed. A
        // thrown body is let go before the step, so that it can fly off.
        if (action.isFinished && action.thrown) LetGo(action);
        if (action.isFinished || body.GetSolver() != GetSolver() || body.IsFixed()) continue;
        VEQDynKeyframeConstraint::Target target;
        target.point = action.point;
        target.freeDirection = action.freeDirection;
        VEQDynTwist& lag = action.course.lag;
        // The first part finds out how long the whole takes: 0.005 with a share of 0.5 gives 0.01.
        // It uses the lag noted after the last step; later parts measure it anew.
        if (action.course.time == 0.0) {
            action.course.time = h / share;
        } else {
            lag = MeasureLag(action);
        }
        // Spreads the leap over the parts by their time: 0.005 of 0.01 gets half of it.
        if (GetSolver()->IsInJointCoordinates()) target.leap = h / action.course.time * action.course.leap;
        const VEQTYVTransformation& placement = body.GetTransformationRef();
        if (action.kind != VEQDynKeyframedControlAction::eOrientation) {
            const VEQTYV3Point from = placement * action.point + lag.linear;
            target.position = from + share * (action.position - from);
        }
        if (action.kind != VEQDynKeyframedControlAction::ePointToPoint) {
            // The lag is a turn in the world, hence its place to the left of the body's
            // orientation.
            VEQTYVQuaternion from;
            from.ImportMatrix(MakeTurn(lag.angular).GetMatrix() * placement.GetMatrix());
            target.rotation = VEQTYVQuaternion::Slerp(from, action.orientation, share).GetMatrix();
        }
        if (usesConstraint_) {
            HoldBody(action, target);
        } else {
            // A constraint left from before would work against the impulses.
            LetGo(action);
            Push(action, target, h);
        }
        body.WakeUp();
    }
}

// Makes the constraint at first use and later only hands it the next target. If memory fails, the
// action stays without one, so callers have to check; a later call tries again.
void VEQDynKeyframedController::HoldBody(VEQDynKeyframedControlAction& action,
                                         const VEQDynKeyframeConstraint::Target& target) {
    VEQMemAllocator& allocator = GetMemAllocator();
    if (!action.constraint) {
        const auto ground =
            VEQDynRef<VEQDynPhysical>::Adopt(new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr));
        if (!ground) return;
        ground->SetFixed(true);
        ground->SetSolver(GetSolver());
        action.constraint = VEQDynRef<VEQDynKeyframeConstraint>::Adopt(
            MakeJoint<VEQDynKeyframeConstraint>(allocator, action.body.Get(), ground.Get()));
        if (!action.constraint) return;
    }
    VEQDynKeyframeConstraint& constraint = *action.constraint;
    constraint.SetTarget(target);
    // A negative limit means that none is given: a new constraint then stays at infinity, and one
    // that goes on keeps its last limit.
    if (action.maximumForce >= 0.0) constraint.maximumForce = action.maximumForce;
    if (action.maximumTorque >= 0.0) constraint.maximumTorque = action.maximumTorque;
    GetSolver()->AddGrip(constraint);
}

namespace {

/// Force at a point of a body that brings it to a target in one step. The body turns meanwhile, by a turn that is known
/// to the first order of the step: the shrink takes back by how much this lengthens its arms.
VEQTYV3Vector ComputeForce(const VEQDynPhysical& body, const VEQTYV3Point& point, const VEQTYV3Point& target, double h,
                           double shrink, VEQTYV3Vector& spin) {
    const VEQDynBodyState& state = body.GetState();
    const VEQTYV3Vector arm = point - state.comPosition;
    const VEQTYV3x3Matrix cross = VEQTYV3x3Matrix::CrossProduct(arm);
    // Acceleration of the point by a unit force F there: F / m from the centre of mass, and (I⁻¹
    // (a × F)) × a from the turn. The latter is -a × (I⁻¹ (a × F)), hence the minus sign.
    const VEQTYV3x3Matrix response =
        VEQTYV3x3Matrix::Diagonal(state.inverseMass, state.inverseMass, state.inverseMass) -
        shrink * (cross * state.worldInverseInertia * cross);
    const VEQTYV3Vector speed = state.linearVelocity + shrink * Cross(state.angularVelocity, arm);
    // At the end of the step the point is to be at x + h v' + shrink * (a + h ω' × a), with v' and
    // ω' the speeds after the force. Setting this equal to the target and dividing by h² leaves
    // what the force has to supply.
    const VEQTYV3Vector missing = (target - state.comPosition - shrink * arm) / (h * h) - speed / h;
    const VEQTYV3Vector force = response.Inverse() * missing;
    spin = state.angularVelocity + h * (state.worldInverseInertia * Cross(arm, force));
    return force;
}

}  // namespace

void VEQDynKeyframedController::Push(const VEQDynKeyframedControlAction& action,
                                     const VEQDynKeyframeConstraint::Target& target, double h) {
    VEQDynPhysical& body = *action.body;
    if (action.kind == VEQDynKeyframedControlAction::eOrientation) {
        return Complain(body, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
                        AddName("Only constraint implementation", body));
    }
    if (!body.GetInertia()) return;
    const VEQDynBodyState& state = body.GetState();
    VEQTYV3Point point = body.GetTransformationRef() * action.point, goal = *target.position;
    // A force through the centre of mass does not turn the body, so position and orientation can
    // be dealt with one after the other. The goal is where that centre lies once the body has its
    // target rotation.
    if (target.rotation) {  // by the centre of mass
        point = state.comPosition;
        goal = goal + *target.rotation * VEQTYV3Vector(body.GetInertia()->GetCenterOfGravity());
    }
    VEQTYV3Vector spin;
    // The first try, with arms at full length, only serves to find the spin. The second takes the
    // cube root, so that the shrunk matrix has the determinant 1: for h * spin = 0.5 it was 1.25,
    // and the shrink is about 0.93.
    VEQTYV3Vector force = ComputeForce(body, point, goal, h, 1.0, spin);
    // The matrix of the turn has the determinant 1 + h² spin².
    force = ComputeForce(body, point, goal, h, 1.0 / std::cbrt(1.0 + h * h * spin.SquareNorm()), spin);
    if (action.freeDirection) force -= Dot(force, *action.freeDirection) * *action.freeDirection;
    // A response that cannot be inverted, as with an inverse mass of 0 and no turn, gives no
    // finite force; the body then gets no impulse at all.
    if (!std::isfinite(force.SquareNorm())) return;
    body.AddImpulseAtPoint(point, h * force, true);
    if (!target.rotation) return;
    VEQTYVQuaternion turn;
    turn.ImportMatrix(*target.rotation * body.GetTransformationRef().GetMatrix().Transpose());
    double angle;
    VEQTYV3Vector axis;
    turn.GetAngleAxis(angle, axis, 0.0);
    // Brings the body to the spin that covers the angle in one step: 0.1 in 0.01 asks for 10, and
    // if it turns at 4 about that axis already, the impulse makes up the other 6.
    const VEQTYV3Vector impulse = state.worldInverseInertia.Inverse() * (angle / h * axis - state.angularVelocity);
    if (std::isfinite(impulse.SquareNorm())) body.AddAngularImpulse(impulse);
}

void VEQDynKeyframedController::LetGo(VEQDynKeyframedControlAction& action) {
    if (!action.constraint) return;
    if (GetSolver()) GetSolver()->RemoveGrip(*action.constraint);
    action.constraint.Reset();
    // Gives back the speed of the throw, whatever the grip has made of it since. Without a
    // constraint this is not reached.
    if (action.isFinished && action.thrown && !action.body->IsFixed())
        action.body->SetVelocity(action.thrown->linear, action.thrown->angular);
}

void VEQDynKeyframedController::RemoveFinishedActions() {
    for (std::size_t i = 0; i < actions_.size();) {
        VEQDynKeyframedControlAction& action = actions_[i];
        VEQDynPhysical& body = *action.body;
        // The first visit only marks the action and notes speed and lag for the next target. If
        // AddAction has not replaced it by the next visit, it goes.
        if (!std::exchange(action.isFinished, true)) {
            action.velocity = body.GetVelocity();
            action.course.lag = MeasureLag(action);
            if (action.constraint && body.GetSolver() == GetSolver()) action.constraint->Stay();
            ++i;
            continue;
        }
        LetGo(action);
        // The last action fills the gap, so the order is not kept, and i stays to look at the one
        // moved here. The check keeps an action from being moved onto itself.
        if (i + 1 < actions_.size()) actions_[i] = std::move(actions_.back());
        actions_.pop_back();
    }
}
