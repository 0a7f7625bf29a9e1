/*
 * Turns a computed mobility between two bodies into a joint made by the host's factory, then hands
 * it back as the solver's own object, placed and aligned.
 */
#include "Driver/EquivalentJoint.h"

#include <TYVDynamics/TYVDynCylindricalJoint.h>
#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynHingeJoint.h>
#include <TYVDynamics/TYVDynPhysical.h>
#include <TYVDynamics/TYVDynPlanarJoint.h>
#include <TYVDynamics/TYVDynSliderJoint.h>

#include "Driver/RelativeMobility.h"

VEQDynPublicRef<VEQDynJoint> MakeEquivalentJoint(TYVDynFactory& factory, VEQDynPhysical& a, VEQDynPhysical& b,
                                                 const RelativeMobility& mobility) {
    auto *hostA = static_cast<TYVDynPhysical*>(a.GetPublicObject()),
         *hostB = static_cast<TYVDynPhysical*>(b.GetPublicObject());
    TYVDynJoint* joint = nullptr;
    switch (mobility.joint) {
        case eHinge:
            joint = factory.CreateHingeJoint(hostA, hostB);
            break;
        case eSlider:
            joint = factory.CreateSliderJoint(hostA, hostB);
            break;
        case eRigid:
            joint = factory.CreateRigidJoint(hostA, hostB);
            break;
        case ePlanar:
            joint = factory.CreatePlanarJoint(hostA, hostB);
            break;
        case eCylindrical:
            joint = factory.CreateCylindricalJoint(hostA, hostB);
            break;
        default:
            break;
    }
    if (!joint) return {};
    // The reference is taken before the factory releases the joint, so there is still a joint to
    // take hold of.
    VEQDynPublicRef<VEQDynJoint> made(&joint->GetTYVDynJointImpl());
    factory.Release(joint);
    // A rigid joint leaves no motion, so it gets neither point nor axis.
    if (mobility.joint == eRigid) return made;
    made->SetAnchorPoint(mobility.point);
    // An axis of rotation goes before a direction. Without axes, directions[0] is read unchecked,
    // so a mobility that is not rigid must bring at least one of the two.
    made->SetAxis(mobility.axes.empty() ? mobility.directions[0] : mobility.axes[0]);
    return made;
}
