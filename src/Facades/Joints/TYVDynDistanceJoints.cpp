/*
 * Gives the host joints that govern the distance or the angle between points, lines and planes of
 * two bodies. The factory methods all follow one path: MakeJoint creates the implementation for
 * the two bodies and Publish puts the matching facade over it. What the facades share comes from
 * their base classes, so most of them add little more than a constructor and a typed way to their
 * implementation. A measured distance is converted to the host's length unit, while angles and
 * directions are passed on unchanged.
 */
#include <TYVDynamics/TYVDynDistanceJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Geometric/DistanceJoints.h"

TYVDynPointPointDistanceJoint* TYVDynFactory::CreatePointPointDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                            bool /*useCurrentDistance*/) {
    return Publish<TYVDynPointPointDistanceJoint>(MakeJoint<VEQDynPointPointDistanceJoint>(*this, a, b));
}
TYVDynPointLineDistanceJoint* TYVDynFactory::CreatePointLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                          bool /*useCurrentDistance*/) {
    return Publish<TYVDynPointLineDistanceJoint>(MakeJoint<VEQDynPointLineDistanceJoint>(*this, a, b));
}
TYVDynPlaneLineDistanceJoint* TYVDynFactory::CreatePlaneLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                          bool /*useCurrentDistance*/) {
    return Publish<TYVDynPlaneLineDistanceJoint>(MakeJoint<VEQDynPlaneLineDistanceJoint>(*this, a, b));
}
TYVDynLineLineDistanceJoint* TYVDynFactory::CreateLineLineDistanceJoint(TYVDynPhysical* a, TYVDynPhysical* b,
                                                                        bool /*useCurrentDistance*/) {
    return Publish<TYVDynLineLineDistanceJoint>(MakeJoint<VEQDynLineLineDistanceJoint>(*this, a, b));
}
TYVDynLineLineAngleJoint* TYVDynFactory::CreateLineLineAngleJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynLineLineAngleJoint>(MakeJoint<VEQDynLineLineAngleJoint>(*this, a, b));
}
TYVDynLineLineAngleJoint2D* TYVDynFactory::CreateLineLineAngleJoint2D(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynLineLineAngleJoint2D>(MakeJoint<VEQDynLineLineAngleJoint2D>(*this, a, b));
}

// The constructor's parameter type ties this facade to its implementation type, and the accessor
// below relies on that. The same holds for each pair that follows.
TYVDynPointPointDistanceJoint::TYVDynPointPointDistanceJoint(VEQDynPointPointDistanceJoint& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynDistanceJoint(implementation, factory) {}
// An unchecked downcast, valid only as long as the facade was built over a
// VEQDynPointPointDistanceJoint.
VEQDynPointPointDistanceJoint& TYVDynPointPointDistanceJoint::GetTYVDynPointPointDistanceJointImpl() const {
    return static_cast<VEQDynPointPointDistanceJoint&>(*GetImplementation());
}

TYVDynPointLineDistanceJoint::TYVDynPointLineDistanceJoint(VEQDynPointLineDistanceJoint& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynDistanceJoint(implementation, factory) {}
VEQDynPointLineDistanceJoint& TYVDynPointLineDistanceJoint::GetTYVDynPointLineDistanceJointImpl() const {
    return static_cast<VEQDynPointLineDistanceJoint&>(*GetImplementation());
}

TYVDynPlaneLineDistanceJoint::TYVDynPlaneLineDistanceJoint(VEQDynPlaneLineDistanceJoint& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynDistanceJoint(implementation, factory) {}
VEQDynPlaneLineDistanceJoint& TYVDynPlaneLineDistanceJoint::GetTYVDynPlaneLineDistanceJointImpl() const {
    return static_cast<VEQDynPlaneLineDistanceJoint&>(*GetImplementation());
}

// TYVDynTwoLineJoint is a template over the base it extends. Here that is TYVDynDistanceJoint, so
// the joint has ComputeDistance besides what the template adds for two lines.
TYVDynLineLineDistanceJoint::TYVDynLineLineDistanceJoint(VEQDynLineLineDistanceJoint& implementation,
                                                         TYVDynFactory& factory)
    : TYVDynTwoLineJoint<TYVDynDistanceJoint>(implementation, factory) {}
VEQDynLineLineDistanceJoint& TYVDynLineLineDistanceJoint::GetTYVDynLineLineDistanceJointImpl() const {
    return static_cast<VEQDynLineLineDistanceJoint&>(*GetImplementation());
}

// Uses the same template as the line-line distance joint but over TYVDynTwoPointJoint, because
// this joint deals with an angle. A distance base would bring in ComputeDistance and its cast to
// VEQDynDistanceJoint.
TYVDynLineLineAngleJoint::TYVDynLineLineAngleJoint(VEQDynLineLineAngleJoint& implementation, TYVDynFactory& factory)
    : TYVDynTwoLineJoint<TYVDynTwoPointJoint>(implementation, factory) {}
VEQDynLineLineAngleJoint& TYVDynLineLineAngleJoint::GetTYVDynLineLineAngleJointImpl() const {
    return static_cast<VEQDynLineLineAngleJoint&>(*GetImplementation());
}

// Builds on TYVDynTwoPointJoint directly, without the two-line template that the other angle joint
// uses.
TYVDynLineLineAngleJoint2D::TYVDynLineLineAngleJoint2D(VEQDynLineLineAngleJoint2D& implementation,
                                                       TYVDynFactory& factory)
    : TYVDynTwoPointJoint(implementation, factory) {}
VEQDynLineLineAngleJoint2D& TYVDynLineLineAngleJoint2D::GetTYVDynLineLineAngleJoint2DImpl() const {
    return static_cast<VEQDynLineLineAngleJoint2D&>(*GetImplementation());
}

// One method serves all facades derived from TYVDynDistanceJoint. Their implementations must
// derive from VEQDynDistanceJoint, since the cast is not checked. The distance is computed at the
// call and then converted: if one host unit were 0.01 inside, an inner distance of 0.25 would be
// returned as 25.
double TYVDynDistanceJoint::ComputeDistance() const {
    return FromImplDistance(*GetTYVDynFactory(),
                            static_cast<const VEQDynDistanceJoint&>(GetTYVDynJointImpl()).ComputeDistance());
}

// The second direction is what the implementation calls across. It is a direction, so no length
// conversion applies.
void TYVDynLineLineAngleJoint2D::GetSecondDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynLineLineAngleJoint2DImpl().GetAcross(), x, y, z);
}

// The angle is computed at the call and written through the pointer, which must not be null. An
// angle does not depend on the length unit, so it needs no conversion.
void TYVDynLineLineAngleJoint2D::ComputeAngle(double* angle) const {
    *angle = GetTYVDynLineLineAngleJoint2DImpl().ComputeAngle();
}

void TYVDynLineLineAngleJoint2D::SetAngle(double angle) {
    // A refused angle leaves the former one in place. Infinity is refused too, as the argument is
    // not wrapped in OrInfinite.
    if (RefuseBadNumbers(*this, angle)) return;
    GetTYVDynLineLineAngleJoint2DImpl().SetAngle(angle);
}
