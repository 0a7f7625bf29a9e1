#include "Driver/VEQDynSolver.h"

#include <TYVDynamics/TYVDynCollisionModel.h>
#include <TYVDynamics/TYVDynCollisionRule.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Frame/PublishObject.h"
#include "Solvers/VEQDynOptimizedMotionSolverImp.h"

namespace {

/// Shortest step that the default mode accepts.
constexpr double shortestStep = 1e-7;

}  // namespace

VEQDynSolver::VEQDynSolver(VEQMemAllocator& allocator, TYVDynFactory& factory)
    : VEQDynImplClass(allocator, true),
      factory_(factory),
      motionSolver_(std::make_unique<VEQDynOptimizedMotionSolverImp>(*this)),
      detector_(allocator, *this, GetBroadPhaseMethod(std::getenv("VEQDYN_BROADPHASEMETHOD"))),
      variableStep_(1e-4f, 0.01f) {
    auto events = VEQDynRef<VEQDynEventManager>::Adopt(new (allocator) VEQDynEventManager(allocator));
    events_ = VEQDynPublicRef<VEQDynEventManager>(events.Get());
    variableStep_.successThreshold = 2;
    TYVDynCollisionModel* model = factory.CreateConstraintCollisionModel();
    if (model) defaultModel_ = VEQDynPublicRef<VEQDynCollisionModel>(&model->GetTYVDynCollisionModelImpl());
    factory.Release(model);
}

VEQDynSolver::~VEQDynSolver() {
    responses_.clear();
    motionSolver_.reset();
    for (const auto& rule : rules_)
        rule->DetachCollidables();
    for (const auto& collidable : collidables_)
        collidable->SetSolver(nullptr);
}

// Members

bool VEQDynSolver::Register(VEQDynCollidable* collidable) {
    if (!collidable) return false;
    const auto isThis = [&](const auto& entry) { return entry == collidable; };
    std::erase_if(pendingRemoved_, isThis);
    if (std::any_of(collidables_.begin(), collidables_.end(), isThis)) return false;
    collidables_.emplace_back(collidable);
    collidable->SetSolver(this);
    pendingAdded_.emplace_back(collidable);
    modelChanged_ = true;
    return true;
}

void VEQDynSolver::AddPhysical(VEQDynPhysical* physical) {
    if (Register(physical)) motionSolver_->AddPhysical(physical, true);
}

void VEQDynSolver::AddCollidable(VEQDynCollidable* collidable) {
    Register(collidable);
}

void VEQDynSolver::RemovePhysical(VEQDynCollidable* collidable) {
    const auto isThis = [&](const auto& entry) { return entry == collidable; };
    const auto place = std::find_if(collidables_.begin(), collidables_.end(), isThis);
    if (place == collidables_.end()) return;
    const VEQDynPublicRef<VEQDynCollidable> held = *place;

    collidables_.erase(place);
    std::erase_if(pendingAdded_, isThis);
    pendingRemoved_.push_back(held);
    std::erase(modified_, collidable);
    modelChanged_ = true;
    for (const auto& other : collidables_) {
        if (VEQDynPhysical* body = other->AsPhysical()) body->RemoveCollisionMapEntries(*collidable);
    }
    if (VEQDynPhysical* body = collidable->AsPhysical()) motionSolver_->RemovePhysical(body, true, true);
    collidable->SetSolver(nullptr);
}

void VEQDynSolver::AddModifiedCollidable(VEQDynCollidable& collidable) {
    if (std::find(modified_.begin(), modified_.end(), &collidable) == modified_.end()) {
        modified_.push_back(&collidable);
    }
}

std::vector<VEQDynMeasuredBody> VEQDynSolver::MeasureBodies() const {
    std::vector<VEQDynMeasuredBody> bodies;
    for (const auto& collidable : collidables_) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || body->GetObjectType() != eRigidBody || !body->GetInertia()) continue;
        const VEQDynInertia& inertia = *body->GetInertia();
        bodies.push_back({inertia.GetMass(), inertia.GetPrincipalMoments(),
                          body->GetTransformationRef() * VEQTYV3Point(inertia.GetCenterOfGravity()), body->IsFixed()});
    }
    return bodies;
}

void VEQDynSolver::SetWorld(VEQDynWorld* world) {
    world_ = VEQDynPublicRef<VEQDynWorld>(world);
    motionSolver_->SetWorld(world);
    for (const auto& collidable : collidables_)
        collidable->SetSolver(this);
}

void VEQDynSolver::SetConfiguration(VEQDynSolverConfig* configuration) {
    if (configuration) configuration_ = VEQDynPublicRef<VEQDynSolverConfig>(configuration);
}

// Rules and layers

VEQDynCollisionRule* VEQDynSolver::NewRule(TYVDynCollisionRuleType type) {
    VEQMemAllocator& allocator = GetMemAllocator();
    const auto model = defaultModel_ ? defaultModel_->Clone(factory_) : VEQDynPublicRef<VEQDynCollisionModel>();
    auto* object =
        factory_.Publish<TYVDynCollisionRule>(new (allocator) VEQDynCollisionRule(allocator, type, model.Get()));
    if (!object) return nullptr;
    VEQDynCollisionRule& rule = object->GetTYVDynCollisionRuleImpl();
    if (configuration_) rule.SetTolerance(configuration_->maxPenetrationDepth);
    rules_.emplace_back(&rule);
    factory_.Release(object);
    return &rule;
}

VEQDynCollisionRule* VEQDynSolver::CreateCollisionRule(TYVDynCollisionRuleType type, VEQDynCollidable& a,
                                                       VEQDynCollidable& b, const std::vector<int>& indicesA,
                                                       const std::vector<int>& indicesB, CollisionFilterType kind) {
    VEQDynCollisionRule* rule = NewRule(type);
    if (!rule) return nullptr;
    rule->SetReferenceCollidable(&a);
    const auto enter = [&](VEQDynCollidable& member, int group, const std::vector<int>& indices) {
        if (member.GetSolver() != this) return;
        member.AddCollisionRule(*rule, group, static_cast<int>(indices.size()), indices.data(), kind);
    };
    enter(a, 1, indicesA);
    enter(b, 2, indicesB);
    motionSolver_->SetModified(true);
    return rule;
}

VEQDynCollisionRule* VEQDynSolver::CreateCollisionRuleForSet(
    TYVDynCollisionRuleType type, const std::vector<std::vector<VEQDynCollidable*>>& groups) {
    VEQDynCollisionRule* rule = NewRule(type);
    for (std::size_t group = 0; rule && group < groups.size(); ++group) {
        for (VEQDynCollidable* member : groups[group]) {
            if (!member || member->GetSolver() != this) continue;
            member->AddCollisionRule(*rule, static_cast<int>(group) + 1, 0, nullptr, eFaces);
        }
    }
    return rule;
}

void VEQDynSolver::RemoveCollisionRule(VEQDynCollisionRule* rule) {
    const auto place = std::find_if(rules_.begin(), rules_.end(), [&](const auto& r) { return r == rule; });
    if (place == rules_.end()) return;
    rule->DetachCollidables();
    rules_.erase(place);
}

void VEQDynSolver::AddCollisionLayer(VEQDynCollisionLayer* layer) {
    if (!layer || std::any_of(layers_.begin(), layers_.end(), [&](const auto& l) { return l == layer; })) return;
    layers_.emplace_back(layer);
}

void VEQDynSolver::RemoveCollisionLayer(VEQDynCollisionLayer* layer) {
    std::erase_if(layers_, [&](const auto& l) { return l == layer; });
}

// Time

void VEQDynSolver::SetOutputTimeStep(double step) {
    substep_ = outputStep_ = step;
    variableStep_.SetMinimum(step);
    variableStep_.SetMaximum(step);
    variableStep_.SetTimeStep(step);
}

void VEQDynSolver::SetTimeStep(double step) {
    variableStep_.SetTimeStep(step);
    outputStep_ = maximumStep_ = step;
}

void VEQDynSolver::EnableVariableTimeStep(bool enabled) {
    variableStep_.enabled = enabled;
    variableStep_.SetMinimum(outputStep_);
    variableStep_.SetMaximum(outputStep_);
    variableStep_.SetTimeStep(outputStep_);
}

bool VEQDynSolver::IsVariableTimeStepEnabled() const {
    static const bool disabled = std::getenv("VEQDynDisableVTS") != nullptr;
    return variableStep_.enabled && !disabled;
}

double VEQDynSolver::GetMaxPenetrationDepth() const {
    return configuration_ ? configuration_->maxPenetrationDepth * penetrationRatio_ : 0.0;
}
