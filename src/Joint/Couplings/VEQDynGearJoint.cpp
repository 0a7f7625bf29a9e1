#include "Joint/Couplings/VEQDynGearJoint.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

/// Whether a joint leaves one of its bodies a motion of this kind.
bool Allows(const VEQDynJoint& joint, VEQDynDofKind kind) {
    for (int i = 0; i < joint.GetNbDof(); ++i) {
        if (joint.GetDofKind(i) == kind) return true;
    }
    return false;
}

void AddVector(double factor, const VEQTYV3Vector& v, double* to) {
    for (int i = 0; i < 3; ++i)
        to[i] += factor * v[i];
}

}  // namespace

void VEQDynAxisCoupling::SetRatio(double ratio) {
    if (ratio != ratio_) CoupleAnew();
    Change(*this, ratio_, ratio);
}

bool IsCoupling(const VEQDynJoint* joint) {
    return joint && !joint->HoldsPlaces();
}

void VEQDynAxisCoupling::SetCoupledJoints(VEQDynJoint* first, VEQDynJoint* second) {
    if (IsCoupling(first) || IsCoupling(second)) return;
    CoupleAnew();
    if (coupledJoints_[0] == first && coupledJoints_[1] == second) return;
    coupledJoints_[0] = VEQDynPublicRef<VEQDynJoint>(first);
    coupledJoints_[1] = VEQDynPublicRef<VEQDynJoint>(second);
    WakeBodies();
}

std::span<const VEQDynPublicRef<VEQDynJoint>> VEQDynAxisCoupling::GetCoupledJoints() const {
    if (!coupledJoints_[0] || !coupledJoints_[1]) return {};
    return coupledJoints_;
}

double VEQDynAxisCoupling::GetFactor() const {
    return kinds_[0] == kinds_[1] ? ratio_ : ratio_ / (2.0 * std::numbers::pi);
}

/// Among those of the right kind, the degree of freedom that lies best along the coupling's own axis, if that is set.
VEQDynAxisCoupling::TiedDof VEQDynAxisCoupling::FindDof(int side, VEQDynJoint& joint, VEQDynDofKind kind) const {
    const VEQTYV3Vector own = GetDirection(side);
    const double way = &joint.GetBodyA() == &GetCarrier(side) ? -1.0 : 1.0;
    TiedDof tied{&joint, 0, 1.0, {side, kind, own, GetPoint(side)}};
    double best = -1.0;
    for (int i = 0; i < joint.GetNbDof(); ++i) {
        const VEQDynDofInfo info = joint.GetDofInfo(i);
        if (info.kind != kind) continue;
        const VEQTYV3Vector axis = way * (joint.GetBodyA().GetTransformationRef().GetMatrix() * info.axis);
        const double along = Dot(axis, own);
        if (std::abs(along) <= best) continue;
        best = std::abs(along);
        tied.dof = i;
        tied.sign = along < 0.0 ? -1.0 : 1.0;
        if (!HasDirection(side)) tied.motion.axis = axis;
    }
    return tied;
}

bool VEQDynAxisCoupling::FindDofs(TiedDof (&dofs)[2]) const {
    if (GetCoupledJoints().empty()) return false;
    VEQDynJoint *ofA = coupledJoints_[0].Get(), *ofB = coupledJoints_[1].Get();
    const bool isInOrder = ofA->Involves(&GetBodyA()) && ofB->Involves(&GetBodyB());
    if (!isInOrder && ofB->Involves(&GetBodyA()) && ofA->Involves(&GetBodyB())) std::swap(ofA, ofB);
    // A rack may as well be made with the bar as its first body.
    const bool isTurned = kinds_[0] != kinds_[1] && !Allows(*ofA, kinds_[0]) && !Allows(*ofB, kinds_[1]);
    dofs[0] = isTurned ? FindDof(1, *ofB, kinds_[0]) : FindDof(0, *ofA, kinds_[0]);
    dofs[1] = isTurned ? FindDof(0, *ofA, kinds_[1]) : FindDof(1, *ofB, kinds_[1]);
    return true;
}

/// But for the offset.
bool VEQDynAxisCoupling::FindRelation(DofRelation& relation) const {
    TiedDof dofs[2];
    if (!FindDofs(dofs)) return false;
    relation.ratio = dofs[0].sign * dofs[1].sign * GetFactor();
    for (const int i : {0, 1}) {
        relation.joints[i] = dofs[i].joint;
        relation.dofs[i] = dofs[i].dof;
    }
    return true;
}

bool VEQDynAxisCoupling::TiesSpeeds(DofRelation& relation) const {
    return HasActingJoints() && FindRelation(relation) &&
           std::ranges::any_of(coupledJoints_, [this](const auto& joint) {
               const auto carries = [this](const VEQDynPhysical& body) {
                   return &body != &GetBodyA() && &body != &GetBodyB() && !body.IsFixed();
               };
               return carries(joint->GetBodyA()) || carries(joint->GetBodyB()) ||
                      (joint->Involves(&GetBodyA()) && joint->Involves(&GetBodyB()));
           });
}

bool VEQDynAxisCoupling::GetRelation(DofRelation& relation) {
    if (!FindRelation(relation)) return false;
    relation.coupling = this;
    if (!isEngaged_) Engage(relation);
    relation.offset = offset_;
    return true;
}

void VEQDynAxisCoupling::Engage(const DofRelation& relation) {
    constexpr double rounding = 1e-12;
    VEQDynDofValues values[2];
    for (const int i : {0, 1}) {
        relation.joints[i]->UpdateDofValues(true);
        relation.joints[i]->GetDofValues(relation.dofs[i], values[i]);
    }
    offset_ = values[1].value - relation.ratio * values[0].value;
    if (std::abs(offset_) < rounding) offset_ = 0.0;
    isEngaged_ = true;
}

// Rows

VEQDynConstraintRow& VEQDynAxisCoupling::Tie(JointRows& rows, const Motion& first, const Motion& second,
                                             double factor) {
    VEQDynConstraintRow& row = rows.Add();
    const JointPose& pose = rows.GetPose();
    const auto add = [&](const Motion& motion, double share) {
        double* part = row.jacobian + 6 * motion.side;
        if (motion.kind == DOF_ROTATE) return AddVector(share, motion.axis, part + 3);
        AddVector(share, motion.axis, part);
        AddVector(share, Cross(motion.point - (motion.side == 0 ? pose.centerA : pose.centerB), motion.axis), part + 3);
    };
    add(first, -factor);
    add(second, 1.0);
    return row;
}

void VEQDynAxisCoupling::AddTies(JointRows& rows) const {
    TiedDof dofs[2];
    if (!FindDofs(dofs)) return HoldBodies(rows);
    DofRelation relation;
    if (coupledJoints_[0]->isOff || coupledJoints_[1]->isOff || TiesSpeeds(relation)) return;
    Tie(rows, dofs[0].motion, dofs[1].motion, GetFactor());
}

void VEQDynAxisCoupling::FindHeldDirections(VEQTYV3Vector& u, VEQTYV3Vector& w) const {
    constexpr double parallel = 1e-6;
    const VEQTYV3Vector first = GetDirection(0), second = GetDirection(1);
    u = Cross(first, second);
    if (u.SquareNorm() < parallel) {
        u = GetSecondVector(0);
        w = Cross(first, u);
        return;
    }
    u.Normalize();
    w = Cross(first - ratio_ * second, u);
    w.Normalize();
}

/// The points on both axes move together; the bodies turn relative to each other as the ratio says.
void VEQDynGearJoint::HoldBodies(JointRows& rows) const {
    for (const VEQTYV3Vector& e : {VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0), VEQTYV3Vector(0, 0, 1)})
        Tie(rows, {0, DOF_TRANSLATE, e, GetFirstAxisPoint()}, {1, DOF_TRANSLATE, e, GetSecondAxisPoint()}, 1.0);
    Tie(rows, {0, DOF_ROTATE, GetFirstAxisDirection(), {}}, {1, DOF_ROTATE, GetSecondAxisDirection(), {}}, ratio_);
    VEQTYV3Vector u, w;
    FindHeldDirections(u, w);
    rows.HoldTurn(u, 0.0);
    rows.HoldTurn(w, 0.0);
}

void VEQDynCableJoint::HoldBodies(JointRows& rows) const {
    rows.HoldAxes();
    Tie(rows, {0, DOF_TRANSLATE, GetFirstAxisDirection(), GetFirstAxisPoint()},
        {1, DOF_TRANSLATE, GetSecondAxisDirection(), GetSecondAxisPoint()}, ratio_);
    VEQTYV3Vector u, w;
    FindHeldDirections(u, w);
    rows.HoldPoint(u);
    rows.HoldPoint(w);
}

/// A's axis slides along B's second axis without tilting.
void VEQDynRackJoint::HoldBodies(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector turning = GetFirstAxisDirection(), sliding = GetSecondAxisDirection();
    const VEQTYV3Point pin = pose.anchorA;
    const VEQTYV3Vector across = GetSecondVector(1);
    for (const VEQTYV3Vector& e : {across, Cross(sliding, across)})
        Tie(rows, {0, DOF_TRANSLATE, e, pin}, {1, DOF_TRANSLATE, e, pin}, 1.0).error = Dot(pose.GetOffset(), e);
    const VEQTYV3Vector turningInB = pose.axesB * pose.axesA.MultTranspose(turning);
    const VEQTYV3Vector tilt = Cross(turning, turningInB);
    for (const VEQTYV3Vector& e : {GetSecondVector(0), Cross(turning, GetSecondVector(0))})
        rows.HoldTurn(e, Dot(tilt, e));
    Tie(rows, {0, DOF_ROTATE, turning, {}}, {1, DOF_TRANSLATE, sliding, GetSecondAxisPoint()}, GetFactor());
    Tie(rows, {1, DOF_ROTATE, turning, {}}, {0, DOF_TRANSLATE, sliding, GetFirstAxisPoint()}, GetFactor());
}
