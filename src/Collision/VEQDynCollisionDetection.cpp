#include "Collision/VEQDynCollisionDetection.h"

#include <algorithm>
#include <tuple>

#include "Collision/VEQDynCollisionReduction.h"
#include "Driver/VEQDynCollisionRule.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Model/VEQDynCollisionByForce.h"
#include "Model/VEQDynImpulseBasedCollision.h"

namespace {

/// A gap below this (user units) counts as touching.
constexpr double touchingGap = 1e-4;

/// A pair may have this many contacts before some are left out.
constexpr std::size_t manyContacts = 4;

}  // namespace

/// Memory for responses, all of one size. What a pass gives back serves the next one; the client's allocator gets it
/// when the last response is gone, even after the detector.
class VEQDynCollisionDetection::CollisionPool {
public:
    static VEQMemAllocator* CreateAllocator(VEQMemAllocator& client) {
        VEQCustomMemAllocatorDesc desc;
        desc.userData = new CollisionPool(client);
        desc.allocate = [](std::size_t size, void* pool) { return static_cast<CollisionPool*>(pool)->Allocate(size); };
        desc.free = [](void* block, void* pool) {
            if (block) static_cast<CollisionPool*>(pool)->free_.push_back(block);
        };
        desc.release = [](void* pool) { delete static_cast<CollisionPool*>(pool); };
        return VEQMemAllocator::Create(TYVDynMemAllocatorType_Callbacks, &desc);
    }

private:
    explicit CollisionPool(VEQMemAllocator& client) : client_(client) {}
    ~CollisionPool() {
        for (void* chunk : chunks_)
            client_.FreeMemory(chunk);
    }

    void* Allocate(std::size_t size) {
        constexpr std::size_t perChunk = 256, alignment = 16;
        if (free_.empty()) {
            slotSize_ = (size + alignment - 1) / alignment * alignment;
            char* chunk = static_cast<char*>(client_.AllocateMemory(perChunk * slotSize_));
            if (!chunk) return nullptr;
            chunks_.push_back(chunk);
            for (std::size_t i = perChunk; i-- > 0;)
                free_.push_back(chunk + i * slotSize_);
        }
        if (size > slotSize_) return nullptr;
        void* block = free_.back();
        free_.pop_back();
        return block;
    }

    VEQMemAllocator& client_;
    std::size_t slotSize_ = 0;
    std::vector<void*> chunks_;
    std::vector<void*> free_;
};

VEQDynCollisionDetection::VEQDynCollisionDetection(VEQMemAllocator& allocator, VEQDynSolver& solver,
                                                   VEQDynBroadPhaseMethod method)
    : allocator_(allocator),
      solver_(solver),
      method_(method),
      narrowPhase_(allocator),
      collisionAllocator_(CollisionPool::CreateAllocator(allocator)) {
    if (method >= eBroadPhaseDefault && method < eBroadPhaseNoDetector) broadPhase_.emplace(method);
}

VEQDynCollisionDetection::~VEQDynCollisionDetection() {
    collisions_.clear();
    collisionAllocator_->Release();
}

void VEQDynCollisionDetection::UpdateCollidables(const std::vector<VEQDynPublicRef<VEQDynCollidable>>& added,
                                                 const std::vector<VEQDynPublicRef<VEQDynCollidable>>& removed) {
    for (const auto& collidable : removed) {
        collidablesChanged_ |= std::erase(collidables_, collidable.Get()) > 0;
    }
    for (const auto& collidable : added) {
        const VEQDynShape* shape = collidable->GetShape();
        if (!shape || shape->GetKind() == eBVHTree || shape->GetKind() == eCustom) continue;
        if (std::find(collidables_.begin(), collidables_.end(), collidable.Get()) != collidables_.end()) continue;
        collidables_.push_back(collidable);
        collidablesChanged_ = true;
    }
}

void VEQDynCollisionDetection::ComputeCollisions(bool modelChanged) {
    collisions_.clear();
    if (method_ == eBroadPhaseNoDetector) return;
    if (!broadPhase_) {
        const int nb = static_cast<int>(collidables_.size());
        for (int i = 0; i < nb; ++i) {
            for (int j = i + 1; j < nb; ++j)
                ComputePair(i, j, modelChanged);
        }
        return;
    }
    for (const auto& collidable : collidables_)
        collidable->UpdateKDOP(broadPhase_->GetDirections());
    if (collidablesChanged_) {
        std::vector<const VEQDynKDOP*> bounds;
        for (const auto& collidable : collidables_)
            bounds.push_back(&collidable->GetKDOP());
        broadPhase_->SetObjects(std::move(bounds));
        collidablesChanged_ = false;
    }
    broadPhase_->Update();
    broadPhase_->GetPairs().ForEachPair([&](int i, int j) { ComputePair(i, j, modelChanged); });
}

void VEQDynCollisionDetection::ComputePair(int i, int j, bool modelChanged) {
    VEQDynCollidable& a = *collidables_[static_cast<std::size_t>(i)];
    VEQDynCollidable& b = *collidables_[static_cast<std::size_t>(j)];
    if (a.IsFrozen() || b.IsFrozen() || (a.IsFixed() && b.IsFixed())) return;
    const bool atRest = !a.IsActive() && !b.IsActive();
    if (atRest && !modelChanged) return;
    const TYVDynCollisionRuleType rule = VEQDynCollidable::FilterPair(a, b);
    if (rule == NoCollisionNoReaction) return;
    if (rule == DefaultCollision && !solver_.IsCollisionDetectionEnabled()) return;

    VEQDynContactData response;
    response.indexA = i;
    response.indexB = j;
    if (atRest) {
        response.featureA = response.featureB = VEQDynCDContact::none;
        response.normal = {1, 0, 0};
        response.depth = -1.0;
        AddResponse(a, b, response);
        return;
    }

    // Shapes are in the host's units.
    TYVDynFactory& factory = solver_.GetFactory();
    contacts_.clear();
    narrowPhase_.ComputePair({a.GetShape(), FromImplTransformation(factory, a.GetTransformationRef())},
                             {b.GetShape(), FromImplTransformation(factory, b.GetTransformationRef())}, &contacts_);
    if (contacts_.size() > manyContacts && a.IsContactReductionAllowed() && b.IsContactReductionAllowed()) {
        VEQDynCollisionReduction::Run(contacts_, 0);
    }
    std::stable_sort(contacts_.begin(), contacts_.end(), [](const VEQDynCDContact& x, const VEQDynCDContact& y) {
        return std::tie(x.elementA, x.elementB) < std::tie(y.elementA, y.elementB);
    });
    for (const VEQDynCDContact& contact : contacts_) {
        response.featureA = contact.elementA;
        response.featureB = contact.elementB;
        response.normal = contact.normal;
        const bool touching = contact.depth > -touchingGap && contact.depth < 0.0;
        response.depth = touching ? 0.0 : ToImplDistance(factory, contact.depth);
        response.point = ToImplDistanceVector(factory, contact.point - contact.depth * contact.normal);  // on A
        AddResponse(a, b, response);
    }
}

void VEQDynCollisionDetection::AddResponse(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact) {
    const VEQDynCollisionModel* model = VEQDynCollidable::GetPairCollisionModel(a, b);
    VEQDynCollision* response = nullptr;
    switch (model ? model->GetType() : CollisionModelConstraint) {
        case CollisionModelImpact:
            response = new (allocator_) VEQDynCollisionByForce(allocator_, a, b, contact);
            break;
        case CollisionModelRestitution:
            response = new (allocator_) VEQDynImpulseBasedCollision(allocator_, a, b, contact);
            break;
        default:
            response = new (*collisionAllocator_) VEQDynCollision(allocator_, a, b, contact);
    }
    if (!response) return;
    auto handle = VEQDynRef<VEQDynCollision>::Adopt(response);
    if (a.AcceptContact(*response) && b.AcceptContact(*response)) collisions_.push_back(std::move(handle));
}

double VEQDynCollisionDetection::GetMaxPenetration() const {
    double deepest = -1.0;
    for (const auto& collision : collisions_)
        deepest = std::max(deepest, collision->GetContactInfo().depth);
    return deepest;
}

double VEQDynCollisionDetection::GetMaxPenetrationRatio(double configuredTolerance) const {
    double largest = 0.0;
    for (const auto& collision : collisions_) {
        const VEQDynCollisionRule* rule = collision->GetCollisionRule();
        const double tolerance = rule ? rule->GetEffectiveTolerance(configuredTolerance) : configuredTolerance;
        if (tolerance > 0.0) largest = std::max(largest, collision->GetContactInfo().depth / tolerance);
    }
    return largest;
}
