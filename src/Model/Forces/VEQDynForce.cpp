#include "Model/Forces/VEQDynForce.h"

#include "Model/VEQDynPhysical.h"

VEQDynForce::VEQDynForce(VEQMemAllocator& allocator, bool isOfSpring)
    : VEQDynForceElement(allocator, !isOfSpring), isOfSpring_(isOfSpring) {}

/// Whatever has been tied to the body when memory runs out, the destructor unties.
VEQDynForce::VEQDynForce(VEQMemAllocator& allocator, VEQDynPhysical& body, bool isOfSpring)
    : VEQDynForce(allocator, isOfSpring) {
    body_ = &body;
    body.forces_.push_back(this);
    axesOfWorld_ = body.GetTransformationRef().GetMatrix().Transpose();
    const auto node = VEQDynRef<VEQDynPositionableNode>::Adopt(new (allocator) VEQDynPositionableNode(allocator));
    body.AddChild(node.Get());
    node_ = VEQDynPublicRef<VEQDynPositionableNode>(node.Get());
}

VEQDynForce::~VEQDynForce() {
    LetGoOfOwnNode();
    if (body_) std::erase(body_->forces_, this);
}

void VEQDynForce::WakeBodies() {
    if (body_) body_->WakeUp();
}

void VEQDynForce::SetRelatedPositionable(int i, VEQDynPositionable* positionable) {
    related_[i].Watch(positionable);
    WakeBodies();
    if (VEQDynPhysical* body = GetRelatedBody(i)) body->WakeUp();
}

VEQDynPhysical* VEQDynForce::GetRelatedBody(int i) const {
    VEQDynPositionable* related = related_[i].Get();
    return related ? static_cast<VEQDynParentPositionableNode*>(related)->FindCarrier() : nullptr;
}

// Where it applies

/// The body needs the frame that was made for the load no longer.
void VEQDynForce::LetGoOfOwnNode() {
    if (hasOwnNode_ && node_ && node_->GetParent()) node_->GetParent()->RemoveChild(node_.Get());
    hasOwnNode_ = false;
}

void VEQDynForce::SetApplicationNode(VEQDynPositionableNode& node) {
    if (node_ == &node) return;
    LetGoOfOwnNode();
    node_ = VEQDynPublicRef<VEQDynPositionableNode>(&node);
    if (body_) body_->FrameMoved();
}

void VEQDynForce::SetApplicationPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQTYVTransformation placement = node_->GetTransformation();
    placement.SetVector(relativeTo ? relativeTo->GetTransformation() * point : point);
    node_->SetWorldTransformation(placement);
}

/// Mostly the frame stands on the body itself; its axes are not needed.
VEQTYV3Point VEQDynForce::GetApplicationPoint() const {
    if (!body_ || node_->GetParent() != body_) return node_->GetTransformation().GetVector();
    return body_->GetTransformationRef() * VEQTYV3Point(node_->GetRelativeTransformation().GetVector());
}

VEQTYV3Point VEQDynForce::GetApplicationPointInBody() const {
    const VEQTYV3Point point = GetApplicationPoint();
    return body_ ? body_->GetTransformationRef().Inverse() * point : point;
}

// The load

void VEQDynForce::SetForce(const VEQTYV3Vector& force, const VEQDynPositionable* relativeTo, bool inBodyFrame) {
    StoreLoad(0, force, relativeTo, inBodyFrame);
}

void VEQDynForce::SetTorque(const VEQTYV3Vector& torque, const VEQDynPositionable* relativeTo, bool inBodyFrame) {
    StoreLoad(3, torque, relativeTo, inBodyFrame);
}

void VEQDynForce::StoreLoad(int first, VEQTYV3Vector load, const VEQDynPositionable* relativeTo, bool inBodyFrame) {
    const bool isInBodyAxes = isBodyFixed || inBodyFrame;
    if (relativeTo != body_ || !isInBodyAxes) {
        if (relativeTo) load = relativeTo->GetTransformation() * load;
        if (isInBodyAxes && body_) load = body_->GetTransformationRef().GetMatrix().MultTranspose(load);
    }
    for (int i = 0; i < 3; ++i)
        load_[first + i].holder.SetValue(load[i]);
}

VEQTYV3Vector VEQDynForce::GetAxisOfFormula(int component) const {
    return (isBodyFixed ? axesOfWorld_ : VEQTYV3x3Matrix()).GetColumn(component % 3);
}

VEQTYV3Vector VEQDynForce::GetStoredLoad(int first) const {
    VEQTYV3Vector load;
    for (int i = 0; i < 3; ++i) {
        const auto& holder = load_[first + i].holder;
        if (holder.IsDriven()) {
            load += holder.GetValue() * GetAxisOfFormula(i);
        } else {
            load[i] += holder.GetValue();
        }
    }
    return load;
}

VEQTYV3Vector VEQDynForce::ReadLoad(int first, const VEQDynPositionable* frame) const {
    VEQTYV3Vector load = GetStoredLoad(first);
    if (isBodyFixed && body_) load = body_->GetTransformationRef() * load;
    return frame ? frame->GetTransformation().GetMatrix().MultTranspose(load) : load;
}
