/*
 * Keeps a point of body A on a plane, line, circle, sphere or cone of body B by planning chains of
 * elementary joints that leave just the moves the element allows. Each plan starts from where
 * points and directions stand at the moment, so radii and cone angles follow from the anchors and
 * axes. The measures use the same points and directions, not the chain.
 */
#include "Joint/Geometric/CoincidenceJoints.h"

#include <TYVDynamics/TYVDynObject.h>

#include "Frame/UnitScaling.h"

namespace {

const VEQTYV3Vector upright(0.0, 0.0, 1.0);  // across the plane of planar mechanisms

}  // namespace

// Two slides and a ball joint leave five freedoms; only the move along the normal is barred.
JointChain VEQDynPointPlaneCoincidenceJoint::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA);
    const Axes plane = MakeAxesAlong(GetDirection(eDirectionOfB));
    return JointChain(eBodyB).Slide(point, plane.u).Slide(point, plane.w).Swivel(point).End(eBodyA);
}

VEQDynGeometricJoint::Measures VEQDynPointPlaneCoincidenceJoint::Measure() const {
    // Signed: negative where the point lies against the direction of B.
    return {.length = Dot(GetPoint(ePointOfA) - GetEndOnB(), GetDirection(eDirectionOfB))};
}

JointChain VEQDynPointLineCoincidenceJoint::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA);
    return JointChain(eBodyA).Swivel(point).Slide(point, GetDirection(eDirectionOfB)).End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointLineCoincidenceJoint::Measure() const {
    return {.length = GetPoint(ePointOfA).DistanceToLine(GetEndOnB(), GetDirection(eDirectionOfB))};
}

JointChain VEQDynPointCircleCoincidenceJoint::PlanChain() const {
    return JointChain(eBodyA)
        .Swivel(GetPoint(ePointOfA))
        .Turn(GetPoint(ePointOfB), GetDirection(eDirectionOfB))
        .End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointCircleCoincidenceJoint::Measure() const {
    // The radius itself, not a deviation from it: 3 for a point 3 away from the centre.
    return {.length = (GetPoint(ePointOfA) - GetPoint(ePointOfB)).Norm()};
}

JointChain VEQDynPointSphereCoincidenceJoint::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA), center = GetPoint(ePointOfB);
    const Axes across = MakeAxesAlong(point - center);
    // Bent by a right angle about w, the point would lie on the axis of the first turn, which
    // could then no longer move it; hence the bend.
    return JointChain(eBodyB).Turn(center, across.u).Bend(center, across.w).Swivel(point).End(eBodyA);
}

VEQDynGeometricJoint::Measures VEQDynPointSphereCoincidenceJoint::Measure() const {
    return {.length = (GetPoint(ePointOfA) - GetPoint(ePointOfB)).Norm()};
}

JointChain VEQDynPointConeCoincidenceJoint::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA), apex = GetPoint(ePointOfB);
    const VEQTYV3Vector axis = GetDirection(eDirectionOfB), side = point - apex;
    const double length = side.Norm();
    const double clearance = GetPublicObject() ? ToImplDistance(*GetPublicObject()->GetTYVDynFactory(), 0.1) : 0.1;
    // The slide runs from the point towards the apex: with a length of 2 and a clearance of 0.1 it
    // ends after 1.9. A point already within the clearance may go the whole length, as the
    // difference would not be positive.
    return JointChain(eBodyA)
        .Swivel(point)
        .Slide(point, MakeAxesAlong(side).along)
        .UpTo(length > clearance ? length - clearance : length)
        .Turn(apex + Dot(side, axis) * axis, axis)
        .End(eBodyB);
}

// One turn about the upright replaces the ball joint, so that A stays in the xy plane.
JointChain VEQDynPointLineCoincidenceJoint2D::PlanChain() const {
    const VEQTYV3Point point = GetPoint(ePointOfA);
    return JointChain(eBodyA).Turn(point, upright).Slide(point, GetDirection(eDirectionOfB)).End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointLineCoincidenceJoint2D::Measure() const {
    return {.length = GetPoint(ePointOfA).DistanceToLine(GetEndOnB(), GetDirection(eDirectionOfB))};
}

JointChain VEQDynPointCircleCoincidenceJoint2D::PlanChain() const {
    return JointChain(eBodyA).Turn(GetPoint(ePointOfA), upright).Turn(GetPoint(ePointOfB), upright).End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPointCircleCoincidenceJoint2D::Measure() const {
    return {.length = (GetPoint(ePointOfA) - GetPoint(ePointOfB)).Norm()};
}
