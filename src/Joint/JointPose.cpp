#include "Joint/JointPose.h"

#include <cmath>
#include <numbers>

#include "Joint/VEQDynJoint.h"

JointPose::JointPose(const VEQDynJoint& joint) {
    const VEQDynPhysical &a = joint.GetBodyA(), &b = joint.GetBodyB();
    const VEQTYVTransformation placementA = a.GetTransformationRef() * joint.GetFrameAPlacement();
    const VEQTYVTransformation placementB = b.GetTransformationRef() * joint.GetFrameBPlacement();
    axesA = placementA.GetMatrix();
    axesB = placementB.GetMatrix();
    anchorA = placementA.GetVector();
    anchorB = placementB.GetVector();
    centerA = a.GetState().comPosition;
    centerB = b.GetState().comPosition;
    if (!a.IsFixed()) velocityA = a.GetVelocity();
    if (!b.IsFixed()) velocityB = b.GetVelocity();
}

namespace {

/// Where an axis of B stands across an axis of A, from A's next axis on.
double MeasureAngle(const JointPose& pose, int axis) {
    const int next = (axis + 1) % 3, last = (axis + 2) % 3;
    return std::atan2(Dot(pose.GetAxisA(last), pose.GetAxisB(next)), Dot(pose.GetAxisA(next), pose.GetAxisB(next)));
}

VEQTYV3Vector MeasureAngleSlope(const JointPose& pose, int axis) {
    constexpr double least = 1e-6;  // B's axis points along the one that it turns about
    const VEQTYV3Vector next = pose.GetAxisA((axis + 1) % 3), last = pose.GetAxisA((axis + 2) % 3),
                        b = pose.GetAxisB((axis + 1) % 3);
    const double x = Dot(next, b), y = Dot(last, b), square = x * x + y * y;
    return square > least ? 1.0 / square * Cross(b, x * last - y * next) : pose.GetAxisA(axis);
}

VEQTYV3Vector MeasureTwistSlope(const JointPose& pose, const VEQTYV3Vector& axis) {
    constexpr double least = 1e-6;  // half a turn about an axis across this one
    VEQTYVQuaternion q;
    q.ImportMatrix(pose.axesB * pose.axesA.Transpose());
    const VEQTYV3Vector v = q.GetVectorPart();
    const double x = Dot(v, axis), square = q.w * q.w + x * x;
    return square > least ? 1.0 / square * (q.w * (q.w * axis + Cross(v, axis)) + x * v) : axis;
}

}  // namespace

double MeasureTwist(const JointPose& pose, const VEQTYV3Vector& axis) {
    VEQTYVQuaternion q;
    q.ImportMatrix(pose.axesB * pose.axesA.Transpose());
    return 2.0 * std::atan2(Dot(q.GetVectorPart(), axis), q.w);
}

double MeasureTurn(const JointPose& pose, const JointFreedom& freedom, int dof) {
    const std::span<const int> turns = freedom.GetTurns();
    const int axis = freedom.GetAxis(dof);
    if (turns.size() == 3 && !freedom.areTurnsAngles) return MeasureTwist(pose, pose.GetAxisA(axis));
    if (turns.size() != 2 || !freedom.IsFree(dof)) return MeasureAngle(pose, axis);
    // The first turn takes the second axis along, and that one leaves it alone.
    const VEQTYV3Vector carried = pose.GetAxisB(turns[1]);
    if (axis == turns[0]) {
        const VEQTYV3Vector start = pose.GetAxisA(turns[1]);
        return std::atan2(Dot(carried, Cross(pose.GetAxisA(axis), start)), Dot(carried, start));
    }
    const VEQTYV3Vector start = pose.GetAxisA(turns[0]), now = pose.GetAxisB(turns[0]);
    return std::atan2(Dot(now, Cross(carried, start)), Dot(now, start));
}

VEQTYV3Vector MeasureTurnSlope(const JointPose& pose, const JointFreedom& freedom, int dof) {
    const std::span<const int> turns = freedom.GetTurns();
    const int axis = freedom.GetAxis(dof);
    if (turns.size() < 3) return pose.GetAxis(freedom, dof);
    return freedom.areTurnsAngles ? MeasureAngleSlope(pose, axis) : MeasureTwistSlope(pose, pose.GetAxisA(axis));
}

double ContinueAngle(double angle, double former) {
    constexpr double turn = 2.0 * std::numbers::pi;
    return angle - turn * std::floor((angle - former) / turn + 0.5);
}
