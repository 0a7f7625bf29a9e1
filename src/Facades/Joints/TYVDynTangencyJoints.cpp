/*
 * Puts public facades over the engine's tangency joints between planes, cylinders, cones and
 * circles. Creation goes through MakeJoint and Publish, and each facade then finds its
 * implementation again by a cast to the class it was built with. The facades differ in their base
 * classes, which decide what else a host can call on them; the few methods at the end cover what
 * is particular to one kind of joint.
 */
#include <TYVDynamics/TYVDynTangencyJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Geometric/TangencyJoints.h"

TYVDynPlaneCylinderTangencyJoint* TYVDynFactory::CreatePlaneCylinderTangencyJoint(TYVDynPhysical* a,
                                                                                  TYVDynPhysical* b) {
    // The implementation class given here must be the one that the facade's accessor casts to,
    // since that cast is not checked.
    return Publish<TYVDynPlaneCylinderTangencyJoint>(MakeJoint<VEQDynPlaneCylinderTangencyJoint>(*this, a, b));
}
TYVDynConeCircleTangencyJoint* TYVDynFactory::CreateConeCircleTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynConeCircleTangencyJoint>(MakeJoint<VEQDynConeCircleTangencyJoint>(*this, a, b));
}
TYVDynCylinderCylinderTangencyJoint* TYVDynFactory::CreateCylinderCylinderTangencyJoint(TYVDynPhysical* a,
                                                                                        TYVDynPhysical* b) {
    return Publish<TYVDynCylinderCylinderTangencyJoint>(MakeJoint<VEQDynCylinderCylinderTangencyJoint>(*this, a, b));
}
TYVDynConeConeTangencyJoint* TYVDynFactory::CreateConeConeTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynConeConeTangencyJoint>(MakeJoint<VEQDynConeConeTangencyJoint>(*this, a, b));
}

// Contact between these two shapes is served by the two-point base, while the joints with a cone
// derive from the plain geometric one.
TYVDynPlaneCylinderTangencyJoint::TYVDynPlaneCylinderTangencyJoint(VEQDynPlaneCylinderTangencyJoint& implementation,
                                                                   TYVDynFactory& factory)
    : TYVDynTwoPointJoint(implementation, factory) {}
VEQDynPlaneCylinderTangencyJoint& TYVDynPlaneCylinderTangencyJoint::GetTYVDynPlaneCylinderTangencyJointImpl() const {
    return static_cast<VEQDynPlaneCylinderTangencyJoint&>(*GetImplementation());
}

TYVDynConeCircleTangencyJoint::TYVDynConeCircleTangencyJoint(VEQDynConeCircleTangencyJoint& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynGeometricJoint(implementation, factory) {}
VEQDynConeCircleTangencyJoint& TYVDynConeCircleTangencyJoint::GetTYVDynConeCircleTangencyJointImpl() const {
    return static_cast<VEQDynConeCircleTangencyJoint&>(*GetImplementation());
}

// The bases are stacked: the two-line layer is a template put on top of the two-point joint, so
// this facade offers the methods of both.
TYVDynCylinderCylinderTangencyJoint::TYVDynCylinderCylinderTangencyJoint(
    VEQDynCylinderCylinderTangencyJoint& implementation, TYVDynFactory& factory)
    : TYVDynTwoLineJoint<TYVDynTwoPointJoint>(implementation, factory) {}
VEQDynCylinderCylinderTangencyJoint& TYVDynCylinderCylinderTangencyJoint::GetTYVDynCylinderCylinderTangencyJointImpl()
    const {
    return static_cast<VEQDynCylinderCylinderTangencyJoint&>(*GetImplementation());
}

TYVDynConeConeTangencyJoint::TYVDynConeConeTangencyJoint(VEQDynConeConeTangencyJoint& implementation,
                                                         TYVDynFactory& factory)
    : TYVDynGeometricJoint(implementation, factory) {}
VEQDynConeConeTangencyJoint& TYVDynConeConeTangencyJoint::GetTYVDynConeConeTangencyJointImpl() const {
    return static_cast<VEQDynConeConeTangencyJoint&>(*GetImplementation());
}

// The second direction is the implementation's generatrix, read at the time of the call and
// written to the three outputs.
void TYVDynConeCircleTangencyJoint::GetSecondDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynConeCircleTangencyJointImpl().GetGeneratrix(), x, y, z);
}

// Only true reaches the implementation, whose method takes no argument; false leaves the joint as
// it is.
void TYVDynConeConeTangencyJoint::SetInternalTangency(bool internal) {
    if (internal) GetTYVDynConeConeTangencyJointImpl().SetInternalTangency();
}

// The flag is passed on both ways, so the constraint can be switched on and off again.
void TYVDynCylinderCylinderTangencyJoint::SetAxisAngleConstraint(bool on) {
    GetTYVDynCylinderCylinderTangencyJointImpl().KeepAxisAngle(on);
}
