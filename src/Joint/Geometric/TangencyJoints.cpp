/*
 * Plans the chains of elementary joints for four kinds of rolling contact, and measures the
 * lengths and angles that tell whether a contact still holds. A plan reads the elements in the
 * world as the bodies stand, and leads step by step from body A to body B. The base class builds
 * the joints from it and then calls Measure to record the relation. Both switches plan again at
 * once, so the bodies' present placement becomes the new relation.
 */
#include "Joint/Geometric/TangencyJoints.h"

JointChain VEQDynPlaneCylinderTangencyJoint::PlanChain() const {
    const VEQTYV3Point ofPlane = GetPoint(ePointOfA);
    const VEQTYV3Vector normal = GetDirection(eDirectionOfA), axis = GetDirection(eDirectionOfB);
    const VEQTYV3Vector way = Cross(normal, axis);
    constexpr double upright = 1e-3;
    // Both directions have unit length, so the norm is the sine of their angle. Up to 0.001 it
    // gives no usable slide axis, and two axes in the plane serve instead.
    if (!(way.Norm() > upright)) {  // it stands on the plane
        const Axes plane = MakeAxesAlong(normal);
        return JointChain(eBodyA)
            .Slide(ofPlane, plane.u)
            .Slide(ofPlane, plane.w)
            .Turn(GetPoint(ePointOfB), axis)
            .End(eBodyB);
    }
    return JointChain(eBodyA)
        .Turn(ofPlane, normal)
        .Slide(ofPlane, way)
        .TurnAndSlide(GetPoint(ePointOfB), axis)
        .End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynPlaneCylinderTangencyJoint::Measure() const {
    return {.length = Dot(GetPoint(ePointOfB) - GetPoint(ePointOfA), GetDirection(eDirectionOfA))};
}

void VEQDynCylinderCylinderTangencyJoint::KeepAxisAngle(bool keep) {
    keepsAngle_ = keep;
    UpdateInternalJoints();
}

JointChain VEQDynCylinderCylinderTangencyJoint::PlanChain() const {
    if (!keepsAngle_) return PlanLineDistance();
    const VEQTYV3Vector axis = GetDirection(eDirectionOfA);
    JointChain chain = JointChain(eBodyA).TurnAndSlide(GetPoint(ePointOfA), axis);
    // One cylindrical joint is enough for a common axis. Between parallel axes a second slide
    // would repeat the first.
    if (GetLines().areOne) return chain.End(eBodyB);
    if (GetLines().areParallel) return chain.Turn(GetPoint(ePointOfB), axis).End(eBodyB);
    return chain.TurnAndSlide(GetPoint(ePointOfB), GetDirection(eDirectionOfB)).End(eBodyB);
}

VEQDynGeometricJoint::Measures VEQDynCylinderCylinderTangencyJoint::Measure() const {
    // A free angle counts as 0 both then and now, so it shows no error.
    return {MeasureLineDistance(), keepsAngle_ ? MeasureAxisAngle() : 0.0};
}

VEQTYV3Vector VEQDynConeCircleTangencyJoint::GetGeneratrix() const {
    return MakeAxesAlong(GetPoint(eSecondPointOfA) - GetPoint(ePointOfA)).along;
}

JointChain VEQDynConeCircleTangencyJoint::PlanChain() const {
    const VEQTYV3Point apex = GetPoint(ePointOfA), center = GetPoint(ePointOfB);
    const VEQTYV3Vector axis = GetDirection(eDirectionOfA);
    // The first hinge sits at the foot of the centre on the cone's axis: apex at the origin, axis
    // z and centre (1, 0, 5) give (0, 0, 5).
    return JointChain(eBodyA)
        .Turn(apex + Dot(center - apex, axis) * axis, axis)
        .Slide(GetPoint(eSecondPointOfA), GetGeneratrix())
        .Turn(center, GetDirection(eDirectionOfB))
        .End(eBodyB);
}

void VEQDynConeConeTangencyJoint::SetInternalTangency() {
    isInternal_ = true;
    UpdateInternalJoints();
}

JointChain VEQDynConeConeTangencyJoint::PlanChain() const {
    const VEQTYV3Point apexA = GetPoint(ePointOfA), apexB = GetPoint(ePointOfB);
    JointChain chain = JointChain(eBodyA).Turn(apexA, GetDirection(eDirectionOfA));
    if (!isInternal_) {
        constexpr double clearance = 0.1;  // in implementation units
        const double length = (apexA - apexB).Norm();
        if (IsSamePoint(apexA, apexB)) {
            chain.Slide(apexA, GetDirection(eSecondDirectionOfA));
        } else {
            // The way leads from B's apex to A's, so the limit stops the slide short of their
            // meeting: 4.9 for a length of 5, but the whole length if that is 0.1 or less.
            chain.Slide(apexA, apexA - apexB).UpTo(length > clearance ? length - clearance : length);
        }
    }
    return chain.Turn(apexB, GetDirection(eDirectionOfB)).End(eBodyB);
}

/// The axes keep their angles with the line between the apexes, too.
VEQDynGeometricJoint::Measures VEQDynConeConeTangencyJoint::Measure() const {
    const VEQTYV3Vector way = GetPoint(ePointOfA) - GetPoint(ePointOfB);
    // Outside each other, the cones slide along this line, so its length is free and counts as 0.
    Measures measures{.length = isInternal_ ? way.Norm() : 0.0, .angle = MeasureAxisAngle()};
    if (IsSamePoint(way, {})) return measures;
    measures.tiltOfA = GetDirection(eDirectionOfA).AngleTo(way);
    measures.tiltOfB = GetDirection(eDirectionOfB).AngleTo(way);
    return measures;
}
