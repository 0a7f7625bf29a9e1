#include "Joint/Couplings/VEQDynUniversalJoint.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Frame/HostMessages.h"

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
        const VEQTYV3Vector shaftA = GetDirection(0), shaftB = GetDirection(1);
        VEQTYV3Vector axis = Cross(shaftA, shaftB);
        if (axis.Normalize() == 0.0) axis = AnyPerpendicular(shaftA);
        ofA = VEQTYV3x3Matrix::FromColumns(shaftA, axis, Cross(shaftA, axis));
        ofB = VEQTYV3x3Matrix::FromColumns(shaftB, axis, Cross(shaftB, axis));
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

void VEQDynUniversalJoint::Remember(const JointPose& /*pose*/, double /*h*/) {
    const bool isValid = HasDirection(0) && HasDirection(1);
    if (std::exchange(wasValid_, isValid) && !isValid)
        Complain(*this, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE, AddName("Joint isn't valid", *this));
}

void VEQDynUniversalJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint();
    if (!HasCross()) {
        const VEQTYV3Vector shaftA = pose.GetAxisA(0), shaftB = pose.GetAxisB(0);
        constexpr double foldedBack = 1e-6;
        rows.HoldTurn((shaftA + shaftB) / std::max(1.0 + Dot(shaftA, shaftB), foldedBack), MeasureTwist());
        return;
    }
    rows.HoldSquare(pose.GetAxisA(1), pose.GetAxisB(2));
    if (!isHeldByTree || !HasFriction(friction_)) return;
    const VEQTYV3Vector arms[] = {pose.GetAxisA(1), pose.GetAxisB(2)};
    for (const int arm : {0, 1}) {
        JointPose alongArm = pose;
        alongArm.axesA = MakeAxes(arms[arm]);
        rows.Drive(DOF_ROTATE, arms[arm], {}, bearings_[arm].ComputeFriction(friction_, BearingLoad(*this, alongArm)));
    }
}

VEQDynDofInfo VEQDynUniversalJoint::GetOwnDofInfo(int i) const {
    VEQDynDofInfo info = DofAlongFrameA(1 + i, DOF_ROTATE);
    if (i == 1 && HasCross()) {
        const VEQTYV3Vector arm = GetBodyB().GetTransformationRef() * GetFrameBPlacement().GetMatrix().GetColumn(2);
        info.axis = GetBodyA().GetTransformationRef().Inverse() * arm;
    }
    return info;
}

/// The arms of a cross stay across each other, whatever either turns.
VEQDynDofPath VEQDynUniversalJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    if (!HasCross()) return VEQDynJoint::GetOwnDofPath(pose, i);
    return {pose.anchorB, i == 0 ? pose.GetAxisA(1) : pose.GetAxisB(2)};
}

/// With a cross, B turns about the frames' y axis, then about their z axis.
VEQDynDofValues VEQDynUniversalJoint::MeasureOwnDof(const JointPose& pose, int i) const {
    VEQDynDofValues values = VEQDynJoint::MeasureOwnDof(pose, i);
    if (!HasCross()) return values;
    const VEQTYV3x3Matrix turn = pose.axesA.Transpose() * pose.axesB;
    const double angle = i == 0 ? std::atan2(turn(0, 2), turn(2, 2)) : std::atan2(turn(1, 0), turn(1, 1));
    values.value = ContinueAngle(angle, GetOwnDofValues(i).value);
    return values;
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
