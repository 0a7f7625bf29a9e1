/*
 * Takes a snapshot of both joint frames in the world and measures from it how far B has turned in
 * A. The angles come from projections of frame axes, and the slopes tell how they change with B's
 * turning relative to A. A single angle cannot tell whole turns apart, so `ContinueAngle` needs
 * the former value to count on.
 */
#include "Joint/JointPose.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Joint/TurnStretch.h"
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
    // A fixed body is not asked for its velocity: the twist keeps its initial value.
    if (!a.IsFixed()) velocityA = a.GetVelocity();
    if (!b.IsFixed()) velocityB = b.GetVelocity();
}

namespace {

/// Where an axis of B stands across an axis of A, from A's next axis on.
double MeasureAngle(const JointPose& pose, int axis) {
    const int next = (axis + 1) % 3, last = (axis + 2) % 3;
    // B's next axis is projected on A's other two. Turned by 30° about z, B's x axis gives
    // atan2(0.5, 0.87), which is 30°.
    return std::atan2(Dot(pose.GetAxisA(last), pose.GetAxisB(next)), Dot(pose.GetAxisA(next), pose.GetAxisB(next)));
}

}  // namespace

double MeasureTwist(const JointPose& pose, const VEQTYV3Vector& axis) {
    VEQTYVQuaternion q;
    q.ImportMatrix(pose.axesB * pose.axesA.Transpose());
    // Both arguments are sine and cosine of half the twist, scaled alike, hence the factor 2.
    return 2.0 * std::atan2(Dot(q.GetVectorPart(), axis), q.w);
}

double MeasureTurn(const JointPose& pose, const JointFreedom& freedom, int dof) {
    if (!freedom.IsFree(dof)) return 0.0;
    const std::span<const int> turns = freedom.GetTurns();
    const int axis = freedom.GetAxis(dof);
    if (turns.size() != 2) return MeasureAngle(pose, axis);
    // The first turn takes the second axis along, and that one leaves it alone.
    const VEQTYV3Vector carried = pose.GetAxisB(turns[1]);
    if (axis == turns[0]) {
        const VEQTYV3Vector start = pose.GetAxisA(turns[1]);
        // The cross product is the start turned on by a quarter. With turns about z and then x, a
        // quarter turn about z brings the carried axis to y, which gives atan2(1, 0).
        return std::atan2(Dot(carried, Cross(pose.GetAxisA(axis), start)), Dot(carried, start));
    }
    const VEQTYV3Vector start = pose.GetAxisA(turns[0]), now = pose.GetAxisB(turns[0]);
    return std::atan2(Dot(now, Cross(carried, start)), Dot(now, start));
}

VEQTYV3Vector MeasureTurnSlope(const JointPose& pose, const JointFreedom& freedom, int dof) {
    const std::span<const int> turns = freedom.GetTurns();
    if (freedom.IsFree(dof) || turns.size() != 2) return pose.GetAxis(freedom, dof);
    // What is held between two turns is across both.
    const double sign = (turns[0] + 1) % 3 == turns[1] ? 1.0 : -1.0;
    // The sign makes the slope point along the held axis whichever turn comes first: z × x is y,
    // but x × z is −y.
    return sign * Cross(pose.GetAxisA(turns[0]), pose.GetAxisB(turns[1]));
}

/// That is the angle of a point in a plane.
TurnStretch MeasureTurnStretch(const VEQTYV3Vector& axis, const VEQTYV3Vector& reference, const VEQTYV3Vector& ofB,
                               double angle) {
    // The angle's slope is the first cross product divided by x² + y², which vanishes when B's
    // direction is square to the plane. So numerator, squared length and the latter's own slope
    // are handed over separately.
    const double x = Dot(axis, ofB), y = Dot(reference, ofB);
    return TurnStretch::Fade(x * x + y * y, Cross(ofB, x * reference - y * axis),
                             2.0 * Cross(ofB, x * axis + y * reference), angle);
}

double ContinueAngle(double angle, double former) {
    constexpr double turn = 2.0 * std::numbers::pi, near = 3.0;
    if (std::abs(angle - former) < near) return angle;
    // Takes off the nearest number of whole turns. From 3.1 to −3.1 the quotient rounds to −1, and
    // the result is 3.18.
    return angle - turn * std::floor((angle - former) / turn + 0.5);
}
