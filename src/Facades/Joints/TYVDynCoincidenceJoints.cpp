#include <TYVDynamics/TYVDynCoincidenceJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Geometric/CoincidenceJoints.h"

TYVDynPointLineCoincidenceJoint* TYVDynFactory::CreatePointLineCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointLineCoincidenceJoint>(MakeJoint<VEQDynPointLineCoincidenceJoint>(*this, a, b));
}
TYVDynPointPlaneCoincidenceJoint* TYVDynFactory::CreatePointPlaneCoincidenceJoint(TYVDynPhysical* a,
                                                                                  TYVDynPhysical* b) {
    return Publish<TYVDynPointPlaneCoincidenceJoint>(MakeJoint<VEQDynPointPlaneCoincidenceJoint>(*this, a, b));
}
TYVDynPointCircleCoincidenceJoint* TYVDynFactory::CreatePointCircleCoincidenceJoint(TYVDynPhysical* a,
                                                                                    TYVDynPhysical* b) {
    return Publish<TYVDynPointCircleCoincidenceJoint>(MakeJoint<VEQDynPointCircleCoincidenceJoint>(*this, a, b));
}
TYVDynPointSphereCoincidenceJoint* TYVDynFactory::CreatePointSphereCoincidenceJoint(TYVDynPhysical* a,
                                                                                    TYVDynPhysical* b) {
    return Publish<TYVDynPointSphereCoincidenceJoint>(MakeJoint<VEQDynPointSphereCoincidenceJoint>(*this, a, b));
}
TYVDynPointConeCoincidenceJoint* TYVDynFactory::CreatePointConeCoincidenceJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointConeCoincidenceJoint>(MakeJoint<VEQDynPointConeCoincidenceJoint>(*this, a, b));
}
TYVDynPointLineCoincidenceJoint2D* TYVDynFactory::CreatePointLineCoincidenceJoint2D(TYVDynPhysical* a,
                                                                                    TYVDynPhysical* b) {
    return Publish<TYVDynPointLineCoincidenceJoint2D>(MakeJoint<VEQDynPointLineCoincidenceJoint2D>(*this, a, b));
}
TYVDynPointCircleCoincidenceJoint2D* TYVDynFactory::CreatePointCircleCoincidenceJoint2D(TYVDynPhysical* a,
                                                                                        TYVDynPhysical* b) {
    return Publish<TYVDynPointCircleCoincidenceJoint2D>(MakeJoint<VEQDynPointCircleCoincidenceJoint2D>(*this, a, b));
}

TYVDynPointLineCoincidenceJoint2D::TYVDynPointLineCoincidenceJoint2D(VEQDynPointLineCoincidenceJoint2D& implementation,
                                                                     TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointLineCoincidenceJoint2D& TYVDynPointLineCoincidenceJoint2D::GetTYVDynPointLineCoincidenceJoint2DImpl() const {
    return static_cast<VEQDynPointLineCoincidenceJoint2D&>(*GetImplementation());
}

TYVDynPointCircleCoincidenceJoint2D::TYVDynPointCircleCoincidenceJoint2D(
    VEQDynPointCircleCoincidenceJoint2D& implementation, TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointCircleCoincidenceJoint2D& TYVDynPointCircleCoincidenceJoint2D::GetTYVDynPointCircleCoincidenceJoint2DImpl()
    const {
    return static_cast<VEQDynPointCircleCoincidenceJoint2D&>(*GetImplementation());
}

TYVDynPointLineCoincidenceJoint::TYVDynPointLineCoincidenceJoint(VEQDynPointLineCoincidenceJoint& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointLineCoincidenceJoint& TYVDynPointLineCoincidenceJoint::GetTYVDynPointLineCoincidenceJointImpl() const {
    return static_cast<VEQDynPointLineCoincidenceJoint&>(*GetImplementation());
}

TYVDynPointPlaneCoincidenceJoint::TYVDynPointPlaneCoincidenceJoint(VEQDynPointPlaneCoincidenceJoint& implementation,
                                                                   TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointPlaneCoincidenceJoint& TYVDynPointPlaneCoincidenceJoint::GetTYVDynPointPlaneCoincidenceJointImpl() const {
    return static_cast<VEQDynPointPlaneCoincidenceJoint&>(*GetImplementation());
}

TYVDynPointCircleCoincidenceJoint::TYVDynPointCircleCoincidenceJoint(VEQDynPointCircleCoincidenceJoint& implementation,
                                                                     TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointCircleCoincidenceJoint& TYVDynPointCircleCoincidenceJoint::GetTYVDynPointCircleCoincidenceJointImpl() const {
    return static_cast<VEQDynPointCircleCoincidenceJoint&>(*GetImplementation());
}

TYVDynPointSphereCoincidenceJoint::TYVDynPointSphereCoincidenceJoint(VEQDynPointSphereCoincidenceJoint& implementation,
                                                                     TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointSphereCoincidenceJoint& TYVDynPointSphereCoincidenceJoint::GetTYVDynPointSphereCoincidenceJointImpl() const {
    return static_cast<VEQDynPointSphereCoincidenceJoint&>(*GetImplementation());
}

TYVDynPointConeCoincidenceJoint::TYVDynPointConeCoincidenceJoint(VEQDynPointConeCoincidenceJoint& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynPointJoint(implementation, factory) {}
VEQDynPointConeCoincidenceJoint& TYVDynPointConeCoincidenceJoint::GetTYVDynPointConeCoincidenceJointImpl() const {
    return static_cast<VEQDynPointConeCoincidenceJoint&>(*GetImplementation());
}

void TYVDynPointConeCoincidenceJoint::SetSecondDirection(double /*x*/, double /*y*/, double /*z*/,
                                                         TYVDynPhysical* /*relativeTo*/) {
    GetTYVDynPointConeCoincidenceJointImpl().UpdateInternalJoints();
}

void TYVDynPointConeCoincidenceJoint::GetSecondDirection(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynPointConeCoincidenceJointImpl().GetGeneratrix(), x, y, z);
}
