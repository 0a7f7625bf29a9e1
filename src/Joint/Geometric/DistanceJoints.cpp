/*
 * Holds a distance or an angle between elements of two bodies by planning chains of elementary
 * joints that leave every move but those that would change it. The value is not an input: it is
 * whatever the bodies have when the chain is planned. Positions where axes coincide get a chain of
 * their own with fewer freedoms, since two joints would otherwise allow the same move.
 */
#include "Joint/Geometric/DistanceJoints.h"

#include <algorithm>
#include <cmath>
#include <numbers>

JointChain VEQDynPointPointDistanceJoint::PlanChain() const {
    const VEQTYV3Point p = GetPoint(ePointOfA), q = GetPoint(ePointOfB);
    // Without a length the rod has no direction, and a ball joint already holds the distance of 0.
    if (IsSamePoint(p, q)) return JointChain(eBodyA).Swivel(p).End(eBodyB);
    // A rod with a cross joint at either end, that turns about itself.
    const Axes rod = MakeAxesAlong(q - p);
    // Five turns leave only the length fixed. Each bend stands between two turns at right angles:
    // at p, bending by a right angle about w would bring the rod onto u, and one freedom would be
    // lost.
    return JointChain(eBodyA)
        .Turn(p, rod.u)
        .Bend(p, rod.w)
        .Turn(p, rod.along)
        .Bend(q, rod.u)
        .Turn(q, rod.w)
        .End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointPointDistanceJoint::Measure() const {
    return {.length = (GetPoint(ePointOfB) - GetPoint(ePointOfA)).Norm()};
}

void VEQDynPointPointDistanceJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    position[0] = ComputeDistance();
}

JointChain VEQDynPointLineDistanceJoint::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA), ofLine = GetPoint(ePointOfB);
    const VEQTYV3Vector line = GetDirection(eDirectionOfB);
    // The foot is right only for a unit direction: with a line along z through the origin, the
    // point (3, 0, 5) has its foot at (0, 0, 5).
    const VEQTYV3Point foot = ofLine + Dot(point - ofLine, line) * line;
    // Around the line the point goes only where it has a distance.
    if (IsSamePoint(point, foot)) return JointChain(eBodyA).Swivel(point).Slide(foot, line).End(eBodyB);
    return JointChain(eBodyA).Swivel(point).TurnAndSlide(ofLine, line).End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointLineDistanceJoint::Measure() const {
    return {.length = GetPoint(ePointOfA).DistanceToLine(GetPoint(ePointOfB), GetDirection(eDirectionOfB))};
}

void VEQDynPointLineDistanceJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    position[0] = ComputeDistance();
}

// Four freedoms: sliding along the line needs no joint, as the slides in the plane cover it.
JointChain VEQDynPlaneLineDistanceJoint::PlanChain() const {
    const VEQTYV3Point ofPlane = GetPoint(ePointOfA);
    const Axes plane = MakeAxesAlong(GetDirection(eDirectionOfA));
    return JointChain(eBodyA)
        .Slide(ofPlane, plane.u)
        .Slide(ofPlane, plane.w)
        .Turn(ofPlane, plane.along)
        .Turn(GetPoint(ePointOfB), GetDirection(eDirectionOfB))
        .End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPlaneLineDistanceJoint::Measure() const {
    return {.length = std::abs(Dot(GetPoint(ePointOfB) - GetPoint(ePointOfA), GetDirection(eDirectionOfA)))};
}

// Three slides and a turn about either line leave only the angle fixed. Parallel lines get one
// turn, as the second would repeat the first.
JointChain VEQDynLineLineAngleJoint::PlanChain() const {
    const VEQTYV3Point p = GetPoint(ePointOfA);
    const VEQTYV3Vector line = GetDirection(eDirectionOfA);
    const LinePair lines = GetLines();
    JointChain chain = JointChain(eBodyA).TurnAndSlide(p, line).Slide(p, lines.across).Slide(p, lines.normal);
    if (lines.areParallel) return chain.End(eBodyB);
    return chain.Turn(GetPoint(ePointOfB), GetDirection(eDirectionOfB)).End(eBodyB);
}

VEQTYV3Vector VEQDynLineLineAngleJoint2D::GetAcross() const {
    // For a line along x this is (0, -1, 0).
    return MakeAxesAlong(Cross(GetDirection(eDirectionOfA), VEQTYV3Vector(0.0, 0.0, 1.0))).along;
}

// Without any turn in the chain the angle cannot change; the angle that was set plays no part
// here.
JointChain VEQDynLineLineAngleJoint2D::PlanChain() const {
    return JointChain(eBodyA)
        .Slide(GetPoint(ePointOfA), GetDirection(eDirectionOfA))
        .Slide(GetPoint(ePointOfB), GetAcross())
        .End(eBodyB);
}

void VEQDynLineLineAngleJoint2D::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    // Without a sign: set to 0.5 and measured as 0.2, it gives 0.3. Set to 0 and measured as pi,
    // it gives 0.
    const double difference = std::abs(angle_ - ComputeAngle());
    position[3] = std::abs(difference - std::numbers::pi) < 1e-10 ? 0.0 : difference;  // the line has no sense
}
