/*
 * Host side of the joints that hold a point, a plane or a line against a surface. The shared base
 * wraps the host's surface in an implementation skin and hands it to the joint together with a
 * starting parameter. Each kind then adds its own geometry, with points converted between units
 * and directions passed as they are. The factory methods make and publish each kind in the same
 * way.
 */
#include <TYVDynamics/TYVDynSkinJoints.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Curves/VEQDynSkinJoints.h"

VEQDynSkinJoint& TYVDynSkinJoint::GetSkinJoint() const {
    return static_cast<VEQDynSkinJoint&>(GetTYVDynJointImpl());
}

void TYVDynSkinJoint::SetSkin(TYVDynUserSkin* userSkin, TYVDynSkinParam* place) {
    TYVDynFactory& factory = *GetTYVDynFactory();
    VEQMemAllocator& allocator = *factory.GetMemAllocator();
    VEQDynRef<VEQDynSkin> skin;
    // Adopt takes over the reference the new skin is born with, so none is added here and the
    // local holder releases it on return.
    if (userSkin) skin = VEQDynRef<VEQDynSkin>::Adopt(new (allocator) VEQDynSkin(allocator, factory));
    // Tests the skin, not the argument, which covers both a null surface and an allocation that
    // gave nothing.
    if (skin) skin->SetUserSkin(userSkin);
    // The joint gets a clone, so the host's own parameter object is not handed over. Without a
    // place the parameter is set to null.
    GetSkinJoint().SetSkinParameter(place ? place->Clone() : nullptr);
    // Comes last, so the parameter is already in the joint when the skin arrives. A null surface
    // passes null and so takes away the earlier skin. The joint must hold its own reference, since
    // the local one ends here.
    GetSkinJoint().SetSkin(skin.Get());
}

TYVDynUserSkin* TYVDynSkinJoint::GetSkin() const {
    const VEQDynSkin* skin = GetSkinJoint().GetSkin();
    // Unwraps the implementation skin, so the host sees the surface object it gave to SetSkin, or
    // null when there is no skin.
    return skin ? skin->GetUserSkin() : nullptr;
}

TYVDynSkinParam* TYVDynSkinJoint::GetSkinParameter() const {
    // SetSkin stored a clone, so this is not the pointer the host passed there.
    return GetSkinJoint().GetSkinParameter();
}

// A point on a surface

TYVDynPointSkinJoint* TYVDynFactory::CreatePointSkinJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPointSkinJoint>(MakeJoint<VEQDynPointSkinJoint>(*this, a, b));
}

TYVDynPointSkinJoint::TYVDynPointSkinJoint(VEQDynPointSkinJoint& implementation, TYVDynFactory& factory)
    : TYVDynSkinJoint(implementation, factory) {}

VEQDynPointSkinJoint& TYVDynPointSkinJoint::GetTYVDynPointSkinJointImpl() const {
    return static_cast<VEQDynPointSkinJoint&>(*GetImplementation());
}

void TYVDynPointSkinJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The point held on the surface is the common anchor point, so no separate field is needed for
    // it.
    GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynPointSkinJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynJointImpl().GetAnchorPoint()), x, y, z);
}

// A plane on a surface

TYVDynPlaneSkinTangencyJoint* TYVDynFactory::CreatePlaneSkinTangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynPlaneSkinTangencyJoint>(MakeJoint<VEQDynPlaneSkinTangencyJoint>(*this, a, b));
}

TYVDynPlaneSkinTangencyJoint::TYVDynPlaneSkinTangencyJoint(VEQDynPlaneSkinTangencyJoint& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynSkinJoint(implementation, factory) {}

VEQDynPlaneSkinTangencyJoint& TYVDynPlaneSkinTangencyJoint::GetTYVDynPlaneSkinTangencyJointImpl() const {
    return static_cast<VEQDynPlaneSkinTangencyJoint&>(*GetImplementation());
}

void TYVDynPlaneSkinTangencyJoint::SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The plane is described by a point and a normal, and its point is kept as the common anchor
    // point.
    GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynPlaneSkinTangencyJoint::GetFirstPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynJointImpl().GetAnchorPoint()), x, y, z);
}

void TYVDynPlaneSkinTangencyJoint::SetNormal(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // No body is given with the normal, unlike the point, and it is passed without unit
    // conversion.
    GetTYVDynPlaneSkinTangencyJointImpl().SetNormal({x, y, z});
}

void TYVDynPlaneSkinTangencyJoint::GetNormal(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynPlaneSkinTangencyJointImpl().GetNormal(), x, y, z);
}

// A line on a surface

TYVDynLineSkinAntitangencyJoint* TYVDynFactory::CreateLineSkinAntitangencyJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynLineSkinAntitangencyJoint>(MakeJoint<VEQDynLineSkinAntitangencyJoint>(*this, a, b));
}

TYVDynLineSkinAntitangencyJoint::TYVDynLineSkinAntitangencyJoint(VEQDynLineSkinAntitangencyJoint& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynSkinJoint(implementation, factory) {}

VEQDynLineSkinAntitangencyJoint& TYVDynLineSkinAntitangencyJoint::GetTYVDynLineSkinAntitangencyJointImpl() const {
    return static_cast<VEQDynLineSkinAntitangencyJoint&>(*GetImplementation());
}

void TYVDynLineSkinAntitangencyJoint::SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Setting and reading the point use a matching pair of helpers that take this joint, in place
    // of the explicit conversions used above.
    SetJointPoint(*this, {x, y, z}, relativeTo);
}

void TYVDynLineSkinAntitangencyJoint::GetFirstPoint(double& x, double& y, double& z) const {
    WriteVector(GetJointPoint(*this), x, y, z);
}

void TYVDynLineSkinAntitangencyJoint::SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Only the direction is given with a body here; it has no length unit to convert.
    GetTYVDynLineSkinAntitangencyJointImpl().SetFirstDirection({x, y, z}, GetBody(relativeTo));
}

void TYVDynLineSkinAntitangencyJoint::SetSkinBody(TYVDynPhysical* body) {
    GetTYVDynLineSkinAntitangencyJointImpl().SetSkinBody(GetBody(body));
}

TYVDynPhysical* TYVDynLineSkinAntitangencyJoint::GetSkinBody() const {
    // The implementation keeps the skin's body as its reference body, so that is what is read
    // back.
    const VEQDynPhysical* body = GetTYVDynLineSkinAntitangencyJointImpl().GetReferenceBody();
    // Null when no body is set, or when the body has no public object.
    return body ? static_cast<TYVDynPhysical*>(body->GetPublicObject()) : nullptr;
}
