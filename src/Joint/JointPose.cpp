#include "Joint/JointPose.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Joint/VEQDynJoint.h"
#include "Numerics/FourRows.h"

JointPose::JointPose(const VEQDynJoint& joint)
    : JointPose(joint.GetBodyA(), joint.GetHeldFrameA(), joint.GetBodyB(), joint.GetHeldFrameB()) {}

JointPose::JointPose(const VEQDynPhysical& a, const VEQTYVTransformation& frameA, const VEQDynPhysical& b,
                     const VEQTYVTransformation& frameB)
    : axesA(0.0), axesB(0.0), centerA(a.GetState().comPosition), centerB(b.GetState().comPosition) {
    DoFast([&] {
        const VEQTYVTransformation &ofA = a.GetTransformationRef(), &ofB = b.GetTransformationRef();
        axesA = ofA.GetMatrix() * frameA.GetMatrix();
        axesB = ofB.GetMatrix() * frameB.GetMatrix();
        anchorA = ofA * VEQTYV3Point(frameA.GetVector());
        anchorB = ofB * VEQTYV3Point(frameB.GetVector());
    });
    if (!a.IsFixed()) velocityA = a.GetVelocity();
    if (!b.IsFixed()) velocityB = b.GetVelocity();
}

namespace {

/// Where an axis of B stands across an axis of A, from A's next axis on.
double MeasureAngle(const JointPose& pose, int axis) {
    const int next = (axis + 1) % 3, last = (axis + 2) % 3;
    return std::atan2(Dot(pose.GetAxisA(last), pose.GetAxisB(next)), Dot(pose.GetAxisA(next), pose.GetAxisB(next)));
}

/// A part of a turn in any direction is the angle of a point in a plane. The nearer that is to the origin, the less it
/// tells. All slopes are those along B's turn.
struct PartOfTurn {
    double square;          // of the point's distance from the origin, which is 1 at most
    VEQTYV3Vector moment;   // slope of the angle, times that square
    VEQTYV3Vector outward;  // slope of the square
};

/// The point is that of a unit vector of B in the plane of two vectors of A.
PartOfTurn MeasureAnglePart(const VEQTYV3Vector& next, const VEQTYV3Vector& last, const VEQTYV3Vector& b) {
    const double x = Dot(next, b), y = Dot(last, b);
    return {x * x + y * y, Cross(b, x * last - y * next), 2.0 * Cross(b, x * next + y * last)};
}

/// With B's turn as a quaternion (w, v), the point is (w, v · axis), at half the angle.
PartOfTurn MeasureTwistPart(const JointPose& pose, const VEQTYV3Vector& axis) {
    VEQTYVQuaternion q;
    q.ImportMatrix(pose.axesB * pose.axesA.Transpose());
    const VEQTYV3Vector v = q.GetVectorPart(), slopeOfX = 0.5 * (q.w * axis + Cross(v, axis)), slopeOfW = -0.5 * v;
    const double x = Dot(v, axis);
    return {q.w * q.w + x * x, 2.0 * (q.w * slopeOfX - x * slopeOfW), 2.0 * (q.w * slopeOfW + x * slopeOfX)};
}

PartOfTurn MeasurePart(const JointPose& pose, const JointFreedom& freedom, int dof) {
    const int axis = freedom.GetAxis(dof), next = (axis + 1) % 3, last = (axis + 2) % 3;
    return freedom.areTurnsAngles ? MeasureAnglePart(pose.GetAxisA(next), pose.GetAxisA(last), pose.GetAxisB(next))
                                  : MeasureTwistPart(pose, pose.GetAxisA(axis));
}

TurnStretch MeasureStretch(const PartOfTurn& part, double angle) {
    const double most = std::max(part.square, TurnStretch::clear), missing = 1.0 - part.square / most;
    const VEQTYV3Vector atRest = (1.0 + missing) / most * part.moment;
    return {(1.0 + missing) * part.square / most * angle, atRest + 2.0 * missing * angle / most * part.outward, atRest};
}

}  // namespace

double MeasureTwist(const JointPose& pose, const VEQTYV3Vector& axis) {
    VEQTYVQuaternion q;
    q.ImportMatrix(pose.axesB * pose.axesA.Transpose());
    return 2.0 * std::atan2(Dot(q.GetVectorPart(), axis), q.w);
}

double MeasureTurn(const JointPose& pose, const JointFreedom& freedom, int dof) {
    if (!freedom.IsFree(dof)) return 0.0;
    const std::span<const int> turns = freedom.GetTurns();
    const int axis = freedom.GetAxis(dof);
    if (turns.size() == 3 && !freedom.areTurnsAngles) return MeasureTwist(pose, pose.GetAxisA(axis));
    if (turns.size() != 2) return MeasureAngle(pose, axis);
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
    constexpr double least = 1e-6;  // below that the angle may be any
    if (!freedom.IsPartOfTurn(dof)) {
        const std::span<const int> turns = freedom.GetTurns();
        if (freedom.IsFree(dof) || turns.size() != 2) return pose.GetAxis(freedom, dof);
        // What is held between two turns is across both.
        const double sign = (turns[0] + 1) % 3 == turns[1] ? 1.0 : -1.0;
        return sign * Cross(pose.GetAxisA(turns[0]), pose.GetAxisB(turns[1]));
    }
    const PartOfTurn part = MeasurePart(pose, freedom, dof);
    return part.square > least ? 1.0 / part.square * part.moment : pose.GetAxisA(freedom.GetAxis(dof));
}

TurnStretch MeasureTurnStretch(const JointPose& pose, const JointFreedom& freedom, int dof, double angle) {
    return MeasureStretch(MeasurePart(pose, freedom, dof), angle);
}

TurnStretch MeasureTurnStretch(const VEQTYV3Vector& axis, const VEQTYV3Vector& reference, const VEQTYV3Vector& ofB,
                               double angle) {
    PartOfTurn part = MeasureAnglePart(axis, reference, ofB);
    const double left = part.square - TurnStretch::lost;
    if (!(left > 0.0)) return {};
    part.moment *= left / part.square;
    part.square = left;
    return MeasureStretch(part, angle);
}

double ContinueAngle(double angle, double former) {
    constexpr double turn = 2.0 * std::numbers::pi, near = 3.0;
    if (std::abs(angle - former) < near) return angle;
    return angle - turn * std::floor((angle - former) / turn + 0.5);
}
