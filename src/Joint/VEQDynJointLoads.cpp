/*
 * Works out what a joint does to its two bodies. The host's loads, set for all axes at once or for
 * one degree of freedom, meet those of formulas in GetActiveForces, whose result is in frame A's
 * axes; ReportActiveForces turns it to world axes and applies it to both bodies. Friction by
 * formulas goes another way, as constraint rows. Reactions are stored about the frame origins, and
 * a decomposed joint sums them from its elementary joints when they are read.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "Joint/Controllers/JointFriction.h"
#include "Joint/VEQDynJoint.h"

// What a joint does to its bodies: loads that the host applies along it, friction by formulas, and its reactions.

void VEQDynJoint::SetActiveForces(const VEQDynWrench& load) {
    hasActiveForces_ = true;
    // Loads set for single degrees of freedom would otherwise replace the force or torque given
    // here once GetActiveForces adds things up.
    Change(*this, dofForce_, {});
    Change(*this, dofTorque_, {});
    // Read before the loop overwrites it, so that setting the same load again does not wake the
    // bodies.
    const VEQDynWrench former = GetHostLoad();
    for (int i = 0; i < 3; ++i) {
        activeForces_[i].holder.SetValue(load.force[i]);
        activeForces_[3 + i].holder.SetValue(load.torque[i]);
    }
    if (load.force != former.force || load.torque != former.torque) WakeBodies();
}

// World axes. Where the degrees mix, the load is the B half of the Jacobian, entries 6 to 11,
// moved from centerB to anchorB; otherwise it is a bare unit force or torque.
VEQDynWrench VEQDynJoint::GetLoadAlong(const JointPose& pose, int i, bool isOfHost) const {
    if (MixesDofs()) {
        const VEQDynDofMotion motion = GetOwnDofMotion(i);
        const double* onB = motion.jacobian + 6;
        return VEQDynPhysicHelper::MoveForce(pose.centerB, {{onB[0], onB[1], onB[2]}, {onB[3], onB[4], onB[5]}},
                                             pose.anchorB);
    }
    const VEQTYV3Vector direction = isOfHost ? GetOwnDofAxis(pose, i) : GetOwnDofPath(pose, i).direction;
    if (freedom_.GetKind(i) == DOF_ROTATE) return {{}, direction};
    return {direction, {}};
}

/// Of a controller, in the axes of one of the joint's frames. The only motion that a joint leaves, as a hinge does,
/// goes the same way in both.
VEQDynWrench VEQDynJoint::GetLoadAlong(const VEQTYV3x3Matrix& axes, int i) const {
    // With a single unguided degree left, the direction is simply the frame's own axis, so no pose
    // is needed: a turn about x gives the torque (1, 0, 0).
    const bool isOnly = isHeldByTree && freedom_.GetNbDof() == 1 && !freedom_.IsGuided();
    if (!isOnly) return RotateForceTransposed(axes, GetLoadAlong(JointPose(*this), i, false));
    VEQTYV3Vector direction;
    direction[freedom_.GetAxis(i)] = 1.0;
    return freedom_.GetKind(i) == DOF_ROTATE ? VEQDynWrench{{}, direction} : VEQDynWrench{direction, {}};
}

unsigned VEQDynJoint::GetDrivenDofs() const {
    const unsigned formulas = GetOriginalJoint(false).formulas_;
    unsigned driven = 0;
    if (formulas == 0) return driven;
    // Each bit moves from the host's numbering to this joint's own: formulas 0b100, with the
    // host's degree 2 being degree 0 here, gives driven 0b001.
    ForEachDofOfHost([&](int ofHost, int own) { driven |= (formulas >> ofHost & 1u) << own; });
    return driven;
}

bool VEQDynJoint::IsPushedAlong() const {
    if (HasActiveForces()) {
        const VEQDynWrench load = GetActiveForces();
        if (load.force != VEQTYV3Vector() || load.torque != VEQTYV3Vector()) return true;
    }
    return std::ranges::any_of(elementaryJoints_, [](const auto& part) { return part->IsPushedAlong(); });
}

// A bit set in withoutFormulas drops the push of that degree's formula, but the host's share along
// its axis is still taken out.
VEQDynWrench VEQDynJoint::GetActiveForces(unsigned withoutFormulas) const {
    const JointPose pose(*this);
    const auto toFrameA = [&](const VEQTYV3Vector& v) { return pose.axesA.MultTranspose(v); };
    VEQDynWrench ofHost = GetHostLoad(), load;
    // A load on one degree replaces the host's whole force, or whole torque, not just the share
    // along that axis.
    if (dofForce_.dof >= 0) ofHost.force = {};
    if (dofTorque_.dof >= 0) ofHost.torque = {};
    const unsigned driven = GetDrivenDofs();
    for (const DofLoad& own : {dofForce_, dofTorque_}) {
        // A negative dof means that none was set. On a driven degree the formula's value counts
        // instead.
        if (own.dof < 0 || (driven & 1u << own.dof) != 0) continue;
        const VEQDynWrench along = GetLoadAlong(pose, own.dof, true);
        load += {own.size * toFrameA(along.force), own.size * toFrameA(along.torque)};
    }
    std::vector<VEQTYV3Vector> taken[2];  // directions in which formulas push, at right angles to each other
    const auto addFormula = [&](int number, int i) {
        if ((driven & 1u << i) == 0) return;
        const VEQTYV3Vector axis = toFrameA(GetOwnDofAxis(pose, i));
        const bool turns = freedom_.GetKind(i) == DOF_ROTATE;
        constexpr double same = 1e-6;
        // Removes what earlier formulas already cover, so that no share of the host's load is
        // subtracted twice. With a host force (3, 4, 0) and axes (1, 0, 0) and (0.6, 0.8, 0), the
        // first leaves (0, 4, 0); the second shrinks to (0, 0.8, 0), becomes (0, 1, 0) and leaves
        // zero.
        VEQTYV3Vector across = axis;
        for (const VEQTYV3Vector& other : taken[turns])
            across -= Dot(across, other) * other;
        // An axis within the span of the earlier ones has almost no length left, and its direction
        // would be rounding noise. Its formula still pushes below.
        if (across.Normalize() > same) {
            VEQTYV3Vector& part = turns ? ofHost.torque : ofHost.force;
            part -= Dot(part, across) * across;
            taken[turns].push_back(across);
        }
        if ((withoutFormulas & 1u << i) != 0) return;
        // The value sits in the original joint under the host's number, while i is this joint's
        // own.
        const double size = GetOriginalJoint(false).activeForces_[number].holder.GetValue();
        if (MixesDofs()) {
            const VEQDynWrench along = GetLoadAlong(pose, i, true);
            load += {size * toFrameA(along.force), size * toFrameA(along.torque)};
        } else {
            (turns ? load.torque : load.force) += size * axis;
        }
    };
    if (driven != 0) ForEachDofOfHost(addFormula);
    load += ofHost;
    return load;
}

/// Formulas leave these values alone.
VEQDynWrench VEQDynJoint::GetHostLoad() const {
    const auto get = [&](int i) {
        const VEQDynParameterHolder<double>& ofHost = activeForces_[i].holder;
        return ofHost.GetValue();
    };
    return {{get(0), get(1), get(2)}, {get(3), get(4), get(5)}};
}

void VEQDynJoint::ReportActiveForces() const {
    for (const auto& joint : elementaryJoints_)
        joint->ReportActiveForces();
    if (!HasActiveForces()) return;
    const JointPose pose(*this);
    const VEQTYV3Point point = AppliesForcesAtA() ? pose.anchorA : pose.anchorB;
    // Both bodies get opposite loads at the same point, so that the pair adds no net force or
    // moment to the two together.
    const VEQDynWrench onB = RotateForce(pose.axesA, GetActiveForces());
    bodyA_->AddStepForce(point, VEQDynWrench() - onB);
    bodyB_->AddStepForce(point, onB);
}

// There is one slot for a force and one for a torque: 5 on one sliding degree, then 7 on another,
// leaves only the 7.
void VEQDynJoint::SetDofActiveForce(int i, double force) {
    VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (&owner != this) return owner.SetDofActiveForce(i, force);
    if (i < 0 || i >= nbDof_) return ReportBadDof("SetDofActiveForce");
    hasActiveForces_ = true;
    Change(*this, GetDofKind(i) == DOF_ROTATE ? dofTorque_ : dofForce_, {i, force});
}

double VEQDynJoint::GetDofActiveForce(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (&owner != this) return owner.GetDofActiveForce(i);
    if (i >= 6) return 0.0;
    const bool turns = GetDofKind(i) == DOF_ROTATE;
    const DofLoad& load = turns ? dofTorque_ : dofForce_;
    // Gives back the number as it was set. Otherwise the whole load is projected on the axis,
    // which brings in the host's load and the formulas.
    if (i == load.dof && (GetDrivenDofs() & 1u << i) == 0) return load.size;
    const JointPose pose(*this);
    const VEQDynWrench all = GetActiveForces();
    return Dot(pose.axesA.MultTranspose(GetOwnDofAxis(pose, i)), turns ? all.torque : all.force);
}

/// Friction of the degrees of freedom which this very joint owns. It only brakes: what counts of a force is how large
/// it is.
void VEQDynJoint::AddFriction(JointRows& rows) const {
    const VEQDynJoint& whole = GetOriginalJoint(false);
    if (!whole.hasFrictionForces_ || !isHeldByTree) return;
    constexpr int mostRows = 3;
    const int first = rows.GetNbRows();
    ForEachDofOfHost([&](int ofHost, int dof) {
        const auto id = static_cast<TYVDynOutputParamEnum>(P_FrictionForce_Dof0 + ofHost);
        const VEQDynParameterForExpression* parameter = whole.FindParameterForExpression(id);
        // Room for mostRows is checked before a degree adds its first row, so that its friction is
        // not cut off halfway.
        if (!parameter || rows.GetNbRows() + mostRows > maxRows) return;
        const auto* controller = static_cast<const VEQDynParamController*>(parameter->GetController());
        if (!controller || controller->GetSolver() != whole.GetSolver()) return;
        VEQDynDofMotion motion;
        const VEQDynDofKind kind = FindKindOfRows(dof, motion);
        // Written as a negation so that NaN is turned away along with zero and negative units.
        if (!(motion.unit > 0.0)) return;
        if (kind == DOF_UNKNOW) rows.SetOtherMotion(motion.jacobian);
        const VEQTYV3Vector axis = GetOwnDofPath(rows.GetPose(), dof).direction;
        if (const auto* friction = dynamic_cast<const VEQDynFrictionController*>(controller)) {
            friction->AddRows(rows, kind, axis);
        } else {
            rows.Drive(kind, axis, {}, std::abs(whole.frictionForces_[ofHost].holder.GetValue()));
        }
    });
    // Starts at the count taken on entry, so that rows already there keep their mark.
    for (VEQDynConstraintRow& row : rows.GetRowsFrom(first))
        row.isOfFormula = true;
}

void VEQDynJoint::ComputeReactionForces(VEQDynWrench& onA, VEQDynWrench& onB) const {
    if (!IsDecomposed()) {
        GetReactionWrenches(onA, onB);
        return;
    }
    onA = onB = {};
    const VEQTYV3Point originA = GetAnchorPoint();
    const VEQTYV3Point originB = (bodyB_->GetTransformationRef() * GetFrameBPlacement()).GetVector();
    for (const auto& joint : elementaryJoints_) {
        VEQDynWrench a, b;
        joint->ComputeReactionForces(a, b);
        const VEQTYV3Point jointA = joint->GetAnchorPoint();
        const VEQTYV3Point jointB = (joint->bodyB_->GetTransformationRef() * joint->GetFrameBPlacement()).GetVector();
        // Only parts touching an outer body count, and such a body may be at either end of a part,
        // hence four tests. Each load moves to the outer origin first, as torques about different
        // points cannot be added: a force of 10 acting 2 to the side adds a torque of 20.
        if (joint->bodyA_ == bodyA_) onA += VEQDynPhysicHelper::MoveForce(jointA, a, originA);
        if (joint->bodyB_ == bodyA_) onA += VEQDynPhysicHelper::MoveForce(jointB, b, originA);
        if (joint->bodyB_ == bodyB_) onB += VEQDynPhysicHelper::MoveForce(jointB, b, originB);
        if (joint->bodyA_ == bodyB_) onB += VEQDynPhysicHelper::MoveForce(jointA, a, originB);
    }
}

void VEQDynJoint::GetReactionForceInFrame(int which, VEQDynWrench& wrench) const {
    // For other values the caller's wrench stays untouched.
    if (which != 1 && which != 2) return;
    VEQDynWrench onA, onB;
    ComputeReactionForces(onA, onB);
    const VEQTYV3x3Matrix axes = which == 1
                                     ? bodyA_->GetTransformationRef().GetMatrix() * GetFrameAPlacement().GetMatrix()
                                     : bodyB_->GetTransformationRef().GetMatrix() * GetFrameBPlacement().GetMatrix();
    wrench = RotateForceTransposed(axes, which == 1 ? onA : onB);
}

// A negative limit switches that check off in CheckBreak; with zero, any load at all breaks the
// joint.
void VEQDynJoint::SetBreakingForceAndTorque(double force, double torque) {
    Change(*this, breakingForce_, force);
    Change(*this, breakingTorque_, torque);
}

void VEQDynJoint::AskForReactions() {
    // Tested before the flag is set, since afterwards the bodies would not be woken.
    if (!AreReactionsWanted()) WakeBodies();
    SetReactionForceComputed(true);
}

bool VEQDynJoint::MissesReactions() {
    // The exchange runs only once isReactionRead_ is set, and lets one call through until
    // hasMissedReactions_ is cleared. That call answers true if the load on B is exactly zero.
    if (!isReactionRead_ || std::exchange(hasMissedReactions_, true)) return false;
    VEQDynWrench onA, onB;
    ComputeReactionForces(onA, onB);
    return onB.force == VEQTYV3Vector() && onB.torque == VEQTYV3Vector();
}

void VEQDynJoint::StoreReactions(const VEQDynWrench& onA, const VEQDynWrench& onB) {
    if (!AreReactionsWanted()) return;
    const auto moveToFrame = [](const VEQDynPhysical& body, const VEQTYVTransformation& frame,
                                const VEQDynWrench& load) {
        // The loads arrive about the centres of mass; ComputeReactionForces counts on finding them
        // about the frame origins.
        return VEQDynPhysicHelper::MoveForce(body.GetState().comPosition, load,
                                             (body.GetTransformationRef() * frame).GetVector());
    };
    SetReactionWrenches(moveToFrame(*bodyA_, GetFrameAPlacement(), onA),
                        moveToFrame(*bodyB_, GetFrameBPlacement(), onB));
}

bool VEQDynJoint::CheckBreak(const VEQDynWrench& /*onA*/, const VEQDynWrench& onB) {
    // Lengths are compared strictly: with a limit of 100, a force of (60, 80, 0) still holds.
    const bool breaks = (breakingForce_ >= 0.0 && onB.force.Norm() > breakingForce_) ||
                        (breakingTorque_ >= 0.0 && onB.torque.Norm() > breakingTorque_);
    // Stays set once a limit was passed, while the return value tells of this call alone.
    broken_ |= breaks;
    return breaks;
}
