/*
 * Puts public facades over the engine's symmetry joints: points, lines and axes in space, and
 * points, lines and circles in 2D. A factory method has MakeJoint build the implementation from
 * the two bodies and hands the result to Publish, which yields the public type. The facades add no
 * state of their own here; their typed accessors cast the implementation pointer kept by the base
 * class back to the class the factory method chose. Setting and reading the reference body is
 * written once, in the common base TYVDynSymmetryJoint.
 */
#include <TYVDynamics/TYVDynSymmetryJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Geometric/SymmetryJoints.h"

// The two template arguments belong together: the class named for MakeJoint is the one that
// GetTYVDynPointPointSymmetryJointImpl later casts to without a check. The same holds for the
// other pairs below.
TYVDynPointPointSymmetryJoint* TYVDynFactory::CreatePointPointSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointPointSymmetryJoint>(MakeJoint<VEQDynPointPointSymmetryJoint>(*this, a, b));
}
TYVDynLineLineSymmetryJoint* TYVDynFactory::CreateLineLineSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynLineLineSymmetryJoint>(MakeJoint<VEQDynLineLineSymmetryJoint>(*this, a, b));
}
TYVDynAxisAxisSymmetryJoint* TYVDynFactory::CreateAxisAxisSymmetryJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynAxisAxisSymmetryJoint>(MakeJoint<VEQDynAxisAxisSymmetryJoint>(*this, a, b));
}
// The 2D joints are separate pairs of classes, not a mode of the 3D ones, so a change to the 3D
// pair has to be carried over by hand.
TYVDynLineLineSymmetryJoint2D* TYVDynFactory::CreateLineLineSymmetryJoint2D(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynLineLineSymmetryJoint2D>(MakeJoint<VEQDynLineLineSymmetryJoint2D>(*this, a, b));
}
TYVDynCircleCircleSymmetryJoint2D* TYVDynFactory::CreateCircleCircleSymmetryJoint2D(TYVDynPhysical* a,
                                                                                    TYVDynPhysical* b) {
    return Publish<TYVDynCircleCircleSymmetryJoint2D>(MakeJoint<VEQDynCircleCircleSymmetryJoint2D>(*this, a, b));
}
TYVDynPointPointSymmetryJoint2D* TYVDynFactory::CreatePointPointSymmetryJoint2D(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointPointSymmetryJoint2D>(MakeJoint<VEQDynPointPointSymmetryJoint2D>(*this, a, b));
}

// Asking for the exact implementation class lets the compiler refuse a mismatched pair, which the
// cast in the accessor could not notice at run time.
TYVDynPointPointSymmetryJoint::TYVDynPointPointSymmetryJoint(VEQDynPointPointSymmetryJoint& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
// The method is const but gives out a mutable reference: a const facade does not make its
// implementation const. There must be an implementation, as the pointer is dereferenced unchecked.
VEQDynPointPointSymmetryJoint& TYVDynPointPointSymmetryJoint::GetTYVDynPointPointSymmetryJointImpl() const {
    return static_cast<VEQDynPointPointSymmetryJoint&>(*GetImplementation());
}

TYVDynLineLineSymmetryJoint::TYVDynLineLineSymmetryJoint(VEQDynLineLineSymmetryJoint& implementation,
                                                         TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
VEQDynLineLineSymmetryJoint& TYVDynLineLineSymmetryJoint::GetTYVDynLineLineSymmetryJointImpl() const {
    return static_cast<VEQDynLineLineSymmetryJoint&>(*GetImplementation());
}

TYVDynAxisAxisSymmetryJoint::TYVDynAxisAxisSymmetryJoint(VEQDynAxisAxisSymmetryJoint& implementation,
                                                         TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
VEQDynAxisAxisSymmetryJoint& TYVDynAxisAxisSymmetryJoint::GetTYVDynAxisAxisSymmetryJointImpl() const {
    return static_cast<VEQDynAxisAxisSymmetryJoint&>(*GetImplementation());
}

TYVDynLineLineSymmetryJoint2D::TYVDynLineLineSymmetryJoint2D(VEQDynLineLineSymmetryJoint2D& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
VEQDynLineLineSymmetryJoint2D& TYVDynLineLineSymmetryJoint2D::GetTYVDynLineLineSymmetryJoint2DImpl() const {
    return static_cast<VEQDynLineLineSymmetryJoint2D&>(*GetImplementation());
}

TYVDynCircleCircleSymmetryJoint2D::TYVDynCircleCircleSymmetryJoint2D(VEQDynCircleCircleSymmetryJoint2D& implementation,
                                                                     TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
VEQDynCircleCircleSymmetryJoint2D& TYVDynCircleCircleSymmetryJoint2D::GetTYVDynCircleCircleSymmetryJoint2DImpl() const {
    return static_cast<VEQDynCircleCircleSymmetryJoint2D&>(*GetImplementation());
}

TYVDynPointPointSymmetryJoint2D::TYVDynPointPointSymmetryJoint2D(VEQDynPointPointSymmetryJoint2D& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynSymmetryJoint(implementation, factory) {}
VEQDynPointPointSymmetryJoint2D& TYVDynPointPointSymmetryJoint2D::GetTYVDynPointPointSymmetryJoint2DImpl() const {
    return static_cast<VEQDynPointPointSymmetryJoint2D&>(*GetImplementation());
}

// The general joint has to be cast down to reach the setter. That holds because the constructors
// above accept symmetry implementations only. GetBody turns the public body into the engine's.
void TYVDynSymmetryJoint::SetReferenceBody(TYVDynPhysical* body) {
    static_cast<VEQDynSymmetryJoint&>(GetTYVDynJointImpl()).SetReferenceBody(GetBody(body));
}

// Goes the opposite way to the setter: the engine's body leads back to its public object, so the
// host never sees the internal one.
TYVDynPhysical* TYVDynSymmetryJoint::GetReferenceBody() const {
    const VEQDynPhysical* body = GetTYVDynJointImpl().GetReferenceBody();
    // Without a reference body there is nothing to ask for a public object, and the host gets
    // null.
    return body ? static_cast<TYVDynPhysical*>(body->GetPublicObject()) : nullptr;
}
