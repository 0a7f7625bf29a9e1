#include "Collision/VEQDynCollisionDetection.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <tuple>
#include <utility>

#include "Collision/FrictionLever.h"
#include "Collision/SupportFaceClipper.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Collision/VEQDynCollisionReduction.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Frame/HostMessages.h"
#include "Frame/LoadTimeSwitches.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynDebugGlobals.h"
#include "Model/Contacts/RollingOnCorners.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Controllers/LedBody.h"
#include "Model/LastWay.h"
#include "Model/Simulation.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/Fetch.h"

namespace {

/// A gap below this counts as touching, and so does one within the contact tolerance of the bodies.
constexpr double smallGap = 1e-4;  // metres
constexpr double atOnce = 0.1;     // as a share of the step: what a blow brings together elsewhere by then touches now

/// A pair may have this many contacts before some are left out.
constexpr std::size_t manyContacts = 4;

/// Pairs that are looked at in one go: so few that their contacts are still at hand when they are put in order.
constexpr std::size_t manyPairs = 1 << 11;

/// Pairs that a thread takes at a time: few, because one of them may take as long as a thousand others.
constexpr int pairsPerTurn = 8;
constexpr int collidablesPerTurn = 64;
constexpr int collidablesPerHelper = 256;  // take longer than it takes to wake one

constexpr int mostThreads = 256;

/// Order of the touching elements, A's first. Contacts are few, so insertion sort; equal ones keep their order.
void SortByElements(std::vector<VEQDynCDContact>& contacts) {
    const auto key = [](const VEQDynCDContact& contact) { return std::tie(contact.elementA, contact.elementB); };
    for (std::size_t i = 1; i < contacts.size(); ++i) {
        for (std::size_t k = i; k > 0 && key(contacts[k]) < key(contacts[k - 1]); --k)
            std::swap(contacts[k], contacts[k - 1]);
    }
}

/// A ball touches smooth ground in one place, though its faces meet there. Held by those beside it as well, as by a pit
/// that it has pressed into the ground, it would be braked all the way, the more the longer the step. Only where it is
/// so slow that its weight turns it back from one face to the next within a step, it lies on both.
void LeaveFacesBeside(const VEQDynCollidable& a, const VEQDynCollidable& b, double h,
                      std::vector<VEQDynCDContact>& contacts) {
    constexpr double smooth = 0.99;  // cosine between the normals
    const auto isBall = [](const VEQDynCollidable& one) { return one.GetShape()->GetNbRestingContacts() == 1; };
    const VEQDynPhysical *ball = (isBall(a) ? a : b).AsPhysical(), *ground = (isBall(a) ? b : a).AsPhysical();
    if (contacts.size() < 2 || isBall(a) == isBall(b) || !ball || !ground || !ball->GetWorld()) return;
    const VEQDynCDContact below = *std::ranges::max_element(contacts, {}, &VEQDynCDContact::depth);
    if (below.isAhead) return;
    const VEQTYV3Vector rolling =
        ball->GetVelocity().linear -
        (ground->IsFixed() ? VEQTYV3Vector() : ground->GetPointVelocity(ball->GetState().comPosition));
    const double speed = rolling.Norm(), fall = h * ball->GetWorld()->GetGravity().Norm();
    std::erase_if(contacts, [&](const VEQDynCDContact& beside) {
        const double bend = (beside.normal - below.normal).Norm();
        return bend > 0.0 && Dot(beside.normal, below.normal) > smooth && (beside.isAhead || speed > bend * fall);
    });
}

/// From the origin of its frame to its farthest point.
double MeasureReach(const VEQDynShape& shape) {
    VEQTYV3Vector min, max;
    shape.GetLocalAABB(min, max);
    return VEQTYV3Vector(std::max(-min.x, max.x), std::max(-min.y, max.y), std::max(-min.z, max.z)).Norm();
}

/// No point of a ball around the origin of a frame goes farther from one of its placements to another.
double MeasureWay(const VEQTYVTransformation& from, const VEQTYVTransformation& to, double radius) {
    const VEQTYV3x3Matrix turn = to.GetMatrix() - from.GetMatrix();
    const double square = turn.GetRow(0).SquareNorm() + turn.GetRow(1).SquareNorm() + turn.GetRow(2).SquareNorm();
    return (to.GetVector() - from.GetVector()).Norm() + radius * std::sqrt(square);
}

/// Whether contacts of a shape with another one may differ when A and B are exchanged. Ground and surfaces that are not
/// convex have operators for one order alone.
bool DependOnOrder(const VEQDynShape& shape, const VEQDynShape& other) {
    const TYVDynShapeEnum kind = other.GetKind();
    return kind != ePlane && kind != eHeightField && (kind != eMesh || other.IsConvex() || !shape.IsConvex());
}

/// Where a body gets to in a step if nothing changes its velocity.
struct Drift {
    Drift(const VEQDynPhysical& body, double h) : start(body.GetTransformationRef()), placement(start) {
        if (body.IsFixed() || IsLed(body)) return;
        const VEQTYV3Vector centre = body.GetState().comPosition, turn = body.GetTurnOfSurface();
        VEQTYV3x3Matrix rotation;
        rotation.SetRotation(turn, h * turn.Norm());
        placement = {centre + h * body.GetVelocity().linear + rotation * (start.GetVector() - centre),
                     rotation * start.GetMatrix()};
    }
    /// Of a point of the body that gets there.
    VEQTYV3Vector GetWay(const VEQTYV3Point& point) const { return point - start * (placement.Inverse() * point); }

    VEQTYVTransformation start, placement;
};

/// Two that slide along each other until they meet have the place of it elsewhere now. Returns how much that of A
/// counts. The faster one turns on its axle, the more: beside its own place, the surface of a roller would seem to come
/// up.
double GetShareOfPlace(const VEQDynPhysical& a, const VEQDynPhysical& b, double h) {
    constexpr double slight = 0.01;  // radians in a step
    const auto measure = [&](const VEQDynPhysical& body) {
        if (body.IsFixed()) return 0.0;
        const bool isLoose = body.constraints.empty() && !body.tree;
        const VEQTYV3Vector onAxle = body.GetVelocity().angular - body.GetTurnOfSurface();
        return (isLoose ? 0.0 : h * h * onAxle.SquareNorm()) + slight * slight;
    };
    const double ofA = measure(a), ofB = measure(b);
    return ofA / (ofA + ofB);
}

/// Whether contacts have held two bodies apart in the last step. Those that came together faster than loads bring them
/// have met by a blow.
bool WerePressed(const VEQDynPhysical& a, const VEQDynPhysical& b, double speedByLoads) {
    const auto hasPushed = [&](const VEQDynRef<VEQDynCollision>& contact) {
        const VEQDynContactData& info = contact->GetContactInfo();
        return !info.isAhead && contact->GetRowMultipliers()[0] > 0.0 &&
               -Dot(contact->GetSliding(), info.normal) <= speedByLoads;
    };
    return std::ranges::any_of(std::array{a.FindCollisionMapItem(b), b.FindCollisionMapItem(a)}, [&](const auto* item) {
        return item && item->GetAge() == -1 && std::ranges::any_of(item->GetCollisions(), hasPushed);
    });
}

/// Whether two bodies have touched in the last step on a side that looks this way, from B towards A. What hooks into
/// the other one, as rings of a chain do, touches it on several.
bool HaveTouchedOnSide(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Vector& normal) {
    constexpr double sameSide = 0.7;  // cosine
    const auto isOnSide = [&](const VEQDynRef<VEQDynCollision>& contact) {
        const VEQDynContactData& info = contact->GetContactInfo();
        return !info.isAhead && (contact->GetCollidableA() == &a ? 1.0 : -1.0) * Dot(info.normal, normal) > sameSide;
    };
    return std::ranges::any_of(std::array{a.FindCollisionMapItem(b), b.FindCollisionMapItem(a)}, [&](const auto* item) {
        return item && item->GetAge() == -1 && std::ranges::any_of(item->GetCollisions(), isOnSide);
    });
}

/// Whether one of two bodies that have touched in the last step rolls on its corners on the other one.
bool RollOnCorners(const VEQDynPhysical& a, const VEQDynPhysical& b) {
    const auto rolls = [](const VEQDynRef<VEQDynCollision>& contact) {
        const VEQDynContactData& info = contact->GetContactInfo();
        return FindRollingOnCorners(*contact->GetCollidableA(), -info.normal, info.point) ||
               FindRollingOnCorners(*contact->GetCollidableB(), info.normal, info.point + info.depth * info.normal);
    };
    return std::ranges::any_of(std::array{a.FindCollisionMapItem(b), b.FindCollisionMapItem(a)}, [&](const auto* item) {
        return item && std::ranges::any_of(item->GetCollisions(), rolls);
    });
}

/// Makes what the first touch of a mesh needs to know of all of it: that takes long, and nobody expects it in mid-run.
void PrepareForTouches(const VEQDynShape& shape) {
    if (shape.GetKind() == eCompound) {
        for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(shape).GetParts()) {
            if (part.shape) PrepareForTouches(*part.shape);
        }
    }
    if (shape.GetKind() != eMesh || shape.IsConvex()) return;
    const auto& mesh = static_cast<const VEQDynMesh&>(shape);
    if (!mesh.GetBoxTree()) return;  // it deforms
    mesh.GetPlaces();
    mesh.GetTopology();
}

}  // namespace

/// Simple responses of one thread. They serve again once nobody else needs them, so that a steady simulation makes
/// none.
class VEQDynCollisionDetection::ResponsePool {
public:
    void BeginPass() { nbTried_ = 0; }
    /// Null when all are in use.
    VEQDynCollision* Take() {
        for (; nbTried_ < responses_.size(); ++nbTried_) {
            VEQDynCollision* response = responses_[next_].Get();
            if (++next_ == responses_.size()) next_ = 0;
            Fetch(*responses_[next_]);
            if (response->GetNbRef() > 1) continue;
            ++nbTried_;
            return response;
        }
        return nullptr;
    }
    void Add(const VEQDynRef<VEQDynCollision>& response) {
        responses_.push_back(response);
        ++nbTried_;
    }

private:
    std::vector<VEQDynRef<VEQDynCollision>> responses_;
    std::size_t next_ = 0;     // after the one that has been taken last
    std::size_t nbTried_ = 0;  // in this pass
};

/// What one thread works with, and what it has found.
struct VEQDynCollisionDetection::Worker {
    /// What a response is made of that is left to the caller's thread: the host's allocator serves one at a time.
    struct Order {
        VEQDynContactData data;
        VEQDynContactLaw law;
    };

    explicit Worker(VEQMemAllocator& client) : narrowPhase(client) {}

    VEQDynNarrowPhase narrowPhase;
    SupportFaceClipper clipper;
    std::vector<VEQDynCDContact> found;                 // of the pair in hand, in the host's units
    std::vector<VEQDynCDContact> corners;               // of the same, besides those that touch
    std::vector<VEQDynRef<VEQDynCollision>> responses;  // null where the next order stands for it
    std::vector<Order> orders;
    ResponsePool pool;
};

/// What each pass reads of a collidable, pair after pair. These stand side by side, so that they stay at hand in large
/// heaps. Shapes are in the host's units.
struct alignas(64) VEQDynCollisionDetection::Placed {
    VEQTYVTransformation placement;
    const VEQDynShape* shape = nullptr;
    double reach = 0.0;    // how far loads may take it in the step
    VEQTYV3Vector drift;   // where its speed takes it besides
    double leap = 0.0;     // how far what has changed its speed in the last step takes it in this one
    VEQTYV3Vector stride;  // where its speed takes it in the step
    double margin = 0.0;   // of a gap that is surely one
    double radius = 0.0;   // of a ball around the origin of its frame that holds it
    double gone = 0.0;     // at least as far as any of its points has gone from pass to pass
    bool isConvex = false;
    bool isPlain = false;  // something may be kept of the pairs that it belongs to
    const VEQDynCollidable* carrier = nullptr;

    VEQDynNarrowPhase::Operand GetOperand() const { return {shape, placement, 0, 0, carrier}; }
};

VEQDynCollisionDetection::VEQDynCollisionDetection(VEQMemAllocator& allocator, Simulation& solver,
                                                   VEQDynBroadPhaseMethod method)
    : allocator_(allocator), solver_(solver), method_(method) {
    if (method >= eBroadPhaseDefault && method < eBroadPhaseNoDetector) broadPhase_.emplace(method);
    SetNbThreads(Switches.nbCollisionThreads);
    SetWarmStart(VEQTYVGetEnv(Listed("VEQDynUseInitNarrowCD")).GetText()[0] == '1');
}

VEQDynCollisionDetection::~VEQDynCollisionDetection() = default;

void VEQDynCollisionDetection::SetNbThreads(int nbThreads) {
    if (nbThreads < 1) return;
    threads_.emplace(std::min(nbThreads, mostThreads));
    workers_.resize(threads_->GetNbThreads());
    if (workers_.size() > 1 && !helpersMemory_)
        helpersMemory_.reset(VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr));
    for (std::unique_ptr<Worker>& worker : workers_) {
        if (!worker)
            worker =
                std::make_unique<Worker>(&worker != &workers_.front() && helpersMemory_ ? *helpersMemory_ : allocator_);
    }
}

void VEQDynCollisionDetection::SetWarmStart(bool isWarm) {
    warmStart_.reset();
    if (isWarm) warmStart_.emplace().Resize(collidables_.size());
}

void VEQDynCollisionDetection::AddCollidable(VEQDynCollidable& collidable) {
    if (collidable.detectorIndex >= 0) return;
    collidable.detectorIndex = collidables_.size();
    collidables_.emplace_back(&collidable);
    collidablesChanged_ = true;
}

void VEQDynCollisionDetection::RemoveCollidable(VEQDynCollidable& collidable) {
    if (collidable.detectorIndex < 0) return;
    collidables_[std::exchange(collidable.detectorIndex, -1)].Reset();
    collidablesChanged_ = true;
}

void VEQDynCollisionDetection::TakeOverCollidables() {
    std::vector<int> newNumbers;  // of the former collidables; −1 for those that have left
    newNumbers.reserve(collidables_.size());
    int nbLeft = 0;
    for (const auto& collidable : collidables_)
        newNumbers.push_back(collidable ? nbLeft++ : -1);
    std::erase_if(collidables_, [](const auto& collidable) { return !collidable; });
    for (std::size_t i = 0; i < newNumbers.size(); ++i) {
        if (newNumbers[i] >= 0 && i < placed_.size()) placed_[newNumbers[i]] = placed_[i];
    }
    placed_.resize(collidables_.size());
    std::vector<const VEQDynKDOP*> bounds;
    bounds.reserve(collidables_.size());
    for (const auto& collidable : collidables_) {
        collidable->detectorIndex = bounds.size();
        bounds.push_back(&collidable->GetKDOP());
    }
    if (broadPhase_) broadPhase_->SetObjects(std::move(bounds), newNumbers);
    if (warmStart_) warmStart_->Resize(collidables_.size());
    collidablesChanged_ = false;
}

void VEQDynCollisionDetection::ComputeCollisions(bool modelChanged) {
    ClearCollisions();
    pairs_.clear();  // of a pass that ended with an exception
    for (const auto& worker : workers_)
        worker->pool.BeginPass();
    if (collidablesChanged_) TakeOverCollidables();
    if (method_ == eBroadPhaseNoDetector) return;
    FindLively();
    if (!broadPhase_) {
        for (const auto& collidable : collidables_)
            collidable->ComputeBoundingVolume();  // also tells whether it has left the world
        const int nb = collidables_.size();
        for (int i = 0; i < nb; ++i)
            NotePlace(i);
        for (int i = 0; i < nb; ++i) {
            for (int j = i + 1; j < nb; ++j)
                AddPair(i, j, -1, modelChanged);
        }
    } else {
        UpdateBounds();
        broadPhase_->Update(areElsewhere_);
        const VEQDynCDSPOverlapMgr& pairs = broadPhase_->GetPairs();
        gaps_.resize(pairs.GetNbNumbers());
        memories_.resize(pairs.GetNbNumbers());
        for (const int number : pairs.GetNewNumbers()) {
            memories_[number].Forget();
            gaps_[number] = {};
        }
        pairs.ForEachPair([&](int i, int j, int number) {
            if (modelChanged || areLively_[i] || areLively_[j]) AddPair(i, j, number, modelChanged);
        });
    }
    ComputePairs(modelChanged);
    if (warmStart_) RememberSearches();
    for (std::size_t i = 0; i < collidables_.size(); ++i) {
        // Those with wheels do, also while they are fixed.
        if (areLively_[i] || (!placed_[i].isPlain && collidables_[i]->IsFixed()))
            collidables_[i]->ChooseContacts(collisions_);
    }
}

void VEQDynCollisionDetection::FindLively() {
    areLively_.resize(collidables_.size());
    areWatched_.resize(collidables_.size());
    haveChanged_.resize(collidables_.size());
    for (std::size_t i = 0; i < collidables_.size(); ++i) {
        VEQDynCollidable& collidable = *collidables_[i];
        const bool isActive = collidable.IsActive();
        haveChanged_[i] = collidable.isQueued;
        areWatched_[i] = isActive || collidable.isQueued;
        areLively_[i] = areWatched_[i] || collidable.hasOldBounds;
        collidable.hasOldBounds = isActive;  // it will be elsewhere in the next pass
    }
}

bool VEQDynCollisionDetection::HasLookedAt(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    return std::ranges::any_of(std::array{&a, &b}, [this](const VEQDynCollidable* collidable) {
        const std::size_t index = collidable->detectorIndex;
        return index >= areWatched_.size() || areWatched_[index];
    });
}

void VEQDynCollisionDetection::RememberSearches() {
    for (const auto& worker : workers_)
        warmStart_->MergeThreadList(worker->narrowPhase.GetNewPairs());
    warmStart_->Age();
}

void VEQDynCollisionDetection::UpdateBounds() {
    std::atomic<bool> hasLeaving = false;
    areElsewhere_.resize(collidables_.size());
    const auto update = [&](int i, int) {
        areElsewhere_[i] = 0;
        if (!areLively_[i]) return;
        VEQDynCollidable& collidable = *collidables_[i];
        collidable.UpdateKDOP(broadPhase_->GetDirections());
        NotePlace(i);
        areElsewhere_[i] = placed_[i].shape != nullptr;
        if (!collidable.IsOutsideWorld() && !collidable.IsInsideWorldBox()) hasLeaving = true;
    };
    int nbShapes = 0;  // who has none takes hardly any time
    for (std::size_t i = 0; i < placed_.size(); ++i)
        nbShapes += areLively_[i] && placed_[i].shape;
    threads_->Run(collidables_.size(), collidablesPerTurn, update, nbShapes / collidablesPerHelper);
    if (!hasLeaving) return;
    for (const auto& collidable : collidables_)
        collidable->LeaveWorldIfOutside();
}

void VEQDynCollisionDetection::NotePlace(int i) {
    constexpr double clearly = 1e-3;  // as a share of the larger shape: more than what counts as touching
    const VEQDynCollidable& collidable = *collidables_[i];
    Placed& placed = placed_[i];
    const Placed former = std::exchange(placed, {});
    if (!collidable.GetShape()) return;
    TYVDynFactory& factory = solver_.GetFactory();
    const auto touching =
        VEQDynNarrowPhase::Place(collidable, FromImplTransformation(factory, collidable.GetTransformationRef()));
    placed.shape = touching.shape;
    placed.placement = touching.placement;
    placed.carrier = touching.carrier;
    if (former.shape != placed.shape) {
        PrepareForTouches(*placed.shape);
        haveChanged_[i] = true;
    }
    if (former.shape == placed.shape && !haveChanged_[i]) {
        placed.radius = former.radius;
        placed.gone = former.gone + MeasureWay(former.placement, placed.placement, placed.radius);
    } else {  // its gaps are measured anew: one that the host brings back from far away must not count from there
        placed.radius = MeasureReach(*placed.shape);
    }
    placed.reach = FromImplDistance(factory, collidable.reach);
    placed.drift = FromImplDistanceVector(factory, collidable.drift);
    if (const VEQDynPhysical* body = collidable.AsPhysical(); body && body->IsActive()) {
        const double h = solver_.GetStep();
        placed.leap = FromImplDistance(factory, h * h * body->GetAcceleration()[0].Norm());
        placed.stride = FromImplDistanceVector(factory, h * body->GetVelocity().linear);
    }
    placed.margin = clearly * placed.shape->GetDiameter();
    placed.isConvex = placed.shape->IsConvex();
    // Nothing is kept of parts, and rays may meet what their shape is apart from.
    const TYVDynShapeEnum kind = placed.shape->GetKind();
    placed.isPlain = kind != eCompound && kind != eSphereSet && placed.shape->GetMetaData().GetNbRays() == 0;
}

/// Whether two convex shapes are still apart, by more than loads may bring them together, along the direction that has
/// told them apart before.
bool VEQDynCollisionDetection::AreStillApart(const Pair& pair) {
    const Placed &a = placed_[pair.i], &b = placed_[pair.j];
    if (warmStart_ || pair.number < 0 || !a.isPlain || !b.isPlain || !a.isConvex || !b.isConvex) return false;
    Gap& gap = gaps_[pair.number];
    if (gap.direction == VEQTYV3Vector()) return false;
    const double gone = a.gone + b.gone, needed = a.reach + b.reach + std::max(a.margin, b.margin) +
                                                  std::abs(Dot(a.drift - b.drift, gap.direction));
    if (gap.end - gone > needed) return true;
    const double distance = MeasureGapAlong(gap.direction, a, b);
    gap.end = gone + distance;
    return distance > needed;
}

void VEQDynCollisionDetection::AddPair(int i, int j, int number, bool modelChanged) {
    if (pairs_.size() == manyPairs) ComputePairs(modelChanged);
    pairs_.push_back({i, j, number});
}

void VEQDynCollisionDetection::ComputePairs(bool modelChanged) {
    if (pairs_.empty()) return;
    for (const auto& worker : workers_) {
        worker->responses.clear();
        worker->orders.clear();
    }
    const int nbPairs = pairs_.size();
    const int perTurn = gpDebugGlobals ? nbPairs : pairsPerTurn;  // the debug plug-in watches one operator at a time
    threads_->Run(nbPairs, perTurn, [&](int k, int thread) {
        constexpr int ahead = 8;
        if (k + ahead < nbPairs && pairs_[k + ahead].number >= 0) {
            Fetch(placed_[pairs_[k + ahead].j]);
            Fetch(gaps_[pairs_[k + ahead].number]);
        }
        Pair& pair = pairs_[k];
        pair.worker = thread;
        ComputePair(pair, modelChanged, *workers_[thread]);
    });

    for (const Pair& pair : pairs_) {
        if (pair.nbContacts == 0) continue;
        VEQDynCollidable& a = *collidables_[pair.i];
        VEQDynCollidable& b = *collidables_[pair.j];
        Worker& worker = *workers_[pair.worker];
        std::size_t nbServed = 0;
        for (int k = pair.firstContact; k < pair.firstContact + pair.nbContacts; ++k) {
            VEQDynRef<VEQDynCollision>& response = worker.responses[k];
            if (!response) {
                const Worker::Order& order = worker.orders[pair.firstOrder + nbServed++];
                response = NewResponse(a, b, order.data, order.law, worker);
            }
            const auto isApart = [&](const VEQDynContactData& contact) {
                return contact.isAhead || (pair.isKept && contact.depth < 0.0);
            };
            const bool areApart = response && isApart(response->GetContactInfo());
            AddResponse(std::move(response), areApart);
        }
    }
    pairs_.clear();
}

void VEQDynCollisionDetection::Convert(const VEQDynCDContact& found, VEQDynContactData& contact) const {
    TYVDynFactory& factory = solver_.GetFactory();
    contact.featureA = found.elementA;
    contact.featureB = found.elementB;
    contact.normal = found.normal;
    contact.depth = ToImplDistance(factory, found.depth);
    contact.point = ToImplDistanceVector(factory, found.point - found.depth * found.normal);  // on A
    contact.frictionLever = found.frictionLever;
    contact.isAhead = found.isAhead;
}

bool VEQDynCollisionDetection::IsIgnored(TYVDynCollisionRuleType rule) const {
    return rule == NoCollisionNoReaction ||
           (rule == DefaultCollision && method_ != eBroadPhaseBasic && !solver_.IsCollisionDetectionEnabled());
}

bool VEQDynCollisionDetection::IsCompound(const VEQDynCollidable& collidable) {
    return collidable.GetShape()->GetKind() == eCompound;
}

VEQDynNarrowPhase& VEQDynCollisionDetection::GetNarrowPhase(int thread) {
    return workers_[thread]->narrowPhase;
}

bool VEQDynCollisionDetection::IsIgnored(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const bool isPerPart = (IsCompound(a) || IsCompound(b)) && VEQDynCollidable::HaveRulesForParts(a, b);
    return !isPerPart && IsIgnored(VEQDynCollidable::FilterPair(a, b));
}

std::span<const VEQTYV3Vector> VEQDynCollisionDetection::GetDirections() const {
    return broadPhase_ ? std::span<const VEQTYV3Vector>(broadPhase_->GetDirections())
                       : std::span<const VEQTYV3Vector>();
}

/// Changes nothing but the pair, what is kept of it, and the worker.
void VEQDynCollisionDetection::ComputePair(Pair& pair, bool modelChanged, Worker& worker) {
    const bool atRest = !areWatched_[pair.i] && !areWatched_[pair.j];
    if (atRest && (!modelChanged || method_ == eBroadPhaseBasic)) return;
    const bool isNew = haveChanged_[pair.i] || haveChanged_[pair.j];
    if (isNew && pair.number >= 0) gaps_[pair.number] = {};
    if (!atRest && AreStillApart(pair)) return;
    if (pair.number >= 0) Fetch(memories_[pair.number].found);

    VEQDynCollidable& a = *collidables_[pair.i];
    VEQDynCollidable& b = *collidables_[pair.j];
    if (!a.GetShape() || !b.GetShape()) return;
    if (a.IsOutsideWorld() || b.IsOutsideWorld() || (a.IsFixed() && b.IsFixed())) return;

    // A rule about some parts says nothing about the others.
    const bool isPerPart = (IsCompound(a) || IsCompound(b)) && VEQDynCollidable::HaveRulesForParts(a, b);
    if (const auto rule = VEQDynCollidable::FilterPair(a, b); !isPerPart && IsIgnored(rule)) {
        if (pair.number >= 0 && rule == NoCollisionNoReaction) gaps_[pair.number] = {{1.0, 0.0, 0.0}, HUGE_VAL};
        return;
    }

    pair.firstContact = worker.responses.size();
    pair.firstOrder = worker.orders.size();
    double touchingGap = 0.0;
    const bool touchesByVertices = a.GetVertexRadius() > 0.0 || b.GetVertexRadius() > 0.0;
    const auto add = [&](VEQDynContactData& contact, const VEQDynContactLaw& law) {
        if (!CorrectDepth(a, b, contact, touchingGap)) return;
        VEQDynCollision* response = law.rule ? nullptr : worker.pool.Take();
        if (response) {
            response->Renew(a, b, contact, law);
        } else {
            worker.orders.push_back({contact, law});
        }
        worker.responses.emplace_back(response);
        ++pair.nbContacts;
    };
    VEQDynContactData response;
    response.indexA = pair.i;
    response.indexB = pair.j;
    if (atRest || touchesByVertices) {  // a cloth looks for its contacts by itself
        response.featureA = response.featureB = VEQDynContactData::noFeature;
        response.normal = {1, 0, 0};
        response.depth = -1.0;
        add(response, {});
        return;
    }

    FindContacts(pair, worker);
    if (!pair.isKept) {
        touchingGap = std::max({smallGap * (a.GetWorld() ? a.GetWorld()->GetMetre() : 1.0), a.GetContactTolerance(),
                                b.GetContactTolerance()});
    }
    const bool isPerContact = IsCompound(a) || IsCompound(b);
    VEQDynContactLaw law;
    for (std::size_t k = 0; k < worker.found.size(); ++k) {
        const VEQDynCDContact& contact = worker.found[k];
        if (k == 0 || isPerContact) law = VEQDynContactLaw::Find(a, contact.elementA, b, contact.elementB);
        if (isPerPart && IsIgnored(law.type)) continue;
        Convert(contact, response);
        add(response, law);
    }
}

void VEQDynCollisionDetection::ForgetPairs() {
    gaps_.clear();
    memories_.clear();
}

/// Of two bodies that loads may bring together in the step; in the host's units.
double VEQDynCollisionDetection::GetReach(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const bool areBodies = a.GetObjectType() == eRigidBody && b.GetObjectType() == eRigidBody;
    return areBodies ? FromImplDistance(solver_.GetFactory(), a.reach + b.reach) : 0.0;
}

static bool IsWheel(const VEQDynCollidable& one) {
    const VEQDynPhysical* body = one.AsPhysical();
    return body && (body->tree || !body->constraints.empty()) && TouchedShape(one).FindAxis();
}

/// Shapes are in the host's units.
void VEQDynCollisionDetection::FindContacts(Pair& pair, Worker& worker) {
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool areConvex = placedA.isConvex && placedB.isConvex;
    const bool areKept = pair.number >= 0 && placedA.isPlain && placedB.isPlain && !warmStart_;
    PairMemory* memory = areKept ? &memories_[pair.number] : nullptr;
    if (pair.number >= 0 && (haveChanged_[pair.i] || haveChanged_[pair.j]))
        memories_[pair.number].Forget();  // may be of another shape

    std::vector<VEQDynCDContact>& contacts = worker.found;
    contacts.clear();
    const auto isLed = [](const VEQDynCollidable& one) {
        const VEQDynPhysical* body = one.AsPhysical();
        return body && (IsLed(*body) || body->GetMotionNotes().isPushedOn);
    };
    const bool isAnyLed = isLed(a) || isLed(b);
    const double wayOfCorners = GetWayOfCorners(pair, isAnyLed);
    const bool isAnyField = a.GetForceField() || b.GetForceField();  // water that came late would push a raft on
    const bool mayLast = memory && !isAnyLed && !isAnyField && wayOfCorners == 0.0 &&
                         placedA.reach + placedB.reach == 0.0 &&
                         (placedA.stride - placedB.stride).Norm() < GetSlightWay(pair);
    if (mayLast && CarryContactsAlong(pair, contacts)) return;
    if (memory && memory->found.isKept) memory->found.isKept = false;
    worker.narrowPhase.SetBodies(a, b, solver_.GetStep());
    if (areConvex || !TakeOverSearch(pair, contacts) || wayOfCorners > 0.0) {
        contacts.clear();
        Search(pair, memory, wayOfCorners, worker);
    }
    if (areConvex && worker.narrowPhase.OnlyGraze()) {
        if (memory) KeepContacts(pair, contacts);
        return;
    }
    // Who is led over an edge tips over whichever corner is left out. Two rectangles overlap in up to eight.
    const std::size_t most = isAnyLed ? 2 * manyContacts : manyContacts;
    if (contacts.empty()) KeepTouch(pair, !isAnyLed, worker);
    if (contacts.empty()) MeetAtOnce(pair, worker);
    const auto reduce = [&](std::size_t first) {
        if (contacts.size() > first + most && a.IsContactReductionAllowed() && b.IsContactReductionAllowed()) {
            VEQDynCollisionReduction::Run(contacts, first);
        }
    };
    if (wayOfCorners > 0.0) {
        const auto isAhead = [](const VEQDynCDContact& contact) { return contact.isAhead; };
        worker.corners.clear();
        std::ranges::copy_if(contacts, std::back_inserter(worker.corners), isAhead);
        std::erase_if(contacts, isAhead);
    }
    const auto isOnePiece = [](const Placed& one) { return one.isConvex || one.shape->GetKind() == ePlane; };
    const double frictionArm =
        isOnePiece(placedA) && isOnePiece(placedB) ? MeasureFrictionArm(contacts, *placedA.shape, *placedB.shape) : 0.0;
    reduce(0);
    SetFrictionLevers(frictionArm, contacts);
    if (IsWheel(a) || IsWheel(b)) AddMiddleOfLine(contacts);
    const std::size_t nbTouching = contacts.size();
    bool areKnown = !pair.isKept && worker.narrowPhase.TellsNearCorners();
    if (GetReach(a, b) > 0.0 && (contacts.empty() || !areConvex)) {
        FindContactsAhead(*a.AsPhysical(), *b.AsPhysical(), areConvex ? 0.0 : wayOfCorners, worker);
        areKnown &= worker.narrowPhase.TellsNearCorners();
    }
    if (wayOfCorners > 0.0 && (nbTouching > 0 || (isAnyLed && !contacts.empty()))) {
        areKnown &= !areConvex || nbTouching > 0;
        AddCornersAhead(pair, areKnown ? 0.0 : wayOfCorners, worker);
    } else if (areConvex && HaveTouchedMore(pair, nbTouching) && GetWayOfPressed(pair) > 0.0) {
        AddCornersAhead(pair, GetSlightWay(pair), worker);
    }
    reduce(nbTouching);
    if (areConvex && !isAnyLed && nbTouching > 0 && contacts.size() > nbTouching)
        KeepCorners(pair, nbTouching, contacts);
    if (!areConvex && !IsCompound(a) && !IsCompound(b)) LeaveFacesBeside(a, b, solver_.GetStep(), contacts);
    SortByElements(contacts);
    if (mayLast && !contacts.empty() && !pair.isKept) KeepContacts(pair, contacts);
}

/// So far loads may bring two bodies together in the step, if they have pressed each other in the last one; else 0.
double VEQDynCollisionDetection::GetWayOfPressed(const Pair& pair) const {
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    if (!a || !b) return 0.0;
    const auto measureWay = [](const VEQDynPhysical& body) {
        return body.IsFixed() ? 0.0 : body.GetMotionNotes().wayByLoads.Norm();
    };
    const double way = measureWay(*a) + measureWay(*b);
    const bool arePressed = way > 0.0 && WerePressed(*a, *b, way / solver_.GetStep());
    return arePressed ? FromImplDistance(solver_.GetFactory(), way) : 0.0;
}

/// Who goes along a curved way does so straight on in each step, and by its end may be a hair away from what loads
/// press him to. They still touch where these close the gap within a step, though the two part. So do those whom a blow
/// has left that near.
void VEQDynCollisionDetection::KeepTouch(Pair& pair, bool keepCorners, Worker& worker) {
    if (!collidables_[pair.i]->AsPhysical() || !collidables_[pair.j]->AsPhysical()) return;
    const VEQDynPhysical &a = *collidables_[pair.i]->AsPhysical(), &b = *collidables_[pair.j]->AsPhysical();
    const double afterBlow = FromImplDistance(solver_.GetFactory(), MeasureGapAfterBlow(a, b, solver_.GetStep())),
                 reach = std::max(GetWayOfPressed(pair), afterBlow);
    if (!(reach > 0.0)) return;
    if (RollOnCorners(a, b)) return;  // they are apart until the next one comes down
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead({}, reach);
    if (keepCorners) worker.narrowPhase.LookForCorners(reach);
    worker.narrowPhase.ComputePair(placedA.GetOperand(), placedB.GetOperand(), &worker.found);
    std::erase_if(worker.found, [&](const auto& contact) { return !HaveTouchedOnSide(a, b, contact.normal); });
    for (VEQDynCDContact& contact : worker.found)
        contact.isAhead = false;
    pair.isKept = !worker.found.empty();
}

/// Who has gone back to where he has met somebody may be a hair away from him there, or from others whom he would have
/// met next. They touch, or the blow would never come: he would go back again in each step, and press others aside.
/// Mechanisms hand on a blow one by one, as a cradle does.
void VEQDynCollisionDetection::MeetAtOnce(Pair& pair, Worker& worker) {
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    const auto waits = [](const VEQDynPhysical* body) { return body->delay.time > 0.0; };
    if (!a || !b || (!waits(a) && !waits(b)) || (IsLedByJoints(*a) && IsLedByJoints(*b))) return;
    TYVDynFactory& factory = solver_.GetFactory();
    const double h = solver_.GetStep();
    const Drift ofA(*a, h), ofB(*b, h);
    const auto measureWay = [h](const VEQDynPhysical& body) {
        return h * (body.GetVelocity().linear.Norm() + body.GetRadius() * body.GetVelocity().angular.Norm());
    };
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead({}, FromImplDistance(factory, atOnce * (measureWay(*a) + measureWay(*b))));
    worker.narrowPhase.ComputePair(placed_[pair.i].GetOperand(), placed_[pair.j].GetOperand(), &worker.found);
    std::erase_if(worker.found, [&](const VEQDynCDContact& contact) {
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        const double approach = -Dot(ofA.GetWay(point) - ofB.GetWay(point), contact.normal);
        return !(-contact.depth < atOnce * FromImplDistance(factory, approach));
    });
    for (VEQDynCDContact& contact : worker.found) {
        contact.isAhead = false;
        contact.depth = std::max(contact.depth, 0.0);  // or they would not rebound in full
    }
    pair.isKept = !worker.found.empty();
}

/// Whether two bodies touch, but have done so in more places in the last step.
bool VEQDynCollisionDetection::HaveTouchedMore(const Pair& pair, std::size_t nbTouching) const {
    if (nbTouching == 0 || nbTouching >= manyContacts) return false;
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    if (!a || !b) return false;
    const auto touched = [](const auto& contact) { return !contact->GetContactInfo().isAhead; };
    return std::ranges::any_of(std::array{a->FindCollisionMapItem(*b), b->FindCollisionMapItem(*a)}, [&](auto* item) {
        return item && item->GetAge() == -1 &&
               std::ranges::count_if(item->GetCollisions(), touched) > static_cast<std::ptrdiff_t>(nbTouching);
    });
}

/// What is pressed to a face lies on all corners there, though some have lifted by a hair, as those of a tin do on a
/// tray that goes along an arc: it would tip over the others. A hand does not press evenly: it may turn a body over
/// them.
void VEQDynCollisionDetection::KeepCorners(Pair& pair, std::size_t nbTouching, std::span<VEQDynCDContact> contacts) {
    const double reach = GetWayOfPressed(pair);
    for (VEQDynCDContact& corner : contacts.subspan(nbTouching)) {
        if (!(-corner.depth < reach)) continue;
        corner.isAhead = false;
        pair.isKept = true;
    }
}

/// Finds those that touch, and near corners of two convex shapes.
void VEQDynCollisionDetection::Search(const Pair& pair, PairMemory* memory, double reachOfCorners, Worker& worker) {
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool isSearched = placedA.isConvex && placedB.isConvex &&
                            VEQDynCollisionDetectionOpCreator::IsSearched(*placedA.shape, *placedB.shape);
    worker.narrowPhase.BeginPair(warmStart_ ? &*warmStart_ : nullptr, pair.i, pair.j,
                                 isSearched ? VEQDynNarrowPhase::GetFormerNormal(a, b) : VEQTYV3Vector(), memory);
    if (pair.number >= 0 && !memory && !warmStart_) {
        worker.narrowPhase.RememberParts(*placedA.shape, *placedB.shape, std::max(placedA.margin, placedB.margin),
                                         memories_[pair.number]);
    }
    worker.narrowPhase.LookForCorners(reachOfCorners);
    worker.narrowPhase.ComputePair(placedA.GetOperand(), placedB.GetOperand(), &worker.found);
    if (memory) gaps_[pair.number] = {worker.narrowPhase.GetGapDirection()};
}

void VEQDynCollisionDetection::KeepSearch(const VEQDynCollidable& a, const VEQDynCollidable& b,
                                          const VEQTYVTransformation& placementOfA,
                                          const VEQTYVTransformation& placementOfB,
                                          const std::vector<VEQDynCDContact>& contacts) {
    if (!broadPhase_ || warmStart_ || (a.GetShape()->IsConvex() && b.GetShape()->IsConvex())) return;
    const bool isSwapped = a.detectorIndex > b.detectorIndex;
    if (isSwapped && DependOnOrder(*a.GetShape(), *b.GetShape())) return;
    const int number = broadPhase_->GetPairs().GetNumber(a.detectorIndex, b.detectorIndex);
    if (number < 0 || number >= std::ssize(memories_)) return;
    PairMemory::Found& found = memories_[number].found;
    found.isKept = false;
    found.isBare = true;
    found.placementOfA = placementOfA;
    found.placementOfB = placementOfB;
    found.contacts = contacts;
    if (!isSwapped) return;
    std::swap(found.placementOfA, found.placementOfB);
    for (VEQDynCDContact& contact : found.contacts)
        contact = contact.GetSwapped();
}

/// False where nobody has looked for them, or one of them has moved since.
bool VEQDynCollisionDetection::TakeOverSearch(const Pair& pair, std::vector<VEQDynCDContact>& contacts) {
    if (pair.number < 0) return false;
    PairMemory::Found& found = memories_[pair.number].found;
    const bool isNew = std::exchange(found.isBare, false) && found.placementOfA == placed_[pair.i].placement &&
                       found.placementOfB == placed_[pair.j].placement;
    if (isNew) contacts = found.contacts;
    return isNew;
}

/// So far two bodies may go before anybody sees that others than their contacts have come to touch.
double VEQDynCollisionDetection::GetSlightWay(const Pair& pair) const {
    constexpr double slight = 0.1;  // of what makes a gap
    const auto [less, more] = std::minmax(placed_[pair.i].margin, placed_[pair.j].margin);
    return slight * (less > 0.0 ? less : more);  // unbounded shapes have none
}

void VEQDynCollisionDetection::KeepContacts(const Pair& pair, const std::vector<VEQDynCDContact>& contacts) {
    const Placed &a = placed_[pair.i], &b = placed_[pair.j];
    PairMemory::Found& found = memories_[pair.number].found;
    found.isKept = true;
    found.isBare = false;
    found.placementOfA = a.placement;
    found.placementOfB = b.placement;
    found.contacts = contacts;
}

/// Lets contacts go on with their bodies, which tell at once how deep they are. The way counts from where they were
/// looked for, so nobody creeps, and a step that is tried again finds the same.
bool VEQDynCollisionDetection::CarryContactsAlong(const Pair& pair, std::vector<VEQDynCDContact>& contacts) const {
    const Placed &a = placed_[pair.i], &b = placed_[pair.j];
    const PairMemory::Found& found = memories_[pair.number].found;
    if (!found.isKept) return false;
    const double way =
        MeasureWay(found.placementOfA, a.placement, a.radius) + MeasureWay(found.placementOfB, b.placement, b.radius);
    if (!(way < GetSlightWay(pair))) return false;
    contacts = found.contacts;
    if (way == 0.0) return true;
    const VEQTYVTransformation wayOfA = a.placement * found.placementOfA.Inverse(),
                               wayOfB = b.placement * found.placementOfB.Inverse();
    for (VEQDynCDContact& contact : contacts) {
        const VEQTYV3Point onA = wayOfA * (contact.point - contact.depth * contact.normal);
        contact.normal = wayOfB * contact.normal;
        contact.point = wayOfB * contact.point;
        contact.depth = std::max(Dot(contact.normal, contact.point - onA), 0.0);
    }
    return true;
}

/// Of two of whom one can move; in the host's units.
double VEQDynCollisionDetection::GetRadiusOfSmaller(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const double radius = a.IsFixed()   ? b.GetRadius()
                          : b.IsFixed() ? a.GetRadius()
                                        : std::min(a.GetRadius(), b.GetRadius());
    return FromImplDistance(solver_.GetFactory(), radius);
}

/// How near the corners of two bodies in touch may be to count as well; 0: the others alone do.
double VEQDynCollisionDetection::GetWayOfCorners(const Pair& pair, bool isAnyLed) const {
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool areConvex = placedA.isConvex && placedB.isConvex;
    if (areConvex && (placedA.shape->GetKind() == eSphere || placedB.shape->GetKind() == eSphere))
        return 0.0;  // a ball touches in one place
    const double radius = GetRadiusOfSmaller(a, b);
    if (isAnyLed) return radius;  // who is led or pushed to where he cannot go may turn over, and has to know where
    // Bodies that a load would take farther in the step than they are large, as between the jaws of a vice, seldom
    // touch all over: they lean on an edge or a corner, and would turn about it through each other. So do those on whom
    // a blow has just come down, which goes on to others now, and those who land so fast that all their corners come
    // down within the step, though one is first. Others only tilt as far as they fall in the step; where they have just
    // come to lie, as from slab to slab, no contact of the last step holds them.
    constexpr double leaning = 0.1;  // as a share of the radius, and so about the angle at which they may lean
    const double reach = placedA.reach + placedB.reach;
    const double leap = std::max({placedA.leap, placedB.leap, (placedA.stride - placedB.stride).Norm()});
    const bool mayLean = reach > radius || leap > leaning * radius;
    double way = 0.0;
    if (areConvex && a.GetObjectType() == eRigidBody && b.GetObjectType() == eRigidBody)
        way = mayLean ? leaning * radius : std::min(reach, leaning * radius);
    // A corner that sinks in while nothing pushes it would get back energy that it has never given.
    constexpr double farthest = 0.5;  // as a share of the radius
    const VEQDynCollisionRule* rule =
        solver_.IsInJointCoordinates() ? VEQDynCollidable::FindCollisionRule(a, b).rule : nullptr;
    if (rule && rule->GetCollisionModel() && rule->GetCollisionModel()->GetType() == CollisionModelImpact) {
        double speed = 0.0;
        for (const VEQDynCollidable* collidable : {&a, &b}) {
            const VEQDynPhysical* body = collidable->AsPhysical();
            if (!body || body->IsFixed()) continue;
            const VEQDynTwist velocity = body->GetVelocity();
            speed += velocity.linear.Norm() + body->GetRadius() * velocity.angular.Norm();
        }
        way = std::max(way,
                       std::min(FromImplDistance(solver_.GetFactory(), solver_.GetStep() * speed), farthest * radius));
    }
    return way;
}

/// For operators that do not tell them. Convex shapes show there which faces they turn to each other. Others are moved
/// together, but not so far that they would be nearer to the other side of each other.
void VEQDynCollisionDetection::FindCornersAhead(const Pair& pair, VEQDynCDContact met, double way, Worker& worker) {
    constexpr double farthest = 0.4;  // as a share of what both measure along the normal
    const Placed &a = placed_[pair.i], &b = placed_[pair.j];
    const VEQTYV3Vector normal = met.normal;
    worker.corners.clear();
    if (a.isConvex && b.isConvex) {
        const VEQTYVTransformation toA = a.placement.Inverse();
        met.point = toA * met.point;
        met.normal = toA * normal;
        for (VEQDynCDContact corner :
             worker.clipper.Run({*a.shape, *b.shape, toA * b.placement}, met, GetSlightWay(pair), way)) {
            corner.point = a.placement * corner.point;
            corner.normal = normal;
            corner.isAhead = true;
            worker.corners.push_back(corner);
        }
        return;
    }
    double height = 0.0;
    for (const Placed* one : {&a, &b}) {
        const auto extent = one->shape->GetExtent(one->placement.GetMatrix().MultTranspose(normal), way);
        height += extent.upper - extent.lower;
    }
    way = std::min(way, farthest * height);
    worker.narrowPhase.BeginPair(nullptr, 0, 0, normal, nullptr);
    worker.narrowPhase.ComputePair(
        {a.shape, VEQTYVTransformation(a.placement.GetVector() - way * normal, a.placement.GetMatrix()), 0, 0,
         a.carrier},
        b.GetOperand(), &worker.corners);
    for (VEQDynCDContact& corner : worker.corners) {
        corner.depth -= way * Dot(corner.normal, normal);
        corner.isAhead = true;
    }
}

/// Adds the corners and edges that are near besides those that touch, for each side that does. A way of 0 tells that
/// the worker knows them.
void VEQDynCollisionDetection::AddCornersAhead(const Pair& pair, double way, Worker& worker) {
    constexpr double same = 0.02,  // distance of contacts across the normal that are one, as a share of the radius
        sameSide = 0.7;            // cosine
    const double apart = same * GetRadiusOfSmaller(*collidables_[pair.i], *collidables_[pair.j]);
    const std::size_t nbMet = worker.found.size();
    for (std::size_t i = 0; i < nbMet; ++i) {
        const VEQTYV3Vector normal = worker.found[i].normal;
        const auto isOnSide = [&](const VEQDynCDContact& other) { return Dot(other.normal, normal) > sameSide; };
        const auto begin = worker.found.begin();
        if (std::any_of(begin, begin + static_cast<std::ptrdiff_t>(i), isOnSide)) continue;
        if (way > 0.0) FindCornersAhead(pair, worker.found[i], way, worker);
        for (const VEQDynCDContact& corner : worker.corners) {
            const bool isTouching = std::any_of(
                worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbMet),
                [&](const auto& other) {
                    return isOnSide(other) && Cross(corner.point - other.point, normal).SquareNorm() < apart * apart;
                });
            if (corner.depth <= 0.0 && !isTouching && isOnSide(corner)) worker.found.push_back(corner);
        }
    }
}

/// Bodies that pass each other do not meet, however near they are now. So we look where their speeds take them, and let
/// loads bring them together from there; the contacts are told for where they stand now.
void VEQDynCollisionDetection::FindContactsAhead(const VEQDynPhysical& a, const VEQDynPhysical& b, double wayOfCorners,
                                                 Worker& worker) {
    TYVDynFactory& factory = solver_.GetFactory();
    const double h = solver_.GetStep();
    const Drift ofA(a, h), ofB(b, h);
    const MotionNotes &notesOfA = a.GetMotionNotes(), &notesOfB = b.GetMotionNotes();
    const VEQTYV3Vector byLoads = notesOfA.wayByLoads - notesOfB.wayByLoads;

    const std::size_t nbTouching = worker.found.size();
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead(
        FromImplDistanceVector(factory, byLoads),
        FromImplDistance(factory, byLoads.Norm() + notesOfA.wayByOthers + notesOfB.wayByOthers));
    worker.narrowPhase.LookForCorners(wayOfCorners);
    worker.narrowPhase.ComputePair(VEQDynNarrowPhase::Place(a, FromImplTransformation(factory, ofA.placement)),
                                   VEQDynNarrowPhase::Place(b, FromImplTransformation(factory, ofB.placement)),
                                   &worker.found);
    const auto areTouching = [&](const VEQDynCDContact& ahead) {
        return std::any_of(worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbTouching),
                           [&](const VEQDynCDContact& contact) {
                               return contact.elementA == ahead.elementA && contact.elementB == ahead.elementB;
                           });
    };
    const auto isOnTouchingSide = [&](const VEQDynCDContact& ahead) {
        constexpr double sameSide = 0.9;  // cosine
        return std::any_of(worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbTouching),
                           [&](const auto& contact) { return Dot(contact.normal, ahead.normal) > sameSide; });
    };
    const double deepest = FromImplDistance(factory, VEQDynCollision::MeasureDeepest(a, b, h));
    std::size_t nbKept = nbTouching;
    for (std::size_t i = nbTouching; i < worker.found.size(); ++i) {
        VEQDynCDContact contact = worker.found[i];
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        const VEQTYV3Vector wayOfB = ofB.GetWay(point), apart = ofA.GetWay(point) - wayOfB,
                            slide = apart - Dot(apart, contact.normal) * contact.normal;
        const double approach = -FromImplDistance(factory, Dot(apart, contact.normal));
        contact.depth -= approach;
        // A ring that lands in another one touches it on four sides, and would slip past if only the first one held.
        // Corners of one side come down one after the other.
        contact.isAhead = nbTouching == 0 || isOnTouchingSide(contact) || !(-contact.depth < atOnce * approach);
        contact.point -= FromImplDistanceVector(factory, wayOfB + GetShareOfPlace(a, b, h) * slide);
        // Who comes over the edge of the next slab is as deep there as he is already.
        if (contact.depth < deepest) contact.depth = std::min(contact.depth, 0.0);
        if (contact.depth <= 0.0 && !areTouching(contact)) worker.found[nbKept++] = contact;
    }
    worker.found.resize(nbKept);
    if (nbKept > 0) return;

    // Who is fast may have left the other behind by then. What a hand pushes on may come back to it as fast.
    double back = 0.0;
    const auto getDrift = [&](const VEQDynPhysical& body) {
        if (body.IsFixed() || IsLed(body)) return VEQTYV3Vector();
        const VEQTYV3Vector drift = h * body.GetVelocity().linear;
        if (!body.GetMotionNotes().isPushedOn) return drift;
        back += drift.Norm();
        return VEQTYV3Vector();
    };
    VEQTYV3Vector way = getDrift(a) - getDrift(b) + byLoads;
    if (back > 0.0 && way != VEQTYV3Vector()) way += back / way.Norm() * way;
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead(FromImplDistanceVector(factory, way), FromImplDistance(factory, way.Norm()));
    worker.narrowPhase.LookForCorners(wayOfCorners);
    const Placed &placedA = placed_[a.detectorIndex], &placedB = placed_[b.detectorIndex];
    worker.narrowPhase.ComputePair(placedA.GetOperand(), placedB.GetOperand(), &worker.found);
}

void VEQDynCollisionDetection::AddContact(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& found,
                                          const VEQTYV3Point* triangle) {
    VEQDynContactData contact = found;
    const VEQDynContactLaw law = VEQDynContactLaw::Find(a, contact.featureA, b, contact.featureB);
    if (IsIgnored(law.type) || !CorrectDepth(a, b, contact, 0.0)) return;
    VEQDynRef<VEQDynCollision> response = NewResponse(a, b, contact, law, *workers_.front());
    if (response && triangle) response->SetTriangle(triangle);
    AddResponse(std::move(response), contact.isAhead);
}

/// Across a small gap bodies count as touching. Wheels feel exactly where the ground is, and may touch by another
/// radius than that of their shape. False when they then do not touch.
bool VEQDynCollisionDetection::CorrectDepth(const VEQDynCollidable& a, const VEQDynCollidable& b,
                                            VEQDynContactData& contact, double touchingGap) const {
    bool isCorrected = false, isKept = false;
    for (const auto& [collidable, feature] : {std::pair(&a, contact.featureA), std::pair(&b, contact.featureB)}) {
        double correction = 0.0;
        if (!collidable->GetPartContactParameters(correction, isKept, feature)) continue;
        contact.depth -= ToImplDistance(solver_.GetFactory(), correction);
        isCorrected = true;
    }
    if (isCorrected) {
        contact.isAhead = false;
        return isKept || contact.depth >= 0.0;
    }
    if (contact.depth > -touchingGap && !contact.isAhead) contact.depth = std::max(contact.depth, 0.0);
    return true;
}

/// Says once that an area model has to do without areas, which only detectors of the host measure.
void VEQDynCollisionDetection::WarnOfUnknownArea(const VEQDynContactLaw& law, const VEQDynContactData& contact) const {
    if (hasWarned_ || contact.area > 0.0) return;
    const VEQDynCollisionModel* model = law.rule ? law.rule->GetCollisionModel() : solver_.GetDefaultCollisionModel();
    if (!model || model->GetType() != CollisionModelArea) return;
    Complain(solver_, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
             "Warning : the CollisionModelType is Unknow take the CollisionModelDefault");
    hasWarned_ = true;
}

VEQDynRef<VEQDynCollision> VEQDynCollisionDetection::NewResponse(VEQDynCollidable& a, VEQDynCollidable& b,
                                                                 const VEQDynContactData& contact,
                                                                 const VEQDynContactLaw& law, Worker& worker) const {
    WarnOfUnknownArea(law, contact);
    // Others hold their rule, which several pairs may share and which one thread at a time may count.
    if (VEQDynCollision* free = law.rule ? nullptr : worker.pool.Take()) {
        free->Renew(a, b, contact, law);
        return VEQDynRef<VEQDynCollision>(free);
    }
    const auto response =
        VEQDynRef<VEQDynCollision>::Adopt(new (allocator_) VEQDynCollision(allocator_, a, b, contact, law));
    if (response && !law.rule) worker.pool.Add(response);
    return response;
}

VEQDynRef<VEQDynCollision> VEQDynCollisionDetection::MakeResponse(VEQDynCollidable& a, VEQDynCollidable& b,
                                                                  const VEQDynContactData& contact) const {
    return NewResponse(a, b, contact, VEQDynContactLaw::Find(a, contact.featureA, b, contact.featureB),
                       *workers_.front());
}

/// The collidables may refuse it.
void VEQDynCollisionDetection::AddResponse(VEQDynRef<VEQDynCollision> response, bool areApart) {
    if (response && response->GetCollidableA()->AcceptContact(*response) &&
        response->GetCollidableB()->AcceptContact(*response)) {
        (areApart ? contactsAhead_ : collisions_).push_back(std::move(response));
    }
}

double VEQDynCollisionDetection::GetMaxPenetration() const {
    double deepest = -1.0;
    for (const auto& collision : collisions_)
        deepest = std::max(deepest, collision->GetContactInfo().depth);
    return deepest;
}

VEQDynCollisionDetection::Penetration VEQDynCollisionDetection::FindWorstPenetration(double configuredTolerance) const {
    Penetration worst;
    for (const auto& collision : collisions_) {
        // Bodies may be as deep in water as they like.
        const bool isHard = collision->IsReaction() && collision->GetCollidableA()->GetObjectType() == eRigidBody &&
                            collision->GetCollidableB()->GetObjectType() == eRigidBody;
        if (!isHard) continue;
        const VEQDynCollisionRule* rule = collision->GetCollisionRule();
        const double tolerance = rule ? rule->GetEffectiveTolerance(configuredTolerance) : configuredTolerance;
        const double ratio = tolerance > 0.0 ? collision->GetContactInfo().depth / tolerance : 0.0;
        if (ratio > worst.ratio) worst = {ratio, collision.Get()};
    }
    return worst;
}
