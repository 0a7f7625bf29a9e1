#include "Model/VEQDynPositionable.h"

#include <algorithm>
#include <utility>

#include <TYVDynamics/TYVDynObject.h>

#include "Frame/UnitScaling.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Model/Simulation.h"
#include "Model/VEQDynCollidable.h"
#include "Model/VEQDynWorld.h"

VEQDynPositionable::VEQDynPositionable(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

VEQDynPositionable::~VEQDynPositionable() {
    for (PositionableWatcher* watcher = watchers_; watcher; watcher = watcher->next_)
        watcher->watched_ = nullptr;
}

void PositionableWatcher::Watch(VEQDynPositionable* positionable) {
    if (watched_) {
        PositionableWatcher** link = &watched_->watchers_;
        while (*link != this)
            link = &(*link)->next_;
        *link = next_;
    }
    watched_ = positionable;
    if (positionable) next_ = std::exchange(positionable->watchers_, this);
}

void VEQDynPositionable::Place(const VEQTYVTransformation& placement) {
    if (StandsStill() && IsThere(placement)) return;
    transformation_ = placement;
    PlacementChanged();
}

/// Whoever sets what he has read moves nothing, although it has been rounded on the way.
bool VEQDynPositionable::IsThere(const VEQTYVTransformation& placement) const {
    constexpr double rounding = 1e-13;  // of the longest vector that may have been summed up
    const VEQTYV3Vector &from = transformation_.GetVector(), &to = placement.GetVector();
    const double longest = from.Norm() + GetTransformation().GetVector().Norm();
    if (!((to - from).Norm() <= rounding * longest)) return false;
    for (int i = 0; i < 3; ++i) {
        const VEQTYV3Vector turn = placement.GetMatrix().GetColumn(i) - transformation_.GetMatrix().GetColumn(i);
        if (!(turn.Norm() <= rounding)) return false;
    }
    return true;
}

void VEQDynPositionable::SetPosition(double x, double y, double z) {
    Place({{x, y, z}, transformation_.GetMatrix()});
}

void VEQDynPositionable::SetRotationMatrix(const VEQTYV3x3Matrix& rotation) {
    Place({transformation_.GetVector(), rotation});
}

void VEQDynPositionable::SetOrientationValues(double w, double x, double y, double z) {
    VEQTYVTransformation placement = transformation_;
    placement.SetOrientation(w, x, y, z);
    Place(placement);
}

void VEQDynPositionable::SetOrientation(const VEQTYVQuaternion& orientation) {
    SetRotationMatrix(orientation.GetMatrix());
}

void VEQDynPositionable::Translate(double dx, double dy, double dz) {
    Place({transformation_.GetVector() + VEQTYV3Vector(dx, dy, dz), transformation_.GetMatrix()});
}

void VEQDynPositionable::RotateAroundAxis(double px, double py, double pz, double angle, double ax, double ay,
                                          double az) {
    VEQTYV3x3Matrix turn;
    turn.SetRotation({ax, ay, az}, angle);
    const VEQTYV3Vector p(px, py, pz);
    Place({turn * (transformation_.GetVector() - p) + p, turn * transformation_.GetMatrix()});
}

void VEQDynPositionable::RotateByQuaternion(const VEQTYVQuaternion& turn) {
    SetRotationMatrix(turn.GetMatrix() * transformation_.GetMatrix());
}

void VEQDynPositionable::Rotate(double w, double x, double y, double z) {
    VEQTYVTransformation placement = transformation_;
    placement.Rotate(w, x, y, z);
    Place(placement);
}

void VEQDynPositionable::SetTransformation(const VEQTYVTransformation& transformation) {
    Place(transformation);
}

void VEQDynPositionable::SetSolver(Simulation* solver) {
    solver_ = solver;
    if (solver) world_ = VEQDynPublicRef<VEQDynWorld>(solver->GetWorld());
}

void VEQDynPositionable::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    if (id >= O_Ox && id <= O_ORz_InWCS) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
}

TYVDynFactory* VEQDynPositionable::FindFactory() const {
    if (GetSolver()) return &GetSolver()->GetFactory();
    return GetPublicObject() ? GetPublicObject()->GetTYVDynFactory() : nullptr;
}

void VEQDynPositionable::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const TYVDynOutputParamEnum id = entry->GetOutputParam();
    TYVDynFactory* factory = FindFactory();
    if (id < O_Ox || id > O_ORz_InWCS || !factory) return VEQDynImplClass::UpdateOutputParamValue(tree, entry);
    const int component = (id - O_Ox) % 6;  // of a body or obstacle, both groups mean the same
    const VEQTYVTransformation placement = FromImplPlacement(*factory, GetTransformation());
    if (component < 3) return SetOutputValue(entry, placement.GetVector()[component]);
    double angles[3];
    placement.GetMatrix().Transpose().GetEulerAngles(angles[0], angles[1], angles[2]);
    SetOutputValue(entry, -angles[component - 3]);
}

VEQDynParentPositionableNode::~VEQDynParentPositionableNode() {
    for (Child& child : children_) {
        if (child.node->parent_ == this) child.node->parent_ = nullptr;
    }
}

VEQDynPhysical* VEQDynParentPositionableNode::FindCarrier() {
    VEQDynParentPositionableNode* top = this;
    while (top->GetParent())
        top = top->GetParent();
    return top->IsCollidable() ? static_cast<VEQDynCollidable*>(top)->AsPhysical() : nullptr;
}

void VEQDynParentPositionableNode::AddChild(VEQDynPositionableNode* node) {
    if (!node) return;
    for (const VEQDynParentPositionableNode* ancestor = this; ancestor; ancestor = ancestor->GetParent()) {
        if (ancestor == node) return;
    }
    const auto known = std::find_if(children_.begin(), children_.end(), [&](const Child& c) { return c.node == node; });
    if (known != children_.end()) {
        ++known->count;
    } else {
        children_.push_back({VEQDynPublicRef<VEQDynPositionableNode>(node), 1});
    }
    node->parent_ = this;
}

void VEQDynParentPositionableNode::RemoveChild(VEQDynPositionableNode* node) {
    const auto child = std::find_if(children_.begin(), children_.end(), [&](const Child& c) { return c.node == node; });
    if (child == children_.end() || --child->count > 0) return;
    if (node->parent_ == this) node->parent_ = nullptr;
    children_.erase(child);
}

VEQDynPositionableNode* VEQDynParentPositionableNode::GetChild(int i) const {
    return i >= 0 && i < GetNbChildren() ? children_[i].node.Get() : nullptr;
}

VEQTYVTransformation VEQDynPositionableNode::GetParentTransformation() const {
    if (parent_) return parent_->GetTransformation();
    TYVDynFactory* factory = FindFactory();
    return {factory ? GetTranslateOriginVector(*factory) : VEQTYV3Vector(), VEQTYV3x3Matrix()};
}

VEQTYVTransformation VEQDynPositionableNode::GetTransformation() const {
    return GetParentTransformation() * transformation_;
}

void VEQDynPositionableNode::SetWorldTransformation(const VEQTYVTransformation& world) {
    SetTransformation(GetParentTransformation().Inverse() * world);
}

void VEQDynPositionableNode::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const TYVDynOutputParamEnum id = entry->GetOutputParam();
    TYVDynFactory* factory = FindFactory();
    if (id < O_Ox || id > O_ORz || !factory) return VEQDynPositionable::UpdateOutputParamValue(tree, entry);
    if (id <= O_Oz) return SetOutputValue(entry, FromImplDistance(*factory, transformation_.GetVector()[id - O_Ox]));
    double angles[3];
    transformation_.GetMatrix().GetEulerAngles(angles[0], angles[1], angles[2]);
    SetOutputValue(entry, angles[id - O_ORx]);
}
