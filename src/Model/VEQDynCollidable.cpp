#include "Model/VEQDynCollidable.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <TYVDynamics/TYVDynObject.h>

#include "Frame/UnitScaling.h"
#include "Model/Contacts/VEQDynCollisionLayer.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Forces/VEQDynForceField.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynShape.h"
#include "Shapes/VEQDynSphere.h"

namespace {

// Single-precision values on purpose: hosts know the radii and tolerances that follow from them.
constexpr double fixedRadius = 0.04f;  // in the host's units
constexpr double diagonalShare = 0.6f;
constexpr double toleranceShare = 0.025f;

/// Bounds of the broad phase move in steps of this size (user units), so that small motions change nothing.
constexpr double boundStep = 0.0005;

/// Size of the world where none is set.
constexpr double defaultWorldSize = 1000.0;

struct WorldBox {
    explicit WorldBox(const VEQDynWorld* world) {
        if (!world) return;
        center = world->GetBoxCenter();
        half = 0.5 * world->GetBoxSize();
    }
    /// How far from the origin unbounded shapes have to go to fill it. The origin may be anywhere.
    double GetReach() const { return center.Norm() + 2.0 * half.Norm(); }

    VEQTYV3Vector center;
    VEQTYV3Vector half = 0.5 * VEQTYV3Vector(defaultWorldSize, defaultWorldSize, defaultWorldSize);
};

}  // namespace

VEQDynCollidable::VEQDynCollidable(VEQMemAllocator& allocator, VEQDynShape* shape)
    : VEQDynParentPositionableNode(allocator), shape_(shape) {
    VEQDynCollidable::UpdateBoundingData();
}

VEQDynCollidable::~VEQDynCollidable() {
    if (layer_) layer_->RemoveCollidable(*this);
    for (const VEQDynCollisionFilter& entry : rules_)
        entry.rule->ForgetCollidable(*this);
}

void VEQDynCollidable::SetPosition(double x, double y, double z) {
    if (std::exchange(outsideWorld_, false)) NotifyChanged();
    VEQDynPositionable::SetPosition(x, y, z);
}

void VEQDynCollidable::ConvertUnits(double factor, const VEQTYV3Vector& shift) {
    transformation_.SetVector(transformation_.GetVector() * factor + shift);
    // The world's box may not have been converted yet.
    const bool wasOutside = outsideWorld_;
    VEQDynCollidable::UpdateBoundingData();
    outsideWorld_ = wasOutside;
}

void VEQDynCollidable::NotifyChanged() {
    hasOldBounds = true;
    if (GetSolver()) GetSolver()->AddModifiedCollidable(*this);
}

void VEQDynCollidable::ContactsChanged() {
    NotifyChanged();
    if (!awake_) WakeUp();
}

void VEQDynCollidable::TakeOverChanges() {
    const bool hasNewShape = shape_ && IsNew(shape_->GetRevision());
    const bool hasNewSurface = hasNewShape || (shape_ && IsNew(shape_->GetSurfaceRevision())) ||
                               (forceField_ && IsNew(forceField_->GetRevision()));
    seen_ = Revision::GetLatest();
    if (hasNewShape) ShapeChanged();
    if (hasNewSurface) ContactsChanged();
}

void VEQDynCollidable::SetShape(VEQDynShape* shape) {
    if (shape_ == shape) return UpdateBoundingData();
    shape_ = VEQDynPublicRef<VEQDynShape>(shape);
    ShapeChanged();
    ContactsChanged();
}

void VEQDynCollidable::ShapeChanged() {
    hasMoved = true;
    UpdateBoundingData();
}

// Motion

void VEQDynCollidable::SetFixed(bool fixed) {
    if (fixed && IsFixed()) return;
    NotifyChanged();
    if (fixed) {
        SetMotionMode(eFixed, awake_, outsideWorld_);
    } else {
        SetMotionMode(eMS, true, false);
    }
}

void VEQDynCollidable::SetMotionMode(VEQDynMotionModeEnum mode, bool awake, bool outsideWorld) {
    const bool sizeChanges = (mode == eFixed) != IsFixed();
    if (outsideWorld_ && !outsideWorld) NotifyChanged();  // the motion solver has let go of it
    motionMode_ = mode;
    awake_ = awake;
    outsideWorld_ = outsideWorld;
    if (sizeChanges) {
        radius_ = ComputeBoundingRadius();
        MeasureSides();
        contactTolerance_ = toleranceShare * radius_;
        ComputeBoundingVolume();
    }
}

// Bounds

double VEQDynCollidable::ComputeBoundingRadius() {
    if (IsFixed()) return GetScaleDistance() * fixedRadius;
    if (!shape_) return 1e-9;
    if (shape_->GetKind() == eSphere) {
        return GetScaleDistance() * static_cast<const VEQDynSphere&>(*shape_).GetRadius();
    }
    if (shape_->GetKind() == eBox) {
        const VEQTYV3Vector& half = static_cast<const VEQDynBox&>(*shape_).GetHalfExtents();
        return GetScaleDistance() * std::max({half.x, half.y, half.z});
    }
    contactTolerance_ = 0.0;
    ComputeBoundingVolume();
    return bounds_.IsEmpty() ? 0.0 : diagonalShare * (bounds_.max - bounds_.min).Norm();
}

/// Half of its longest and of its shortest side.
static std::pair<double, double> MeasureHalfSides(const VEQDynShape& shape) {
    double longest = 0.0, shortest = HUGE_VAL;
    for (int i = 0; i < 3; ++i) {
        VEQTYV3Vector axis;
        axis[i] = 1.0;
        const VEQDynInterval extent = shape.GetExtent(axis, 0.0);
        longest = std::max(longest, 0.5 * (extent.upper - extent.lower));
        shortest = std::min(shortest, 0.5 * (extent.upper - extent.lower));
    }
    return {longest, shortest};
}

/// Half of the shortest side of all its parts: others pass through a tray where they pass its wall.
static double MeasureThinnestPart(const VEQDynShape& shape) {
    if (shape.GetKind() != eCompound) return MeasureHalfSides(shape).second;
    double thinnest = HUGE_VAL;
    for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(shape).GetParts()) {
        if (part.shape) thinnest = std::min(thinnest, MeasureThinnestPart(*part.shape));
    }
    return thinnest;
}

/// Contacts sink in by shares of the length. Thin sheets count as shorter, or loads would press them through others.
void VEQDynCollidable::MeasureSides() {
    halfLength_ = halfThickness_ = radius_;
    if (!shape_) return;
    const double scale = GetScaleDistance();
    const auto [longest, shortest] = MeasureHalfSides(*shape_);
    if (!(longest > 0.0)) return;
    constexpr double flat = 1e-4, thin = 0.025;  // shares of the length
    constexpr double slight = 0.01;              // likewise: nobody looks out for the screws of a machine
    const double whole = std::max(shortest, flat * longest),
                 part = std::max(MeasureThinnestPart(*shape_), slight * longest);
    halfThickness_ = std::min(scale * std::min(whole, part), radius_);
    halfLength_ = std::min({scale * longest, scale * whole / thin, radius_});
}

void VEQDynCollidable::UpdateBoundingData() {
    hasOldBounds = true;
    radius_ = ComputeBoundingRadius();
    MeasureSides();
    contactTolerance_ = toleranceShare * radius_;
    ComputeBoundingVolume();
    if (!IsInsideWorldBox()) LeaveWorld();
}

void VEQDynCollidable::LeaveWorld() {
    outsideWorld_ = true;
    NotifyChanged();
}

void VEQDynCollidable::ComputeBoundingVolume() {
    if (!shape_) return;
    const double scale = GetScaleDistance();
    const VEQDynShape* shape = shape_.Get();
    VEQTYVTransformation placement(transformation_.GetVector() / scale, transformation_.GetMatrix());
    if (const VEQDynShape* bounding = shape->GetBoundingShape()) {
        if (shape->GetBoundingShapePlacement()) placement = placement * *shape->GetBoundingShapePlacement();
        shape = bounding;
    }

    const WorldBox world(GetWorld());
    const VEQTYV3Vector worldMin = world.center - world.half, worldMax = world.center + world.half;
    VEQDynAABB box;
    shape->ComputeAABB(placement, box);
    if (!box.IsEmpty()) {
        bounds_ = {box.min * scale, box.max * scale};
    } else {
        // Unbounded shapes end at the world's box.
        static constexpr VEQTYV3Vector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        VEQDynKDOP extent(3);
        if (shape->ComputeKDOP(placement, axes, world.GetReach() / scale, extent) != TYVDynSuccess) return;
        for (int i = 0; i < 3; ++i) {
            bounds_.min[i] = std::clamp(scale * extent[i].lower, worldMin[i], worldMax[i]);
            bounds_.max[i] = std::clamp(scale * extent[i].upper, worldMin[i], worldMax[i]);
        }
    }
    if (GetWorld()) {
        for (int i = 0; i < 3; ++i) {
            if (bounds_.max[i] < worldMin[i] || bounds_.min[i] > worldMax[i]) {
                LeaveWorld();
                break;
            }
        }
    }
    const VEQTYV3Vector margin(contactTolerance_, contactTolerance_, contactTolerance_);
    bounds_.min -= margin;
    bounds_.max += margin;
}

bool VEQDynCollidable::IsInsideWorldBox() const {
    if (!GetWorld()) return true;
    const WorldBox world(GetWorld());
    const VEQDynPhysical* body = AsPhysical();
    const VEQTYV3Vector fromCenter = (body ? body->GetState().comPosition : transformation_.GetVector()) - world.center;
    for (int i = 0; i < 3; ++i) {
        if (std::abs(fromCenter[i]) - 0.5 * radius_ > world.half[i]) return false;
    }
    return true;
}

void VEQDynCollidable::UpdateKDOP(const std::vector<VEQTYV3Vector>& axes) {
    kdop_.Resize(axes.size());
    if (!shape_) {
        for (int i = 0; i < kdop_.GetNbAxes(); ++i)
            kdop_[i] = {};
        return;
    }
    const double scale = GetScaleDistance();
    const VEQTYVTransformation placement(transformation_.GetVector() / scale, transformation_.GetMatrix());
    const double farthest = WorldBox(GetWorld()).GetReach() / scale;
    const double margin = (std::max(contactTolerance_, GetVertexRadius()) + reach) / scale;
    if (shape_->ComputeKDOP(placement, axes, farthest, kdop_) != TYVDynSuccess) return;
    for (int i = 0; i < kdop_.GetNbAxes(); ++i) {
        const double way = Dot(axes[i], drift) / scale;
        const double lower = (kdop_[i].lower - margin + std::min(way, 0.0)) / boundStep;
        const double upper = (kdop_[i].upper + margin + std::max(way, 0.0)) / boundStep;
        kdop_[i].lower = boundStep * (std::trunc(lower) - (lower < 0.0));
        kdop_[i].upper = boundStep * (std::trunc(upper) + (upper >= 0.0));
    }
}

bool VEQDynCollidable::ComputeSphereContact(const VEQTYV3Point& center, double radius, VEQTYV3Vector& normal,
                                            double& depth, bool outside) const {
    if (!shape_) return false;
    const double scale = GetScaleDistance();
    const VEQTYV3Vector local = transformation_.Inverse() * center / scale;
    if (!shape_->ComputeSphereContact(local, radius / scale, normal, depth, outside)) return false;
    normal = transformation_ * normal;
    depth *= scale;
    return true;
}

double VEQDynCollidable::GetScaleDistance() const {
    const TYVDynObject* object = shape_ ? shape_->GetPublicObject() : nullptr;
    return object ? object->GetTYVDynFactory()->GetScaleDistance() : 1.0;
}

// Who collides with whom

void VEQDynCollidable::SetCollisionLayer(VEQDynCollisionLayer* layer) {
    if (layer_ == layer) return;
    const VEQDynPublicRef<VEQDynCollisionLayer> next(layer);
    if (layer_) layer_->RemoveCollidable(*this);
    layer_ = next;
    if (layer_) layer_->AddCollidable(*this);
    ContactsChanged();
}

void VEQDynCollidable::SetForceField(VEQDynForceField* field) {
    if (forceField_ == field) return;
    forceField_ = VEQDynPublicRef<VEQDynForceField>(field);
    ContactsChanged();
}

void VEQDynCollidable::AddCollisionRule(VEQDynCollisionRule& rule, int group, int nbIndices, const int* indices,
                                        CollisionFilterType kind) {
    VEQDynCollisionFilter& entry = rules_.emplace_back(VEQDynCollisionFilter{&rule, group, {}, {}});
    if (nbIndices > 0 && indices) (kind == eFaces ? entry.faces : entry.parts).assign(indices, indices + nbIndices);
    rule.AppendCollidable(*this);
    hasRules_ |= rule.GetType() != NoCollisionNoReaction;
    ContactsChanged();
}

void VEQDynCollidable::RemoveRuleEntries(const VEQDynCollisionRule& rule) {
    std::erase_if(rules_, [&](const VEQDynCollisionFilter& entry) { return entry.rule == &rule; });
    ContactsChanged();
}

const VEQDynCollisionFilter* VEQDynCollidable::FindRuleEntry(const VEQDynCollisionRule& rule) const {
    const auto entry =
        std::find_if(rules_.begin(), rules_.end(), [&](const VEQDynCollisionFilter& e) { return e.rule == &rule; });
    return entry == rules_.end() ? nullptr : &*entry;
}

int VEQDynCollidable::GetCollisionRuleIndex(const VEQDynCollisionRule& rule) const {
    const VEQDynCollisionFilter* entry = FindRuleEntry(rule);
    return entry ? entry->group : -1;
}

const std::vector<int>* VEQDynCollidable::GetRulePartList(const VEQDynCollisionRule& rule) const {
    const VEQDynCollisionFilter* entry = FindRuleEntry(rule);
    return entry && !entry->parts.empty() ? &entry->parts : nullptr;
}

bool VEQDynCollidable::HasCollisionRules() const {
    return hasRules_ || (layer_ && layer_->HasActiveRelations());
}

VEQDynCollidable::PairRule VEQDynCollidable::FindCollisionRule(const VEQDynCollidable& a, const VEQDynCollidable& b,
                                                               int partA, int partB, CollisionFilterType kind) {
    PairRule strongest;
    strongest.type = std::max(a.defaultRuleType_, b.defaultRuleType_);
    const auto excludes = [](const VEQDynCollisionFilter& entry, int part) {
        return part >= 0 && !entry.parts.empty() &&
               std::find(entry.parts.begin(), entry.parts.end(), part) == entry.parts.end();
    };
    for (const VEQDynCollisionFilter& entryA : a.rules_) {
        for (const VEQDynCollisionFilter& entryB : b.rules_) {
            if (entryA.rule != entryB.rule || entryA.group == entryB.group) continue;
            if (kind == eParts && (excludes(entryA, partA) || excludes(entryB, partB))) continue;
            if (entryA.rule->GetType() <= strongest.type) continue;
            strongest = {entryA.rule, entryA.rule->GetType(), kind == eFaces ? &entryA.faces : &entryA.parts,
                         kind == eFaces ? &entryB.faces : &entryB.parts};
        }
    }
    return strongest;
}

bool VEQDynCollidable::HaveRulesForParts(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    for (const VEQDynCollisionFilter& entry : a.rules_) {
        const VEQDynCollisionFilter* other = b.FindRuleEntry(*entry.rule);
        if (other && !(entry.parts.empty() && other->parts.empty())) return true;
    }
    return false;
}

TYVDynCollisionRuleType VEQDynCollidable::FilterPair(const VEQDynCollidable& a, const VEQDynCollidable& b, int partA,
                                                     int partB) {
    const PairRule shared = FindCollisionRule(a, b, partA, partB);
    if (shared.rule || !a.layer_ || !b.layer_) return shared.type;
    return a.layer_ == b.layer_.Get() ? a.layer_->GetRuleValue() : a.layer_->GetRelationValue(*b.layer_);
}

VEQDynCollisionModel* VEQDynCollidable::GetPairCollisionModel(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    if (const VEQDynCollisionRule* rule = FindCollisionRule(a, b).rule) return rule->GetCollisionModel();
    return a.GetSolver() ? a.GetSolver()->GetDefaultCollisionModel() : nullptr;
}
