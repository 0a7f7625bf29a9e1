#include "Joint/Couplings/VEQDynUniversalJoint.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Frame/HostMessages.h"
#include "Joint/JointKind.h"

namespace {

/// Shafts without a cross bend in any direction, and cannot turn besides: hosts hear of two turns out of three, those
/// about the arms of either body.
JointFreedom MakeFreedom(TYVDynJointTypeEnum type) {
    if (type == eUniversal) return {JointStep::eTurnY, JointStep::eTurnZ};
    JointFreedom freedom{JointStep::eTurnY, JointStep::eTurnZ, JointStep::eTurnX};
    freedom.gimbalOrder = {1, 0, 2};
    return freedom;
}

}  // namespace

VEQDynUniversalJoint::VEQDynUniversalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b,
                                           TYVDynJointTypeEnum type)
    : VEQDynDualAxisJoint(allocator, a, b, type, MakeFreedom(type), 2) {}

bool VEQDynUniversalJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                                 double highSpeed) {
    return SetFrictionLaw(*this, friction_, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

void VEQDynUniversalJoint::SetFrictionGeometry(int arm, const VEQDynHingeJoint::Bearing& bearing) {
    Change(*this, bearings_[arm], bearing);
}

/// The frames of a universal joint have their y axis along the arm of A and their z axis along that of B. Those of a
/// constant-velocity joint have their x axis along the shafts and go over into each other by the shortest turn between
/// these. The bodies stand as they are to be held.
void VEQDynUniversalJoint::TurnFrames(const VEQTYV3x3Matrix& world) {
    if (!HasDirection(0) || !HasDirection(1)) return VEQDynDualAxisJoint::TurnFrames(world);
    VEQTYV3x3Matrix ofA, ofB;
    if (HasCross()) {
        const VEQTYV3Vector armA = GetSecondVector(0), armB = GetSecondVector(1);
        VEQTYV3Vector across = Cross(armA, armB);
        constexpr double parallel = 1e-6;
        if (!(across.Normalize() > parallel)) across = AnyPerpendicular(armA);
        ofA = VEQTYV3x3Matrix::FromColumns(across, armA, Cross(across, armA));
        ofB = VEQTYV3x3Matrix::FromColumns(across, Cross(armB, across), armB);
    } else {
        VEQTYVQuaternion turn;
        turn.SetFromVectors(GetDirection(0), GetDirection(1));
        ofA = MakeAxes(GetDirection(0));
        ofB = turn.GetMatrix() * ofA;
    }
    GetFrameA()->SetWorldTransformation({GetFrameA()->GetTransformation().GetVector(), ofA});
    GetFrameB()->SetWorldTransformation({GetFrameB()->GetTransformation().GetVector(), ofB});
}

void VEQDynUniversalJoint::HoldAnew() {
    VEQDynJoint::HoldAnew();
    if (!HasDirection(0) || !HasDirection(1)) return;
    VEQTYV3Vector shaft = GetDirection(1), arm = GetSecondVector(1);
    if (HasCross()) {
        constexpr double parallel = 1e-6;
        const VEQTYV3Vector armA = GetSecondVector(0);
        arm -= Dot(arm, armA) * armA;
        if (!(arm.Normalize() > parallel)) arm = AnyPerpendicular(armA);
        shaft -= Dot(shaft, arm) * arm;
        if (!(shaft.Norm() > parallel)) shaft = AnyPerpendicular(arm);
    }
    SetSecondAxis(shaft, arm);
    UpdateDofValues(true);
}

/// Turn of the second shaft about itself besides the shortest turn that leads to it from the first one.
double VEQDynUniversalJoint::MeasureTwist() const {
    VEQTYVQuaternion turn;
    turn.ImportMatrix(ComputeRelativeFramePlacement().GetMatrix());
    return 2.0 * std::atan2(turn.w < 0.0 ? -turn.x : turn.x, std::abs(turn.w));
}

void VEQDynUniversalJoint::Remember(const JointPose& pose, double h) {
    const bool isValid = HasDirection(0) && HasDirection(1);
    if (std::exchange(wasValid_, isValid) && !isValid)
        Complain(*this, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE, AddName("Joint isn't valid", *this));
    VEQDynDualAxisJoint::Remember(pose, h);
}

void VEQDynUniversalJoint::AddTies(JointRows& rows) const {
    VEQDynDualAxisJoint::AddTies(rows);
    if (HasCross()) return;
    // The turn that leads from one frame to the other has no x part as a quaternion, also beyond half a turn: unlike
    // the angle of the twist, that part changes evenly where a shaft swings through the place opposite to the other.
    const JointPose& pose = rows.GetPose();
    VEQTYVQuaternion turn;
    turn.ImportMatrix(pose.axesA.MultTranspose(pose.axesB));
    rows.HoldTurn(pose.axesA * VEQTYV3Vector(turn.w, turn.z, -turn.y), 2.0 * turn.x);
}

std::optional<JointKind> VEQDynUniversalJoint::Describe() const {
    JointKind kind(GetFreedom());
    if (HasCross()) return kind;
    kind.OnlyClose();
    kind.conditions.push_back({JointCondition::eTwist, 2, 1});
    return kind;
}

void VEQDynUniversalJoint::AddActions(JointRows& rows) const {
    if (!isHeldByTree || !HasFriction(friction_)) return;
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector arms[] = {pose.GetAxisA(1), pose.GetAxisB(2)};
    for (const int arm : {0, 1}) {
        JointPose alongArm = pose;
        alongArm.axesA = MakeAxes(arms[arm]);
        rows.Drive(DOF_ROTATE, arms[arm], {}, bearings_[arm].ComputeFriction(friction_, BearingLoad(*this, alongArm)));
    }
}

void VEQDynUniversalJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    position[3] = position[4] = 0.0;
    const JointPose pose(*this);
    position[5] =
        HasCross() ? std::asin(std::clamp(Dot(pose.GetAxisA(1), pose.GetAxisB(2)), -1.0, 1.0)) : MeasureTwist();
}

void VEQDynUniversalJoint::ConvertUnits(const UnitChange& units) {
    VEQDynDualAxisJoint::ConvertUnits(units);
    for (VEQDynHingeJoint::Bearing& bearing : bearings_)
        bearing.ConvertUnits(units);
}
