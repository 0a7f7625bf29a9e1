/*
 * Host side of a rigid joint, which adds only a starting anchor point to the common joint.
 */
#include <TYVDynamics/TYVDynJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/VEQDynRigidJoint.h"

TYVDynRigidJoint* TYVDynFactory::CreateRigidJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynRigidJoint>(MakeJoint<VEQDynRigidJoint>(*this, a, b));
}

TYVDynRigidJoint::TYVDynRigidJoint(VEQDynRigidJoint& implementation, TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {
    // The anchor starts halfway between the centres of mass: centres at (0, 0, 0) and (4, 0, 0)
    // give (2, 0, 0). Both are already in implementation units, so no conversion is made.
    const VEQTYV3Vector centerA = implementation.GetBodyA().GetState().comPosition;
    const VEQTYV3Vector centerB = implementation.GetBodyB().GetState().comPosition;
    implementation.SetAnchorPoint(0.5 * (centerA + centerB));
}

VEQDynRigidJoint& TYVDynRigidJoint::GetTYVDynRigidJointImpl() const {
    return static_cast<VEQDynRigidJoint&>(*GetImplementation());
}
