#include "Joint/VEQDyn6DoFJoint.h"

#include <algorithm>
#include <cmath>
#include <numbers>

VEQDyn6DoFJoint::VEQDyn6DoFJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, e6DoF, 6) {
    if (!IsComplete()) return;
    SetAnchorPoint({});
    SetFrameOrientation(VEQTYV3x3Matrix());
}

int VEQDyn6DoFJoint::GetNbDof(bool freeOnly) const {
    if (!freeOnly) return VEQDynJoint::GetNbDof(false);
    return static_cast<int>(std::ranges::count(dofs_, false, &Dof::isConstrained));
}

int VEQDyn6DoFJoint::GetLocks() const {
    int locks = 0;
    for (const Dof& dof : dofs_)
        locks = 2 * locks + dof.isConstrained;
    return locks;
}

int VEQDyn6DoFJoint::SetConstrained(int i, bool constrained) {
    if (!IsDof(i)) return -1;
    Change(*this, dofs_[i].isConstrained, constrained);
    return 0;
}

int VEQDyn6DoFJoint::SetOrientation(VEQTYV3Vector x, VEQTYV3Vector y, const VEQDynPositionable* relativeTo) {
    constexpr double square = 1e-6;
    if (x.Normalize() == 0.0 || y.Normalize() == 0.0 || !(std::abs(Dot(x, y)) <= square)) {
        valid_ = false;
        return -1;
    }
    const VEQTYV3x3Matrix axes = VEQTYV3x3Matrix::FromColumns(x, y, Cross(x, y));
    SetFrameOrientation(relativeTo ? relativeTo->GetTransformation().GetMatrix() * axes : axes);
    valid_ = true;
    return 0;
}

int VEQDyn6DoFJoint::SetMainAxis(const VEQTYV3Vector& x, const VEQDynPositionable* relativeTo) {
    if (x == VEQTYV3Vector()) return -1;
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(x, u, w);
    return SetOrientation(x, u, relativeTo);
}

VEQDyn6DoFJoint::TurnPair VEQDyn6DoFJoint::GetTurnPair() const {
    const bool x = !dofs_[3].isConstrained, y = !dofs_[4].isConstrained, z = !dofs_[5].isConstrained;
    if (x + y + z != 2) return {-1, -1};
    return {x ? 0 : 1, z ? 2 : 1};
}

double VEQDyn6DoFJoint::MeasureDof(const JointPose& pose, int i) const {
    if (i < 3) return Dot(pose.GetOffset(), pose.GetAxisA(i));
    const auto [first, second] = GetTurnPair();
    // The first turn takes the second axis along, and that one leaves it alone.
    const VEQTYV3Vector carried = first < 0 ? VEQTYV3Vector() : pose.GetAxisB(second);
    double angle;
    if (first >= 0 && i == 3 + first) {
        const VEQTYV3Vector axis = pose.GetAxisA(first), start = pose.GetAxisA(second);
        angle = std::atan2(Dot(carried, Cross(axis, start)), Dot(carried, start));
    } else if (first >= 0 && i == 3 + second) {
        const VEQTYV3Vector start = pose.GetAxisA(first), now = pose.GetAxisB(first);
        angle = std::atan2(Dot(now, Cross(carried, start)), Dot(now, start));
    } else {
        return CountAngle(pose, i, i - 3);
    }
    return ContinueAngle(angle, GetOwnDofValues(i).value);
}

VEQDynDofInfo VEQDyn6DoFJoint::GetOwnDofInfo(int i) const {
    VEQDynDofInfo info = DofAlongFrameA(i % 3, GetKind(i));
    const TurnPair pair = GetTurnPair();
    if (pair.second < 0 || i != 3 + pair.second) return info;
    const VEQTYV3Vector carried =
        GetBodyB().GetTransformationRef() * GetFrameBPlacement().GetMatrix().GetColumn(pair.second);
    info.axis = GetBodyA().GetTransformationRef().Inverse() * carried;
    return info;
}

VEQDynDofPath VEQDyn6DoFJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    const int second = GetTurnPair().second;
    if (i < 3) return {pose.anchorB, pose.GetAxisA(i)};
    if (second < 0) return {pose.anchorB, MeasureAngleSlope(pose, i - 3)};
    return {pose.anchorB, i == 3 + second ? pose.GetAxisB(second) : pose.GetAxisA(i - 3)};
}

int VEQDyn6DoFJoint::ComputeDofValue(int i, double& value) const {
    if (!IsDof(i)) return -1;
    value = MeasureDof(JointPose(*this), i);
    return 0;
}

bool VEQDyn6DoFJoint::IsDriving() const {
    return std::ranges::any_of(dofs_, [](const Dof& dof) { return !dof.isConstrained && dof.law.motor.IsDriving(); });
}

void VEQDyn6DoFJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    for (int i = 0; i < 3; ++i) {
        if (dofs_[i].isConstrained) rows.HoldPoint(pose.GetAxisA(i));
    }
    HoldTurns(rows);
    for (int i = 0; i < 6; ++i) {
        const Dof& dof = dofs_[i];
        if (dof.isConstrained) continue;
        double value = 0.0;
        if (dof.law.limits.IsOn()) value = MeasureDof(pose, i);
        rows.AddLaw(GetKind(i), GetOwnDofPath(pose, i).direction, value, dof.law, ComputeFriction(pose, i));
    }
}

void VEQDyn6DoFJoint::HoldTurns(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    const bool x = dofs_[3].isConstrained, y = dofs_[4].isConstrained, z = dofs_[5].isConstrained;
    switch (x + y + z) {
        case 3:
            return rows.HoldAxes();
        case 2:  // one turn is free: its axis stays parallel
            return rows.HoldMainAxis(!x ? 0 : !y ? 1 : 2);
        case 1:  // of the turns about x, y and z, in this order, one is missing
            if (x) return rows.HoldSquare(pose.GetAxisA(1), pose.GetAxisB(2));
            return rows.HoldSquare(pose.GetAxisA(0), pose.GetAxisB(y ? 2 : 1));
        default:
            return;
    }
}

double VEQDyn6DoFJoint::ComputeFriction(const JointPose& pose, int i) const {
    const FrictionLaw& law = dofs_[i].law.friction;
    if (!HasFriction(law)) return 0.0;
    const double coefficient =
        ComputeSpeedDependentFriction(GetBodyA(), GetBodyB(), law, pose.anchorA, i < 3 ? eSliding : eTurning);
    const VEQTYV3Vector axis = pose.GetAxisA(i % 3);
    if (i >= 3) return ComputeTangentialMomentBound(GetBodyA(), GetBodyB(), coefficient, axis, pose.anchorA);
    const VEQTYV3x3Matrix rows =
        VEQTYV3x3Matrix::FromColumns(axis, pose.GetAxisA((i + 1) % 3), pose.GetAxisA((i + 2) % 3)).Transpose();
    return ComputeTangentialForceBound(GetBodyA(), GetBodyB(), coefficient, rows);
}

VEQDynDofValues VEQDyn6DoFJoint::MeasureOwnDof(const JointPose& pose, int i) const {
    VEQDynDofValues values = VEQDynJoint::MeasureOwnDof(pose, i);
    values.value = MeasureDof(pose, i);
    return values;
}

void VEQDyn6DoFJoint::Remember(const JointPose& pose, double /*h*/) {
    for (const int turn : {0, 1, 2}) {
        if (!dofs_[3 + turn].isConstrained) RememberValue(3 + turn, MeasureDof(pose, 3 + turn));
    }
}

/// By which angles the turns that are held have gone astray, as `HoldTurns` sees them: however far the others go, there
/// is nothing in it of these.
void VEQDyn6DoFJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    for (int i = 0; i < 6; ++i) {
        if (!dofs_[i].isConstrained) position[i] = 0.0;
    }
    const VEQTYV3x3Matrix turn = ComputeRelativeFramePlacement().GetMatrix();
    const auto measure = [&](int axisOfA, int axisOfB) {
        return std::asin(std::clamp(turn(axisOfA, axisOfB), -1.0, 1.0));
    };
    const bool x = dofs_[3].isConstrained, y = dofs_[4].isConstrained, z = dofs_[5].isConstrained;
    if (x + y + z == 1) position[x ? 3 : y ? 4 : 5] = x ? -measure(1, 2) : y ? measure(0, 2) : -measure(0, 1);
    if (x + y + z != 2) return;
    const int axis = !x ? 0 : !y ? 1 : 2, next = (axis + 1) % 3, last = (axis + 2) % 3;
    position[3 + next] = -measure(last, axis);
    position[3 + last] = measure(next, axis);
    if (turn(axis, axis) < 0.0) position[3 + next] = std::numbers::pi;  // it points backwards
}

void VEQDyn6DoFJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    for (int i = 0; i < 6; ++i)
        dofs_[i].law.ConvertUnits(units, GetKind(i));
}
