/*
 * Places objects in the world and frames relative to a parent. The base class treats a position as
 * a world point, while a node redefines the pair so that its position is an offset from the
 * parent, and offers separate world methods. The difference shows in the conversion: world points
 * use the position conversion, offsets the distance conversion. Changes made to a node in world
 * terms read the whole world placement, replace one part and write it back.
 */
#include <TYVDynamics/TYVDynPositionable.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/VEQDynPositionable.h"

TYVDynPositionableNode* TYVDynFactory::CreatePositionableNode() {
    return Create<TYVDynPositionableNode>(allocator_);
}

// Placement in the world

TYVDynPositionable::TYVDynPositionable(VEQDynPositionable& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

void TYVDynPositionable::SetPosition(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    const VEQTYV3Vector p = ToImplPosition(*GetTYVDynFactory(), {x, y, z});
    GetTYVDynPositionableImpl().SetPosition(p.x, p.y, p.z);
}

void TYVDynPositionable::GetPosition(double& x, double& y, double& z) const {
    // Asks for the full placement, not the one relative to a parent, because a plain positionable
    // answers in world terms.
    const VEQTYVTransformation placement = GetTYVDynPositionableImpl().GetTransformation();
    WriteVector(FromImplPosition(*GetTYVDynFactory(), placement.GetVector()), x, y, z);
}

TYVDynHRESULT TYVDynPositionable::SetOrientation(const double quaternion[4]) {
    VEQTYVQuaternion orientation;
    // A quaternion that yields no orientation is refused before the object is touched.
    if (!ReadQuaternion(quaternion, orientation)) return noOrientation;
    GetTYVDynPositionableImpl().SetOrientation(orientation);
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynPositionable::SetRotationMatrix(const double rotation[3][3]) {
    // The nine numbers lie in one block, so a pointer to the first covers the three rows.
    if (RefuseBadNumbers(*this, HostArray{&rotation[0][0], 9})) return TYVDynBadValue;
    const auto& r = rotation;
    // Handed over row by row: r[0][1] is second, r[1][0] fourth.
    GetTYVDynPositionableImpl().SetRotationMatrix(
        {r[0][0], r[0][1], r[0][2], r[1][0], r[1][1], r[1][2], r[2][0], r[2][1], r[2][2]});
    return TYVDynSuccess;
}

void TYVDynPositionable::GetOrientation(double quaternion[4]) const {
    // Relative to the parent for a node; GetWorldOrientation gives the world value there.
    WriteOrientation(GetTYVDynPositionableImpl().GetRelativeTransformation().GetMatrix(), quaternion);
}

VEQDynPositionable& TYVDynPositionable::GetTYVDynPositionableImpl() const {
    return static_cast<VEQDynPositionable&>(*GetImplementation());
}

// Frames on it

TYVDynParentPositionableNode::TYVDynParentPositionableNode(VEQDynParentPositionableNode& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynPositionable(implementation, factory) {}

void TYVDynParentPositionableNode::AddChild(TYVDynPositionableNode* child) {
    // Null is ignored, as it is in RemoveChild.
    if (child) GetTYVDynParentPositionableNodeImpl().AddChild(&child->GetTYVDynPositionableNodeImpl());
}

void TYVDynParentPositionableNode::RemoveChild(TYVDynPositionableNode* child) {
    if (child) GetTYVDynParentPositionableNodeImpl().RemoveChild(&child->GetTYVDynPositionableNodeImpl());
}

TYVDynPositionableNode* TYVDynParentPositionableNode::GetChild(int i) const {
    // The index is passed on as it is; a null from the implementation becomes a null result.
    const VEQDynPositionableNode* child = GetTYVDynParentPositionableNodeImpl().GetChild(i);
    // Relies on AddChild accepting only TYVDynPositionableNode objects.
    return child ? static_cast<TYVDynPositionableNode*>(child->GetPublicObject()) : nullptr;
}

int TYVDynParentPositionableNode::GetNbChildren() const {
    return GetTYVDynParentPositionableNodeImpl().GetNbChildren();
}

TYVDynParentPositionableNode* TYVDynParentPositionableNode::GetParent() const {
    const VEQDynParentPositionableNode* parent = GetTYVDynParentPositionableNodeImpl().GetParent();
    return parent ? static_cast<TYVDynParentPositionableNode*>(parent->GetPublicObject()) : nullptr;
}

VEQDynParentPositionableNode& TYVDynParentPositionableNode::GetTYVDynParentPositionableNodeImpl() const {
    return static_cast<VEQDynParentPositionableNode&>(*GetImplementation());
}

// Placement relative to a parent

TYVDynPositionableNode::TYVDynPositionableNode(VEQDynPositionableNode& implementation, TYVDynFactory& factory)
    : TYVDynParentPositionableNode(implementation, factory) {}

void TYVDynPositionableNode::SetPosition(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // An offset from the parent, so it must not go through ToImplPosition, which is for world
    // points.
    const VEQTYV3Vector p = ToImplDistanceVector(*GetTYVDynFactory(), {x, y, z});
    GetTYVDynPositionableNodeImpl().SetPosition(p.x, p.y, p.z);
}

void TYVDynPositionableNode::GetPosition(double& x, double& y, double& z) const {
    const VEQTYV3Vector& p = GetTYVDynPositionableNodeImpl().GetRelativeTransformation().GetVector();
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), p), x, y, z);
}

void TYVDynPositionableNode::ScaleDistance(double factor) {
    // The offset is already in implementation units and goes straight back to the implementation;
    // this class's SetPosition would convert it a second time. Factor 100 turns (1, 2, 0) into
    // (100, 200, 0), with the orientation unchanged.
    const VEQTYV3Vector p = GetTYVDynPositionableNodeImpl().GetRelativeTransformation().GetVector() * factor;
    GetTYVDynPositionableNodeImpl().SetPosition(p.x, p.y, p.z);
}

void TYVDynPositionableNode::GetWorldPosition(double& x, double& y, double& z) const {
    // Named explicitly because GetPosition of this class returns the offset from the parent.
    TYVDynPositionable::GetPosition(x, y, z);
}

void TYVDynPositionableNode::GetWorldOrientation(double quaternion[4]) const {
    WriteOrientation(GetTYVDynPositionableNodeImpl().GetTransformation().GetMatrix(), quaternion);
}

void TYVDynPositionableNode::SetWorldPosition(double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // Starts from the present world placement so that the orientation in the world survives the
    // move; only the vector is replaced.
    VEQTYVTransformation placement = GetTYVDynPositionableNodeImpl().GetTransformation();
    placement.SetVector(ToImplPosition(*GetTYVDynFactory(), {x, y, z}));
    GetTYVDynPositionableNodeImpl().SetWorldTransformation(placement);
}

TYVDynHRESULT TYVDynPositionableNode::SetWorldOrientation(const double quaternion[4]) {
    VEQTYVQuaternion orientation;
    if (!ReadQuaternion(quaternion, orientation)) return noOrientation;
    VEQTYVTransformation placement = GetTYVDynPositionableNodeImpl().GetTransformation();
    // Replaces the rotation alone and keeps the world position read just before.
    placement.SetMatrix(orientation.GetMatrix());
    GetTYVDynPositionableNodeImpl().SetWorldTransformation(placement);
    return TYVDynSuccess;
}

VEQDynPositionableNode& TYVDynPositionableNode::GetTYVDynPositionableNodeImpl() const {
    return static_cast<VEQDynPositionableNode&>(*GetImplementation());
}
