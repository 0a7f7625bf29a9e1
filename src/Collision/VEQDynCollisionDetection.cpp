#include "Collision/VEQDynCollisionDetection.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "Collision/VEQDynCollisionReduction.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Model/VEQDynArealCollisionReaction.h"
#include "Model/VEQDynImpulseBasedCollision.h"

namespace {

/// A gap below this (user units) counts as touching, and so does one within the contact tolerance of the bodies.
constexpr double smallGap = 1e-4;

/// A pair may have this many contacts before some are left out.
constexpr std::size_t manyContacts = 4;

/// Order of the touching elements, A's first. Contacts are few, so insertion sort; equal ones keep their order.
void SortByElements(std::vector<VEQDynCDContact>& contacts) {
    const auto key = [](const VEQDynCDContact& contact) { return std::tie(contact.elementA, contact.elementB); };
    for (std::size_t i = 1; i < contacts.size(); ++i) {
        for (std::size_t k = i; k > 0 && key(contacts[k]) < key(contacts[k - 1]); --k)
            std::swap(contacts[k], contacts[k - 1]);
    }
}

bool IsCompound(const VEQDynCollidable& collidable) {
    return collidable.GetShape()->GetKind() == eCompound;
}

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

void VEQDynCollisionDetection::AddCollidable(VEQDynCollidable& collidable) {
    if (collidable.detectorPlace >= 0) return;
    collidable.detectorPlace = static_cast<int>(collidables_.size());
    collidables_.emplace_back(&collidable);
    collidablesChanged_ = true;
}

void VEQDynCollisionDetection::RemoveCollidable(VEQDynCollidable& collidable) {
    if (collidable.detectorPlace < 0) return;
    collidables_[static_cast<std::size_t>(std::exchange(collidable.detectorPlace, -1))].Reset();
    collidablesChanged_ = true;
}

void VEQDynCollisionDetection::TakeOverCollidables() {
    std::erase_if(collidables_, [](const auto& collidable) { return !collidable; });
    std::vector<const VEQDynKDOP*> bounds;
    for (const auto& collidable : collidables_) {
        collidable->detectorPlace = static_cast<int>(bounds.size());
        bounds.push_back(&collidable->GetKDOP());
    }
    if (broadPhase_) broadPhase_->SetObjects(std::move(bounds));
    collidablesChanged_ = false;
}

void VEQDynCollisionDetection::ComputeCollisions(bool modelChanged) {
    collisions_.clear();
    if (collidablesChanged_) TakeOverCollidables();
    if (method_ == eBroadPhaseNoDetector) return;
    if (!broadPhase_) {
        for (const auto& collidable : collidables_)
            collidable->ComputeBoundingVolume();  // also tells whether it has left the world
        const int nb = static_cast<int>(collidables_.size());
        for (int i = 0; i < nb; ++i) {
            for (int j = i + 1; j < nb; ++j)
                ComputePair(i, j, modelChanged);
        }
        return;
    }
    for (const auto& collidable : collidables_)
        collidable->UpdateKDOP(broadPhase_->GetDirections());
    broadPhase_->Update();
    broadPhase_->GetPairs().ForEachPair([&](int i, int j) { ComputePair(i, j, modelChanged); });
}

bool VEQDynCollisionDetection::IsIgnored(TYVDynCollisionRuleType rule) const {
    return rule == NoCollisionNoReaction ||
           (rule == DefaultCollision && method_ != eBroadPhaseBasic && !solver_.IsCollisionDetectionEnabled());
}

void VEQDynCollisionDetection::ComputePair(int i, int j, bool modelChanged) {
    VEQDynCollidable& a = *collidables_[static_cast<std::size_t>(i)];
    VEQDynCollidable& b = *collidables_[static_cast<std::size_t>(j)];
    if (!a.GetShape() || !b.GetShape()) return;
    if (a.IsFrozen() || b.IsFrozen() || (a.IsFixed() && b.IsFixed())) return;
    const bool atRest = !a.IsActive() && !b.IsActive();
    if (atRest && (!modelChanged || method_ == eBroadPhaseBasic)) return;

    // A rule about some parts says nothing about the others.
    const bool isPerPart = (IsCompound(a) || IsCompound(b)) && VEQDynCollidable::HaveRulesForParts(a, b);
    if (!isPerPart && IsIgnored(VEQDynCollidable::FilterPair(a, b))) return;

    VEQDynContactData response;
    response.indexA = i;
    response.indexB = j;
    if (atRest) {
        response.featureA = response.featureB = VEQDynContactData::noFeature;
        response.normal = {1, 0, 0};
        response.depth = -1.0;
        AddResponse(a, b, response, {});
        return;
    }

    FindContacts(a, b);
    TYVDynFactory& factory = solver_.GetFactory();
    const double touchingGap =
        std::max({ToImplDistance(factory, smallGap), a.GetContactTolerance(), b.GetContactTolerance()});
    const bool isPerContact = IsCompound(a) || IsCompound(b);
    VEQDynContactLaw law;
    for (std::size_t k = 0; k < contacts_.size(); ++k) {
        const VEQDynCDContact& contact = contacts_[k];
        if (k == 0 || isPerContact) law = VEQDynContactLaw::Find(a, contact.elementA, b, contact.elementB);
        if (isPerPart && IsIgnored(law.type)) continue;
        response.featureA = contact.elementA;
        response.featureB = contact.elementB;
        response.normal = contact.normal;
        const double depth = ToImplDistance(factory, contact.depth);
        response.depth = depth > -touchingGap ? std::max(depth, 0.0) : depth;
        response.point = ToImplDistanceVector(factory, contact.point - contact.depth * contact.normal);  // on A
        AddResponse(a, b, response, law);
    }
}

/// Shapes are in the host's units.
void VEQDynCollisionDetection::FindContacts(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    TYVDynFactory& factory = solver_.GetFactory();
    contacts_.clear();
    narrowPhase_.ComputePair({a.GetShape(), FromImplTransformation(factory, a.GetTransformationRef())},
                             {b.GetShape(), FromImplTransformation(factory, b.GetTransformationRef())}, &contacts_);
    if (contacts_.size() > manyContacts && a.IsContactReductionAllowed() && b.IsContactReductionAllowed()) {
        VEQDynCollisionReduction::Run(contacts_, 0);
    }
    SortByElements(contacts_);
}

void VEQDynCollisionDetection::AddContact(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact,
                                          const VEQTYV3Point* triangle) {
    const VEQDynContactLaw law = VEQDynContactLaw::Find(a, contact.featureA, b, contact.featureB);
    if (IsIgnored(law.type)) return;
    VEQDynCollision* response = AddResponse(a, b, contact, law);
    if (response && triangle) response->SetTriangle(triangle);
}

/// Null when the contact does not count.
VEQDynCollision* VEQDynCollisionDetection::AddResponse(VEQDynCollidable& a, VEQDynCollidable& b,
                                                       const VEQDynContactData& found, const VEQDynContactLaw& law) {
    // Wheels touch by another radius than that of their shape.
    VEQDynContactData contact = found;
    bool isCorrected = false, isKept = false;
    for (const auto& [collidable, feature] : {std::pair(&a, contact.featureA), std::pair(&b, contact.featureB)}) {
        double correction = 0.0;
        if (!collidable->GetPartContactParameters(correction, isKept, static_cast<int>(feature))) continue;
        contact.depth -= ToImplDistance(solver_.GetFactory(), correction);
        isCorrected = true;
    }
    if (isCorrected && !isKept && contact.depth < 0.0) return nullptr;

    const VEQDynCollisionModel* model = law.rule ? law.rule->GetCollisionModel() : solver_.GetDefaultCollisionModel();
    VEQDynCollision* response = nullptr;
    const bool followsModel = model && solver_.GetMotionSolver().FollowsCollisionModels();
    switch (followsModel ? model->GetType() : CollisionModelConstraint) {
        case CollisionModelImpact:
            response = new (allocator_) VEQDynCollisionByForce(allocator_, a, b, contact, law);
            break;
        case CollisionModelRestitution:
            response = new (allocator_) VEQDynImpulseBasedCollision(allocator_, a, b, contact, law);
            break;
        default:
            response = new (*collisionAllocator_) VEQDynCollision(allocator_, a, b, contact, law);
    }
    if (!response) return nullptr;
    auto handle = VEQDynRef<VEQDynCollision>::Adopt(response);
    if (!a.AcceptContact(*response) || !b.AcceptContact(*response)) return nullptr;
    collisions_.push_back(std::move(handle));
    return response;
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
